#pragma once

#include <string>
#include <string_view>

#include "message/charsets/UserCharsets.h"

// The byte maps of user-defined character sets, and their ".xlt" files. Control characters are never mapped.
namespace mailer::preferences {

inline constexpr int kFirstMappedByte = 32;

UserCharset::Map IdentityTable();
// If several bytes have the same target, the last one wins.
UserCharset::Map InvertTable(const UserCharset::Map& table);

// A file is a sequence of byte pairs, source and target. A last single byte is ignored.
UserCharset::Map TableOfFile(std::string_view bytes);
std::string FileOfTable(const UserCharset::Map& table);

}
