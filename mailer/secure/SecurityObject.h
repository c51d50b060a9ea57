#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>

#include "message/content/Attachment.h"
#include "message/content/Integrity.h"
#include "message/content/SecureParts.h"
#include "secure/Signature.h"

namespace mailer::secure {

enum class Method { OpenPgp, Smime };

struct Plaintext {
    std::shared_ptr<const ByteFile> bytes;
    Integrity integrity = Integrity::Checked;
    std::vector<Signature> signatures = {}; // those that were checked while decrypting
    bool isWeak = false;                    // The cipher can be broken.
};

// A signature, an encrypted body or carried keys. Thread-safe.
class SecurityObject final : public TMailSecurityObject, public IntegrityReport {
public:
    // Returns a MIME entity, and nothing of it unless all went well.
    using Decrypter = std::function<Result<Plaintext>(std::stop_token)>;

    // `data` is the signature as it was sent, and may be null.
    static Ref<SecurityObject> Signed(Method method, std::vector<Signature> signatures, BodyRef data = {});
    static Ref<SecurityObject> Encrypted(Method method, Decrypter decrypter);
    static Ref<SecurityObject> Keys(Method method, BodyRef data);
    explicit SecurityObject(Method method) : method_(method) {}

    std::string GetTitle() const override;
    std::string GetStatusText() const override;
    bool IsEncrypted() const override { return decrypter_ != nullptr; }
    bool IsDecrypted() const override;
    bool IsKeyCarrier() const override { return isKeyCarrier_; }
    bool IsSMime() const override { return method_ == Method::Smime; }
    SignatureState GetSignatureState() const override;
    bool ProvesIntegrity() const override;
    Integrity GetIntegrity() const override;
    // Once it has failed to cover everything, it stays partial.
    void Judge(const std::vector<std::string>& senders, bool coversAllParts) override;
    Status Decrypt(OutputStream& output) override;

    Result<Plaintext> Open(std::stop_token stop = {});
    // The signature or the keys.
    const BodyRef& Data() const { return data_; }

    struct Judged {
        Signature signature;
        Verdict verdict;
    };
    // Returns the signature that decides the state: a bad one, or else the best. Nothing if there is none.
    std::optional<Judged> Decisive() const;

private:
    const Method method_;
    Decrypter decrypter_;
    BodyRef data_;
    bool isKeyCarrier_ = false;

    mutable std::mutex mutex_; // guards the members below
    std::vector<Signature> signatures_;
    std::vector<std::string> senders_;
    bool isPartial_ = false, isDecrypted_ = false, isWeak_ = false;
    Integrity integrity_ = Integrity::Checked;
};

// Returns the answer for an encrypted part. With `mayDecrypt` it is opened at once, if that is possible.
SecurePartDecoder::Answer AnswerForEncrypted(const Ref<SecurityObject>& object, bool mayDecrypt);

}
