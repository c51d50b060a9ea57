#pragma once

#include <span>

#include "html/layout/FormatDocument.h"

namespace mailer::html {

// Rough skips break opportunities that are close together and only estimates widths. It keeps the time and
// the memory for a huge text low.
enum class Precision { Exact, Rough };

// Splits consecutive items of one paragraph into words by the Unicode line breaking rules, measures them
// and appends them to the document's words.
void SplitIntoWords(FormatDocument& document, std::span<TFormatInline* const> items, Precision precision);

// Return the nearest boundary between visible characters (grapheme clusters) after or before `position`.
int NextCharacterBoundary(std::u16string_view text, int position);
int PreviousCharacterBoundary(std::u16string_view text, int position);

}
