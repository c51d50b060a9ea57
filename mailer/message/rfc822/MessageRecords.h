#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "message/rfc822/Message.h"

// Header values by the numbers that plug-ins use, and summaries for lists.
namespace mailer {

// The decoded values among the numbers below.
namespace RecordNumber {
inline constexpr std::uint32_t Author = 70, Recipients = 71, Subject = 72, FirstRecipient = 73;
}

// Returns an unfolded, undecoded header value: 1 is the subject, 5 the message id, 74 to 80 the address
// fields. Those of RecordNumber are decoded. An unknown number returns an empty string.
std::string GetMessageRecord(const TRFCMessage& message, std::uint32_t number);
// Returns a value of one part: 8 and 9 are its type and subtype in upper case, 18 its charset, 21 and 22 its
// names.
std::string GetPartRecord(const TRFCMessagePart& part, std::uint32_t number);

// Returns the header fields that hold the value of that number; the second name is an older one and may be
// empty. Both are empty if the value is only a part of a field.
std::pair<std::string_view, std::string_view> FieldsOfRecord(std::uint32_t number);

// Returns the names of all attachments in order. Unnamed messages are called "01.EML", "02.EML" and so on.
std::vector<std::string> AttachmentNames(const TRFCMessage& message);

// Returns the lower-case addresses in To, Cc and Bcc.
std::vector<std::string> RecipientAddresses(const HeaderFields& fields);

}
