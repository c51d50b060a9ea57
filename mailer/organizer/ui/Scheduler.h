#pragma once

#include <functional>

#include "organizer/EventList.h"
#include "organizer/TimeAction.h"
#include "ui/shell/Notifier.h"

class QWidget;

namespace mailer::organizer {

// The scheduler as other features see it. Get it from Services::interfaces. Main thread only.
//
//     TTimeTemplate event;                       // or a copy of *Events().FindEvent(id)
//     event.Set(EventProperty::Description, text);
//     event.SetStart(time);
//     event.AddAction(action);
//     scheduler->Events().StoreEvent(event);     // event.StorageId() is then its id
class Scheduler {
public:
    // The list itself is safe from any thread. Whatever is stored in it is scheduled.
    virtual TEventList& Events() = 0;

    // Shows the settings of an action and returns true if the user confirmed them.
    using ActionSetup = std::function<bool(TTimeAction& action, QWidget* owner)>;
    // Adds a kind of action. Call it from the feature's constructor. What the actions use must exist until
    // Feature::StopThreads has been called for all features.
    virtual void RegisterActionClass(ActionClasses::Factory factory, ActionSetup setup) = 0;

    // If this is still true after Feature::StopThreads, an action is blocked and nothing may be freed.
    virtual bool HasRunningActions() const = 0;

    // The user has deleted this event in the task list.
    Notifier<EventPtr> eventDeleted;

protected:
    ~Scheduler() = default;
};

}
