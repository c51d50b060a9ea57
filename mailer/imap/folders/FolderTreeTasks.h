#pragma once

#include "imap/folders/Mirror.h"
#include "imap/session/CmdTask.h"

// The tasks that read and change the server's folders. Names are raw, as the server spells them, unless they
// are said to be typed by the user.
namespace mailer::imap {

struct ServerFolder {
    std::string rawName;
    std::string delimiter;
    bool isSelectable = true;
    bool isListed = true; // False for a subscription to a folder that does not exist.
    bool isSubscribed = false;
    SpecialUse use = SpecialUse::None;
};

// The server's folders whose names begin with `rawRoot`, from listings that both ended with OK.
struct FolderListing {
    std::string rawRoot;
    std::vector<ServerFolder> folders;
};

struct FolderRename {
    std::string from, to;
};

// The results are valid once the task has ended. Each task is safe to repeat: it takes a refusal for success
// if the server is already in the state that an interrupted run asked for.
class FolderTreeTask : public TImapCmdTask {
public:
    using TImapCmdTask::TImapCmdTask;

    // The account's folders. With them, the task finds out which ones other programs have renamed. Set it
    // before queuing.
    std::vector<Mirror> known;
    std::shared_ptr<const void> held; // From ImapAccount::HoldMissingFolders. Set it before queuing.
    // Lets the tree follow another task that has ended, and waits for that. Needed with `known`.
    std::function<Status(const std::shared_ptr<FolderTreeTask>&)> applyNow;

    // What the server has confirmed, even if a later step failed.
    std::string created, deleted, renamedFrom, renamedTo;
    std::vector<std::string> replaced; // The server has lost these folders, and is about to get new ones.
    // The renamed folder is the missing one that is known by its new name, as far as their messages show.
    bool restoresMissing = false;
    bool refusesDots = false; // The server has only accepted a name whose dots were replaced.
    std::vector<std::string> refusedSubscriptions; // Sentences for the user.
    std::string refusal;                           // The server's reply to a change that it has refused.
    std::optional<FolderListing> listing;          // The state after the change.
    std::vector<FolderRename> renamedElsewhere;    // By other programs, parents first.

protected:
    Status List(TImapThread& connection, const std::string& rawRoot);
};

using TreeTask = std::shared_ptr<FolderTreeTask>;

struct SubscriptionChange {
    std::string rawName;
    bool subscribes;
};

struct NewFolder {
    std::string name;           // Typed by the user.
    std::string rawParent = {}; // Empty for the top level, which may be below "INBOX." on the server.
    bool subscribes = true;
    bool mayExist = false;
};

// `rawRoot` limits the listing with which each task ends.
TreeTask MakeListFoldersTask(std::string rawRoot);
TreeTask MakeUpdateSubscriptionTask();
TreeTask MakeSubscribeFoldersTask(std::string rawRoot, std::vector<SubscriptionChange> changes);
TreeTask MakeCreateFolderTask(std::string rawRoot, NewFolder folder);
// Subscriptions follow the folder and its subfolders.
TreeTask MakeRenameFolderTask(std::string rawRoot, std::string rawName, std::string newRawName);
TreeTask MakeDeleteFolderTask(std::string rawRoot, std::string rawName);
// Fails if the server says that the user may delete the messages of one of these folders, but not the folder.
TreeTask MakeCheckDeletionTask(std::vector<std::string> rawNames);
// Creates and subscribes to a path of typed names, such as {"Lists", "Work"}.
TreeTask MakeCreateFolderBranchTask(std::vector<std::string> levels);

}
