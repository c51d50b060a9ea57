#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/StoredObjects.h"
#include "organizer/TimeAction.h"
#include "organizer/TimeUtil.h"

namespace mailer::organizer {

// The values of the rule properties. The numbers are stored.
// clang-format off
namespace HourRule { enum : std::int32_t { AllDay, Working, NonWorking, Interval, List }; }
namespace DayRule { enum : std::int32_t { Every, Working, NonWorking, WeekDays, List }; }
namespace DayListType { enum : std::int32_t { MonthDays, YearDays, Calendar }; }
namespace WeekRule { enum : std::int32_t { Every, OfMonth, OfYear }; }
namespace TimeRule { enum : std::int32_t { At, Repeat, Masks }; }
namespace StopMode { enum : std::int32_t { Never, AfterCount, AtDate }; }
namespace AccessMode { enum : std::int32_t { All, Administrators, Listed }; }
// Weekly, monthly and yearly rules share one range. "Frame" leaves the days to the time frame.
namespace Pattern {
enum : std::int32_t {
    WeekDays, WeeklyFrame,
    MonthDay, MonthWeekDay, MonthlyFrame,
    YearDate, YearWeekDay, YearDay, YearlyFrame
};
}
// Which days of a month or year are counted, and from which end.
namespace DayType {
enum : std::int32_t { Any, AnyFromEnd, Working, NonWorking, WorkingFromEnd, NonWorkingFromEnd };
}
// clang-format on

// In sets of week days, bit 0 is Monday. Units are TimeUnit. Times are texts; see TTimeTemplate::GetTime.
namespace EventProperty {
using Integer = Property<std::int32_t>;
using String = Property<std::string>;
using Boolean = Property<bool>;

inline constexpr String Ident{1, "Ident"};
inline constexpr Property<std::int64_t> UniqueId{2, "UniqueId"};

// The time frame.
inline constexpr Integer HourRule{3, "HourRule"};
inline constexpr Integer DayRule{6, "DayRule"};
inline constexpr Integer FrameWeekDays{7, "FrameWeekDays"};
inline constexpr Integer DayListType{8, "DayListType"};
inline constexpr String DayList{9, "DayList"};
inline constexpr Integer WeekRule{10, "WeekRule"};
inline constexpr Integer MonthWeeks{11, "MonthWeeks"}; // bits: first to fourth, last, preceding to last
inline constexpr String WeekList{12, "WeekList"};
inline constexpr Integer MonthRule{13, "MonthRule"}; // 0 for every month
inline constexpr Integer MonthSet{14, "MonthSet"};
inline constexpr Integer TimeRule{15, "TimeRule"};
inline constexpr String DailyTime{16, "DailyTime"};
inline constexpr String WindowStart{17, "WindowStart"};
inline constexpr String WindowEnd{18, "WindowEnd"};
inline constexpr Integer DailyStep{19, "DailyStep"};
inline constexpr Integer DailyStepUnit{20, "DailyStepUnit"};
inline constexpr String HourMask{21, "HourMask"};
inline constexpr String MinuteMask{22, "MinuteMask"};
inline constexpr String SecondMask{23, "SecondMask"};
inline constexpr String HourList{28, "HourList"};

inline constexpr String Description{29, "Description"};
inline constexpr String Start{30, "Start"};
inline constexpr Integer Duration{31, "Duration"};
inline constexpr Integer DurationUnit{32, "DurationUnit"};
inline constexpr Integer Priority{38, "Priority"}; // from -2 to 2, the highest

// The reminder.
inline constexpr Boolean Notify{33, "Notify"};
inline constexpr Integer NotifyLead{34, "NotifyLead"};
inline constexpr Integer NotifyLeadUnit{35, "NotifyLeadUnit"};
inline constexpr Boolean PlaySound{36, "PlaySound"};
inline constexpr String SoundFile{37, "SoundFile"};
inline constexpr String RemindedOf{70, "RemindedOf"}; // the latest occurrence whose reminder was shown
inline constexpr Boolean UseSpeaker{71, "UseSpeaker"};
inline constexpr Boolean RepeatSignal{72, "RepeatSignal"};
inline constexpr Integer SignalPeriod{73, "SignalPeriod"};
inline constexpr Integer SignalPeriodUnit{74, "SignalPeriodUnit"};
inline constexpr Boolean Activate{75, "Activate"};

// The recurrence. Ordinals count from 0, and 4 is the last; week days and months count from 0.
inline constexpr Boolean Recurring{42, "Recurring"};
inline constexpr Integer Interval{44, "Interval"};
inline constexpr Integer Frequency{45, "Frequency"}; // the unit of Interval
inline constexpr Integer WeekDays{46, "WeekDays"};
inline constexpr Integer WeeklyMode{47, "WeeklyMode"};
inline constexpr Integer MonthlyMode{48, "MonthlyMode"};
inline constexpr Integer MonthlyDay{49, "MonthlyDay"};
inline constexpr Integer MonthlyDayType{50, "MonthlyDayType"};
inline constexpr Integer MonthlyOrdinal{51, "MonthlyOrdinal"};
inline constexpr Integer MonthlyWeekDay{52, "MonthlyWeekDay"};
inline constexpr Integer YearlyMode{53, "YearlyMode"};
inline constexpr Integer YearlyDateDay{54, "YearlyDateDay"};
inline constexpr Integer YearlyDateMonth{55, "YearlyDateMonth"};
inline constexpr Integer YearlyOrdinal{56, "YearlyOrdinal"};
inline constexpr Integer YearlyWeekDay{57, "YearlyWeekDay"}; // 7 is a working day, 8 a non-working day
inline constexpr Integer YearlyWeekDayMonth{58, "YearlyWeekDayMonth"};
inline constexpr Integer YearlyDay{59, "YearlyDay"};
inline constexpr Integer YearlyDayType{60, "YearlyDayType"};
inline constexpr Integer StopMode{61, "StopMode"};
inline constexpr Integer StopCount{62, "StopCount"};
inline constexpr String StopDate{63, "StopDate"};

inline constexpr String Links{66, "Links"}; // one per line, as are the persons
inline constexpr String Persons{67, "Persons"};
inline constexpr String Categories{68, "Categories"}; // handles, separated by commas
inline constexpr Integer Access{77, "Access"};
inline constexpr String AccessList{78, "AccessList"};

inline constexpr Property<std::int64_t> LastRun{79, "LastRun"}; // see ToFileTime; 0 if it never ran
inline constexpr Boolean ReportMissed{80, "ReportMissed"};
inline constexpr Integer MaxMissed{81, "MaxMissed"};
inline constexpr Boolean RunMissed{82, "RunMissed"};

// The start of a prototype, counted from the moment at which a rule uses it.
inline constexpr Integer StartIn{84, "StartIn"};
inline constexpr Integer StartInUnit{85, "StartInUnit"};
inline constexpr String StartAt{86, "StartAt"};
inline constexpr Boolean RelativeStart{87, "RelativeStart"};
inline constexpr Boolean StartAtEnabled{88, "StartAtEnabled"};

inline constexpr Boolean Disabled{89, "Disabled"};
inline constexpr Boolean DeleteAfter{90, "DeleteAfter"};
inline constexpr Boolean System{91, "System"}; // Task lists leave it out.
inline constexpr Integer SystemKind{92, "SystemKind"};

// A reminder that the user has put off, and the occurrence that it is about.
inline constexpr Property<std::int64_t> PutOffUntil{93, "PutOffUntil"}; // seconds since 1970 in UTC
inline constexpr String PutOffOccurrence{94, "PutOffOccurrence"};
// The number in the X-Jox-Delay-Event field of the postponed message that this event sends.
inline constexpr Integer DelayEvent{95, "DelayEvent"};
// The instant at which it does so, in seconds since 1970 in UTC, and the Start that this was when it was
// noted.
inline constexpr Property<std::int64_t> DelayInstant{96, "DelayInstant"};
inline constexpr String DelayStart{97, "DelayStart"};
// The occurrences whose reminders were shown but not answered yet, separated by commas.
inline constexpr String Unanswered{98, "Unanswered"};
// When the event was restored from a backup, see ToFileTime. The old computer has run what was due before.
inline constexpr Property<std::int64_t> RestoredAt{99, "RestoredAt"};

inline constexpr auto kNotification =
    PropertyTable(PlaySound, SoundFile, UseSpeaker, RepeatSignal, SignalPeriod, SignalPeriodUnit, Activate);
}

enum class ActionTime { Start, End };

// Who may run and edit an event.
struct AccessEntry {
    std::string name; // of an account or a user group
    bool isGroup = false, mayRun = false, mayEdit = false;
    bool operator==(const AccessEntry&) const = default;
};

// A scheduled event. A copy keeps the storage id, so storing the copy replaces the event. Recurrence
// calculates when it occurs.
class TTimeTemplate : public TStoredDC {
public:
    // Returns nothing for a time that was never set.
    std::optional<EventTime> GetTime(const EventProperty::String& property) const;
    void SetTime(const EventProperty::String& property, EventTime time);

    EventTime GetStart() const { return GetTime(EventProperty::Start).value_or(kNever); }
    std::vector<EventTime> GetUnanswered() const;
    void SetUnanswered(EventTime occurrence, bool isUnanswered);
    // Also sets the time of day at which a daily event occurs.
    void SetStart(EventTime start);
    bool IsEnabled() const { return !Get(EventProperty::Disabled); }
    // Returns when an occurrence ends.
    EventTime GetEndOf(EventTime occurrence) const;
    // Returns zero for an event without a reminder.
    std::chrono::seconds GetNotifyLead() const;
    // Returns the distance between the occurrences of an event that repeats by the clock, not by the date.
    std::optional<std::chrono::seconds> GetRepeatStep() const;
    // Returns the first line of the description that is not blank.
    std::string GetTitle() const;

    std::vector<StoredAction> GetActions(ActionTime list) const;
    void SetActions(ActionTime list, const std::vector<StoredAction>& actions);
    void AddAction(const TTimeAction& action, ActionTime list = ActionTime::Start);
    // Returns the actions ready to run, without those of unknown kinds.
    ActionList GetActionsCopy(ActionTime list, const ActionClasses& classes) const;

    std::vector<std::string> GetCategoryHandles() const;
    std::vector<AccessEntry> GetAccessList() const;
    void SetAccessList(const std::vector<AccessEntry>& entries);
};

using EventPtr = std::shared_ptr<const TTimeTemplate>;

// Copies the settings of EventProperty::kNotification.
void CopyNotification(const TDataContainer& from, TDataContainer& to);

// Removes and returns the actions that wait for the user's confirmation: the first that asks for it, and all
// after it.
ActionList TakeWaitingActions(ActionList& actions);

}
