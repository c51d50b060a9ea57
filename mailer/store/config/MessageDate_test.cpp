#include <gtest/gtest.h>

#include "core/LocalTime.h"
#include "store/config/MessageDate.h"
#include "store/config/Settings.h"

namespace mailer {
namespace {

using namespace std::chrono;

TEST(MessageDate, FollowsTheUsersChoices) {
    const auto at = [](unsigned month, unsigned day, int hour) {
        return FromLocal(year(2026) / month / day, hours(hour) + minutes(5));
    };
    const auto now = at(6, 10, 12); // a Wednesday
    const struct {
        const char* what;
        void (*choose)(Settings&);
        const char *today, *thisWeek, *earlier;
    } cases[] = {
        {"nothing", [](Settings&) {}, "9:05", "8 Jun 2026, 9:05", "7 Jun 2026, 9:05"},
        {"no time", [](Settings& s) { s.Set<"DTDontShowTime">(true); }, "10 Jun 2026", "8 Jun 2026",
         "7 Jun 2026"},
        {"week days", [](Settings& s) { s.Set<"DTUseCustomWeekMsg">(true); }, "9:05", "Mon, 9:05",
         "7 Jun 2026, 9:05"},
        {"own pictures",
         [](Settings& s) {
             s.Set<"DTOnlyTimeForTodaysMsg">(false);
             s.Set<"DTDateFormat">("dddd 'the' dd.MM.yy");
             s.Set<"DTTimeFormatKind">(1);
             s.Set<"DTCustomTimeFormat">("hh:mm:ss tt");
             s.Set<"DTDateTimeSeparator">(" | ");
         },
         "Wednesday the 10.06.26 | 09:05:00 AM", "Monday the 08.06.26 | 09:05:00 AM",
         "Sunday the 07.06.26 | 09:05:00 AM"},
        {"a broken picture", [](Settings& s) { s.Set<"DTDateFormat">("d 'x"); }, "9:05", "8 x, 9:05",
         "7 x, 9:05"},
    };
    for (const auto& c : cases) {
        Settings settings;
        settings.Set<"First day of week">(1);
        c.choose(settings);
        MessageDateFormat format(settings.Copy(), "en");
        EXPECT_EQ(format.Format(at(6, 10, 9), now), c.today) << c.what;
        EXPECT_EQ(format.Format(at(6, 8, 9), now), c.thisWeek) << c.what;
        EXPECT_EQ(format.Format(at(6, 7, 9), now), c.earlier) << c.what;
    }
}

TEST(MessageDate, FollowsTheTimeZone) {
    MessageDateFormat format(Settings().Copy(), "en");
    const sys_seconds time = sys_days(year(2026) / 6 / 10) + hours(12);
    for (const auto& [zone, shown] : {std::pair("Asia/Tokyo", "21:00"), {"Europe/London", "13:00"}}) {
        ::setenv("TZ", zone, 1);
        ::tzset();
        EXPECT_EQ(format.Format(time, time), shown);
    }
    ::unsetenv("TZ");
    ::tzset();
}

}
}
