#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "core/Result.h"

namespace mailer::crypto {

// The 256 random bits under which everything stored is enciphered. They leave this class only as keys derived
// for one purpose, and are wiped with the last holder.
class MasterKey {
public:
    static constexpr std::size_t kSize = 32;

    static std::shared_ptr<const MasterKey> Random();
    // Exactly kSize bytes, else null.
    static std::shared_ptr<const MasterKey> FromBytes(std::string_view bytes);
    ~MasterKey();

    // A key of 64 bytes for one purpose and salt.
    std::string Derive(std::string_view purpose, std::string_view salt) const;

private:
    friend class PasswordToken;
    explicit MasterKey(std::string bytes) : bytes_(std::move(bytes)) {}
    std::string bytes_;
};

// What one guess at a password costs an attacker.
struct ScryptCost {
    std::uint32_t logN = 16; // 64 MB and some tenths of a second for each guess
    std::uint32_t r = 8;
    std::uint32_t p = 1;
};

// Keeps the master key in the data folder, wrapped under a key that scrypt derives from the master password.
// There are two copies, because without this file nothing stored can ever be read again.
class PasswordToken {
public:
    using Cost = ScryptCost;

    explicit PasswordToken(std::filesystem::path dataFolder);

    bool Exists() const;

    // Wraps a new random key. An error of kind Exists when there is a token: it is never written over.
    Result<std::shared_ptr<const MasterKey>> Create(std::string_view password, Cost cost = {}) const;
    // An error of kind WrongKey for another password, Damaged when neither copy makes sense.
    Result<std::shared_ptr<const MasterKey>> Open(std::string_view password) const;
    // Wraps the key again; no other file changes.
    Status ChangePassword(std::string_view oldPassword, std::string_view newPassword, Cost cost = {}) const;

private:
    Status Store(const MasterKey& key, std::string_view password, Cost cost) const;

    std::filesystem::path first_, second_;
};

// Enciphers short secrets that stand in settings, such as the passwords of accounts.
class SecretBox {
public:
    explicit SecretBox(const MasterKey& key);
    ~SecretBox();

    // Text for a settings file; the same secret gives another one each time. An empty secret stays empty.
    std::string Seal(std::string_view secret) const;
    Result<std::string> Open(std::string_view sealed) const;
    // Tells a sealed secret from one that an older program stored in the clear.
    static bool IsSealed(std::string_view text);

private:
    std::string key_;
};

}
