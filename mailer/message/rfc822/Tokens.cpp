#include "message/rfc822/Tokens.h"

#include "core/Ascii.h"
#include "core/Unicode.h"

namespace mailer {

namespace {

constexpr std::string_view kSpecials = "\"(),.:;<>@[\\]";

constexpr bool IsControl(char c) { return static_cast<unsigned char>(c) < 32; }
constexpr bool IsSpecial(char c) { return kSpecials.find(c) != std::string_view::npos; }
constexpr bool EndsAtom(char c) { return IsControl(c) || c == ' ' || IsSpecial(c); }

// Chinese and Japanese senders who label nothing write characters of two bytes, of which the second may look
// like a backslash or a bracket.
constexpr bool IsHigh(char c) { return static_cast<unsigned char>(c) >= 128; }
constexpr bool MayBeSecond(char c) { return c == '[' || c == '\\' || c == ']'; }

// The size of the character at the front of quoted text, where only the backslash matters. In UTF-8 it is
// one.
std::size_t CharacterSize(std::string_view text) {
    if (!IsHigh(text[0])) return 1;
    std::string_view rest = text;
    if (TakeCharacter(rest) != 0xFFFD) return text.size() - rest.size();
    return text.size() > 1 && text[1] == '\\' ? 2 : 1;
}

constexpr std::size_t kLongestWord = 1000;

// The size of the encoded word at the front, 0 when there is none: "=?charset?Q?text?=".
std::size_t EncodedWordSize(std::string_view text) {
    text = text.substr(0, kLongestWord);
    if (!text.starts_with("=?")) return 0;
    std::size_t charsetEnd = 2;
    while (charsetEnd < text.size() && text[charsetEnd] != '?' && !EndsAtom(text[charsetEnd])) ++charsetEnd;
    if (charsetEnd + 2 >= text.size() || text[charsetEnd] != '?' || text[charsetEnd + 2] != '?') return 0;
    for (std::size_t i = charsetEnd + 3; i + 1 < text.size() && !IsSpace(text[i]) && text[i] != '"'; ++i)
        if (text[i] == '?' && text[i + 1] == '=') return i + 2;
    return 0;
}

// Collects a delimited token, and moves `at` past its closing delimiter.
std::string TakeDelimited(std::string_view raw, std::size_t& at, char open, char close) {
    std::string text;
    for (std::size_t depth = 1; ++at < raw.size();) {
        const char c = raw[at];
        if (const std::size_t size = CharacterSize(raw.substr(at)); size > 1 && open != '[') {
            text += raw.substr(at, size);
            at += size - 1;
            continue;
        }
        if (c == '\\' && at + 1 < raw.size()) {
            text += raw[++at];
            continue;
        }
        if (c == close && --depth == 0) break;
        if (c == open && open == '(') ++depth;
        if (c != '\r' && c != '\n') text += c;
    }
    if (at < raw.size()) ++at;
    return text;
}

}

std::vector<TRFCToken> TokenizeRFC822(std::string_view raw) {
    std::vector<TRFCToken> tokens;
    std::size_t at = 0;
    TokenizeRFC822(raw, at, raw.size(), tokens);
    return tokens;
}

void TokenizeRFC822(std::string_view raw, std::size_t& at, std::size_t count,
                    std::vector<TRFCToken>& tokens) {
    const std::size_t limit = tokens.size() + count;
    // The white space after the last token belongs to it.
    while (at < raw.size() && (tokens.size() < limit || IsSpace(raw[at]))) {
        const char c = raw[at];
        if (IsSpace(c) || c == '\0') {
            ++at;
            if (!tokens.empty()) ++tokens.back().spaceAfter;
        } else if (c == '"') {
            tokens.push_back({TRFCToken::Quoted, TakeDelimited(raw, at, '"', '"')});
        } else if (c == '(') {
            tokens.push_back({TRFCToken::Comment, TakeDelimited(raw, at, '(', ')')});
        } else if (c == '[') {
            tokens.push_back({TRFCToken::DomainLiteral, TakeDelimited(raw, at, '[', ']')});
        } else if (c == '\\') {
            at += 2;
        } else if (EndsAtom(c)) {
            tokens.push_back({TRFCToken::Special, std::string(1, c)});
            ++at;
        } else {
            std::size_t end = at;
            while (end < raw.size() &&
                   (!EndsAtom(raw[end]) || (end > at && IsHigh(raw[end - 1]) && MayBeSecond(raw[end])))) {
                const std::size_t word = raw[end] == '=' ? EncodedWordSize(raw.substr(end)) : 0;
                end += word ? word : 1;
            }
            tokens.push_back({TRFCToken::Atom, std::string(raw.substr(at, end - at))});
            at = end;
        }
    }
}

std::string TRFCToken::HeaderForm() const {
    switch (kind) {
        case Quoted:
            return '"' + QuoteSpecials(text) + '"';
        case Comment:
            return '(' + QuoteSpecials(text, QuoteFor::Comment) + ')';
        case DomainLiteral:
            return '[' + QuoteSpecials(text, QuoteFor::DomainLiteral) + ']';
        default:
            return text;
    }
}

std::string QuoteSpecials(std::string_view text, QuoteFor place) {
    const std::string_view marks = place == QuoteFor::QuotedString ? "\"\\"
                                   : place == QuoteFor::Comment    ? "()\\"
                                                                   : "[]\\";
    std::string quoted;
    bool takesBackslash = false; // an incomplete character precedes this one
    for (std::size_t i = 0, size; i < text.size(); i += size) {
        const char c = text[i];
        size = place == QuoteFor::DomainLiteral ? 1 : CharacterSize(text.substr(i));
        const bool isMark = marks.find(c) != std::string_view::npos;
        if (IsControl(c) ||
            (isMark && takesBackslash)) // no line end gets into a header, with a backslash or without
            quoted += ' ';
        else
            quoted.append(isMark ? "\\" : "").append(text.substr(i, size));
        takesBackslash = place != QuoteFor::DomainLiteral && size == 1 && IsHigh(c);
    }
    return quoted;
}

std::string QuotePhraseIfNeeded(std::string_view text) {
    return text.find_first_of(kSpecials) == std::string_view::npos ? std::string(text)
                                                                   : '"' + QuoteSpecials(text) + '"';
}

std::string UnquoteText(std::string_view text) {
    std::string plain;
    for (std::size_t i = 0, size; i < text.size(); i += size) {
        size = 1;
        if (text[i] == '"') continue;
        if (text[i] == '\\' && i + 1 < text.size()) ++i;
        size = CharacterSize(text.substr(i));
        plain += text.substr(i, size);
    }
    return plain;
}

std::string UnquotePhraseIfSafe(std::string_view text) {
    std::string plain = UnquoteText(text);
    return plain.find_first_of(",:;<>\"") == std::string::npos ? plain : std::string(text);
}

}
