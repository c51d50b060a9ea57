#pragma once

#include <filesystem>
#include <memory>

#include "crypto/MasterKey.h"
#include "crypto/tokens/Tokens.h"

namespace mailer::tokens {

// Keeps the master key in the data folder a second time, wrapped for a certificate whose private key is on a
// token. The master password always opens the folder too, so nothing is lost with the token.
class MasterToken {
public:
    using Key = std::shared_ptr<const crypto::MasterKey>;

    explicit MasterToken(const std::filesystem::path& dataFolder);

    bool Exists() const;
    // Opens the master key with the password and wraps it for a certificate on the token that can decrypt.
    // Stores it only after the token has opened it again. The error is WrongKey for a wrong password, and
    // NotFound if the token has no suitable certificate.
    Status Create(std::string_view password, const Token& token, TokenUse& use) const;
    // Opens the key with the token that has this serial number. The error is WrongKey if the key was wrapped
    // for another token, and Damaged if the file is unreadable.
    Result<Key> Open(const std::string& serial, TokenUse& use) const;
    Status Remove() const;
    // Whether the key was wrapped for this certificate, in DER form.
    bool IsOpenedBy(const std::string& certificate) const;

private:
    // Returns the bytes of the key, which the caller wipes.
    Result<std::string> Unwrap(const std::string& wrapped, const std::vector<TokenKey>& keys,
                               TokenUse& use) const;

    const std::filesystem::path file_;
};

}
