/*
 * Keeps passphrases by name under one mutex and wipes them before they are replaced or erased. No
 * timer runs: expired entries stay until the next Find, which removes them whatever name it looks
 * for.
 */
#include "secure/Context.h"

#include "core/Ascii.h"

namespace mailer::secure {

void PassphraseCache::Put(const std::string& name, const std::string& passphrase, int minutes) {
    const std::lock_guard lock(mutex_);
    Entry& entry = entries_[name];
    // Assignment alone could leave the old characters in memory. For a new name the string is
    // still empty.
    Wipe(entry.passphrase);
    entry = {passphrase,
             minutes > 0 ? clock_.Now() + std::chrono::minutes(minutes) : platform::SystemTime::max()};
}

std::optional<std::string> PassphraseCache::Find(const std::string& name) {
    const std::lock_guard lock(mutex_);
    for (auto entry = entries_.begin(); entry != entries_.end();) {
        const bool hasExpired = entry->second.expires <= clock_.Now();
        if (hasExpired) Wipe(entry->second.passphrase);
        entry = hasExpired ? entries_.erase(entry) : std::next(entry);
    }
    const auto found = entries_.find(name);
    return found == entries_.end() ? std::nullopt : std::optional(found->second.passphrase);
}

void PassphraseCache::Clear() {
    const std::lock_guard lock(mutex_);
    for (auto& [name, entry] : entries_) Wipe(entry.passphrase);
    entries_.clear();
}

}
