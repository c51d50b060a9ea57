#pragma once

#include <QPointer>
#include <QWidget>
#include <map>
#include <string>

#include "organizer/TaskWatcher.h"
#include "organizer/ui/Scheduler.h"
#include "ui/shell/Services.h"

namespace mailer::organizer {

// What the scheduler's windows work with. It outlives them. Main thread only.
struct OrganizerContext {
    Services& services;
    TEventList& events;
    TTaskWatcher& watcher;
    const ActionClasses& classes;
    Notifier<EventPtr>& eventDeleted; // by the user

    WeekSettings week = {};
    EventUser user = {};
    // The accounts and groups that the access page lists. Administrators have `mayEdit` set.
    std::function<std::vector<AccessEntry>()> listUsers = {};
    std::map<ActionKind, Scheduler::ActionSetup> setups = {};
    // Events were added, changed or deleted, or one has started or ended.
    Notifier<> eventsChanged = {};
    Notifier<> categoriesChanged = {};
    std::vector<QPointer<QWidget>> windows = {};

    // Has a window deleted when the program ends, if it has not deleted itself by then.
    void Adopt(QWidget* window) {
        std::erase(windows, nullptr);
        windows.emplace_back(window);
    }
    EventTime Now() const { return ToEventTime(services.clock.NowSeconds()); }
    // Shows the action's settings, if it has any. Returns false if the user cancels.
    bool Setup(TTimeAction& action, QWidget* owner) const {
        const auto found = setups.find(action.GetKind());
        return found == setups.end() || found->second(action, owner);
    }
};

}
