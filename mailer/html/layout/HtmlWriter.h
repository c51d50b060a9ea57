#pragma once

#include <string>
#include <string_view>

#include "html/layout/FormatDocument.h"

// Writes format objects back as HTML. The output is ASCII. Every text and attribute value is escaped, and
// addresses that would run a script are left out.
namespace mailer::html {

// Returns a BODY element with the part of the document that is in the range.
std::string GetHtml(const FormatDocument& document, TextRange range);

}
