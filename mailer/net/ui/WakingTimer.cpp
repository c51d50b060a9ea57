/*
 * Calls a function after a wait that is measured on CLOCK_BOOTTIME, which also counts the time
 * asleep. The Qt event loop watches a timerfd through a socket notifier, and a QTimer takes over
 * if no descriptor can be had.
 */
#include "net/ui/WakingTimer.h"

#include <sys/timerfd.h>

#include <algorithm>
#include <cstdint>
#include <limits>

namespace mailer {

WakingTimer::WakingTimer(std::function<void()> act)
    : timer_(::timerfd_create(CLOCK_BOOTTIME, TFD_CLOEXEC | TFD_NONBLOCK)) {
    fallback_.setSingleShot(true);
    QObject::connect(&fallback_, &QTimer::timeout, act);
    if (!timer_) return;
    notifier_.emplace(timer_.Get(), QSocketNotifier::Read);
    QObject::connect(&*notifier_, &QSocketNotifier::activated, [this, act = std::move(act)] {
        std::uint64_t count = 0;
        // Reading resets the descriptor, which would otherwise stay readable and fire the notifier
        // again and again. If Stop came in between, the read fails and nothing is called.
        if (::read(timer_.Get(), &count, sizeof count) == sizeof count) act();
    });
}

void WakingTimer::Start(std::chrono::nanoseconds wait) {
    wait = std::max(wait, std::chrono::nanoseconds(1)); // Zero would stop the timer.
    if (!timer_) {
        const auto milliseconds = std::chrono::ceil<std::chrono::milliseconds>(wait).count();
        // The wait is rounded up so as not to end early, and capped at the largest int, about 24.8
        // days.
        return fallback_.start(
            static_cast<int>(std::min<std::int64_t>(milliseconds, std::numeric_limits<int>::max())));
    }
    const auto seconds = std::chrono::floor<std::chrono::seconds>(wait);
    // The empty first member means no repetition. A wait of 1.5 s becomes 1 second and 500'000'000
    // nanoseconds.
    const itimerspec setting{{}, {seconds.count(), (wait - seconds).count()}};
    ::timerfd_settime(timer_.Get(), 0, &setting, nullptr);
}

void WakingTimer::Stop() {
    fallback_.stop();
    const itimerspec none{};
    if (timer_) ::timerfd_settime(timer_.Get(), 0, &none, nullptr);
}

}
