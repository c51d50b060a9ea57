/*
 * Reads and writes the settings of an event that are more than one plain value: times, action
 * lists, access rights and reminders still unanswered. They are kept as texts or runs of numbered
 * properties in the event's own container, and the getters parse them anew on each call. Setters
 * replace a whole list, so AddAction and SetUnanswered read the list, change it and write it back.
 * To run a list, GetActionsCopy builds live actions from the stored ones, and TakeWaitingActions
 * can then split off those that need a confirmation.
 */
#include "organizer/TimeTemplate.h"

#include <algorithm>

#include "core/Ascii.h"

namespace mailer::organizer {

namespace E = EventProperty;

namespace {

constexpr char kEntrySeparator = '\x01';
// These are bits of a number from 1 to 3 that is stored as one digit. The character codes of '1'
// to '3' have the same two low bits, so GetAccessList tests the character itself.
constexpr int kMayRun = 1, kMayEdit = 2;

// The property with this id holds the number of actions, and the following ones hold an action each.
constexpr std::uint32_t CountId(ActionTime list) { return list == ActionTime::Start ? 99'999 : 199'999; }
// The last start action has the id 99,999 + 99,999 = 199,998, just below the count of the end list
// at 199,999. A higher limit would make the two lists overlap.
constexpr std::int32_t kMaxActions = 99'999;
constexpr std::size_t kMaxUnanswered = 20;

}

std::optional<EventTime> TTimeTemplate::GetTime(const E::String& property) const {
    const std::string text = Get(property);
    // Empty text is the only case reported as never set.
    if (text.empty()) return std::nullopt;
    return IsoBasicToFileTime(text, kNever);
}

void TTimeTemplate::SetTime(const E::String& property, EventTime time) {
    Set(property, FileTimeToIsoBasicLocal(time));
}

std::vector<EventTime> TTimeTemplate::GetUnanswered() const {
    const std::string text = Get(E::Unanswered);
    std::vector<EventTime> occurrences;
    for (const std::string_view time : Split(text, ','))
        if (!time.empty()) occurrences.push_back(IsoBasicToFileTime(time, kNever));
    return occurrences;
}

void TTimeTemplate::SetUnanswered(EventTime occurrence, bool isUnanswered) {
    std::vector<EventTime> occurrences = GetUnanswered();
    // Erasing first avoids duplicates and moves an occurrence that is noted again to the end, so
    // the front holds the one noted longest ago. A call adds at most one, so dropping the front
    // one is enough to keep a list within the limit.
    std::erase(occurrences, occurrence);
    if (isUnanswered) occurrences.push_back(occurrence);
    // A frequent event may have reminded for days while the user was away.
    if (occurrences.size() > kMaxUnanswered) occurrences.erase(occurrences.begin());
    if (occurrences.empty()) return void(Remove(E::Unanswered.number));
    std::string text;
    for (const EventTime time : occurrences)
        text.append(text.empty() ? "" : ",") += FileTimeToIsoBasicLocal(time);
    Set(E::Unanswered, text);
}

void TTimeTemplate::SetStart(EventTime start) {
    SetTime(E::Start, start);
    SetTime(E::DailyTime, start);
}

EventTime TTimeTemplate::GetEndOf(EventTime occurrence) const {
    // A negative duration counts as zero, so that an occurrence does not end before it starts.
    return AddTime(occurrence, std::max(0, Get(E::Duration)), TimeUnit(Get(E::DurationUnit)));
}

std::chrono::seconds TTimeTemplate::GetNotifyLead() const {
    return (Get(E::Notify) ? std::max(0, Get(E::NotifyLead)) : 0) *
           LengthOf(TimeUnit(Get(E::NotifyLeadUnit)));
}

std::optional<std::chrono::seconds> TTimeTemplate::GetRepeatStep() const {
    if (!Get(E::Recurring)) return std::nullopt;
    const auto frequency = TimeUnit(Get(E::Frequency));
    // The comparison relies on the units being ordered by length. Below a day, the interval itself
    // is the step: 2 with hours gives 7200 seconds. From days up, only TimeRule::Repeat has a
    // fixed step, the one within the day.
    if (frequency < TimeUnit::Days) return Get(E::Interval) * LengthOf(frequency);
    if (Get(E::TimeRule) != TimeRule::Repeat) return std::nullopt;
    return Get(E::DailyStep) * LengthOf(TimeUnit(Get(E::DailyStepUnit)));
}

std::string TTimeTemplate::GetTitle() const {
    // The lines are views into this string, so it must outlive the loop.
    const std::string description = Get(E::Description);
    for (const std::string_view line : SplitLines(description))
        if (!Trim(line).empty()) return std::string(Trim(line));
    return {};
}

std::vector<StoredAction> TTimeTemplate::GetActions(ActionTime list) const {
    std::vector<StoredAction> actions;
    // The limit keeps a wrong count from reading into the other list, and a negative count gives
    // no actions. Empty entries are skipped, so the result can be shorter than the count.
    const std::int32_t count = std::min(GetInteger(CountId(list)), kMaxActions);
    for (std::int32_t i = 1; i <= count; ++i)
        if (const std::string line = GetText(CountId(list) + std::uint32_t(i)); !line.empty())
            actions.push_back(StoredAction::FromLine(line));
    return actions;
}

void TTimeTemplate::SetActions(ActionTime list, const std::vector<StoredAction>& actions) {
    std::uint32_t id = CountId(list);
    // The old entries go first, while the old count is still there to tell how many there are.
    // Going from three start actions to one removes 100,002 down to 100,000, then writes the count
    // at 99,999 and the action at 100,000.
    for (std::int32_t i = std::min(GetInteger(id), kMaxActions); i > 0; --i) Remove(id + std::uint32_t(i));
    SetValue(id, std::int32_t(actions.size()));
    for (const StoredAction& action : actions) SetValue(++id, action.ToLine());
}

void TTimeTemplate::AddAction(const TTimeAction& action, ActionTime list) {
    std::vector<StoredAction> actions = GetActions(list);
    actions.push_back(action.ToStored());
    SetActions(list, actions);
}

ActionList TTimeTemplate::GetActionsCopy(ActionTime list, const ActionClasses& classes) const {
    ActionList actions;
    for (const StoredAction& stored : GetActions(list)) {
        std::unique_ptr<TTimeAction> action = classes.Create(stored);
        // An action of an unknown kind is left out of this copy only; the event still stores it.
        if (!action) continue;
        // These are set after Create has applied the stored properties, so the values of the event
        // take precedence.
        action->Set(TTimeAction::kDescription, Get(E::Description));
        action->Set(TTimeAction::kLinkedDocuments, Get(E::Links));
        action->Set(TTimeAction::kLinkedPersons, Get(E::Persons));
        actions.push_back(std::move(action));
    }
    return actions;
}

std::vector<std::string> TTimeTemplate::GetCategoryHandles() const {
    const std::string text = Get(E::Categories);
    std::vector<std::string> handles;
    for (const std::string_view handle : Split(text, ','))
        if (!Trim(handle).empty()) handles.emplace_back(Trim(handle));
    return handles;
}

std::vector<AccessEntry> TTimeTemplate::GetAccessList() const {
    const std::string text = Get(E::AccessList);
    std::vector<AccessEntry> entries;
    for (const std::string_view entry : Split(text, kEntrySeparator)) {
        // An entry is a digit, a backslash if it is a group, and the name: 3\Sales is the group
        // Sales with both rights. SetAccessList puts a separator before each entry, so the first
        // piece is empty and is skipped here.
        if (entry.size() < 2) continue;
        const bool isGroup = entry[1] == '\\';
        entries.push_back({.name = std::string(entry.substr(1 + isGroup)),
                           .isGroup = isGroup,
                           .mayRun = (entry[0] & kMayRun) != 0,
                           .mayEdit = (entry[0] & kMayEdit) != 0});
    }
    return entries;
}

void TTimeTemplate::SetAccessList(const std::vector<AccessEntry>& entries) {
    std::string text;
    for (const AccessEntry& entry : entries)
        if (const int flags = entry.mayRun * kMayRun + entry.mayEdit * kMayEdit)
            text += kEntrySeparator + std::to_string(flags) + (entry.isGroup ? "\\" : "") + entry.name;
    Set(E::AccessList, text);
}

void CopyNotification(const TDataContainer& from, TDataContainer& to) {
    for (const PropertyInfo& property : E::kNotification) {
        // The old value is removed before the copy, so the two containers must be different
        // objects, or the source would be lost.
        to.Remove(property.number);
        to.CopyRangeFrom(from, property.number, property.number, 0);
    }
}

ActionList TakeWaitingActions(ActionList& actions) {
    const auto first = std::ranges::find_if(
        actions, [](const auto& action) { return action->Get(TTimeAction::kConfirmNotify); });
    // The actions must be moved out before the erase, which would otherwise destroy them. If none
    // asks for confirmation, both ranges are empty and the list stays whole.
    ActionList waiting(std::make_move_iterator(first), std::make_move_iterator(actions.end()));
    actions.erase(first, actions.end());
    return waiting;
}

}
