/*
 * Divides time into groups by local calendar days, counted back from a given moment. The
 * constructor fixes the starts, GroupOf searches them, and Caption names the result, so the starts
 * and the captions must keep the same order. The groups hold until NextMidnight, after which a new
 * object is needed.
 */
#include "msglist/model/DateGroups.h"

#include <algorithm>

#include "core/LocalTime.h"
#include "core/Texts.h"

namespace mailer::msglist {

using namespace std::chrono;

// The starts are not strictly descending. On Thursday the 16th of May they include 22 April and
// then 1 May, so "this month" stays empty and 10 April falls into "last month".
DateGroups::DateGroups(sys_seconds now) {
    const year_month_day date = ToLocal(now).date;
    const sys_days today = date, monday = today - (weekday(today) - Monday);
    const year_month month = date.year() / date.month();
    for (const sys_days start :
         {today, today - days(1), monday, monday - weeks(1), monday - weeks(2), monday - weeks(3),
          sys_days(month / 1), sys_days((month - months(1)) / 1), sys_days((month - months(2)) / 1),
          sys_days((month - months(3)) / 1), sys_days((month - months(3)).year() / January / 1),
          sys_days((date.year() - years(1)) / January / 1)})
        starts_.push_back(FromLocal(start, {}));
}

// The first start that is not after `time` wins, so a binary search would not do. Future times
// fall into group 0, and times before all 12 starts get 12, the last group.
int DateGroups::GroupOf(sys_seconds time) const {
    return static_cast<int>(std::ranges::find_if(starts_, [&](sys_seconds start) { return time >= start; }) -
                            starts_.begin());
}

TextId DateGroups::Caption(int group) {
    constexpr TextId kCaptions[kCount] = {
        Text::TodayCaption,      Text::Yesterday,      Text::EarlierThisWeek,        Text::LastWeek,
        Text::TwoWeeksAgo,       Text::ThreeWeeksAgo,  Text::ThisMonthMoreThanThree, Text::LastMonth,
        Text::TwoMonthsAgo,      Text::ThreeMonthsAgo, Text::ThisYearMoreThanThree,  Text::LastYear,
        Text::MoreThanOneYearAgo};
    return kCaptions[group];
}

// Adds a calendar day and not 24 hours, so the result is right when the clocks change.
sys_seconds NextMidnight(sys_seconds now) { return FromLocal(sys_days(ToLocal(now).date) + days(1), {}); }

}
