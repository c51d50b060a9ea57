#pragma once

#include <bitset>
#include <optional>
#include <vector>

#include "organizer/OccurrenceDays.h"

namespace mailer::organizer {

// Calculates when an event occurs. It keeps no reference to the event. No search takes longer than one pass
// over the days until kNever. Used by one thread at a time.
class Recurrence {
public:
    Recurrence(const TTimeTemplate& event, const WeekSettings& week);

    // Returns the first occurrence strictly between the two times. A disabled event has none.
    std::optional<EventTime> NextOccurrence(EventTime after, EventTime limit = kNever) const;
    // Returns up to `count` of the latest occurrences strictly between the two times, newest first.
    std::vector<EventTime> LastOccurrences(EventTime after, EventTime limit, std::size_t count) const;
    // Also true for a disabled event.
    bool OccursOnDay(EventDay day) const;
    // Returns the end of the last occurrence, or the stop date; kNever if it repeats without end.
    EventTime GetEndTime() const;
    // True if the event occurs at least hourly. It then goes on through a change of the clock.
    bool IsFrequent() const;

private:
    // Seconds since midnight, both inclusive.
    struct Window {
        std::int64_t first, last;
    };

    void ReadGrid(const TTimeTemplate& event, const WeekSettings& week);
    void ReadTimeRule(const TTimeTemplate& event);
    void SetWindow(std::chrono::seconds first, std::chrono::seconds last);
    std::int64_t GridFrom(EventDay day, std::int64_t second) const;
    std::optional<EventTime> FindTimeInDay(EventDay day, EventTime from) const;
    std::int64_t CountInDay(EventDay day) const;
    std::optional<EventTime> Find(EventTime from, EventTime limit) const;
    EventTime GetLastCounted() const;

    EventTime start_, stop_ = kNever;
    bool isEnabled_;
    std::int32_t duration_;
    TimeUnit durationUnit_;
    std::optional<OccurrenceDays> days_; // Unset for an event that occurs once.
    std::optional<std::int64_t> count_;
    mutable std::optional<EventTime> lastCounted_;

    // The times within a day: either the masks, or the points of a grid that fall into the windows. The grid
    // begins again on each day at `origin_`, or without one runs on from the start.
    struct Masks {
        std::bitset<64> hours, minutes, seconds;
    };
    std::optional<Masks> masks_;
    std::vector<Window> windows_;
    std::int64_t step_ = 86'400;
    std::optional<std::int64_t> origin_;
};

}
