#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/AccountEvents.h"
#include "core/DataContainer.h"
#include "core/platform/Clock.h"
#include "core/platform/RequestQueue.h"
#include "core/platform/ThreadGroup.h"

namespace mailer {

enum class JobState : std::uint8_t {
    Queued = 0,
    EndedEarly = 1, // Failed or aborted.
    Running = 2,
    Connected = 3,
    Transferring = 4, // Logged in.
    Finished = 5,
};

enum class DisconnectKind { WhenIdle = 1, AfterThisStep = 2, Abort = 3 };

enum class Conflict {
    None,
    Duplicate, // The new job adds nothing to the existing one.
    Wait,      // It may start when the other job has ended.
};

// One network job, such as a check for mail. The connection centre and the job's thread share its ownership.
class TMailConnectionCentreTask : public std::enable_shared_from_this<TMailConnectionCentreTask> {
public:
    // `account` is the account's run-time number, or 0 if the job has no account.
    TMailConnectionCentreTask(std::uint32_t account, std::string accountName)
        : account_(account), accountName_(std::move(accountName)) {}
    virtual ~TMailConnectionCentreTask() = default;

    // Returns the kind, such as "pop3". Jobs of one kind share a limit.
    virtual std::string_view Kind() const = 0;
    // Does the work on the job's own thread. It must return promptly after a stop request, and set the final
    // state; otherwise the job counts as ended early.
    virtual void Run(std::stop_token stop) = 0;
    // Asks the job to end. For Abort, a stop has already been requested.
    virtual void OnDisconnect(DisconnectKind) {}
    // Called once when the job has ended, also if it never ran, on the thread that ended it.
    virtual void OnEnded() {}
    // Returns how this new or waiting job relates to another that has not ended. A duplicate is dropped, so
    // it must pass on anything that the other job lacks. Called on the main thread.
    virtual Conflict ConflictWith(TMailConnectionCentreTask&) { return Conflict::None; }

    // A session that stays connected, such as IMAP's, is exempt from the limit of running jobs.
    virtual bool IsLasting() const { return false; }

    struct JobStatus {
        std::string name;   // "Ann - check mail"
        std::string server; // "pop.example.org / POP3"
        std::string text;   // "Receiving message 3 of 10"
        JobState state = JobState::Queued;
        std::uint64_t done = 0, total = 0;              // Bytes of the whole job. The total is 0 if unknown.
        std::uint32_t messages = 0, count = 0;          // The current message, and how many there are.
        std::uint64_t currentDone = 0, currentSize = 0; // Bytes of the current message.
        std::optional<std::uint64_t> bytesPerSecond;
        std::optional<std::chrono::seconds> timeLeft;
        std::string error; // Why the job ended early, for the user.
        std::string entry; // The dial-up entry that the job needs. Empty if none.
    };
    JobStatus GetStatus() const;
    // Returns nothing while the job is queued.
    std::optional<std::chrono::sys_seconds> StartTime() const;
    // Returns the latest log events that name this job, oldest first.
    static constexpr std::size_t kMaxLogLines = 1000;
    std::vector<TLogEvent> LogLines() const;

    std::uint32_t Number() const { return number_; } // Identifies the job in log events.
    std::uint32_t Account() const { return account_; }
    const std::string& AccountName() const { return accountName_; }
    JobState State() const { return state_; }
    bool IsBusy() const {
        return State() == JobState::Running || State() == JobState::Connected ||
               State() == JobState::Transferring;
    }
    bool HasEnded() const { return State() == JobState::Finished || State() == JobState::EndedEarly; }
    // Keeps the job listed after it has ended.
    void SetKeep(bool keep) { keep_ = keep; }
    bool IsKept() const { return keep_; }

    // Any thread may call these. Once the job has ended, its state no longer changes.
    void SetState(JobState state);
    void SetStatus(const std::function<void(JobStatus&)>& change);

private:
    friend class ConnectionCentre;
    void Changed();

    static std::atomic<std::uint32_t> lastNumber_;
    const std::uint32_t number_ = ++lastNumber_;
    const std::uint32_t account_;
    const std::string accountName_;
    std::atomic<JobState> state_ = JobState::Queued;
    std::atomic<bool> keep_ = false;
    std::stop_source stop_;
    mutable std::mutex mutex_; // guards everything below
    JobStatus status_;
    std::optional<std::chrono::sys_seconds> started_;
    std::deque<TLogEvent> logLines_;
    EventWatcher logWatcher_;
    platform::SteadyTime ended_{};
    std::function<void()> changed_;
    const platform::Clock* clock_ = nullptr;
};

// Queues and starts network jobs. Any thread may add a job; everything else belongs to the main thread, whose
// queue must be served. The end of one job starts the next, without polling.
class ConnectionCentre {
public:
    using Job = std::shared_ptr<TMailConnectionCentreTask>;

    ConnectionCentre(platform::RequestQueue& mainQueue, const platform::Clock& clock);
    ~ConnectionCentre() { Shutdown(); }

    // Sets how many jobs of one kind may use the same dial-up entry, or none, at a time; 0 means no limit.
    // The function is called whenever a job could start, so a changed setting needs no restart.
    void SetLimit(std::function<std::size_t()> jobsOfOneKind) { limit_ = std::move(jobsOfOneKind); }
    // Sets a function that is asked last whenever a job could start. If it returns false, the job waits, and
    // the function's owner calls Update() when that may have changed.
    void SetGate(std::function<bool(TMailConnectionCentreTask&)> gate) { gate_ = std::move(gate); }

    // The watcher runs on the main thread after changes. Several changes may share one call.
    void SetWatcher(std::function<void()> watcher) { watcher_ = std::move(watcher); }

    // Any thread may call it. A duplicate of a listed job is dropped.
    void Add(Job job);
    // Returns the jobs in the order of their arrival. A finished job is removed at once, and one that ended
    // early after kShowFailure.
    const std::vector<Job>& Jobs() const { return jobs_; }

    // A waiting job is removed at once, and a running one when it has ended.
    void Disconnect(TMailConnectionCentreTask& job, DisconnectKind kind);
    void DisconnectAll(DisconnectKind kind);

    static constexpr std::chrono::seconds kShowFailure{5};
    // Returns when Update() must be called even if nothing changes. The event loop's owner sets a timer for
    // it.
    std::optional<platform::SteadyTime> NextUpdate() const;
    void Update();

    // Aborts all jobs and joins their threads. The main queue is not served meanwhile, so a job that waits
    // for it must pass its stop token.
    void Shutdown();

private:
    struct Link; // Tells jobs that outlive the centre that it is gone.
    void AddHere(Job job);
    bool MayStart(TMailConnectionCentreTask& job) const;
    void Start(const Job& job);

    platform::RequestQueue& mainQueue_;
    const platform::Clock& clock_;
    std::shared_ptr<Link> link_;
    std::vector<Job> jobs_;
    std::function<std::size_t()> limit_ = [] { return 10; };
    std::function<bool(TMailConnectionCentreTask&)> gate_;
    std::function<void()> watcher_;
    platform::ThreadGroup threads_;
};

}
