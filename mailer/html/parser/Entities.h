#pragma once

#include <string>
#include <string_view>

// Character references. All text is UTF-8.
namespace mailer::html {

// Replaces character references by their characters; every other "&" stays. A surrogate pair that was
// written as two references becomes one character. With `strict`, a name needs its ";"; numbers never do.
std::string DecodeEntities(std::string_view text, bool strict = false);

// The same for an attribute value, where "?a=1&copy=2" holds no reference.
std::string DecodeAttributeValue(std::string_view value);

// Returns pure ASCII: one named or decimal reference for <, >, &, " and each character above 127. Those above
// 127 are all decimal unless `usesNames` is set.
std::string EncodeEntities(std::string_view text, bool usesNames = true);

// Makes any text safe as element content or as an attribute value in double quotes.
std::string EscapeMarkup(std::string_view text);

// Like EscapeMarkup, but keeps runs of spaces visible by alternating " " and "&nbsp;". `afterSpace` reports
// whether the preceding output ends with a space.
std::string HtmlEscape(std::string_view text, bool afterSpace = false);

// Returns true for an address that runs code when it is followed ("javascript:", "data:text/html"). Writers
// of HTML drop such addresses. The address must already be decoded.
bool IsScriptAddress(std::string_view address);

}
