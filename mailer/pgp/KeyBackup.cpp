/*
 * Turns the user's keys into backup entries and back. Public keys pass through gpg, as one export
 * and one import. Private keys bypass it: their files are copied between GnuPG's folder and
 * entries named after the file's 40-digit grip, so no passphrase is needed.
 */
#include "pgp/KeyBackup.h"

#include <algorithm>
#include <cstdlib>

#include "core/Ascii.h"
#include "store/accounts/AccountFiles.h"

namespace mailer::pgp {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view kPublicKeys = "openpgp-keys.asc", kPrivateKey = ".gpgkey";
constexpr std::size_t kGripLength = 40;

// GNUPGHOME wins over HOME, and an empty variable counts as unset. With neither the path is empty,
// does not exist, and `SaveKeys` returns no entries.
fs::path GnuPgHome() {
    if (const char* home = std::getenv("GNUPGHOME"); home && *home) return home;
    const char* home = std::getenv("HOME");
    return home && *home ? fs::path(home) / ".gnupg" : fs::path();
}

fs::path PrivateKeys() { return GnuPgHome() / "private-keys-v1.d"; }

bool IsGrip(std::string_view text) {
    return text.size() == kGripLength && std::ranges::all_of(text, [](char c) {
               return IsDigit(c) || (ToUpperAscii(c) >= 'A' && ToUpperAscii(c) <= 'F');
           });
}

}

Result<std::vector<BackupEntry>> SaveKeys(Gpg& gpg, bool withSecrets, std::stop_token stop) {
    std::vector<BackupEntry> entries;
    // gpg would create an empty home.
    if (std::error_code ignored; !fs::exists(GnuPgHome(), ignored) || !GpgRunner::FindProgram())
        return entries;
    const Result<std::vector<Key>> keys = gpg.ListKeys({}, stop);
    if (!keys) return keys.error();
    std::vector<std::string> fingerprints;
    for (const Key& key : *keys) fingerprints.push_back(key.fingerprint);
    if (fingerprints.empty()) return entries;
    Result<std::string> exported = gpg.Export(fingerprints, false, stop);
    if (!exported) return exported.error();
    entries.push_back({std::string(kPublicKeys), std::move(*exported)});
    // An export would ask for every passphrase.
    for (const auto& file : withSecrets ? ListDirectory(PrivateKeys()) : std::vector<fs::directory_entry>()) {
        const std::string grip = file.path().stem().string();
        // Other files in the folder are skipped, since `RestoreKeys` can rebuild only names of the
        // form grip plus ".key".
        if (!IsGrip(grip) || file.path().extension() != ".key") continue;
        Result<std::string> bytes = PlainFiles().Read(file.path());
        if (!bytes) return bytes.error();
        entries.push_back({grip + std::string(kPrivateKey), std::move(*bytes)});
    }
    return entries;
}

bool IsKeyEntry(std::string_view name) {
    return name == kPublicKeys ||
           (name.ends_with(kPrivateKey) && IsGrip(name.substr(0, name.size() - kPrivateKey.size())));
}

Status RestoreKeys(Gpg& gpg, const BackupEntry& entry) {
    if (entry.name == kPublicKeys) return gpg.Import(BodyOfBytes(entry.bytes));
    // A foreign entry is skipped as a success. Past this check the name starts with 40 hexadecimal
    // digits, so it holds no path separator.
    if (!IsKeyEntry(entry.name)) return {};
    const fs::path file = PrivateKeys() / (entry.name.substr(0, kGripLength) + ".key");
    // An existing file is kept, and this too counts as success.
    if (std::error_code ignored; fs::exists(file, ignored)) return {};
    const Status made = platform::MakeFolders(file.parent_path());
    return made ? PlainFiles().Replace(file, entry.bytes, platform::Previous::Drop) : made;
}

}
