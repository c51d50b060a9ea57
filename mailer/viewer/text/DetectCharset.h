#pragma once

#include <string_view>

#include "message/charsets/Charset.h"

namespace mailer::viewer {

// Returns the character set in which the bytes most likely are text, or null.
const Charset* DetectCharset(std::string_view rawText, bool isHtml);

}
