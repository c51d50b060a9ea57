#include "organizer/TimeUtil.h"

#include <unicode/calendar.h>

#include <algorithm>
#include <bit>
#include <cstdio>
#include <ctime>
#include <memory>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "organizer/TextNames.h"
#include "store/config/MessageDate.h"

namespace mailer::organizer {

using namespace std::chrono;

namespace {

constexpr EventTime kFileTimeEpoch = EventDay(year(1601) / 1 / 1);
constexpr std::int64_t kTicksPerSecond = 10'000'000;

constexpr struct {
    std::string_view english;
    TextId translated;
    seconds length;
} kUnits[] = {{"seconds", NamedText::SchUnitSeconds, 1s},   {"minutes", NamedText::SchUnitMinutes, 1min},
              {"hours", NamedText::SchUnitHours, 1h},       {"days", NamedText::SchUnitDays, days(1)},
              {"weeks", NamedText::SchUnitWeeks, days(7)},  {"months", NamedText::SchUnitMonths, days(30)},
              {"years", NamedText::SchUnitYears, days(365)}};

std::optional<seconds> FindUnit(std::string_view word) {
    if (word.empty()) return 1min;
    const std::string folded = FoldCase(word);
    for (const auto& unit : kUnits)
        if (FoldCase(GetLng(unit.translated)).starts_with(folded)) return unit.length;
    for (const auto& unit : kUnits)
        if (unit.english.starts_with(folded)) return unit.length;
    return std::nullopt;
}

}

EventTime ToEventTime(sys_seconds time) {
    const LocalTime local = ToLocal(time);
    return EventDay(local.date) + local.sinceMidnight;
}

sys_seconds ToUniversalTime(EventTime time) {
    return FromLocal(year_month_day(DayOf(time)), TimeOfDay(time));
}

void ReloadTimeZone() { ::tzset(); }

std::int64_t ToFileTime(EventTime time) { return (time - kFileTimeEpoch).count() * kTicksPerSecond; }

EventTime FromFileTime(std::int64_t ticks) { return kFileTimeEpoch + seconds(ticks / kTicksPerSecond); }

std::string FileTimeToIsoBasicLocal(EventTime time) {
    const year_month_day date(DayOf(time));
    const hh_mm_ss clock(TimeOfDay(time));
    char text[80];
    std::snprintf(text, sizeof text, "%04d%02u%02uT%02d%02d%02d", int(date.year()), unsigned(date.month()),
                  unsigned(date.day()), int(clock.hours().count()), int(clock.minutes().count()),
                  int(clock.seconds().count()));
    return text;
}

EventTime IsoBasicToFileTime(std::string_view text, EventTime now) {
    if (text.empty()) return now;
    const bool isUniversal = EndsWithNoCase(text, "Z");
    const year_month_day today(DayOf(now));
    unsigned fields[] = {
        unsigned(int(today.year())), unsigned(today.month()), unsigned(today.day()), 0, 0, 0};
    std::size_t width = 4;
    for (unsigned& field : fields) {
        field = ParseInteger<unsigned>(text.substr(0, width)).value_or(field);
        text.remove_prefix(std::min(width, text.size()));
        if (!text.empty() && !IsDigit(text.front())) text.remove_prefix(1);
        width = 2;
    }
    const year_month_day date(year(fields[0] < 1900 || fields[0] > 2300 ? 2001 : int(fields[0])),
                              month(std::clamp(fields[1], 1u, 12u)), day(std::clamp(fields[2], 1u, 31u)));
    const EventTime time = (date.ok() ? EventDay(date) : kFileTimeEpoch) + hours(fields[3]) +
                           minutes(fields[4]) + seconds(fields[5]);
    return isUniversal ? ToEventTime(sys_seconds(time.time_since_epoch())) : time;
}

seconds LengthOf(TimeUnit unit) {
    return std::size_t(unit) < std::size(kUnits) ? kUnits[std::size_t(unit)].length : 1s;
}

EventTime AddTime(EventTime time, std::int64_t amount, TimeUnit unit) {
    const EventTime roughly = time + amount * LengthOf(unit);
    if (roughly >= kNever || amount <= 0 || (unit != TimeUnit::Months && unit != TimeUnit::Years))
        return std::min(roughly, kNever);
    year_month_day date =
        year_month_day(DayOf(time)) + months(unit == TimeUnit::Years ? amount * 12 : amount);
    if (!date.ok()) date = date.year() / date.month() / last;
    return std::min<EventTime>(EventDay(date) + TimeOfDay(time), kNever);
}

std::optional<seconds> ParseIntervalText(std::string_view text) {
    constexpr std::string_view kDigits = "0123456789";
    constexpr days kLongest(36'500);
    const auto take = [&text](std::size_t count) {
        const std::string_view taken = text.substr(0, count);
        text.remove_prefix(taken.size());
        return taken;
    };
    seconds total{};
    for (text = Trim(text); !text.empty();) {
        const auto amount = ParseInteger<std::int32_t>(take(text.find_first_not_of(kDigits)));
        const std::string_view word = Trim(take(text.find_first_of(kDigits)));
        const std::optional<seconds> unit = FindUnit(word);
        if (!amount || !unit || (word.empty() && !text.empty())) return std::nullopt;
        total += *amount * *unit;
        if (total > kLongest) return std::nullopt;
    }
    return total > 0s ? std::optional(total) : std::nullopt;
}

std::string FormatIntervalText(seconds length) {
    auto unit = std::size_t(TimeUnit::Days);
    while (unit > 0 && kUnits[unit].length > length) --unit;
    return std::to_string(length / kUnits[unit].length) + " " + GetLng(kUnits[unit].translated);
}

std::string FormatEventTime(EventDay today, EventTime time) {
    const sys_seconds universal = ToUniversalTime(time);
    const std::string clock = FormatByPicture(universal, "HH:mm:ss") + ", ";
    if (DayOf(time) == today) return clock + GetLng(Text::Today);
    if (DayOf(time) == today + days(1)) return clock + GetLng(Text::TomorrowLowerCase);
    return FormatLocalTime(universal, DateStyle::Short, DateStyle::None) + ", " + clock +
           FormatByPicture(universal, "ddd");
}

WeekSettings WeekSettings::FromSettings(int firstDayOfWeek, int weekWorkDays) {
    WeekSettings week{.workingDays = unsigned(weekWorkDays) >> 1 & 0x7F};
    UErrorCode status = U_ZERO_ERROR;
    if (const std::unique_ptr<icu::Calendar> calendar{icu::Calendar::createInstance(status)}) {
        week.firstDay = int(weekday(unsigned(calendar->getFirstDayOfWeek(status)) - 1).iso_encoding());
        const int shortest = calendar->getMinimalDaysInFirstWeek();
        week.firstWeek = shortest == 7   ? FirstWeek::IsFull
                         : shortest == 4 ? FirstWeek::HasFourDays
                                         : FirstWeek::HasJanuary1;
    }
    if (firstDayOfWeek > 0) week.firstDay = std::min(firstDayOfWeek, 7);
    return week;
}

int WeekSettings::WeekOfYear(EventDay day) const {
    const EventDay january1(year_month_day(day).year() / 1 / 1);
    const int position = PositionOf(january1);
    const bool startsInWeek0 = (firstWeek == FirstWeek::IsFull && position > 1) ||
                               (firstWeek == FirstWeek::HasFourDays && position > 4);
    return int((day - StartOfWeek(january1)).count() / 7) + !startsInWeek0;
}

int WeekSettings::CountDays(EventDay first, EventDay last, bool working) const {
    const int total = int((last - first).count()) + 1;
    int count = total / 7 * std::popcount(workingDays);
    for (int i = 0; i < total % 7; ++i) count += IsWorkingDay(first + days(i));
    return working ? count : total - count;
}

}
