#pragma once

#include <cstddef>
#include <optional>
#include <string_view>

#include "message/text/CodePoints.h"

// Character classes and word boundaries (Unicode Standard Annex #29, from ICU). Positions are offsets from 0
// in the code units of the given text; results are never inside a grapheme cluster. Any thread may call.
namespace mailer {

enum class WordBreakClass { Format, Katakana, ALetter, MidLetter, MidNum, Numeric, ExtendNumLet, Other };
WordBreakClass GetWordBreakClass(char32_t character);

// True for letters of any script, digits, combining marks and connectors such as "_".
bool IsWordCharacter(char32_t character);

enum class CharacterSet {
    Separators,          // white space, and the punctuation and symbols that are never part of a word
    LinkBreakers,        // what ends a link: white space, quotation marks, invisible characters
    TrailingPunctuation, // separators, dashes and the marks that end a clause
};
bool HasProperty(char32_t character, CharacterSet set);

bool IsSentenceEnd(char32_t character);

// Returns the first word after the segment that contains `position`, or nothing when none follows. Unlike in
// ICU, "@" and a full stop that is not between digits always separate, so that the parts of an address are
// words.
std::optional<TextRange> NextWordStart(std::u16string_view text, std::size_t position);

// Returns the last word that begins before `position`, or nothing when there is none.
std::optional<TextRange> PrevWordStart(std::u16string_view text, std::size_t position);

// Returns the offset after the word, or after the run of separators, that contains `position`.
std::size_t WordEnd(std::u16string_view text, std::size_t position);

// Return the next and the previous boundary of a grapheme cluster (what a user sees as one character), or
// the end of the text that was reached.
std::size_t NextGrapheme(std::string_view text, std::size_t position);
std::size_t NextGrapheme(std::u16string_view text, std::size_t position);
std::size_t PreviousGrapheme(std::u16string_view text, std::size_t position);

}
