#include "core/AccountEvents.h"

#include <algorithm>
#include <mutex>

namespace mailer {

namespace {

struct Watcher {
    EventFilter filter;
    std::function<void(const TLogEvent&)> callback;
};

struct Watchers {
    std::mutex mutex; // guards the list
    std::vector<std::shared_ptr<const Watcher>> list;
};

Watchers& TheWatchers() {
    static Watchers* watchers = new Watchers; // the last thread may still post
    return *watchers;
}

bool Matches(const EventFilter& filter, const TLogEvent& event) {
    return (filter.account == 0 || filter.account == event.account) &&
           (filter.task == 0 || filter.task == event.task) &&
           (filter.category == LogCategory::Any || filter.category == event.category);
}

}

std::string_view CategoryPrefix(LogCategory category) {
    switch (category) {
        case LogCategory::User:
            return "USER  - ";
        case LogCategory::Send:
            return "SEND  - ";
        case LogCategory::Fetch:
            return "FETCH - ";
        case LogCategory::Filter:
            return "FILTR - ";
        case LogCategory::AntiVirus:
            return "ANTIV - ";
        case LogCategory::Imap:
            return "IMAP  - ";
        case LogCategory::Http:
            return "HTTP  - ";
        default:
            return "";
    }
}

EventWatcher WatchEvents(EventFilter filter, std::function<void(const TLogEvent&)> callback) {
    const auto watcher = std::make_shared<const Watcher>(Watcher{filter, std::move(callback)});
    Watchers& watchers = TheWatchers();
    const std::lock_guard lock(watchers.mutex);
    watchers.list.push_back(watcher);
    return EventWatcher(std::shared_ptr<void>(nullptr, [watcher](void*) {
        Watchers& all = TheWatchers();
        const std::lock_guard guard(all.mutex);
        std::erase(all.list, watcher);
    }));
}

void PostLogEvent(const TLogEvent& event) {
    std::vector<std::shared_ptr<const Watcher>> watchers;
    {
        const std::lock_guard lock(TheWatchers().mutex);
        watchers = TheWatchers().list;
    }
    for (const auto& watcher : watchers)
        if (Matches(watcher->filter, event)) watcher->callback(event);
}

}
