#pragma once

#include <mutex>
#include <set>
#include <utility>

#include "store/folders/FolderChanges.h"

namespace mailer {

// The messages whose text is on its way from a server, so that lists can mark them. Safe from any thread.
class FetchRegistry {
public:
    explicit FetchRegistry(FolderChanges& changes) : changes_(changes) {}

    void RegisterFetchingMessage(std::uint32_t folder, MessageNumber number) {
        {
            const std::lock_guard lock(mutex_);
            if (!fetching_.emplace(folder, number).second) return;
        }
        Tell(folder, number);
    }
    void UnregisterFetchingMessage(std::uint32_t folder, MessageNumber number) {
        {
            const std::lock_guard lock(mutex_);
            if (fetching_.erase({folder, number}) == 0) return;
        }
        Tell(folder, number);
    }
    bool IsMessageFetching(std::uint32_t folder, MessageNumber number) const {
        const std::lock_guard lock(mutex_);
        return fetching_.contains({folder, number});
    }

private:
    void Tell(std::uint32_t folder, MessageNumber number) {
        changes_.Tell({.folder = folder, .messages = {.changed = {number}}});
    }

    FolderChanges& changes_;
    mutable std::mutex mutex_; // guards the set
    std::set<std::pair<std::uint32_t, MessageNumber>> fetching_;
};

}
