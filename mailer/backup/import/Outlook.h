#pragma once

#include "addrbook/formats/Entries.h"
#include "backup/import/ImportSink.h"
#include "backup/mapi/Mapi.h"

namespace mailer::backup {

// The folders and contacts of an Outlook store. The store is used by one thread at a time.
class TMyMsOutlook {
public:
    TMyMsOutlook(std::shared_ptr<mapi::Store> store, std::string fallbackName);

    // Returns the store's node with its mail folders. A folder that cannot be read fails when it is imported.
    const TImportFolder& Folders() const { return top_; }

    bool HasContacts() const { return !contactFolders_.empty(); }
    // A contact that cannot be read is returned empty.
    std::vector<addrbook::TAddressItem> ReadContacts() const;

private:
    void AddSubfolders(mapi::Folder& folder, TImportFolder& node, int depth);

    std::shared_ptr<mapi::Store> store_;
    TImportFolder top_;
    std::vector<mapi::EntryId> contactFolders_;
    std::size_t folderCount_ = 0;
};

}
