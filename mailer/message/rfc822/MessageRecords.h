#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "message/rfc822/Message.h"

// What callers ask of a whole message: its values by the numbers that plug-ins know, and texts for lists.
namespace mailer {

// The value of a message header as received, on one line: 1 is the subject, 5 the message id, 74 to 80 are
// the address lines. 70 to 73 are texts for people: author, all recipients, subject, first recipient. Empty
// for a number without a value.
std::string GetMessageRecord(const TRFCMessage& message, std::uint32_t number);
// The same of one part: 8 and 9 are its type and subtype in upper case, 18 the charset, 21 and 22 its names.
std::string GetPartRecord(const TRFCMessagePart& part, std::uint32_t number);

// The names of everything that a person would call an attachment, in order. A message without one is
// "01.EML", the next "02.EML".
std::vector<std::string> AttachmentNames(const TRFCMessage& message);

// Addresses in lower case: of To, Cc and Bcc, and of From, Reply-To, X-Sender and Sender.
std::vector<std::string> RecipientAddresses(const HeaderFields& fields);
std::vector<std::string> SenderAddresses(const HeaderFields& fields);

}
