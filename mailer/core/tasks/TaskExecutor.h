#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>
#include <vector>

#include "core/platform/RequestQueue.h"
#include "core/platform/ThreadGroup.h"
#include "core/tasks/SmallTask.h"

namespace mailer {

// The caller's handle to one list of tasks that the executor runs.
class TaskRun {
public:
    // Waits until every task has ended; false when `stop` was asked for first (the run goes on).
    bool Wait(std::stop_token stop = {}) const;
    bool Finished() const;
    // Asks the current task to stop. The remaining tasks do not start.
    void Cancel();
    bool Cancelled() const { return stop_.stop_requested(); }

private:
    friend class TaskExecutor;
    mutable std::mutex mutex_; // guards the mark
    mutable std::condition_variable_any changed_;
    bool finished_ = false;
    std::stop_source stop_;
};

// Runs small tasks away from the main thread, one after another within a run, several runs at once.
//
// Tasks are shared between the executor and the caller. The executor releases them when the run has ended, so
// results can be read afterwards, and a caller may stop waiting at any time.
class TaskExecutor {
public:
    using Tasks = std::vector<std::shared_ptr<TSmallTask>>;

    // Main-thread work goes through this queue, which outlives the executor.
    explicit TaskExecutor(platform::RequestQueue& mainQueue) : mainQueue_(mainQueue) {}
    ~TaskExecutor() { Shutdown(); }

    // `updater` receives the progress of every task and may end the run. `done` is called on the main thread
    // after the last task, also when the run was cancelled. Tasks that ask for the main thread are run there.
    std::shared_ptr<TaskRun> Execute(Tasks tasks, Ref<TTaskUpdater> updater = {},
                                     std::function<void()> done = {});

    // Cancels all runs and waits until their threads have ended.
    void Shutdown();

private:
    void RunAll(const Tasks& tasks, const Ref<TTaskUpdater>& updater, TaskRun& run, std::stop_token shutdown);

    platform::RequestQueue& mainQueue_;
    platform::ThreadGroup threads_;
};

}
