#pragma once

#include <cstdint>
#include <string>

namespace mailer {

// Returns a count with the digit grouping of the user's locale ("1,200"), for texts made outside the windows.
std::string FormatCount(std::uint64_t count);

}
