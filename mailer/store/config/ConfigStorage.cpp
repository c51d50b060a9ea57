/*
 * Maps typed values onto string keys in one section of an ini file. OpenSection() picks the
 * section that later reads and writes go to. Texts and paths are written under several keys at
 * once, and the reading side tries those keys in order of preference.
 */
#include "store/config/ConfigStorage.h"

#include "crypto/Hash.h"

namespace mailer {

namespace {

std::string With(std::string_view key, std::string_view suffix) { return std::string(key).append(suffix); }

constexpr std::string_view kTextKey = "AbsUTF8";
constexpr std::string_view kPathKey = " UTF8";
constexpr std::string_view kOldPathKey = "Relative";

}

// folder_ is declared before ini_, so parent_path() is taken before the path is moved away.
TConfigStorageIni::TConfigStorageIni(StoredFiles& files, std::filesystem::path path, const PathMacros& macros)
    : folder_(path.parent_path()), ini_(files, std::move(path)), macros_(macros) {}

Status TConfigStorageIni::Store() {
    if (auto made = platform::MakeFolders(folder_); !made) return made;
    return ini_.Store();
}

void TConfigStorageIni::OpenSection(std::string_view section, std::string_view variant) {
    // Assigning first drops an earlier variant: ("Grid", "HD") gives "Grid__HD", and a following
    // ("Grid") gives "Grid" again.
    section_ = section;
    if (!variant.empty()) section_.append("__").append(variant);
}

std::optional<std::string> TConfigStorageIni::ReadText(std::string_view key) const {
    if (const std::string utf8 = With(key, kTextKey); Has(utf8)) return ReadString(utf8);
    if (Has(key)) return ReadString(key);
    return std::nullopt;
}

void TConfigStorageIni::WriteText(std::string_view key, std::string_view text) {
    // Both keys must change together, because ReadText() would prefer a stale suffixed value to a
    // newer plain one.
    WriteString(With(key, kTextKey), text);
    WriteString(key, text);
}

std::optional<std::filesystem::path> TConfigStorageIni::ReadPath(std::string_view key) const {
    for (const std::string& name : {With(key, kPathKey), With(key, kOldPathKey), std::string(key)}) {
        if (!Has(name)) continue;
        const std::string stored = ReadString(name);
        // A key that exists but is empty ends the search with an empty path, which differs from
        // the nothing returned when no key exists.
        return stored.empty() ? std::filesystem::path() : macros_.Expand(stored);
    }
    return std::nullopt;
}

void TConfigStorageIni::WritePath(std::string_view key, const std::filesystem::path& path) {
    const std::string compact = path.empty() ? std::string() : macros_.Compact(path);
    WriteString(With(key, kPathKey), compact);
    WriteString(With(key, kOldPathKey), compact);
    WriteString(key, path.string());
}

std::optional<std::string> TConfigStorageIni::ReadBytes(std::string_view key, std::size_t size) const {
    auto bytes = crypto::BytesOfBase64(ReadString(key));
    return bytes && bytes->size() == size ? bytes : std::nullopt;
}

void TConfigStorageIni::WriteBytes(std::string_view key, std::string_view bytes) {
    WriteString(key, crypto::Base64(bytes));
}

}
