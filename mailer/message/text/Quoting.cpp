#include "message/text/Quoting.h"

#include <algorithm>
#include <utility>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "message/text/Signature.h"
#include "message/text/TextSettings.h"
#include "message/text/WordBreaks.h"
#include "message/text/Wrapping.h"

namespace mailer {
namespace {

constexpr std::size_t kWidestPage = 120;

bool IsQuoteSpace(char32_t c) { return c == ' ' || c == kNoBreakSpace; }

bool IsLetterOrDigit(char32_t c) {
    const WordBreakClass kind = GetWordBreakClass(c);
    return kind == WordBreakClass::ALetter || kind == WordBreakClass::Numeric;
}

template <class Char>
std::basic_string_view<Char> PrefixOf(std::basic_string_view<Char> line) {
    const std::size_t limit = GetTextSettings().quotePosition;
    std::size_t end = 0, count = 0, indent = 0;
    char32_t previous = ' ', last = ' '; // The characters before the first ">".
    for (;; ++count) {
        if (count >= limit || end >= line.size()) return {};
        const char32_t c = ReadCodePoint(line, end);
        if (c == '>') break;
        if (IsQuoteSpace(c) && count == indent && count < 2)
            ++indent;
        else if (c == '<' || (indent > 0 && !IsLetterOrDigit(c)))
            return {};
        previous = std::exchange(last, c);
    }
    const bool hasName = count > indent;
    if (hasName && !IsWordCharacter(last) && last != '.') return {};         // "x > 5", "a -> b"
    if (last >= '0' && last <= '9' && !IsWordCharacter(previous)) return {}; // "make 2> errors"
    // Moves `end` past a run of ">" and one space. Returns whether there is a space.
    const auto takeMarks = [&] {
        end = std::min(line.find_first_not_of(Char('>'), end), line.size());
        std::size_t next = end;
        const bool hasSpace = IsQuoteSpace(ReadCodePoint(line, next));
        if (hasSpace) end = next;
        return hasSpace;
    };
    if (!takeMarks() && hasName && end < line.size()) return {}; // "x>5"
    while (end < line.size() && line[end] == '>') takeMarks();
    return line.substr(0, end);
}

// Whether the character leaves no mark on the page: a space of any kind, or one without a width.
bool IsInvisible(std::string_view character) {
    if (static_cast<unsigned char>(character[0]) < 0x80) return character[0] <= ' ';
    return WithSingleSpaces(std::string(" ").append(character)) == " ";
}

std::string_view FirstCharacter(std::string_view text) { return text.substr(0, SkipCodePoints(text, 0, 1)); }

// Whether nothing can be seen in the line except its quote prefix.
bool IsEmptyLine(std::string_view line) {
    line.remove_prefix(GetQuotePrefix(line).size());
    while (!line.empty() && IsInvisible(FirstCharacter(line)))
        line.remove_prefix(FirstCharacter(line).size());
    return line.empty();
}

// Whoever answers must see what the quotation contains, and not send back a text that is hidden far below.
std::vector<std::string_view> CloseTallGaps(const std::vector<std::string_view>& lines) {
    constexpr std::ptrdiff_t kMaxEmptyLines = 5;
    std::vector<std::string_view> closed;
    for (auto line = lines.begin(); line != lines.end();) {
        const auto next = std::find_if_not(line, lines.end(), IsEmptyLine);
        closed.insert(closed.end(), line, next - line > kMaxEmptyLines ? line + 1 : next);
        line = next;
        if (line != lines.end()) closed.push_back(*line++);
    }
    return closed;
}

// The same for text that is hidden far to the right. A line of ordinary length is unchanged. In a longer one,
// the text after a long gap starts before the wrap column, or else the gap becomes one space. So the
// indentation of program code stays.
std::string CloseWideGaps(std::string_view line, std::size_t wrapColumn) {
    constexpr std::size_t kMaxGap = 20;
    std::string result;
    std::size_t column = 0, gapColumns = 0, gapBytes = 0, removed = 0;
    const auto endGap = [&] {
        if (gapColumns > kMaxGap && column > wrapColumn) {
            result.replace(result.size() - gapBytes, gapBytes, " ");
            column -= gapColumns - 1;
            removed += gapColumns - 1;
        }
        gapColumns = gapBytes = 0;
    };
    for (std::string_view rest = line; !rest.empty();) {
        const std::string_view character = FirstCharacter(rest);
        rest.remove_prefix(character.size());
        std::size_t width = 1;
        if (IsInvisible(character)) {
            // Many of the rarer spaces are as wide as two letters, but not the one of Braille patterns.
            if (character.size() > 2 && character != "\u2800") width = 2;
            gapColumns += width;
            gapBytes += character.size();
        } else {
            endGap();
        }
        column += width;
        result += character;
    }
    endGap();
    return column + removed > wrapColumn * 3 / 2 ? result : std::string(line);
}

// Appends the line, with its tabs expanded if it has to be wrapped.
void AppendWrapped(std::string& quoted, std::string_view line, std::string_view expanded,
                   std::string_view prefix, std::size_t width) {
    std::vector<std::string_view> pieces = CutAtSpaces(expanded, width);
    std::string_view tail;
    // After a long word, it would be out of the window.
    if (pieces.size() > 1 && CountCodePoints(pieces.back()) < width / 2 &&
        CountCodePoints(pieces[pieces.size() - 2]) <= width) {
        tail = Trim(pieces.back());
        pieces.pop_back();
    }
    if (pieces.size() == 1) {
        quoted.append(prefix).append(line);
        return;
    }
    for (std::size_t i = 0; i < pieces.size(); ++i)
        quoted.append(i ? "\r\n" : "").append(prefix).append(pieces[i]);
    if (!tail.empty()) quoted.append(" ").append(tail);
}

}

std::string_view GetQuotePrefix(std::string_view line) { return PrefixOf(line); }
std::u16string_view GetQuotePrefix(std::u16string_view line) { return PrefixOf(line); }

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
    lines = CloseTallGaps(lines);

    // Without wrapping, the window still has an edge.
    const std::size_t page =
        settings.wrapColumn > kWidestPage ? TextSettings().wrapColumn : settings.wrapColumn;
    std::string quoted, expanded;
    quoted.reserve(text.size() + text.size() / 8);
    for (std::string_view line : lines) {
        // Tabs stay, because patches depend on them, except in a line that is wrapped.
        std::string_view shown = line;
        if (line.find('\t') != line.npos) shown = expanded = ExpandTabsInLines(line);
        if (shown.size() > page)
            if (std::string closed = CloseWideGaps(shown, page); closed.size() < shown.size())
                line = shown = expanded = std::move(closed);
        if (line.empty()) {
            if (options.quoteEmptyLines) quoted.append(options.initials).append(">");
        } else if (!GetQuotePrefix(shown).empty()) {
            const std::size_t mark = line.find('>');
            quoted.append(line.substr(0, mark)).append(">").append(line.substr(mark));
        } else if (settings.smartWrapQuotes && shown.size() > settings.wrapColumn &&
                   CountCodePoints(shown) > settings.wrapColumn) {
            AppendWrapped(quoted, line, shown, prefix, width);
        } else {
            quoted.append(prefix).append(line);
        }
        quoted += "\r\n";
    }
    if (!endsWithBreak && !quoted.empty()) quoted.resize(quoted.size() - 2);
    return quoted;
}

}
