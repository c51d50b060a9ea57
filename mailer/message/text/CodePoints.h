#pragma once

#include <cstddef>
#include <string_view>

#include "core/Unicode.h"

// Steps through UTF-8 and UTF-16 text alike, so that one algorithm serves both.
namespace mailer {

// Offsets in code units; `end` is exclusive.
struct TextRange {
    std::size_t begin = 0, end = 0;
    bool operator==(const TextRange&) const = default;
};

inline constexpr char32_t kNoBreakSpace = 0xA0;

// Returns the code point at `position` and moves `position` past it. Returns 0 at the end of the text.
inline char32_t ReadCodePoint(std::string_view text, std::size_t& position) {
    if (position >= text.size()) return 0;
    if (static_cast<unsigned char>(text[position]) < 0x80) return static_cast<char32_t>(text[position++]);
    std::string_view rest = text.substr(position);
    const char32_t character = TakeCharacter(rest);
    position = text.size() - rest.size();
    return character;
}

inline char32_t ReadCodePoint(std::u16string_view text, std::size_t& position) {
    if (position >= text.size()) return 0;
    const char32_t first = text[position++];
    if ((first & 0xFC00) != 0xD800 || position == text.size() || (text[position] & 0xFC00) != 0xDC00)
        return first;
    return 0x10000 + ((first & 0x3FF) << 10) + (text[position++] & 0x3FFu);
}

template <class Char>
char32_t CodePointAt(std::basic_string_view<Char> text, std::size_t position) {
    return ReadCodePoint(text, position);
}

// Whether the unit continues a code point that started earlier.
constexpr bool IsTrailUnit(char unit) { return (unit & 0xC0) == 0x80; }
constexpr bool IsTrailUnit(char16_t unit) { return (unit & 0xFC00) == 0xDC00; }

// Returns the start of the code point that ends at `position`, which must be above 0.
template <class Char>
std::size_t PreviousCodePoint(std::basic_string_view<Char> text, std::size_t position) {
    constexpr std::size_t kMaxUnits = 4 / sizeof(Char);
    std::size_t start = position - 1;
    while (start > 0 && position - start < kMaxUnits && IsTrailUnit(text[start])) --start;
    std::size_t end = start;
    ReadCodePoint(text, end);
    return end >= position ? start : position - 1;
}

inline std::size_t CountCodePoints(std::string_view text) {
    std::size_t count = 0;
    for (const char unit : text) count += !IsTrailUnit(unit);
    return count;
}

// Returns the offset `count` code points after `position`, at most the size of the text.
inline std::size_t SkipCodePoints(std::string_view text, std::size_t position, std::size_t count) {
    for (; position < text.size(); ++position)
        if (!IsTrailUnit(text[position]) && count-- == 0) break;
    return position;
}

}
