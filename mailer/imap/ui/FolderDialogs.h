#pragma once

#include "imap/folders/FolderChoices.h"

class QWidget;

namespace mailer {
class MailStore;
class UserPrompts;
}

// The questions about a server's folders. Those that return a task return null if the user cancels.
namespace mailer::imap {

// `parents` are the folders to choose from; `rawParent` is chosen at first, unless it is empty.
TreeTask AskToCreateFolder(QWidget* owner, const std::string& rawRoot, std::vector<ServerFolder> parents,
                           const std::string& rawParent);
TreeTask AskToRenameFolder(QWidget* owner, const std::string& rawRoot, std::vector<ServerFolder> parents,
                           ServerFolder folder);

// Offers to remove the local copies of folders that are no longer subscribed or no longer on the server.
Status OfferToRemoveObsoleteFolders(MailStore& store, const TUser& account, const FolderListing& listing,
                                    UserPrompts& prompts);

}
