/*
 * Wraps the master key as a CMS message in one file and opens it with a private key on a token.
 * Create gets the key with the password, wraps it for one certificate after another and writes the
 * file once the token has opened the result. Open reads the file, finds the token and passes its
 * keys to Unwrap, which Create also uses for its test. The object holds just the path.
 */
#include "crypto/tokens/MasterToken.h"

#include <openssl/err.h>

#include <algorithm>

#include "core/Ascii.h"
#include "core/OneLine.h"
#include "core/StoredFiles.h"
#include "core/Texts.h"
#include "crypto/Cms.h"
#include "crypto/Hash.h"
#include "crypto/KeyFile.h"
#include "crypto/tokens/Keys.h"
#include "crypto/tokens/TextNames.h"

namespace mailer::tokens {

namespace {

using crypto::Decode;
using crypto::Encode;
using crypto::Owned;
using Cms = Owned<CMS_ContentInfo>;

// Trying keys that do not fit leaves errors in this thread's OpenSSL queue, where later code could
// take them for its own.
struct OpenSslErrors {
    ~OpenSslErrors() { ERR_clear_error(); }
};

// Returns an empty text if the certificate cannot encrypt.
std::string WrapFor(const std::string& certificateDer, std::string_view bytes) {
    const auto certificate = Decode(certificateDer, d2i_X509, X509_free);
    // Frees the list but not its element: sk_X509_push takes no reference, so `certificate` still
    // owns the X509 and would otherwise be freed twice.
    const Owned<STACK_OF(X509)> recipients(sk_X509_new_null(),
                                           [](STACK_OF(X509) * list) { sk_X509_free(list); });
    if (!certificate || !sk_X509_push(recipients.get(), certificate.get())) return {};
    const Owned<BIO> plain(BIO_new_mem_buf(bytes.data(), static_cast<int>(bytes.size())), BIO_vfree);
    // GCM authenticates the content, so a changed file fails to decrypt instead of giving a wrong
    // key. CMS_BINARY prevents the conversion of line ends, which would alter the key.
    const Cms cms(CMS_encrypt(recipients.get(), plain.get(), EVP_aes_256_gcm(), CMS_BINARY),
                  CMS_ContentInfo_free);
    return Encode<CMS_ContentInfo>(cms.get(), i2d_CMS_ContentInfo);
}

}

MasterToken::MasterToken(const std::filesystem::path& dataFolder)
    : file_(dataFolder / crypto::kMasterTokenFile) {}

bool MasterToken::Exists() const {
    std::error_code ignored;
    return std::filesystem::exists(file_, ignored);
}

Result<std::string> MasterToken::Unwrap(const std::string& wrapped, const std::vector<TokenKey>& keys,
                                        TokenUse& use) const {
    const OpenSslErrors errors;
    for (const auto& [certificateDer, reference] : keys) {
        const Cms cms = Decode(wrapped, d2i_CMS_ContentInfo, CMS_ContentInfo_free);
        if (!cms) return Error(ErrorKind::Damaged, FormatText(NamedText::TokenFileDamaged, file_.string()));
        const auto certificate = Decode(certificateDer, d2i_X509, X509_free);
        const auto key = ReadPrivateKey(reference, &use);
        const bool isRecipient = key && CMS_decrypt_set1_pkey(cms.get(), key.get(), certificate.get()) == 1;
        // OpenSSL cannot pass on why the token failed. Without this check before isRecipient, a
        // cancelled PIN could pass for a key that does not fit, and the next key would ask again.
        if (use.Failure()) return *use.Failure();
        if (!isRecipient) continue;
        const Owned<BIO> plain(BIO_new(BIO_s_secmem()), BIO_vfree);
        // No key is passed, because CMS_decrypt_set1_pkey has already put the content key into the
        // structure.
        const bool isOpened = CMS_decrypt(cms.get(), nullptr, nullptr, nullptr, plain.get(), CMS_BINARY) == 1;
        char* bytes = nullptr;
        const long size = BIO_get_mem_data(plain.get(), &bytes);
        if (!isOpened || size != crypto::MasterKey::kSize)
            return Error(ErrorKind::Damaged, FormatText(NamedText::TokenFileDamaged, file_.string()));
        return std::string(bytes, crypto::MasterKey::kSize);
    }
    return Error(ErrorKind::WrongKey, GetLng(NamedText::TokenOpensOther));
}

Result<MasterToken::Key> MasterToken::Open(const std::string& serial, TokenUse& use) const {
    const Result<std::string> wrapped = PlainFiles().Read(file_);
    if (!wrapped)
        return Error(ErrorKind::Damaged, FormatText(NamedText::TokenFileDamaged, file_.string()),
                     wrapped.error().text);
    // The test holds a copy of this object, not a pointer, because the driver call that runs it
    // can outlast a caller who was stopped.
    const Result<Token> token = FindToken(
        serial, [master = *this](const std::string& certificate) { return master.IsOpenedBy(certificate); },
        use);
    // NotFound means that a token with this serial number is plugged in but none has a matching
    // certificate. Other errors, such as Cancelled, pass unchanged.
    if (!token)
        return token.error().kind == ErrorKind::NotFound
                   ? Error(ErrorKind::WrongKey, GetLng(NamedText::TokenOpensOther))
                   : token.error();
    const Result<std::vector<TokenKey>> keys = ListKeys(*token, use);
    Result<std::string> bytes = keys ? Unwrap(*wrapped, *keys, use) : keys.error();
    if (!bytes) return bytes.error();
    Key key = crypto::MasterKey::FromBytes(*bytes);
    Wipe(*bytes);
    return key;
}

Status MasterToken::Create(std::string_view password, const Token& token, TokenUse& use) const {
    const OpenSslErrors errors;
    Result<std::string> key = crypto::UnwrapMasterKey(file_.parent_path(), password);
    if (!key) return key.error();
    // A shared_ptr runs its deleter even for a null pointer, so the key is wiped on every return
    // below.
    const std::shared_ptr<void> wiped(nullptr, [&](void*) { Wipe(*key); });
    const Result<std::vector<TokenKey>> keys = ListKeys(token, use);
    if (!keys) return keys.error();
    bool isHidden = false;
    for (const TokenKey& each : *keys) {
        const std::string wrapped = WrapFor(each.certificate, *key);
        if (wrapped.empty()) continue;
        // A key that can only sign fails here, and then the next one is tried.
        Result<std::string> opened = Unwrap(wrapped, {each}, use);
        const bool isSame = opened && crypto::SameSecret(*opened, *key);
        if (opened) Wipe(*opened);
        if (isSame) {
            // The next start looks for the certificate before it asks for a PIN.
            const Result<Token> found = FindToken(
                token.serial, [wanted = each.certificate](const std::string& der) { return der == wanted; },
                use);
            // Tokens of one card can share a serial number. If the search leads to another label,
            // Open would go to the wrong token, so nothing is stored.
            if (found && found->label == token.label)
                return PlainFiles().Replace(file_, wrapped, platform::Previous::Drop);
            if (!found && found.error().kind == ErrorKind::Cancelled) return found.error();
            isHidden = true;
        }
        if (!opened && opened.error().kind == ErrorKind::Cancelled) return opened.error();
        // Unwrap returns as soon as `use` holds a failure, so one left by this key would end the
        // attempt with the next.
        use.ForgetFailure();
    }
    return Error(ErrorKind::NotFound,
                 FormatText(isHidden ? NamedText::TokenNotDistinct : NamedText::TokenCannotOpen,
                            OnOneLine(token.label)));
}

// An absent file counts as success, because std::filesystem::remove reports no error for it.
Status MasterToken::Remove() const {
    std::error_code failure;
    std::filesystem::remove(file_, failure);
    return failure ? Status(Error(ErrorKind::NoAccess, file_.string(), failure.message())) : Status();
}

bool MasterToken::IsOpenedBy(const std::string& certificateDer) const {
    const OpenSslErrors errors;
    const Result<std::string> wrapped = PlainFiles().Read(file_);
    const auto certificate = Decode(certificateDer, d2i_X509, X509_free);
    const Cms cms = Decode(wrapped ? *wrapped : "", d2i_CMS_ContentInfo, CMS_ContentInfo_free);
    return crypto::IsRecipient(cms.get(), certificate.get());
}

}
