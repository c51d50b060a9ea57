#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "core/base/Result.h"

namespace mailer::crypto {

// The 256-bit random key that protects all stored data. Only keys derived for a specific purpose are exposed.
// The key is wiped on destruction.
class MasterKey {
public:
    static constexpr std::size_t kSize = 32;

    static std::shared_ptr<const MasterKey> Random();
    // Returns null unless there are exactly kSize bytes.
    static std::shared_ptr<const MasterKey> FromBytes(std::string_view bytes);
    ~MasterKey();

    // Derives a 64-byte key for one purpose and salt.
    std::string Derive(std::string_view purpose, std::string_view salt) const;

private:
    friend class PasswordToken;
    explicit MasterKey(std::string bytes) : bytes_(std::move(bytes)) {}
    std::string bytes_;
};

// The scrypt parameters, which set the cost of one password guess.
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
    // Fails if both copies are missing although the data folder holds enciphered files. Create then fails
    // too, because a new key would not open them.
    Status CheckNotLost() const;

    // Creates and stores a new random key. Returns an Exists error instead of overwriting a token.
    Result<std::shared_ptr<const MasterKey>> Create(std::string_view password, Cost cost = {}) const;
    // Returns WrongKey for a wrong password, and Damaged if neither copy is readable.
    Result<std::shared_ptr<const MasterKey>> Open(std::string_view password) const;
    // Wraps the key again; no other file changes.
    Status ChangePassword(std::string_view oldPassword, std::string_view newPassword, Cost cost = {}) const;

private:
    Status Store(const MasterKey& key, std::string_view password, Cost cost) const;

    std::filesystem::path first_, second_;
};

// Enciphers short secrets that are stored in settings, such as account passwords, and proves what was written
// under the same master key.
class SecretBox {
public:
    // How the texts begin that SealProbe seals.
    static constexpr std::string_view kProbeMark = "master.probe\n";

    explicit SecretBox(const MasterKey& key);
    ~SecretBox();

    // Returns text for a settings file, different on every call. An empty secret stays empty. So does one
    // that looks like a probe: secrets may come from outside, and must not turn into proofs.
    std::string Seal(std::string_view secret) const;
    // Seals a text that this program has composed, and that proves something when it is opened again.
    std::string SealProbe(std::string_view text) const;
    Result<std::string> Open(std::string_view sealed) const;
    // Distinguishes a sealed secret from one that an older program stored in the clear.
    static bool IsSealed(std::string_view text);

    // Returns a code for the bytes that only the owner of the master key can compute. It has a key of its
    // own.
    std::string Authenticate(std::string_view bytes) const;

private:
    std::string key_, codeKey_;
};

}
