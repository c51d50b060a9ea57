#pragma once

#include <optional>
#include <set>
#include <string>

#include "core/MailAddress.h"
#include "message/rfc822/AddressList.h"
#include "message/rfc822/Message.h"

// Decides which messages may be answered automatically, in order to prevent mail loops.
namespace mailer {

// Returns whether a message reports what became of another one, such as a bounce or a reading confirmation.
bool IsReport(const TRFCMessage& message);

// Returns whether the author is a program that takes no answers. Reports such as bounces do not count.
bool IsFromNoReplyAddress(const TRFCMessage& message);

// Returns false for mail from programs and mailing lists, for reports, for no-reply senders (RFC 3834), and
// for what the server takes for spam. Call it before every reply or confirmation that the user did not
// request.
bool MayAnswerAutomatically(const TRFCMessage& message);

// Returns the addresses that an answer to the message could go to.
std::set<std::string, LessAddress> SendersOf(const HeaderFields& fields);

// A request for a reading confirmation (Disposition-Notification-To, RFC 8098).
struct ReadingRequest {
    TRFCAddressList recipients;
    // The user must be asked, because the confirmation would go to a third party, to several recipients or to
    // a program.
    bool needsConsent = false;
};
// Returns nothing if no confirmation is requested or none may be sent.
std::optional<ReadingRequest> FindReadingRequest(const TRFCMessage& message);

}
