#pragma once

#include <memory>
#include <string>
#include <vector>

#include "message/maker/MakerParts.h"
#include "message/maker/MessageMaker.h"
#include "message/rfc822/Message.h"

namespace mailer {

// Reports to the sender what happened to a message (RFC 8098).
struct ReadingConfirmation {
    enum class Disposition { Displayed, Dispatched, Processed, Deleted };
    Disposition disposition = Disposition::Displayed;
    bool actedAutomatically = false;    // A rule acted, not the user.
    bool sentAutomatically = false;     // without asking the user
    std::vector<std::string> modifiers; // "error"
    std::string finalRecipient;         // The reader; empty selects the account's address.
};

// Fills a new maker with the recipients, subject, text, machine-readable report and original header. Returns
// an error if no confirmation was requested, or if it needs the user's consent and is sent automatically.
Status FillReadingConfirmation(TMessageMaker& maker, const TRFCMessage& message,
                               const ReadingConfirmation& confirmation, std::string_view text);

}
