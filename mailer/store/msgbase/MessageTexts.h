#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "core/StringContainer.h"
#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "store/msgbase/MessageRecord.h"

// Extracts the index texts from a message that is being stored.
namespace mailer {

struct FiledMessage {
    MessageRecord record; // flags, charset, priority, size and date
    TStringContainer fields;
    bool subjectIsRaw = false; // It has non-ASCII bytes and no encoded word.
};

// Parses the message in this range of the file. Any bytes are a message; an error means that the file could
// not be read. `isOurs` is explained at NewMessage.
Result<FiledMessage> FileMessage(std::shared_ptr<const ByteFile> file, std::uint64_t offset,
                                 std::uint64_t size, bool isOurs = false);

// Joins the lines of a header value with single spaces.
std::string UnfoldedValue(std::string_view raw);

// Returns the IMAP UID if the server's identifier is a number, otherwise 0.
std::uint32_t UidOfText(std::string_view serverId);

// Decodes a stored header value. The charset applies to text that the sender left unlabelled.
std::string DecodeStored(std::string_view raw, std::uint32_t charset);

// Returns a decoded list of names as users read it. Quotes keep a comma within a name apart from those
// between names, so a single name needs none.
std::string_view WithoutNeedlessQuotes(std::string_view names);

// The subject without "Re:", "Fwd[2]:" and their like.
std::string_view StripReplyPrefixes(std::string_view subject);

// Memos and references are stored as a space and the text, or compressed if that is much shorter. Unpacking
// malformed data returns an empty text.
std::string PackText(std::string_view text);
std::string UnpackText(std::string_view packed);

}
