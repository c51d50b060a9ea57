#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "addrbook/formats/CertificateStore.h"
#include "core/base/Result.h"
#include "crypto/tokens/Tokens.h"

// X.509 certificates, which are passed around as DER.
namespace mailer::smime {

using addrbook::CertificateStore;
using Time = std::chrono::sys_seconds;

// What a certificate says about itself. Its texts come from outside.
struct CertificateFacts {
    std::string name, issuer, serial, fingerprint; // The fingerprint is SHA-256.
    std::vector<std::string> addresses;
    Time validFrom{}, validUntil{};
    bool canSign = false, canEncrypt = false, isAuthority = false, isSelfIssued = false;

    bool IsCurrent(Time now) const { return validFrom <= now && now <= validUntil; }
    // Returns "Name <address>".
    std::string Owner() const;
    // Returns the owner, issuer, expiry and fingerprint on several lines.
    std::string Describe() const;
};
// An unreadable certificate has no facts.
CertificateFacts FactsOf(std::string_view certificate);

// Returns the private keys that the store has for the certificate. One on a token comes first.
std::vector<const std::string*> FindKeys(const CertificateStore& store, std::string_view certificate);
// Returns the first of them, or null.
const std::string* FindKey(const CertificateStore& store, std::string_view certificate);
// Returns the first of them that can be used now: not one on a token that is absent or locked. If there is
// none, this is FindKey.
const std::string* FindUsableKey(const CertificateStore& store, std::string_view certificate,
                                 tokens::TokenUse& use);

enum class Purpose { Signing, Encrypting, TimeStamping };
enum class Trust { Trusted, Untrusted, Expired, Unsuitable };
// Checks the chain to one of `roots` or of the system's authorities. Weak keys and hashes are Unsuitable.
Trust VerifyCertificateChain(std::string_view certificate, const std::vector<std::string>& intermediates,
                             const std::vector<std::string>& roots, Purpose purpose, Time now);
// Returns the issuers of the certificate that are among the candidates, without the root.
std::vector<std::string> FindChain(std::string_view certificate, const std::vector<std::string>& candidates);

// Reads PKCS#12, PKCS#7, certificates and private keys, as DER or PEM, also with outdated ciphers. The error
// is WrongKey if another password might open the file.
Result<CertificateStore> ReadCertificateFile(std::string_view bytes, const std::string& password);
std::string PemOf(std::string_view label, std::string_view der);

struct NameAttribute {
    std::string type; // a name that OpenSSL knows, such as "commonName", or an object identifier
    std::string value;
};
// Creates a key and a self-signed certificate for mail, which cannot vouch for others. Takes seconds.
Result<CertificateStore> GenerateCertificate(const std::vector<NameAttribute>& name, Time now);
// Returns a PKCS#10 request for the name, addresses and key of the certificate.
//
// A request may name another public key, for encryption (see ReadPublicKey). It becomes the alternative key
// that X.509 defines, because a request has no other place for a second one.
Result<std::string> BuildCertificateRequest(std::string_view certificate, std::string_view key,
                                            tokens::TokenUse& use, std::string_view encryptionKey = {});
// Reads a public key, in PEM or DER form, and returns it in DER form.
Result<std::string> ReadPublicKey(std::string_view bytes);

}
