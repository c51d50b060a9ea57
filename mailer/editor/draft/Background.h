#pragma once

#include <memory>
#include <stop_token>

#include "core/tasks/TaskExecutor.h"

namespace mailer::editor {

// Runs `work(stop)` on a worker thread, and then `done` with its Result on the main thread. If the work was
// cancelled before it began or threw an exception, that result is an error.
template <class Work, class Done>
void RunInBackground(TaskExecutor& executor, Work work, Done done) {
    struct Job final : TSmallTask {
        explicit Job(Work itsWork) : work(std::move(itsWork)) {}
        void Execute() override {
            try {
                result = work(stop.get_token());
            } catch (const std::exception& exception) {
                result = Error(exception.what());
            }
        }
        bool Cancel() override {
            stop.request_stop();
            return true;
        }

        Work work;
        std::stop_source stop;
        std::invoke_result_t<Work&, std::stop_token> result = Error(ErrorKind::Cancelled, {});
    };
    const auto job = std::make_shared<Job>(std::move(work));
    executor.Execute({job}, {}, [job, done = std::move(done)] { done(std::move(job->result)); });
}

}
