#pragma once

#include <string>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "core/platform/Clock.h"
#include "message/maker/MessageCopy.h"
#include "message/rfc822/Message.h"
#include "store/accounts/Account.h"

namespace mailer {

// Passes a message on to others as if it had come to them (RFC 5322, 3.6.6): it stays the message of its
// author, with his recipients, and fields in front of it say who sent it on and to whom.
// MakeSendableMessage() sends it to those alone.
class TMessageRedirector {
public:
    TMessageRedirector(const TUser& account, const platform::Clock& clock)
        : account_(account), clock_(clock) {}

    std::string from; // empty: the account's address
    std::string to, cc, bcc;
    MessageCopy::Attachments attachments = MessageCopy::Attachments::Keep;

    Status Write(const TRFCMessage& message, OutputStream& output) const;

private:
    const TUser& account_;
    const platform::Clock& clock_;
};

}
