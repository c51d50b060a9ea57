#pragma once

#include <openssl/evp.h>

#include <optional>
#include <string>
#include <string_view>

#include "crypto/Der.h"
#include "crypto/tokens/Tokens.h"

// Private keys for OpenSSL, wherever they are.
namespace mailer::tokens {

// Stands for a private key that never leaves its token. It is stored as a PKCS#8 structure with an algorithm
// identifier of its own, wherever a private key in DER form may be.
struct KeyReference {
    Token token;
    std::string id;        // CKA_ID
    std::string publicKey; // DER

    // Returns nothing for a real key.
    static std::optional<KeyReference> Read(std::string_view der);
    std::string Write() const;
};

// Reads a private key or a reference. Returns null if it is neither.
//
// Without `use`, a reference yields only the public key, which is enough to find its certificate. Otherwise
// the key works on the token; it must not outlive `use`, whose Failure() must be checked after each
// operation.
crypto::Owned<EVP_PKEY> ReadPrivateKey(std::string_view der, TokenUse* use = nullptr);

}
