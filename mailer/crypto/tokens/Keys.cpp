/*
 * Lets OpenSSL work with private keys held on a PKCS #11 token. ReadPrivateKey recognises a
 * KeyReference in a PKCS #8 structure, and MakeKey builds from its public key an EVP_PKEY with
 * replaced RSA or EC methods. When OpenSSL signs, decrypts or derives, such a method packs its
 * input into a function, which UseKey runs in a token session through Work::RunForKey. The key
 * carries a plain pointer to a KeyAtWork that the TokenUse keeps, so the TokenUse must live as
 * long as the key is used.
 */
#define OPENSSL_SUPPRESS_DEPRECATED // Only the older interface lets a key work elsewhere; 3.0 has no other.

#include "crypto/tokens/Keys.h"

#include <openssl/ec.h>
#include <openssl/err.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include "core/Ascii.h"
#include "crypto/tokens/Session.h"

namespace mailer::tokens {

namespace {

using crypto::Decode;
using crypto::Encode;
using crypto::Owned;

// Write stores this identifier and Read compares it as dotted text, so changing a digit makes
// stored references unrecognisable.
constexpr char kReferenceType[] = "2.25.168824148926066549554188639994807572100"; // from a random UUID
constexpr CK_BBOOL kTrue = CK_TRUE, kFalse = CK_FALSE;

}

// What a key needs to work on its token.
struct KeyAtWork {
    KeyReference reference;
    // Not owned: the TokenUse holds this object in keys_, and an owning pointer back would form a
    // cycle.
    TokenUse& use;
};
// Each entry is allocated separately, so its address stays the same when keys_ grows. OpenSSL
// keeps that address.
KeyAtWork& TokenUse::Keep(KeyAtWork key) {
    return *keys_.emplace_back(std::make_shared<KeyAtWork>(std::move(key)));
}

namespace {

struct KeyHandle {
    CK_OBJECT_HANDLE object;
    bool asksAlways; // Each operation needs the PIN again.
};

// Whether the token checks the PIN in a step of the operation, for a key that wants it each time.
enum class PinStep { InOperation, None };

// Returns the output of `work`, which must own everything that it uses. Returns null after a failure.
std::shared_ptr<const std::string> UseKey(
    const void* data, PinStep step,
    const std::function<CK_RV(const Session&, KeyHandle, std::string& output)>& work) {
    const auto& [reference, use] = *static_cast<const KeyAtWork*>(data);
    // Shared with the operation, so the string exists as long as either side still holds it.
    const std::shared_ptr<std::string> output = SharedSecret();
    // The id is copied, because the operation must not depend on the KeyAtWork behind `data`.
    const auto operation = [=, id = reference.id](const Session& session) -> CK_RV {
        constexpr CK_OBJECT_CLASS kPrivateKey = CKO_PRIVATE_KEY;
        std::vector<CK_OBJECT_HANDLE> found;
        // No match counts as an invalid handle, so found.front() is reached only with an object.
        const auto find = [&]() -> CK_RV {
            const CK_RV result =
                session.Find({Attribute(CKA_CLASS, kPrivateKey), Attribute(CKA_ID, id)}, found);
            return result == CKR_OK && found.empty() ? CKR_KEY_HANDLE_INVALID : result;
        };
        CK_RV result = find();
        if (result != CKR_OK) return result;
        std::string value;
        // A token that cannot report this attribute is treated as not asking each time.
        const bool asksAlways = session.Read(found.front(), CKA_ALWAYS_AUTHENTICATE, value) == CKR_OK &&
                                value == std::string(1, CK_TRUE);
        // Returned before any operation is started, so none is left open in the session.
        if (asksAlways && !session.pin) return kNeedsPin;
        if (asksAlways && step == PinStep::None) {
            // Only a new login checks the PIN. It invalidates the handle.
            session.driver.C_Logout(session.handle);
            // The context-specific login that Perform uses needs an operation already begun by an
            // Init call. C_DeriveKey has none, so the ordinary user login takes its place.
            result = session.pin->LogIn(session.driver, session.handle, CKU_USER);
            if (result == CKR_OK) result = find();
            if (result != CKR_OK) return result;
        }
        return work(session, {found.front(), asksAlways}, *output);
    };
    return Work::RunForKey(reference.token, use, operation) ? output : nullptr;
}

// Signs or decrypts. `output` has the size of the largest result.
CK_RV Perform(const Session& session, KeyHandle key, CK_MECHANISM_TYPE type,
              CK_RV (*start)(CK_SESSION_HANDLE, CK_MECHANISM*, CK_OBJECT_HANDLE),
              CK_RV (*finish)(CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG*),
              std::string_view input, std::string& output) {
    CK_MECHANISM mechanism{type, nullptr, 0};
    CK_RV result = start(session.handle, &mechanism, key.object);
    // PKCS #11 accepts this login only between the Init call and the operation itself, so it can
    // move neither up nor down.
    if (result == CKR_OK && key.asksAlways)
        result = session.pin->LogIn(session.driver, session.handle, CKU_CONTEXT_SPECIFIC);
    if (result != CKR_OK) return result;
    // On entry this is the room in `output`, on return the length used. Decrypting a 32-byte
    // content key with RSA-2048 starts with 256 and ends with 32, and the string is cut to that.
    CK_ULONG size = output.size();
    result = finish(session.handle, reinterpret_cast<CK_BYTE*>(const_cast<char*>(input.data())), input.size(),
                    reinterpret_cast<CK_BYTE*>(output.data()), &size);
    if (result == CKR_OK) output.resize(size);
    return result;
}

std::string_view View(const unsigned char* bytes, int size) {
    return {reinterpret_cast<const char*>(bytes), static_cast<std::size_t>(size)};
}
// OpenSSL's buffers belong to its caller, so the work gets a copy of its own.
std::shared_ptr<const std::string> Copy(const unsigned char* bytes, int size) {
    return SharedSecret(std::string(View(bytes, size)));
}

// ---- RSA

int UseRsa(bool signs, int size, const unsigned char* from, unsigned char* to, RSA* rsa, int padding) {
    // Other paddings have no mechanism here. For PSS, OpenSSL pads the block itself and then asks
    // for RSA_NO_PADDING.
    if (padding != RSA_PKCS1_PADDING && padding != RSA_NO_PADDING) return -1;
    // The size of the modulus, 256 bytes for RSA-2048, bounds every result. It is read now so that
    // the work need not touch `rsa`.
    const auto work = [=, input = Copy(from, size), limit = static_cast<std::size_t>(RSA_size(rsa))](
                          const Session& session, KeyHandle key, std::string& output) {
        CK_FUNCTION_LIST& driver = session.driver;
        output.assign(limit, '\0');
        // With CKM_RSA_PKCS the token adds or removes the padding; CKM_RSA_X_509 is the bare
        // operation on a full block.
        return Perform(session, key, padding == RSA_PKCS1_PADDING ? CKM_RSA_PKCS : CKM_RSA_X_509,
                       signs ? driver.C_SignInit : driver.C_DecryptInit,
                       signs ? driver.C_Sign : driver.C_Decrypt, *input, output);
    };
    const std::shared_ptr<const std::string> output =
        UseKey(RSA_get_app_data(rsa), PinStep::InOperation, work);
    if (!output) return -1;
    std::ranges::copy(*output, to);
    return static_cast<int>(output->size());
}

// Starts from OpenSSL's own method, so public-key operations stay in software. It is made once and
// never freed, because keys point to it.
const RSA_METHOD* RsaMethod() {
    static const RSA_METHOD* const method = [] {
        RSA_METHOD* made = RSA_meth_dup(RSA_PKCS1_OpenSSL());
        RSA_meth_set1_name(made, "token");
        // The RSA object has no private numbers, so OpenSSL must not test whether the two halves
        // match.
        RSA_meth_set_flags(made, RSA_METHOD_FLAG_NO_CHECK);
        // OpenSSL calls signing a private encryption, hence `true` for this callback.
        RSA_meth_set_priv_enc(made, [](int size, const unsigned char* from, unsigned char* to, RSA* rsa,
                                       int padding) { return UseRsa(true, size, from, to, rsa, padding); });
        RSA_meth_set_priv_dec(made, [](int size, const unsigned char* from, unsigned char* to, RSA* rsa,
                                       int padding) { return UseRsa(false, size, from, to, rsa, padding); });
        return made;
    }();
    return method;
}

// ---- Elliptic curves

int EcDataIndex() {
    // Registered once: each registration yields a new index, and data stored under one is not
    // found under another.
    static const int index = EC_KEY_get_ex_new_index(0, nullptr, nullptr, nullptr, nullptr);
    return index;
}

// The ignored numbers are values precomputed for signing in software; the token makes its own.
ECDSA_SIG* SignEc(const unsigned char* digest, int size, const BIGNUM*, const BIGNUM*, EC_KEY* ec) {
    const auto work = [input = Copy(digest, size)](const Session& session, KeyHandle key,
                                                   std::string& output) {
        // Ample for the usual curves: P-521, with two numbers of 66 bytes, needs 132.
        constexpr std::size_t kMaxSignature = 256;
        output.assign(kMaxSignature, '\0');
        return Perform(session, key, CKM_ECDSA, session.driver.C_SignInit, session.driver.C_Sign, *input,
                       output);
    };
    const std::shared_ptr<const std::string> output =
        UseKey(EC_KEY_get_ex_data(ec, EcDataIndex()), PinStep::InOperation, work);
    if (!output || output->empty()) return nullptr;
    // The token returns r and s one after the other at equal length, while OpenSSL wants two
    // numbers. For P-256, 64 bytes split into 32 and 32.
    const int half = static_cast<int>(output->size() / 2);
    const auto* bytes = reinterpret_cast<const unsigned char*>(output->data());
    ECDSA_SIG* signature = ECDSA_SIG_new();
    // The signature takes over both numbers, so they are not freed here.
    ECDSA_SIG_set0(signature, BN_bin2bn(bytes, half, nullptr), BN_bin2bn(bytes + half, half, nullptr));
    return signature;
}

// Returns 1 or 0 as OpenSSL expects. The secret passes to OpenSSL, which frees it, so it must come
// from OpenSSL's allocator.
int DeriveEc(unsigned char** secret, std::size_t* size, const EC_POINT* peer, const EC_KEY* ec) {
    const EC_GROUP* group = EC_KEY_get0_group(ec);
    unsigned char* point = nullptr;
    // Uncompressed form is a byte 4, then x and y: 65 bytes for P-256.
    const std::size_t pointSize =
        EC_POINT_point2buf(group, peer, POINT_CONVERSION_UNCOMPRESSED, &point, nullptr);
    // The length is that of a field element, rounded up to bytes: P-521 gives (521 + 7) / 8 = 66.
    const auto work = [input = Copy(point, static_cast<int>(pointSize)),
                       length = static_cast<CK_ULONG>((EC_GROUP_get_degree(group) + 7) / 8)](
                          const Session& session, KeyHandle key, std::string& output) {
        constexpr CK_OBJECT_CLASS kSecretKey = CKO_SECRET_KEY;
        constexpr CK_KEY_TYPE kGeneric = CKK_GENERIC_SECRET;
        // CKD_NULL asks for the bare shared value; any derivation function is applied by the
        // caller of this method.
        CK_ECDH1_DERIVE_PARAMS parameters{CKD_NULL, 0, nullptr, input->size(),
                                          reinterpret_cast<CK_BYTE*>(const_cast<char*>(input->data()))};
        CK_MECHANISM mechanism{CKM_ECDH1_DERIVE, &parameters, sizeof parameters};
        // The value is read back below, so the derived object must be extractable and not
        // sensitive. With CKA_TOKEN false it belongs to the session and is not stored on the
        // token.
        CK_ATTRIBUTE wanted[] = {Attribute(CKA_CLASS, kSecretKey),  Attribute(CKA_KEY_TYPE, kGeneric),
                                 Attribute(CKA_TOKEN, kFalse),      Attribute(CKA_SENSITIVE, kFalse),
                                 Attribute(CKA_EXTRACTABLE, kTrue), Attribute(CKA_VALUE_LEN, length)};
        CK_OBJECT_HANDLE derived = CK_INVALID_HANDLE;
        const CK_RV result = session.driver.C_DeriveKey(session.handle, &mechanism, key.object, wanted,
                                                        std::size(wanted), &derived);
        return result == CKR_OK ? session.Read(derived, CKA_VALUE, output) : result;
    };
    // The work holds its own copy of the point, so this one can go before the token is used.
    OPENSSL_free(point);
    // Deriving is a single call with no Init step, so a key that always asks gets its PIN through
    // a new login.
    const std::shared_ptr<const std::string> value =
        UseKey(EC_KEY_get_ex_data(ec, EcDataIndex()), PinStep::None, work);
    if (!value) return 0;
    *size = value->size();
    *secret = static_cast<unsigned char*>(OPENSSL_malloc(value->size()));
    std::ranges::copy(*value, *secret);
    return 1;
}

const EC_KEY_METHOD* EcMethod() {
    static const EC_KEY_METHOD* const method = [] {
        EC_KEY_METHOD* made = EC_KEY_METHOD_new(EC_KEY_OpenSSL());
        int (*sign)(int, const unsigned char*, int, unsigned char*, unsigned int*, const BIGNUM*,
                    const BIGNUM*, EC_KEY*) = nullptr;
        int (*setUp)(EC_KEY*, BN_CTX*, BIGNUM**, BIGNUM**) = nullptr;
        // Setting the sign methods replaces all three, so the two standard ones are read first and
        // put back. The standard `sign` reaches SignEc through the key's method and encodes its
        // result.
        EC_KEY_METHOD_get_sign(made, &sign, &setUp, nullptr);
        EC_KEY_METHOD_set_sign(made, sign, setUp, SignEc);
        EC_KEY_METHOD_set_compute_key(made, DeriveEc);
        return made;
    }();
    return method;
}

// Tries the public key as RSA, then as an elliptic curve. Any other kind, such as Ed25519, gives
// null, as does a failed set-up. The EVP_PKEY takes its own reference to the inner key, so the
// local owner may release its one.
Owned<EVP_PKEY> MakeKey(KeyAtWork& work) {
    Owned<EVP_PKEY> key(EVP_PKEY_new(), EVP_PKEY_free);
    const std::string& der = work.reference.publicKey;
    if (const Owned<RSA> rsa = Decode(der, d2i_RSA_PUBKEY, RSA_free)) {
        if (RSA_set_method(rsa.get(), RsaMethod()) && RSA_set_app_data(rsa.get(), &work) &&
            EVP_PKEY_set1_RSA(key.get(), rsa.get()))
            return key;
    } else if (const Owned<EC_KEY> ec = Decode(der, d2i_EC_PUBKEY, EC_KEY_free)) {
        if (EC_KEY_set_method(ec.get(), EcMethod()) && EC_KEY_set_ex_data(ec.get(), EcDataIndex(), &work) &&
            EVP_PKEY_set1_EC_KEY(key.get(), ec.get()))
            return key;
    }
    return {nullptr, EVP_PKEY_free};
}

// A missing field or one of another type becomes an empty string, not an error.
std::string TextOf(const ASN1_TYPE* value, int type) {
    if (!value || value->type != type) return {};
    return std::string(
        View(ASN1_STRING_get0_data(value->value.asn1_string), ASN1_STRING_length(value->value.asn1_string)));
}

void FreeSequence(ASN1_SEQUENCE_ANY* sequence) { sk_ASN1_TYPE_pop_free(sequence, ASN1_TYPE_free); }

}

// ---- References

// The private key's place holds a sequence of the serial number, the label, the id and the public key.
std::optional<KeyReference> KeyReference::Read(std::string_view der) {
    const auto read = Decode(der, d2i_PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free);
    const ASN1_OBJECT* type = nullptr;
    const unsigned char* content = nullptr;
    int size = 0;
    // One character longer than the name needs: a longer identifier with the same beginning is cut
    // off later and still compares unequal.
    char name[sizeof kReferenceType + 1] = "";
    if (!read || !PKCS8_pkey_get0(&type, &content, &size, nullptr, read.get()) ||
        OBJ_obj2txt(name, sizeof name, type, 1) <= 0 || std::string_view(name) != kReferenceType)
        return std::nullopt;
    // Content that is no sequence gives null, for which the count is -1, so the next check refuses
    // it too.
    const auto fields = Decode(View(content, size), d2i_ASN1_SEQUENCE_ANY, FreeSequence);
    if (sk_ASN1_TYPE_num(fields.get()) != 4) return std::nullopt;
    const auto field = [&](int index, int kind) {
        return TextOf(sk_ASN1_TYPE_value(fields.get(), index), kind);
    };
    return KeyReference{{.serial = field(0, V_ASN1_UTF8STRING), .label = field(1, V_ASN1_UTF8STRING)},
                        field(2, V_ASN1_OCTET_STRING),
                        field(3, V_ASN1_OCTET_STRING)};
}

// The order and types of the fields must match those in Read, which finds them by position.
std::string KeyReference::Write() const {
    const Owned<ASN1_SEQUENCE_ANY> fields(sk_ASN1_TYPE_new_null(), FreeSequence);
    for (const auto& [text, type] : {std::pair(&token.serial, V_ASN1_UTF8STRING),
                                     {&token.label, V_ASN1_UTF8STRING},
                                     {&id, V_ASN1_OCTET_STRING},
                                     {&publicKey, V_ASN1_OCTET_STRING}}) {
        ASN1_STRING* value = ASN1_STRING_type_new(type);
        ASN1_STRING_set(value, text->data(), static_cast<int>(text->size()));
        ASN1_TYPE* field = ASN1_TYPE_new();
        // Ownership moves on at each step: the field takes the value, the sequence takes the
        // field, and FreeSequence releases them all.
        ASN1_TYPE_set(field, type, value);
        sk_ASN1_TYPE_push(fields.get(), field);
    }
    const std::string content = Encode<ASN1_SEQUENCE_ANY>(fields.get(), i2d_ASN1_SEQUENCE_ANY);
    const Owned<PKCS8_PRIV_KEY_INFO> written(PKCS8_PRIV_KEY_INFO_new(), PKCS8_PRIV_KEY_INFO_free);
    // The PKCS #8 structure takes over these bytes and frees them with OpenSSL's allocator, so it
    // cannot be given the string's own memory.
    auto* bytes = static_cast<unsigned char*>(OPENSSL_memdup(content.data(), content.size()));
    PKCS8_pkey_set0(written.get(), OBJ_txt2obj(kReferenceType, 1), 0, V_ASN1_UNDEF, nullptr, bytes,
                    static_cast<int>(content.size()));
    return Encode<PKCS8_PRIV_KEY_INFO>(written.get(), i2d_PKCS8_PRIV_KEY_INFO);
}

// Anything that is not a reference is decoded as an ordinary private key. A reference without a
// TokenUse yields only its public key, which can verify and encrypt but not sign or decrypt.
Owned<EVP_PKEY> ReadPrivateKey(std::string_view der, TokenUse* use) {
    const std::optional<KeyReference> reference = KeyReference::Read(der);
    if (!reference) return Decode(der, d2i_AutoPrivateKey, EVP_PKEY_free);
    if (!use) return Decode(reference->publicKey, d2i_PUBKEY, EVP_PKEY_free);
    return MakeKey(use->Keep(KeyAtWork{*reference, *use}));
}

}
