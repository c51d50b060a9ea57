#pragma once

#include <algorithm>
#include <string_view>

namespace mailer {

// Returns whether the name may be written into a header: printable ASCII without spaces or colons.
inline bool IsValidHeaderName(std::string_view name) {
    return !name.empty() && std::ranges::all_of(name, [](char c) { return c > ' ' && c < 127 && c != ':'; });
}

}
