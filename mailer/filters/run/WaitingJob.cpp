#include "filters/run/WaitingJob.h"

#include <condition_variable>

#include "net/jobs/ConnectionCentre.h"
#include "store/accounts/Account.h"

namespace mailer::filters {

namespace {

class WaitingJob final : public TMailConnectionCentreTask {
public:
    WaitingJob(const TUser& account, std::stop_source stopWaiting)
        : TMailConnectionCentreTask(account.Number(), account.GetName()),
          stopWaiting_(std::move(stopWaiting)) {}

    std::string_view Kind() const override { return "rule"; }

    void Run(std::stop_token aborted) override {
        std::unique_lock lock(mutex_);
        const bool isOver = changed_.wait(lock, aborted, [this] { return isOver_; });
        lock.unlock();
        if (!isOver) stopWaiting_.request_stop();
        SetState(JobState::Finished);
    }

    void End() {
        const std::lock_guard lock(mutex_);
        isOver_ = true;
        changed_.notify_all();
    }

private:
    std::stop_source stopWaiting_;
    std::mutex mutex_; // Guards isOver_.
    std::condition_variable_any changed_;
    bool isOver_ = false;
};

}

std::shared_ptr<void> ShowWaitingJob(ConnectionCentre& centre, const TUser& account, const std::string& text,
                                     std::stop_source stop) {
    const auto job = std::make_shared<WaitingJob>(account, std::move(stop));
    job->SetStatus([&](WaitingJob::JobStatus& status) {
        status.name = account.GetName() + " - " + text;
        status.text = text;
    });
    centre.Add(job);
    return {job.get(), [job](void*) { job->End(); }};
}

}
