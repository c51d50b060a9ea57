#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Tokenizing and quoting for structured header fields.
namespace mailer {

struct TRFCToken {
    enum Kind : std::uint8_t { Atom, Special, Quoted, Comment, DomainLiteral };

    Kind kind;
    std::string text;             // without the delimiters, escapes resolved
    std::uint32_t spaceAfter = 0; // white space that followed it

    bool Is(char special) const { return kind == Special && text[0] == special; }
    // Returns the token with its delimiters and escapes restored.
    std::string HeaderForm() const;
};

// Splits a field into tokens. An encoded word is always one atom. An unclosed quote, comment or literal
// extends to the end of the text.
std::vector<TRFCToken> TokenizeRFC822(std::string_view raw);
// Appends up to `count` tokens starting at `at`, and advances `at` past them.
void TokenizeRFC822(std::string_view raw, std::size_t& at, std::size_t count, std::vector<TRFCToken>& tokens);

enum class QuoteFor { QuotedString, Comment, DomainLiteral };
// Escapes every character that would end the delimited text. Control characters become spaces.
std::string QuoteSpecials(std::string_view text, QuoteFor place = QuoteFor::QuotedString);
// Quotes the phrase if it contains one of ()<>[]:;@\,." and returns it unchanged otherwise.
std::string QuotePhraseIfNeeded(std::string_view text);
// Removes double quotes and resolves backslash escapes.
std::string UnquoteText(std::string_view text);
// Unquotes the phrase, unless that would expose a comma, colon, semicolon, quote or angle bracket.
std::string UnquotePhraseIfSafe(std::string_view text);

}
