#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "core/AccountEvents.h"

namespace mailer {

// A list of callbacks for one kind of event. Main thread only. A callback may add and remove subscriptions.
template <class... Arguments>
class Notifier {
public:
    using Callback = std::function<void(Arguments...)>;

    // The subscription lasts as long as the returned object.
    [[nodiscard]] EventWatcher Watch(Callback callback) {
        std::erase_if(callbacks_, [](const auto& each) { return each.expired(); });
        auto entry = std::make_shared<Callback>(std::move(callback));
        callbacks_.push_back(entry);
        return EventWatcher(std::move(entry));
    }

    void Notify(Arguments... arguments) const {
        for (const auto& each : std::vector(callbacks_))
            if (const auto callback = each.lock()) (*callback)(arguments...);
    }

private:
    std::vector<std::weak_ptr<Callback>> callbacks_;
};

}
