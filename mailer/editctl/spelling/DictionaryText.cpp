/*
 * Converts user dictionaries to and from lines of text. Import decodes the whole file first and
 * then splits it, while export encodes line by line, so that one word outside the character set
 * costs only its own line. Both use the same letter table through RowOf, once by letter and once
 * by type.
 */
#include "editctl/spelling/DictionaryText.h"

#include <algorithm>

#include "core/Ascii.h"
#include "editctl/spelling/Languages.h"
#include "message/charsets/Charset.h"

namespace mailer::editctl {

namespace {

constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

// Ignore has to stay first, because RowOf falls back to the first row: an unknown letter such as
// 'x' is read as Ignore.
constexpr struct TypeLetter {
    EntryType type;
    char letter;
} kLetters[] = {{EntryType::Ignore, 'i'},
                {EntryType::AutoChange, 'a'},
                {EntryType::AutoChangeKeepingCase, 'A'},
                {EntryType::ConditionalChange, 'c'},
                {EntryType::ConditionalChangeKeepingCase, 'C'},
                {EntryType::Exclude, 'e'}};

constexpr struct {
    std::uint32_t codePage;
    std::string_view languages;
} kCodePages[] = {{1252, "AF AM BR CT DA EA FC FI FR GE GN GO HR IC IN IT NL NN NO PB PT SP SQ SW"},
                  {1250, "CS CZ HU PL RO SK SL SR"},
                  {1251, "BE BG RU UK"},
                  {1253, "EL"},
                  {1254, "TU"},
                  {1255, "HE"},
                  {1256, "AR FA"},
                  {1257, "ET LT LV"},
                  {1258, "VI"},
                  {874, "TH"},
                  {932, "JA"},
                  {949, "KO"}};

// Returns the row with this value, or else the first.
template <class Value>
const TypeLetter& RowOf(Value value, Value TypeLetter::* column) {
    const auto found = std::ranges::find(kLetters, value, column);
    return found == std::end(kLetters) ? kLetters[0] : *found;
}

}

const Charset& DictionaryTextCodePage(std::string_view language) {
    const std::vector<std::string_view> tokens = LanguageTokens(language);
    // Only the first token of the language counts. A row whose code page has no character set is
    // passed over, and with no usable row the default applies.
    for (const auto& row : kCodePages)
        if (!tokens.empty() && ContainsWordToken(ToUpperAscii(tokens.front()), row.languages))
            if (const Charset* charset = FindCharsetByCodePage(row.codePage)) return *charset;
    return DefaultCharset();
}

std::vector<DictionaryEntry> ImportDictionaryText(std::string_view rawText, const Charset& charset) {
    const std::string text = (rawText.starts_with(kByteOrderMark) ? Utf8Charset() : charset).Decode(rawText);
    std::vector<DictionaryEntry> entries;
    for (const std::string_view line : SplitLines(text)) {
        const std::size_t tab = line.find('\t');
        // The line "teh", tab, "athe" gives the word "teh", the type AutoChange from the letter
        // 'a', and the other word "the". A line without a tab is a word alone.
        if (tab != line.npos && tab + 1 < line.size())
            entries.push_back({std::string(line.substr(0, tab)),
                               RowOf(line[tab + 1], &TypeLetter::letter).type,
                               std::string(line.substr(tab + 2))});
        else if (!line.empty())
            entries.push_back({std::string(line)});
    }
    return entries;
}

ExportedDictionary ExportDictionaryText(std::span<const DictionaryEntry> entries, const Charset& charset) {
    // Compares addresses, so only the object that Utf8Charset returns gets the mark.
    ExportedDictionary exported{&charset == &Utf8Charset() ? std::string(kByteOrderMark) : ""};
    for (const DictionaryEntry& entry : entries) {
        const auto line = charset.Encode(entry.word + '\t' + RowOf(entry.type, &TypeLetter::type).letter +
                                         entry.otherWord + "\r\n");
        // A line that cannot be encoded is counted as refused and adds nothing to the text.
        ++(line ? exported.written : exported.refused);
        exported.rawText += line.value_or("");
    }
    return exported;
}

}
