#pragma once

#include <list>
#include <stop_token>

#include "backup/exchange/MapiSession.h"
#include "store/folders/FolderTree.h"

namespace mailer::exchange {

// A folder of the message store.
struct TMapiFolderInfo {
    mapi::EntryId entryId;
    std::string name, path, containerClass;
    std::int64_t contentCount = 0;
    bool isMailFolder = false;
    std::optional<StandardFolder> kind = {};
    std::list<TMapiFolderInfo> children = {};
    Ref<FolderHandle> local = {}; // Null unless the folder, or one below it, holds messages.

    // Counts the messages of the mail folders in this subtree.
    std::int64_t CountMessages() const;
};

// Reads the hierarchy below the root. Returns nothing if the root cannot be opened.
std::optional<TMapiFolderInfo> ReadFolderTree(MapiSession& session, std::stop_token stop);

// Finds or creates the local folder of each subtree that holds messages. Returns the number of folders to
// check, and adds a text to `problems` for each one that could not be created. Main thread only.
int MapFolders(TMapiFolderInfo& parent, TMailFolder& localParent, FolderTree& tree,
               std::vector<std::string>& problems);

}
