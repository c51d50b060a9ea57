/*
 * Wraps OpenSSL's digests, HMAC, DES, random numbers and Base64 in functions that take and return
 * strings. Hash runs a Hasher through its one order of calls: construct, Update as often as
 * needed, Finish once. MD4 and DES come from a separate library context that is loaded when first
 * needed, and the other digests from OpenSSL's default one. Missing algorithms show up as empty or
 * absent results, while a lack of random numbers ends the program.
 */
#include "crypto/Hash.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/provider.h>
#include <openssl/rand.h>

#include <cstdio>
#include <cstdlib>

#include "core/Ascii.h"
#include "core/Log.h"

namespace mailer::crypto {

namespace {

// MD4 and DES live in a provider that the rest of the program never sees.
OSSL_LIB_CTX* LegacyLibrary() {
    // Runs once, even if several threads arrive together. A failure is kept as null, so it is
    // logged once and not tried again.
    static OSSL_LIB_CTX* const library = []() -> OSSL_LIB_CTX* {
        OSSL_LIB_CTX* made = OSSL_LIB_CTX_new();
        if (made && OSSL_PROVIDER_load(made, "legacy")) return made;
        LogError("Crypto", "the library has no legacy algorithms: NTLM will not work");
        OSSL_LIB_CTX_free(made);
        return nullptr;
    }();
    return library;
}

const EVP_MD* Algorithm(HashKind kind) {
    switch (kind) {
        case HashKind::Md5:
            return EVP_md5();
        case HashKind::Sha1:
            return EVP_sha1();
        case HashKind::Sha256:
            return EVP_sha256();
        case HashKind::Sha384:
            return EVP_sha384();
        case HashKind::Sha512:
            return EVP_sha512();
        case HashKind::Md4: {
            // Fetched once and kept until the program ends, so callers never free what Algorithm
            // returns.
            static EVP_MD* const md4 =
                LegacyLibrary() ? EVP_MD_fetch(LegacyLibrary(), "MD4", nullptr) : nullptr;
            return md4;
        }
    }
    return nullptr;
}

}

struct Hasher::State {
    EVP_MD_CTX* context = EVP_MD_CTX_new();
    // True between a successful start and Finish. Update and Finish do nothing with the context
    // otherwise.
    bool usable = false;
    ~State() { EVP_MD_CTX_free(context); }
};

Hasher::Hasher(HashKind kind) : state_(std::make_unique<State>()) {
    const EVP_MD* algorithm = Algorithm(kind);
    state_->usable = algorithm && EVP_DigestInit_ex(state_->context, algorithm, nullptr) == 1;
}
// Defaulted here and not in the header, where State is incomplete and unique_ptr could not delete
// it.
Hasher::Hasher(Hasher&&) noexcept = default;
Hasher& Hasher::operator=(Hasher&&) noexcept = default;
Hasher::~Hasher() = default;

void Hasher::Update(std::string_view data) {
    if (state_->usable) EVP_DigestUpdate(state_->context, data.data(), data.size());
}

// A second call returns an empty string, as does a Hasher whose algorithm is missing: size stays 0
// and the buffer is cut to it.
std::string Hasher::Finish() {
    std::string digest(EVP_MAX_MD_SIZE, '\0');
    unsigned size = 0;
    if (state_->usable)
        EVP_DigestFinal_ex(state_->context, reinterpret_cast<unsigned char*>(digest.data()), &size);
    state_->usable = false;
    digest.resize(size);
    return digest;
}

std::string Hash(HashKind kind, std::string_view data) {
    Hasher hasher(kind);
    hasher.Update(data);
    return hasher.Finish();
}

std::string Hmac(HashKind kind, std::string_view key, std::string_view data) {
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    const EVP_MD* algorithm = Algorithm(kind);
    // An empty view may hold a null pointer, so HMAC gets the address of an empty string instead.
    if (!algorithm || !HMAC(algorithm, key.empty() ? "" : key.data(), static_cast<int>(key.size()),
                            reinterpret_cast<const unsigned char*>(data.data()), data.size(), digest, &size))
        return {};
    return std::string(reinterpret_cast<const char*>(digest), size);
}

std::string LowerHex(std::string_view bytes) { return ToLowerAscii(HexOfBytes(bytes)); }

std::optional<std::string> DesEncryptBlock(std::string_view key, std::string_view block) {
    static EVP_CIPHER* const des =
        LegacyLibrary() ? EVP_CIPHER_fetch(LegacyLibrary(), "DES-ECB", nullptr) : nullptr;
    // Both sizes are checked first because OpenSSL reads 8 bytes from each pointer without knowing
    // its length.
    if (!des || key.size() != 8 || block.size() != 8) return std::nullopt;
    std::string enciphered(8, '\0');
    int size = 0;
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
    // With padding off, one whole block comes out of the update itself, so no final call is
    // needed.
    const bool done = EVP_EncryptInit_ex(context, des, nullptr,
                                         reinterpret_cast<const unsigned char*>(key.data()), nullptr) == 1 &&
                      EVP_CIPHER_CTX_set_padding(context, 0) == 1 &&
                      EVP_EncryptUpdate(context, reinterpret_cast<unsigned char*>(enciphered.data()), &size,
                                        reinterpret_cast<const unsigned char*>(block.data()), 8) == 1 &&
                      size == 8;
    EVP_CIPHER_CTX_free(context);
    return done ? std::optional(enciphered) : std::nullopt;
}

std::string RandomBytes(std::size_t count) {
    std::string bytes(count, '\0');
    // Stopping here spares callers an error path: EncipheredFile::Create can use its salt
    // unchecked.
    if (RAND_bytes(reinterpret_cast<unsigned char*>(bytes.data()), static_cast<int>(count)) != 1) {
        std::fputs("The system gives no random numbers.\n", stderr);
        std::abort();
    }
    return bytes;
}

std::string Base64(std::string_view bytes) {
    // Four characters for every three bytes begun, and one for the zero that EVP_EncodeBlock
    // appends: 4 bytes need 8 + 1. The resize drops that zero.
    std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');
    const int size =
        EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()),
                        reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<int>(bytes.size()));
    text.resize(static_cast<std::size_t>(size));
    return text;
}

std::optional<std::string> BytesOfBase64(std::string_view text) {
    if (text.size() % 4 != 0) return std::nullopt;
    if (text.empty()) return std::string();
    const std::size_t padding = text.ends_with("==") ? 2 : text.ends_with("=") ? 1 : 0;
    // EVP_DecodeBlock would skip whitespace at the ends, so each character is checked here. This
    // also refuses "=" anywhere but in the padding: of "====", two are left over and fail.
    for (const char c : text.substr(0, text.size() - padding))
        if (!IsAsciiLetter(c) && !IsDigit(c) && c != '+' && c != '/') return std::nullopt;
    std::string bytes(text.size() / 4 * 3, '\0');
    if (EVP_DecodeBlock(reinterpret_cast<unsigned char*>(bytes.data()),
                        reinterpret_cast<const unsigned char*>(text.data()),
                        static_cast<int>(text.size())) < 0)
        return std::nullopt;
    // The decoder counts padding as zero bytes. "TQ==" gives 3 bytes, of which 2 are dropped,
    // leaving "M".
    bytes.resize(bytes.size() - padding);
    return bytes;
}

bool SameSecret(std::string_view a, std::string_view b) {
    // CRYPTO_memcmp takes one length for both sides, so the sizes must be found equal first.
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

}
