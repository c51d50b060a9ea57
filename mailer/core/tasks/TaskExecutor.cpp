#include "core/tasks/TaskExecutor.h"

#include "core/Log.h"

namespace mailer {

namespace {

// Passes everything on, and also requests a stop when the run was cancelled.
class RunUpdater final : public TTaskUpdater {
public:
    RunUpdater(Ref<TTaskUpdater> target, std::stop_token stop)
        : target_(std::move(target)), stop_(std::move(stop)) {}
    void Notify(Progress what, std::int64_t value) override {
        if (target_) target_->Notify(what, value);
    }
    void NotifyText(Progress what, std::string_view text) override {
        if (target_) target_->NotifyText(what, text);
    }
    bool CheckStop() override { return stop_.stop_requested() || (target_ && target_->CheckStop()); }

private:
    Ref<TTaskUpdater> target_;
    std::stop_token stop_;
};

}

bool TaskRun::Wait(std::stop_token stop) const {
    std::unique_lock lock(mutex_);
    return changed_.wait(lock, stop, [this] { return finished_; });
}

bool TaskRun::Finished() const {
    const std::lock_guard lock(mutex_);
    return finished_;
}

void TaskRun::Cancel() { stop_.request_stop(); }

std::shared_ptr<TaskRun> TaskExecutor::Execute(Tasks tasks, Ref<TTaskUpdater> updater,
                                               std::function<void()> done) {
    auto run = std::make_shared<TaskRun>();
    const auto finish = [this, done = std::move(done)](const std::shared_ptr<TaskRun>& ended) {
        // Posted first, so that a caller that waited for the end finds the call in the queue; it waits for
        // the mark.
        if (done)
            mainQueue_.Post([ended, done] {
                ended->Wait();
                done();
            });
        {
            const std::lock_guard lock(ended->mutex_);
            ended->finished_ = true;
        }
        ended->changed_.notify_all();
    };
    for (const auto& task : tasks) task->OnQueued();
    const bool started =
        threads_.Start("tasks", [this, run, finish, tasks, updater](std::stop_token shutdown) mutable {
            try {
                RunAll(tasks, Ref<TTaskUpdater>(MakeRef<RunUpdater>(updater, run->stop_.get_token())), *run,
                       shutdown);
            } catch (const std::exception& e) {
                LogError("TaskExecutor", "run", &e);
            }
            for (const auto& task : tasks) task->OnRunEnded();
            tasks.clear();
            finish(run);
        });
    if (!started) {
        run->Cancel();
        for (const auto& task : tasks) task->OnRunEnded();
        finish(run);
    }
    return run;
}

void TaskExecutor::RunAll(const Tasks& tasks, const Ref<TTaskUpdater>& updater, TaskRun& run,
                          std::stop_token shutdown) {
    const std::stop_callback passOn(shutdown, [&run] { run.Cancel(); });
    // Cancel the running task at once, because it may be waiting for something.
    std::mutex presentMutex; // guards the pointer
    TSmallTask* present = nullptr;
    const std::stop_callback cancelPresent(run.stop_.get_token(), [&] {
        const std::lock_guard lock(presentMutex);
        if (present) present->Cancel();
    });
    const auto setPresent = [&](TSmallTask* task) {
        const std::lock_guard lock(presentMutex);
        present = task;
    };

    for (const auto& task : tasks) {
        if (updater->CheckStop()) break;
        task->SetUpdater(updater);
        setPresent(task.get());
        try {
            if (task->NeedsMainThread())
                mainQueue_.Call([task] { task->Execute(); }, run.stop_.get_token());
            else
                task->Execute();
        } catch (const std::exception& e) {
            LogError("TaskExecutor", "task", &e);
        }
        setPresent(nullptr);
    }
}

void TaskExecutor::Shutdown() { threads_.Stop(); }

}
