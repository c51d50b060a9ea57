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

// Replaces each name, ignoring the case of ASCII letters, by its value. Earlier names go first, and inserted
// values are not searched again.
std::string ReplaceNames(std::string_view text,
                         const std::vector<std::pair<std::string, std::string>>& replacements);

// Returns the values of all SRC and BACKGROUND attributes as they are written.
std::set<std::string> CollectImageRefs(std::string_view html);

// Returns the content of BODY, without the white space before its first tag and without a leading "<P>".
std::string_view ExtractBody(std::string_view html);

// Returns the content of BODY as UTF-8. It is decoded with `charset`, or if that is empty with the charset
// that the document declares, or else with `defaultCharset`.
std::string BodyToHtml(std::string_view rawHtml, std::string_view charset, std::string_view defaultCharset);
// Returns the same inside the BLOCKQUOTE of a reply.
std::string BodyToQuotedHtml(std::string_view rawHtml, std::string_view charset,
                             std::string_view defaultCharset);

// Puts the body into a table with a coloured bar on its left, and moves the attributes of BODY to that table.
// The caller passes the settings "HTMLReplayBoxWidth" and "HTMLReplayBoxColor". The table stays open.
std::string WrapBodyInTable(std::string_view html, int barWidth, Color barColor);

}
