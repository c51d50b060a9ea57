#pragma once

#include <chrono>
#include <functional>
#include <mutex>
#include <vector>

namespace mailer::platform {

using SystemTime = std::chrono::sys_time<std::chrono::milliseconds>;
using SteadyTime = std::chrono::steady_clock::time_point;

// Whatever depends on the time takes one of these: the calendar for due times, the steady side for periods.
class Clock {
public:
    virtual ~Clock() = default;
    virtual SystemTime Now() const = 0;
    virtual SteadyTime Steady() const = 0;

    std::chrono::sys_seconds NowSeconds() const { return std::chrono::floor<std::chrono::seconds>(Now()); }
};

// The machine's own clock.
const Clock& SystemClock();

// A clock that stands still until a test moves it.
class FakeClock final : public Clock {
public:
    explicit FakeClock(SystemTime start) : now_(start) {}

    SystemTime Now() const override;
    SteadyTime Steady() const override;

    // Lets time pass: both sides go on.
    void Advance(std::chrono::milliseconds by);
    // Somebody sets the clock: only the calendar changes.
    void Set(SystemTime now);

private:
    mutable std::mutex mutex_; // guards both times
    SystemTime now_;
    SteadyTime steady_{std::chrono::hours(1)};
};

}
