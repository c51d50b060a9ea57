#pragma once

#include <chrono>
#include <optional>

#include "msglist/model/ListEntry.h"

namespace mailer {
class Settings;
}

namespace mailer::msglist {

// The bits of the setting "TickerOptions".
namespace TickerOption {
enum : std::int32_t {
    OnTop = 1 << 0,
    AutoZoom = 1 << 1,
    NormalPriority = 1 << 2,
    HighPriority = 1 << 3,
    LowPriority = 1 << 4,
    Faster = 1 << 5,
    NormalSpeed = 1 << 6,
    Slower = 1 << 7,
    Thin = 1 << 8,
    AnySpeed = Faster | NormalSpeed | Slower,
};
}

// Decides which unread messages the ticker shows.
struct TickerFilter {
    using Time = std::chrono::sys_seconds;

    static TickerFilter FromSettings(const Settings& settings);

    bool Passes(const ListEntry& message, Time now) const;
    // Returns when the message next crosses an age limit.
    std::optional<Time> NextChange(const ListEntry& message, Time now) const;

    std::int32_t options = 0;
    std::optional<std::chrono::seconds> minAge, maxAge;

    bool operator==(const TickerFilter&) const = default;
};

}
