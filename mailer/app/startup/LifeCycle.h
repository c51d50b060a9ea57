#pragma once

#include <functional>
#include <string>
#include <vector>

#include "core/base/Result.h"

namespace mailer {

// An ordered table of start-up steps, which are stopped in reverse order. A step comes after the steps it
// depends on. A step that stops threads comes after everything those threads use, so that nothing is freed
// while they run.
class LifeCycle {
public:
    struct Step {
        std::string name;              // for the trace and the log
        std::function<Status()> start; // an error aborts the start; its text is shown to the user
        std::function<void()> stop;    // may be empty; runs only when its start succeeded
    };

    void Add(Step step) { steps_.push_back(std::move(step)); }

    // Runs the steps in order. On an error, or an exception, everything started so far is stopped again.
    Status Start();
    // Stops the started steps in reverse order. An exception is logged and the next step runs. A second call
    // does nothing.
    void Stop();

private:
    std::vector<Step> steps_;
    std::size_t started_ = 0;
};

}
