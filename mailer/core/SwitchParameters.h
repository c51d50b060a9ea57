#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

// The lists that follow command-line switches.
namespace mailer {

// Splits at each ";" outside single or double quotes, and drops the quotes. Items are not trimmed.
std::vector<std::string> SplitSwitchList(std::string_view list);

// Returns the items that are not empty as upper-case keys and their values. An item without "=" has an empty
// value.
std::vector<std::pair<std::string, std::string>> ParseSwitchParameters(std::string_view list);

}
