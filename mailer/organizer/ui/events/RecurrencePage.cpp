/*
 * Edits how an event repeats and when it stops. Rows of the table that name a property are carried
 * to and from the event by SettingsPage; the week days and the stop time name none, so Load and
 * Store move them separately. Each Changed signal of the page runs Update, which leaves only the
 * rows of the chosen frequency visible. NoteStart has to run before the start changes and
 * FollowStart after it, because the second acts on what the first has noted.
 */
#include "organizer/ui/events/RecurrencePage.h"

#include <QAbstractButton>
#include <QComboBox>
#include <QSpinBox>

#include "organizer/ui/Controls.h"
#include "organizer/ui/events/Choices.h"
#include "ui/pages/Rows.h"
#include "ui/tree/CheckListBox.h"

namespace mailer::organizer {

namespace {

using namespace rows;
namespace E = EventProperty;

// The order must be that of TimeUnit, since GetFrequency casts the index of the chosen entry to
// it.
constexpr TextId kFrequencies[] = {
    NamedText::SchEverySeconds, NamedText::SchEveryMinutes, NamedText::SchEveryHours, NamedText::SchEveryDays,
    NamedText::SchEveryWeeks,   NamedText::SchEveryMonths,  NamedText::SchEveryYears};
constexpr TextId kOrdinals[] = {NamedText::SchFirst, NamedText::SchSecond, NamedText::SchThird,
                                NamedText::SchFourth, NamedText::SchLast};
// The monthly rule offers only the first seven entries and the yearly one all nine, so the two
// kinds of day that are no week days must stay at the end.
constexpr TextId kDayNames[] = {
    NamedText::SchMonday,   NamedText::SchTuesday,    NamedText::SchWednesday,
    NamedText::SchThursday, NamedText::SchFriday,     NamedText::SchSaturday,
    NamedText::SchSunday,   NamedText::SchWorkingDay, NamedText::SchNonWorkingDay};
// The plain day of the month must stay first: NoteStart recognizes it by index 0.
constexpr TextId kMonthDayTypes[] = {NamedText::SchDayOfMonth,       NamedText::SchDayBeforeMonthEnd,
                                     NamedText::SchWorkingDay,       NamedText::SchNonWorkingDay,
                                     NamedText::SchWorkingBeforeEnd, NamedText::SchNonWorkingBeforeEnd};
constexpr TextId kYearDayTypes[] = {NamedText::SchDayOfYear,        NamedText::SchDayBeforeYearEnd,
                                    NamedText::SchWorkingOfYear,    NamedText::SchNonWorkingOfYear,
                                    NamedText::SchWorkingBeforeEnd, NamedText::SchNonWorkingBeforeEnd};
constexpr TextId kOn = NamedText::SchOn, kByFrame = NamedText::SchByFrame;

// The methods below find rows by these names, as does kPatternRows, so a renamed row must be
// changed there too. Radio rows with the same property are the alternatives for it, such as the
// three for E::MonthlyMode.
constexpr PageRow kRows[] = {
    Check("cbRepeat", NamedText::SchRepeat, E::Recurring),
    Beside("cbRepeat", Number("eRepeatFreq", {}, E::Interval, {1, 1'000'000})),
    Beside("cbRepeat", Combo("cbRepeatType", {}, E::Frequency, kFrequencies)),
    Plain(PageRow::Note, "lbDaily", NamedText::SchUseAdvanced),
    Heading("lOccurs", NamedText::SchOccurs),

    Radio("rbWeekDays", NamedText::SchOnWeekDays, E::WeeklyMode, Pattern::WeekDays),
    Under("rbWeekDays", Plain(PageRow::CheckList, "clbWeekDays")),
    Radio("rbWeekAdvanced", kByFrame, E::WeeklyMode, Pattern::WeeklyFrame),

    Radio("rbMonthDay", kOn, E::MonthlyMode, Pattern::MonthDay),
    Beside("rbMonthDay", Number("eMonthlyDay", {}, E::MonthlyDay, {1, 31})),
    Beside("rbMonthDay", Combo("cbMonthlyDayType", {}, E::MonthlyDayType, kMonthDayTypes)),
    Radio("rbMonthWDay", kOn, E::MonthlyMode, Pattern::MonthWeekDay),
    Beside("rbMonthWDay", Combo("cbMonthWDayNo", {}, E::MonthlyOrdinal, kOrdinals)),
    Beside("rbMonthWDay", Combo("cbMonthWDay", {}, E::MonthlyWeekDay, std::span(kDayNames).first(7))),
    Radio("rbMonthlyAdvanced", kByFrame, E::MonthlyMode, Pattern::MonthlyFrame),

    Radio("rbYearDayMonth", kOn, E::YearlyMode, Pattern::YearDate),
    Beside("rbYearDayMonth", Number("eYearDayMonth", {}, E::YearlyDateDay, {1, 31})),
    Beside("rbYearDayMonth", Combo("cbYearDayMonth", NamedText::SchDayOf, E::YearlyDateMonth, kMonthNames)),
    Radio("rbYearWDay", kOn, E::YearlyMode, Pattern::YearWeekDay),
    Beside("rbYearWDay", Combo("cbYearWDayNo", {}, E::YearlyOrdinal, kOrdinals)),
    Beside("rbYearWDay", Combo("cbYearWDay", {}, E::YearlyWeekDay, kDayNames)),
    Beside("rbYearWDay", Combo("cbYearWDayMonth", NamedText::SchOf, E::YearlyWeekDayMonth, kMonthNames)),
    Radio("rbYearDay", kOn, E::YearlyMode, Pattern::YearDay),
    Beside("rbYearDay", Number("eYearDay", {}, E::YearlyDay, {1, 366})),
    Beside("rbYearDay", Combo("cbYearDayType", {}, E::YearlyDayType, kYearDayTypes)),
    Radio("rbYearAdvanced", kByFrame, E::YearlyMode, Pattern::YearlyFrame),

    Heading("gbStop", NamedText::SchStopRepeating),
    Radio("rbStopNever", NamedText::SchNever, E::StopMode, StopMode::Never),
    Radio("rbStopAfter", NamedText::SchAfter, E::StopMode, StopMode::AfterCount),
    Beside("rbStopAfter",
           Number("eStopCount", {}, E::StopCount, {1, 1'000'000'000}, NamedText::SchOccurrences)),
    Radio("rbStopDate", NamedText::SchStopOn, E::StopMode, StopMode::AtDate),
    Beside("rbStopDate", Plain(PageRow::Time, "dtStopTime")),
};

// Rows that make sense for one frequency only. A new pattern needs its entry here, or Update will
// never hide it when another frequency is chosen.
constexpr std::pair<const char*, TimeUnit> kPatternRows[] = {
    {"rbWeekDays", TimeUnit::Weeks},     {"clbWeekDays", TimeUnit::Weeks},
    {"rbWeekAdvanced", TimeUnit::Weeks}, {"rbMonthDay", TimeUnit::Months},
    {"rbMonthWDay", TimeUnit::Months},   {"rbMonthlyAdvanced", TimeUnit::Months},
    {"rbYearDayMonth", TimeUnit::Years}, {"rbYearWDay", TimeUnit::Years},
    {"rbYearDay", TimeUnit::Years},      {"rbYearAdvanced", TimeUnit::Years}};

}

// The lambda keeps this, so the object must stay at its address for as long as the page can signal
// a change.
RecurrencePage::RecurrencePage(const OrganizerContext& context)
    : page(*new SettingsPage("tsLimit", kRows, context.services.secrets)) {
    FillWeekDays(page.Get<TXTVCheckListBox>("clbWeekDays"), context.week);
    AddDateField(page, "dtStopTime", "dtStopDate");
    QObject::connect(&page, &SettingsPage::Changed, &page, [this] { Update(); });
}

void RecurrencePage::Load(const TTimeTemplate& event) {
    page.Fill(event);
    ShowWeekDays(page.Get<TXTVCheckListBox>("clbWeekDays"), event.Get(E::WeekDays));
    // An event without a stop date gets a proposal one year after its start: a start on 3 May 2024
    // shows 3 May 2025.
    ShowTime(page, "dtStopTime",
             event.GetTime(E::StopDate).value_or(AddTime(event.GetStart(), 1, TimeUnit::Years)));
    // Signalled by hand so that Update runs even if filling the page changed no control.
    emit page.Changed();
}

// The stop time is written whichever way of stopping is chosen. The mode itself is stored with the
// rows.
void RecurrencePage::Store(TTimeTemplate& event) const {
    page.Store(event);
    event.Set(E::WeekDays, ReadWeekDays(page.Get<TXTVCheckListBox>("clbWeekDays")));
    event.SetTime(E::StopDate, ReadTime(page, "dtStopTime"));
}

void RecurrencePage::NoteStart(EventTime start) {
    const QDate day = ToQDate(DayOf(start));
    // The number alone is not enough. With another type of day, 15 may be counted from the end of
    // the month or count working days, and must not move with the start.
    monthlyFollows_ = page.Get<QSpinBox>("eMonthlyDay").value() == day.day() &&
                      page.Get<QComboBox>("cbMonthlyDayType").currentIndex() == 0;
    // Months count from 1 and the entries from 0. A start on 15 March matches day 15 with index 2;
    // if either differs, the date is the user's own and stays.
    yearlyFollows_ = page.Get<QSpinBox>("eYearDayMonth").value() == day.day() &&
                     page.Get<QComboBox>("cbYearDayMonth").currentIndex() == day.month() - 1;
}

// With both days noted, moving the start from 15 March to 20 April sets the monthly day to 20 and
// the yearly date to 20 April. Days that were not noted keep their values. The page stays silent
// meanwhile, so Update does not run; it depends on none of these fields.
void RecurrencePage::FollowStart(EventTime start) {
    const QDate day = ToQDate(DayOf(start));
    const QSignalBlocker blocker(page); // The new days are no choice of the user.
    if (monthlyFollows_) page.Get<QSpinBox>("eMonthlyDay").setValue(day.day());
    if (!yearlyFollows_) return;
    page.Get<QSpinBox>("eYearDayMonth").setValue(day.day());
    page.Get<QComboBox>("cbYearDayMonth").setCurrentIndex(day.month() - 1);
}

bool RecurrencePage::IsChecked(const char* button) const {
    return page.Get<QAbstractButton>(button).isChecked();
}

TimeUnit RecurrencePage::GetFrequency() const {
    return TimeUnit(page.Get<QComboBox>("cbRepeatType").currentIndex());
}

// Frequencies up to days have no pattern rows, so they always rely on the time frame. Weeks,
// months and years do so only if their "by frame" button is chosen, and an event that does not
// repeat never does. The comparison needs TimeUnit to run from short to long units.
bool RecurrencePage::UsesTimeFrame() const {
    const TimeUnit frequency = GetFrequency();
    return IsChecked("cbRepeat") &&
           (frequency <= TimeUnit::Days || IsChecked(frequency == TimeUnit::Weeks    ? "rbWeekAdvanced"
                                                     : frequency == TimeUnit::Months ? "rbMonthlyAdvanced"
                                                                                     : "rbYearAdvanced"));
}

// The note "lbDaily" and the heading "lOccurs" exclude each other. Monthly repetition, for
// example, shows the heading with the three month patterns and hides those of weeks and years.
// Without repetition everything handled here is hidden.
void RecurrencePage::Update() {
    const bool repeats = IsChecked("cbRepeat");
    page.SetShown("lbDaily", repeats && GetFrequency() <= TimeUnit::Days);
    page.SetShown("lOccurs", repeats && GetFrequency() > TimeUnit::Days);
    for (const auto& [row, frequency] : kPatternRows)
        page.SetShown(row, repeats && GetFrequency() == frequency);
    for (const char* row : {"gbStop", "rbStopNever", "rbStopAfter", "rbStopDate"})
        page.SetShown(row, repeats);
}

}
