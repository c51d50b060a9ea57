#pragma once

#include <functional>
#include <string>
#include <vector>

#include "core/base/Result.h"

namespace mailer {

// The steps by which the program comes to life, in one ordered table, and goes again, backwards. Whoever
// needs something stands behind it. Steps that end threads stand behind everything those threads use, so that
// nothing shared is freed while a thread may still come by.
class LifeCycle {
public:
    struct Step {
        std::string name;              // for the trace and the log
        std::function<Status()> start; // an error ends the start; its text is for people
        std::function<void()> stop;    // may be empty; runs only when its start succeeded
    };

    void Add(Step step) { steps_.push_back(std::move(step)); }

    // Runs the steps in order. On an error, or an exception, everything started so far is stopped again.
    Status Start();
    // Backwards. What a step throws is logged, and the next one runs. A second call does nothing.
    void Stop();

private:
    std::vector<Step> steps_;
    std::size_t started_ = 0;
};

}
