/*
 * Turns bytes into CMS and back with OpenSSL, and with zlib for compressed data, whose DER is put
 * together by hand. What comes in is parsed by CmsOf, and what OpenSSL builds goes out through
 * Encode. Decryption lists the matching keys in the order in which to try them, parses the message
 * afresh for each, and starts over with outdated ciphers if the data names one. Verification
 * judges the signers together and leaves trust in their certificates to the caller. The functions
 * that read, sign, encrypt, decrypt or verify hold an ErrorScope, so that OpenSSL's error queue is
 * empty again afterwards.
 */
#include "smime/Cms.h"

#include <zlib.h>

#include <ctime>

#include "crypto/Cms.h"
#include "smime/OpenSsl.h"
#include "smime/TextNames.h"
#include "smime/TimeStamp.h"

namespace mailer::smime {

namespace {

using namespace ssl;
using namespace std::string_literals;
using secure::Signature;
using secure::Verdict;

// A hash counts as sound from 32 bytes on: SHA-256 just passes, while SHA-1 with 20 bytes and
// SHA-224 with 28 do not. The other limits bound the work and memory that a single message can
// demand.
constexpr int kMaxSigners = 8, kShortestSoundHash = 32;
constexpr std::size_t kMaxCarriedCertificates = 32, kMaxUncompressed = 64 << 20;

Owned<CMS_ContentInfo> CmsOf(std::string_view der) {
    return Decode(der, d2i_CMS_ContentInfo, CMS_ContentInfo_free);
}

Error TooLarge() { return {ErrorKind::Invalid, GetLng(NamedText::SmTooLarge)}; }

// The references that OpenSSL hands over belong to the caller, so OwnStack must free them. The
// resize can only shorten the list: 40 certificates become 32, and 3 stay 3.
std::vector<std::string> CarriedBy(CMS_ContentInfo* cms) {
    std::vector<std::string> certificates = ListOf(OwnStack(CMS_get1_certs(cms)).get());
    certificates.resize(std::min(certificates.size(), kMaxCarriedCertificates));
    return certificates;
}

// Unpacks block by block, so that memory grows with the real output. Only a stream that reaches
// its end counts. Damaged or cut input stops with another result, and output that hits the limit
// without an end leaves it at Z_OK; both give nullopt.
std::optional<std::string> Inflate(std::string_view packed) {
    z_stream stream{};
    if (inflateInit(&stream) != Z_OK) return std::nullopt;
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
    stream.avail_in = static_cast<uInt>(packed.size());
    std::string plain;
    int result = Z_OK;
    while (result == Z_OK && plain.size() < kMaxUncompressed) {
        char block[16384];
        stream.next_out = reinterpret_cast<Bytef*>(block);
        stream.avail_out = sizeof block;
        result = inflate(&stream, Z_NO_FLUSH);
        // avail_out is what zlib left unused, so a block with 16000 bytes still free adds 384.
        plain.append(block, sizeof block - stream.avail_out);
    }
    inflateEnd(&stream);
    return result == Z_STREAM_END ? std::optional(std::move(plain)) : std::nullopt;
}

// Builds one DER element from tag, length and content. The loop collects the bytes of the length,
// the highest first. Up to 127 that single byte is enough; above, a byte with its highest bit set
// says how many follow: 5 gives 05, 200 gives 81 C8 and 300 gives 82 01 2C. Empty content skips
// the loop and gets its 00 from the second step.
std::string Element(char tag, const std::string& content) {
    std::string length;
    for (std::size_t rest = content.size(); rest > 0; rest >>= 8)
        length.insert(0, 1, static_cast<char>(rest));
    if (content.size() > 127 || content.empty())
        length.insert(0, 1, static_cast<char>(content.empty() ? 0 : 0x80 | length.size()));
    return tag + length + content;
}

// The result is a whole DER element with tag and length, so it can be joined into a structure or
// searched for in one.
std::string ObjectId(int nid) { return Encode<ASN1_OBJECT>(OBJ_nid2obj(nid), i2d_ASN1_OBJECT); }

// Reads the time that the signer claims among the signed attributes. A missing attribute passes
// through the nested calls as null, so one check covers it. The type is tested before the value is
// used as a time, because the attribute could hold another ASN.1 type.
std::optional<Time> SigningTime(CMS_SignerInfo* info) {
    const ASN1_TYPE* value = X509_ATTRIBUTE_get0_type(
        CMS_signed_get_attr(info, CMS_signed_get_attr_by_NID(info, NID_pkcs9_signingTime, -1)), 0);
    std::tm parts{};
    if (!value || (value->type != V_ASN1_UTCTIME && value->type != V_ASN1_GENERALIZEDTIME) ||
        !ASN1_TIME_to_tm(value->value.asn1_string, &parts))
        return std::nullopt;
    // timegm takes the parts as UTC, where mktime would shift them by the local time zone.
    return Time(std::chrono::seconds(::timegm(&parts)));
}

}

// Bytes that do not parse, and content types that are not named below, give Unknown. For the
// enveloped kinds the answer ends with the kind, since their content needs a key.
CmsContent ReadCmsKind(std::string_view der) {
    const ErrorScope errors;
    const auto cms = CmsOf(der);
    if (!cms) return {};
    const int type = OBJ_obj2nid(CMS_get0_type(cms.get()));
    if (type == NID_pkcs7_enveloped) return {CmsKind::Enveloped};
    if (type == NID_id_smime_ct_authEnvelopedData) return {CmsKind::AuthEnveloped};
    if (type != NID_pkcs7_signed && type != NID_pkcs7_data && type != NID_pkcs7_digest &&
        type != NID_id_smime_ct_compressedData)
        return {};
    CmsContent read{CmsKind::Other};
    if (type == NID_pkcs7_signed) {
        // Without signers, signed data is merely a container for certificates.
        read.kind = sk_CMS_SignerInfo_num(CMS_get0_SignerInfos(cms.get())) > 0 ? CmsKind::Signed
                                                                               : CmsKind::Certificates;
        read.certificates = CarriedBy(cms.get());
    }
    // A detached signature has no octet string inside, so `content` stays unset, which differs
    // from an empty string for empty data. Compressed data that cannot be unpacked leaves it unset
    // too.
    if (ASN1_OCTET_STRING** inside = CMS_get0_content(cms.get()); inside && *inside) {
        const std::string_view bytes(reinterpret_cast<const char*>(ASN1_STRING_get0_data(*inside)),
                                     static_cast<std::size_t>(ASN1_STRING_length(*inside)));
        read.content = type == NID_id_smime_ct_compressedData ? Inflate(bytes) : std::string(bytes);
    }
    return read;
}

Result<std::string> SignCms(std::string_view data, const Identity& signer, const Algorithm& hash,
                            bool isDetached, tokens::TokenUse& use) {
    // Reader passes the length on as an int. The limit of 2^30 keeps it in range, so this check
    // must come first.
    if (data.size() > kMaxCmsSize) return TooLarge();
    const ErrorScope errors;
    // CMS_PARTIAL leaves the structure open, so that a signer with the chosen hash can be added
    // before CMS_final reads the data and signs. CMS_BINARY stops OpenSSL from converting line
    // ends, which would change what is signed. CMS_DETACHED keeps the data out of the result.
    const unsigned flags = CMS_BINARY | CMS_PARTIAL | (isDetached ? CMS_DETACHED : 0);
    const Owned<X509> certificate = CertificateOf(signer.certificate);
    const Owned<EVP_PKEY> key = ReadPrivateKey(signer.key, &use);
    const Owned<CMS_ContentInfo> cms(CMS_sign(nullptr, nullptr, StackOf(signer.chain).get(), nullptr, flags),
                                     CMS_ContentInfo_free);
    const bool isSigned =
        cms && certificate && key &&
        CMS_add1_signer(cms.get(), certificate.get(), key.get(), EVP_get_digestbyname(hash.name), flags) &&
        CMS_final(cms.get(), Reader(data).get(), nullptr, flags);
    // A token's own failure goes first, since OpenSSL sees only a signature that did not work and
    // would hide the cause.
    if (use.Failure()) return *use.Failure();
    if (!isSigned) return errors.Failure(NamedText::SmCannotSign);
    return Encode<CMS_ContentInfo>(cms.get(), i2d_CMS_ContentInfo);
}

Result<std::string> EncryptCms(std::string_view data, const std::vector<std::string>& certificates,
                               const Algorithm& cipher) {
    if (data.size() > kMaxCmsSize) return TooLarge();
    const ErrorScope errors;
    // The data is encrypted once with a random key, which is then wrapped for each certificate.
    // With a GCM cipher OpenSSL builds AuthEnvelopedData instead of EnvelopedData, so the MIME
    // type around it has to follow the cipher.
    const Owned<CMS_ContentInfo> cms(CMS_encrypt(StackOf(certificates).get(), Reader(data).get(),
                                                 EVP_get_cipherbyname(cipher.name), CMS_BINARY),
                                     CMS_ContentInfo_free);
    // A structure without recipients could be opened by nobody, so an empty list counts as a
    // failure.
    if (!cms || certificates.empty()) return errors.Failure(NamedText::SmCannotEncrypt);
    return Encode<CMS_ContentInfo>(cms.get(), i2d_CMS_ContentInfo);
}

// RFC 3274. Distributions build OpenSSL without zlib.
Result<std::string> CompressCms(std::string_view data) {
    constexpr char kOctets = 0x04, kSequence = 0x30, kExplicit = '\xA0';
    // The buffer has room for the worst case. compress() replaces `size` with the length really
    // used, to which the buffer is cut afterwards.
    uLongf size = compressBound(data.size());
    std::string packed(size, '\0');
    if (data.size() > kMaxUncompressed ||
        compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(data.data()),
                 data.size()) != Z_OK)
        return TooLarge();
    packed.resize(size);
    // The suffix s keeps the final zero byte, at which a conversion from a plain literal would
    // stop. The three bytes are the INTEGER 0.
    const std::string version = "\x02\x01\x00"s,
                      algorithm = Element(kSequence, ObjectId(NID_zlib_compression));
    // The elements are built from the inside out, because the length of the content must be known
    // before its header can be written.
    const std::string content =
        Element(kSequence, ObjectId(NID_pkcs7_data) + Element(kExplicit, Element(kOctets, packed)));
    return Element(kSequence, ObjectId(NID_id_smime_ct_compressedData) +
                                  Element(kExplicit, Element(kSequence, version + algorithm + content)));
}

// Gives one result for each signer, or none if the structure cannot be judged: no signers or too
// many, content that is not plain data, or `detached` at odds with the structure. Content inside
// must not be passed over in favour of other data, nor may a detached signature go without its
// data.
std::vector<Signature> VerifyCms(std::string_view der, std::optional<std::string_view> detached,
                                 const std::vector<std::string>& known) {
    const ErrorScope errors;
    const auto cms = CmsOf(der);
    STACK_OF(CMS_SignerInfo)* infos = cms ? CMS_get0_SignerInfos(cms.get()) : nullptr;
    // The count of a null stack is -1, so bytes that do not parse end here too and the later calls
    // never see a null `cms`.
    const int count = sk_CMS_SignerInfo_num(infos);
    if (count <= 0 || count > kMaxSigners || detached.value_or("").size() > kMaxCmsSize ||
        (CMS_is_detached(cms.get()) == 1) != detached.has_value() ||
        OBJ_obj2nid(CMS_get0_eContentType(cms.get())) != NID_pkcs7_data)
        return {};
    const auto others = StackOf(known);
    // Signers are looked up among `known` and the certificates inside. The result is the number
    // found, so a single signer without a certificate turns every verdict into NoKey.
    const bool hasAllSigners = CMS_set1_signers_certs(cms.get(), others.get(), 0) == count;
    // All signatures are checked in one call, so one bad signature makes each of them Bad. No
    // store of trusted roots is given, because the flag leaves out the check of the certificate
    // chain.
    const bool matches =
        CMS_verify(cms.get(), others.get(), nullptr, detached ? Reader(*detached).get() : nullptr, nullptr,
                   CMS_BINARY | CMS_NO_SIGNER_CERT_VERIFY) == 1;

    std::vector<Signature> signatures;
    for (int i = 0; i < count; ++i) {
        CMS_SignerInfo* info = sk_CMS_SignerInfo_value(infos, i);
        X509* certificate = nullptr;
        X509_ALGOR* digest = nullptr;
        CMS_SignerInfo_get0_algs(info, nullptr, &certificate, &digest, nullptr);
        const EVP_MD* hash = EVP_get_digestbyobj(digest->algorithm);
        Signature& signature = signatures.emplace_back();
        // A later verdict has a meaning only if the earlier ones do not apply. An unknown hash
        // counts as weak. MD5 joined with SHA-1 has 36 bytes and would pass the length test, so it
        // is excluded by its type.
        signature.check =
            !hasAllSigners ? Verdict::NoKey
            : !matches     ? Verdict::Bad
            : !hash || EVP_MD_get_size(hash) < kShortestSoundHash || EVP_MD_get_type(hash) == NID_md5_sha1
                ? Verdict::WeakHash
                : Verdict::Valid;
        signature.time = SigningTime(info);
        signature.stamp = ReadTimeStamp(info);
        // Without a certificate only the verdict and the times are filled in. Otherwise the
        // signer's certificate stands first, where callers expect it, and its copy among the
        // carried ones is dropped.
        if (!certificate) continue;
        signature.certificates = {Encode<X509>(certificate, i2d_X509)};
        for (std::string& each : CarriedBy(cms.get()))
            if (each != signature.certificates.front()) signature.certificates.push_back(std::move(each));
        const CertificateFacts facts = FactsOf(signature.certificates.front());
        signature.signer = facts.Owner();
        signature.fingerprint = facts.fingerprint;
        signature.addresses = facts.addresses;
    }
    return signatures;
}

namespace {

// A key that fits a recipient of the message. The references point to strings held elsewhere, so
// the store must outlive the list. They also rule out assignment, which is why the list is ordered
// by copying and not sorted in place.
struct OwnKey {
    // In the order in which they are tried. What needs no question comes first.
    enum class Place { OnlyHere, OnToken, CopyOfToken, OnAbsentToken } place;
    const std::string &certificate, &der;
};

// Returns the keys that can open the content.
std::vector<OwnKey> FindKeysFor(CMS_ContentInfo* cms, const CertificateStore& own, tokens::TokenUse& use) {
    using enum OwnKey::Place;
    std::vector<OwnKey> found;
    for (const std::string& certificate : own.certificates) {
        if (!crypto::IsRecipient(cms, CertificateOf(certificate).get())) continue;
        const std::vector<const std::string*> keys = FindKeys(own, certificate);
        // A key stored as a reference to a token is OnToken. A plain key is OnlyHere if its
        // certificate has no other key, and else CopyOfToken, which is tried after the tokens.
        for (const std::string* key : keys)
            found.push_back({tokens::KeyReference::Read(*key) ? OnToken
                             : keys.size() > 1                ? CopyOfToken
                                                              : OnlyHere,
                             certificate, *key});
    }
    // The drivers are loaded only if the answer matters.
    if (found.size() > 1 && std::ranges::count(found, OnlyHere, &OwnKey::place) == 0)
        for (OwnKey& each : found)
            if (each.place == OnToken && !tokens::IsUsable(tokens::KeyReference::Read(each.der)->token, use))
                each.place = OnAbsentToken;
    // Each pass copies one place and keeps the order within it: token key a, plain key b, token
    // key c become b, a, c.
    std::vector<OwnKey> sorted;
    for (const OwnKey::Place place : {OnlyHere, OnToken, CopyOfToken, OnAbsentToken})
        std::ranges::copy_if(found, std::back_inserter(sorted),
                             [&](const OwnKey& each) { return each.place == place; });
    return sorted;
}

// Tries the keys in turn until one opens the content. A key that fits no recipient is passed over,
// and a token's failure is remembered while the others get their turn. Content that does not
// decrypt ends the search. If no key worked, the first token failure is returned, or NotFound if
// there was none.
Result<std::string> TryToDecrypt(std::string_view der, const CertificateStore& own, tokens::TokenUse& use) {
    const ErrorScope errors;
    std::optional<Error> failure;
    for (const OwnKey& each : FindKeysFor(CmsOf(der).get(), own, use)) {
        const auto cms = CmsOf(der); // A failed key leaves its traces there.
        // A failure left by the previous key would otherwise be blamed on this one.
        use.ForgetFailure();
        const bool isRecipient = CMS_decrypt_set1_pkey(cms.get(), ReadPrivateKey(each.der, &use).get(),
                                                       CertificateOf(each.certificate).get()) == 1;
        // OpenSSL reports success even if an RSA key has failed, and goes on with a random key.
        if (use.Failure()) {
            if (use.Failure()->kind == ErrorKind::Damaged) return errors.Failure(NamedText::SmAltered);
            if (!failure) failure = use.Failure();
            continue; // The user may have lost one of several tokens.
        }
        if (!isRecipient) continue;
        const Owned<BIO> plain = Writer();
        // The key is already set in `cms`, so key and certificate stay null. On failure, whatever
        // has reached `plain` is dropped with it.
        if (CMS_decrypt(cms.get(), nullptr, nullptr, nullptr, plain.get(), CMS_BINARY) != 1)
            return errors.Failure(NamedText::SmAltered);
        return Written(plain);
    }
    return failure.value_or(Error(ErrorKind::NotFound, GetLng(NamedText::SmNoPrivateKey)));
}

}

// Outdated ciphers get a second try only if a key was found, no token failed and the data names
// RC2 or DES. The names are searched for as raw bytes anywhere in the message, so a chance match
// costs just one more try. `isWeak` is written only after that try and otherwise keeps the
// caller's value.
Result<std::string> DecryptCms(std::string_view der, const CertificateStore& own, tokens::TokenUse& use,
                               bool* isWeak) {
    Result<std::string> plain = TryToDecrypt(der, own, use);
    const auto names = [der](int cipher) { return der.find(ObjectId(cipher)) != der.npos; };
    if (plain || plain.error().kind == ErrorKind::NotFound || use.Failure() ||
        (!names(NID_rc2_cbc) && !names(NID_des_cbc)))
        return plain;
    // This must live through the second try, because the ciphers are looked up during it.
    const LegacyCiphers legacy;
    plain = TryToDecrypt(der, own, use);
    if (isWeak) *isWeak = bool(plain);
    return plain;
}

// Digested data needs neither key nor certificate, yet takes the way through building, encoding,
// parsing and hashing.
bool CmsSelfTest() {
    const ErrorScope errors;
    const std::string text(1000, 'x');
    const Owned<CMS_ContentInfo> made(CMS_digest_create(Reader(text).get(), EVP_sha256(), CMS_BINARY),
                                      CMS_ContentInfo_free);
    const auto read = CmsOf(Encode<CMS_ContentInfo>(made.get(), i2d_CMS_ContentInfo));
    const Owned<BIO> content = Writer();
    // The comparison must come last, because CMS_digest_verify is what fills `content`.
    return read && CMS_digest_verify(read.get(), nullptr, content.get(), CMS_BINARY) == 1 &&
           Written(content) == text;
}

}
