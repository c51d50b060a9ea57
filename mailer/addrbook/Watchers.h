#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>

namespace mailer::addrbook {

// A list of callbacks that any thread may change or call. A watcher runs on the notifying thread, with no
// lock held. It should only post a task, and may still be called while Unwatch runs on another thread.
template <class... Arguments>
class Watchers {
public:
    using Id = std::uint64_t;

    Id Watch(std::function<void(Arguments...)> watcher) {
        const std::lock_guard lock(mutex_);
        watchers_[++lastId_] = std::move(watcher);
        return lastId_;
    }
    void Unwatch(Id id) {
        const std::lock_guard lock(mutex_);
        watchers_.erase(id);
    }
    // Returns false if there is no watcher.
    bool Notify(Arguments... arguments) {
        std::unique_lock lock(mutex_);
        const auto called = watchers_;
        lock.unlock();
        for (const auto& [id, watcher] : called) watcher(arguments...);
        return !called.empty();
    }

private:
    std::mutex mutex_; // guards both members
    std::map<Id, std::function<void(Arguments...)>> watchers_;
    Id lastId_ = 0;
};

}
