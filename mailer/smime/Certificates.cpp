/*
 * Turns DER, PEM and PKCS#12 bytes into OpenSSL objects for the length of one call and hands back
 * plain strings, facts or a verdict, so no OpenSSL object leaves a function here. Chain checks
 * build on the same facts that callers can read for themselves, and a certificate is paired with a
 * private key by comparing public keys, not by position in the store. Generated certificates and
 * parsed files both come back as a store of DER certificates and PKCS#8 keys.
 */
#include "smime/Certificates.h"

#include <openssl/pem.h>
#include <openssl/pkcs12.h>
#include <openssl/provider.h>
#include <openssl/rsa.h>

#include <ctime>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/OneLine.h"
#include "crypto/Hash.h"
#include "secure/Signature.h"
#include "smime/OpenSsl.h"
#include "smime/TextNames.h"

namespace mailer::smime {

namespace {

using namespace ssl;

// A serial of 127 bits whose top bit is set fills exactly 16 bytes and stays positive without a
// leading zero byte in DER.
constexpr int kKeyBits = 3072, kSerialBits = 127, kValidDays = 5 * 365;
constexpr int kSecurityLevel = 2; // 112 bits: no MD5, SHA-1 or short RSA keys
constexpr int kMaxChain = 10;

// Reads the time as UTC, whatever the local zone is. A time that cannot be parsed becomes the
// epoch.
Time TimeOf(const ASN1_TIME* time) {
    std::tm parts{};
    return ASN1_TIME_to_tm(time, &parts) ? Time(std::chrono::seconds(::timegm(&parts))) : Time();
}

// Prefers the first common name; a name without one is printed whole, with all its attributes.
// Either way the text is cleaned, since whoever made the certificate chose it.
std::string NameOf(const X509_NAME* name) {
    const Owned<BIO> text = Writer();
    if (const int index = X509_NAME_get_index_by_NID(name, NID_commonName, -1); index >= 0)
        ASN1_STRING_print_ex(text.get(), X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, index)),
                             ASN1_STRFLGS_UTF8_CONVERT);
    else
        X509_NAME_print_ex(text.get(), name, 0, XN_FLAG_SEP_CPLUS_SPC | ASN1_STRFLGS_UTF8_CONVERT);
    return secure::CleanName(Written(text));
}

// OpenSSL demands key encipherment, which elliptic-curve keys replace with key agreement.
bool CanEncrypt(X509* certificate) {
    // Both usage getters return all bits set when their extension is missing, so only a
    // certificate that states its usages can fail the second test. One with key agreement and
    // emailProtection, but no key encipherment, fails the first test and passes the second.
    return X509_check_purpose(certificate, X509_PURPOSE_SMIME_ENCRYPT, 0) > 0 ||
           (X509_get_key_usage(certificate) & KU_KEY_AGREEMENT &&
            X509_get_extended_key_usage(certificate) & XKU_SMIME);
}

std::string Pkcs8Of(const EVP_PKEY* key) {
    return Encode(Owned<PKCS8_PRIV_KEY_INFO>(EVP_PKEY2PKCS8(key), PKCS8_PRIV_KEY_INFO_free).get(),
                  i2d_PKCS8_PRIV_KEY_INFO);
}

Error WrongPassword() { return {ErrorKind::WrongKey, GetLng(NamedText::SmWrongPassword)}; }

// Runs over the text twice: first every block is tried as a certificate container, then the first
// private key is read with the password. Blocks that cannot be read on their own, such as
// encrypted keys, are passed over in the first run.
Result<CertificateStore> ReadPem(std::string_view text, const std::string& password) {
    CertificateStore store;
    const Owned<BIO> blocks = Reader(text);
    char *label = nullptr, *header = nullptr;
    unsigned char* data = nullptr;
    long size = 0;
    while (PEM_read_bio(blocks.get(), &label, &header, &data, &size)) {
        if (const auto read =
                CertificateStore::Read({reinterpret_cast<char*>(data), static_cast<std::size_t>(size)}))
            store.Merge(*read);
        // PEM_read_bio allocates all three anew for each block. The data may be a private key, so
        // it is wiped before it is freed.
        OPENSSL_free(label);
        OPENSSL_free(header);
        OPENSSL_clear_free(data, size);
    }
    // The marker also matches the longer labels, such as "BEGIN RSA PRIVATE KEY-----" and "BEGIN
    // ENCRYPTED PRIVATE KEY-----". Without it, a file of certificates alone would end as a wrong
    // password.
    if (text.find("PRIVATE KEY-----") == text.npos) return store;
    // This needs a new reader because the loop has used up the first. Without a callback, OpenSSL
    // takes the last argument as the passphrase itself, up to its first null byte, and does not
    // prompt on the terminal.
    const Owned<EVP_PKEY> key(
        PEM_read_bio_PrivateKey(Reader(text).get(), nullptr, nullptr, const_cast<char*>(password.c_str())),
        EVP_PKEY_free);
    if (!key) return WrongPassword();
    store.keys.push_back(Pkcs8Of(key.get()));
    return store;
}

// Returns null without a key.
X509_EXTENSION* MakeAlternativeKey(std::string_view publicKey) {
    if (publicKey.empty()) return nullptr;
    constexpr char kSubjectAltPublicKeyInfo[] = "2.5.29.72";
    const Owned<ASN1_OBJECT> kind(OBJ_txt2obj(kSubjectAltPublicKeyInfo, 1), ASN1_OBJECT_free);
    const Owned<ASN1_OCTET_STRING> value(ASN1_OCTET_STRING_new(), ASN1_OCTET_STRING_free);
    // The DER public key becomes the content of the extension as it is, without another wrapping.
    ASN1_OCTET_STRING_set(value.get(), reinterpret_cast<const unsigned char*>(publicKey.data()),
                          static_cast<int>(publicKey.size()));
    return X509_EXTENSION_create_by_OBJ(nullptr, kind.get(), 0, value.get());
}

// The certificate is its own issuer in the context. The value "hash" is computed from its public
// key, which must therefore be set before. X509_add_ext stores a copy, so the extension is freed
// here.
bool AddExtension(X509* certificate, int nid, const char* value) {
    X509V3_CTX context;
    X509V3_set_ctx(&context, certificate, certificate, nullptr, nullptr, 0);
    const Owned<X509_EXTENSION> extension(X509V3_EXT_nconf_nid(nullptr, &context, nid, value),
                                          X509_EXTENSION_free);
    return extension && X509_add_ext(certificate, extension.get(), -1);
}

// Repeats the e-mail attributes of the name as alternative names. The type is compared by its
// number, so "emailAddress" and its object identifier both count. A name without addresses gets no
// extension, which is a success.
bool AddAddresses(X509* certificate, const std::vector<NameAttribute>& name) {
    const Owned<GENERAL_NAMES> list(GENERAL_NAMES_new(), GENERAL_NAMES_free);
    for (const auto& [type, value] : name)
        if (OBJ_txt2nid(type.c_str()) == NID_pkcs9_emailAddress)
            sk_GENERAL_NAME_push(list.get(),
                                 a2i_GENERAL_NAME(nullptr, nullptr, nullptr, GEN_EMAIL, value.c_str(), 0));
    return sk_GENERAL_NAME_num(list.get()) == 0 ||
           X509_add1_ext_i2d(certificate, NID_subject_alt_name, list.get(), 0, 0) == 1;
}

}

std::string CertificateFacts::Owner() const {
    // A part of an address could be taken for another one, so the list ends after a whole one.
    constexpr std::size_t kMostAddressBytes = 320, kMostListBytes = 160;
    std::string list;
    for (const std::string& each : addresses) {
        // The first address is listed whatever its length. With addresses of 100, 50 and 30 bytes,
        // the second fits (100 + 50 = 150) and makes the list 152 bytes with its separator; the
        // third would make 182, so the ellipsis takes its place.
        if (!list.empty() && list.size() + each.size() > kMostListBytes) {
            list += ", \u2026";
            break;
        }
        list += (list.empty() ? "" : ", ") + OnOneLine(each, kMostAddressBytes);
    }
    return addresses.empty() ? name : name + " <" + list + ">";
}

std::string CertificateFacts::Describe() const {
    return FormatText(NamedText::SmDescription, Owner(), issuer,
                      FormatLocalTime(validUntil, DateStyle::Medium, DateStyle::None),
                      secure::GroupDigits(fingerprint));
}

CertificateFacts FactsOf(std::string_view der) {
    const ErrorScope errors;
    const Owned<X509> owned = CertificateOf(der);
    X509* const certificate = owned.get();
    if (!certificate) return {};
    const ASN1_INTEGER* serial = X509_get0_serialNumber(certificate);
    // The fingerprint covers the bytes as passed in. X509_check_ca also gives nonzero values for
    // some old forms without basic constraints, and these count as authorities. Self-issued means
    // only that both names are equal; no signature is checked.
    CertificateFacts facts{.name = NameOf(X509_get_subject_name(certificate)),
                           .issuer = NameOf(X509_get_issuer_name(certificate)),
                           .serial = HexOfBytes({reinterpret_cast<const char*>(ASN1_STRING_get0_data(serial)),
                                                 static_cast<std::size_t>(ASN1_STRING_length(serial))}),
                           .fingerprint = HexOfBytes(crypto::Hash(crypto::HashKind::Sha256, der)),
                           .addresses = {},
                           .validFrom = TimeOf(X509_get0_notBefore(certificate)),
                           .validUntil = TimeOf(X509_get0_notAfter(certificate)),
                           .canSign = X509_check_purpose(certificate, X509_PURPOSE_SMIME_SIGN, 0) > 0,
                           .canEncrypt = CanEncrypt(certificate),
                           .isAuthority = X509_check_ca(certificate) != 0,
                           .isSelfIssued = X509_NAME_cmp(X509_get_subject_name(certificate),
                                                         X509_get_issuer_name(certificate)) == 0};
    // This collects addresses from both the subject and the alternative names.
    const Owned<STACK_OF(OPENSSL_STRING)> addresses(X509_get1_email(certificate), X509_email_free);
    for (int i = 0; i < sk_OPENSSL_STRING_num(addresses.get()); ++i)
        facts.addresses.emplace_back(sk_OPENSSL_STRING_value(addresses.get(), i));
    return facts;
}

// The pointers lead into `store.keys`, so they hold only as long as the store lives and its keys
// are not changed. Keys that cannot be read are skipped, and an unreadable certificate matches
// none.
std::vector<const std::string*> FindKeys(const CertificateStore& store, std::string_view der) {
    const ErrorScope errors;
    const Owned<X509> certificate = CertificateOf(der);
    std::vector<const std::string*> found;
    for (const std::string& each : store.keys)
        if (const Owned<EVP_PKEY> key = ReadPrivateKey(each);
            key && certificate && X509_check_private_key(certificate.get(), key.get()) == 1)
            found.push_back(&each);
    return found;
}

const std::string* FindKey(const CertificateStore& store, std::string_view certificate) {
    const std::vector<const std::string*> keys = FindKeys(store, certificate);
    return keys.empty() ? nullptr : keys.front();
}

const std::string* FindUsableKey(const CertificateStore& store, std::string_view certificate,
                                 tokens::TokenUse& use) {
    const std::vector<const std::string*> keys = FindKeys(store, certificate);
    if (keys.empty()) return nullptr;
    for (const std::string* key : keys) {
        const auto reference = tokens::KeyReference::Read(*key);
        // A sole key is returned without asking about its token, since there is no other choice. A
        // key that is no token reference is in the store itself and needs no check.
        if (keys.size() == 1 || !reference || tokens::IsUsable(reference->token, use)) return key;
    }
    return keys.front();
}

// Tests the certificate itself first, so that a wrong purpose or date is reported as such even if
// the chain is broken too. A certificate that is not valid yet also counts as Expired.
Trust VerifyCertificateChain(std::string_view der, const std::vector<std::string>& intermediates,
                             const std::vector<std::string>& roots, Purpose purpose, Time now) {
    const ErrorScope errors;
    const Owned<X509> certificate = CertificateOf(der);
    const CertificateFacts facts = FactsOf(der);
    // An unreadable certificate has empty facts and so ends here for signing and encrypting.
    if ((purpose == Purpose::Signing && !facts.canSign) ||
        (purpose == Purpose::Encrypting && !facts.canEncrypt))
        return Trust::Unsuitable;
    if (!facts.IsCurrent(now)) return Trust::Expired;

    const Owned<X509_STORE> store(X509_STORE_new(), X509_STORE_free);
    // The folder is searched on demand, whereas the system's bundle would be parsed as a whole.
    X509_LOOKUP_add_dir(X509_STORE_add_lookup(store.get(), X509_LOOKUP_hash_dir()), nullptr,
                        X509_FILETYPE_DEFAULT);
    for (const std::string& root : roots)
        if (const Owned<X509> each = CertificateOf(root)) X509_STORE_add_cert(store.get(), each.get());
    // These only help to build the chain; they carry no trust. The context does not own them or
    // the store, so both are declared before it and outlive it.
    const auto others = StackOf(intermediates);
    const Owned<X509_STORE_CTX> context(X509_STORE_CTX_new(), X509_STORE_CTX_free);
    if (!X509_STORE_CTX_init(context.get(), store.get(), certificate.get(), others.get()))
        return Trust::Untrusted;
    // In the order of Purpose.
    constexpr int kPurposes[] = {X509_PURPOSE_SMIME_SIGN, X509_PURPOSE_SMIME_ENCRYPT,
                                 X509_PURPOSE_TIMESTAMP_SIGN};
    // OpenSSL's encryption purpose would refuse a certificate that has key agreement only, so it
    // is left out for those. A certificate without a key usage extension has all bits set and
    // keeps the purpose.
    if (purpose != Purpose::Encrypting || X509_get_key_usage(certificate.get()) & KU_KEY_ENCIPHERMENT)
        X509_STORE_CTX_set_purpose(context.get(), kPurposes[static_cast<int>(purpose)]);
    X509_VERIFY_PARAM* parameters = X509_STORE_CTX_get0_param(context.get());
    // The whole chain is judged at `now`, not by the system clock.
    X509_VERIFY_PARAM_set_time(parameters, now.time_since_epoch().count());
    X509_VERIFY_PARAM_set_auth_level(parameters, kSecurityLevel);
    // The depth counts the intermediates between the certificate and its root.
    X509_VERIFY_PARAM_set_depth(parameters, kMaxChain);
    if (X509_verify_cert(context.get()) == 1) {
        // No purpose was set for key agreement, so OpenSSL has not checked what the issuers may certify.
        const std::uint32_t usage = purpose == Purpose::TimeStamping ? XKU_TIMESTAMP : XKU_SMIME;
        const STACK_OF(X509)* chain = X509_STORE_CTX_get0_chain(context.get());
        // Starts at 1 because the certificate itself is at 0 and its usage was tested above. An
        // issuer without extended key usage is unrestricted and passes, as its getter returns all
        // bits set.
        for (int i = 1; i < sk_X509_num(chain); ++i)
            if (!(X509_get_extended_key_usage(sk_X509_value(chain, i)) & usage)) return Trust::Untrusted;
        return Trust::Trusted;
    }
    // An issuer may expire before the certificate does, so Expired is possible here too.
    // Unsuitable is for the certificate's own key; a missing issuer, for instance, falls under
    // Untrusted.
    switch (X509_STORE_CTX_get_error(context.get())) {
        case X509_V_ERR_CERT_HAS_EXPIRED:
            return Trust::Expired;
        case X509_V_ERR_EE_KEY_TOO_SMALL:
            return Trust::Unsuitable;
        default:
            return Trust::Untrusted;
    }
}

// Climbs from the certificate to its issuer and on, nearest issuer first. If B issued the
// certificate and the self-signed A issued B, the result is B alone. Issuers are matched by names
// and key identifiers, not by verifying signatures, so the result is no proof of trust.
std::vector<std::string> FindChain(std::string_view der, const std::vector<std::string>& candidates) {
    const ErrorScope errors;
    std::vector<std::string> chain;
    for (Owned<X509> current = CertificateOf(der); current && std::ssize(chain) < kMaxChain;) {
        const auto issuer = std::ranges::find_if(candidates, [&](const std::string& each) {
            const Owned<X509> candidate = CertificateOf(each);
            // A candidate already in the chain is refused, because authorities that certify each
            // other would otherwise repeat until the limit.
            return candidate && X509_check_issued(candidate.get(), current.get()) == X509_V_OK &&
                   X509_self_signed(candidate.get(), 0) == 0 && !std::ranges::count(chain, each);
        });
        if (issuer == candidates.end()) break;
        chain.push_back(*issuer);
        current = CertificateOf(*issuer);
    }
    return chain;
}

Result<CertificateStore> ReadCertificateFile(std::string_view bytes, const std::string& password) {
    const ErrorScope errors;
    if (std::optional<CertificateStore> store = CertificateStore::Read(bytes, password)) return *store;
    // The file is a PKCS#12 container that could not be opened, so it is tried again with the old
    // ciphers, enabled just for this block. If that fails as well, the password is blamed.
    if (Decode(bytes, d2i_PKCS12, PKCS12_free)) {
        const LegacyCiphers legacy;
        const std::optional<CertificateStore> store = CertificateStore::Read(bytes, password);
        return store ? Result<CertificateStore>(*store) : WrongPassword();
    }
    const Result<CertificateStore> store = ReadPem(bytes, password);
    // Text that has no PEM blocks yields an empty store rather than an error, so emptiness is
    // turned into one here.
    if (store && store->certificates.empty() && store->keys.empty())
        return Error(ErrorKind::Invalid, GetLng(NamedText::SmNoCertificateInFile));
    return store;
}

std::string PemOf(std::string_view label, std::string_view der) {
    // 48 bytes make 64 Base64 characters, and as a multiple of 3 they need no padding before the
    // last line. 100 bytes give lines of 64, 64 and 8 characters.
    constexpr std::size_t kBytesPerLine = 48;
    std::string text = "-----BEGIN " + std::string(label) + "-----\n";
    for (std::size_t at = 0; at < der.size(); at += kBytesPerLine)
        text += crypto::Base64(der.substr(at, kBytesPerLine)) + "\n";
    return text + "-----END " + std::string(label) + "-----\n";
}

Result<CertificateStore> GenerateCertificate(const std::vector<NameAttribute>& name, Time now) {
    const ErrorScope errors;
    const Owned<X509> owned(X509_new(), X509_free);
    X509* const certificate = owned.get();
    // This name belongs to the certificate, so the entries added below change the certificate
    // directly.
    X509_NAME* subject = X509_get_subject_name(certificate);
    for (const auto& [type, value] : name)
        if (!X509_NAME_add_entry_by_txt(subject, type.c_str(), MBSTRING_UTF8,
                                        reinterpret_cast<const unsigned char*>(value.c_str()), -1, -1, 0))
            return Error(ErrorKind::Invalid, FormatText(NamedText::SmBadAttribute, value, type));

    const Owned<EVP_PKEY> key(EVP_RSA_gen(kKeyBits), EVP_PKEY_free);
    const Owned<BIGNUM> serial(BN_new(), BN_free);
    // It starts a day early, for correspondents whose clocks are slow.
    std::time_t start = now.time_since_epoch().count();
    // The order matters: version 3 is what permits extensions, the public key must precede the key
    // identifier made from it, and the signature comes last because it covers all the rest. The
    // validity ends 1825 days after `now`, not after the earlier start.
    const bool isMade =
        key && BN_rand(serial.get(), kSerialBits, BN_RAND_TOP_ONE, BN_RAND_BOTTOM_ANY) &&
        BN_to_ASN1_INTEGER(serial.get(), X509_get_serialNumber(certificate)) &&
        X509_set_version(certificate, X509_VERSION_3) && X509_set_issuer_name(certificate, subject) &&
        X509_time_adj_ex(X509_getm_notBefore(certificate), -1, 0, &start) &&
        X509_time_adj_ex(X509_getm_notAfter(certificate), kValidDays, 0, &start) &&
        X509_set_pubkey(certificate, key.get()) &&
        AddExtension(certificate, NID_basic_constraints, "critical,CA:FALSE") &&
        AddExtension(certificate, NID_key_usage, "critical,digitalSignature,keyEncipherment") &&
        AddExtension(certificate, NID_ext_key_usage, "emailProtection") &&
        AddExtension(certificate, NID_subject_key_identifier, "hash") && AddAddresses(certificate, name) &&
        X509_sign(certificate, key.get(), EVP_sha256());
    if (!isMade) return errors.Failure(NamedText::SmCannotGenerate);
    return CertificateStore{{Encode<X509>(certificate, i2d_X509)}, {Pkcs8Of(key.get())}};
}

Result<std::string> ReadPublicKey(std::string_view bytes) {
    const ErrorScope errors;
    const Owned<BIO> reader = Reader(bytes);
    Owned<EVP_PKEY> key(PEM_read_bio_PUBKEY(reader.get(), nullptr, nullptr, nullptr), EVP_PKEY_free);
    // The bytes are decoded afresh as DER when they are not PEM. Both forms end in the same
    // encoding, so callers need not know which one was read.
    if (!key) key = Decode(bytes, d2i_PUBKEY, EVP_PKEY_free);
    if (!key) return errors.Failure(NamedText::SmNoPublicKey);
    return Encode<EVP_PKEY>(key.get(), i2d_PUBKEY);
}

// Copies the subject and public key of the certificate, then asks for the same usages and
// addresses, with their critical flags. The key may be on a token, which `use` gives access to.
Result<std::string> BuildCertificateRequest(std::string_view der, std::string_view keyDer,
                                            tokens::TokenUse& use, std::string_view encryptionKey) {
    const ErrorScope errors;
    const Owned<X509> certificate = CertificateOf(der);
    const Owned<EVP_PKEY> key = ReadPrivateKey(keyDer, &use);
    const Owned<X509_REQ> request(
        certificate ? X509_to_X509_REQ(certificate.get(), nullptr, nullptr) : nullptr, X509_REQ_free);
    // Only the list is freed, not its elements: they belong to the certificate or to
    // `alternative`, and freeing them here would free them twice.
    const Owned<STACK_OF(X509_EXTENSION)> wanted(
        sk_X509_EXTENSION_new_null(), [](STACK_OF(X509_EXTENSION) * list) { sk_X509_EXTENSION_free(list); });
    for (const int nid : {NID_key_usage, NID_ext_key_usage, NID_subject_alt_name})
        if (const int index = request ? X509_get_ext_by_NID(certificate.get(), nid, -1) : -1; index >= 0)
            sk_X509_EXTENSION_push(wanted.get(), X509_get_ext(certificate.get(), index));
    const Owned<X509_EXTENSION> alternative(MakeAlternativeKey(encryptionKey), X509_EXTENSION_free);
    if (alternative) sk_X509_EXTENSION_push(wanted.get(), alternative.get());
    // An encryption key that could not be made into an extension fails the request, so that none
    // goes out without it. The signature is made with `key` alone and proves nothing about the
    // encryption key.
    const bool isSigned = request && key && (encryptionKey.empty() || alternative) &&
                          X509_REQ_add_extensions(request.get(), wanted.get()) &&
                          X509_REQ_sign(request.get(), key.get(), EVP_sha256());
    // A failure at the token is reported first, as it tells the user more than the general error
    // that would follow from it.
    if (use.Failure()) return *use.Failure();
    if (!isSigned) return errors.Failure(NamedText::SmCannotRequest);
    return Encode<X509_REQ>(request.get(), i2d_X509_REQ);
}

}
