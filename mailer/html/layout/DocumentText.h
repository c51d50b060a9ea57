#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Result.h"
#include "html/layout/FormatDocument.h"

// Reading and searching the text of a document. Nothing here depends on the width of the layout.
namespace mailer::html {

// Returns the text as UTF-8 with CR LF between paragraphs. List markers and quote prefixes are included, a
// picture becomes its ALT text, and no-break spaces become spaces.
std::string GetRangeText(const FormatDocument& document, TextRange range);

// Calls `add` for each character of the range. A tab is passed on as one, unless the range cuts its spaces in
// two.
template <typename Add>
void ForEachCharacter(const FormatDocument& document, TextRange range, Add add) {
    auto tab = std::ranges::lower_bound(document.tabs, range.start, {}, &TextRange::start);
    for (int at = range.start; at < range.end; ++at) {
        const bool isTab = tab != document.tabs.end() && tab->start == at && tab->end <= range.end;
        add(isTab ? u'\t' : document.text[at]);
        if (isTab) at = tab++->end - 1;
    }
}

// Returns the run of word characters, or of delimiters, around the character at `position`.
TextRange WordBounds(const FormatDocument& document, int position);
// Return the position of the start of the next or the previous word.
int NextWordStart(const FormatDocument& document, int position);
int PreviousWordStart(const FormatDocument& document, int position);

// A search stops after this many matches.
inline constexpr std::size_t kMaxMatches = 100'000;

// Both return the matches in document order. They do not overlap and are never empty.
std::vector<TextRange> FindText(const FormatDocument& document, std::string_view text, bool ignoresCase,
                                bool wholeWords);
// Fails if the pattern is invalid.
Result<std::vector<TextRange>> FindRegex(const FormatDocument& document, std::string_view pattern,
                                         bool isCaseSensitive);

}
