#pragma once

#include <string>
#include <string_view>

#include "html/layout/FormatDocument.h"

// Writes format objects back as HTML. The output is ASCII. Every text and attribute value is escaped, and
// addresses that would run a script are left out.
namespace mailer::html {

// Returns a BODY element with the part of the document that is in the range.
std::string GetHtml(const FormatDocument& document, TextRange range);

struct HtmlPiece {
    std::string opening, closing;
};

// Returns the markup of a single text, BR, image or the body, without children; nothing for other kinds.
// For the body, `extra` is the address of its background picture. For a text it is inserted unchanged as the
// attributes of the SPAN, so it must not come from outside.
HtmlPiece WriteHtml(const FormatDocument& document, const TFormatObj& object, std::string_view extra);

}
