#pragma once

#include <string>
#include <string_view>

namespace mailer {

// Encodes an IMAP folder name in modified UTF-7 (RFC 3501, 5.1.3). Control characters are encoded too.
std::string ImapUTF7Encode(std::string_view name);

// Decodes a folder name and never fails. Raw 8-bit text is read as unlabelled text, and malformed sequences
// are kept.
std::string ImapUTF7Decode(std::string_view rawName);

}
