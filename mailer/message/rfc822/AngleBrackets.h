#pragma once

#include <string_view>

#include "core/Ascii.h"

namespace mailer {

// Returns a header value such as a message id without the white space and the "<" and ">" around it. Either
// bracket may be missing.
inline std::string_view WithoutBrackets(std::string_view value) {
    value = Trim(value);
    if (value.starts_with('<')) value.remove_prefix(1);
    if (value.ends_with('>')) value.remove_suffix(1);
    return value;
}

}
