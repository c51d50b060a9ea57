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
    EndedEarly = 1, // failed, aborted or cut off
    Running = 2,
    Connected = 3,
    Transferring = 4, // logged in
    Finished = 5,
};

enum class DisconnectKind { WhenIdle = 1, AfterThisStep = 2, Abort = 3 };

enum class Conflict {
    None,
    Duplicate, // the new job adds nothing to one that is there
    Wait,      // it may start when the other one has ended
};

// One network job: a check, a sending, a session. It waits, runs and ends in the connection centre, which
// shares it with the job's own thread: whoever lets go last frees it.
class TMailConnectionCentreTask : public std::enable_shared_from_this<TMailConnectionCentreTask> {
public:
    // Numbers and names as they are for this run; 0 for jobs of no account.
    TMailConnectionCentreTask(std::uint32_t account, std::string accountName)
        : account_(account), accountName_(std::move(accountName)) {}
    virtual ~TMailConnectionCentreTask() = default;

    // Jobs of one kind share a limit: "pop3", "smtp".
    virtual std::string_view Kind() const = 0;
    // The work, on a thread of its own. It ends in time when `stop` is asked for, and sets the last state
    // itself (Finished or EndedEarly); without that, the centre takes it as ended early.
    virtual void Run(std::stop_token stop) = 0;
    // A gentle request; Abort has already reached Run's stop token.
    virtual void OnDisconnect(DisconnectKind) {}
    // On the main thread: how this new or waiting job goes together with another that has not ended. A
    // duplicate hands over what only it knows.
    virtual Conflict ConflictWith(TMailConnectionCentreTask&) { return Conflict::None; }

    // A session that stays connected, such as IMAP's, is exempt from the limit of running jobs.
    virtual bool IsLasting() const { return false; }

    struct Status {
        std::string server, text;              // "pop.example.org", "Receiving message 3 of 10"
        std::uint64_t done = 0, total = 0;     // bytes of the whole job; total 0 when unknown
        std::uint32_t messages = 0, count = 0; // messages done, and of how many
        std::string error;                     // why it ended early, for people
    };
    Status GetStatus() const;
    // Returns nothing while the job is queued.
    std::optional<std::chrono::sys_seconds> StartTime() const;
    // Returns the latest log events that name this job, oldest first.
    static constexpr std::size_t kMaxLogLines = 1000;
    std::vector<TLogEvent> LogLines() const;

    std::uint32_t Number() const { return number_; } // for events of this job
    std::uint32_t Account() const { return account_; }
    const std::string& AccountName() const { return accountName_; }
    JobState State() const { return state_; }
    bool IsBusy() const {
        return State() == JobState::Running || State() == JobState::Connected ||
               State() == JobState::Transferring;
    }
    bool HasEnded() const { return State() == JobState::Finished || State() == JobState::EndedEarly; }
    // The user wants to go on seeing it after its end.
    void SetKeep(bool keep) { keep_ = keep; }

    // From any thread. The last state stays.
    void SetState(JobState state);
    void SetStatus(const std::function<void(Status&)>& change);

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
    Status status_;
    std::optional<std::chrono::sys_seconds> started_;
    std::deque<TLogEvent> logLines_;
    EventWatcher logWatcher_;
    platform::SteadyTime ended_{};
    std::function<void()> changed_;
    const platform::Clock* clock_ = nullptr;
};

// Where network jobs wait, start and end. Jobs come from any thread; everything else belongs to the main
// thread, whose queue must be served. Nothing polls: the end of one job starts the next.
class ConnectionCentre {
public:
    using Job = std::shared_ptr<TMailConnectionCentreTask>;

    ConnectionCentre(platform::RequestQueue& mainQueue, const platform::Clock& clock);
    ~ConnectionCentre() { Shutdown(); }

    // Sets how many jobs of one kind may run at a time; 0 means no limit. The function is called whenever a
    // job could start, so a changed setting needs no restart.
    void SetLimit(std::function<std::size_t()> jobsOfOneKind) { limit_ = std::move(jobsOfOneKind); }
    // Called on the main thread after every change worth showing, many changes at once.
    void SetWatcher(std::function<void()> watcher) { watcher_ = std::move(watcher); }

    // From any thread. A duplicate of a listed job vanishes.
    void Add(Job job);
    // In the order they came. A finished job is gone at once, one that ended early after kShowFailure.
    const std::vector<Job>& Jobs() const { return jobs_; }
    bool HasBusyJobs() const;

    // A waiting job is gone at once, a running one when it has ended.
    void Disconnect(TMailConnectionCentreTask& job, DisconnectKind kind);
    void DisconnectAll(DisconnectKind kind);
    // Starts the waiting jobs of a kind and account that another job's success sets free, also over the
    // limit.
    void StartWaiting(std::string_view kind, std::uint32_t account);

    static constexpr std::chrono::seconds kShowFailure{5};
    // When Update() has something to do without a change: the owner of the event loop sets a timer for it.
    std::optional<platform::SteadyTime> NextUpdate() const;
    void Update();

    // Aborts everything and waits for the jobs' threads. The main queue is served meanwhile by nobody, so no
    // job may wait for it without its stop token.
    void Shutdown();

private:
    struct Link; // lets late changes of jobs see that the centre is gone
    void AddHere(Job job);
    bool MayStart(TMailConnectionCentreTask& job) const;
    void Start(const Job& job);

    platform::RequestQueue& mainQueue_;
    const platform::Clock& clock_;
    std::shared_ptr<Link> link_;
    std::vector<Job> jobs_;
    std::function<std::size_t()> limit_ = [] { return 10; };
    std::function<void()> watcher_;
    platform::ThreadGroup threads_;
};

}
