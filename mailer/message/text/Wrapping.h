#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "message/text/TextSettings.h"

// Line-by-line formatting of UTF-8 text. Widths count code points. Whole paragraphs are formatted by
// TEmailWrapper.
namespace mailer {

// Like SplitLines, but the pair LF CR is one line break too.
std::vector<std::string_view> SplitTextLines(std::string_view text);

// Returns the width that a prefix leaves for text, which is never less than 10.
std::size_t WidthAfterPrefix(std::size_t width, std::string_view prefix);

// Cuts a line at spaces into pieces of at most `width`. A longer word stays whole, and the last piece may be
// one character wider. Returns at least one piece.
std::vector<std::string_view> CutAtSpaces(std::string_view line, std::size_t width);

// Replaces every line that is longer than `width` by its pieces, each with the line's quote prefix. Tabs stay
// in the lines that fit.
void RewrapLines(std::vector<std::string>& lines, std::size_t width);

// Widens the gaps between words until the line is `width` long. Returns false, and changes nothing, when the
// line is already that long or has no gap.
bool Justify(std::string& line, std::size_t width);

// Applies RewrapLines to a text and joins the lines with CR LF. With `justify`, the pieces are justified.
std::string WrapText(std::string_view text, std::size_t width, bool justify);

// Replaces tabs by spaces up to the next tab stop of their line.
std::string ExpandTabsInLines(std::string_view text, std::size_t tabWidth = kTextTabWidth);

// Prepares the text of a file for insertion: NULs become spaces and lines end in CR LF. Tabs stay.
std::string NormalizeFileText(std::string_view text);

// Lower-cases a text and upper-cases the first letter of each word.
std::string CapitalizeWords(std::string_view text);

}
