/*
 * Keeps the list of jobs and starts them when the limit, their conflicts and the gate allow it.
 * The list belongs to the main thread: Add posts to its queue, and a job's change of state or
 * status, made on any thread, leads to a posted Update. Update drops ended jobs and starts waiting
 * ones, each on its own thread. Each job guards its status, log lines and times with its own
 * mutex. Shutdown first cuts the link between jobs and centre and then stops the threads.
 */
#include "net/jobs/ConnectionCentre.h"

#include <algorithm>

#include "core/Log.h"
#include "core/Texts.h"

namespace mailer {

std::atomic<std::uint32_t> TMailConnectionCentreTask::lastNumber_{0};

TMailConnectionCentreTask::JobStatus TMailConnectionCentreTask::GetStatus() const {
    const std::lock_guard lock(mutex_);
    return status_;
}

std::optional<std::chrono::sys_seconds> TMailConnectionCentreTask::StartTime() const {
    const std::lock_guard lock(mutex_);
    return started_;
}

std::vector<TLogEvent> TMailConnectionCentreTask::LogLines() const {
    const std::lock_guard lock(mutex_);
    return {logLines_.begin(), logLines_.end()};
}

void TMailConnectionCentreTask::SetState(JobState state) {
    {
        const std::lock_guard lock(mutex_);
        // An end state is final, so the first one wins, and OnEnded below runs at most once even
        // if two threads end the job together.
        if (HasEnded() || state == State()) return;
        state_ = state;
        status_.state = state;
        if (state == JobState::Running && clock_) started_ = clock_->NowSeconds();
        if (HasEnded()) {
            if (clock_) ended_ = clock_->Steady();
            status_.text = GetLng(Text::Finished);
            status_.currentDone = status_.currentSize = 0;
            status_.timeLeft.reset();
        }
    }
    // Outside the lock, because Changed takes the same mutex.
    Changed();
    if (state == JobState::Finished || state == JobState::EndedEarly) OnEnded();
}

// The change runs under the job's mutex, so it must not call GetStatus, SetState or anything else
// that locks it again.
void TMailConnectionCentreTask::SetStatus(const std::function<void(JobStatus&)>& change) {
    {
        const std::lock_guard lock(mutex_);
        change(status_);
    }
    Changed();
}

void TMailConnectionCentreTask::Changed() {
    std::function<void()> changed;
    {
        const std::lock_guard lock(mutex_);
        // Copied so that it can be called without the lock. It is empty until the job has been
        // added to a centre.
        changed = changed_;
    }
    if (changed) changed();
}

// Jobs share it with the centre. Many changes make one request to the main thread.
struct ConnectionCentre::Link {
    platform::RequestQueue& queue;
    std::mutex mutex; // guards both fields; the main thread, which alone writes the first, reads it without
    ConnectionCentre* centre;
    bool posted = false;

    Link(platform::RequestQueue& q, ConnectionCentre* c) : queue(q), centre(c) {}
};

ConnectionCentre::ConnectionCentre(platform::RequestQueue& mainQueue, const platform::Clock& clock)
    : mainQueue_(mainQueue), clock_(clock), link_(std::make_shared<Link>(mainQueue, this)) {}

void ConnectionCentre::Add(Job job) {
    mainQueue_.Post([link = link_, job = std::move(job)]() mutable {
        if (link->centre) link->centre->AddHere(std::move(job)); // cleared on this thread only
    });
}

void ConnectionCentre::AddHere(Job job) {
    // A job that is already listed, or that duplicates one that has not ended, is dropped without
    // a change of its state.
    if (std::find(jobs_.begin(), jobs_.end(), job) != jobs_.end()) return;
    for (const Job& other : jobs_)
        if (!other->HasEnded() && job->ConflictWith(*other) == Conflict::Duplicate) return;
    EventWatcher logWatcher =
        WatchEvents({.task = job->Number()}, [weak = std::weak_ptr(job)](const TLogEvent& event) {
            const Job alive = weak.lock();
            if (!alive) return;
            {
                const std::lock_guard lock(alive->mutex_);
                alive->logLines_.push_back(event);
                if (alive->logLines_.size() > TMailConnectionCentreTask::kMaxLogLines)
                    alive->logLines_.pop_front();
            }
            alive->Changed();
        });
    {
        const std::lock_guard lock(job->mutex_);
        job->logWatcher_ = std::move(logWatcher);
        job->clock_ = &clock_;
        // Holds the link and not the centre, since a job can still report a change after Shutdown.
        job->changed_ = [link = link_] {
            {
                const std::lock_guard guard(link->mutex);
                if (!link->centre || std::exchange(link->posted, true)) return;
            }
            link->queue.Post([link] {
                {
                    const std::lock_guard guard(link->mutex);
                    // Reset before the update, so that a change made while it runs posts another
                    // one and is not lost.
                    link->posted = false;
                }
                if (link->centre) link->centre->Update();
            });
        };
    }
    jobs_.push_back(std::move(job));
    Update();
}

// Counts the busy jobs of the same kind and entry, leaving out lasting ones. With a limit of 2 and
// two of them running, a third waits; a limit of 0 means none. A lasting job ignores the limit but
// not the conflicts.
bool ConnectionCentre::MayStart(TMailConnectionCentreTask& job) const {
    std::size_t running = 0;
    bool earlier = true;
    for (const Job& other : jobs_) {
        if (other.get() == &job) {
            earlier = false;
            continue;
        }
        if (other->IsBusy() && !other->IsLasting() && other->Kind() == job.Kind() &&
            other->GetStatus().entry == job.GetStatus().entry)
            ++running;
        // Of two waiting jobs that exclude each other, the first goes first.
        const bool counts = other->IsBusy() || (earlier && !other->HasEnded());
        if (counts && job.ConflictWith(*other) != Conflict::None) return false;
    }
    const std::size_t limit = limit_();
    return limit == 0 || running < limit || job.IsLasting();
}

void ConnectionCentre::Start(const Job& job) {
    // A refused job stays queued, and the next Update asks again.
    if (gate_ && !gate_(*job)) return;
    // Set before the thread starts, so that MayStart already sees it for the next job in the same
    // Update.
    job->SetState(JobState::Running);
    const bool started = threads_.Start(std::string(job->Kind()), [job](std::stop_token shutdown) {
        // Passes the shutdown of the threads on to the job's own stop source, which Disconnect
        // uses as well, so Run has to watch only one token.
        const std::stop_callback passOn(shutdown, [&] { job->stop_.request_stop(); });
        try {
            job->Run(job->stop_.get_token());
        } catch (const std::exception& e) {
            LogError("ConnectionCentre", job->Kind(), &e);
            job->SetStatus([&](auto& status) { status.error = e.what(); });
        }
        job->SetState(JobState::EndedEarly); // unless it said otherwise
    });
    if (!started) job->SetState(JobState::EndedEarly);
}

void ConnectionCentre::Disconnect(TMailConnectionCentreTask& job, DisconnectKind kind) {
    // A queued job has no thread to stop. As Finished, and not EndedEarly, it leaves the list at
    // the next Update.
    if (job.State() == JobState::Queued) {
        job.SetState(JobState::Finished);
        return;
    }
    if (kind == DisconnectKind::Abort) job.stop_.request_stop();
    job.OnDisconnect(kind);
}

void ConnectionCentre::DisconnectAll(DisconnectKind kind) {
    for (const Job& job : std::vector<Job>(jobs_)) Disconnect(*job, kind);
}

// Returns when the first failed job is due to leave the list, or nothing if none is waiting for
// that. Kept jobs have no such time.
std::optional<platform::SteadyTime> ConnectionCentre::NextUpdate() const {
    std::optional<platform::SteadyTime> next;
    for (const Job& job : jobs_) {
        if (job->State() != JobState::EndedEarly || job->keep_) continue;
        const std::lock_guard lock(job->mutex_);
        const platform::SteadyTime due = job->ended_ + kShowFailure;
        if (!next || due < *next) next = due;
    }
    return next;
}

void ConnectionCentre::Update() {
    const platform::SteadyTime now = clock_.Steady();
    std::erase_if(jobs_, [&](const Job& job) {
        if (!job->HasEnded() || job->keep_) return false;
        // SetState writes the end time after the state but under the same lock, so taking it here
        // ensures that the time is there.
        const std::lock_guard lock(job->mutex_);
        return job->State() == JobState::Finished || job->ended_ + kShowFailure <= now;
    });
    // Works on a copy, so that the loop stays valid if the gate or a job's handler changes the
    // list.
    for (const Job& job : std::vector<Job>(jobs_))
        if (job->State() == JobState::Queued && MayStart(*job)) Start(job);
    if (watcher_) watcher_();
}

void ConnectionCentre::Shutdown() {
    {
        const std::lock_guard lock(link_->mutex);
        // Comes first: from now on jobs post no more updates, and requests already in the queue
        // find no centre and do nothing.
        link_->centre = nullptr;
    }
    watcher_ = nullptr;
    DisconnectAll(DisconnectKind::Abort);
    threads_.Stop();
    jobs_.clear();
}

}
