#pragma once

#include <chrono>
#include <optional>
#include <stop_token>

#include "core/platform/FileDescriptor.h"

namespace mailer::organizer {

// Waits for a time of the system's calendar clock. Time that the machine spends asleep counts.
class AlarmTimer {
public:
    AlarmTimer();

    enum class Cause { Other, ClockChanged, ZoneChanged };
    // Returns at `until`, after Wake or a stop, or when the clock or the time zone has been set.
    Cause Wait(std::optional<std::chrono::sys_seconds> until, std::stop_token stop);
    // Ends the present or the next wait. Safe from any thread.
    void Wake();

private:
    bool ReadZoneChange();

    platform::FileDescriptor timer_, wake_, zone_;
};

}
