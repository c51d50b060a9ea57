/*
 * Computes when an event occurs, to the second. OccurrenceDays picks the days; within a day, times
 * come either from a grid of equal steps cut by windows, or from masks of hours, minutes and
 * seconds. The constructor chooses one of these, and Find joins days and times. The public queries
 * add the stop date as an exclusive limit and the stop count through GetLastCounted, which Find
 * itself ignores. Without days_ the event occurs once, at start_, so Find and GetLastCounted are
 * used only after a check of days_.
 */
#include "organizer/Recurrence.h"

#include <algorithm>

#include "organizer/RuleLists.h"

namespace mailer::organizer {

using namespace std::chrono;
namespace E = EventProperty;

namespace {

constexpr std::int64_t kHour = 3600, kDay = 24 * kHour;

seconds TimeOfDayIn(const TTimeTemplate& event, const E::String& property) {
    return TimeOfDay(event.GetTime(property).value_or(event.GetStart()));
}

}

Recurrence::Recurrence(const TTimeTemplate& event, const WeekSettings& week)
    : start_(event.GetStart()),
      isEnabled_(event.IsEnabled()),
      duration_(std::max(0, event.Get(E::Duration))),
      durationUnit_(TimeUnit(event.Get(E::DurationUnit))) {
    if (!event.Get(E::Recurring)) return;
    days_.emplace(event, week);
    if (event.Get(E::StopMode) == StopMode::AfterCount) count_ = std::max(1, event.Get(E::StopCount));
    // stop_ is exclusive. Without a stop date it equals start_, and the event then has no
    // occurrence.
    if (event.Get(E::StopMode) == StopMode::AtDate)
        stop_ = std::min(event.GetTime(E::StopDate).value_or(start_), kNever);

    // Leaves the event without windows and masks, so FindTimeInDay finds no time on any day.
    if (event.Get(E::Interval) <= 0) return;
    if (TimeUnit(event.Get(E::Frequency)) < TimeUnit::Days) {
        ReadGrid(event, week);
    } else if (days_->UsesTimeFrame() && event.Get(E::TimeRule) != TimeRule::At) {
        ReadTimeRule(event);
    } else {
        origin_ = TimeOfDayIn(event, days_->UsesTimeFrame() ? E::DailyTime : E::Start).count();
        SetWindow(0s, 0s);
    }
}

// Leaves origin_ unset, so that the grid runs on from start_ over midnight instead of beginning
// anew each day.
void Recurrence::ReadGrid(const TTimeTemplate& event, const WeekSettings& week) {
    step_ = event.GetRepeatStep()->count();
    switch (event.Get(E::HourRule)) {
        case HourRule::Working:
            return SetWindow(week.workStart, week.workEnd);
        case HourRule::NonWorking:
            return SetWindow(week.workEnd, week.workStart);
        case HourRule::Interval:
            return SetWindow(TimeOfDayIn(event, E::WindowStart), TimeOfDayIn(event, E::WindowEnd));
        case HourRule::List: {
            const std::bitset<64> listed = ReadMask(event.Get(E::HourList), 24);
            // Each window ends one second before the next hour, because both ends of a window
            // belong to it.
            for (std::int64_t hour = 0; hour < 24; ++hour)
                if (listed[std::size_t(hour)]) windows_.push_back({hour * kHour, (hour + 1) * kHour - 1});
            return;
        }
        default:
            return SetWindow(0s, 0s);
    }
}

void Recurrence::ReadTimeRule(const TTimeTemplate& event) {
    if (event.Get(E::TimeRule) == TimeRule::Masks) {
        masks_ = {ReadMask(event.Get(E::HourMask), 24), ReadMask(event.Get(E::MinuteMask), 60),
                  ReadMask(event.Get(E::SecondMask), 60)};
    } else if (const std::optional<seconds> step = event.GetRepeatStep()) {
        const seconds first = TimeOfDayIn(event, E::WindowStart), last = TimeOfDayIn(event, E::WindowEnd);
        // GridFrom and CountInDay divide by step_, so a step of zero becomes one day. The grid
        // begins anew each day at the window's start, or at midnight if the window reaches over
        // midnight or is the whole day.
        step_ = *step > 0s ? step->count() : kDay;
        origin_ = first < last ? first.count() : 0;
        SetWindow(first, last);
    }
}

// A window that ends before it begins reaches over midnight. Equal ends mean the whole day.
void Recurrence::SetWindow(seconds first, seconds last) {
    // Windows must stay in ascending order and apart: FindTimeInDay returns the first hit, and
    // CountInDay adds up all windows.
    if (first == last)
        windows_ = {{0, kDay - 1}};
    else if (first < last)
        windows_ = {{first.count(), last.count()}};
    else
        windows_ = {{0, last.count()}, {first.count(), kDay - 1}};
}

// Returns the first point of the grid that is not before this second of the day.
std::int64_t Recurrence::GridFrom(EventDay day, std::int64_t second) const {
    // On days after the start, an unset origin_ gives a negative origin. With a start at 08:00 and
    // steps of 5 hours, it is -16 hours on the next day; from second 0, four steps are needed,
    // which gives 04:00.
    const std::int64_t origin = origin_.value_or((start_ - day).count());
    return second <= origin ? origin : origin + (second - origin + step_ - 1) / step_ * step_;
}

std::optional<EventTime> Recurrence::FindTimeInDay(EventDay day, EventTime from) const {
    std::int64_t second = std::max<std::int64_t>(0, (from - day).count());
    for (const Window& window : windows_)
        if (const std::int64_t found = GridFrom(day, std::max(second, window.first)); found <= window.last)
            return day + seconds(found);
    if (!masks_ || CountInDay(day) == 0) return std::nullopt;
    // Jumps to the next full hour or minute when a mask excludes the current one: 10:20:30 goes to
    // 11:00:00 if hour 10 is not set.
    while (second < kDay) {
        if (!masks_->hours[std::size_t(second / kHour)])
            second += kHour - second % kHour;
        else if (!masks_->minutes[std::size_t(second / 60 % 60)])
            second += 60 - second % 60;
        else if (!masks_->seconds[std::size_t(second % 60)])
            ++second;
        else
            return day + seconds(second);
    }
    return std::nullopt;
}

std::int64_t Recurrence::CountInDay(EventDay day) const {
    if (masks_)
        return std::int64_t(masks_->hours.count() * masks_->minutes.count() * masks_->seconds.count());
    // The window's last second counts, hence the + 1. For 08:00 to 18:00 in steps of 5 hours from
    // 08:00, the grid points are 08:00 and 23:00, and 15 / 5 = 3 occurrences.
    std::int64_t count = 0;
    for (const Window& window : windows_)
        count += (GridFrom(day, window.last + 1) - GridFrom(day, window.first)) / step_;
    return count;
}

// Searches from `from` inclusive, regardless of the stop rule.
std::optional<EventTime> Recurrence::Find(EventTime from, EventTime limit) const {
    from = std::max(from, start_);
    const EventDay end = ceil<days>(limit);
    for (auto day = days_->FindDay(DayOf(from), end); day; day = days_->FindDay(*day + days(1), end))
        if (const std::optional<EventTime> time = FindTimeInDay(*day, from))
            return *time < limit ? time : std::nullopt;
    return std::nullopt;
}

// Returns the last occurrence that the stop count allows, or kNever.
EventTime Recurrence::GetLastCounted() const {
    if (!count_) return kNever;
    if (lastCounted_) return *lastCounted_;
    lastCounted_ = kNever;
    std::int64_t left = *count_;
    // Only an even spacing without gaps allows a direct calculation. A set origin_ restarts the
    // grid each day, which keeps the spacing even only if the step is one day.
    const bool isRegular = days_->IsEveryDay() && windows_.size() == 1 && windows_[0].first == 0 &&
                           windows_[0].last == kDay - 1 && (!origin_ || step_ == kDay);
    if (isRegular) {
        const EventTime first = Find(start_, kNever).value_or(kNever);
        // The division keeps the result from passing kNever. Ten hourly occurrences from 08:00 end
        // 9 steps later, at 17:00.
        if (left - 1 <= (kNever - first).count() / step_) lastCounted_ = first + seconds((left - 1) * step_);
        return *lastCounted_;
    }
    const EventDay end = DayOf(kNever);
    for (auto day = days_->FindDay(DayOf(start_), end); day; day = days_->FindDay(*day + days(1), end)) {
        // Takes off whole days while more than their count is left. With 4 a day, 10 falls to 6
        // and then 2, and the second time of the next day is the last. The start day is walked
        // singly if it begins before start_, because CountInDay would include earlier times.
        if (const std::int64_t count = CountInDay(*day); *day >= start_ && count < left) {
            left -= count;
            continue;
        }
        for (auto time = FindTimeInDay(*day, start_); time; time = FindTimeInDay(*day, *time + 1s))
            if (--left == 0) return *(lastCounted_ = time);
    }
    return kNever;
}

std::optional<EventTime> Recurrence::NextOccurrence(EventTime after, EventTime limit) const {
    limit = std::min(limit, stop_);
    if (!isEnabled_) return std::nullopt;
    if (!days_) return after < start_ && start_ < limit ? std::optional(start_) : std::nullopt;
    const std::optional<EventTime> time = Find(after + 1s, limit);
    if (!time || !count_) return time;
    // Counting is needless while even a full schedule could not have reached the stop count.
    const std::int64_t mostPerDay = masks_ ? CountInDay({}) : (kDay + step_ - 1) / step_;
    // With steps of 5 hours a day holds at most 5 times, so a stop count of 10 cannot be exceeded
    // on the first two days.
    if (((DayOf(*time) - DayOf(start_)).count() + 1) * mostPerDay <= *count_) return time;
    return *time <= GetLastCounted() ? time : std::nullopt;
}

std::vector<EventTime> Recurrence::LastOccurrences(EventTime after, EventTime limit,
                                                   std::size_t count) const {
    std::vector<EventTime> found;
    // Also covers a disabled event, and avoids a long walk backwards when there is nothing to
    // find.
    if (!NextOccurrence(after, limit)) return found;
    if (!days_) return {start_};
    const EventTime from = std::max(after + 1s, start_);
    // The limit is exclusive, so one second is added to keep the last counted occurrence.
    limit = std::min({limit, stop_, GetLastCounted() + 1s});
    for (EventDay day = DayOf(limit); day >= DayOf(from) && found.size() < count; day -= days(1)) {
        if (!days_->Contains(day)) continue;
        const auto later = std::ssize(found);
        for (auto time = FindTimeInDay(day, from); time && *time < limit;
             time = FindTimeInDay(day, *time + 1s))
            found.push_back(*time);
        // Times within a day are found in ascending order. Reversing only this day's part keeps
        // the whole list newest first.
        std::reverse(found.begin() + later, found.end());
    }
    found.resize(std::min(found.size(), count));
    return found;
}

// Does not look at isEnabled_, unlike NextOccurrence. The day's first time is enough, since later
// ones cannot be within the stop count if it is not.
bool Recurrence::OccursOnDay(EventDay day) const {
    if (!days_) return day == DayOf(start_);
    const std::optional<EventTime> time = Find(day, std::min<EventTime>(day + days(1), stop_));
    return time && *time <= GetLastCounted();
}

EventTime Recurrence::GetEndTime() const {
    // The duration is not added to a stop date, only to the start of a single event or to the last
    // counted occurrence.
    if (days_ && !count_) return stop_;
    return AddTime(days_ ? GetLastCounted() : start_, duration_, durationUnit_);
}

bool Recurrence::IsFrequent() const { return masks_ ? masks_->hours.count() == 24 : step_ <= kHour; }

}
