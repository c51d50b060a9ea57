/*
 * Declares the listing that passes the keys of a folder's messages to a callback, together with
 * the state that its passes share.
 */
#pragma once

#include <set>

#include "backup/exchange/ServerFolders.h"

namespace mailer::exchange {

// The visitor gets these only when none of the three is empty.
struct MessageKeys {
    mapi::EntryId entryId;
    std::string searchKey, recordKey;
};

// Visits each message of a folder once. Some stores return too few rows, so slower ways of listing are tried
// while messages are missing.
class FolderListing {
public:
    using Visitor = std::function<void(const MessageKeys& keys)>;

    // The session, the folder and the info are kept by reference, so they must outlive the
    // listing.
    FolderListing(MapiSession& session, mapi::Folder& folder, const TMapiFolderInfo& info,
                  std::stop_token stop, Visitor visit)
        : session_(session), folder_(folder), info_(info), stop_(std::move(stop)), visit_(std::move(visit)) {}

    void Run();

private:
    // With 980 ids seen and a contentCount of 1000 this is true, unless a stop has been requested.
    bool IsIncomplete() const { return !stop_.stop_requested() && std::ssize(seen_) < info_.contentCount; }
    bool WasSeen(const mapi::EntryId& id) const;
    std::unique_ptr<mapi::Table> OpenTable() const;
    void Query(mapi::Table& table, const mapi::Columns& columns, std::size_t batch);
    void Take(const mapi::Rows& rows, bool opensMessages);
    std::string DescribeShortage(mapi::Table& table) const;
    std::string TableStatusText(mapi::Table& table) const;

    MapiSession& session_;
    mapi::Folder& folder_;
    const TMapiFolderInfo& info_;
    const std::stop_token stop_;
    const Visitor visit_;
    // WasSeen needs the order of the set to find the neighbours of an id.
    std::set<mapi::EntryId> seen_;
};

}
