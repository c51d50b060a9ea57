#include "store/actions/ArrivalHook.h"

#include <algorithm>

namespace mailer {

// The flag is private to the local base, so no action is involved, whatever the folder's kind.
Status MarkRulesApplied(FolderHandle& folder, std::span<const MessageNumber> numbers) {
    const auto changed = folder.OpenBase()->Change(numbers, {.clearFlags = MessageFlag::AwaitsRules});
    return changed ? Status() : changed.error();
}

void ArrivalHooks::Register(ArrivalStage stage, Factory factory) {
    const std::lock_guard lock(mutex_);
    const auto place =
        std::ranges::find_if(factories_, [&](const auto& entry) { return entry.first > stage; });
    factories_.emplace(place, stage, std::move(factory));
}

std::vector<std::unique_ptr<ArrivalHook>> ArrivalHooks::CreateHooks(TUser& account,
                                                                    std::stop_token stop) const {
    std::unique_lock lock(mutex_);
    const auto factories = factories_;
    lock.unlock();
    std::vector<std::unique_ptr<ArrivalHook>> hooks;
    for (const auto& [stage, factory] : factories)
        if (auto hook = factory(account, stop)) hooks.push_back(std::move(hook));
    return hooks;
}

}
