#pragma once

#include <string>
#include <string_view>

#include "html/text/TextToHtml.h"

namespace mailer::viewer {

// Converts decoded text/enriched to HTML. Only its formatting tags produce markup; all else is escaped.
std::string EnrichedToHtml(std::string_view text, const html::PlainTextLook& look);

}
