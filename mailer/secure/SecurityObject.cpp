/*
 * Holds what is known about one signed, encrypted or key-carrying part and turns it into texts and
 * states for display. Signed parts bring their signatures along, while encrypted ones get theirs
 * when Open succeeds. Judge supplies the senders and whether all parts are covered, and Decisive
 * then picks the one signature that the status text and state report. The mutex guards this
 * changing state, so decryption can run while other threads ask for it.
 */
#include "secure/SecurityObject.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "message/content/Secrecy.h"
#include "secure/Entity.h"
#include "secure/TextNames.h"

namespace mailer::secure {

Ref<SecurityObject> SecurityObject::Signed(Method method, std::vector<Signature> signatures, BodyRef data) {
    Ref<SecurityObject> object = MakeRef<SecurityObject>(method);
    // Without an entry, Decisive would find nothing and a part that claims to be signed would be
    // reported like an unsigned one.
    if (signatures.empty()) signatures.push_back({.check = Verdict::Bad});
    object->signatures_ = std::move(signatures);
    object->data_ = std::move(data);
    return object;
}

Ref<SecurityObject> SecurityObject::Encrypted(Method method, Decrypter decrypter) {
    Ref<SecurityObject> object = MakeRef<SecurityObject>(method);
    object->decrypter_ = std::move(decrypter);
    return object;
}

Ref<SecurityObject> SecurityObject::Keys(Method method, BodyRef data) {
    Ref<SecurityObject> object = MakeRef<SecurityObject>(method);
    object->isKeyCarrier_ = true;
    object->data_ = std::move(data);
    return object;
}

std::string SecurityObject::GetTitle() const { return GetLng(NamedText::SecDecryptedTitle); }

std::string SecurityObject::GetStatusText() const {
    std::vector<std::string> sentences;
    // Decisive locks mutex_ itself, so it is called before the lock is taken here.
    const std::optional<Judged> judged = Decisive();
    const std::lock_guard lock(mutex_);
    if (IsEncrypted())
        sentences.push_back(GetLng(isPartial_ ? NamedText::SecPartlyEncrypted : NamedText::SecEncrypted));
    if (isWeak_) sentences.push_back(GetLng(NamedText::SecWeakCipher));
    // With a Partial verdict this sentence is left out, as the verdict itself goes to Describe.
    if (judged && isPartial_ && judged->verdict != Verdict::Partial)
        sentences.push_back(GetLng(NamedText::SecPartlySigned));
    if (judged) sentences.push_back(judged->signature.Describe(judged->verdict));
    if (sentences.empty()) return {};
    return std::string(IsSMime() ? kSmimeName : kOpenPgpName) + ": " + Join(sentences, " ");
}

bool SecurityObject::IsDecrypted() const {
    const std::lock_guard lock(mutex_);
    return isDecrypted_;
}

Integrity SecurityObject::GetIntegrity() const {
    const std::lock_guard lock(mutex_);
    return integrity_;
}

std::optional<SecurityObject::Judged> SecurityObject::Decisive() const {
    const std::lock_guard lock(mutex_);
    std::optional<Judged> decisive;
    // A bad signature decides at once. Otherwise the lowest enumerator of Verdict wins, so their
    // order matters, and the first signature wins a tie. In a partly covered message, Valid is
    // lowered to Partial before it is compared.
    for (const Signature& signature : signatures_) {
        Verdict verdict = signature.JudgeFor(senders_);
        if (verdict == Verdict::Bad) return Judged{signature, verdict};
        if (isPartial_ && verdict == Verdict::Valid) verdict = Verdict::Partial;
        if (!decisive || verdict < decisive->verdict) decisive = Judged{signature, verdict};
    }
    return decisive;
}

SignatureState SecurityObject::GetSignatureState() const {
    const std::optional<Judged> judged = Decisive();
    if (!judged) return SignatureState::None;
    switch (judged->verdict) {
        case Verdict::Valid:
            return SignatureState::Valid;
        case Verdict::Partial:
        case Verdict::Uncertified:
            return SignatureState::Unknown;
        case Verdict::Expired:
            return SignatureState::Expired;
        case Verdict::Revoked:
        case Verdict::Bad:
            return SignatureState::Invalid;
        default:
            return SignatureState::CantVerify;
    }
}

// Looks at the check of the signature itself and not at JudgeFor, so a signer who differs from the
// sender still proves that the content is unchanged.
bool SecurityObject::ProvesIntegrity() const {
    const std::lock_guard lock(mutex_);
    return !isPartial_ && std::ranges::count(signatures_, Verdict::Valid, &Signature::check) > 0;
}

void SecurityObject::Judge(const std::vector<std::string>& senders, bool coversAllParts) {
    const std::lock_guard lock(mutex_);
    senders_ = senders;
    // Once a call has reported uncovered parts, later calls can't take that back.
    isPartial_ |= !coversAllParts;
}

Result<Plaintext> SecurityObject::Open(std::stop_token stop) {
    if (!decrypter_) return Error(ErrorKind::NotFound, GetLng(Text::MessageIsNotEncrypted));
    // The decrypter runs without the lock, so the other methods can answer meanwhile. A failure
    // returns before anything is recorded and leaves the earlier state as it was.
    Result<Plaintext> plain = decrypter_(std::move(stop));
    if (!plain) return plain;
    const std::lock_guard lock(mutex_);
    isDecrypted_ = true;
    integrity_ = plain->integrity;
    isWeak_ = plain->isWeak;
    signatures_ = plain->signatures;
    return plain;
}

Status SecurityObject::Decrypt(OutputStream& output) {
    // Decryption ends before the first byte is written, so its failure leaves the output
    // untouched.
    const Result<Plaintext> plain = Open();
    return plain ? WriteBody(*BodyOfFile(plain->bytes), output) : plain.error();
}

SecurePartDecoder::Answer AnswerForEncrypted(const Ref<SecurityObject>& object, bool mayDecrypt) {
    SecurePartDecoder::Answer answer{
        object, {}, GetLng(object->IsSMime() ? Text::ThisIsAnSMIME : Text::ThisIsAPGPEncrypted)};
    // If decryption isn't allowed or fails, the answer has the explaining text and no inner
    // message; the object is still there for a later Open.
    if (!mayDecrypt) return answer;
    const Result<Plaintext> plain = object->Open();
    if (Result<TRFCMessage> inner = plain ? ParseRFCMessage(plain->bytes) : plain.error())
        answer.inner = std::move(*inner);
    return answer;
}

}
