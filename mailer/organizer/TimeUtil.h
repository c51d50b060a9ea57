#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The scheduler's dates and times. Events are stored in local time, so 9:00 stays 9:00 all year round.
namespace mailer::organizer {

using EventTime = std::chrono::local_seconds;
using EventDay = std::chrono::local_days;

// Nothing is scheduled from this time on.
inline constexpr EventTime kNever = EventDay(std::chrono::year(2100) / 1 / 1);

inline EventDay DayOf(EventTime time) { return std::chrono::floor<std::chrono::days>(time); }
inline std::chrono::seconds TimeOfDay(EventTime time) { return time - DayOf(time); }
// Returns 1 for Monday up to 7 for Sunday.
inline int DayOfWeek(EventDay day) { return static_cast<int>(std::chrono::weekday(day).iso_encoding()); }

EventTime ToEventTime(std::chrono::sys_seconds time);
// A time that the clock skips is moved later, and one that it shows twice means the first.
std::chrono::sys_seconds ToUniversalTime(EventTime time);
// Makes the whole program use the system's present time zone.
void ReloadTimeZone();

// Convert to and from the stored count of 100 nanoseconds since 1601.
std::int64_t ToFileTime(EventTime time);
EventTime FromFileTime(std::int64_t ticks);

// Returns "20240229T130509".
std::string FileTimeToIsoBasicLocal(EventTime time);
// Reads that form, also with separators between the fields, and times in UTC that end in "Z". Never fails:
// fields that cannot be read come from `now`, and an impossible date yields its time of day on 1 January
// 1601.
EventTime IsoBasicToFileTime(std::string_view text, EventTime now);

// The numbers are stored.
enum class TimeUnit : std::int32_t { Seconds, Minutes, Hours, Days, Weeks, Months, Years };

// Returns the length of a unit, counting a month as 30 days and a year as 365. An unknown unit is a second.
std::chrono::seconds LengthOf(TimeUnit unit);
// Adds calendar months and years, shortening the day to fit the month. The result is at most kNever.
EventTime AddTime(EventTime time, std::int64_t amount, TimeUnit unit);
// Reads pairs of a number and a unit, as in "1 hour 30". A unit may be abbreviated; a number without one
// means minutes. Returns nothing for any other text and for a length of zero.
std::optional<std::chrono::seconds> ParseIntervalText(std::string_view text);
// Returns the whole number of the largest unit that fits, as in "3 Hours".
std::string FormatIntervalText(std::chrono::seconds length);

// Returns "13:05:09, today", the same for tomorrow, or else the date, time and week day.
std::string FormatEventTime(EventDay today, EventTime time);

// How the user divides the week.
struct WeekSettings {
    enum class FirstWeek { HasJanuary1, IsFull, HasFourDays };

    int firstDay = 1; // 1 is Monday
    FirstWeek firstWeek = FirstWeek::HasJanuary1;
    unsigned workingDays = 0x1F; // Bit 0 is Monday.
    std::chrono::seconds workStart = std::chrono::hours(9), workEnd = std::chrono::hours(18);

    // Combines the locale's rules with the settings "First day of week" and "Week work days".
    static WeekSettings FromSettings(int firstDayOfWeek, int weekWorkDays);

    bool IsWorkingDay(EventDay day) const { return workingDays >> (DayOfWeek(day) - 1) & 1; }
    // Returns the day's position in the user's week, from 1.
    int PositionOf(EventDay day) const { return (DayOfWeek(day) - firstDay + 7) % 7 + 1; }
    EventDay StartOfWeek(EventDay day) const { return day - std::chrono::days(PositionOf(day) - 1); }
    // The days before the first week of a year are in week 0.
    int WeekOfYear(EventDay day) const;
    // Counts the working days, or the others, from `first` to `last` inclusive.
    int CountDays(EventDay first, EventDay last, bool working) const;

    bool operator==(const WeekSettings&) const = default;
};

}
