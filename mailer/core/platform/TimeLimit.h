#pragma once

#include <chrono>
#include <functional>
#include <stop_token>

#include "core/platform/Thread.h"

namespace mailer::platform {

// Waits for this time, but no longer than until a stop is requested. Returns whether the whole time has
// passed.
bool PauseFor(std::chrono::milliseconds time, const std::stop_token& stop);

// Its token requests a stop when the time is over, or earlier if `stop` does.
class TimeLimit {
public:
    explicit TimeLimit(std::chrono::milliseconds limit, std::stop_token stop = {});

    std::stop_token Token() const { return source_.get_token(); }

private:
    std::stop_source source_;
    const std::stop_callback<std::function<void()>> forward_;
    const Thread timer_;
};

}
