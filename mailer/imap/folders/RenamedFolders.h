#pragma once

#include "imap/folders/FolderTreeTasks.h"
#include "imap/folders/ImapAccount.h"

namespace mailer::imap {

// Finds the folders that another program has renamed: those of `known` that a listing lacks, and whose
// messages are in a listed folder that is not known. Asks the server only if there are both.
Result<std::vector<FolderRename>> FindRenamedFolders(TImapThread& connection, const FolderListing& listing,
                                                     std::span<const Mirror> known);

// Returns whether the mailbox that the connection has selected is certainly the one that the local copy
// mirrors. Without a message that is in both, it is not.
Result<bool> HasSameMessages(TImapThread& connection, TImapFolderWatcher& mirror);

// Call this when the server has the name of a missing folder again, and that mailbox is selected. Fails with
// NotFound if it is another of the account's folders that another program has renamed. The tree follows that
// after the next list of the server's folders, and the missing folder's mail, which is only here, stays. If
// it is a new mailbox, KeepLostMail moves that mail to a local folder.
Status CheckReturn(TImapThread& connection, const ImapAccount& account, TImapFolderWatcher& missing,
                   std::uint32_t uidValidity);

// Returns whether the mailbox that has just got this name is the missing one that is `known` by it, and not
// another. If that one has no messages, those of the folders below it decide. Without any, it counts as the
// same, because nothing can be lost.
Result<bool> HasMissingFolderReturned(TImapThread& connection, const std::string& rawName,
                                      std::span<const Mirror> known);

// Another program may have put a new mailbox in the place of the selected one. Many servers give it the same
// UIDVALIDITY, and then its UIDs begin again and mean other messages. Gives up the local copy in this case.
Status ForgetIfReplaced(TImapThread& connection, const ImapAccount& account, TImapFolderWatcher& mirror);

}
