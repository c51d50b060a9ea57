#pragma once

#include <list>

#include "core/platform/Thread.h"
#include "imap/session/TaskQueue.h"
#include "net/jobs/Resting.h"
#include "net/transfer/MailJob.h"

namespace mailer::imap {

// What a session asks of the account's folders. Called on the session's threads, with no lock held. The
// implementation reacts by adding tasks.
class SessionOwner {
public:
    virtual ~SessionOwner() = default;
    // The session has a connection, for the first time or again.
    virtual void OnLoggedIn() = 0;
    virtual void OnRefreshDue() = 0;
    // The server has reported changes that need a new listing of the mailbox.
    virtual void OnOutOfStep(const std::shared_ptr<Mailbox>& mailbox) = 0;
    // The mailbox may have flags that the local copy lacks, although its other counters are the same.
    virtual void OnFlagsUnknown(const std::shared_ptr<Mailbox>& mailbox) = 0;
    // The mailbox that an idle session watches. May be null.
    virtual std::shared_ptr<Mailbox> Inbox() = 0;
    // The mailboxes that the user looks at.
    virtual std::vector<std::shared_ptr<Mailbox>> Shown() = 0;
    // The user looks at a mailbox that no connection watches, and it was not checked for a while.
    virtual void OnCheckDue(const std::shared_ptr<Mailbox>& mailbox) = 0;
    // The session has ended because the account was edited, so another one is needed.
    virtual void OnOutdated() = 0;
};

// Returns true if a task has failed because the user was asked for the login and has not entered it.
bool IsLoginUnanswered(const Error& error);

// The intervals of a session. Tests shorten them.
struct SessionTiming {
    using Duration = std::chrono::milliseconds;

    Duration firstRetry = std::chrono::seconds(1); // Doubles with each failure.
    Duration longestRetry = std::chrono::minutes(2);
    Duration beforeIdle = std::chrono::seconds(1);
    Duration beforeInbox = std::chrono::seconds(5); // A quiet connection then returns to the Inbox.
    Duration keepAlive = std::chrono::seconds(30);  // Also how soon a wake from sleep is noticed.
    Duration ifAway = std::chrono::seconds(2);      // How long a new task waits for a server that is away.
    Duration unanswered = std::chrono::seconds(10); // See IsUnanswered.
    Duration renewIdle = std::chrono::minutes(9);   // Routers forget quiet links long before servers do.
    Duration checkShown =
        std::chrono::seconds(50); // How often the folders that the user looks at are checked.
    Duration afterRefusal = std::chrono::minutes(1); // Doubles with each temporary refusal of a task.
};

// The IMAP session of one account: a queue of tasks and the connections that run them.
//
// Once it has been logged in, now or in an earlier run, it replaces lost connections by itself. It ends when
// it is told to, when the account's idle time is over, and after errors that trying again cannot cure. Every
// task that it has accepted ends with an outcome. Its status text is empty while it has nothing to do. All
// functions are safe from any thread.
class TImapConnectionCentreMailTask final : public MailJob, public ByteCounter {
public:
    static constexpr std::string_view kKind = "imap";

    TImapConnectionCentreMailTask(const TransferContext& context, Ref<TUser> account,
                                  std::shared_ptr<SessionOwner> owner, SessionTiming timing = {});
    ~TImapConnectionCentreMailTask() override;

    // Returns false if the session is ending; the task is then untouched.
    bool AddCommandTask(const Task& task);
    bool IsEnding() const;
    // Returns whether a connection is logged in.
    bool IsConnected() const;
    // Returns whether the last connection was lost or could not be made.
    bool IsReconnecting() const;
    // Returns whether there is no connection because the server has not answered for a while.
    bool IsUnanswered() const;
    // Ends a task that no session will run.
    static void Abandon(const Task& task, const Error& reason) { task->Finish(reason); }
    // Shows work that needs no connection, such as the rules for new mail, until the text is empty. Meanwhile
    // the session does not count as resting, so the exit waits.
    void ShowWork(const std::string& text);
    // Makes a session that waits to reconnect try at once.
    void RetryNow();
    // Replaces all connections if the proxy has changed. The tasks stay.
    void FollowProxy();
    // Returns whether the account's server or login has been edited since the session began to use them.
    bool IsOutdated() const;

    // The tasks that have just finished come last in `running`.
    struct Snapshot {
        std::vector<TImapCmdTaskData> running, queued;
    };
    Snapshot GetSnapshot() const;
    std::uint64_t GetTotalBytes() const override;

    // TMailConnectionCentreTask
    std::string_view Kind() const override { return kKind; }
    bool IsLasting() const override { return true; }
    void Run(std::stop_token stop) override;
    void OnDisconnect(DisconnectKind kind) override;
    Conflict ConflictWith(TMailConnectionCentreTask& other) override;

private:
    using Time = platform::SteadyTime;
    using Lock = std::unique_lock<std::mutex>;

    // One connection and its thread. The members are guarded by the session's mutex.
    struct Worker {
        int number = 0;
        Client* client = nullptr; // Set while it is logged in.
        std::shared_ptr<Mailbox> selected;
        Task task;
        std::optional<TImapCmdTaskData> activity; // What it does without a task.
        std::uint64_t bytes = 0;
        std::optional<Time> calledAt; // Set until the server answers for the first time.
        bool wasLoggedIn = false, hasEnded = false;
        bool hasOldProxy = false; // It takes no further task.
        mailer::Status end;
        platform::Thread thread;
    };

    // What a connection depends on.
    struct ServerSettings {
        std::string host, user, password;
        std::int32_t port, security, method, connections;
        bool operator==(const ServerSettings&) const = default;
    };
    ServerSettings ReadServerSettings() const;
    std::optional<net::SocksProxy> ReadProxy() const;
    void KeepLogin(const net::Login& login) override;
    // Whether the account has logged in with its present server settings, perhaps in an earlier run.
    bool HasWorkedWithServer() const;
    void NoteWorkingServer();

    // On the session's thread.
    void Supervise(Lock& lock, std::stop_token stop);
    void Reap(Lock& lock);
    void HandleLoss(Lock& lock, const Error& error, bool wasLoggedIn);
    // Takes the tasks that do not wait for a server that is away.
    std::vector<Task> TakeHopeless();
    bool WantsAnotherConnection() const;
    void StartWorker(std::stop_token stop);
    std::optional<Time> AutoDisconnectTime() const;

    // On a worker's thread.
    mailer::Status Work(Worker& worker, std::stop_token stop);
    Client::Options MakeOptions(int number, std::stop_token stop);
    // `isAwaited` means that the user waits for a task.
    mailer::Status LogIn(Client& client, bool isAwaited);
    mailer::Status Serve(Worker& worker, TImapThread& connection);
    void RunTask(Worker& worker, TImapThread& connection, const Task& task);
    // If the user looks at the selected mailbox and its flags may be old, has them listed. Returns whether
    // that was necessary.
    bool RequestFlags(TImapThread& connection);
    mailer::Status Rest(Worker& worker, TImapThread& connection, bool& logsOut);
    mailer::Status Listen(Worker& worker, TImapThread& connection, SessionTiming::Duration limit);
    void NoteChanges(Worker& worker, TImapThread& connection);
    bool HasWork(const Worker& worker) const;
    // Returns when the next postponed task may run again.
    std::optional<Time> NextPostponed() const;

    // With the mutex held.
    // Returns whether the server has been away for so long that nothing waits for it any more.
    bool IsAway() const;
    bool MayRun(const Worker& worker, const TImapCmdTask& task) const;
    bool HasTasks(TImapCmdTask::Urgency upTo) const;
    // Returns a line about the tasks that the user waits for; empty if there are none.
    std::string DescribeWaiting() const;
    static TImapCmdTaskData DataOf(const TImapCmdTask& task);
    // Tells the user why something will be tried again, and when.
    static std::string RetryText(const Error& error, SessionTiming::Duration delay);
    // Returns for how long.
    SessionTiming::Duration Postpone(TImapCmdTask& task);
    void NoteFinished(const TImapCmdTask& task, const mailer::Status& outcome);
    void WakeAll();

    const std::shared_ptr<SessionOwner> owner_;
    const SessionTiming timing_;

    std::mutex loginMutex_; // Guards the next four, and lets only one connection ask for a password.
    std::optional<net::Login> confirmedLogin_;
    int refusals_ = 0;                     // Of the confirmed login, since it was last accepted.
    std::optional<net::Login> typedLogin_; // By the user, and not judged by the server yet.
    bool reconnectsToLogIn_ = false;       // Set when the user has typed, until a connection is lost.

    // Guards the next one. It is never held together with the other two.
    mutable std::mutex settingsMutex_;
    std::optional<ServerSettings> usedSettings_; // Set by the first connection.

    mutable std::mutex mutex_; // Guards everything below.
    std::condition_variable_any changed_;
    TaskQueue queue_;
    std::list<Worker> workers_;
    std::optional<net::SocksProxy> proxy_;                   // Of new connections.
    std::deque<std::pair<Time, TImapCmdTaskData>> finished_; // For the monitor, the latest last.
    std::size_t maxConnections_;
    std::uint64_t endedBytes_ = 0;
    Time nextStart_{}, lastActivity_{}, lastLogin_{}, lastShownCheck_{};
    int failures_ = 0;
    std::string work_;         // See ShowWork.
    std::string reconnecting_; // Why there is no connection; empty while there is one.
    Error lastLoss_{ErrorKind::Closed, {}};
    std::optional<Time> giveUpAt_; // When the tasks fail that were added while the server is away.
    std::optional<Error> fatal_;
    bool isNews_ = false, wasLoggedIn_ = false, isDisconnecting_ = false, isAborted_ = false,
         isClosed_ = false;
    bool hasTriedInbox_ = false;
    bool hasWorkedBefore_; // In an earlier run. The settings of a new account may be wrong.
};

}
