#pragma once

#include <functional>
#include <map>
#include <utility>

#include "core/base/Result.h"

namespace mailer {

// The files of stored objects that a call of SyncOnce has changed and that are yet to be synced.
class DelayedSyncs {
public:
    using Sync = std::function<Status()>;

    DelayedSyncs() { current_ = this; }
    ~DelayedSyncs() { current_ = nullptr; }
    DelayedSyncs(const DelayedSyncs&) = delete;

    // Returns null if this thread does not run SyncOnce. Then each change is synced at once.
    static DelayedSyncs* Current() { return current_; }
    // `owner` identifies the file, which is synced once.
    void Add(const void* owner, Sync sync) { syncs_.insert_or_assign(owner, std::move(sync)); }
    // Syncs the file of an owner that is about to be destroyed.
    Status Run(const void* owner) {
        const auto found = syncs_.extract(owner);
        return found ? found.mapped()() : Status();
    }
    Status Run() {
        Status result;
        for (const auto& [owner, sync] : std::exchange(syncs_, {}))
            if (const Status synced = sync(); result) result = synced;
        return result;
    }

private:
    static inline thread_local DelayedSyncs* current_ = nullptr;
    std::map<const void*, Sync> syncs_;
};

// Runs `change`, which makes many small changes of stored objects, and syncs them together at the end.
// Nothing of it counts as stored before this has returned success.
inline Status SyncOnce(const std::function<Status()>& change) {
    if (DelayedSyncs::Current()) return change(); // The outer call syncs.
    DelayedSyncs syncs;
    const Status changed = change();
    const Status synced = syncs.Run();
    return changed ? synced : changed;
}

}
