#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// The words of structured header fields, and quoting.
namespace mailer {

struct TRFCToken {
    enum Kind : std::uint8_t { Atom, Special, Quoted, Comment, DomainLiteral };

    Kind kind;
    std::string text;             // without the delimiters, escapes resolved
    std::uint32_t spaceAfter = 0; // white space that followed it

    bool Is(char special) const { return kind == Special && text[0] == special; }
    // As it stands in a header: delimiters and escapes put back.
    std::string HeaderForm() const;
};

// Takes a field apart. An encoded word stays one atom, whatever characters its sender left in it. Text that
// ends inside quotes, a comment or a literal gives the token as far as it goes.
std::vector<TRFCToken> TokenizeRFC822(std::string_view raw);
// For long fields: appends up to `count` tokens from `at` on, which comes to stand behind them.
void TokenizeRFC822(std::string_view raw, std::size_t& at, std::size_t count, std::vector<TRFCToken>& tokens);

enum class QuoteFor { QuotedString, Comment, DomainLiteral };
// A backslash before every character that would end or break the delimited text.
std::string QuoteSpecials(std::string_view text, QuoteFor place = QuoteFor::QuotedString);
// In double quotes when the phrase holds one of ()<>[]:;@\,." and unchanged otherwise.
std::string QuotePhraseIfNeeded(std::string_view text);
// Without its double quotes, and escaped characters without their backslash.
std::string UnquoteText(std::string_view text);
// Unquoted, unless a comma, colon, semicolon or "<" would then stand bare.
std::string UnquotePhraseIfSafe(std::string_view text);

}
