#pragma once

#include <map>
#include <mutex>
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
            if (!fetching_.try_emplace({folder, number}).second) return;
        }
        Notify(folder, number);
    }
    void UnregisterFetchingMessage(std::uint32_t folder, MessageNumber number) {
        {
            const std::lock_guard lock(mutex_);
            if (fetching_.erase({folder, number}) == 0) return;
        }
        Notify(folder, number);
    }
    bool IsMessageFetching(std::uint32_t folder, MessageNumber number) const {
        const std::lock_guard lock(mutex_);
        return fetching_.contains({folder, number});
    }

    // How many bytes of a large text have arrived. There is no notice of it: the window that shows it asks.
    struct Progress {
        std::uint64_t done = 0, total = 0; // Both are 0 while that is unknown.
    };
    void SetProgress(std::uint32_t folder, MessageNumber number, Progress progress) {
        const std::lock_guard lock(mutex_);
        if (const auto found = fetching_.find({folder, number}); found != fetching_.end())
            found->second = progress;
    }
    Progress GetProgress(std::uint32_t folder, MessageNumber number) const {
        const std::lock_guard lock(mutex_);
        const auto found = fetching_.find({folder, number});
        return found == fetching_.end() ? Progress() : found->second;
    }

private:
    void Notify(std::uint32_t folder, MessageNumber number) {
        changes_.Notify({.folder = folder, .messages = {.changed = {number}}});
    }

    FolderChanges& changes_;
    mutable std::mutex mutex_; // guards the map
    std::map<std::pair<std::uint32_t, MessageNumber>, Progress> fetching_;
};

}
