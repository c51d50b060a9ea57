/*
 * Edits the time frame of an event, with a tab each for time, hours, days, weeks and months.
 * Tables describe the tabs, and SettingsPage carries the rows that name a property; clock times
 * and week days are loaded and stored by hand. Either the time tab or the hours tab is visible,
 * and StoreToEvent takes the window from that one. Each change runs Update, which renames the tabs
 * and swaps the ticked week days when the choice of working days is made or left.
 */
#include "organizer/ui/events/TimeFramer.h"

#include <QRadioButton>

#include "organizer/ui/Controls.h"
#include "organizer/ui/events/Choices.h"
#include "ui/base/Lng.h"
#include "ui/pages/Rows.h"
#include "ui/tree/CheckListBox.h"

namespace mailer::organizer {

namespace {

using namespace rows;
namespace E = EventProperty;

// One bit for each entry of a check list, so that several ticks fit into one integer: the first
// and the third entry give 1 + 4 = 5. Twelve values are enough for the longest list, the months.
constexpr std::int32_t kBits[] = {1, 2, 4, 8, 16, 32, 64, 128, 256, 512, 1024, 2048};

// A check list needs the same data as a combo box, so the row is made as one and then changes its
// kind.
constexpr PageRow CheckList(const char* name, const E::Integer& property, std::span<const TextId> choices) {
    PageRow row = Combo(name, {}, property, choices, kBits);
    row.kind = PageRow::CheckList;
    return row;
}

constexpr PageRow kTime[] = {
    Radio("rbTimeTime", NamedText::SchStartsAt, E::TimeRule, TimeRule::At),
    Beside("rbTimeTime", Plain(PageRow::Time, "dtTime")),
    Radio("rbRepeatTime", NamedText::SchRepeatEvery, E::TimeRule, TimeRule::Repeat),
    Beside("rbRepeatTime", Number("eRepeatTime", {}, E::DailyStep, {1, 86'400})),
    Beside("rbRepeatTime", Combo("cbRepeatTime", {}, E::DailyStepUnit, UnitsUpTo(TimeUnit::Hours))),
    Under("rbRepeatTime", Plain(PageRow::Time, "dtTimeFrom", NamedText::SchFrom)),
    Beside("rbRepeatTime", Plain(PageRow::Time, "dtTimeTo", NamedText::SchTo)),
    Radio("rbTimeMask", NamedText::SchTimeMask, E::TimeRule, TimeRule::Masks),
    Under("rbTimeMask", Edit("eMaskHours", NamedText::SchMaskHours, E::HourMask)),
    Under("rbTimeMask", Edit("eMaskMin", NamedText::SchMaskMinutes, E::MinuteMask)),
    Under("rbTimeMask", Edit("eMaskSec", NamedText::SchMaskSeconds, E::SecondMask)),
};
constexpr PageRow kHours[] = {
    Radio("cbAllHours", NamedText::SchAllDay, E::HourRule, HourRule::AllDay),
    Radio("cbWHours", NamedText::SchWorkingHours, E::HourRule, HourRule::Working),
    Radio("cbNWHours", NamedText::SchNonWorkingHours, E::HourRule, HourRule::NonWorking),
    Radio("cbHourInterval", NamedText::SchHourInterval, E::HourRule, HourRule::Interval),
    Under("cbHourInterval", Plain(PageRow::Time, "dtHourFrom", NamedText::SchFrom)),
    Beside("cbHourInterval", Plain(PageRow::Time, "dtHourTo", NamedText::SchTo)),
    Radio("cbHourList", NamedText::SchHourList, E::HourRule, HourRule::List),
    Beside("cbHourList", Edit("eHourList", {}, E::HourList)),
};
constexpr TextId kListTypes[] = {NamedText::SchMonthDays, NamedText::SchYearDays, NamedText::SchCalendarRule};
constexpr PageRow kDays[] = {
    Radio("cbAllDays", NamedText::SchEveryDay, E::DayRule, DayRule::Every),
    Radio("cbWDays", NamedText::SchEveryWorkingDay, E::DayRule, DayRule::Working),
    Radio("cbNWDays", NamedText::SchEveryNonWorkingDay, E::DayRule, DayRule::NonWorking),
    Radio("cbWeekDays", NamedText::SchWeekDays, E::DayRule, DayRule::WeekDays),
    Under("cbWeekDays", Plain(PageRow::CheckList, "clbFrameWeekDays")),
    Radio("cbDayList", NamedText::SchDayList, E::DayRule, DayRule::List),
    Beside("cbDayList", Edit("eDayList", {}, E::DayList)),
    Beside("cbDayList", Combo("cbDLType", {}, E::DayListType, kListTypes)),
};
constexpr TextId kMonthWeeks[] = {NamedText::SchWeek1, NamedText::SchWeek2,    NamedText::SchWeek3,
                                  NamedText::SchWeek4, NamedText::SchWeekLast, NamedText::SchWeekBeforeLast};
constexpr PageRow kWeeks[] = {
    Radio("cbAllWeeks", NamedText::SchEveryWeek, E::WeekRule, WeekRule::Every),
    Radio("cbSpecWeeks", NamedText::SchMonthWeeks, E::WeekRule, WeekRule::OfMonth),
    Under("cbSpecWeeks", CheckList("clbWeeks", E::MonthWeeks, kMonthWeeks)),
    Radio("cbWeekList", NamedText::SchYearWeeks, E::WeekRule, WeekRule::OfYear),
    Beside("cbWeekList", Edit("eWeekList", {}, E::WeekList)),
};
constexpr PageRow kMonths[] = {
    Radio("cbAllMonths", NamedText::SchEveryMonth, E::MonthRule, 0),
    Radio("cbSpecMonths", NamedText::SchSpecificMonths, E::MonthRule, 1),
    Under("cbSpecMonths", CheckList("clbMonths", E::MonthSet, kMonthNames)),
};

// The first row of a page is the choice that restricts nothing.
constexpr struct {
    const char* name;
    std::span<const PageRow> rows;
    // The title of the tab while the first row is chosen is unrestricted, otherwise caption. The
    // time tab has the same text for both and keeps its title.
    TextId caption, unrestricted;
} kPages[] = {{"tsTime", kTime, NamedText::SchTimeTab, NamedText::SchTimeTab},
              {"tsHours", kHours, NamedText::SchHoursTab, NamedText::SchAnyHours},
              {"tsDays", kDays, NamedText::SchDaysTab, NamedText::SchAnyDays},
              {"tsWeeks", kWeeks, NamedText::SchWeeksTab, NamedText::SchAnyWeeks},
              {"tsMonths", kMonths, NamedText::SchMonthsTab, NamedText::SchAnyMonths}};

TXTVCheckListBox& WeekDaysOf(const SettingsPage& page) {
    return page.Get<TXTVCheckListBox>("clbFrameWeekDays");
}

}

TTimeFramer::TTimeFramer(const OrganizerContext& context) : week_(context.week) {
    setObjectName("TimeFilter");
    // Pages and tabs are created in the order of kPages. The fixed indexes below and the loop in
    // Update depend on that, so a new tab must not be put before the first three.
    for (const auto& page : kPages)
        addTab(pages_.emplace_back(new SettingsPage(page.name, page.rows, context.services.secrets)),
               Lng(page.caption));
    time_ = pages_[0];
    hours_ = pages_[1];
    days_ = pages_[2];
    FillWeekDays(WeekDaysOf(*days_), week_);
    // Connected only now because Update uses days_, which must be set by then.
    for (const SettingsPage* page : pages_) connect(page, &SettingsPage::Changed, this, &TTimeFramer::Update);
    ShowTimePage(false);
}

void TTimeFramer::ShowTimePage(bool shown) {
    // Returns if the right one of the two tabs is already visible, so that the user is not thrown
    // off the current tab. Both are tested because both are visible at first, and then one must
    // still be hidden.
    if (isTabVisible(indexOf(time_)) == shown && isTabVisible(indexOf(hours_)) != shown) return;
    setTabVisible(indexOf(time_), shown);
    setTabVisible(indexOf(hours_), !shown);
    setCurrentWidget(shown ? time_ : hours_);
}

// While working days are chosen, the list shows those of the calendar and savedWeekDays_ holds the
// user's own ticks. If only Tuesday was ticked, choosing working days shows the working week, and
// leaving that choice brings back Tuesday alone.
void TTimeFramer::Update() {
    for (std::size_t i = 0; i < pages_.size(); ++i) {
        // Hidden tabs keep their index, so i fits the tab, the page and the table alike.
        const bool isAny = pages_[i]->Get<QRadioButton>(kPages[i].rows.front().name).isChecked();
        setTabText(int(i), Lng(isAny ? kPages[i].unrestricted : kPages[i].caption));
    }
    const bool showsWorkingDays = days_->Get<QRadioButton>("cbWDays").isChecked();
    // A saved value exists exactly while working days are shown. If both agree, nothing was
    // switched; this also ends a nested call, should showing the days signal a change.
    if (showsWorkingDays == savedWeekDays_.has_value()) return;
    // Must be read before the next line overwrites the saved days. On entering the choice nothing
    // is saved yet, so the working days are taken.
    const std::int32_t shown = savedWeekDays_.value_or(std::int32_t(week_.workingDays));
    savedWeekDays_ = showsWorkingDays ? std::optional(ReadWeekDays(WeekDaysOf(*days_))) : std::nullopt;
    ShowWeekDays(WeekDaysOf(*days_), shown);
}

void TTimeFramer::LoadFromEvent(const TTimeTemplate& event) {
    for (SettingsPage* page : pages_) page->Fill(event);
    // Ticks saved from the event shown before must not return. If this event uses working days,
    // the Update at the end saves its own.
    savedWeekDays_.reset();
    ShowWeekDays(WeekDaysOf(*days_), event.Get(E::FrameWeekDays));
    // An event without a window starts with the working hours. Both tabs get the same window, so
    // that either can be shown later.
    const EventTime from = event.GetTime(E::WindowStart).value_or(EventTime(week_.workStart));
    const EventTime to = event.GetTime(E::WindowEnd).value_or(EventTime(week_.workEnd));
    // Without a daily time of its own the event shows the time of its start.
    ShowTime(*time_, "dtTime", event.GetTime(E::DailyTime).value_or(event.GetStart()));
    ShowTime(*time_, "dtTimeFrom", from);
    ShowTime(*time_, "dtTimeTo", to);
    ShowTime(*hours_, "dtHourFrom", from);
    ShowTime(*hours_, "dtHourTo", to);
    Update();
}

void TTimeFramer::StoreToEvent(TTimeTemplate& event) const {
    for (const SettingsPage* page : pages_) page->Store(event);
    event.Set(E::FrameWeekDays, ReadWeekDays(WeekDaysOf(*days_)));
    // This asks whether the tab is available, not whether it is in front, so the result is the
    // same when the user is on the tab for months.
    const bool byTime = isTabVisible(indexOf(time_));
    event.SetTime(E::DailyTime, ReadTime(*time_, "dtTime"));
    event.SetTime(E::WindowStart, byTime ? ReadTime(*time_, "dtTimeFrom") : ReadTime(*hours_, "dtHourFrom"));
    event.SetTime(E::WindowEnd, byTime ? ReadTime(*time_, "dtTimeTo") : ReadTime(*hours_, "dtHourTo"));
}

// Moves the time only if it still equals that of the old start. When the start goes from 9:00 to
// 10:30, a time of 9:00 becomes 10:30, but 8:00 was set on purpose and stays. The dates are left
// out of the comparison.
void TTimeFramer::FollowStart(EventTime before, EventTime start) {
    if (TimeOfDay(ReadTime(*time_, "dtTime")) == TimeOfDay(before)) ShowTime(*time_, "dtTime", start);
}

}
