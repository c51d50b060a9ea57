#include "organizer/AlarmTimer.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <sys/timerfd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <limits>
#include <string_view>

namespace mailer::organizer {

AlarmTimer::AlarmTimer()
    : timer_(::timerfd_create(CLOCK_REALTIME, TFD_CLOEXEC | TFD_NONBLOCK)),
      wake_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      zone_(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK)) {
    // The zone is set by replacing the link /etc/localtime.
    if (zone_) ::inotify_add_watch(zone_.Get(), "/etc", IN_CREATE | IN_MOVED_TO);
}

void AlarmTimer::Wake() { ::eventfd_write(wake_.Get(), 1); }

bool AlarmTimer::ReadZoneChange() {
    char events[4096];
    const ssize_t size = ::read(zone_.Get(), events, sizeof events);
    return size > 0 &&
           std::string_view(events, std::size_t(size)).find("localtime") != std::string_view::npos;
}

AlarmTimer::Cause AlarmTimer::Wait(std::optional<std::chrono::sys_seconds> until, std::stop_token stop) {
    // Only an armed timer reports that the clock was set.
    itimerspec setting{};
    setting.it_value.tv_sec =
        until ? std::max<time_t>(1, until->time_since_epoch().count()) : std::numeric_limits<time_t>::max();
    const bool isArmed =
        ::timerfd_settime(timer_.Get(), TFD_TIMER_ABSTIME | TFD_TIMER_CANCEL_ON_SET, &setting, nullptr) == 0;
    if (!isArmed && errno == ECANCELED) return Cause::ClockChanged;

    const std::stop_callback onStop(stop, [this] { Wake(); });
    pollfd waiting[] = {{timer_.Get(), POLLIN, 0}, {wake_.Get(), POLLIN, 0}, {zone_.Get(), POLLIN, 0}};
    constexpr int kFallbackMs = 1000; // for a process that is out of descriptors
    ::poll(waiting, std::size(waiting), isArmed && wake_ ? -1 : kFallbackMs);

    std::uint64_t count = 0;
    ::eventfd_read(wake_.Get(), &count);
    const bool wasSet = ::read(timer_.Get(), &count, sizeof count) < 0 && errno == ECANCELED;
    return ReadZoneChange() ? Cause::ZoneChanged : wasSet ? Cause::ClockChanged : Cause::Other;
}

}
