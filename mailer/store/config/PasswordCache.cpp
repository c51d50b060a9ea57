#include "store/config/PasswordCache.h"

#include <algorithm>

#include "core/DataFiles.h"
#include "core/IniFile.h"

namespace mailer {

namespace {

constexpr std::string_view kSection = "Passwords Cache";

std::string EntryKey(std::int64_t number) { return "#" + std::to_string(number); }

}

PasswordCache::PasswordCache(StoredFiles& files, const std::filesystem::path& dataFolder,
                             const crypto::SecretBox& box)
    : files_(files), file_(dataFolder / DataFiles::PasswordCache.Name(files.Enciphered())), box_(box) {
    const TBigIniFile ini(files_, file_);
    readable_ = ini.GetStatus();
    for (std::int64_t i = 1; ini.Has(kSection, EntryKey(i)); ++i) {
        const std::string entry = ini.ReadString(kSection, EntryKey(i));
        const std::size_t bar = entry.find('|');
        if (bar != std::string::npos) entries_.push_back({entry.substr(0, bar), entry.substr(bar + 1)});
    }
}

std::vector<PasswordCache::Entry>::const_iterator PasswordCache::Find(std::string_view name) const {
    return std::find_if(entries_.begin(), entries_.end(), [&](const Entry& entry) {
        const auto opened = box_.Open(entry.name);
        return opened && *opened == name;
    });
}

std::string PasswordCache::GetCachedPassword(std::string_view name) const {
    const std::lock_guard lock(mutex_);
    const auto entry = Find(name);
    return entry == entries_.end() ? std::string() : box_.Open(entry->password).ValueOr({});
}

void PasswordCache::SetCachedPassword(std::string_view name, std::string_view password) {
    const std::lock_guard lock(mutex_);
    if (const auto entry = Find(name); entry != entries_.end()) entries_.erase(entry);
    if (!password.empty()) entries_.push_back({box_.Seal(name), box_.Seal(password)});
    changed_ = true;
}

Status PasswordCache::Store() {
    const std::lock_guard lock(mutex_);
    if (!changed_) return {};
    if (!readable_) return readable_;
    TBigIniFile ini(files_, file_);
    ini.EraseSection(kSection);
    ini.WriteInteger(kSection, "Count", static_cast<std::int64_t>(entries_.size()));
    std::int64_t number = 0;
    for (const Entry& entry : entries_)
        ini.WriteString(kSection, EntryKey(++number), entry.name + "|" + entry.password);
    auto stored = ini.Store();
    changed_ = !stored;
    return stored;
}

}
