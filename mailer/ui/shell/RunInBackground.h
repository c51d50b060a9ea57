#pragma once

#include <QObject>
#include <QPointer>
#include <utility>

#include "core/tasks/RunInBackground.h"

namespace mailer {

// The same for a receiver that may be deleted meanwhile. `done` is then not called.
template <class Work, class Done>
void RunInBackground(TaskExecutor& executor, QObject* receiver, Work work, Done done) {
    RunInBackground(executor, std::move(work),
                    [alive = QPointer<QObject>(receiver), done = std::move(done)](auto result) mutable {
                        if (alive) done(std::move(result));
                    });
}

}
