/*
 * Lists and deletes the keys of a token and stores named secrets on it, as PKCS #11 objects. Each
 * public function wraps its driver calls in a lambda and passes it to Work::Run with the caller's
 * TokenUse; those that change the token add true. A call may return while a driver still hangs in
 * the lambda, so the lambdas own copies of their input and hand results back through shared
 * pointers, not references to the caller's stack.
 */
#include "crypto/tokens/Tokens.h"

#include <openssl/x509.h>

#include <algorithm>

#include "core/Ascii.h"
#include "core/Product.h"
#include "core/Texts.h"
#include "crypto/tokens/Keys.h"
#include "crypto/tokens/Session.h"
#include "crypto/tokens/TextNames.h"

namespace mailer::tokens {

namespace {

using Objects = std::vector<CK_OBJECT_HANDLE>;

constexpr CK_BBOOL kTrue = CK_TRUE;
constexpr CK_OBJECT_CLASS kData = CKO_DATA, kPrivateKey = CKO_PRIVATE_KEY, kCertificate = CKO_CERTIFICATE;
constexpr CK_CERTIFICATE_TYPE kX509 = CKC_X_509;
const std::string kApplication(kProductName);

// Serves both as the search template and as the start of a new object, so that what StoreSecret
// creates is what the others find. A CK_ATTRIBUTE holds a pointer to its value, so the name must
// outlive the result.
std::vector<CK_ATTRIBUTE> SecretNamed(const std::string& name) {
    return {Attribute(CKA_CLASS, kData), Attribute(CKA_APPLICATION, kApplication),
            Attribute(CKA_LABEL, name)};
}

// Stops at the first failure and leaves the remaining objects in place. An empty list gives
// CKR_OK, so RemoveSecret succeeds if there is no such secret.
CK_RV Destroy(const Session& session, const Objects& objects) {
    CK_RV result = CKR_OK;
    for (const CK_OBJECT_HANDLE object : objects)
        if (result == CKR_OK) result = session.driver.C_DestroyObject(session.handle, object);
    return result;
}

}

Result<std::vector<TokenKey>> ListKeys(const Token& token, TokenUse& use) {
    const auto keys = std::make_shared<std::vector<TokenKey>>();
    const auto list = [token, keys](const Session& session) {
        // Starts afresh, so that running the lambda twice would not list a key twice.
        keys->clear();
        Objects certificates, privateKeys;
        CK_RV result = session.Find(
            {Attribute(CKA_CLASS, kCertificate), Attribute(CKA_CERTIFICATE_TYPE, kX509)}, certificates);
        for (const CK_OBJECT_HANDLE certificate : certificates) {
            std::string der, id;
            // The ID is what links a certificate to its private key, so a certificate without one
            // cannot be listed.
            if (session.Read(certificate, CKA_VALUE, der) != CKR_OK ||
                session.Read(certificate, CKA_ID, id) != CKR_OK || id.empty())
                continue;
            result = session.Find({Attribute(CKA_CLASS, kPrivateKey), Attribute(CKA_ID, id)}, privateKeys);
            const auto read = crypto::Decode(der, d2i_X509, X509_free);
            if (result != CKR_OK || privateKeys.empty() || !read) continue;
            // The public key comes from the certificate and travels in the reference, where it can
            // be had without the token.
            const std::string publicKey =
                crypto::Encode<X509_PUBKEY>(X509_get_X509_PUBKEY(read.get()), i2d_X509_PUBKEY);
            keys->push_back({der, KeyReference{token, id, publicKey}.Write()});
        }
        return result;
    };
    const Status listed = Work::Run(token, use, list);
    // The list is moved out only after success. After a cancelled call, the lambda may still be
    // filling it.
    return listed ? Result(std::move(*keys)) : listed.error();
}

Status DeleteKey(const std::string& reference, TokenUse& use) {
    const std::optional<KeyReference> key = KeyReference::Read(reference);
    if (!key) return Error(ErrorKind::Invalid, GetLng(NamedText::TokenNoReference));
    const auto remove = [id = key->id](const Session& session) {
        Objects found;
        const CK_RV result = session.Find({Attribute(CKA_CLASS, kPrivateKey), Attribute(CKA_ID, id)}, found);
        // A missing key is an error here, unlike a missing secret in RemoveSecret. The certificate
        // stays on the token, but ListKeys skips it once its private key is gone.
        return result == CKR_OK && found.empty() ? CKR_KEY_HANDLE_INVALID
               : result == CKR_OK                ? Destroy(session, found)
                                                 : result;
    };
    return Work::Run(key->token, use, remove, true);
}

Result<std::string> ReadSecret(const Token& token, const std::string& name, TokenUse& use) {
    struct Reading {
        std::shared_ptr<std::string> secret = SharedSecret();
        bool exists = false;
    };
    const auto reading = std::make_shared<Reading>();
    const auto read = [name, reading](const Session& session) {
        Objects found;
        const CK_RV result = session.Find(SecretNamed(name), found);
        // Keeps a missing secret apart from a driver error: the search itself succeeds, and the
        // caller turns this flag into NotFound.
        reading->exists = !found.empty();
        return found.empty() ? result : session.Read(found.front(), CKA_VALUE, *reading->secret);
    };
    if (const Status status = Work::Run(token, use, read); !status) return status.error();
    if (!reading->exists)
        return Error(ErrorKind::NotFound, FormatText(NamedText::TokenSecretMissing,
                                                     token.label.empty() ? token.serial : token.label));
    return *reading->secret;
}

Status StoreSecret(const Token& token, const std::string& name, const std::string& secret, TokenUse& use) {
    const auto store = [name, value = SharedSecret(secret)](const Session& session) {
        Objects previous;
        CK_RV result = session.Find(SecretNamed(name), previous);
        if (result != CKR_OK) return result;
        std::vector<CK_ATTRIBUTE> created = SecretNamed(name);
        // CKA_TOKEN makes the object outlast the session, and CKA_PRIVATE hides it until the user
        // has logged in.
        created.push_back(Attribute(CKA_TOKEN, kTrue));
        created.push_back(Attribute(CKA_PRIVATE, kTrue));
        created.push_back(Attribute(CKA_VALUE, *value));
        CK_OBJECT_HANDLE object = CK_INVALID_HANDLE;
        result = session.driver.C_CreateObject(session.handle, created.data(), created.size(), &object);
        // The old objects go only after the new one exists, so a failed creation keeps the
        // previous secret. They were searched for before the creation, or the new one would be
        // destroyed with them.
        return result == CKR_OK ? Destroy(session, previous) : result;
    };
    return Work::Run(token, use, store, true);
}

Status RemoveSecret(const Token& token, const std::string& name, TokenUse& use) {
    const auto remove = [name](const Session& session) {
        Objects found;
        const CK_RV result = session.Find(SecretNamed(name), found);
        return result == CKR_OK ? Destroy(session, found) : result;
    };
    return Work::Run(token, use, remove, true);
}

}
