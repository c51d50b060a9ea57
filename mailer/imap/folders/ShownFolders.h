#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <utility>

namespace mailer::imap {

// The server folders whose messages the user can see. Safe from any thread.
class ShownFolders {
public:
    // One call of Remove takes back one of Add.
    void Add(std::uint32_t folder) {
        const std::lock_guard lock(mutex_);
        ++folders_[folder];
    }
    void Remove(std::uint32_t folder) {
        const std::lock_guard lock(mutex_);
        if (const auto found = folders_.find(folder); found != folders_.end() && --found->second == 0)
            folders_.erase(found);
    }
    // Nothing is shown while all windows are hidden or minimised. Returns whether that has changed.
    bool SetVisible(bool isVisible) {
        const std::lock_guard lock(mutex_);
        return std::exchange(isVisible_, isVisible) != isVisible;
    }
    bool Contains(std::uint32_t folder) const {
        const std::lock_guard lock(mutex_);
        return isVisible_ && folders_.contains(folder);
    }

private:
    mutable std::mutex mutex_;             // Guards the next two.
    std::map<std::uint32_t, int> folders_; // By number, with how many lists show each.
    bool isVisible_ = true;
};

}
