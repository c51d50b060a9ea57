#pragma once

#include <optional>
#include <string>

#include "core/Ref.h"
#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/rfc822/Message.h"
#include "store/accounts/Account.h"

// The place of signed and encrypted mail. The engines for S/MIME and OpenPGP fill it in; without one, a
// protected part says that nothing here can open it, and stays in the message as a file.
namespace mailer {

// The result of checking a signature. The numbers are those that the viewer's security pane combines.
enum class SignatureState {
    None = -1,      // the part is not signed
    Unknown = 0,    // signed, but not checked yet
    CantVerify = 1, // the key or certificate is missing or not trusted
    Valid = 2,
    Invalid = 3,
    Expired = 4,
};

// What is known about the protection of a part. Engines derive their own.
class TMailSecurityObject : public Counted {
public:
    virtual std::string GetTitle() const = 0;
    virtual bool IsEncrypted() const { return false; }
    virtual bool IsKeyCarrier() const { return false; }
    virtual bool IsSMime() const { return false; }
    virtual SignatureState GetSignatureState() const { return SignatureState::None; }
    bool IsSigned() const { return GetSignatureState() != SignatureState::None; }

    // Writes the message that was protected.
    virtual Status Decrypt(OutputStream&) {
        return Error(ErrorKind::Invalid, "There is nothing to decrypt here");
    }
};

class SecurePartDecoder {
public:
    virtual ~SecurePartDecoder() = default;

    struct Request {
        const TRFCMessage& message;
        TRFCMessagePart part; // multipart/signed, multipart/encrypted, application/pkcs7-mime
        TUser* account;       // whose keys count; may be null
        bool mayDecrypt;      // otherwise encrypted parts only get an object that can do it later
    };
    struct Answer {
        Ref<TMailSecurityObject> security;
        // What was inside, a part with its header. Nothing: the part can't be shown now, and `notice` says
        // why.
        std::optional<TRFCMessage> inner;
        std::string notice;
    };
    // Nothing for protection that it doesn't know. May take long.
    virtual std::optional<Answer> Open(const Request& request) = 0;
};

}
