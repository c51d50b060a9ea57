#include "core/platform/Clock.h"

namespace mailer::platform {

namespace {

class RealClock final : public Clock {
public:
    SystemTime Now() const override {
        return std::chrono::floor<std::chrono::milliseconds>(std::chrono::system_clock::now());
    }
    SteadyTime Steady() const override { return std::chrono::steady_clock::now(); }
};

}

const Clock& SystemClock() {
    static const RealClock clock;
    return clock;
}

SystemTime FakeClock::Now() const {
    const std::lock_guard lock(mutex_);
    return now_;
}

SteadyTime FakeClock::Steady() const {
    const std::lock_guard lock(mutex_);
    return steady_;
}

void FakeClock::Advance(std::chrono::milliseconds by) {
    const std::lock_guard lock(mutex_);
    now_ += by;
    steady_ += by;
}

void FakeClock::Set(SystemTime now) {
    const std::lock_guard lock(mutex_);
    now_ = now;
}

}
