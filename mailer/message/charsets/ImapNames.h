#pragma once

#include <string>
#include <string_view>

namespace mailer {

// The names of IMAP folders in their modified UTF-7 (RFC 3501, 5.1.3). What the form can't hold as it stands,
// control characters among it, is encoded.
std::string ImapUTF7Encode(std::string_view name);

// Never fails: 8-bit text from servers that don't encode is read like any unlabelled text, and what is no
// encoded text stays as it is.
std::string ImapUTF7Decode(std::string_view rawName);

}
