#pragma once

#include <string>
#include <string_view>

#include "core/base/Result.h"

// Passwords for command-line switches, which must not be on the command line themselves.
namespace mailer {

// Returns the first line of a file that only the user can access. The name "-" means standard input.
Result<std::string> ReadPasswordFile(const std::string& name);

// Warns, on standard error and in the log, that a switch carried a password. `alternative` is the item to
// use.
void WarnOfVisiblePassword(std::string_view alternative);

}
