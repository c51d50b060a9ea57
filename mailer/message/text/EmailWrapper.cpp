/*
 * Refills one paragraph and keeps carets and selection ends with their words. The lines lose their
 * shared quote prefix and surplus spaces and become one text, from which new lines are cut until
 * none is left. Each point is tied to a byte of the old text that is not a space and looked up in
 * the new lines; this works because both hold the same such bytes in the same order. The work is
 * done in UTF-8, where prefix sizes count bytes but widths count code points. The UTF-16 overload
 * converts lines and columns there and back.
 */
#include "message/text/EmailWrapper.h"

#include <unicode/uchar.h>

#include <algorithm>

#include "message/text/Quoting.h"
#include "message/text/WordBreaks.h"
#include "message/text/Wrapping.h"

namespace mailer {
namespace {

using Lines = std::vector<std::string>;
using Point = TEmailWrapper::Point;
constexpr std::size_t kNone = std::string::npos;

std::size_t CountNonSpaces(std::string_view text) {
    return text.size() - static_cast<std::size_t>(std::ranges::count(text, ' '));
}

std::string_view After(std::string_view line, std::size_t offset) {
    // substr throws if the offset is beyond the end, which happens with blank lines shorter than
    // the prefix and with npos when no text is left.
    return line.substr(std::min(offset, line.size()));
}

// Returns the fewest spaces that follow `offset` in the lines that have text there.
std::size_t SmallestIndent(const Lines& lines, std::size_t offset) {
    std::size_t smallest = kNone;
    for (const std::string& line : lines)
        smallest = std::min(smallest, After(line, offset).find_first_not_of(' '));
    return smallest == kNone ? 0 : smallest;
}

std::string SharedPrefix(const Lines& lines) {
    const std::string_view prefix = GetQuotePrefix(lines.front());
    if (prefix.empty() ||
        !std::ranges::all_of(lines, [&](const std::string& line) { return GetQuotePrefix(line) == prefix; }))
        return {};
    // The indent that all quoted lines share joins the prefix: if two and four spaces follow a
    // ">", the result is ">" and two spaces.
    return std::string(prefix).append(SmallestIndent(lines, prefix.size()), ' ');
}

std::string JoinWords(const Lines& lines, std::size_t prefixSize, bool twoBlanks) {
    std::string text;
    for (const std::string& line : lines) {
        const std::string_view words = After(line, prefixSize);
        for (std::size_t begin = words.find_first_not_of(' '); begin != kNone;) {
            if (const std::string_view done = text; !done.empty())
                text += twoBlanks && IsSentenceEnd(CodePointAt(done, PreviousCodePoint(done, done.size())))
                            ? "  "
                            : " ";
            const std::size_t end = words.find(' ', begin);
            text += words.substr(begin, end - begin);
            begin = words.find_first_not_of(' ', end);
        }
    }
    return text;
}

// Chinese and Japanese are written without spaces; a line may end after any of their characters, unless what
// follows must not start a line.
bool MayBreakWithoutSpace(std::string_view text, std::size_t position) {
    const auto lineBreakClass = [&](std::size_t at) {
        return u_getIntPropertyValue(static_cast<UChar32>(CodePointAt(text, at)), UCHAR_LINE_BREAK);
    };
    const std::size_t previous = PreviousCodePoint(text, position);
    const auto before = static_cast<UChar32>(CodePointAt(text, previous));
    // Only a wide character lets a line end without a space; emoji can be wide too but are left
    // out.
    const auto cells = u_getIntPropertyValue(before, UCHAR_EAST_ASIAN_WIDTH);
    if ((cells != U_EA_WIDE && cells != U_EA_FULLWIDTH) || u_hasBinaryProperty(before, UCHAR_EMOJI))
        return false;
    const auto first = lineBreakClass(previous), second = lineBreakClass(position);
    if (first == U_LB_OPEN_PUNCTUATION || first == U_LB_H2 || first == U_LB_H3)
        return false; // H2, H3: Korean
    // The position must also be a grapheme boundary, or a combining mark would be parted from its
    // base.
    return second != U_LB_CLOSE_PUNCTUATION && second != U_LB_NONSTARTER && second != U_LB_EXCLAMATION &&
           NextGrapheme(text, previous) == position;
}

// Returns the end of the first line of `text`, which starts with a word.
std::size_t FindBreak(std::string_view text, std::size_t room) {
    std::size_t end = SkipCodePoints(text, 0, room);
    if (end == text.size()) return end;
    // Goes back from the furthest offset that fits. In "hello world" with room for 7 it moves from
    // offset 7 to the space at 5; with room for 5 it stops at once, as the space itself need not
    // fit.
    while (end > 0 && text[end] != ' ' && !MayBreakWithoutSpace(text, end))
        end = PreviousCodePoint(text, end);
    while (end > 0 && text[end - 1] == ' ') --end;
    // A first word longer than the room is kept whole. The result is above 0 either way, without
    // which the loop in Rewrap would not end.
    return end > 0 ? end : std::min(text.find(' '), text.size());
}

// Formatting changes only spaces and prefixes, so a point is tied to the n-th other byte of the paragraph.
struct Anchor {
    // AtText stands right before a byte that is not a space, AfterText somewhere behind one on the
    // same line. InIndent and InPrefix come before the first text of their line.
    enum class Kind { AtText, AfterText, InIndent, InPrefix };
    Kind kind;
    std::size_t index;
    std::size_t distance; // from the end of that byte for AfterText; otherwise the old column
};

Anchor AnchorOf(const Point& point, const Lines& lines, std::size_t prefixSize) {
    const std::size_t lineIndex = std::min(point.line, lines.size() - 1);
    std::size_t index = 0;
    for (std::size_t i = 0; i < lineIndex; ++i) index += CountNonSpaces(After(lines[i], prefixSize));
    if (point.column < prefixSize) return {Anchor::Kind::InPrefix, index, point.column};

    const std::string_view text = After(lines[lineIndex], prefixSize);
    const std::size_t column = point.column - prefixSize;
    const std::string_view before = text.substr(0, column);
    index += CountNonSpaces(before);
    if (column < text.size() && text[column] != ' ') return {Anchor::Kind::AtText, index, point.column};
    const std::size_t last = before.find_last_not_of(' ');
    if (last == kNone) return {Anchor::Kind::InIndent, index, point.column};
    // "ab    cd" with column 5 gives index 1, the "b", and distance 3. MovePoint goes no further
    // than the next word, so in "ab cd" the point lands at 3.
    return {Anchor::Kind::AfterText, index - 1, column - last - 1};
}

void MovePoint(Point& point, const Anchor& anchor, Lines& lines, std::size_t prefixSize) {
    // This position remains if no new line holds the byte, as for a point in a blank line behind
    // all the text.
    point.line = lines.size() - 1;
    point.column = lines.back().size();
    std::size_t remaining = anchor.index;
    for (std::size_t i = 0; i < lines.size(); ++i) {
        std::string& line = lines[i];
        const std::size_t count = CountNonSpaces(After(line, prefixSize));
        if (remaining >= count) {
            remaining -= count;
            continue;
        }
        const std::size_t first = line.find_first_not_of(' ', prefixSize);
        std::size_t column = first;
        for (; remaining > 0; --remaining) column = line.find_first_not_of(' ', column + 1);
        if (anchor.kind == Anchor::Kind::AfterText)
            column = std::min(column + 1 + anchor.distance, line.find_first_not_of(' ', column + 1));
        else if (anchor.kind == Anchor::Kind::InPrefix ||
                 (anchor.kind == Anchor::Kind::InIndent && column == first))
            column = std::min(column, anchor.distance);
        if (point.pad && column > line.size()) line.resize(column, ' ');
        point.line = i;
        point.column = column;
        return;
    }
}

}

bool TEmailWrapper::Rewrap(std::vector<std::string>& lines) {
    if (lines.empty()) return false;
    const std::string prefix = SharedPrefix(lines);
    const std::string text = JoinWords(lines, prefix.size(), twoBlanks);
    if (text.empty()) return false;

    const bool isPadded = alignment == Alignment::Right || alignment == Alignment::Centre;
    // The sizes are unsigned, so a prefix wider than `width` must give 0 here and not wrap around.
    // A width of 72 with the prefix "> " leaves 70, and an indent of 4 then leaves a room of 66.
    const std::size_t textWidth = width - std::min(width, CountCodePoints(prefix));
    const std::size_t other = !prefix.empty() ? 0 : firstIndent ? otherIndent : SmallestIndent(lines, 0);
    const std::size_t first = prefix.empty() && !isPadded ? firstIndent.value_or(other) : other;

    Lines wrapped;
    for (std::string_view rest = text; !rest.empty();) {
        std::size_t indent = wrapped.empty() ? first : other;
        const std::size_t room = textWidth > indent ? textWidth - indent : 1;
        std::string line(rest.substr(0, FindBreak(rest, room)));
        rest = After(rest, rest.find_first_not_of(' ', line.size()));
        if (alignment == Alignment::Justify && !rest.empty()) Justify(line, room);
        if (isPadded) {
            // With a width of 20, a line of 12 gets 8 spaces when aligned right and 4 when
            // centred.
            indent = textWidth - std::min(textWidth, CountCodePoints(line));
            if (alignment == Alignment::Centre) indent /= 2;
        }
        wrapped.push_back(prefix + std::string(indent, ' ') + line);
    }

    // Works on a copy, since the points must stay if nothing changed. It comes before the
    // comparison because padding can add spaces: "word " with a caret at its end and `pad` set is
    // rebuilt just as it was, so the typed space survives.
    std::vector<Point> moved = points;
    for (Point& point : moved)
        MovePoint(point, AnchorOf(point, lines, prefix.size()), wrapped, prefix.size());
    if (wrapped == lines) return false;
    lines = std::move(wrapped);
    points = std::move(moved);
    return true;
}

bool TEmailWrapper::Rewrap(std::vector<std::u16string>& lines) {
    if (lines.empty()) return false;
    Lines narrow;
    for (const std::u16string& line : lines) narrow.push_back(Utf8Of(line));
    // The other overload works on the same `points`, whose columns are about to count bytes; if it
    // changes nothing, the old ones must come back.
    const std::vector<Point> oldPoints = points;
    for (Point& point : points) {
        const std::u16string before = lines[std::min(point.line, lines.size() - 1)].substr(0, point.column);
        // The part beyond the line's end is carried over as it is: column 5 in "né" is 2 units and
        // 3 beyond, which becomes 3 bytes and 3 beyond, so 6.
        point.column = point.column - before.size() + Utf8Of(before).size();
    }
    if (!Rewrap(narrow)) {
        points = oldPoints;
        return false;
    }
    for (Point& point : points) {
        const std::string before = narrow[point.line].substr(0, point.column);
        point.column = point.column - before.size() + Utf16Of(before).size();
    }
    lines.clear();
    for (const std::string& line : narrow) lines.push_back(Utf16Of(line));
    return true;
}

}
