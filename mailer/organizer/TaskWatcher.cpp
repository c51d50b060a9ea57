#include "organizer/TaskWatcher.h"

#include <algorithm>
#include <condition_variable>

#include "core/LocalTime.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "organizer/AlarmTimer.h"
#include "organizer/Recurrence.h"
#include "organizer/TextNames.h"

namespace mailer::organizer {

using namespace std::chrono;
namespace E = EventProperty;

namespace {

// An event that is stored with the present time as its start still runs.
constexpr seconds kStoringDelay = 2s;

EventTime WithOffset(sys_seconds time, seconds offset) { return EventTime(time.time_since_epoch() + offset); }

// Returns the first instant after `from`, up to `to`, at which the clock is changed.
std::optional<sys_seconds> FindClockChange(sys_seconds from, sys_seconds to) {
    const minutes offset = ToLocal(from).offset;
    if (ToLocal(to).offset == offset) return std::nullopt;
    while (to - from > 1s) {
        const sys_seconds middle = from + (to - from) / 2;
        (ToLocal(middle).offset == offset ? from : to) = middle;
    }
    return to;
}

// Returns the next instant at which the clock shows an occurrence, so a repeated hour is used twice.
std::optional<std::pair<sys_seconds, EventTime>> FollowClock(const Recurrence& recurrence,
                                                             sys_seconds after) {
    for (minutes offset = ToLocal(after).offset;;) {
        const std::optional<EventTime> time = recurrence.NextOccurrence(WithOffset(after, offset));
        if (!time) return std::nullopt;
        const sys_seconds due(time->time_since_epoch() - offset);
        const std::optional<sys_seconds> change = FindClockChange(after + 1s, due);
        if (!change && ToLocal(due).offset == offset) return std::pair(due, *time);
        if (change) after = *change - 1s;
        offset = ToLocal(after + 1s).offset;
    }
}

}

// What other threads have asked for.
struct TTaskWatcher::Inbox {
    struct Requests {
        std::map<Id, sys_seconds> changed; // with the time of the first change
        std::optional<std::pair<WeekSettings, EventUser>> settings;
    };

    void Add(Id id, sys_seconds now) {
        const std::lock_guard lock(mutex);
        sys_seconds& since = requests.changed.emplace(id, now).first->second;
        since = std::min(since, now);
        timer.Wake();
    }

    // A frequent event must not repeat its complaint at every run. It does so once a day, and when it fails
    // again after a success. An empty text reports the success.
    void Report(const std::string& action, const std::string& text, sys_seconds now) {
        std::unique_lock lock(mutex);
        const auto last = told.find(action);
        if (text.empty()) {
            if (last != told.end()) told.erase(last);
            return;
        }
        if (last != told.end() && last->second.first == text && now - last->second.second < days(1)) return;
        told[action] = {text, now};
        lock.unlock();
        TellUser(text);
    }

    void CountRunning(int change) {
        const std::lock_guard lock(mutex);
        running += change;
        runningChanged.notify_all();
    }

    AlarmTimer timer;
    std::condition_variable runningChanged;
    std::mutex mutex; // Guards the next three.
    Requests requests;
    std::map<std::string, std::pair<std::string, sys_seconds>> told; // the last failure of each action
    int running = 0;                                                 // action lists
};

TTaskWatcher::TTaskWatcher(TEventList& events, const ActionClasses& classes, const platform::Clock& clock,
                           Callbacks callbacks)
    : events_(events),
      classes_(classes),
      clock_(clock),
      callbacks_(std::move(callbacks)),
      inbox_(std::make_shared<Inbox>()) {}

TTaskWatcher::~TTaskWatcher() { Stop(); }

void TTaskWatcher::Start() {
    thread_ = platform::Thread("scheduler", [this](std::stop_token stop) { Serve(stop); });
}

void TTaskWatcher::Stop(milliseconds limit) {
    thread_.RequestStop();
    thread_.Join();
    stopActions_.request_stop();
    std::unique_lock lock(inbox_->mutex);
    if (!inbox_->runningChanged.wait_for(lock, limit, [this] { return inbox_->running == 0; })) return;
    lock.unlock();
    executors_.Stop();
}

bool TTaskWatcher::HasRunningActions() const {
    const std::lock_guard lock(inbox_->mutex);
    return inbox_->running > 0;
}

void TTaskWatcher::Configure(const WeekSettings& week, const EventUser& user) {
    const std::lock_guard lock(inbox_->mutex);
    inbox_->requests.settings.emplace(week, user);
    inbox_->timer.Wake();
}

void TTaskWatcher::ScheduleEvent(Id id) { inbox_->Add(id, clock_.NowSeconds()); }

Status TTaskWatcher::AddReminder(Id id, EventTime occurrence, sys_seconds due) {
    const Result<EventPtr> changed = events_.ChangeEvent(id, [&](TTimeTemplate& event) {
        event.Set(E::PutOffUntil, due.time_since_epoch().count());
        event.SetTime(E::PutOffOccurrence, occurrence);
        event.SetUnanswered(occurrence, false);
    });
    return changed ? Status() : changed.error();
}

Status TTaskWatcher::EndReminder(Id id, EventTime occurrence) {
    const Result<EventPtr> changed = events_.ChangeEvent(
        id, [occurrence](TTimeTemplate& event) { event.SetUnanswered(occurrence, false); });
    return changed ? Status() : changed.error();
}

void TTaskWatcher::RunActions(ActionList actions, EventHold hold) {
    if (actions.empty()) return;
    const auto list = std::make_shared<ActionList>(std::move(actions));
    inbox_->CountRunning(1);
    std::shared_ptr<Inbox> inbox(inbox_.get(), [](Inbox* counter) { counter->CountRunning(-1); });
    executors_.Start("event actions", [list, hold, inbox = std::move(inbox), &clock = clock_,
                                       stop = stopActions_.get_token()](std::stop_token) mutable {
        const EventHold held = std::move(hold);
        ActionRun run{stop};
        for (const auto& action : std::exchange(*list, {})) {
            if (run.skipRest || stop.stop_requested()) break;
            const std::string description = action->Get(TTimeAction::kDescription),
                              identity = action->ToStored().ToLine() + "\n" + description;
            const Status done = action->Execute(run);
            if (!done && done.error().kind == ErrorKind::Cancelled) continue;
            inbox->Report(identity,
                          done ? std::string()
                               : FormatText(NamedText::SchActionFailed, GetLng(action->GetCaption()),
                                            description, done.error().text),
                          clock.NowSeconds());
        }
    });
}

void TTaskWatcher::Serve(std::stop_token stop) {
    while (!stop.stop_requested()) {
        std::optional<sys_seconds> next = clock_.NowSeconds() + 1min;
        try {
            next = RunDue(stop);
        } catch (const std::exception& exception) {
            LogError("TimeUtil", "TTaskWatcher.Execute", &exception);
        }
        // The timer follows the system's clock, which need not be ours.
        if (next) *next += ceil<seconds>(platform::SystemClock().Now() - clock_.Now() - 500ms);
        const AlarmTimer::Cause cause = inbox_->timer.Wait(next, stop);
        if (cause == AlarmTimer::Cause::ZoneChanged) {
            ReloadTimeZone();
            if (callbacks_.zoneChanged) callbacks_.zoneChanged();
        }
        if (cause != AlarmTimer::Cause::Other)
            for (const EventPtr& event : events_.Events()) ScheduleEvent(event->StorageId());
    }
}

std::optional<sys_seconds> TTaskWatcher::RunDue(std::stop_token stop) {
    std::unique_lock lock(inbox_->mutex);
    Inbox::Requests requests = std::exchange(inbox_->requests, {});
    lock.unlock();

    const sys_seconds now = clock_.NowSeconds();
    if (requests.settings) std::tie(week_, user_) = *requests.settings;
    if (!std::exchange(hasScanned_, true))
        Scan(now);
    else if (requests.settings)
        for (const EventPtr& event : events_.Events()) Schedule(event->StorageId(), now);
    for (const auto& [id, since] : requests.changed) {
        const EventPtr event = events_.FindEvent(id);
        Schedule(id, event && !event->Get(E::Recurring) ? std::min(since, now) - kStoringDelay : now);
    }
    while (!queue_.empty() && queue_.begin()->due <= now && !stop.stop_requested()) {
        const Record record = *queue_.begin();
        Put(record.id, record.kind, std::nullopt);
        Handle(record, now);
    }
    return queue_.empty() ? std::nullopt : std::optional(queue_.begin()->due);
}

bool TTaskWatcher::IsActive(const TTimeTemplate& event) const {
    return event.IsEnabled() && !event.Get(E::RelativeStart) && user_.MayRun(event) &&
           !(TEventList::IsResendEvent(event) && event.Get(E::Links).empty());
}

void TTaskWatcher::Scan(sys_seconds now) {
    if (const Status opened = events_.Open(); !opened)
        TellUser(FormatText(NamedText::SchEventsUnreadable, opened.error().text));
    for (const EventPtr& stored : events_.Events()) {
        const EventPtr event = FollowZone(stored);
        if (!IsActive(*event)) continue;
        const Id id = event->StorageId();
        if (event->Get(E::DeleteAfter) && event->Get(E::LastRun) != 0) {
            // The program ended before this event's actions did. Its mail must still go out.
            const bool sendsMail = std::ranges::count(event->GetActions(ActionTime::Start),
                                                      ActionKind::SendMsgs, &StoredAction::kind);
            const bool hasRun = FromFileTime(event->Get(E::LastRun)) >= event->GetStart();
            states_[id].isFinished = hasRun && (!sendsMail || events_.AddResendLinks(event->Get(E::Links)));
        }
        for (const EventTime occurrence : event->GetUnanswered()) Remind(event, occurrence);
        if (event->Get(E::ReportMissed)) ReportMissed(event, now);
        Schedule(id, now);
        RemindOfNext(event, now);
    }
}

// Other events keep their local time, but mail is postponed until an instant, wherever the computer is by
// then.
EventPtr TTaskWatcher::FollowZone(EventPtr event) {
    if (event->Get(E::DelayEvent) == 0 || event->Get(E::Recurring) || event->Get(E::LastRun) != 0)
        return event;
    const EventTime start = event->GetStart();
    const std::int64_t instant = event->Get(E::DelayInstant);
    const bool isNoted =
        instant != 0 && event->GetTime(E::DelayStart) == start; // Not changed by the user since.
    const EventTime present = isNoted ? ToEventTime(sys_seconds(seconds(instant))) : start;
    if (isNoted && present == start) return event;
    Change(event->StorageId(), [&](TTimeTemplate& stored) {
        if (stored.GetStart() != start) return;
        if (isNoted)
            stored.SetStart(present);
        else
            stored.Set(E::DelayInstant, ToUniversalTime(start).time_since_epoch().count());
        stored.SetTime(E::DelayStart, present);
    });
    const EventPtr changed = events_.FindEvent(event->StorageId());
    return changed ? changed : event;
}

// A reminder whose time passed while the program was not running is still of use before the event starts.
void TTaskWatcher::RemindOfNext(const EventPtr& event, sys_seconds now) {
    const auto& records = states_[event->StorageId()].records;
    const std::optional<Record>& start = records[Begin];
    if (start && !records[Reminder] && !records[PutOff] && event->GetNotifyLead() > 0s && start->due > now &&
        !WasReminded(*event, start->occurrence))
        Remind(event, start->occurrence);
}

void TTaskWatcher::ReportMissed(const EventPtr& event, sys_seconds now) {
    const std::vector<EventTime> missed =
        Recurrence(*event, week_)
            .LastOccurrences(FromFileTime(event->Get(E::LastRun)), ToEventTime(now) + 1s,
                             std::size_t(std::clamp(event->Get(E::MaxMissed), 1, kMaxMissed)));
    if (missed.empty()) return;
    NoteRun(event->StorageId(), missed.front());
    const std::vector<EventTime> shown = event->GetUnanswered();
    const bool runs = event->Get(E::RunMissed);
    const bool wasRestored = missed.front() <= FromFileTime(event->Get(E::RestoredAt));
    // The old computer may have failed before it ran an event that does not repeat, so the user decides.
    const bool reminds = event->Get(E::Notify) || (runs && wasRestored && !event->Get(E::Recurring));
    for (const EventTime occurrence : missed)
        if (reminds && event->GetTime(E::PutOffOccurrence) != occurrence &&
            std::ranges::find(shown, occurrence) == shown.end())
            Remind(event, occurrence);
    if (!runs || wasRestored) return;
    RunList(*event, ActionTime::Start);
    RunList(*event, ActionTime::End);
}

void TTaskWatcher::Put(Id id, Kind kind, std::optional<Record> record) {
    std::optional<Record>& present = states_[id].records[kind];
    if (present) queue_.erase(*present);
    present = record;
    if (present) queue_.insert(*present);
}

EventTime TTaskWatcher::LastRunOf(const TTimeTemplate& event) {
    return states_[event.StorageId()].lastRun.value_or(FromFileTime(event.Get(E::LastRun)));
}

// If the clock was in the past when the program started, occurrences that have long run seemed to be still to
// come. Once it is right, what was missed is reported as at any other start.
void TTaskWatcher::DropRepeatedStart(const EventPtr& event, sys_seconds now) {
    const std::optional<Record>& pending = states_[event->StorageId()].records[Begin];
    const EventTime lastRun = LastRunOf(*event);
    if (!pending || lastRun < pending->occurrence || lastRun > ToEventTime(now)) return;
    Put(event->StorageId(), Begin, std::nullopt);
    if (event->Get(E::ReportMissed)) ReportMissed(event, now);
}

std::optional<TTaskWatcher::Record> TTaskWatcher::FindStart(const TTimeTemplate& event, sys_seconds after) {
    const Id id = event.StorageId();
    const EventState& state = states_[id];
    const Recurrence recurrence(event, week_);
    // A start that is due already is not lost by a change of the event, the clock or the zone.
    if (const std::optional<Record>& pending = state.records[Begin])
        after = std::min(
            after, (recurrence.IsFrequent() ? pending->due : ToUniversalTime(pending->occurrence)) - 1s);

    if (recurrence.IsFrequent()) {
        const auto next = FollowClock(recurrence, after);
        return next ? std::optional(Record{next->first, Begin, id, next->second}) : std::nullopt;
    }
    // An occurrence in the hour that the clock has just skipped is still to come.
    EventTime time = WithOffset(after, std::min(ToLocal(after).offset, ToLocal(after - 2h).offset));
    // Putting the clock back a little does not repeat what has run.
    const EventTime lastRun = LastRunOf(event);
    if (lastRun > time && lastRun - time < days(1)) time = lastRun;
    while (const std::optional<EventTime> next = recurrence.NextOccurrence(time)) {
        time = *next;
        if (const sys_seconds due = ToUniversalTime(time); due > after) return Record{due, Begin, id, time};
    }
    return std::nullopt;
}

void TTaskWatcher::Schedule(Id id, sys_seconds after) {
    EventPtr event = events_.FindEvent(id);
    if (event) event = FollowZone(std::move(event));
    if (!event || !IsActive(*event)) {
        for (const Kind kind : {PutOff, Reminder, Begin}) Put(id, kind, std::nullopt);
        if (event) return;
        Put(id, End, std::nullopt);
        states_.erase(id);
        return;
    }
    DropRepeatedStart(event, clock_.NowSeconds());
    EventState& state = states_[id];
    // A postponed message is sent even if its time passed while the event was being stored.
    if (event->Get(E::DelayEvent) != 0 && !event->Get(E::Recurring) && !state.lastRun &&
        event->Get(E::LastRun) == 0)
        after -= 1min;
    const std::optional<Record> start = FindStart(*event, after);
    Put(id, Begin, start);

    std::optional<Record> reminder, putOff;
    if (const seconds lead = event->GetNotifyLead(); start && lead > 0s) {
        const Record record{start->due - lead, Reminder, id, start->occurrence};
        const sys_seconds now = clock_.NowSeconds();
        if (record.due > now || state.records[Reminder] == record ||
            (record.due >= now - kStoringDelay && !WasReminded(*event, start->occurrence)))
            reminder = record;
    }
    Put(id, Reminder, reminder);
    if (const std::int64_t until = event->Get(E::PutOffUntil); until && until != state.putOffShown)
        putOff = {sys_seconds(seconds(until)), PutOff, id,
                  event->GetTime(E::PutOffOccurrence).value_or(kNever)};
    Put(id, PutOff, putOff);

    if (start && !event->Get(E::Recurring)) state.isFinished = false; // The user has given it a new time.
    if (state.isFinished && state.hold.expired() && !putOff && !events_.DeleteEvent(id))
        state.isFinished = false;
}

void TTaskWatcher::Handle(const Record& record, sys_seconds now) {
    const EventPtr event = events_.FindEvent(record.id);
    if (!event) return;
    if (record.kind == Begin) return BeginOccurrence(event, record, now);
    if (record.kind == End) {
        RunList(*event, ActionTime::End);
        if (callbacks_.ended) callbacks_.ended();
        return;
    }
    if (record.kind == PutOff) {
        states_[record.id].putOffShown = event->Get(E::PutOffUntil);
        Change(record.id, [](TTimeTemplate& stored) {
            stored.Remove(E::PutOffUntil.number);
            stored.Remove(E::PutOffOccurrence.number);
        });
    }
    Remind(event, record.occurrence);
}

void TTaskWatcher::BeginOccurrence(const EventPtr& event, const Record& record, sys_seconds now) {
    const Id id = record.id;
    const EventTime localNow = ToEventTime(now);
    NoteRun(id, localNow);
    // Without a reminder, the actions that wait for its confirmation would never run.
    if (event->Get(E::Notify) && !WasReminded(*event, record.occurrence)) {
        ActionList actions = event->GetActionsCopy(ActionTime::Start, classes_);
        if (event->GetNotifyLead() == 0s || !TakeWaitingActions(actions).empty())
            Remind(event, record.occurrence);
    }
    RunList(*event, ActionTime::Start);

    Schedule(id, now);
    sys_seconds end = now + (event->GetEndOf(localNow) - localNow);
    if (const std::optional<Record>& next = states_[id].records[Begin]) end = std::min(end, next->due);
    Put(id, End, Record{end, End, id, record.occurrence});
}

void TTaskWatcher::RunList(const TTimeTemplate& event, ActionTime list) {
    ActionList actions = event.GetActionsCopy(list, classes_);
    if (list == ActionTime::Start && event.Get(E::Notify)) TakeWaitingActions(actions);
    if (list == ActionTime::End) states_[event.StorageId()].isFinished = event.Get(E::DeleteAfter);
    RunActions(std::move(actions), Hold(event.StorageId()));
}

bool TTaskWatcher::WasReminded(const TTimeTemplate& event, EventTime occurrence) {
    return states_[event.StorageId()].remindedOf == occurrence || event.GetTime(E::RemindedOf) == occurrence;
}

void TTaskWatcher::Remind(const EventPtr& event, EventTime occurrence) {
    states_[event->StorageId()].remindedOf = occurrence;
    Change(event->StorageId(), [occurrence](TTimeTemplate& stored) {
        stored.SetTime(E::RemindedOf,
                       std::max(occurrence, stored.GetTime(E::RemindedOf).value_or(occurrence)));
        stored.SetUnanswered(occurrence, true);
    });
    if (callbacks_.remind) callbacks_.remind({event, occurrence, Hold(event->StorageId())});
}

void TTaskWatcher::NoteRun(Id id, EventTime time) {
    states_[id].lastRun = time;
    Change(id, [time](TTimeTemplate& stored) { stored.Set(E::LastRun, ToFileTime(time)); });
}

void TTaskWatcher::Change(Id id, const std::function<void(TTimeTemplate&)>& change) {
    const Result<EventPtr> changed = events_.ChangeEvent(id, change);
    if (!std::exchange(hasReportedFailure_, !changed) && !changed)
        TellUser(FormatText(NamedText::SchEventsUnwritable, changed.error().text));
}

EventHold TTaskWatcher::Hold(Id id) {
    EventHold hold = states_[id].hold.lock();
    if (!hold) {
        hold = EventHold(this, [inbox = inbox_, id](void*) { inbox->Add(id, sys_seconds::max()); });
        states_[id].hold = hold;
    }
    return hold;
}

}
