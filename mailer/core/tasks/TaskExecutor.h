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

// One list of tasks on its way through the executor, seen by whoever asked for it.
class TaskRun {
public:
    // Waits until every task has ended; false when `stop` was asked for first (the run goes on).
    bool Wait(std::stop_token stop = {}) const;
    bool Finished() const;
    // The present task is asked to end, those after it never begin.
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
// Tasks are shared between the executor and whoever asked: the executor lets go of them when the run has
// ended, so results can be read afterwards, and a caller that stopped waiting leaves nothing behind that
// could be freed too early.
class TaskExecutor {
public:
    using Tasks = std::vector<std::shared_ptr<TSmallTask>>;

    // Main-thread work goes through this queue, which outlives the executor.
    explicit TaskExecutor(platform::RequestQueue& mainQueue) : mainQueue_(mainQueue) {}
    ~TaskExecutor() { Shutdown(); }

    // `updater` hears of the progress of every task and may end the run. `done` is called on the main thread
    // after the last task, also when the run was cancelled. Tasks that ask for the main thread are run there.
    std::shared_ptr<TaskRun> Execute(Tasks tasks, Ref<TTaskUpdater> updater = {},
                                     std::function<void()> done = {});
    // One task, with the caller waiting for its end. Not for the main thread, unless the work is known to be
    // short.
    void ExecuteAndWait(std::shared_ptr<TSmallTask> task, Ref<TTaskUpdater> updater = {});

    // Cancels all runs and waits until their threads have ended.
    void Shutdown();

    // Wakes the runs that wait for work going on elsewhere.
    static void SomethingEnded();

private:
    void RunAll(const Tasks& tasks, const Ref<TTaskUpdater>& updater, TaskRun& run, std::stop_token shutdown);

    platform::RequestQueue& mainQueue_;
    platform::ThreadGroup threads_;
};

}
