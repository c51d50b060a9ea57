#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace mailer {
class Settings;
}

namespace mailer::pgp {

struct UserId {
    std::string text, address;
    bool isCertified = false;
};

// A key as gpg lists it. Its texts come from outside.
struct Key {
    struct Subkey {
        std::string id, grip;
    };

    std::string fingerprint;
    std::vector<UserId> userIds; // without revoked and expired ones, unless the whole key is so
    std::vector<Subkey> subkeys; // the primary key first
    std::chrono::sys_seconds created{};
    std::optional<std::chrono::sys_seconds> expires;
    bool isRevoked = false, isExpired = false, isDisabled = false;
    bool canEncrypt = false, canSign = false, hasSecret = false;

    bool IsUsable() const { return !isRevoked && !isExpired && !isDisabled; }
    // Whether a user id has exactly this address.
    bool Names(std::string_view address) const;
    bool IsCertifiedFor(std::string_view address) const;
    bool IsCertified() const;
    // Returns the first user id as one clean line.
    std::string Name() const;
    // Returns the name and, on a second line, the fingerprint.
    std::string Describe() const;
};

// Parses the output of --with-colons. Any bytes are accepted.
std::vector<Key> ParseKeyList(std::string_view listing);

// The default key is stored as the two halves of its 64-bit id. An empty id stands for none.
std::string GetDefaultKeyId(const Settings& settings);
void SetDefaultKeyId(Settings& settings, std::string_view id);

}
