#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>

#include "core/base/TextId.h"
#include "core/platform/Clock.h"
#include "imap/session/ImapConnection.h"

namespace mailer::imap {

// What the monitor shows of a task.
struct TImapCmdTaskData {
    // The numbers select the monitor's texts.
    enum class State {
        Queued = 0,
        Started = 1,
        Selecting = 2,
        Headers = 3,
        FolderList = 4,
        Expunging = 5,
        Flags = 6,
        Messages = 7,
        Copying = 8,
        Appending = 9,
        Idle = 10,
        Finished = 11,
    };

    std::string description;
    std::string folder = {};
    int priority = 0;
    State state = State::Queued;
    platform::SteadyTime since = {};
    // The finished share of the work, from 0 to 1, and the one at which this run of the task began. Negative
    // if unknown.
    float share = -1, firstShare = -1;
    std::string problem = {}; // Why a finished task has failed.
};

// One piece of IMAP work. A session queues it and runs it on one of its connections.
//
// If the connection breaks, Run is called again on a new one. A task therefore records what the server has
// confirmed, and what it may have done without confirming, and never repeats either blindly.
class TImapCmdTask {
public:
    using State = TImapCmdTaskData::State;

    enum class Urgency {
        Needed,      // Is finished before a gentle disconnect.
        Dispensable, // May be dropped then.
        Background,  // Also does not keep the session from disconnecting by itself.
    };
    struct Traits {
        TextId description;
        int priority; // Higher runs first.
        Urgency urgency = Urgency::Needed;
    };

    // Tasks that share a mailbox never run at the same time. A task runs on the connection that has its first
    // mailbox selected, if there is one.
    explicit TImapCmdTask(Traits traits, std::vector<std::shared_ptr<Mailbox>> mailboxes = {})
        : traits_(traits), mailboxes_(std::move(mailboxes)) {}
    virtual ~TImapCmdTask() = default;

    const Traits& GetTraits() const { return traits_; }
    const std::vector<std::shared_ptr<Mailbox>>& Mailboxes() const { return mailboxes_; }

    virtual Status Run(TImapThread& connection) = 0;
    // Returns true if this queued task does everything that `newer` would. `newer` then ends with it.
    virtual bool Covers(const TImapCmdTask& /*newer*/) const { return false; }

    // Waits for the end and returns the outcome. When `mustStop` returns true the task is cancelled: at once
    // if it has not started, otherwise at its next safe point. Not for the main thread or a connection's.
    Status Wait(const std::function<bool()>& mustStop = {});
    // The same, but does not wait for a cancelled task, which must keep everything that it uses.
    Status WaitUnlessStopped(const std::function<bool()>& mustStop);
    void Cancel() { isCancelled_ = true; }
    // Ends the task, unless it has started or others wait for it, too.
    void Withdraw();
    // Returns whether the server may have received a command that must not be repeated blindly.
    bool MayHaveChangedServer() const { return mayHaveChangedServer_; }
    // Call it before queuing. The task is not given up while the server is away.
    void WaitForServer() { waitsForServer_ = true; }
    // Call it before queuing. A refusal that is only temporary postpones the task instead of ending it.
    void WaitWhileBusy() { waitsWhileBusy_ = true; }

    // Set these before queuing. They may be called on any thread.
    std::function<void(const Status&)> onDone;
    std::function<void(const std::string& line)> onStep;

protected:
    // Returns an error once the task has been cancelled.
    Status CheckCancelled() const;
    // For long work: returns true if a more urgent task is waiting, or if the connection is being replaced.
    // Run must then return success at once, and is called again afterwards.
    bool Yield() { return hasYielded_ = isOvertaken_ && isOvertaken_(false); }
    // The same for every task that is waiting, except those in the background. They run first.
    bool LetOthersPass() { return letsPass_ = hasYielded_ = isOvertaken_ && isOvertaken_(true); }
    // Call it before sending a command that must not be repeated blindly.
    void NoteChangingServer() { mayHaveChangedServer_ = true; }
    // Call it when a part of the work is done that a lost connection cannot undo. Only the losses since then
    // count against the task.
    void NoteLasting() { hasLasting_ = true; }
    void SetProgressState(State state) { state_ = state; }
    // Reports how many bytes of a large transfer have arrived.
    void SetProgress(std::uint64_t done, std::uint64_t total) const { onProgress_(done, total); }
    // Tells the monitor how much of the whole task is done.
    void SetShare(std::size_t done, std::size_t total) {
        const float share = total == 0 ? -1 : static_cast<float>(done) / static_cast<float>(total);
        if (firstShare_ < 0) firstShare_ = share;
        share_ = share;
    }
    void Step(const std::string& line) const {
        if (onStep) onStep(line);
    }
    // Called once, before anybody learns the outcome.
    virtual void OnEnded(const Status&) {}

private:
    friend class TImapConnectionCentreMailTask;
    friend class TaskQueue;
    enum class Phase { Waiting, Running, Ending, Ended };

    // Return false if the task has ended.
    bool ChangePhase(Phase from, Phase to);
    bool Absorb(const std::shared_ptr<TImapCmdTask>& newer);
    Status Wait(const std::function<bool()>& mustStop, bool leavesCancelled);
    // Only the first call counts.
    void Finish(const Status& outcome, bool onlyIfWaiting = false);

    const Traits traits_;
    const std::vector<std::shared_ptr<Mailbox>> mailboxes_;
    bool waitsForServer_ = false, waitsWhileBusy_ = false;
    std::atomic<bool> isCancelled_ = false, mayHaveChangedServer_ = false;
    std::atomic<State> state_ = State::Queued;
    std::atomic<float> share_ = -1, firstShare_ = -1;
    platform::SteadyTime since_{}; // This and the next three are guarded by the session.
    platform::SteadyTime notBefore_{};
    std::optional<platform::SteadyTime> refusedSince_;
    int runs_ = 0;
    std::function<bool(bool byAny)> isOvertaken_; // This and the next four belong to the running thread.
    std::function<void(std::uint64_t, std::uint64_t)> onProgress_;
    bool hasYielded_ = false, letsPass_ = false, hasLasting_ = false;

    std::mutex mutex_; // Guards everything below.
    std::condition_variable ended_;
    Phase phase_ = Phase::Waiting;
    Status outcome_;
    std::vector<std::shared_ptr<TImapCmdTask>> absorbed_;
};

using Task = std::shared_ptr<TImapCmdTask>;

// A task that works in its first mailbox. It carries the UIDVALIDITY under which it was requested and fails
// if the mailbox has been replaced since.
class TImapSelectFolderTask : public TImapCmdTask {
public:
    enum class Validity { Required, Any };

    TImapSelectFolderTask(Traits traits, std::vector<std::shared_ptr<Mailbox>> mailboxes,
                          Validity validity = Validity::Required)
        : TImapCmdTask(traits, std::move(mailboxes)),
          uidValidity_(validity == Validity::Required ? Mailboxes().front()->UidValidity() : 0) {}

    Status Run(TImapThread& connection) final;

protected:
    Status Select(TImapThread& connection);
    virtual Status OnFolderSelected(TImapThread& connection) = 0;

private:
    const std::uint32_t uidValidity_;
};

}
