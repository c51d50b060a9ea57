#include "store/folders/FolderLinks.h"

namespace mailer {

FolderLinks::FolderLinks(MailStore& store)
    : store_(store),
      watcher_(store.Changes().Watch([this](const FolderChange& change) { SourceChanged(change); })) {}

void FolderLinks::Link(std::uint32_t source, std::uint32_t dependent) {
    const std::lock_guard lock(mutex_);
    dependents_[source].insert(dependent);
}

void FolderLinks::Unlink(std::uint32_t source, std::uint32_t dependent) {
    const std::lock_guard lock(mutex_);
    if (const auto found = dependents_.find(source); found != dependents_.end())
        found->second.erase(dependent);
}

void FolderLinks::CopyLinks(std::uint32_t folder, std::uint32_t model) {
    const std::lock_guard lock(mutex_);
    for (auto& [source, dependents] : dependents_)
        if (dependents.contains(model)) dependents.insert(folder);
    if (const auto found = dependents_.find(model); found != dependents_.end()) {
        const std::set<std::uint32_t> copied = found->second;
        dependents_[folder].insert(copied.begin(), copied.end());
    }
}

void FolderLinks::RemoveFolder(std::uint32_t folder) {
    const std::lock_guard lock(mutex_);
    dependents_.erase(folder);
    for (auto& [source, dependents] : dependents_) dependents.erase(folder);
}

std::vector<std::uint32_t> FolderLinks::GetDependents(std::uint32_t source) const {
    std::vector<std::uint32_t> present;
    const std::lock_guard lock(mutex_);
    if (const auto found = dependents_.find(source); found != dependents_.end())
        for (const std::uint32_t dependent : found->second)
            if (store_.FindHandle(dependent)) present.push_back(dependent);
    return present;
}

void FolderLinks::SourceChanged(const FolderChange& change) {
    if (!change.messages.everything) return;
    const TMailFolder* source = store_.FindFolderByNumber(change.folder);
    if (!source || source->Get(FolderProperty::QuietCompaction)) return;
    for (const std::uint32_t dependent : GetDependents(change.folder))
        store_.Changes().Tell({.folder = dependent, .messages = {.everything = true}});
}

}
