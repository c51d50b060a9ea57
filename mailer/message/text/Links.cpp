#include "message/text/Links.h"

#include <algorithm>
#include <string>

#include "core/Ascii.h"
#include "message/text/WordBreaks.h"

namespace mailer {
namespace {

// Stand-ins for characters outside ASCII in the narrowed line.
constexpr char kLetter = '\xFE', kSymbol = '\xFD';

// Starts of links that have no "://".
constexpr std::string_view kPrefixes[] = {"www.", "ftp.", "mailto:", "news:", "msgid:", "mid:"};

// Returns one ASCII character or stand-in for each code unit. What cannot be in a link becomes a space.
template <class Char>
std::string Narrow(std::basic_string_view<Char> line, std::size_t skip) {
    std::string narrow(line.size(), ' ');
    for (std::size_t position = skip; position < line.size();) {
        const std::size_t start = position;
        const char32_t c = ReadCodePoint(line, position);
        if (c < 0x80) {
            if (c > ' ' && c != 0x7F && c != '"' && c != '<' && c != '>')
                narrow[start] = static_cast<char>(c);
        } else if (IsWordCharacter(c) && !HasProperty(c, CharacterSet::LinkBreakers)) {
            narrow.replace(start, position - start, position - start, kLetter);
        } else if (!HasProperty(c, CharacterSet::LinkBreakers) &&
                   !HasProperty(c, CharacterSet::TrailingPunctuation)) {
            narrow.replace(start, position - start, position - start, kSymbol);
        }
    }
    return narrow;
}

bool IsAlphanumeric(char c) { return IsAsciiLetter(c) || IsDigit(c); }
bool IsOneOf(char c, std::string_view set) { return set.find(c) != set.npos; }

// Returns the length of the scheme or prefix with which `text` starts, or 0.
std::size_t PrefixLength(std::string_view text) {
    constexpr std::size_t kMaxScheme = 16;
    for (const std::string_view prefix : kPrefixes)
        if (StartsWithNoCase(text, prefix)) return prefix.size();
    std::size_t length = 0;
    while (length < text.size() && length < kMaxScheme && IsAlphanumeric(text[length])) ++length;
    return length > 1 && text.substr(length).starts_with("://") ? length + 3 : 0;
}

// Removes the sentence's punctuation, and closing brackets that the link did not open.
std::string_view TrimUrl(std::string_view url) {
    constexpr std::string_view kOpening = "([{", kClosing = ")]}";
    std::ptrdiff_t unopened[3];
    for (std::size_t i = 0; i < 3; ++i)
        unopened[i] = std::ranges::count(url, kClosing[i]) - std::ranges::count(url, kOpening[i]);
    for (; !url.empty(); url.remove_suffix(1)) {
        const std::size_t bracket = kClosing.find(url.back());
        if (bracket != kClosing.npos ? unopened[bracket]-- <= 0 : !IsOneOf(url.back(), ".,;:!?'*")) break;
    }
    return url;
}

// Returns the address around the "@" at `at`, which starts at `from` or later; empty when there is none.
TextRange AddressAround(std::string_view text, std::size_t at, std::size_t from) {
    const auto isName = [](char c) { return IsAlphanumeric(c) || c == kLetter; };
    std::size_t begin = at, end = at + 1;
    while (begin > from && (isName(text[begin - 1]) || IsOneOf(text[begin - 1], "._%+-='"))) --begin;
    while (begin < at && !isName(text[begin]) && text[begin] != '_') ++begin;
    while (end < text.size() && (isName(text[end]) || IsOneOf(text[end], ".-"))) ++end;
    while (end > at + 1 && !isName(text[end - 1])) --end;
    const std::size_t dot = text.substr(at + 1, end - at - 1).find('.');
    return begin < at && dot != text.npos && dot > 0 ? TextRange{begin, end} : TextRange{};
}

std::vector<TextRange> FindInNarrowed(std::string_view text) {
    std::vector<TextRange> links;
    std::size_t from = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        TextRange link;
        if (text[i] == '@') {
            link = AddressAround(text, i, from);
        } else if (IsAsciiLetter(text[i]) && (i == 0 || !IsAlphanumeric(text[i - 1]))) {
            const std::size_t prefix = PrefixLength(text.substr(i));
            if (prefix == 0) continue;
            const std::string_view url = TrimUrl(text.substr(i, text.find(' ', i) - i));
            if (url.size() > prefix) link = {i, i + url.size()};
        }
        if (link.end == 0) continue;
        links.push_back(link);
        from = link.end;
        i = link.end - 1;
    }
    return links;
}

}

std::vector<TextRange> FindLinks(std::string_view line, std::size_t skip) {
    return FindInNarrowed(Narrow(line, skip));
}
std::vector<TextRange> FindLinks(std::u16string_view line, std::size_t skip) {
    return FindInNarrowed(Narrow(line, skip));
}

}
