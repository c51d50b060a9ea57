#include "msglist/ticker/TickerFilter.h"

#include "store/config/Settings.h"

namespace mailer::msglist {
namespace {

using namespace std::chrono;

std::optional<seconds> AgeOf(bool isOn, std::int32_t value, std::int32_t unit) {
    constexpr seconds kUnits[] = {1s, 1min, 1h, days(1), weeks(1)};
    if (!isOn) return std::nullopt;
    return unit >= 0 && unit < std::ssize(kUnits) ? kUnits[unit] * value : 0s;
}

}

TickerFilter TickerFilter::FromSettings(const Settings& s) {
    return {.options = s.Get<"Ticker/TickerOptions">(),
            .minAge = AgeOf(s.Get<"Ticker/Check Min Age">(), s.Get<"Ticker/Min Age Limit">(),
                            s.Get<"Ticker/Min Age Measure">()),
            .maxAge = AgeOf(s.Get<"Ticker/Check Max Age">(), s.Get<"Ticker/Max Age Limit">(),
                            s.Get<"Ticker/Max Age Measure">())};
}

bool TickerFilter::Passes(const ListEntry& message, Time now) const {
    const std::int32_t wanted = message.priority < 0   ? TickerOption::LowPriority
                                : message.priority > 0 ? TickerOption::HighPriority
                                                       : TickerOption::NormalPriority;
    const seconds age = now - Time(seconds(message.received));
    return (options & wanted) && (!maxAge || age <= *maxAge) && (!minAge || age >= *minAge);
}

std::optional<TickerFilter::Time> TickerFilter::NextChange(const ListEntry& message, Time now) const {
    const Time received{seconds(message.received)};
    if (minAge && received + *minAge > now) return received + *minAge;
    if (maxAge && received + *maxAge >= now) return received + *maxAge + 1s;
    return std::nullopt;
}

}
