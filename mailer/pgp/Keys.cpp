/*
 * Parses gpg's colon-separated key listing into `Key` objects and answers questions about their
 * user ids, such as whether one is certified for an address. It also keeps the id of the default
 * key, split over two 32-bit settings.
 */
#include "pgp/Keys.h"

#include <algorithm>
#include <cstdio>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "pgp/GpgRunner.h"
#include "secure/Signature.h"
#include "store/config/Settings.h"

namespace mailer::pgp {

namespace {

// Positions count from zero, so Created is 5 and Expires 6. `ParseKeyList` resizes each line to
// kColumns, which makes missing columns empty.
enum Column {
    Type,
    Validity,
    KeyId = 4,
    Created,
    Expires,
    Value = 9,
    Capabilities = 11,
    Token = 14,
    kColumns
};

std::optional<std::chrono::sys_seconds> TimeOf(std::string_view seconds) {
    const std::optional<std::int64_t> number = ParseInteger<std::int64_t>(seconds);
    return number ? std::optional(std::chrono::sys_seconds(std::chrono::seconds(*number))) : std::nullopt;
}

// A user id with several addresses could be certified for one and matched by another, so it has none.
std::string AddressOf(std::string_view userId) {
    const std::size_t open = userId.find('<'), close = userId.find('>');
    if (open != userId.npos) {
        // "X <a@b>" gives "a@b". A second "<", or a missing or earlier ">", gives no address;
        // without any "<" the whole text is tested.
        if (open != userId.rfind('<') || close == userId.npos || close < open) return {};
        userId = userId.substr(open + 1, close - open - 1);
    }
    return std::ranges::count(userId, '@') == 1 && userId.find(' ') == userId.npos ? std::string(userId) : "";
}

}

bool Key::Names(std::string_view address) const {
    // User ids without a usable address store an empty one, which an empty query must not match.
    return !address.empty() &&
           std::ranges::any_of(userIds, [&](const UserId& id) { return IsSameAddress(id.address, address); });
}

// One and the same user id must be certified and have the address; a certified id beside a
// matching one is not enough.
bool Key::IsCertifiedFor(std::string_view address) const {
    return std::ranges::any_of(
        userIds, [&](const UserId& id) { return id.isCertified && IsSameAddress(id.address, address); });
}

bool Key::IsCertified() const { return std::ranges::any_of(userIds, &UserId::isCertified); }

std::string Key::Name() const { return userIds.empty() ? "" : secure::CleanName(userIds.front().text); }

std::string Key::Describe() const { return Name() + "\n" + secure::GroupDigits(fingerprint); }

// A "pub" or "sec" line opens a key, and the lines after it add to the latest one. Lines before
// the first key are skipped.
std::vector<Key> ParseKeyList(std::string_view listing) {
    std::vector<Key> keys;
    for (const std::string_view line : SplitLines(listing)) {
        std::vector<std::string_view> columns = Split(line, ':');
        columns.resize(kColumns);
        const std::string_view type = columns[Type], validity = columns[Validity];
        if (type == "pub" || type == "sec") {
            // Capital letters speak for the whole key, small ones only for the key on that line.
            const auto can = [&](char what) { return columns[Capabilities].find(what) != line.npos; };
            Key& key = keys.emplace_back();
            key.created = TimeOf(columns[Created]).value_or(key.created);
            key.expires = TimeOf(columns[Expires]);
            key.isRevoked = validity == "r";
            key.isExpired = validity == "e";
            key.isDisabled = can('D') || validity == "i";
            key.canEncrypt = can('E');
            key.canSign = can('S');
        }
        if (keys.empty()) continue;
        Key& key = keys.back();
        if (type == "pub" || type == "sec" || type == "sub" || type == "ssb") {
            // The primary key is stored as the first subkey, so `subkeys.back()` exists whenever a
            // "grp" line is reached.
            key.subkeys.push_back({std::string(columns[KeyId]), {}});
            key.hasSecret |=
                type == "sec" || type == "ssb" || (!columns[Token].empty() && columns[Token] != "#");
        } else if (type == "fpr" && key.fingerprint.empty()) {
            // Only the first fingerprint is taken, which is the primary key's; those of the
            // subkeys follow later.
            key.fingerprint = HexOfBytes(BytesOfHex(columns[Value]));
        } else if (type == "grp") {
            key.subkeys.back().grip = HexOfBytes(BytesOfHex(columns[Value]));
        } else if (type == "uid" &&
                   (!key.IsUsable() || (validity != "r" && validity != "e" && validity != "i"))) {
            // Unescaping must follow the split, because a colon within a user id is written as
            // "\x3a". A usable key loses its revoked, expired and invalid ids above, while an
            // unusable one keeps them and so its name.
            const std::string text = Unescape(columns[Value], "\\x");
            key.userIds.push_back({text, AddressOf(text), validity == "f" || validity == "u"});
        }
    }
    // Keys are named by their fingerprints, so one without cannot be used.
    std::erase_if(keys, [](const Key& key) { return key.fingerprint.empty(); });
    return keys;
}

// The halves 0x01234567 and 0x89ABCDEF give "0123456789ABCDEF". The second is stored as a negative
// number, and the cast to unsigned restores its bits. Two zeros mean that no key is set.
std::string GetDefaultKeyId(const Settings& settings) {
    const auto high = static_cast<unsigned>(settings.Get<"PGP/Default Key A">()),
               low = static_cast<unsigned>(settings.Get<"PGP/Default Key B">());
    char id[17];
    std::snprintf(id, sizeof id, "%08X%08X", high, low);
    return high || low ? id : "";
}

void SetDefaultKeyId(Settings& settings, std::string_view id) {
    // If no number can be parsed, both halves become 0, which clears the default key.
    const std::uint64_t number = ParseInteger<std::uint64_t>(id, 16).value_or(0);
    settings.Set<"PGP/Default Key A">(static_cast<std::int32_t>(number >> 32));
    settings.Set<"PGP/Default Key B">(static_cast<std::int32_t>(number));
}

}
