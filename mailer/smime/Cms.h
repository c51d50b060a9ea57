#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "message/content/Integrity.h"
#include "secure/Signature.h"
#include "smime/Certificates.h"

// Cryptographic Message Syntax (RFC 5652) as DER. Nothing here decides about trust.
namespace mailer::smime {

// OpenSSL works on whole messages in memory.
inline constexpr std::size_t kMaxCmsSize = std::size_t{1} << 30;

// The settings store positions in these tables. Any other number stands for the first entry.
struct Algorithm {
    const char *name, *caption; // for OpenSSL and for the user
};
inline constexpr Algorithm kCiphers[] = {{"AES-256-CBC", "AES-256-CBC"},
                                         {"AES-192-CBC", "AES-192-CBC"},
                                         {"AES-128-CBC", "AES-128-CBC"},
                                         {"id-aes256-GCM", "AES-256-GCM"},
                                         {"id-aes128-GCM", "AES-128-GCM"}};
inline constexpr Algorithm kHashes[] = {{"SHA256", "SHA-256"}, {"SHA384", "SHA-384"}, {"SHA512", "SHA-512"}};
template <std::size_t size>
const Algorithm& AlgorithmOf(const Algorithm (&table)[size], int stored) {
    return table[stored >= 0 && static_cast<std::size_t>(stored) < size ? stored : 0];
}

enum class CmsKind { Unknown, Enveloped, AuthEnveloped, Signed, Certificates, Other };
struct CmsContent {
    CmsKind kind = CmsKind::Unknown;
    std::optional<std::string> content = {};    // of Signed and Other, if it is inside; uncompressed
    std::vector<std::string> certificates = {}; // that it carries
};
CmsContent ReadCmsKind(std::string_view der);

struct Identity {
    std::string certificate;
    const std::string& key;
    std::vector<std::string> chain;
};
Result<std::string> SignCms(std::string_view data, const Identity& signer, const Algorithm& hash,
                            bool isDetached, tokens::TokenUse& use);
Result<std::string> EncryptCms(std::string_view data, const std::vector<std::string>& certificates,
                               const Algorithm& cipher);
Result<std::string> CompressCms(std::string_view data);

// Checks the signatures over `detached`, or else over the content inside. `known` are further certificates
// among which signers are looked for. The results have no certified addresses yet.
std::vector<secure::Signature> VerifyCms(std::string_view der, std::optional<std::string_view> detached,
                                         const std::vector<std::string>& known);

// The error is NotFound if the store has no key of a recipient. Nothing is returned of altered data that the
// cipher can detect. Also reads RC2 and DES, and then sets `isWeak`.
Result<std::string> DecryptCms(std::string_view der, const CertificateStore& own, tokens::TokenUse& use,
                               bool* isWeak = nullptr);

// Whether OpenSSL reads back what it has written.
bool CmsSelfTest();

}
