/*
 * Gives plug-ins S/MIME signing, encryption, decryption and verification over streams, and imports
 * certificates. An operation reads its whole input on the plug-in's thread, runs the engine inside
 * Environment::Blocking, and writes the output only after success. Verification instead hands back
 * an object that keeps the signatures found and works out statuses and certificate fields when
 * asked. Import looks the certificate up, asks for consent if it is a root, and then stores it as
 * a trusted root or in the address book.
 */
#include "plugins/Crypto.h"

#include <algorithm>

#include "core/Ascii.h"
#include "crypto/Hash.h"
#include "message/rfc822/AddressList.h"
#include "plugins/library/Streams.h"
#include "smime/Certificates.h"
#include "smime/OpenSsl.h"
#include "smime/SmimeEngine.h"

namespace mailer::plugins {

namespace {

using secure::Signature;

// Copies the value's memory as it stands, so numbers and times reach the plug-in in binary and in
// the machine's byte order, not as text. With a four-byte Int on a little-endian machine, 2048
// becomes the bytes 00 08 00 00. Use it only for plain values without pointers or padding.
template <class T>
std::string BytesOf(T value) {
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

// Parses each line as an address list of its own, so a line may hold several addresses: a line
// with two and a line with one give three. Order and duplicates are kept.
std::vector<std::string> AddressesOf(const std::string& lines) {
    std::vector<std::string> addresses;
    for (const std::string_view line : SplitLines(lines))
        for (const TRFCAddressItem& item : TRFCAddressList(line)) addresses.push_back(item.GetAddress());
    return addresses;
}

// There is no sender to compare with, so a signature is valid if its certificate is trusted for any address.
secure::Verdict VerdictOf(const Signature& signature) {
    // Judging the signature against the addresses of its own certificate makes the address
    // comparison neutral. The certified addresses come first, and the others serve only if there
    // are none.
    return signature.JudgeFor(signature.certified.empty() ? signature.addresses : signature.certified);
}

// Folds the verdicts into the four states that plug-ins know. A verdict not named here, including
// one added later, becomes kCannotVerify, so it never passes as valid.
Int StatusOf(secure::Verdict verdict) {
    using enum secure::Verdict;
    if (verdict == Valid) return kvx::kSignatureValid;
    if (verdict == Expired) return kvx::kSignerExpired;
    return verdict == Bad || verdict == Revoked ? kvx::kSignatureInvalid : kvx::kCannotVerify;
}

// Returns the relative names one on each line, or only the values of one kind.
std::string NameText(const X509_NAME* name, int only = NID_undef) {
    // With NID_undef each entry becomes a line of its own, as in "CN=Ann\r\nO=Example\r\n". With
    // one kind only the values remain, so two matching units give "Sales, Berlin", and no match
    // gives an empty text.
    std::vector<std::string> lines;
    for (int i = 0; i < X509_NAME_entry_count(name); ++i) {
        const X509_NAME_ENTRY* entry = X509_NAME_get_entry(name, i);
        const int kind = OBJ_obj2nid(X509_NAME_ENTRY_get_object(entry));
        unsigned char* bytes = nullptr;
        // OpenSSL allocates the UTF-8 copy, which must be released with OPENSSL_free after it is
        // copied. On failure the length is negative and the pointer stays null; the value is then
        // empty, and freeing null does nothing.
        const int length = ASN1_STRING_to_UTF8(&bytes, X509_NAME_ENTRY_get_data(entry));
        const std::string value = length > 0 ? std::string(bytes, bytes + length) : "";
        OPENSSL_free(bytes);
        if (only == NID_undef)
            lines.push_back(std::string(OBJ_nid2sn(kind)) + "=" + secure::CleanName(value) + "\r\n");
        else if (kind == only)
            lines.push_back(secure::CleanName(value));
    }
    return Join(lines, only == NID_undef ? "" : ", ");
}

// Returns nothing both for a certificate that cannot be parsed and for an unknown field; Write
// turns either into kInvalidArgument. Most fields are text, but the two validity times and the key
// size are binary values, and kCertificateData is the DER itself.
std::optional<std::string> CertificateField(const std::string& der, Int field) {
    const smime::ssl::ErrorScope errors;
    const auto certificate = smime::ssl::CertificateOf(der);
    if (!certificate) return std::nullopt;
    const smime::CertificateFacts facts = smime::FactsOf(der);
    // Both names point into the certificate, so they must not be freed and are valid only while
    // `certificate` lives.
    const X509_NAME *subject = X509_get_subject_name(certificate.get()),
                    *issuer = X509_get_issuer_name(certificate.get());
    switch (field) {
        case kvx::kSerialNumber:
            return facts.serial;
        case kvx::kIssuerCommonName:
            return NameText(issuer, NID_commonName);
        case kvx::kIssuer:
            return NameText(issuer);
        case kvx::kValidFrom:
            return BytesOf(FileTimeOf(facts.validFrom));
        case kvx::kValidTo:
            return BytesOf(FileTimeOf(facts.validUntil));
        case kvx::kCertificateSubject:
            return NameText(subject);
        case kvx::kSubjectCommonName:
            return NameText(subject, NID_commonName);
        case kvx::kCertificateAddress:
            return Join(facts.addresses, ", ");
        case kvx::kCertificateData:
            return der;
        case kvx::kSubjectOrganization:
            return NameText(subject, NID_organizationName);
        case kvx::kIssuerOrganization:
            return NameText(issuer, NID_organizationName);
        case kvx::kSha1Fingerprint:
            return HexOfBytes(crypto::Hash(crypto::HashKind::Sha1, der));
        case kvx::kSha256Fingerprint:
            return HexOfBytes(crypto::Hash(crypto::HashKind::Sha256, der));
        case kvx::kKeyBits:
            return BytesOf<Int>(EVP_PKEY_get_bits(X509_get0_pubkey(certificate.get())));
    }
    return std::nullopt;
}

// Keeps its own signatures, which do not change after construction. Verdicts are not stored but
// judged anew on each query.
class TVerifyResult final : public Implements<kvx::IKVXVerifyResult> {
public:
    explicit TVerifyResult(std::vector<Signature> signatures) : signatures_(std::move(signatures)) {}

    // The worst signature decides, and data without one is invalid.
    Code GetStatus(Int* status) override {
        return GiveValue(status, [&] {
            auto worst = signatures_.empty() ? secure::Verdict::Bad : secure::Verdict::Valid;
            // Taking the maximum relies on the verdicts being ordered from best to worst, with
            // Valid lowest. A new verdict must therefore be placed by severity. For example, one
            // Valid and one Revoked signature give Revoked, which StatusOf reports as
            // kSignatureInvalid.
            for (const Signature& signature : signatures_) worst = std::max(worst, VerdictOf(signature));
            return StatusOf(worst);
        });
    }
    Code GetSignerCount(Int* count) override {
        return GiveValue(count, [&] { return Int(signatures_.size()); });
    }
    Code GetSignerInfo(Int index, Int field, kvx::ISequentialStream* output) override {
        return Write(index, output, [&](const Signature& signature) -> std::optional<std::string> {
            switch (field) {
                case kvx::kSignerCertificate:
                    return CertificateOf(signature);
                case kvx::kSignerStatus:
                    return BytesOf(StatusOf(VerdictOf(signature)));
                case kvx::kSignerIndex:
                    return BytesOf(index);
                case kvx::kSigningTime:
                    // A signature without a signing time yields a zero time rather than an error,
                    // so the plug-in still receives a value of the usual size.
                    return BytesOf(signature.time ? FileTimeOf(*signature.time) : 0);
            }
            return std::nullopt;
        });
    }
    Code GetCertificateField(Int index, Int field, std::intptr_t, std::intptr_t,
                             kvx::ISequentialStream* output) override {
        return Write(index, output, [&](const Signature& signature) {
            return CertificateField(CertificateOf(signature), field);
        });
    }

private:
    // The first certificate is taken as the signer's own. Without one the result is empty.
    static std::string CertificateOf(const Signature& signature) {
        return signature.certificates.empty() ? "" : signature.certificates.front();
    }

    // Shared path of both queries: checks the index before the signature is touched, lets `read`
    // produce the bytes, and writes them. A bad index and a field that `read` does not know both
    // answer kInvalidArgument, with nothing written.
    template <class Read>
    Code Write(Int index, kvx::ISequentialStream* output, Read read) const {
        return Guard([&] {
            const auto bytes = IsIndexOf(index, signatures_) ? read(signatures_[index]) : std::nullopt;
            return bytes ? WriteAll(output, *bytes) : kvx::kInvalidArgument;
        });
    }

    const std::vector<Signature> signatures_;
};

class TKVXCrypto final : public Implements<kvx::IKVXCrypto> {
public:
    TKVXCrypto(Environment& environment, smime::SmimeEngine& engine)
        : environment_(environment), engine_(engine) {}

    Code Sign(const char* signers, kvx::IStream* input, std::intptr_t, kvx::ISequentialStream* output,
              kvx::IUnknown* context) override {
        return Transform(input, output, context, [&](const std::string& data, const TUser& account) {
            // Without any listed signer the account's own From address is used, so a plug-in may
            // leave the list empty.
            const std::vector<std::string> listed = AddressesOf(TextOf(signers));
            return engine_.Sign(data, listed.empty() ? OwnAddress(account) : listed, account, false);
        });
    }
    Code Encrypt(const char* recipients, const char* moreRecipients, std::intptr_t, kvx::IStream* input,
                 kvx::ISequentialStream* output, kvx::IUnknown* context) override {
        return Transform(input, output, context, [&](const std::string& data, const TUser& account) {
            // The line break keeps the last recipient of the first list apart from the first of
            // the second; without it the two would run together. The own address is passed
            // separately from the recipients.
            return engine_.Encrypt(data, AddressesOf(TextOf(recipients) + "\n" + TextOf(moreRecipients)),
                                   OwnAddress(account), account);
        });
    }
    Code Decrypt(kvx::IStream* input, kvx::ISequentialStream* output, kvx::IUnknown* context) override {
        return Transform(input, output, context, [&](const std::string& data, const TUser& account) {
            return engine_.Decrypt(data, &account);
        });
    }
    // Answers with a result object even if the signatures are bad or there are none; their state
    // must be read from GetStatus. Null is produced only if a stream cannot be read, no account is
    // found or the blocking call does not succeed.
    Code Verify(kvx::IStream* signature, kvx::IStream* content, kvx::IKVXVerifyResult** result,
                kvx::IUnknown* context) override {
        return Give(result, [&]() -> Held<kvx::IKVXVerifyResult> {
            const Result<std::string> der = ReadRest(signature),
                                      data = content ? ReadRest(content) : std::string();
            if (!der || !data || !AccountFor(context)) return nullptr;
            std::vector<Signature> signatures;
            const Code code = environment_.Blocking([&] {
                // The content pointer, not the length of the data, decides what the engine is
                // told. A null stream means that no separate content exists, whereas an empty
                // stream is passed on as content of zero bytes.
                signatures =
                    engine_.Verify(*der, content ? std::optional<std::string_view>(*data) : std::nullopt);
                return kvx::kOk;
            });
            return code == kvx::kOk ? MakeObject<TVerifyResult>(std::move(signatures)) : nullptr;
        });
    }

private:
    static std::vector<std::string> OwnAddress(const TUser& account) {
        return {account.Get(AccountProperty::FromAddress)};
    }

    // Without a context the default account is used. The result may be null, so callers check it
    // before use.
    Ref<TUser> AccountFor(kvx::IUnknown* context) const {
        return context ? AccountOf(context) : environment_.store.Accounts().Default();
    }

    // The plug-in's streams are used on its own thread; the engine may have to ask the user.
    template <class Operation>
    Code Transform(kvx::IStream* input, kvx::ISequentialStream* output, kvx::IUnknown* context,
                   Operation operation) {
        return Guard([&] {
            const Ref<TUser> account = AccountFor(context);
            // Both streams belong to the plug-in's thread, so the input is read completely before
            // Blocking and the output is written after it.
            Result<std::string> data = ReadRest(input);
            if (!account || !data) return kvx::kFail;
            const Code code =
                environment_.Blocking([&] { return CodeOf(data = operation(*data, *account)); });
            return code == kvx::kOk ? WriteAll(output, *data) : code;
        });
    }

    Environment& environment_;
    smime::SmimeEngine& engine_;
};

}

Held<kvx::IKVXCrypto> MakeCrypto(Environment& environment, smime::SmimeEngine& engine) {
    return MakeObject<TKVXCrypto>(environment, engine);
}

Code ImportCertificate(Environment& environment, smime::SmimeEngine& engine, const std::string& certificate,
                       const std::function<bool()>& confirmRoot) {
    const smime::CertificateFacts facts = smime::FactsOf(certificate);
    // An empty fingerprint marks bytes from which no certificate could be read, so they are
    // refused before any store is consulted.
    if (facts.fingerprint.empty()) return kvx::kInvalidArgument;
    smime::CertificateSources& sources = engine.Sources();
    // The lookup comes before the question, so the user is not asked about a root that is already
    // there. kFalse is not kOk, so a known certificate leaves at the next line, as does a failed
    // call.
    const Code known =
        environment.Blocking([&] { return sources.IsKnown(certificate) ? kvx::kFalse : kvx::kOk; });
    if (known != kvx::kOk) return known;
    // Both conditions are needed for a root. A self-issued certificate that is no authority goes
    // to the address book without a question and does not become a trusted root.
    const bool isRoot = facts.isSelfIssued && facts.isAuthority;
    // Runs on the calling thread, outside Blocking. A refusal answers kFail and leaves the stores
    // as they were.
    if (isRoot && !confirmRoot()) return kvx::kFail;
    return environment.Blocking([&] {
        return isRoot ? CodeOf(sources.AddTrustedRoot(certificate))
                      : CodeOf(sources.AddToAddressBook(certificate, nullptr));
    });
}

}
