#pragma once

#include <functional>
#include <memory>
#include <string>

#include "core/tasks/TaskExecutor.h"

namespace mailer {

// Work on many messages that the user has started and would miss. The exit waits for it or asks. Get it from
// Services::interfaces. Main thread only.
class UserTasks {
public:
    // The run counts until it has finished. Call RunEnded from its `done`.
    virtual void Add(std::string name, std::shared_ptr<TaskRun> run) = 0;
    virtual void RunEnded() = 0;

protected:
    ~UserTasks() = default;
};

}
