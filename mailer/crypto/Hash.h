#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace mailer::crypto {

enum class HashKind { Md5, Sha1, Sha256, Sha384, Sha512, Md4 };

// The digest, as raw bytes. Only Md4, which NTLM needs, can be missing; it is empty then.
std::string Hash(HashKind kind, std::string_view data);
// RFC 2104.
std::string Hmac(HashKind kind, std::string_view key, std::string_view data);
// As the answers of CRAM-MD5 and APOP want them: lower-case hexadecimal digits.
std::string LowerHex(std::string_view bytes);

// A digest of data that comes in pieces.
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

// One block of single DES with an 8-byte key, for NTLM alone. Nothing when the library has no DES any more.
std::optional<std::string> DesEncryptBlock(std::string_view key, std::string_view block);

// From the operating system's generator. Ends the program when there is none: nothing could be kept safe.
std::string RandomBytes(std::size_t count);

std::string Base64(std::string_view bytes);
// Nothing for anything but well-formed base64 without blanks.
std::optional<std::string> BytesOfBase64(std::string_view text);

// Compares without telling by the time it takes where the difference is.
bool SameSecret(std::string_view a, std::string_view b);

}
