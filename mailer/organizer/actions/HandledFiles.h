#pragma once

#include <set>
#include <span>
#include <string>

#include "core/DataFiles.h"
#include "core/IniFile.h"
#include "organizer/actions/FileFinder.h"
#include "store/accounts/Account.h"
#include "store/accounts/StoreContext.h"

namespace mailer::organizer {

// Remembers what one watch has delivered of the files that are still in place, also across restarts.
//
// The file has one section for each watch, named after a hash of the directory, the sender and the
// destination. It maps the path of each delivered file, in hexadecimal, to the version that was delivered:
// its size and time. What was delivered in part is in a second section, whose name ends in " parts". The hash
// contains the name that the sending account had when its first files were handled; the section "senders"
// keeps these names by AccountId. Earlier versions wrote no such section and used the present name.
class HandledFiles {
public:
    static constexpr DataFile kFile{"WatchedFiles.INI", "WatchedFiles.ENI"};
    // Adds what the file of a backup remembers, so that a restored event does not send it again.
    static Status Merge(const StoreContext& context, std::string_view archived);

    // The directory, the sender and the destination identify the watch. The account is the one that has the
    // sender's name, if there is one: the watch stays the same when it is renamed.
    HandledFiles(const StoreContext& context, std::string_view directory, std::string_view sender,
                 const TUser* account, std::string_view destination);

    const Status& GetStatus() const { return ini_.GetStatus(); }
    // True if this version of the file was delivered completely.
    bool Has(const FoundFile& file) const;
    Status Add(std::span<const FoundFile> files);

    // A part is one message of a mailbox, or the copy of a file for one recipient. It is named by a digest.
    std::multiset<std::string> GetParts(const FoundFile& file) const;
    // Only Store writes these to the disk.
    void AddParts(const FoundFile& file, const std::vector<std::string>& parts);
    Status Store() { return ini_.Store(); }
    static std::string DigestOf(std::string_view text);
    // Returns an empty text if the message cannot be read.
    static std::string DigestOf(const ByteFile& message);

    // Forgets the files that no longer exist.
    Status ForgetMissing();

private:
    TBigIniFile ini_;
    std::string section_, partsSection_;
};

}
