#pragma once

#include <string>
#include <string_view>

namespace mailer {

inline constexpr std::size_t kMostNameBytes = 100, kMostPathBytes = 300;

// Returns a name from outside for a question or message: on one line, cut, and without direction characters.
// Otherwise whoever has chosen the name could write a part of the text, or push the rest off the screen.
// Files that are to be sent, and addresses, must not be cut; see WholeOnOneLine.
std::string OnOneLine(std::string_view name, std::size_t mostBytes = kMostNameBytes);
std::string WholeOnOneLine(std::string_view text);

}
