#pragma once

#include <string>
#include <vector>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/rfc822/SendableMessage.h"
#include "store/msgbase/MessageBase.h"

// Stored messages in the form in which they leave.
namespace mailer {

struct SendableForm {
    Envelope envelope;
    bool wantsReturnReceipt = false;
    bool hasAttachments = false;
    bool isSigned = false;
    bool isSMime = false; // application/pkcs7-mime
    bool isEncrypted = false;
};

// Writes the message as it is sent or exported. Only what this program wrote itself may bring files of this
// machine along; the base knows which that is, and options.isOurs is set by it.
Result<SendableForm> WriteSendableForm(TUnixMsgBase& base, MessageNumber number, const SendingHelp& help,
                                       OutputStream& output, SendableOptions options);

}
