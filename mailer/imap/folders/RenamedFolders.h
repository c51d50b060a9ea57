#pragma once

#include "imap/folders/FolderTreeTasks.h"

namespace mailer::imap {

// Finds the folders that another program has renamed: those of `known` that a listing lacks, and whose
// messages are in a listed folder that is not known. Asks the server only if there are both.
Result<std::vector<FolderRename>> FindRenamedFolders(TImapThread& connection, const FolderListing& listing,
                                                     std::span<const Mirror> known);

}
