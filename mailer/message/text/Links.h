#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

#include "message/text/CodePoints.h"

namespace mailer {

// Returns the URLs ("https://...", "mailto:...", "www....") and e-mail addresses in a line of plain text, in
// order. The first `skip` code units, such as a quote prefix, are not searched. Punctuation after a link is
// not part of it. Takes linear time.
std::vector<TextRange> FindLinks(std::string_view line, std::size_t skip = 0);
std::vector<TextRange> FindLinks(std::u16string_view line, std::size_t skip = 0);

}
