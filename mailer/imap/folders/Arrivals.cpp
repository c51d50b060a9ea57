#include "imap/folders/Arrivals.h"

namespace mailer::imap {

namespace {

// A message may appear in one folder later than in another.
constexpr std::chrono::minutes kDelay(1);

}

void Arrivals::AddUnfiltered(std::span<const Key> keys, Time listed) {
    const std::lock_guard lock(mutex_);
    for (const Key key : keys)
        if (auto& first = arrivals_[key].unfiltered; !first) first = listed;
}

void Arrivals::AddUnsettled(std::span<const Key> keys, Time listed) {
    AddUnfiltered(keys, listed);
    const std::lock_guard lock(mutex_);
    for (const Key key : keys) unsettled_.emplace(key, listed);
}

std::vector<Arrivals::Key> Arrivals::TakeSettled(Time inboxListed) {
    const std::lock_guard lock(mutex_);
    std::vector<Key> keys;
    std::erase_if(unsettled_, [&](const auto& entry) {
        const bool isSettled = entry.second + kDelay < inboxListed;
        if (isSettled) keys.push_back(entry.first);
        return isSettled;
    });
    return keys;
}

void Arrivals::OnListed(const FolderHandle& folder, Time begin) {
    const std::lock_guard lock(mutex_);
    Time& latest = listed_[folder.FolderNumber()];
    latest = std::max(latest, begin);
}

bool Arrivals::MayBeNewIn(const FolderHandle& folder, Key key) const {
    const std::lock_guard lock(mutex_);
    const auto arrival = arrivals_.find(key);
    if (arrival == arrivals_.end() || !arrival->second.unfiltered || arrival->second.filteredIn != 0)
        return false;
    const auto listed = listed_.find(folder.FolderNumber());
    return listed == listed_.end() || listed->second <= *arrival->second.unfiltered + kDelay;
}

void Arrivals::Settle(std::span<const Key> keys) {
    const std::lock_guard lock(mutex_);
    for (const Key key : keys)
        if (const auto found = arrivals_.find(key); found != arrivals_.end())
            found->second.unfiltered.reset();
}

void Arrivals::AwaitRules(const FolderHandle& folder, Uid uid, Key key) {
    const std::lock_guard lock(mutex_);
    unsettled_.erase(key);
    awaiting_[{folder.FolderNumber(), uid}] = key;
}

std::optional<Arrivals::Key> Arrivals::FindKey(const FolderHandle& folder, Uid uid) const {
    const std::lock_guard lock(mutex_);
    const auto found = awaiting_.find({folder.FolderNumber(), uid});
    return found == awaiting_.end() ? std::nullopt : std::optional(found->second);
}

bool Arrivals::MeetsRulesElsewhere(const FolderHandle& folder, Key key) const {
    const std::lock_guard lock(mutex_);
    const auto found = arrivals_.find(key);
    return found != arrivals_.end() && found->second.filteredIn != 0 &&
           found->second.filteredIn != folder.FolderNumber();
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
