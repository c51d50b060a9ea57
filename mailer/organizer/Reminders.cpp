#include "organizer/Reminders.h"

#include <algorithm>

#include "core/Texts.h"
#include "organizer/TextNames.h"

namespace mailer {

namespace {

std::string UnitName(std::int32_t unit, std::int32_t count) {
    constexpr TextId kSingular[] = {NamedText::SchOneMinute, NamedText::SchOneHour,  NamedText::SchOneDay,
                                    NamedText::SchOneWeek,   NamedText::SchOneMonth, NamedText::SchOneYear};
    if (count == 1) return GetLng(kSingular[std::clamp<std::int32_t>(unit, 0, std::size(kSingular) - 1)]);
    switch (unit) {
        case TMessageReminder::Hours:
            return GetLng(Text::Hours);
        case TMessageReminder::Days:
            return GetLng(Text::Days);
        case TMessageReminder::Weeks:
            return GetLng(Text::Weeks);
        case TMessageReminder::Months:
            return GetLng(Text::Months);
        case TMessageReminder::Years:
            return GetLng(Text::Years);
        default:
            return GetLng(Text::Minutes);
    }
}

TMessageReminder Make(TMessageReminder::Unit delay,
                      TMessageReminder::Unit interval = TMessageReminder::Minutes) {
    TMessageReminder reminder;
    reminder.Set(TMessageReminder::Delay, 1);
    reminder.Set(TMessageReminder::DelayUnit, delay);
    if (interval != TMessageReminder::Minutes) {
        reminder.Set(TMessageReminder::Repeats, true);
        reminder.Set(TMessageReminder::Interval, 1);
        reminder.Set(TMessageReminder::IntervalUnit, interval);
    }
    return reminder;
}

}

std::string TMessageReminder::GetCaption() const {
    if (std::string caption = Get(Caption); !caption.empty()) return caption;
    const std::int32_t delay = Get(Delay), unit = Get(DelayUnit);
    std::string text = delay == 1 && unit == Days     ? GetLng(Text::ReminderTomorrow)
                       : delay == 1 && unit == Weeks  ? GetLng(Text::NextWeek)
                       : delay == 1 && unit == Months ? GetLng(Text::NextMonth)
                                                      : FormatText(Text::In, delay, UnitName(unit, delay));
    if (Get(Repeats))
        text += FormatText(Text::RemindingEvery, Get(Interval), UnitName(Get(IntervalUnit), Get(Interval)));
    return text;
}

std::vector<TMessageReminder> DefaultReminders() {
    using R = TMessageReminder;
    return {Make(R::Days), Make(R::Weeks), Make(R::Months), Make(R::Weeks, R::Days),
            Make(R::Months, R::Weeks)};
}

}
