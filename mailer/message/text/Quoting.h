#pragma once

#include <string>
#include <string_view>

namespace mailer {

// Returns the quote prefix at the start of a line ("> ", "JD>> ", "> > "), or an empty text. A line that
// merely contains a ">", such as "if x > 5" or "a -> b", has none. The number of ">" in the prefix is the
// level of the quotation.
std::string_view GetQuotePrefix(std::string_view line);
std::u16string_view GetQuotePrefix(std::u16string_view line);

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
