#pragma once

#include "imap/folders/FolderTreeTasks.h"
#include "store/folders/FolderTree.h"

// Makes an account's folder tree follow its server. Nothing here deletes a message unless the server has
// confirmed that the user deleted its folder. Main thread.
namespace mailer::imap {

// Returns a text that is equal for two names exactly if IsSameMailbox says so.
std::string MailboxKey(const std::string& rawName);
// Returns the raw name of the parent, which is empty at the top level, and the folder's own name for the
// user.
std::pair<std::string, std::string> SplitMailboxName(const std::string& rawName,
                                                     const std::string& delimiter);

// Returns the folder that mirrors this mailbox, or null.
TMailFolder* FindImapFolder(const FolderTree& tree, std::string_view rawName);

// Binds Inbox, Outbox, Sent and Trash to their server folders or to local ones, as the account's settings
// say. A folder that is in the way gets a numbered name.
Status RebuildImapStandardFolders(FolderTree& tree);

// A folder that the server has for sent or deleted mail.
struct ServerFolderOffer {
    SpecialUse use;
    std::string rawName;
};

// Returns the folders that the account does not use because it has such mail on this computer. Each role is
// returned only once in the life of an account, so that the user is not asked again.
std::vector<ServerFolderOffer> TakeServerFolderOffers(FolderTree& tree, const FolderListing& listing);
// Has the account use these folders from now on. The local ones keep their mail under numbered names.
Status AcceptServerFolders(FolderTree& tree, const std::vector<ServerFolderOffer>& offers);

// Adds a local folder for the mail of a standard folder whose mailbox the server has lost.
Result<TMailFolder*> AddFolderForLostMail(const TMailFolder& lost);

// Adds the subscribed folders that the tree lacks, and marks those that the server no longer has.
Status MergeImapHierarchy(FolderTree& tree, const FolderListing& listing);

// Returns the topmost folders that are no longer subscribed or no longer on the server, and have nothing
// below them that is still needed. The caller may offer to remove them.
std::vector<TMailFolder*> FindObsoleteFolders(const FolderTree& tree, const FolderListing& listing);

// Applies what a task has changed on the server, and its listing.
Status ApplyFolderTreeTask(FolderTree& tree, const FolderTreeTask& task);

}
