#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace mailer {

// Returns the quote prefix at the start of a line ("> ", "JD>> "), or an empty text.
std::string_view GetQuotePrefix(std::string_view line);
std::u16string_view GetQuotePrefix(std::u16string_view line);

// The same for 8-bit text in any character set. After a leading space, " > > " is one prefix.
std::string_view GetQuotePrefixA(std::string_view rawLine);

// Like GetQuotePrefix, for callers that rewrite the line: text that merely contains a ">" ("if x > 5",
// "a -> b") has no prefix.
std::string_view GetCertainQuotePrefix(std::string_view line);

struct QuoteDepth {
    std::size_t nameLength =
        0;                 // the code units before the first ">" of the prefix, without spaces after them
    std::size_t depth = 0; // the number of ">"; 0 for a line that is not quoted
    bool operator==(const QuoteDepth&) const = default;
};
QuoteDepth GetQuoteDepth(std::u16string_view line);

struct QuoteOptions {
    std::string initials{}; // put before the ">"
    bool quoteEmptyLines = false;
    bool keepSignature = false;
    bool operator==(const QuoteOptions&) const = default;
};

// Quotes a text for a reply. Lines that are already quoted go one level deeper, and the signature is dropped.
// Lines of the result end in CR LF; the last one only if the text ended with a line break.
std::string QuoteLines(std::string_view text, const QuoteOptions& options);

}
