#pragma once

#include <chrono>
#include <functional>
#include <mutex>
#include <vector>

namespace mailer::platform {

using SystemTime = std::chrono::sys_time<std::chrono::milliseconds>;
using SteadyTime = std::chrono::steady_clock::time_point;

// The time source for time-dependent code: calendar time for due dates, steady time for intervals.
class Clock {
public:
    virtual ~Clock() = default;
    virtual SystemTime Now() const = 0;
    virtual SteadyTime Steady() const = 0;

    std::chrono::sys_seconds NowSeconds() const { return std::chrono::floor<std::chrono::seconds>(Now()); }
};

// Returns the real clock.
const Clock& SystemClock();

// A clock for tests that moves only when told to.
class FakeClock final : public Clock {
public:
    explicit FakeClock(SystemTime start) : now_(start) {}

    SystemTime Now() const override;
    SteadyTime Steady() const override;

    // Advances both the calendar and the steady time.
    void Advance(std::chrono::milliseconds by);
    // Changes only the calendar time, as setting the system clock does.
    void Set(SystemTime now);

private:
    mutable std::mutex mutex_; // guards both times
    SystemTime now_;
    SteadyTime steady_{std::chrono::hours(1)};
};

}
