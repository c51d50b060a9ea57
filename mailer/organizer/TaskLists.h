#pragma once

#include <optional>

#include "organizer/Recurrence.h"

namespace mailer::organizer {

// Both days are included.
struct DayRange {
    EventDay first, last;
    bool operator==(const DayRange&) const = default;
};

// Selects the events that one task list shows.
struct TPlantTaskList {
    enum class Kind { All, Today, Tomorrow, Repeating, ThisWeek, Current };

    Kind kind = Kind::All;
    bool onlyImportant = false;
    std::optional<DayRange> customRange = {}; // It replaces the rule of the other two.

    // Returns the days that the kind stands for; nothing for a list that is not bound to days.
    std::optional<DayRange> GetRange(EventTime now, const WeekSettings& week) const;
    bool Accepts(const TTimeTemplate& event, EventTime now, const WeekSettings& week) const;
    // Returns the occurrence that the list shows as the next one.
    std::optional<EventTime> FindNext(const Recurrence& recurrence, EventTime now) const;
};

// True for an enabled event that was over before `since` and has nothing left to do.
bool IsCompleted(const TTimeTemplate& event, EventTime since, const WeekSettings& week);

}
