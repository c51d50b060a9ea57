#pragma once

#include <string>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "core/platform/Clock.h"
#include "message/maker/MessageCopy.h"
#include "message/rfc822/Message.h"
#include "store/accounts/Account.h"

namespace mailer {

// Redirects a message (RFC 5322, 3.6.6). It keeps its author and recipients, and Resent- fields are added in
// front. MakeSendableMessage sends it only to the recipients in those fields.
class TMessageRedirector {
public:
    TMessageRedirector(const TUser& account, const platform::Clock& clock)
        : account_(account), clock_(clock) {}

    std::string from; // empty: the account's address
    std::string to, cc, bcc;
    bool recipientsEnteredByUser = false; // Only then are LIST and FILE entries expanded.
    MessageCopy::Attachments attachments = MessageCopy::Attachments::Keep;
    std::string messageId; // Of this delivery, in angle brackets. Empty: a new one.

    Status Write(const TRFCMessage& message, OutputStream& output) const;

private:
    const TUser& account_;
    const platform::Clock& clock_;
};

}
