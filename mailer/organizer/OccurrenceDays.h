#pragma once

#include <array>
#include <bitset>
#include <optional>

#include "organizer/TimeTemplate.h"

namespace mailer::organizer {

// The days on which a recurring event occurs, regardless of its start and stop.
class OccurrenceDays {
public:
    OccurrenceDays(const TTimeTemplate& event, const WeekSettings& week);

    bool Contains(EventDay day) const { return FindDay(day, day + std::chrono::days(1)).has_value(); }
    // Returns the first such day from `first` on and before `limit`.
    std::optional<EventDay> FindDay(EventDay first, EventDay limit) const;
    // False if a weekly, monthly or yearly pattern names the days.
    bool UsesTimeFrame() const { return pattern_ == Pattern::WeeklyFrame; }
    bool IsEveryDay() const { return isEveryDay_; }

private:
    // Numbers of days or weeks, counted from the start and from the end of a month or year.
    struct NumberSet {
        std::bitset<367> fromStart, fromEnd;
        bool Has(int number, int numberFromEnd) const;
        void Read(std::string_view list);
    };

    void ReadPattern(const TTimeTemplate& event);
    void ReadTimeFrame(const TTimeTemplate& event);
    void ReadDayList(std::int32_t type, std::string_view list);
    bool ReadWeekDays(std::string_view list);
    bool MatchesMonth(std::chrono::year_month month) const;
    bool MatchesInterval(EventDay day) const;
    bool MatchesPattern(EventDay day, std::chrono::year_month_day date) const;
    bool MatchesTimeFrame(EventDay day, std::chrono::year_month_day date) const;

    WeekSettings week_;
    EventDay start_;
    std::chrono::year_month startMonth_;
    TimeUnit frequency_;
    int interval_;
    unsigned months_ = 0xFFF; // Bit 0 is January.
    bool isEveryDay_ = false;

    // A pattern names the n-th day of some type in a month or year. All time-frame modes read as WeeklyFrame.
    std::int32_t pattern_ = Pattern::WeeklyFrame, dayType_ = DayType::Any;
    int number_ = 0, weekDay_ = 0;

    std::int32_t weekRule_ = WeekRule::Every, monthWeeks_ = 0;
    NumberSet yearWeeks_;
    std::optional<NumberSet> monthDays_, yearDays_;
    // Sets of week days by their ordinal in the month; ordinal 0 means every one.
    std::array<unsigned, 7> weekDays_{}, weekDaysFromEnd_{};
};

}
