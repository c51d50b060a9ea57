#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>

#include "core/platform/ThreadGroup.h"
#include "organizer/EventList.h"

namespace mailer::organizer {

// While a copy of this exists, an event that deletes itself after it ran is kept.
using EventHold = std::shared_ptr<void>;

struct DueReminder {
    EventPtr event;
    EventTime occurrence;
    EventHold hold;
};

// Starts and ends events and raises their reminders. It keeps the next occurrence of every event in one queue
// that only its own thread touches. The public functions are safe from any thread, unless noted.
class TTaskWatcher {
public:
    using Id = TEventList::Id;
    // No more missed occurrences of one event are reported, whatever it asks for.
    static constexpr std::int32_t kMaxMissed = 20;
    static constexpr std::chrono::seconds kStopLimit{10};

    // These are called on the watcher's thread, with no lock held.
    struct Callbacks {
        std::function<void(DueReminder)> remind = {};
        std::function<void()> ended = {};       // An occurrence is over.
        std::function<void()> zoneChanged = {}; // Local times are different now.
    };

    // The owner must pass every change of `events` on to ScheduleEvent.
    TTaskWatcher(TEventList& events, const ActionClasses& classes, const platform::Clock& clock,
                 Callbacks callbacks);
    ~TTaskWatcher();

    void Start();
    // Ends the thread, asks the running actions to stop, and waits for them at most for `limit`. The
    // destructor waits without a limit.
    void Stop(std::chrono::milliseconds limit = kStopLimit);
    // While this is true, nothing that actions use may be freed.
    bool HasRunningActions() const;
    // One cycle of the thread, for callers that have not started it. The first cycle reports what was missed.
    // Returns when the next one is due.
    std::optional<std::chrono::sys_seconds> RunDue(std::stop_token stop = {});

    void Configure(const WeekSettings& week, const EventUser& user);
    // Takes note that the event was added, changed or deleted.
    void ScheduleEvent(Id id);
    // Shows the reminder of an occurrence again at `due`, also after a restart.
    Status AddReminder(Id id, EventTime occurrence, std::chrono::sys_seconds due);
    // The user has answered the reminder. Until then, every start shows it again.
    Status EndReminder(Id id, EventTime occurrence);
    // Runs the actions in order on a thread of their own, which keeps `hold` until it ends.
    void RunActions(ActionList actions, EventHold hold = {});

private:
    // At equal times, records are handled in this order.
    enum Kind { End, PutOff, Reminder, Begin, kKinds };
    struct Record {
        std::chrono::sys_seconds due;
        Kind kind;
        Id id;
        EventTime occurrence;
        auto operator<=>(const Record&) const = default;
    };
    struct EventState {
        std::optional<Record> records[kKinds];
        // These repeat what is stored in the event, so that nothing runs twice while it cannot be written.
        std::optional<EventTime> lastRun, remindedOf;
        std::int64_t putOffShown = 0;
        std::weak_ptr<void> hold;
        bool isFinished = false; // It is deleted once nothing holds it.
    };
    struct Inbox;

    void Serve(std::stop_token stop);
    void Scan(std::chrono::sys_seconds now);
    // Moves the event of a postponed message if the time zone has changed, and returns the event as it is
    // now.
    EventPtr FollowZone(EventPtr event);
    void ReportMissed(const EventPtr& event, std::chrono::sys_seconds now);
    void RemindOfNext(const EventPtr& event, std::chrono::sys_seconds now);
    bool IsActive(const TTimeTemplate& event) const;
    void Schedule(Id id, std::chrono::sys_seconds after);
    EventTime LastRunOf(const TTimeTemplate& event);
    void DropRepeatedStart(const EventPtr& event, std::chrono::sys_seconds now);
    std::optional<Record> FindStart(const TTimeTemplate& event, std::chrono::sys_seconds after);
    void Put(Id id, Kind kind, std::optional<Record> record);
    void Handle(const Record& record, std::chrono::sys_seconds now);
    void BeginOccurrence(const EventPtr& event, const Record& record, std::chrono::sys_seconds now);
    void RunList(const TTimeTemplate& event, ActionTime list);
    bool WasReminded(const TTimeTemplate& event, EventTime occurrence);
    void Remind(const EventPtr& event, EventTime occurrence);
    void NoteRun(Id id, EventTime time);
    void Change(Id id, const std::function<void(TTimeTemplate&)>& change);
    EventHold Hold(Id id);

    TEventList& events_;
    const ActionClasses& classes_;
    const platform::Clock& clock_;
    const Callbacks callbacks_;
    const std::shared_ptr<Inbox> inbox_; // Holds may outlive the watcher.

    WeekSettings week_;
    EventUser user_;
    bool hasScanned_ = false, hasReportedFailure_ = false;
    std::set<Record> queue_;
    std::map<Id, EventState> states_;

    std::stop_source stopActions_;
    platform::ThreadGroup executors_;
    platform::Thread thread_;
};

}
