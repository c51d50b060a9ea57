#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "html/parser/Colors.h"

// Cuts and wraps HTML source for replies, templates and outgoing mail. Nothing here makes HTML safe.
namespace mailer::html {

// Removes everything from each "<" to the next ">". A "<" without a later ">" stays.
std::string StripTags(std::string_view html);

// Passes the text outside "%!...%!" through `map` and copies the text inside. The text after a marker that
// is not closed counts as outside.
std::string MapOutsideMarkers(std::string_view text, const std::function<std::string(std::string_view)>& map,
                              bool keepMarkers);

// Returns the content of BODY, without the white space before its first tag and without a leading "<P>".
std::string_view ExtractBody(std::string_view html);

// Returns the content of BODY as UTF-8. It is decoded with `charset`, or if that is empty with the charset
// that the document declares, or else with `defaultCharset`.
std::string BodyToHtml(std::string_view rawHtml, std::string_view charset, std::string_view defaultCharset);
// Returns the same inside the BLOCKQUOTE of a reply.
std::string BodyToQuotedHtml(std::string_view rawHtml, std::string_view charset,
                             std::string_view defaultCharset);

}
