#pragma once

#include <charconv>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Locale-independent helpers for ASCII text, as used in protocols, headers and stored keywords. See Unicode.h
// for natural-language text.
namespace mailer {

constexpr char ToLowerAscii(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }
constexpr char ToUpperAscii(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; }
constexpr bool IsDigit(char c) { return c >= '0' && c <= '9'; }
constexpr bool IsAsciiLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
constexpr bool IsBlank(char c) { return c == ' ' || c == '\t'; }
// True for space, tab, CR, LF, vertical tab and form feed.
constexpr bool IsSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

std::string ToLowerAscii(std::string_view text);
std::string ToUpperAscii(std::string_view text);

// Returns -1, 0 or 1, ignoring ASCII case.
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
// Returns the position of the first match at or after `from`, or npos.
std::size_t FindNoCase(std::string_view text, std::string_view part, std::size_t from = 0);

// For maps keyed by ASCII words in any case.
struct LessNoCase {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return CompareNoCase(a, b) < 0; }
};

// Removes leading and trailing whitespace.
constexpr std::string_view Trim(std::string_view text) {
    while (!text.empty() && IsSpace(text.front())) text.remove_prefix(1);
    while (!text.empty() && IsSpace(text.back())) text.remove_suffix(1);
    return text;
}

// Parses the whole text as an integer. Returns nothing if it is empty, out of range for T, or contains
// anything but digits and, for a signed T, a leading minus sign.
template <class T>
std::optional<T> ParseInteger(std::string_view text, int base = 10) {
    T value{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, base);
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return value;
}

// Splits at every separator and keeps empty pieces. An empty text yields no pieces.
std::vector<std::string_view> Split(std::string_view text, char separator);

// Removes the text up to and including the first separator from `text`, and returns it without the separator.
std::string_view CutToken(std::string_view& text, char separator);

// Splits at CR LF, LF and CR. The last line needs no terminator.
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

// Replaces every occurrence of `old`, from left to right.
std::string ReplaceAll(std::string text, std::string_view old, std::string_view replacement);

// Convert between bytes and upper-case hexadecimal. Malformed digits yield an empty string.
std::string HexOfBytes(std::string_view bytes);
std::string BytesOfHex(std::string_view digits);

// Overwrites a secret in memory and clears the string.
void Wipe(std::string& secret);

}
