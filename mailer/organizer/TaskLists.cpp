#include "organizer/TaskLists.h"

namespace mailer::organizer {

using namespace std::chrono;
namespace E = EventProperty;

namespace {

// Returns the first occurrence that has not ended before `time`.
std::optional<EventTime> FindUnfinished(const TTimeTemplate& event, EventTime time,
                                        const WeekSettings& week) {
    return Recurrence(event, week).NextOccurrence(time - (event.GetEndOf(time) - time) - 1s);
}

}

std::optional<DayRange> TPlantTaskList::GetRange(EventTime now, const WeekSettings& week) const {
    const EventDay today = DayOf(now);
    switch (kind) {
        case Kind::Today:
        case Kind::Current:
            return DayRange{today, today};
        case Kind::Tomorrow:
            return DayRange{today + days(1), today + days(1)};
        case Kind::ThisWeek:
            return DayRange{week.StartOfWeek(today), week.StartOfWeek(today) + days(6)};
        default:
            return std::nullopt;
    }
}

bool TPlantTaskList::Accepts(const TTimeTemplate& event, EventTime now, const WeekSettings& week) const {
    if (event.Get(E::System)) return false;
    if (customRange) return FindNext(Recurrence(event, week), now).has_value();
    if (onlyImportant && event.Get(E::Priority) <= 0) return false;
    if (kind == Kind::Current) return FindUnfinished(event, now, week).value_or(kNever) <= now;
    const std::optional<DayRange> range = GetRange(now, week);
    if (!range) return kind == Kind::All || event.Get(E::Recurring);
    const Recurrence recurrence(event, week);
    for (EventDay day = range->first; day <= range->last; day += days(1))
        if (recurrence.OccursOnDay(day)) return true;
    return false;
}

std::optional<EventTime> TPlantTaskList::FindNext(const Recurrence& recurrence, EventTime now) const {
    return customRange ? recurrence.NextOccurrence(customRange->first - 1s, customRange->last + days(1))
                       : recurrence.NextOccurrence(now - 1s);
}

bool IsCompleted(const TTimeTemplate& event, EventTime since, const WeekSettings& week) {
    const bool isWaiting = event.Get(E::PutOffUntil) != 0 || event.Get(E::DelayEvent) != 0;
    return event.IsEnabled() && !event.Get(E::System) && !isWaiting && !FindUnfinished(event, since, week);
}

}
