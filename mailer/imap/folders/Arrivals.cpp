#include "imap/folders/Arrivals.h"

namespace mailer::imap {

void Arrivals::AddUnfiltered(std::span<const Key> keys, Moment listed) {
    const std::lock_guard lock(mutex_);
    for (const Key key : keys)
        if (Moment& first = arrivals_[key].unfiltered; first == 0) first = listed;
}

void Arrivals::Settle(std::span<const Key> keys) {
    const std::lock_guard lock(mutex_);
    for (const Key key : keys)
        if (const auto found = arrivals_.find(key); found != arrivals_.end()) found->second.unfiltered = 0;
}

void Arrivals::OnComplete(const FolderHandle& folder, Moment asked) {
    const std::lock_guard lock(mutex_);
    Moment& known = complete_[folder.FolderNumber()];
    known = std::max(known, asked);
}

bool Arrivals::MayBeNewIn(const FolderHandle& folder, Key key) const {
    const std::lock_guard lock(mutex_);
    const auto arrival = arrivals_.find(key);
    if (arrival == arrivals_.end() || arrival->second.filteredIn != 0) return false;
    const auto complete = complete_.find(folder.FolderNumber());
    return arrival->second.unfiltered > (complete == complete_.end() ? 0 : complete->second);
}

bool Arrivals::BeginRules(const FolderHandle& folder, Key key) {
    const std::lock_guard lock(mutex_);
    std::uint32_t& filteredIn = arrivals_[key].filteredIn;
    if (filteredIn == 0) filteredIn = folder.FolderNumber();
    return filteredIn == folder.FolderNumber();
}

void Arrivals::PostponeRules(Key key) {
    const std::lock_guard lock(mutex_);
    arrivals_[key].filteredIn = 0;
}

int Arrivals::Announce(std::span<const Key> keys) {
    const std::lock_guard lock(mutex_);
    int count = 0;
    for (const Key key : keys) count += !std::exchange(arrivals_[key].isAnnounced, true);
    return count;
}

}
