#pragma once

#include <thread>

#include "imap/folders/FolderTreeTasks.h"
#include "imap/folders/ImapAccount.h"
#include "message/content/ContentLoader.h"
#include "net/transfer/MailCheckers.h"
#include "store/actions/FolderJobs.h"

namespace mailer::imap {

// The IMAP client of a mail store. It keeps a mirror for every IMAP folder, and registers the mail checker,
// the message actions and the folder jobs of such folders. Call InitImapMailFolders before the store is
// loaded.
//
// It must outlive the network jobs and the actions. Main thread, unless a function says otherwise.
class ImapService {
public:
    using Trigger = TUser::ConnectTrigger;

    ImapService(ImapContext context, MailStore& store, MailActions& actions, FolderJobs& jobs,
                MailCheckers& checkers);
    ~ImapService() { Stop(); }

    // Makes the accounts, standard folders and mirrors follow the store. It happens by itself shortly after a
    // change.
    void Update();
    // Connects again if the proxy has changed.
    void FollowProxy();
    // Starts no session and lists no new mail from now on. Call it before the main thread stops answering,
    // because listings would take that for an account without rules. Then call Stop.
    void RequestStop();
    // Aborts the sessions, joins the threads that run rules, and stores the mirrors' state.
    void Stop();

    // Any thread. Null if the account does not use IMAP.
    std::shared_ptr<ImapAccount> FindAccount(const TUser& account) const;
    struct Place {
        std::shared_ptr<ImapAccount> account;
        Mirror mirror;

        explicit operator bool() const { return mirror != nullptr; }
    };
    // Any thread. False if the folder is not an IMAP folder.
    Place Locate(const FolderHandle& folder) const;

    bool IsConnected(const TUser& account) const { return !SessionsOf(account).empty(); }
    // Sends what must be sent, then logs out. A second call aborts.
    void Disconnect(const TUser& account);
    // Has the folder listed if its account may connect for that. `thoroughly` reads all flags again.
    void RequestFolderContents(const FolderHandle& folder, bool thoroughly);
    // The folders in which changes on the server should appear soon.
    ShownFolders& Shown() const { return *context_.shown; }
    // Says whether any window of the program is visible.
    void SetVisible(bool isVisible);
    // Connects, runs the task and applies its results to the folder tree. `done` is called on the main
    // thread.
    void Run(const TUser& account, const TreeTask& task, std::function<void(const Status&)> done = {});
    // Deletes the folder and those below it, on the server and then here. `done` may be called before this
    // returns.
    void DeleteFolder(TMailFolder& folder, std::function<void(const Status&)> done);
    // What a folder path needs on a server.
    struct MissingPath {
        Ref<const TUser> account;
        std::vector<std::string> levels; // For MakeCreateFolderBranchTask. Empty if nothing is missing.
        // The path under which the folder can be found afterwards. A server's delimiter cannot be part of a
        // name.
        std::string path;
    };
    // The path may begin with the name of another account. Nothing is missing of the path of a local folder.
    MissingPath FindMissingPath(const TUser& account, const std::string& path) const;
    // Returns the path of the folder that the task has made. Some servers keep it below the Inbox.
    std::string FindMadePath(const MissingPath& missing, const FolderTreeTask& task) const;
    // Creates what is missing, waits until it is in the tree, and returns the path under which the folder can
    // be found. Not for the main thread, where it returns the path as it is.
    Result<std::string> EnsureFolderForPath(const TUser& account, const std::string& path,
                                            std::stop_token stop);

    // For ContentHelp: lets a viewer fetch the text of a message first and its attachments when they are
    // opened.
    std::shared_ptr<const RemoteParts> GetRemoteParts() const;

private:
    class Parts;

    void UpdateAccount(const Ref<TUser>& user);
    void StopAccount(ImapAccount& account);
    std::vector<std::shared_ptr<ImapAccount::Session>> SessionsOf(const TUser& account) const;
    Mirror MakeMirror(const TMailFolder& folder);
    void StoreState(TImapFolderWatcher& mirror);
    void OnStateChanged(Ref<FolderHandle> folder); // Any thread.
    Status Apply(const TUser& account, const FolderTreeTask& task);
    Status Fetch(const FolderHandle& folder, std::span<const MessageNumber> numbers, bool onlyText) const;
    // Any thread. The work is dropped if the service is gone by then.
    void Post(platform::Task work) const;

    const ImapContext context_;
    MailStore& store_;
    const std::thread::id mainThread_ = std::this_thread::get_id();
    const std::shared_ptr<ImapService*> self_ = std::make_shared<ImapService*>(this);
    std::stop_source stop_;
    EventWatcher watcher_;
    bool isUpdateQueued_ = false;

    mutable std::mutex mutex_; // Guards accounts_ and changedStates_.
    std::map<std::uint32_t, std::shared_ptr<ImapAccount>> accounts_;
    std::vector<Ref<FolderHandle>> changedStates_; // Folders whose state is yet to be stored.
};

}
