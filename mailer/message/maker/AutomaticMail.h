#pragma once

#include <optional>

#include "message/rfc822/AddressList.h"
#include "message/rfc822/Message.h"

// Answers that nobody wrote: who may get one. Two programs that answer each other never end.
namespace mailer {

// False for what a program or a mailing list sent, for reports, and for senders who read no answers
// (RFC 3834). Whoever answers, confirms or replies without being told to by a person asks this first.
bool MayAnswerAutomatically(const TRFCMessage& message);

// What the sender of a message asks for, by Disposition-Notification-To (RFC 8098).
struct ReadingRequest {
    TRFCAddressList recipients;
    // Only a person may decide: the confirmation would go to somebody other than the sender, to several, or
    // to a program.
    bool needsConsent = false;
};
// Nothing when no confirmation is asked for, or none may ever be given.
std::optional<ReadingRequest> FindReadingRequest(const TRFCMessage& message);

}
