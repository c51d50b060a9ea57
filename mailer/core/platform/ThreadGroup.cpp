#include "core/platform/ThreadGroup.h"

#include <utility>

namespace mailer::platform {

bool ThreadGroup::Start(std::string name, std::function<void(std::stop_token)> body) {
    std::list<Entry> ended; // declared first, so joined after the lock is gone
    const std::lock_guard lock(mutex_);
    if (stopped_) return false;
    for (auto entry = threads_.begin(); entry != threads_.end();) {
        const auto next = std::next(entry);
        if (entry->ended) ended.splice(ended.end(), threads_, entry);
        entry = next;
    }
    Entry& entry = threads_.emplace_back();
    entry.thread =
        Thread(std::move(name), [this, &entry, body = std::move(body)](std::stop_token stop) mutable {
            struct Mark {
                ThreadGroup& group;
                Entry& entry;
                ~Mark() {
                    const std::lock_guard guard(group.mutex_);
                    entry.ended = true;
                }
            } const mark{*this, entry};
            // What the body owns goes before the thread counts as ended.
            const std::function<void(std::stop_token)> own = std::exchange(body, nullptr);
            own(stop);
        });
    return true;
}

void ThreadGroup::Stop() {
    std::list<Entry> all;
    {
        const std::lock_guard lock(mutex_);
        stopped_ = true;
        all.swap(threads_);
    }
    for (Entry& entry : all) entry.thread.RequestStop();
}

}
