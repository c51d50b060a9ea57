#include "message/text/Quoting.h"

#include <algorithm>

#include "core/Ascii.h"
#include "message/text/Signature.h"
#include "message/text/TextSettings.h"
#include "message/text/WordBreaks.h"
#include "message/text/Wrapping.h"

namespace mailer {
namespace {

bool IsQuoteSpace(char32_t c) { return c == ' ' || c == kNoBreakSpace; }

bool IsLetterOrDigit(char32_t c) {
    const WordBreakClass kind = GetWordBreakClass(c);
    return kind == WordBreakClass::ALetter || kind == WordBreakClass::Numeric;
}

template <class Char>
std::basic_string_view<Char> PrefixOf(std::basic_string_view<Char> line) {
    const std::size_t limit = GetTextSettings().quotePosition;
    std::size_t position = 0, indent = 0;
    for (std::size_t count = 0;; ++count) {
        if (count >= limit || position >= line.size()) return {};
        const char32_t c = ReadCodePoint(line, position);
        if (c == '>') break;
        if (IsQuoteSpace(c) && count == indent && count < 2)
            ++indent;
        else if (c == '<' || (indent > 0 && !IsLetterOrDigit(c)))
            return {};
    }
    while (position < line.size() && line[position] == '>') ++position;
    if (std::size_t next = position; IsQuoteSpace(ReadCodePoint(line, next))) position = next;
    return line.substr(0, position);
}

template <class Char>
QuoteDepth DepthOf(std::basic_string_view<Char> line) {
    const auto prefix = PrefixOf(line);
    QuoteDepth result{.nameLength = prefix.size()};
    while (result.nameLength > 0) {
        const std::size_t last = PreviousCodePoint(prefix, result.nameLength);
        if (prefix[last] == '>')
            ++result.depth;
        else if (!IsQuoteSpace(CodePointAt(prefix, last)))
            break;
        result.nameLength = last;
    }
    return result;
}

void AppendWrapped(std::string& quoted, std::string_view line, std::string_view prefix, std::size_t width) {
    std::vector<std::string_view> pieces = CutAtSpaces(line, width);
    std::string_view tail;
    if (pieces.size() > 1 && CountCodePoints(pieces.back()) < width / 2) {
        tail = Trim(pieces.back());
        pieces.pop_back();
    }
    for (std::size_t i = 0; i < pieces.size(); ++i)
        quoted.append(i ? "\r\n" : "").append(prefix).append(pieces[i]);
    if (!tail.empty()) quoted.append(" ").append(tail);
}

}

std::string_view GetQuotePrefix(std::string_view line) { return PrefixOf(line); }
std::u16string_view GetQuotePrefix(std::u16string_view line) { return PrefixOf(line); }

std::string_view GetQuotePrefixA(std::string_view rawLine) {
    const auto isSpace = [](char c) { return c == ' ' || c == '\xA0'; };
    std::size_t end = rawLine.substr(0, GetTextSettings().quotePosition).find_first_of("<>");
    if (end == rawLine.npos || rawLine[end] == '<') return {};
    const bool isIndented = isSpace(rawLine[0]);
    if (isIndented) {
        const std::size_t start = isSpace(rawLine[1]) ? 2 : 1;
        if (!std::ranges::all_of(rawLine.substr(start, end - start),
                                 [](char c) { return IsAsciiLetter(c) || IsDigit(c) || (c & 0x80); }))
            return {};
    }
    while (rawLine.substr(end).starts_with('>') || (isIndented && rawLine.substr(end).starts_with(" >")))
        ++end;
    return rawLine.substr(0, end < rawLine.size() && isSpace(rawLine[end]) ? end + 1 : end);
}

std::string_view GetCertainQuotePrefix(std::string_view line) {
    const std::string_view prefix = GetQuotePrefix(line);
    const std::size_t nameLength = prefix.empty() ? 0 : DepthOf(line).nameLength;
    if (nameLength == 0) return prefix;
    const char32_t last = CodePointAt(prefix, PreviousCodePoint(prefix, nameLength));
    const bool isName = prefix[nameLength] == '>' && (IsWordCharacter(last) || last == '.');
    const bool isSetOff = prefix.back() != '>' || prefix.size() == line.size();
    return isName && isSetOff ? prefix : std::string_view();
}

QuoteDepth GetQuoteDepth(std::u16string_view line) { return DepthOf(line); }

std::string QuoteLines(std::string_view text, const QuoteOptions& options) {
    const TextSettings settings = GetTextSettings();
    const std::string prefix = options.initials + "> ";
    const std::size_t width = WidthAfterPrefix(settings.wrapColumn, prefix);

    std::vector<std::string_view> lines = SplitTextLines(text);
    bool endsWithBreak = text.ends_with('\n') || text.ends_with('\r');
    if (!options.keepSignature) {
        const auto separator = std::find_if(lines.rbegin(), lines.rend(), IsSignatureSeparator);
        if (separator != lines.rend()) {
            lines.erase(std::prev(separator.base()), lines.end());
            endsWithBreak = true;
        }
    }

    std::string quoted, expanded;
    quoted.reserve(text.size() + text.size() / 8);
    for (std::string_view line : lines) {
        if (line.find('\t') != line.npos) line = expanded = ExpandTabsInLines(line);
        if (line.empty()) {
            if (options.quoteEmptyLines) quoted.append(options.initials).append(">");
        } else if (!GetCertainQuotePrefix(line).empty()) {
            const std::size_t mark = line.find('>');
            quoted.append(line.substr(0, mark)).append(">").append(line.substr(mark));
        } else if (settings.smartWrapQuotes && line.size() > settings.wrapColumn &&
                   CountCodePoints(line) > settings.wrapColumn) {
            AppendWrapped(quoted, line, prefix, width);
        } else {
            quoted.append(prefix).append(line);
        }
        quoted += "\r\n";
    }
    if (!endsWithBreak && !quoted.empty()) quoted.resize(quoted.size() - 2);
    return quoted;
}

}
