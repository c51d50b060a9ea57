#pragma once

#include <memory>
#include <stop_token>
#include <type_traits>
#include <utility>

#include "core/Log.h"
#include "core/base/Result.h"
#include "core/tasks/TaskExecutor.h"

namespace mailer {

namespace detail {

template <class T>
Result<T> AsResult(T value) {
    return value;
}
template <class T>
Result<T> AsResult(Result<T> result) {
    return result;
}

template <class Work>
auto CallForResult(Work& work, std::stop_token stop) {
    if constexpr (std::is_invocable_v<Work&, std::stop_token>)
        return AsResult(work(std::move(stop)));
    else if constexpr (std::is_void_v<std::invoke_result_t<Work&>>)
        return work(), Status();
    else
        return AsResult(work());
}

}

// Runs `work()` or `work(stop)` on a thread of the executor, and then `done` with its Result on the main
// thread. If the work threw an exception, or was cancelled before it began, that result is an error. Either
// function may be destroyed on any thread. The returned run ends before `done` is called.
template <class Work, class Done>
std::shared_ptr<TaskRun> RunInBackground(TaskExecutor& executor, Work work, Done done) {
    struct Job final : TSmallTask {
        explicit Job(Work itsWork) : work(std::move(itsWork)) {}
        void Execute() override {
            try {
                result = detail::CallForResult(work, stop.get_token());
            } catch (const std::exception& exception) {
                LogError("RunInBackground", "work", &exception);
                result = Error(exception.what());
            }
        }
        bool Cancel() override {
            stop.request_stop();
            return true;
        }

        Work work;
        std::stop_source stop;
        decltype(detail::CallForResult(std::declval<Work&>(), {})) result = Error(ErrorKind::Cancelled, {});
    };
    const auto job = std::make_shared<Job>(std::move(work));
    return executor.Execute({job}, {},
                            [job, done = std::move(done)]() mutable { done(std::move(job->result)); });
}

}
