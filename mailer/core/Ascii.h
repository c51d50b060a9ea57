#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

// Bytes and ASCII text: what protocols, headers and stored keywords are made of. Nothing here looks at the
// user's language; see Unicode.h for text that people read.
namespace mailer {

constexpr char ToLowerAscii(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }
constexpr char ToUpperAscii(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; }
constexpr bool IsDigit(char c) { return c >= '0' && c <= '9'; }
constexpr bool IsAsciiLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
constexpr bool IsBlank(char c) { return c == ' ' || c == '\t'; }
// Blank, tab, CR, LF, vertical tab, form feed.
constexpr bool IsSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

std::string ToLowerAscii(std::string_view text);
std::string ToUpperAscii(std::string_view text);

// -1, 0 or 1, letter case of ASCII ignored.
constexpr int CompareNoCase(std::string_view a, std::string_view b) {
    const std::size_t common = a.size() < b.size() ? a.size() : b.size();
    for (std::size_t i = 0; i < common; ++i) {
        const auto x = static_cast<unsigned char>(ToLowerAscii(a[i]));
        const auto y = static_cast<unsigned char>(ToLowerAscii(b[i]));
        if (x != y) return x < y ? -1 : 1;
    }
    return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}
constexpr bool EqualNoCase(std::string_view a, std::string_view b) {
    return a.size() == b.size() && CompareNoCase(a, b) == 0;
}
constexpr bool StartsWithNoCase(std::string_view text, std::string_view prefix) {
    return text.size() >= prefix.size() && EqualNoCase(text.substr(0, prefix.size()), prefix);
}
constexpr bool EndsWithNoCase(std::string_view text, std::string_view suffix) {
    return text.size() >= suffix.size() && EqualNoCase(text.substr(text.size() - suffix.size()), suffix);
}
// The position of the first occurrence at or after `from`, or npos.
std::size_t FindNoCase(std::string_view text, std::string_view part, std::size_t from = 0);

// For maps keyed by ASCII words in any case.
struct LessNoCase {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return CompareNoCase(a, b) < 0; }
};

// Without the IsSpace characters at both ends.
constexpr std::string_view Trim(std::string_view text) {
    while (!text.empty() && IsSpace(text.front())) text.remove_prefix(1);
    while (!text.empty() && IsSpace(text.back())) text.remove_suffix(1);
    return text;
}

// The pieces between the separators, empty ones too; an empty text gives no piece.
std::vector<std::string_view> Split(std::string_view text, char separator);

// Takes the text before the first separator off `text`, and the separator with it.
std::string_view CutToken(std::string_view& text, char separator);

// The lines of a text; CR LF, LF and CR end one, and the last one need not be ended.
std::vector<std::string_view> SplitLines(std::string_view text);

template <class Strings>
std::string Join(const Strings& pieces, std::string_view separator) {
    std::string joined;
    bool first = true;
    for (const auto& piece : pieces) {
        if (!first) joined += separator;
        first = false;
        joined += piece;
    }
    return joined;
}

// Every occurrence of `old` replaced, from left to right.
std::string ReplaceAll(std::string text, std::string_view old, std::string_view replacement);

// Upper-case hexadecimal digits, two for each byte; and back, where anything but pairs of digits gives
// nothing.
std::string HexOfBytes(std::string_view bytes);
std::string BytesOfHex(std::string_view digits);

// Overwrites a secret before its memory is given back.
void Wipe(std::string& secret);

}
