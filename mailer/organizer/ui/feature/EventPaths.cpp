#include "organizer/ui/feature/EventPaths.h"

#include "core/Ascii.h"
#include "core/Log.h"
#include "filters/rules/MessageFilter.h"
#include "message/text/Url.h"

namespace mailer::organizer {

namespace E = EventProperty;

EventPaths::EventPaths(TEventList& events, const ActionClasses& classes, MailStore& store)
    : events_(events),
      classes_(classes),
      watcher_(store.WatchPaths(std::bind_front(&EventPaths::FollowPath, this))) {}

// Messages in a deleted account no longer wait to be sent.
bool EventPaths::FollowLinks(TTimeTemplate& event, std::string_view oldPath, std::string_view newPath) {
    const std::string text = event.Get(E::Links);
    const bool sendsMail = event.Get(E::DelayEvent) || TEventList::IsResendEvent(event);
    std::vector<std::string> lines;
    bool isChanged = false;
    for (const std::string_view line : SplitLines(text)) {
        const auto url = ParseURL(line);
        auto* link = dynamic_cast<TURLMsgID*>(url.get());
        const auto moved = link ? filters::ReplaceFolderPath(link->folder, oldPath, newPath) : std::nullopt;
        if (!moved || (newPath.empty() && !sendsMail)) {
            lines.emplace_back(line);
            continue;
        }
        isChanged = true;
        link->folder = *moved;
        if (!newPath.empty()) lines.push_back(link->GetURL());
    }
    if (isChanged) event.Set(E::Links, Join(lines, "\r\n"));
    return isChanged;
}

bool EventPaths::FollowActions(TTimeTemplate& event, std::string_view oldPath,
                               std::string_view newPath) const {
    bool isChanged = false;
    for (const ActionTime time : {ActionTime::Start, ActionTime::End}) {
        std::vector<StoredAction> actions = event.GetActions(time);
        bool isListChanged = false;
        for (StoredAction& stored : actions) {
            const std::unique_ptr<TTimeAction> action = classes_.Create(stored);
            if (!action || !action->FollowPath(oldPath, newPath)) continue;
            stored = action->ToStored();
            isListChanged = true;
        }
        if (isListChanged) event.SetActions(time, actions);
        isChanged |= isListChanged;
    }
    return isChanged;
}

bool EventPaths::FollowIn(TTimeTemplate& event, std::string_view oldPath, std::string_view newPath) const {
    const bool hasLinks = FollowLinks(event, oldPath, newPath);
    return FollowActions(event, oldPath, newPath) || hasLinks;
}

void EventPaths::FollowPath(std::string_view oldPath, std::string_view newPath) {
    const auto follow = [&](TTimeTemplate& event) { return FollowIn(event, oldPath, newPath); };
    for (const EventPtr& event : events_.Events()) {
        TTimeTemplate copy = *event;
        if (!follow(copy)) continue;
        const auto changed = events_.ChangeEvent(event->StorageId(), follow);
        if (!changed) TellUser(changed.error().text);
    }
}

}
