#pragma once

#include <algorithm>
#include <chrono>

#include "core/platform/Clock.h"

namespace mailer::platform {

// Measures time that includes the machine's sleep, during which the steady clock stands still. The calendar
// clock goes on, but may be set back. So the longer of the two times counts.
class Stopwatch {
public:
    explicit Stopwatch(const Clock& clock) : steady_(clock.Steady()), calendar_(clock.Now()) {}

    std::chrono::milliseconds Elapsed(const Clock& clock) const {
        return std::max(std::chrono::floor<std::chrono::milliseconds>(clock.Steady() - steady_),
                        clock.Now() - calendar_);
    }

private:
    SteadyTime steady_;
    SystemTime calendar_;
};

}
