#pragma once

#include <algorithm>
#include <compare>
#include <string_view>

namespace mailer::editctl {

// A place in the text. Both numbers count from 0, columns in UTF-16 units. A position may be beyond the end
// of its line (virtual space) or below the last line (a virtual line).
struct TextPos {
    int line = 0;
    int column = 0;
    auto operator<=>(const TextPos&) const = default;
};

// The text from `start` up to, but not including, `end`.
struct TextSpan {
    TextPos start, end;

    static TextSpan Between(TextPos a, TextPos b) { return {std::min(a, b), std::max(a, b)}; }
    static TextSpan OnLine(int line, int from, int to) { return {{line, from}, {line, to}}; }
    bool IsEmpty() const { return start >= end; }
    auto operator<=>(const TextSpan&) const = default;
};

// Describes one change: the text from `start` to `oldEnd` was replaced by a text that ends at `newEnd`.
struct TextChange {
    TextPos start, oldEnd, newEnd;
    // Set when virtual space was filled or trailing spaces were trimmed, which moves no position.
    bool keepsPositions = false;
    // The old text, valid while the change is being reported.
    std::u16string_view removed;

    bool IsWithinLine() const { return oldEnd.line == start.line && newEnd.line == start.line; }

    // Returns where a position is after the change. One inside the replaced text moves to its start. Text
    // inserted exactly at the position goes before it only when `pushed` is set.
    TextPos Follow(TextPos position, bool pushed = true) const {
        if (keepsPositions || position < start || (position == start && !pushed)) return position;
        if (position < oldEnd) return start;
        if (position.line > oldEnd.line) return {position.line + newEnd.line - oldEnd.line, position.column};
        return {newEnd.line, newEnd.column + position.column - oldEnd.column};
    }
};

inline int Length(std::u16string_view text) { return static_cast<int>(text.size()); }

// Returns where a text whose lines are separated by LF ends when it begins at `start`.
inline TextPos EndOfText(TextPos start, std::u16string_view text) {
    const std::size_t lastBreak = text.rfind(u'\n');
    if (lastBreak == text.npos) return {start.line, start.column + Length(text)};
    return {start.line + static_cast<int>(std::ranges::count(text, u'\n')),
            Length(text.substr(lastBreak + 1))};
}

}
