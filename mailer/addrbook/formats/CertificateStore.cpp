/*
 * Reads certificates and private keys from outside files, combines them and stores them with a
 * contact as PKCS #12 bytes. CertificateStore::Read turns a PKCS #12 file, a single certificate or
 * a signed PKCS #7 bundle into two lists of DER texts. Merge and Remove change these lists, and
 * Write packs them into one file again. AssignTo hands that file to the contact along with fields
 * that describe the certificates, and AttachCertificate runs the whole path for one added file.
 */
#include "addrbook/formats/CertificateStore.h"

#include <openssl/err.h>
#include <openssl/pkcs12.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <ctime>
#include <functional>
#include <memory>
#include <set>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "crypto/Der.h"
#include "crypto/tokens/Keys.h"

namespace mailer::addrbook {

namespace {

constexpr int kPasswordIterations = 100'000;
// A file names its own iteration counts, and each costs time. The limit applies to the MAC and,
// separately, to the sum over all encrypted parts, which leaves room for 20 derivations of the
// size that Write uses.
constexpr long kMaxIterations = 2'000'000; // accepted from outside

using crypto::Decode;
using crypto::Encode;
using crypto::Owned;

// Frees the elements with the stack, so a bag that has been pushed belongs to the list.
void FreeBags(STACK_OF(PKCS12_SAFEBAG) * bags) { sk_PKCS12_SAFEBAG_pop_free(bags, PKCS12_SAFEBAG_free); }
void FreeSafes(STACK_OF(PKCS7) * safes) { sk_PKCS7_pop_free(safes, PKCS7_free); }

// Keeps OpenSSL's complaints about outside bytes away from the thread's next TLS call.
struct ErrorCleaner {
    // Declared first in a function, it is destroyed last, and so also removes errors left while
    // other objects are freed.
    ~ErrorCleaner() { ERR_clear_error(); }
};

// False means that there was nothing to add, as after a failed encoding. A duplicate is not added
// but counts as success.
bool AddNew(std::vector<std::string>& list, std::string der) {
    if (der.empty()) return false;
    if (std::ranges::find(list, der) == list.end()) list.push_back(std::move(der));
    return true;
}

// Takes the cost of a key derivation from the budget. Returns false if it is too high or unknown.
bool Afford(const X509_ALGOR* algorithm, long& budget) {
    const auto unpack = [](const ASN1_ITEM* item, const X509_ALGOR* of) {
        // Gives null if the parameters do not have the expected form. The count then stays 0 and
        // the algorithm is refused.
        return ASN1_TYPE_unpack_sequence(item, of->parameter);
    };
    // PBES2 keeps the count one level deeper, in the parameters of its key derivation, while the
    // older schemes hold it directly.
    long iterations = 0;
    if (algorithm && OBJ_obj2nid(algorithm->algorithm) == NID_pbes2) {
        const Owned<PBE2PARAM> scheme(static_cast<PBE2PARAM*>(unpack(ASN1_ITEM_rptr(PBE2PARAM), algorithm)),
                                      PBE2PARAM_free);
        // Other derivations, such as scrypt, do not state their cost as an iteration count that
        // could be charged to the budget.
        if (!scheme || OBJ_obj2nid(scheme->keyfunc->algorithm) != NID_id_pbkdf2) return false;
        const Owned<PBKDF2PARAM> derivation(
            static_cast<PBKDF2PARAM*>(unpack(ASN1_ITEM_rptr(PBKDF2PARAM), scheme->keyfunc)),
            PBKDF2PARAM_free);
        if (derivation) iterations = ASN1_INTEGER_get(derivation->iter);
    } else if (algorithm) {
        const Owned<PBEPARAM> scheme(static_cast<PBEPARAM*>(unpack(ASN1_ITEM_rptr(PBEPARAM), algorithm)),
                                     PBEPARAM_free);
        if (scheme) iterations = ASN1_INTEGER_get(scheme->iter);
    }
    // With 2,000,000 left, a count of 1,500,000 passes and leaves 500,000; a following 600,000
    // brings the budget to -100,000 and is refused. A number too large for a long is read as -1
    // and fails the first test.
    return iterations > 0 && (budget -= iterations) >= 0;
}

bool ReadBag(const PKCS12_SAFEBAG* bag, const char* password, long& budget, CertificateStore& store) {
    switch (PKCS12_SAFEBAG_get_nid(bag)) {
        case NID_certBag:
            return AddNew(store.certificates,
                          Encode(Owned<X509>(PKCS12_SAFEBAG_get1_cert(bag), X509_free).get(), i2d_X509));
        case NID_keyBag:
            return AddNew(store.keys, Encode(PKCS12_SAFEBAG_get0_p8inf(bag), i2d_PKCS8_PRIV_KEY_INFO));
        case NID_pkcs8ShroudedKeyBag: {
            const X509_ALGOR* algorithm = nullptr;
            X509_SIG_get0(PKCS12_SAFEBAG_get0_pkcs8(bag), &algorithm, nullptr);
            // Has to come before the decryption, which is where the iterations are spent.
            if (!Afford(algorithm, budget)) return false;
            const Owned<PKCS8_PRIV_KEY_INFO> key(PKCS12_decrypt_skey(bag, password, -1),
                                                 PKCS8_PRIV_KEY_INFO_free);
            return AddNew(store.keys, Encode(key.get(), i2d_PKCS8_PRIV_KEY_INFO));
        }
        default:
            // Other bags, such as revocation lists, are passed over without failing the file.
            return true;
    }
}

std::optional<CertificateStore> ReadPkcs12(PKCS12* p12, const char* password) {
    const ASN1_INTEGER* iterations = nullptr;
    PKCS12_get0_mac(nullptr, nullptr, nullptr, &iterations, p12);
    // Checked before PKCS12_verify_mac runs that many iterations. The lower bound catches counts
    // that do not fit a long, for which ASN1_INTEGER_get returns -1. Without a MAC the pointer
    // stays null.
    if (iterations && (ASN1_INTEGER_get(iterations) < 0 || ASN1_INTEGER_get(iterations) > kMaxIterations))
        return std::nullopt;
    // Length -1 lets OpenSSL measure the text, while null with length 0 stands for no password at
    // all. A file without a MAC goes on, and a wrong password then shows only in decryption.
    if (PKCS12_mac_present(p12) && !PKCS12_verify_mac(p12, password, password ? -1 : 0)) return std::nullopt;
    const Owned<STACK_OF(PKCS7)> safes(PKCS12_unpack_authsafes(p12), FreeSafes);
    if (!safes) return std::nullopt;
    CertificateStore store;
    // One budget covers the encrypted safes and the encrypted keys inside them, but each password
    // tried starts with a new one.
    long budget = kMaxIterations;
    for (int i = 0; i < sk_PKCS7_num(safes.get()); ++i) {
        PKCS7* safe = sk_PKCS7_value(safes.get(), i);
        if (PKCS7_type_is_encrypted(safe) &&
            (!safe->d.encrypted || !Afford(safe->d.encrypted->enc_data->algorithm, budget)))
            return std::nullopt;
        const Owned<STACK_OF(PKCS12_SAFEBAG)> bags(PKCS7_type_is_data(safe)
                                                       ? PKCS12_unpack_p7data(safe)
                                                       : PKCS12_unpack_p7encdata(safe, password, -1),
                                                   FreeBags);
        if (!bags) return std::nullopt;
        // One unreadable bag rejects the whole attempt, so that Read goes on to the next password
        // instead of returning a store that lacks a key.
        for (int j = 0; j < sk_PKCS12_SAFEBAG_num(bags.get()); ++j)
            if (!ReadBag(sk_PKCS12_SAFEBAG_value(bags.get(), j), password, budget, store))
                return std::nullopt;
    }
    return store;
}

// Describe ends its entries with a line break, so a name that spans several lines is joined with
// spaces first.
std::string OneLine(std::string_view text) { return Join(SplitLines(CleanUtf8(text)), " "); }

// Without this flag, characters beyond ASCII stay readable as UTF-8 instead of being escaped byte
// by byte.
constexpr unsigned long kNameFormat = XN_FLAG_RFC2253 & ~ASN1_STRFLGS_ESC_MSB;

template <class Print>
std::string Printed(Print print) {
    const Owned<BIO> out(BIO_new(BIO_s_mem()), BIO_vfree);
    print(out.get());
    char* text = nullptr;
    const long size = BIO_get_mem_data(out.get(), &text);
    // The memory BIO owns the text, so it is copied before `out` is freed.
    return CleanUtf8({text, static_cast<std::size_t>(size)});
}

std::string NameText(const X509_NAME* name) {
    return OneLine(Printed([&](BIO* out) { X509_NAME_print_ex(out, name, 0, kNameFormat); }));
}

std::string CommonName(const X509_NAME* name) {
    const X509_NAME_ENTRY* entry =
        X509_NAME_get_entry(name, X509_NAME_get_index_by_NID(name, NID_commonName, -1));
    // Without a common name the index is negative and the entry null, so the full name is used. If
    // there are several, the first is taken.
    if (!entry) return NameText(name);
    return OneLine(Printed([&](BIO* out) {
        ASN1_STRING_print_ex(out, X509_NAME_ENTRY_get_data(entry), ASN1_STRFLGS_UTF8_CONVERT);
    }));
}

bool IsKeyOf(const std::string& keyDer, const std::string& certificateDer) {
    const auto key = tokens::ReadPrivateKey(keyDer);
    const auto certificate = Decode(certificateDer, d2i_X509, X509_free);
    // X509_check_private_key compares the public halves. A key or certificate that cannot be read
    // matches nothing.
    return key && certificate && X509_check_private_key(certificate.get(), key.get()) == 1;
}

bool HasKey(const CertificateStore& store, const std::string& certificateDer) {
    return std::ranges::any_of(store.keys,
                               [&](const std::string& key) { return IsKeyOf(key, certificateDer); });
}

void Describe(const CertificateStore& store, TAddressItem& contact) {
    std::set<std::string> emails;
    std::string subjects, issuers, serials;
    for (const std::string& der : store.certificates) {
        const Owned<X509> certificate = Decode(der, d2i_X509, X509_free);
        // Skipped for all three lists alike, so that the n-th subject, issuer and serial belong to
        // the same certificate.
        if (!certificate) continue;
        const ASN1_INTEGER* serial = X509_get0_serialNumber(certificate.get());
        subjects += NameText(X509_get_subject_name(certificate.get())) + "\r";
        issuers += NameText(X509_get_issuer_name(certificate.get())) + "\r";
        // The prefix marks certificates whose private key is in the store: a serial of the single
        // byte 0x12 gives P12 with a key and 12 without.
        serials += (HasKey(store, der) ? "P" : "") +
                   HexOfBytes({reinterpret_cast<const char*>(ASN1_STRING_get0_data(serial)),
                               static_cast<std::size_t>(ASN1_STRING_length(serial))}) +
                   "\r";
        const Owned<STACK_OF(OPENSSL_STRING)> list(X509_get1_email(certificate.get()), X509_email_free);
        for (int i = 0; i < sk_OPENSSL_STRING_num(list.get()); ++i)
            emails.insert(ToLowerAscii(OneLine(sk_OPENSSL_STRING_value(list.get(), i))));
    }
    contact.SetField(Field::CertificateSubjects, subjects);
    contact.SetField(Field::CertificateIssuers, issuers);
    contact.SetField(Field::CertificateSerials, serials);
    // A break on both sides of each address lets a search match whole addresses only: a and b give
    // "\ra\rb\r". The set has already removed duplicates, including those that differ only in
    // ASCII case.
    contact.SetField(Field::CertificateEmails, emails.empty() ? "" : "\r" + Join(emails, "\r") + "\r");
}

}

CertificateStore::~CertificateStore() {
    for (std::string& key : keys) Wipe(key);
}

std::optional<CertificateStore> CertificateStore::Read(std::string_view bytes, const std::string& password) {
    const ErrorCleaner cleaner;
    CertificateStore store;
    // The password matters only for PKCS #12, and is tried after both forms of an absent one.
    if (const auto p12 = Decode(bytes, d2i_PKCS12, PKCS12_free)) {
        // Programs disagree on whether "no password" is an empty text or none at all.
        for (const char* tried : {"", static_cast<const char*>(nullptr), password.c_str()})
            if (auto read = ReadPkcs12(p12.get(), tried)) return read;
    } else if (const auto certificate = Decode(bytes, d2i_X509, X509_free)) {
        AddNew(store.certificates, Encode(certificate.get(), i2d_X509));
    } else if (const auto p7 = Decode(bytes, d2i_PKCS7, PKCS7_free);
               p7 && PKCS7_type_is_signed(p7.get()) && p7->d.sign) {
        // For a bundle without a certificate list sk_X509_num returns -1, and the loop does not
        // run.
        for (int i = 0; i < sk_X509_num(p7->d.sign->cert); ++i)
            AddNew(store.certificates, Encode<X509>(sk_X509_value(p7->d.sign->cert, i), i2d_X509));
    }
    // A PKCS #12 file that no password opened also ends here, with an empty list, and gives
    // nothing.
    return store.certificates.empty() ? std::nullopt : std::optional(store);
}

// Returns an empty text on failure, for instance if a certificate or key cannot be decoded.
std::string CertificateStore::Write(const std::string& password) const {
    const ErrorCleaner cleaner;
    // Without a password, cipher -1 puts the keys into plain key bags, and one iteration is enough
    // for the MAC, as there is no secret to stretch.
    const int cipher = password.empty() ? -1 : NID_aes_256_cbc;
    const int iterations = password.empty() ? 1 : kPasswordIterations;
    const Owned<STACK_OF(PKCS12_SAFEBAG)> bags(sk_PKCS12_SAFEBAG_new_null(), FreeBags);
    const Owned<STACK_OF(PKCS7)> safes(sk_PKCS7_new_null(), FreeSafes);
    // The OpenSSL functions take the address of a list pointer so that they can create a missing
    // list. These lists exist, so the pointers stay the same and `bags` and `safes` remain the
    // owners.
    STACK_OF(PKCS12_SAFEBAG)* bagList = bags.get();
    STACK_OF(PKCS7)* safeList = safes.get();
    for (const std::string& der : certificates) {
        const auto certificate = Decode(der, d2i_X509, X509_free);
        if (!certificate || !PKCS12_add_cert(&bagList, certificate.get())) return {};
    }
    for (const std::string& der : keys) {
        if (tokens::KeyReference::Read(der)) {
            // A reference to a key on a token is stored in its PKCS #8 form as it is, even if a
            // password is given. The new bag takes ownership of the structure, hence release().
            PKCS12_SAFEBAG* bag = PKCS12_SAFEBAG_create0_p8inf(
                Decode(der, d2i_PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free).release());
            if (!bag || !sk_PKCS12_SAFEBAG_push(bagList, bag)) return {};
            continue;
        }
        const auto key = Decode(der, d2i_AutoPrivateKey, EVP_PKEY_free);
        if (!key || !PKCS12_add_key(&bagList, key.get(), 0, iterations, cipher, password.c_str())) return {};
    }
    // The -1 leaves the safe as a whole unencrypted: a password encrypts the keys one by one,
    // while the certificates can be read without it.
    if (!PKCS12_add_safe(&safeList, bagList, -1, 0, nullptr)) return {};
    const Owned<PKCS12> p12(PKCS12_add_safes(safeList, 0), PKCS12_free);
    if (!p12 || !PKCS12_set_mac(p12.get(), password.c_str(), -1, nullptr, 0, iterations, nullptr)) return {};
    return Encode(p12.get(), i2d_PKCS12);
}

CertificateStore CertificateStore::WithoutReferences() const {
    CertificateStore store = *this;
    std::erase_if(store.keys,
                  [](const std::string& key) { return tokens::KeyReference::Read(key).has_value(); });
    return store;
}

CertificateSummary CertificateStore::Summarize(std::size_t index) const {
    using namespace std::chrono;
    const ErrorCleaner cleaner;
    // A bad index throws here, before it is used unchecked below.
    const auto certificate = Decode(certificates.at(index), d2i_X509, X509_free);
    if (!certificate) return {};
    const X509_NAME *subject = X509_get_subject_name(certificate.get()),
                    *issuer = X509_get_issuer_name(certificate.get());
    std::tm end{};
    ASN1_TIME_to_tm(X509_get0_notAfter(certificate.get()), &end);
    // Certificate times are in UTC, so timegm is needed; mktime would shift them by the local time
    // zone. A root is recognized by equal names alone, without checking its signature.
    return {.subject = CommonName(subject),
            .issuer = CommonName(issuer),
            .expires = sys_seconds(seconds(timegm(&end))),
            .isRoot = X509_NAME_cmp(subject, issuer) == 0,
            .hasKey = HasKey(*this, certificates[index]),
            .details = Printed([&](BIO* out) { X509_print_ex(out, certificate.get(), kNameFormat, 0); })};
}

void CertificateStore::Merge(const CertificateStore& other) {
    for (const std::string& der : other.certificates) AddNew(certificates, der);
    for (const std::string& der : other.keys) {
        const auto reference = tokens::KeyReference::Read(der);
        if (!reference) {
            AddNew(keys, der);
            continue;
        }
        // A new reference replaces earlier ones to the same public key, even if their DER differs.
        // Merging R2 into K1, R1 gives R2, K1 if both references name one key.
        std::erase_if(keys, [&](const std::string& each) {
            const auto earlier = tokens::KeyReference::Read(each);
            return earlier && earlier->publicKey == reference->publicKey;
        });
        keys.insert(keys.begin(), der);
    }
}

void CertificateStore::Remove(std::size_t index) {
    const ErrorCleaner cleaner;
    // Copied because the erased text is still needed to find its keys.
    const std::string removed = certificates.at(index);
    certificates.erase(certificates.begin() + static_cast<std::ptrdiff_t>(index));
    // A key goes only if no remaining certificate uses it, since a renewed certificate may share
    // the key of the old one.
    for (std::string& key : keys)
        if (IsKeyOf(key, removed) &&
            std::ranges::none_of(certificates, std::bind_front(IsKeyOf, std::cref(key))))
            Wipe(key);
    // Relies on Wipe leaving an empty text behind.
    std::erase(keys, "");
}

bool CertificateStore::AssignTo(TAddressItem& contact) const {
    const ErrorCleaner cleaner;
    std::string written = certificates.empty() ? "" : Write();
    // Empty bytes mean a failure only if there was something to write; the contact is left
    // unchanged then. An empty store assigns empty bytes on purpose.
    if (written.empty() && !certificates.empty()) return false;
    contact.certificate.pending = std::move(written);
    Describe(*this, contact);
    return true;
}

bool AttachCertificate(TAddressItem& contact, std::string_view store, std::string_view bytes,
                       const std::string& password) {
    const ErrorCleaner cleaner;
    auto merged = store.empty() ? CertificateStore() : CertificateStore::Read(store, password);
    const auto added = CertificateStore::Read(bytes, password);
    // A PKCS #12 file that none of the passwords opens is attached as it is, but only to a contact
    // that has no store yet, because its contents cannot be merged. The descriptive fields are not
    // touched.
    if (!added && store.empty() && Decode(bytes, d2i_PKCS12, PKCS12_free)) {
        contact.certificate.pending = bytes;
        return true;
    }
    // If either side cannot be read, the call succeeds only when the same bytes are attached once
    // more, as with a locked file added twice.
    if (!merged || !added) return !store.empty() && store == bytes;
    const std::size_t known = merged->certificates.size() + merged->keys.size();
    merged->Merge(*added);
    if (merged->certificates.size() + merged->keys.size() == known) return true;
    return merged->AssignTo(contact);
}

}
