#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace mailer::crypto {

enum class HashKind { Md5, Sha1, Sha256, Sha384, Sha512, Md4 };

// Returns the raw digest. The result is empty if OpenSSL lacks MD4, which only NTLM needs.
std::string Hash(HashKind kind, std::string_view data);
// RFC 2104.
std::string Hmac(HashKind kind, std::string_view key, std::string_view data);
// Returns lower-case hexadecimal digits, as CRAM-MD5 and APOP require.
std::string LowerHex(std::string_view bytes);

// Computes a digest incrementally.
class Hasher {
public:
    explicit Hasher(HashKind kind);
    Hasher(Hasher&&) noexcept;
    Hasher& operator=(Hasher&&) noexcept;
    ~Hasher();
    void Update(std::string_view data);
    std::string Finish();

private:
    struct State;
    std::unique_ptr<State> state_;
};

// Encrypts one block with single DES, for NTLM only. Returns nothing if OpenSSL lacks DES.
std::optional<std::string> DesEncryptBlock(std::string_view key, std::string_view block);

// Returns bytes from the operating system's generator. Aborts if none is available.
std::string RandomBytes(std::size_t count);

std::string Base64(std::string_view bytes);
// Returns nothing unless the text is well-formed Base64 without whitespace.
std::optional<std::string> BytesOfBase64(std::string_view text);

// Compares in constant time.
bool SameSecret(std::string_view a, std::string_view b);

}
