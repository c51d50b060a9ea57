#pragma once

#include <string>
#include <vector>

#include "core/DataContainer.h"

namespace mailer {

// One choice of the "remind me" menu.
class TMessageReminder : public TDataContainer {
public:
    // Minutes for any other number.
    enum Unit : std::int32_t { Minutes = 0, Hours = 1, Days = 2, Weeks = 3, Months = 4, Years = 5 };

    static constexpr Property<std::string> Caption{1, "Caption"}; // empty: made from the times
    static constexpr Property<bool> Repeats{2, "Repeats"};
    static constexpr Property<std::int32_t> Interval{3, "Interval"};
    static constexpr Property<std::int32_t> IntervalUnit{4, "IntervalUnit"};
    static constexpr Property<std::int32_t> Delay{5, "Delay"};
    static constexpr Property<std::int32_t> DelayUnit{6, "DelayUnit"};

    // "Tomorrow", "In 2 weeks, reminding every 1 days"
    std::string GetCaption() const;
};

std::vector<TMessageReminder> DefaultReminders();

}
