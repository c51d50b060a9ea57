#pragma once

#include <cstdint>
#include <string_view>

namespace mailer::backup {

// Returns the flags that another mail program has written into the X-Mozilla-Status header, or `otherwise` if
// that is not the header's value.
std::uint32_t FlagsOfMozillaStatus(std::string_view status, std::uint32_t otherwise);

}
