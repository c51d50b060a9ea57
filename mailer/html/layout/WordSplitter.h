#pragma once

#include <span>

#include "html/layout/FormatDocument.h"

namespace mailer::html {

// A longer word is cut, so that it can wrap.
inline constexpr int kMaxWordLength = 150;

// Splits consecutive items of one paragraph into words by the Unicode line breaking rules, measures them
// and appends them to the document's words. Break opportunities less than `minWordLength` characters apart
// are skipped, which saves memory for very long texts.
void SplitIntoWords(FormatDocument& document, std::span<TFormatInline* const> items, int minWordLength);

// Return the nearest boundary between visible characters (grapheme clusters) after or before `position`.
int NextCharacterBoundary(std::u16string_view text, int position);
int PreviousCharacterBoundary(std::u16string_view text, int position);

}
