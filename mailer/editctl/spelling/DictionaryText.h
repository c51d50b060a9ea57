#pragma once

#include "editctl/spelling/SpellEngine.h"

namespace mailer {
class Charset;
}

// The text files into which user dictionaries are exported. A line is a word, a tab, the letter of the
// entry's type and the other word.
namespace mailer::editctl {

// Returns the character set of a file that has no byte order mark.
const Charset& DictionaryTextCodePage(std::string_view language);

// A text with a UTF-8 byte order mark is read as such, whatever `charset` is. Empty lines are skipped.
std::vector<DictionaryEntry> ImportDictionaryText(std::string_view rawText, const Charset& charset);

struct ExportedDictionary {
    std::string rawText;
    std::size_t written = 0, refused = 0; // Entries that the character set cannot hold are refused.
};
// UTF-8 gets a byte order mark.
ExportedDictionary ExportDictionaryText(std::span<const DictionaryEntry> entries, const Charset& charset);

}
