#include "organizer/ActionTurns.h"

#include <algorithm>

namespace mailer::organizer {

std::shared_ptr<void> ActionTurns::Wait(const TDataContainer& settings, std::stop_token stop) {
    std::unique_lock lock(mutex_);
    if (!queue_.empty() &&
        std::find(std::next(queue_.begin()), queue_.end(), settings.Entries()) != queue_.end())
        return nullptr;
    const auto place = queue_.insert(queue_.end(), settings.Entries());
    std::shared_ptr<void> turn(this, [this, place](void*) {
        const std::lock_guard guard(mutex_);
        queue_.erase(place);
        changed_.notify_all();
    });
    if (changed_.wait(lock, std::move(stop), [&] { return queue_.begin() == place; })) return turn;
    lock.unlock();
    return nullptr;
}

}
