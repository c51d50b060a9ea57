#pragma once

#include <QObject>
#include <QPointer>
#include <memory>
#include <optional>
#include <type_traits>
#include <utility>

#include "core/tasks/TaskExecutor.h"

namespace mailer {

// Runs `work` on a thread of the executor, and then `done` with its result on the main thread. `done` is not
// called if `receiver` was deleted meanwhile or `work` threw. Either function may be destroyed on any thread.
template <class Work, class Done>
void RunInBackground(TaskExecutor& executor, QObject* receiver, Work work, Done done) {
    struct Job final : TSmallTask {
        explicit Job(Work itsWork) : work(std::move(itsWork)) {}
        void Execute() override { result.emplace(work()); }

        Work work;
        std::optional<std::invoke_result_t<Work&>> result;
    };
    const auto job = std::make_shared<Job>(std::move(work));
    executor.Execute({job}, {}, [job, alive = QPointer<QObject>(receiver), done = std::move(done)]() mutable {
        if (alive && job->result) done(std::move(*job->result));
    });
}

}
