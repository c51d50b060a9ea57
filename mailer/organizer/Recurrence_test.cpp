#include "organizer/Recurrence.h"

#include <gtest/gtest.h>

#include "core/Ascii.h"
#include "organizer/TaskLists.h"

namespace mailer::organizer {
namespace {

using namespace std::chrono;

EventTime At(std::string_view text) { return IsoBasicToFileTime(text, kNever); }

// Makes a recurring event from "id=value id=value".
TTimeTemplate Rule(std::string_view start, std::string_view properties) {
    TTimeTemplate event;
    event.SetStart(At(start));
    event.Set(EventProperty::Recurring, true);
    event.Set(EventProperty::Interval, 1);
    for (std::string_view pair : Split(properties, ' ')) {
        const std::uint32_t id = *ParseInteger<std::uint32_t>(CutToken(pair, '='));
        event.SetValue(id, std::string(pair));
    }
    return event;
}

TEST(Recurrence, FindsTheFirstOccurrences) {
    // 1 January 2024 is a Monday. The times are "MMDD hhmm"; "-" means that there are no more.
    const struct {
        const char *what, *start, *rule, *times;
    } kCases[] = {
        {"daily at midnight", "20240101T000000", "45=3", "0101 0000,0102 0000"},
        {"every other week", "20240103T090000", "45=4 44=2 46=5", "0103 0900,0115 0900,0117 0900"},
        {"short months are skipped", "20240131T090000", "45=5 48=2 49=31", "0131 0900,0331 0900"},
        {"last Friday", "20240101T090000", "45=5 48=3 51=4 52=4", "0126 0900,0223 0900"},
        {"the 5th working day is not also the weekend", "20240101T090000", "45=5 48=2 49=5 50=2",
         "0105 0900,0207 0900"},
        {"the 5th working day of the year", "20240101T090000", "45=6 53=7 59=5 60=2", "0105 0900,0107 0900"},
        {"a window that opens on the grid", "20240101T080000", "45=2 3=1", "0101 0900,0101 1000"},
        {"a window over midnight", "20240101T120000", "45=2 44=3 3=2", "0101 1800,0101 2100,0102 0000"},
        {"an hour range that wraps", "20240101T120000", "45=2 3=4 28=23-1",
         "0101 2300,0102 0000,0102 0100,0102 2300"},
        {"steps of more than a day", "20240101T120000", "45=2 44=40", "0101 1200,0103 0400,0104 2000"},
        {"a repeat within the day", "20240101T160000",
         "45=3 15=1 19=2 20=2 17=20010101T090000 18=20010101T170000", "0101 1700,0102 0900"},
        {"masks", "20240101T120100", "45=3 15=2 21=*/15 22=x,0/5,30 23=0", "0101 1530,0102 0030"},
        {"a rule text", "20240101T090000", "45=3 6=4 8=2 9=BYDAY=1MO,-1FR", "0101 0900,0126 0900,0205 0900"},
        {"the last day of the month", "20240101T090000", "45=3 6=4 9=-1", "0131 0900,0229 0900"},
        {"the last week's Monday", "20240101T090000", "45=3 10=1 11=16 6=3 7=1", "0129 0900,0226 0900"},
        {"a count, with a duration as long as the step", "20240101T090000", "45=2 31=1 32=2 61=1 62=2",
         "0101 0900,0101 1000,-"},
        {"a count over days", "20240105T170000", "45=2 3=1 6=1 61=1 62=3", "0105 1700,0105 1800,0108 0900,-"},
        {"a stop date", "20240101T090000", "45=3 61=2 63=20240102T090000", "0101 0900,-"},
        {"no day ever", "20240101T090000", "45=6 53=5 54=30 55=1", "-"},
        {"disabled", "20240101T090000", "45=3 89=1", "-"},
    };
    for (const auto& c : kCases) {
        const Recurrence recurrence(Rule(c.start, c.rule), {});
        std::optional<EventTime> time = At("20000101T000000");
        for (const std::string_view expected : Split(c.times, ',')) {
            time = recurrence.NextOccurrence(time.value_or(kNever));
            const std::string text = time ? FileTimeToIsoBasicLocal(*time) : "";
            EXPECT_EQ(time ? text.substr(4, 4) + " " + text.substr(9, 4) : "-", expected) << c.what;
        }
    }
}

// Counting these one by one would take minutes.
TEST(Recurrence, CalculatesHugeSeries) {
    const EventTime start = At("20240101T000000");
    EXPECT_EQ(Recurrence(Rule("20240101T000000", "45=0 61=1 62=1000000000"), {}).GetEndTime(),
              start + 999'999'999s);
    // Only Mondays: 3,000 of them are full, and the last second is the first of the next.
    const Recurrence mondays(Rule("20240101T000000", "45=0 6=3 7=1 61=1 62=259200001"), {});
    EXPECT_EQ(mondays.GetEndTime(), start + weeks(3000));
    EXPECT_EQ(mondays.LastOccurrences(start, start + weeks(2000) + days(3), 2),
              (std::vector<EventTime>{start + weeks(2000) + 86'399s, start + weeks(2000) + 86'398s}));
}

TEST(Recurrence, TaskListsSelectByDay) {
    using Kind = TPlantTaskList::Kind;
    TTimeTemplate event = Rule("20240107T090000", "42=0 31=30 32=1");
    const EventTime monday = At("20240108T120000");
    EXPECT_FALSE(TPlantTaskList{Kind::ThisWeek}.Accepts(event, monday, {}));
    EXPECT_TRUE(TPlantTaskList{Kind::ThisWeek}.Accepts(event, monday, {.firstDay = 7}));
    EXPECT_TRUE(TPlantTaskList{Kind::Current}.Accepts(event, event.GetStart() + 10min, {}));
    EXPECT_FALSE(TPlantTaskList{Kind::Current}.Accepts(event, event.GetStart() + 40min, {}));
    EXPECT_TRUE(IsCompleted(event, monday, {}));
    event.Set(EventProperty::PutOffUntil, 1);
    EXPECT_FALSE(IsCompleted(event, monday, {}));
}

TEST(TimeUtil, ReadsDelays) {
    const std::pair<const char*, std::optional<seconds>> kCases[] = {
        {"5 min", 5min},    {"1 hour 30", 90min}, {"2d3h", 51h}, {"3 Hours", 3h},
        {"1 mo", days(30)}, {"45", 45min},        {"", {}},      {"0 min", {}},
        {"1 30", {}},       {"1.5 hours", {}},    {"soon", {}},  {"999999999 years", {}}};
    for (const auto& [text, length] : kCases) EXPECT_EQ(ParseIntervalText(text), length) << text;
    EXPECT_EQ(FormatIntervalText(3h + 5min), "3 Hours");
}

TEST(TimeUtil, CountsCalendarMonthsAndWeeks) {
    EXPECT_EQ(AddTime(At("20240131T101500"), 1, TimeUnit::Months), At("2024-02-29 10:15:00"));
    EXPECT_EQ(AddTime(At("20240131T101500"), 1'000'000'000, TimeUnit::Months), kNever);
    EXPECT_EQ(At("20240230T010000"), FromFileTime(0) + 1h);
    const EventDay friday = DayOf(At("20210101T000000"));
    EXPECT_EQ(WeekSettings{.firstWeek = WeekSettings::FirstWeek::HasFourDays}.WeekOfYear(friday), 0);
    EXPECT_EQ(WeekSettings{}.WeekOfYear(friday + days(3)), 2);
}

}
}
