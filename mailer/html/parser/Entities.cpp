/*
 * Decodes and writes character references and recognises addresses that run scripts. Decode copies
 * the text up to each "&", tries a numeric and then a named reference, and keeps the "&" if
 * neither fits. How tolerant it is of a missing ";" depends on the caller, since running text and
 * attribute values need different rules. The writing functions share AppendEscaped for the ASCII
 * characters that have a meaning in markup.
 */
#include "html/parser/Entities.h"

#include <algorithm>
#include <optional>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "html/parser/EntityNames.h"

namespace mailer::html {

namespace {

static_assert(std::size(detail::kEntities) == 252);

constexpr std::size_t kMaxNameLength = 8;
constexpr char32_t kReplacement = 0xFFFD;
// The first value after the last code point. It serves as a ceiling for numbers that are too
// large.
constexpr char32_t kBeyondUnicode = 0x110000;

// Mail programs write the numbers 128 to 159 and mean the characters of windows-1252.
constexpr std::u16string_view kWindowsCharacters =
    u"€\u0081‚ƒ„…†‡ˆ‰Š‹Œ\u008DŽ\u008F\u0090‘’“”•–—˜™š›œ\u009DžŸ";
// The table is indexed with character - 0x80, so it needs an entry for each value from 0x80 to
// 0x9F, including the unassigned ones.
static_assert(kWindowsCharacters.size() == 32);

// When a name counts although no ";" follows it. This only ever applies to the names of Latin-1.
enum class OpenNames { Never, WholeWords, Prefixes };

// The length covers everything the reference takes up in the source, from the "&" to the ";" if
// there is one.
struct Reference {
    char32_t character;
    std::size_t length;
};

std::optional<char32_t> FindEntity(std::string_view name) {
    if (name == "apos") return U'\''; // It comes from XML, so it is read but never written.
    // Needs the table sorted by name. Case matters, because "Aacute" and "aacute" are different
    // characters.
    const auto found = std::ranges::lower_bound(detail::kEntities, name, {}, &detail::Entity::name);
    if (found == std::end(detail::kEntities) || found->name != name) return std::nullopt;
    return found->character;
}

int DigitValue(char c) {
    c = ToLowerAscii(c);
    // 16 is no digit in either base, so it ends the loop in ReadDigits. A letter ends a decimal
    // number in the same way.
    return IsDigit(c) ? c - '0' : c >= 'a' && c <= 'f' ? c - 'a' + 10 : 16;
}

// `start` is the length of the prefix, and the returned length counts from the "&": "&#65;" gives
// 65 with length 5. The cap prevents an overflow however many digits follow.
std::optional<Reference> ReadDigits(std::string_view text, std::size_t start, int base) {
    std::size_t at = start;
    char32_t value = 0;
    for (; at < text.size() && DigitValue(text[at]) < base; ++at)
        value = std::min<char32_t>(value * base + DigitValue(text[at]), kBeyondUnicode);
    if (at == start) return std::nullopt;
    return Reference{value, at + text.substr(at).starts_with(';')};
}

std::optional<Reference> ReadNumber(std::string_view text) {
    // Must come before the decimal form, which would find no digit at the "x".
    if (StartsWithNoCase(text, "&#x")) return ReadDigits(text, 3, 16);
    if (text.starts_with("&#")) return ReadDigits(text, 2, 10);
    if (!text.starts_with("&x")) return std::nullopt;
    // "&x41;" is a number only with its ";", because addresses contain "&x1=".
    const auto number = ReadDigits(text, 2, 16);
    return number && text[number->length - 1] == ';' ? number : std::nullopt;
}

std::optional<Reference> ReadNumericReference(std::string_view text) {
    auto number = ReadNumber(text);
    if (!number) return std::nullopt;
    char32_t& character = number->character;
    if (character >= 0xD800 && character < 0xDC00) {
        // Two references that form a surrogate pair are read as one: 0xD83D and 0xDE00 give
        // 0x10000 + 0xF400 + 0x200 = 0x1F600. Without a matching second half, only the first
        // reference is consumed and becomes U+FFFD.
        const auto low = ReadNumber(text.substr(number->length));
        if (low && low->character >= 0xDC00 && low->character < 0xE000)
            return Reference{0x10000 + ((character - 0xD800) << 10) + (low->character - 0xDC00),
                             number->length + low->length};
    }
    if (character >= kBeyondUnicode || (character >= 0xD800 && character < 0xE000)) character = kReplacement;
    if (character >= 0x80 && character < 0xA0) character = kWindowsCharacters[character - 0x80];
    return number;
}

std::optional<Reference> ReadNamedReference(std::string_view text, OpenNames openNames) {
    std::size_t end = 1;
    // Reads one character more than the longest name, so that a longer word is not taken for a
    // whole name, and stops there to keep the search short.
    while (end < text.size() && end <= kMaxNameLength + 1 && (IsAsciiLetter(text[end]) || IsDigit(text[end])))
        ++end;
    const std::string_view name = text.substr(1, end - 1);
    const std::string_view rest = text.substr(end);
    if (rest.starts_with(';'))
        if (const auto character = FindEntity(name)) return Reference{*character, end + 1};
    if (openNames == OpenNames::Never || rest.starts_with('=')) return std::nullopt;
    // The longest match wins. "&notin" without its ";" becomes the character of "not" followed by
    // "in", because "notin" itself lies outside Latin-1.
    for (std::size_t length = name.size(); length >= 2; --length) {
        const auto character = FindEntity(name.substr(0, length));
        if (character && *character < 0x100) return Reference{*character, length + 1};
        // In an attribute value "&region" stays as it is, although it begins with "reg".
        if (openNames == OpenNames::WholeWords) break;
    }
    return std::nullopt;
}

std::string Decode(std::string_view text, OpenNames openNames) {
    std::string decoded;
    decoded.reserve(text.size());
    for (std::size_t at; (at = text.find('&')) != std::string_view::npos;) {
        decoded += text.substr(0, at);
        text.remove_prefix(at);
        auto reference = ReadNumericReference(text);
        if (!reference) reference = ReadNamedReference(text, openNames);
        // Consuming just the "&" guarantees progress. Decoded characters are not read again, so
        // "&amp;lt;" becomes "&lt;" and not "<".
        if (!reference) reference = Reference{U'&', 1};
        // A reference to character 0 disappears from the output.
        if (reference->character != 0) AppendUtf8(decoded, reference->character);
        text.remove_prefix(reference->length);
    }
    return decoded += text;
}

void AppendEscaped(std::string& html, char c) {
    switch (c) {
        case '<':
            html += "&lt;";
            break;
        case '>':
            html += "&gt;";
            break;
        case '&':
            html += "&amp;";
            break;
        case '"':
            html += "&quot;";
            break;
        default:
            html += c;
    }
}

}

std::string DecodeEntities(std::string_view text, bool strict) {
    return Decode(text, strict ? OpenNames::Never : OpenNames::Prefixes);
}

std::string DecodeAttributeValue(std::string_view value) { return Decode(value, OpenNames::WholeWords); }

std::string EncodeEntities(std::string_view text, bool usesNames) {
    std::string html;
    while (!text.empty()) {
        const char32_t character = TakeCharacter(text);
        if (character < 0x80) {
            AppendEscaped(html, static_cast<char>(character));
            continue;
        }
        // The table is sorted by name, so a search by character has to be linear.
        const auto named = std::ranges::find(detail::kEntities, character, &detail::Entity::character);
        html += '&';
        html += usesNames && named != std::end(detail::kEntities) ? std::string(named->name)
                                                                  : '#' + std::to_string(character);
        html += ';';
    }
    return html;
}

std::string EscapeMarkup(std::string_view text) {
    std::string html;
    html.reserve(text.size());
    // Going byte by byte is enough, because the bytes of a longer UTF-8 character never equal an
    // ASCII character.
    for (const char c : text) AppendEscaped(html, c);
    return html;
}

std::string HtmlEscape(std::string_view text, bool afterSpace) {
    std::string html;
    // No-break spaces are first turned into plain ones and then placed anew, so a single one comes
    // out as an ordinary space.
    for (const char c : ReplaceAll(std::string(text), "\u00A0", " ")) {
        const bool isRepeated = c == ' ' && afterSpace;
        if (isRepeated)
            html += "&nbsp;";
        else
            AppendEscaped(html, c);
        // A space written as "&nbsp;" does not count as a space for the next one: three in a row
        // become " ", "&nbsp;", " ".
        afterSpace = c == ' ' && !isRepeated;
    }
    return html;
}

bool IsScriptAddress(std::string_view address) {
    // Browsers ignore white space and control characters in a scheme.
    constexpr std::size_t kLongestPrefix = 16;
    std::string start;
    // The cast keeps bytes above 127 from being negative, which would drop them like control
    // characters. The limit counts kept characters, so leading white space cannot push the scheme
    // out of view.
    for (std::size_t i = 0; i < address.size() && start.size() < kLongestPrefix; ++i)
        if (static_cast<unsigned char>(address[i]) > ' ') start += ToLowerAscii(address[i]);
    // Among data addresses, images are let through, except SVG, which can contain scripts.
    if (start.starts_with("data:"))
        return !start.starts_with("data:image/") || start.starts_with("data:image/svg");
    return start.starts_with("javascript:") || start.starts_with("vbscript:") ||
           start.starts_with("livescript:");
}

}
