#pragma once

#include <condition_variable>
#include <list>
#include <memory>
#include <mutex>
#include <stop_token>
#include <vector>

#include "core/DataContainer.h"

namespace mailer::organizer {

// Makes the actions of one kind run one at a time, in the order in which they asked. Safe from any thread.
class ActionTurns {
public:
    // Waits for the turn of an action with these settings, and returns an object that ends it when destroyed.
    // Returns null if `stop` is requested first, or if an action with the same settings is waiting already:
    // its run will do the work of both.
    std::shared_ptr<void> Wait(const TDataContainer& settings, std::stop_token stop);

private:
    using Settings = std::vector<TDataContainer::Entry>;

    std::mutex mutex_; // Guards queue_.
    std::condition_variable_any changed_;
    std::list<Settings> queue_; // The first one is running.
};

}
