// The commands that work on paragraphs, blocks of lines and selections as a whole.

#include <unicode/uchar.h>

#include <ranges>
#include <span>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "editctl/buffer/CalculationErrors.h"
#include "editctl/buffer/Commands.h"
#include "editctl/buffer/TextNames.h"
#include "message/text/Quoting.h"
#include "message/text/TextSettings.h"
#include "message/text/WordBreaks.h"
#include "message/text/Wrapping.h"

namespace mailer::editctl::commands {

namespace {

struct Block {
    int first, last;
};

std::optional<Block> BlockOf(const EditContext& edit, const TMETextSelection& selection) {
    const Block block{selection.Span().start.line,
                      std::min(selection.LastLine(), edit.text.GetLineCount() - 1)};
    if (edit.caret.Geometry().IsEmpty(selection) || block.first > block.last) return std::nullopt;
    return block;
}

std::optional<TMETextSelection> FirstSelection(const EditContext& edit) {
    for (const TMETextSelection& selection : edit.caret.Selections())
        if (BlockOf(edit, selection)) return selection;
    return std::nullopt;
}

std::optional<Block> ParagraphAt(const EditContext& edit, int line) {
    const auto prefixOf = [&](int index) {
        const bool quotes = edit.options.Has(EditOption::QuoteContinuation);
        return quotes ? GetQuotePrefix(edit.text.GetLine(index)) : std::u16string_view();
    };
    const std::u16string_view prefix = prefixOf(line);
    const auto belongs = [&](int index) {
        const std::u16string_view text = edit.text.GetLine(index);
        return GetQuotePrefix(text) == prefix && !IsBlankLine(text.substr(prefix.size())) &&
               !IsSignatureLine(text);
    };
    const std::u16string_view own = edit.text.GetLine(line);
    if (IsBlankLine(own.substr(prefix.size())) || IsSignatureLine(own)) return std::nullopt;
    Block block{line, line};
    while (belongs(block.first - 1)) --block.first;
    while (belongs(block.last + 1)) ++block.last;
    return block;
}

// Replaces only the lines that differ, which keeps the undo record of automatic formatting small.
void ReplaceBlock(EditContext& edit, Block block, std::span<const std::u16string> lines) {
    const auto canShrink = [&] { return lines.size() > 1 && block.first < block.last; };
    for (; canShrink() && lines.front() == edit.text.GetLine(block.first); ++block.first)
        lines = lines.subspan(1);
    for (; canShrink() && lines.back() == edit.text.GetLine(block.last); --block.last)
        lines = lines.first(lines.size() - 1);
    std::u16string text;
    for (const std::u16string& line : lines) text.append(line).push_back(u'\n');
    text.pop_back();
    edit.text.ReplaceText({{block.first, 0}, edit.text.LineEnd(block.last)}, text);
}

// Runs a change that moves no text sideways, and leaves the caret and the selections as they were.
void KeepingPositions(EditContext& edit, auto change) {
    const TextPos caret = edit.caret.Position();
    const std::vector<TMETextSelection> selections = edit.caret.Selections();
    change();
    edit.caret.SetSelections(selections);
    edit.caret.SetPosition(caret);
}

// Returns the column that follows the first `width` characters; a virtual one when the line is shorter. A tab
// is as wide as the spaces up to the next tab stop.
int ColumnAfter(std::u16string_view line, std::size_t width) {
    std::size_t column = 0, before = 0;
    while (before < width && column < line.size()) {
        before += line[column] == u'\t' ? kTextTabWidth - before % kTextTabWidth : 1;
        if (before <= width) ReadCodePoint(line, column);
    }
    return static_cast<int>(column + (width - std::min(before, width)));
}

// Formatting moves words, which only spaces can place.
void ExpandTabs(EditContext& edit, Block block) {
    for (int line = block.first; line <= block.last; ++line)
        for (std::size_t tab; (tab = edit.text.GetLine(line).find(u'\t')) != std::u16string_view::npos;) {
            const int column = static_cast<int>(tab);
            edit.text.ReplaceText(TextSpan::OnLine(line, column, column + 1),
                                  std::u16string(kTextTabWidth - tab % kTextTabWidth, u' '));
        }
}

// Returns the column at which the second line starts, or 0 when the line cannot be broken.
int FindWrapColumn(std::u16string_view line, int textStart, int width) {
    for (int column = CharacterStart(line, width); column > textStart; column = PreviousColumn(line, column))
        if (line[column] == u' ' || u_hasBinaryProperty(CodePointAt(line, column), UCHAR_IDEOGRAPHIC))
            return NextColumn(line, column);
    return static_cast<int>(line.find(u' ', std::max(width, textStart)) + 1);
}

void InsertColumn(EditContext& edit, std::u16string_view text) {
    if (text.ends_with(u'\n')) text.remove_suffix(1);
    const TextPos start = edit.caret.Position();
    const int x = edit.display.ColumnToX(start);
    int right = x;
    int line = start.line;
    for (const std::u16string_view part : SplitAtBreaks(text)) {
        const TextPos at = line == start.line ? start : TextPos{line, edit.display.XToColumn({line, 0}, x)};
        const TextPos end = edit.text.InsertText(at, part);
        if (edit.caret.HasPersistentSelection()) right = std::max(right, edit.display.ColumnToX(end));
        if (line++ == start.line) edit.caret.SetPosition(end);
    }
    if (edit.caret.HasPersistentSelection())
        edit.caret.Select({start, {line - 1, edit.display.XToColumn({line - 1, 0}, right)}},
                          SelectionKind::Column);
}

void InsertAtCaret(EditContext& edit, std::u16string_view text, bool asColumn) {
    if (text.empty()) return;
    edit.caret.ClearSelections();
    if (asColumn) return InsertColumn(edit, text);
    const TextPos start = edit.caret.Position();
    const TextPos end = edit.text.InsertText(start, text);
    edit.caret.SetPosition(end);
    if (edit.caret.HasPersistentSelection()) {
        const bool byLines = edit.caret.GetSelectionKind() == SelectionKind::Lines;
        edit.caret.Select({start, end}, byLines ? SelectionKind::Lines : SelectionKind::Stream);
    }
}

}

void Format(EditContext& edit, Alignment alignment) {
    std::vector<TMETextSelection> selections = edit.caret.Selections();
    std::optional<Block> block = selections.empty() ? std::nullopt : BlockOf(edit, selections.back());
    if (!block) block = ParagraphAt(edit, edit.caret.Position().line);
    if (!block) return;
    ExpandTabs(edit, *block);
    selections = edit.caret.Selections();
    TextPos caret = edit.caret.Position();

    std::vector<std::u16string> lines;
    for (int line = block->first; line <= block->last; ++line) lines.emplace_back(edit.text.GetLine(line));
    TEmailWrapper wrapper;
    wrapper.width = GetTextSettings().wrapColumn;
    wrapper.alignment = alignment;
    wrapper.twoBlanks = edit.options.twoBlanksAfterSentence;
    if (edit.options.Has(EditOption::AutoIndent)) wrapper.firstIndent.reset();

    std::vector<TextPos*> points{&caret};
    for (TMETextSelection& selection : selections)
        points.insert(points.end(), {&selection.start, &selection.end});
    const auto isInside = [&](const TextPos* point) {
        return point->line >= block->first && point->line <= block->last;
    };
    for (const TextPos* point : points | std::views::filter(isInside))
        wrapper.points.push_back({static_cast<std::size_t>(point->line - block->first),
                                  static_cast<std::size_t>(point->column),
                                  point == &caret && point->column <= edit.text.GetLineLength(point->line)});
    if (!wrapper.Rewrap(lines)) return;

    ReplaceBlock(edit, *block, lines);
    auto moved = wrapper.points.begin();
    for (TextPos* point : points) {
        if (isInside(point)) {
            *point = {block->first + static_cast<int>(moved->line), static_cast<int>(moved->column)};
            ++moved;
        } else if (point->line > block->last) {
            point->line += static_cast<int>(lines.size()) - (block->last - block->first + 1);
        }
    }
    edit.caret.SetSelections(std::move(selections));
    edit.caret.SetPosition(caret);
}

void AutoWrap(EditContext& edit, int typed) {
    const TextPos caret = edit.caret.Position();
    const std::u16string_view line = edit.text.GetLine(caret.line);
    const std::size_t wrapWidth = GetTextSettings().wrapColumn;
    const int width = ColumnAfter(line, wrapWidth);
    if (caret.column <= width || LengthWithoutTrailingSpaces(line) <= width) return;

    std::u16string continuation(edit.options.Has(EditOption::QuoteContinuation) ? GetQuotePrefix(line) : u"");
    const int textStart = SkipSpaces(line, Length(continuation));
    if (continuation.empty() && edit.options.Has(EditOption::AutoIndent)) {
        const std::u16string_view next = edit.text.GetLine(caret.line + 1);
        continuation = line.substr(0, next.empty() ? textStart : std::min(textStart, SkipSpaces(next)));
    }
    int column = FindWrapColumn(line, textStart, width);
    if (column == 0) return;
    if (column < caret.column) column = std::min(SkipSpaces(line, column), caret.column);
    // Typing moves one word at a time past the wrap column. If the caret was past it before and one break is
    // not enough, or if several lines of text follow the caret, the line is a pasted paragraph. Keep that.
    const int length = LengthWithoutTrailingSpaces(line);
    const auto needsMoreBreaks = [&] {
        const int next = length - column > width ? FindWrapColumn(line, column, column + width) : 0;
        return next > 0 && next <= column + width + 1;
    };
    if ((caret.column - typed > width && needsMoreBreaks()) || length - caret.column > 2 * width) return;

    const int textEnd = LengthWithoutTrailingSpaces(line.substr(0, column));
    std::string words = Utf8Of(line.substr(textStart, textEnd - textStart));
    edit.text.InsertText({caret.line, column}, u'\n' + continuation);
    if (edit.options.Has(EditOption::Justify) && static_cast<std::size_t>(textStart) < wrapWidth &&
        Justify(words, wrapWidth - textStart))
        edit.text.ReplaceText(TextSpan::OnLine(caret.line, textStart, column), Utf16Of(words));
    // The space at which the line was broken is not the user's. Only a free caret leaves it to the option.
    if (edit.TrimsLines() || !edit.caret.HasVirtualSpace()) edit.text.TrimLine(caret.line);
}

void Indent(EditContext& edit, bool outwards) {
    const auto selection = FirstSelection(edit);
    if (!selection) return;
    const Block block = *BlockOf(edit, *selection);
    edit.command.mergeKey = {block.first, block.last};
    for (int line = block.first; line <= block.last; ++line) {
        const std::u16string_view text = edit.text.GetLine(line);
        if (outwards && SkipSpaces(text) > 0) edit.text.DeleteText(TextSpan::OnLine(line, 0, 1));
        if (!outwards && !text.empty()) edit.text.InsertText({line, 0}, u" ");
    }
}

void ChangeSelectedCase(EditContext& edit, CaseChange change) {
    std::vector<TextSpan> spans;
    for (const TMETextSelection& selection : edit.caret.GetSortedSelections()) {
        for (TextSpan span : edit.caret.Geometry().Spans(selection)) {
            // A rectangle takes the whole words that its sides cut.
            if (selection.kind == SelectionKind::Column && !span.IsEmpty()) {
                const TextSpan left = edit.text.GetWordAt(span.start), right = edit.text.GetWordAt(span.end);
                if (left.end > span.start) span.start = left.start;
                if (right.start < span.end) span.end = right.end;
            }
            spans.push_back(span);
        }
    }
    if (spans.empty()) spans.push_back(edit.text.GetWordAt(edit.caret.Position()));
    KeepingPositions(edit, [&] {
        for (const TextSpan& span : spans)
            edit.text.ReplaceText(span, ChangeCase(edit.text.GetTextRange(span), change));
    });
}

void Sort(EditContext& edit) {
    const auto selection = FirstSelection(edit);
    if (!selection) return;
    const Block block = *BlockOf(edit, *selection);
    std::vector<std::pair<std::string, int>> order;
    for (int line = block.first; line <= block.last; ++line) {
        TextSpan key{{line, 0}, edit.text.LineEnd(line)};
        if (selection->kind == SelectionKind::Column)
            key = edit.caret.Geometry().ColumnSpans(*selection, line).front();
        order.emplace_back(SortKey(FoldCase(Utf8Of(edit.text.GetTextRange(key)))), line);
    }
    std::ranges::sort(order);
    std::vector<std::u16string> lines;
    for (const auto& [key, line] : order) lines.emplace_back(edit.text.GetLine(line));
    KeepingPositions(edit, [&] { ReplaceBlock(edit, block, lines); });
    // A selection that reached the end of the last line still does.
    if (selection->kind == SelectionKind::Stream && edit.caret.Selections().size() == 1 &&
        selection->Span().end.line == block.last)
        edit.caret.Select({{block.first, 0}, edit.text.LineEnd(block.last)});
}

void CalculateSelection(EditContext& edit) {
    std::vector<TextSpan> spans = SelectedSpans(edit.caret);
    if (spans.empty()) spans.push_back(edit.text.GetSpaceBoundedWordAt(edit.caret.Position()));
    std::string text;
    for (const TextSpan& span : spans) text.append(Utf8Of(edit.text.GetTextRange(span))).append(" ");
    std::string_view expression = Trim(text);
    if (expression.empty()) return;
    const bool appends = expression.ends_with('=');
    if (appends) expression.remove_suffix(1);

    const auto result = CalculateArithmetic(expression);
    if (const auto* error = std::get_if<CalculationError>(&result)) {
        edit.error = Explain(*error);
        return;
    }
    TextPos at = spans.back().end;
    if (!appends) {
        for (const TextSpan& span : spans | std::views::reverse) edit.text.DeleteText(span);
        at = spans.front().start;
    }
    edit.caret.ClearSelections();
    edit.caret.SetPosition(edit.text.InsertText(at, Utf16Of(std::get<std::string>(result))));
}

void Insert(EditContext& edit, std::u16string_view text, bool asColumn, std::optional<TextPos> target) {
    if (target)
        edit.caret.SetPosition(*target);
    else if (ClearSelectionsFirst(edit) && text.empty())
        edit.command.kind = EditKind::ClearSelection;
    InsertAtCaret(edit, text, asColumn);
}

void InsertQuoted(EditContext& edit, std::u16string_view text, std::u16string_view initials) {
    if (text.empty()) return;
    ClearSelectionsFirst(edit);
    const std::string quoted = QuoteLines(
        Utf8Of(text), {.initials = Utf8Of(initials), .quoteEmptyLines = true, .keepSignature = true});
    // A quotation starts on a line of its own.
    InsertAtCaret(edit, NormaliseText(Utf16Of(edit.caret.Position().column > 0 ? "\n" + quoted : quoted)),
                  false);
}

void InsertRewrapped(EditContext& edit, std::u16string_view text) {
    std::vector<std::string> lines;
    for (const std::u16string_view line : SplitAtBreaks(text)) lines.push_back(Utf8Of(line));
    RewrapLines(lines, GetTextSettings().wrapColumn);
    Insert(edit, Utf16Of(Join(lines, "\n")), false, std::nullopt);
}

void CopySelection(EditContext& edit, TextPos target, bool removeSource) {
    const std::vector<TMETextSelection> selections = edit.caret.GetSortedSelections();
    const auto columns = std::ranges::count(selections, SelectionKind::Column, &TMETextSelection::kind);
    if (selections.empty() || (columns > 0 && columns < std::ssize(selections))) return;
    target = edit.caret.Allowed(target);
    for (const TMETextSelection& selection : selections) {
        if (!edit.caret.Geometry().IsOutside(selection, target)) return;
        if (selection.kind == SelectionKind::Lines) target.column = 0;
    }
    std::u16string text;
    for (const TextSpan& span : SelectedSpans(edit.caret))
        text.append(edit.text.GetTextRange(span)).append(columns > 0 ? u"\n" : u"");
    // The last line of the text has no break of its own to take along.
    if (selections.back().kind == SelectionKind::Lines && !text.ends_with(u'\n')) text += u'\n';

    const TMEPointNotificator tracked(edit.text, target);
    if (removeSource) DeleteSelections(edit);
    edit.caret.SetPosition(tracked.point);
    InsertAtCaret(edit, text, columns > 0);
}

void ReplaceSpans(EditContext& edit, const std::vector<Replacement>& replacements) {
    // Replacements that share a line become one change, so that a long line is rewritten only once.
    const TextPos caret = edit.caret.Position();
    for (std::size_t end = replacements.size(); end > 0;) {
        std::size_t first = end - 1;
        while (first > 0 && replacements[first - 1].span.end.line == replacements[first].span.start.line)
            --first;
        std::u16string text = replacements[first].text;
        for (std::size_t i = first + 1; i < end; ++i)
            text.append(edit.text.GetTextRange({replacements[i - 1].span.end, replacements[i].span.start}))
                .append(replacements[i].text);
        edit.text.ReplaceText({replacements[first].span.start, replacements[end - 1].span.end}, text);
        end = first;
    }
    edit.caret.SetPosition(caret);
}

}
