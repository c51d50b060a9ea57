#pragma once

#include <memory>
#include <string>
#include <vector>

#include "message/maker/MakerParts.h"
#include "message/maker/MessageMaker.h"
#include "message/rfc822/Message.h"

namespace mailer {

// Tells the sender of a message what became of it (RFC 8098).
struct ReadingConfirmation {
    enum class Disposition { Displayed, Dispatched, Processed, Deleted };
    Disposition disposition = Disposition::Displayed;
    bool actedAutomatically = false;    // a rule did it, no person
    bool sentAutomatically = false;     // without asking the user
    std::vector<std::string> modifiers; // "error"
    std::string finalRecipient;         // who read it; empty: the account's address
};

// Fills a new maker with the confirmation: its recipients, its subject, the text for people, the part for
// programs and the header of the message. An error when the sender asked for none, or when it would be sent
// automatically where only a person may decide.
Status FillReadingConfirmation(TMessageMaker& maker, const TRFCMessage& message,
                               const ReadingConfirmation& confirmation, std::string_view text);

}
