#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace mailer {

// Lists of names stored in one text. A separator that belongs to a name is doubled.
std::string JoinNameList(std::span<const std::string> names, char separator);
// Trims the names and skips empty ones.
std::vector<std::string> SplitNameList(std::string_view text, char separator);

}
