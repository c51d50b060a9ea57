#pragma once

#include "organizer/EventList.h"
#include "store/folders/MailStore.h"

namespace mailer::organizer {

// Keeps the links and actions of all events up to date when folders and accounts are renamed or moved. Main
// thread.
class EventPaths {
public:
    // All arguments must outlive this object.
    EventPaths(TEventList& events, const ActionClasses& classes, MailStore& store);

    // Brings one event up to date. Returns whether it has changed.
    bool FollowIn(TTimeTemplate& event, std::string_view oldPath, std::string_view newPath) const;

private:
    void FollowPath(std::string_view oldPath, std::string_view newPath);
    // Return whether they changed something.
    static bool FollowLinks(TTimeTemplate& event, std::string_view oldPath, std::string_view newPath);
    bool FollowActions(TTimeTemplate& event, std::string_view oldPath, std::string_view newPath) const;

    TEventList& events_;
    const ActionClasses& classes_;
    EventWatcher watcher_;
};

}
