/*
 * Turns an event's recurrence settings into a test for single calendar days. The constructor reads
 * them once into bit masks, number sets and a pattern, and the const methods then only look these
 * up. A pattern names week days or the n-th day of a month or year; a time frame instead
 * intersects separate limits on months, weeks and days. FindDay walks forward and asks
 * MatchesMonth first, then MatchesInterval and MatchesPattern, which hands time frames on to
 * MatchesTimeFrame.
 */
#include "organizer/OccurrenceDays.h"

#include <algorithm>

#include "core/Ascii.h"
#include "organizer/RuleLists.h"

namespace mailer::organizer {

using namespace std::chrono;
namespace E = EventProperty;

namespace {

constexpr unsigned kAllWeekDays = 0x7F, kAllMonths = 0xFFF;
constexpr int kLastOrdinal = 4, kWorkingDay = 7, kNonWorkingDay = 8;

bool HasBit(unsigned bits, int index) { return index >= 0 && index < 32 && (bits >> index & 1); }

// Counts both ends.
int DaysFromTo(EventDay first, EventDay last) { return int((last - first).count()) + 1; }

}

bool OccurrenceDays::NumberSet::Has(int number, int numberFromEnd) const {
    return fromStart[std::size_t(number)] || fromEnd[std::size_t(numberFromEnd)];
}

// Skips week days, zero and numbers of 367 or more, for which set() would throw. The highest
// number needed is 366, in a leap year.
void OccurrenceDays::NumberSet::Read(std::string_view list) {
    for (const ListItem& item : ReadList(list))
        if (!item.weekDay && item.value > 0 && std::size_t(item.value) < fromStart.size())
            (item.isFromEnd ? fromEnd : fromStart).set(std::size_t(item.value));
}

// An interval of units shorter than a day does not thin out the days, so it counts as 1 here. The
// initializers rely on the order of the fields: startMonth_ uses start_, and interval_ uses
// frequency_.
OccurrenceDays::OccurrenceDays(const TTimeTemplate& event, const WeekSettings& week)
    : week_(week),
      start_(DayOf(event.GetStart())),
      startMonth_(year_month_day(start_).year() / year_month_day(start_).month()),
      frequency_(TimeUnit(event.Get(E::Frequency))),
      interval_(frequency_ < TimeUnit::Days ? 1 : std::max(1, event.Get(E::Interval))) {
    // Must come first, because UsesTimeFrame() looks at pattern_, which this call may change.
    ReadPattern(event);
    if (UsesTimeFrame()) ReadTimeFrame(event);
}

void OccurrenceDays::ReadPattern(const TTimeTemplate& event) {
    const auto setOrdinal = [this](int ordinal, int weekDay) {
        // Ordinals 0 to 3 count from the start, so 2 gives number_ 3. Ordinal 4 means the last
        // day, and a negative or higher one the second to last.
        const bool isFromEnd = ordinal < 0 || ordinal >= kLastOrdinal;
        number_ = !isFromEnd ? ordinal + 1 : ordinal == kLastOrdinal ? 1 : 2;
        if (weekDay == kWorkingDay) {
            dayType_ = isFromEnd ? DayType::WorkingFromEnd : DayType::Working;
        } else if (weekDay == kNonWorkingDay) {
            dayType_ = isFromEnd ? DayType::NonWorkingFromEnd : DayType::NonWorking;
        } else {
            dayType_ = isFromEnd ? DayType::AnyFromEnd : DayType::Any;
            // An invalid week day becomes -1, which matches no day. With 0, MatchesPattern would
            // take it that no week day was set and accept a day of any kind.
            weekDay_ = weekDay >= 0 && weekDay < 7 ? weekDay + 1 : -1;
        }
    };
    const auto setMonth = [this](int month) { months_ = HasBit(kAllMonths, month) ? 1u << month : 0; };
    // Sets pattern_ only if both frequency and mode fit. If no call below succeeds, pattern_ stays
    // WeeklyFrame and the time frame decides.
    const auto is = [&](TimeUnit frequency, const E::Integer& mode, std::int32_t pattern) {
        if (frequency_ != frequency || event.Get(mode) != pattern) return false;
        pattern_ = pattern;
        return true;
    };
    if (is(TimeUnit::Weeks, E::WeeklyMode, Pattern::WeekDays)) {
        weekDays_[0] = unsigned(event.Get(E::WeekDays));
    } else if (is(TimeUnit::Months, E::MonthlyMode, Pattern::MonthDay)) {
        number_ = event.Get(E::MonthlyDay);
        dayType_ = event.Get(E::MonthlyDayType);
    } else if (is(TimeUnit::Months, E::MonthlyMode, Pattern::MonthWeekDay)) {
        setOrdinal(event.Get(E::MonthlyOrdinal), event.Get(E::MonthlyWeekDay));
    } else if (is(TimeUnit::Years, E::YearlyMode, Pattern::YearDate)) {
        number_ = event.Get(E::YearlyDateDay);
        setMonth(event.Get(E::YearlyDateMonth));
    } else if (is(TimeUnit::Years, E::YearlyMode, Pattern::YearWeekDay)) {
        setOrdinal(event.Get(E::YearlyOrdinal), event.Get(E::YearlyWeekDay));
        setMonth(event.Get(E::YearlyWeekDayMonth));
    } else if (is(TimeUnit::Years, E::YearlyMode, Pattern::YearDay)) {
        number_ = event.Get(E::YearlyDay);
        dayType_ = event.Get(E::YearlyDayType);
    }
}

void OccurrenceDays::ReadTimeFrame(const TTimeTemplate& event) {
    if (event.Get(E::MonthRule) != 0) months_ = unsigned(event.Get(E::MonthSet));
    weekRule_ = event.Get(E::WeekRule);
    monthWeeks_ = event.Get(E::MonthWeeks);
    if (weekRule_ == WeekRule::OfYear) yearWeeks_.Read(event.Get(E::WeekList));

    const std::int32_t rule = event.Get(E::DayRule);
    // The complement also sets bits above the seven week days, but those are not looked up. For a
    // day list, all week days hold until the list names some.
    weekDays_[0] = rule == DayRule::Working      ? week_.workingDays
                   : rule == DayRule::NonWorking ? ~week_.workingDays
                   : rule == DayRule::WeekDays   ? unsigned(event.Get(E::FrameWeekDays))
                                                 : kAllWeekDays;
    if (rule == DayRule::List) ReadDayList(event.Get(E::DayListType), event.Get(E::DayList));
    isEveryDay_ =
        interval_ == 1 && months_ == kAllMonths && weekRule_ == WeekRule::Every && rule == DayRule::Every;
}

void OccurrenceDays::ReadDayList(std::int32_t type, std::string_view list) {
    if (type == DayListType::YearDays) return yearDays_.emplace().Read(list);
    if (type == DayListType::MonthDays) {
        monthDays_.emplace().Read(list);
        // A list of nothing but week days does not restrict the days of the month.
        if (ReadWeekDays(list) && monthDays_->fromStart.none() && monthDays_->fromEnd.none())
            monthDays_.reset();
        return;
    }
    // Here the list is a rule in the style of iCalendar, such as BYDAY=MO;BYMONTHDAY=13. Parts
    // with different names narrow each other, since MatchesTimeFrame wants all of them to hold.
    for (std::string_view part : Split(list, ';')) {
        const std::string_view name = Trim(CutToken(part, '='));
        if (EqualNoCase(name, "BYDAY")) ReadWeekDays(part);
        if (EqualNoCase(name, "BYMONTHDAY")) monthDays_.emplace().Read(part);
        if (EqualNoCase(name, "BYYEARDAY")) yearDays_.emplace().Read(part);
    }
}

// Returns true if the list names a week day.
bool OccurrenceDays::ReadWeekDays(std::string_view list) {
    bool found = false;
    for (const ListItem& item : ReadList(list)) {
        if (!item.weekDay || std::size_t(item.value) >= weekDays_.size()) continue;
        // The first week day found replaces the default of all week days. Otherwise set 0 would
        // still let every day pass when the list has only week days with an ordinal.
        if (!std::exchange(found, true)) weekDays_[0] = 0;
        auto& sets = item.isFromEnd && item.value > 0 ? weekDaysFromEnd_ : weekDays_;
        sets[std::size_t(item.value)] |= 1u << (item.weekDay - 1);
    }
    return found;
}

// Goes month by month, so that a month that cannot match is skipped in one step.
std::optional<EventDay> OccurrenceDays::FindDay(EventDay first, EventDay limit) const {
    for (EventDay day = first; day < limit;) {
        const year_month_day date(day);
        const year_month month = date.year() / date.month();
        const EventDay nextMonth((month + months(1)) / 1);
        if (MatchesMonth(month))
            for (auto inMonth = date.day(); day < std::min(nextMonth, limit); day += days(1), ++inMonth)
                if (MatchesInterval(day) && MatchesPattern(day, month / inMonth)) return day;
        day = nextMonth;
    }
    return std::nullopt;
}

bool OccurrenceDays::MatchesMonth(year_month month) const {
    if (!HasBit(months_, int(unsigned(month.month())) - 1)) return false;
    if (frequency_ == TimeUnit::Months) return (month - startMonth_).count() % interval_ == 0;
    return frequency_ != TimeUnit::Years || (month.year() - startMonth_.year()).count() % interval_ == 0;
}

bool OccurrenceDays::MatchesInterval(EventDay day) const {
    if (interval_ == 1) return true;
    if (frequency_ == TimeUnit::Days) return (day - start_).count() % interval_ == 0;
    // Weeks count from the start of the week that holds start_. With an interval of 2, a Wednesday
    // start and weeks from Monday, the next Monday gives 7 / 7 = 1 and is left out; the one after
    // gives 14 / 7 = 2 and matches.
    return frequency_ != TimeUnit::Weeks || (day - week_.StartOfWeek(start_)).count() / 7 % interval_ == 0;
}

bool OccurrenceDays::MatchesPattern(EventDay day, year_month_day date) const {
    if (UsesTimeFrame()) return isEveryDay_ || MatchesTimeFrame(day, date);
    if (pattern_ == Pattern::WeekDays) return HasBit(weekDays_[0], DayOfWeek(day) - 1);

    const bool inYear = pattern_ == Pattern::YearDay;
    const bool isFromEnd = dayType_ == DayType::AnyFromEnd || dayType_ >= DayType::WorkingFromEnd;
    const EventDay from = isFromEnd ? day : EventDay(date.year() / (inYear ? January : date.month()) / 1);
    const EventDay to = isFromEnd ? EventDay(date.year() / (inYear ? December : date.month()) / last) : day;
    // The 15th and the 21st both give 3, as (15 + 6) / 7 and (21 + 6) / 7, so each is the third of
    // its week day.
    if (weekDay_) return DayOfWeek(day) == weekDay_ && (DaysFromTo(from, to) + 6) / 7 == number_;
    if (dayType_ < DayType::Working) return DaysFromTo(from, to) == number_;
    const bool working = dayType_ == DayType::Working || dayType_ == DayType::WorkingFromEnd;
    // The day itself must be of the wanted kind: if the 1st is a working Friday, the count of
    // working days is still 1 on a free Saturday the 2nd.
    return week_.IsWorkingDay(day) == working && week_.CountDays(from, to, working) == number_;
}

bool OccurrenceDays::MatchesTimeFrame(EventDay day, year_month_day date) const {
    const int inMonth = int(unsigned(date.day()));
    const int toMonthEnd = DaysFromTo(day, EventDay(date.year() / date.month() / last));
    const int inYear = DaysFromTo(EventDay(date.year() / 1 / 1), day);
    const int toYearEnd = DaysFromTo(day, EventDay(date.year() / 12 / 31));
    const int position = week_.PositionOf(day);

    if (weekRule_ == WeekRule::OfMonth) {
        // Weeks are the rows of a calendar sheet, counted from 0.
        const int row = (inMonth - position + 6) / 7, rowsAfter = (toMonthEnd + position - 2) / 7;
        // Bits 0 to 3 select the first four rows, bit 4 the last and bit 5 the one before it. If
        // the 15th is third in its week, it is in row (15 - 3 + 6) / 7 = 2. In a month of 31 days,
        // (17 + 3 - 2) / 7 = 2 rows follow, so only bit 2 selects it.
        const auto weeks = unsigned(monthWeeks_);
        if (!(row < kLastOrdinal && HasBit(weeks, row)) &&
            !(rowsAfter < 2 && HasBit(weeks, kLastOrdinal + rowsAfter)))
            return false;
    } else if (weekRule_ == WeekRule::OfYear) {
        if (!yearWeeks_.Has(week_.WeekOfYear(day), (toYearEnd + position - 2) / 7 + 1)) return false;
    }
    if (yearDays_ && !yearDays_->Has(inYear, toYearEnd)) return false;
    if (monthDays_ && !monthDays_->Has(inMonth, toMonthEnd)) return false;
    // A week day may be listed without an ordinal, or by its ordinal from the start or the end. In
    // a month of 31 days, the 25th is both the fourth of its week day and, with (7 + 6) / 7 = 1,
    // the last.
    return HasBit(weekDays_[0] | weekDays_[std::size_t(inMonth + 6) / 7] |
                      weekDaysFromEnd_[std::size_t(toMonthEnd + 6) / 7],
                  DayOfWeek(day) - 1);
}

}
