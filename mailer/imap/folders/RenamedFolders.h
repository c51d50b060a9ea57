#pragma once

#include "imap/folders/FolderTreeTasks.h"
#include "imap/folders/ImapAccount.h"

namespace mailer::imap {

// Finds the folders that another program has renamed: those of `known` that a listing lacks, and whose
// messages are in a listed folder that is not known. Asks the server only if there are both.
Result<std::vector<FolderRename>> FindRenamedFolders(TImapThread& connection, const FolderListing& listing,
                                                     std::span<const Mirror> known);

// Returns whether the mailbox that the connection has selected is certainly the one that the local copy
// mirrors. Without a message that is in both, it is not. Fails only if the connection is broken or the server
// busy.
Result<bool> HasSameMessages(TImapThread& connection, TImapFolderWatcher& mirror);

// Returns whether the mailbox that has just got this name is the missing one that is `known` by it, and not
// another. If that one has no messages, those of the folders below it decide. Without any, it counts as the
// same, because nothing can be lost.
Result<bool> HasMissingFolderReturned(TImapThread& connection, const std::string& rawName,
                                      std::span<const Mirror> known);

// Returns whether another program may have put a new mailbox in the place of this one, although that has the
// same UIDVALIDITY and now this UIDNEXT. Only the provider can replace the Inbox, when it moves the mail to
// another machine.
bool MayBeReplaced(const ImapAccount& account, const TImapFolderWatcher& mirror, Uid uidNext);

// Call this when a mailbox has been selected, before its local copy is used. Another program may have put a
// new one in its place. Many servers give that the same UIDVALIDITY, and then its UIDs begin again and mean
// other messages. Gives up the local copy in this case. Fails with NotFound if the folder was missing, and
// the name belongs to another one of the account that was renamed.
Status CheckSelected(TImapThread& connection, const ImapAccount& account, TImapFolderWatcher& mirror,
                     std::uint32_t uidValidity);

}
