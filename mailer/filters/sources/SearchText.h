#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "message/charsets/Charset.h"
#include "message/rfc822/HeaderFields.h"
#include "message/rfc822/LocalFiles.h"
#include "message/rfc822/Message.h"

// Extracts the searchable texts of a message without building its content for display.
namespace mailer::filters {

// The character set that the index record names.
struct RecordCharset {
    const Charset* charset = nullptr;
    // The user chose it, so it also overrides the sets that the parts name.
    bool isChosen = false;
};

// Returns every field decoded, on one line that ends in CR LF.
std::string DecodeHeaderBlock(const HeaderFields& fields, const Charset* unlabelled);

// Returns the decoded value of every field with this name. "Reply" also means Reply-To, and "Mailer"
// X-Mailer.
std::vector<std::string> DecodeHeaderValues(const HeaderFields& fields, std::string_view name,
                                            const Charset* unlabelled);

// Longer texts are searched only up to this size.
inline constexpr std::size_t kMaxSearchText = 64 * 1024 * 1024;

struct TextPartOptions {
    bool withMarkup = false;     // Adds the source of HTML parts before their plain text.
    bool withAttachments = true; // Includes attached text files and the texts of attached messages.
};

// Returns the text of all text parts. A part that is stored in a file of its own is read only when `files` is
// given.
std::string LoadTextParts(const TRFCMessage& message, RecordCharset record, const LocalFileFinder* files,
                          TextPartOptions options = {});

}
