#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/Ref.h"
#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/rfc822/Message.h"
#include "store/accounts/Account.h"

// Interfaces for signed and encrypted mail, implemented by the S/MIME and OpenPGP engines. Without an engine,
// an encrypted part is shown as a notice and an attachment.
namespace mailer {

class TMsgContent;

// The result of checking a signature. The numbers are those that the viewer's security pane combines.
enum class SignatureState {
    None = -1,      // the part is not signed
    Unknown = 0,    // signed, but not by a certified key, or only in part
    CantVerify = 1, // the key or certificate is missing or not trusted
    Valid = 2,
    Invalid = 3,
    Expired = 4,
};

// Describes the signature or encryption of a part. Each engine derives its own class.
class TMailSecurityObject : public Counted {
public:
    virtual std::string GetTitle() const = 0;
    // Returns a line for the user that names the signer and the state, or an empty text.
    virtual std::string GetStatusText() const { return {}; }
    // Stays true after decryption.
    virtual bool IsEncrypted() const { return false; }
    virtual bool IsDecrypted() const { return false; }
    virtual bool IsKeyCarrier() const { return false; }
    virtual bool IsSMime() const { return false; }
    virtual SignatureState GetSignatureState() const { return SignatureState::None; }
    bool IsSigned() const { return GetSignatureState() != SignatureState::None; }
    // Whether the parts that it applies to are unaltered since somebody signed them.
    virtual bool ProvesIntegrity() const { return false; }
    // A signature is not valid until it has been judged. See JudgeSignatures.
    virtual void Judge(const std::vector<std::string>& /*senders*/, bool /*coversAllParts*/) {}

    // Writes the decrypted message.
    virtual Status Decrypt(OutputStream& output);
};

class SecurePartDecoder {
public:
    virtual ~SecurePartDecoder() = default;

    struct Request {
        const TRFCMessage& message;
        TRFCMessagePart part; // multipart/signed, multipart/encrypted, application/pkcs7-mime
        TUser* account;       // The account whose keys are used; may be null.
        bool mayDecrypt;      // Only for a whole message. Otherwise the object can decrypt later.
    };
    struct Answer {
        Ref<TMailSecurityObject> security;
        // The protected part with its header. If unset, it cannot be shown now, and `notice` explains why.
        std::optional<TRFCMessage> inner;
        std::string notice;
    };
    // Returns nothing if the engine does not handle this part. It may take long.
    virtual std::optional<Answer> Open(const Request& request) = 0;
    // Handles the armoured blocks and keys in the collected parts. It may replace bodies and parts and add
    // security objects.
    virtual void ScanInline(TMsgContent&, bool /*mayDecrypt*/) {}
};

}
