#include "editctl/buffer/Selection.h"

#include "editctl/buffer/Characters.h"

namespace mailer::editctl {

TextSpan TMETextSelection::Span() const {
    const TextSpan span = TextSpan::Between(start, end);
    if (kind != SelectionKind::Lines) return span;
    return {{span.start.line, 0}, {span.end.line + (span.end.column > 0 ? 1 : 0), 0}};
}

int TMETextSelection::LastLine() const {
    const TextSpan span = Span();
    const bool endsWithBreak = kind != SelectionKind::Column && span.end.column == 0;
    return std::max(span.start.line, span.end.line - (endsWithBreak ? 1 : 0));
}

void TMETextSelection::Follow(const TextChange& change) {
    for (TextPos* point : {&start, &end}) {
        const TextPos moved = change.Follow(*point, false);
        *point = kind == SelectionKind::Column ? TextPos{moved.line, point->column} : moved;
    }
}

bool SelectionGeometry::IsEmpty(const TMETextSelection& selection) const {
    if (!selection.active || selection.start == selection.end) return true;
    if (selection.kind != SelectionKind::Column) return false;
    const auto [left, right] = GetPixelRange(selection);
    return left == right;
}

std::vector<TextSpan> SelectionGeometry::Spans(const TMETextSelection& selection) const {
    if (IsEmpty(selection)) return {};
    const TextSpan span = selection.Span();
    // An end in virtual space may since have been overtaken by text, and be inside a character.
    const auto snap = [&](TextPos position) {
        position = text_.Clamp(position);
        return TextPos{position.line, CharacterStart(text_.GetLine(position.line), position.column)};
    };
    if (selection.kind != SelectionKind::Column) return {{snap(span.start), snap(span.end)}};
    std::vector<TextSpan> spans;
    for (int line = span.start.line; line <= span.end.line; ++line)
        for (const TextSpan& part : ColumnSpans(selection, line)) spans.push_back(part);
    return spans;
}

std::vector<TextSpan> SelectionGeometry::ColumnSpans(const TMETextSelection& selection, int line) const {
    const TextSpan span = selection.Span();
    std::vector<TextSpan> spans;
    if (line < span.start.line || line > span.end.line || line >= text_.GetLineCount()) return spans;
    const auto [left, right] = GetPixelRange(selection);
    for (TextPos inRow = std::max(span.start, {line, 0}); inRow <= span.end;) {
        const TextSpan row = display_.RowAt(inRow);
        const auto at = [&](int x) {
            return TextPos{line, std::min(display_.XToColumn(inRow, x), row.end.column)};
        };
        spans.push_back(TextSpan::Between(at(left), at(right)));
        if (row.end == text_.LineEnd(line)) break;
        inRow = row.end;
    }
    return spans;
}

std::pair<int, int> SelectionGeometry::GetPixelRange(const TMETextSelection& selection) const {
    return std::minmax({display_.ColumnToX(selection.start), display_.ColumnToX(selection.end)});
}

bool SelectionGeometry::IsOutside(const TMETextSelection& selection, TextPos position) const {
    if (IsEmpty(selection)) return true;
    const TextSpan span = selection.Span();
    switch (selection.kind) {
        case SelectionKind::Stream:
            return position < span.start || position > span.end;
        case SelectionKind::Lines:
            return position < span.start || position >= span.end;
        case SelectionKind::Column:
            break;
    }
    return std::ranges::none_of(ColumnSpans(selection, position.line), [&](const TextSpan& part) {
        return part.start < position && position < part.end;
    });
}

}
