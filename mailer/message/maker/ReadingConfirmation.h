#pragma once

#include <string_view>

#include "message/maker/MakerParts.h"
#include "message/maker/MessageMaker.h"
#include "message/rfc822/Message.h"

namespace mailer {

// Reports to the sender that a message was displayed (RFC 8098).
struct ReadingConfirmation {
    bool actedAutomatically = false; // A rule acted, not the user.
    bool sentAutomatically = false;  // without asking the user
};

// Fills a new maker with the recipients, subject, text, machine-readable report and original header. Returns
// an error if no confirmation was requested, or if it needs the user's consent and is sent automatically.
Status FillReadingConfirmation(TMessageMaker& maker, const TRFCMessage& message,
                               const ReadingConfirmation& confirmation, std::string_view text);

}
