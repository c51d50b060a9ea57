#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "core/StringContainer.h"
#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "store/msgbase/MessageRecord.h"

// What a message base takes out of a message when it stores it.
namespace mailer {

struct FiledMessage {
    MessageRecord record; // flags, charset, priority, size and date
    TStringContainer fields;
    std::string mozillaStatus; // the X-Mozilla-Status header
    bool subjectIsRaw = false; // it has bytes beyond ASCII that no encoded word explains
};

// Parses the message in this range of the file. Any bytes are a message; an error means that the file could
// not be read.
Result<FiledMessage> FileMessage(std::shared_ptr<const ByteFile> file, std::uint64_t offset,
                                 std::uint64_t size);

// A server's identifier that is a number is the IMAP UID; 0 for any other.
std::uint32_t UidOfText(std::string_view serverId);

// A stored header value as text for people; the charset counts for what the sender left unlabelled.
std::string DecodeStored(std::string_view raw, std::uint32_t charset);

// The subject without "Re:", "Fwd[2]:" and their like.
std::string_view StripReplyPrefixes(std::string_view subject);

// The form in which memos and references are stored: a blank and the text, or compressed when that is much
// shorter. Unpacking nonsense gives an empty text.
std::string PackText(std::string_view text);
std::string UnpackText(std::string_view packed);

}
