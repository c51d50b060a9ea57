// The commands of single keys: typing, Tab, Enter and the ways to delete.

#include <ranges>

#include "editctl/buffer/Commands.h"
#include "message/text/Quoting.h"
#include "message/text/TextSettings.h"
#include "message/text/WordBreaks.h"

namespace mailer::editctl {

std::vector<TextSpan> SelectedSpans(const TMETextCaret& caret) {
    std::vector<TextSpan> spans, united;
    for (const TMETextSelection& selection : caret.Selections())
        for (const TextSpan& span : caret.Geometry().Spans(selection)) spans.push_back(span);
    std::ranges::sort(spans);
    for (const TextSpan& span : spans) {
        if (united.empty() || span.start > united.back().end)
            united.push_back(span);
        else
            united.back().end = std::max(united.back().end, span.end);
    }
    return united;
}

TextSpan CharactersFrom(const TStdTextProcessor& text, TextPos start, int count) {
    TextPos end = text.PositionFromOffset(std::max(count, 1), 1, start);
    const std::u16string_view line = text.GetLine(end.line);
    if (const int character = CharacterStart(line, end.column); character != end.column)
        end.column = NextColumn(line, character);
    return {start, end};
}

namespace commands {

namespace {

// A smart Tab looks at this many lines above the caret at most.
constexpr int kSmartTabReach = 200;

// A deleting key that finds a selection removes only that.
bool DeletedSelection(EditContext& edit) {
    if (!ClearSelectionsFirst(edit)) return false;
    edit.command.kind = EditKind::ClearSelection;
    return true;
}

void DeleteAndPlaceCaret(EditContext& edit, TextSpan span) {
    edit.text.DeleteText(span);
    edit.caret.SetPosition(span.start);
}

// Pulls the next line, from `column` on, up to the caret, which is at or beyond the end of its line.
void JoinNextLine(EditContext& edit, int column) {
    const TextPos caret = edit.caret.Position();
    if (caret.line + 1 >= edit.text.GetLineCount()) return;
    const bool pullsText = column < edit.text.GetLineLength(caret.line + 1);
    if (pullsText) {
        const TextPos end = edit.text.LineEnd(caret.line);
        edit.text.InsertText(end, std::u16string(caret.column - end.column, u' '));
    }
    DeleteAndPlaceCaret(edit, {caret, {caret.line + 1, column}});
}

void JoinPreviousLine(EditContext& edit) {
    const TextPos caret = edit.caret.Position();
    if (caret.line > 0) DeleteAndPlaceCaret(edit, {edit.text.LineEnd(caret.line - 1), caret});
}

// Returns the column below the nearest indentation above that is left of the caret.
int FindIndentStop(EditContext& edit, TextPos caret) {
    int lastIndent = -1;
    for (int line = caret.line - 1; line >= 0; --line) {
        const int indent = SkipSpaces(edit.text.GetLine(line));
        if (indent == edit.text.GetLineLength(line) || std::exchange(lastIndent, indent) == indent) continue;
        const int column =
            indent == 0 ? 0 : edit.display.XToColumn(caret, edit.display.ColumnToX({line, indent}));
        if (column < caret.column) return column;
    }
    return caret.column - 1;
}

// Returns the number of spaces that reach below the next word of a line above, or 0.
int SmartTabWidth(EditContext& edit, TextPos caret) {
    const int x = edit.display.ColumnToX(caret);
    const int spaceWidth = std::max(2, edit.display.GetCharWidth(caret.line));
    for (int index = caret.line - 1; index >= std::max(0, caret.line - kSmartTabReach); --index) {
        const std::u16string_view line = edit.text.GetLine(index);
        if (line.empty()) continue;
        for (int column = edit.display.XToColumn({index, 0}, x); column < Length(line);) {
            column = SkipSpaces(line, static_cast<int>(std::min(line.find(u' ', column), line.size())));
            if (column == Length(line)) break;
            // Measured in columns of the caret's line, because a space need not be a whole number of pixels.
            const int wordX = edit.display.ColumnToX({index, column});
            const int count = caret.column >= edit.text.GetLineLength(caret.line)
                                  ? edit.display.XToColumn(caret, wordX) - caret.column
                                  : (wordX + spaceWidth / 2 - x) / spaceWidth;
            if (count > 0) return count;
        }
    }
    return 0;
}

struct LineBreak {
    int column;
    std::u16string indentation;
};

LineBreak PlanLineBreak(const EditContext& edit, TextPos caret) {
    const std::u16string_view line = edit.text.GetLine(caret.line);
    const int column = std::min(caret.column, Length(line));
    const bool autoIndent = edit.options.Has(EditOption::AutoIndent);
    if (autoIndent && IsBlankLine(line)) {
        for (int above = std::min(caret.line, edit.text.GetLineCount()) - 1; above >= 0; --above)
            if (const std::u16string_view text = edit.text.GetLine(above); !IsBlankLine(text))
                return {column, std::u16string(text.substr(0, SkipSpaces(text)))};
    }
    int kept = 0;
    if (edit.options.Has(EditOption::QuoteContinuation) && column < Length(line)) {
        const int prefix = Length(GetQuotePrefix(line));
        // Before the first word of a quotation the whole line moves down.
        if (prefix > 0 && column >= prefix && column <= SkipSpaces(line, prefix)) return {0, {}};
        if (column >= prefix) kept = prefix;
    }
    // Leading spaces after the caret move to the new line anyway, so they are not repeated.
    if (autoIndent) kept = std::min(SkipSpaces(line, kept), column);
    return {column, std::u16string(line.substr(0, kept))};
}

}

bool DeleteSelections(EditContext& edit) {
    if (!edit.caret.HasSelection()) return false;
    const TMETextSelection first = edit.caret.GetSortedSelections().front();
    const std::vector<TextSpan> spans = SelectedSpans(edit.caret);
    const TextPos start =
        spans.empty() || first.kind == SelectionKind::Stream ? first.Span().start : spans.front().start;
    edit.caret.ClearSelections();
    for (const TextSpan& span : spans | std::views::reverse) edit.text.DeleteText(span);
    edit.caret.SetPosition(start);
    edit.command.start = start;
    edit.command.joinsPrevious = false;
    return true;
}

bool ClearSelectionsFirst(EditContext& edit) {
    return edit.options.Has(EditOption::OverwriteSelection) && DeleteSelections(edit);
}

void Type(EditContext& edit, std::u16string_view text) {
    const bool replacedSelection = ClearSelectionsFirst(edit);
    const TextPos start = edit.caret.Position();
    TextPos end = start;
    edit.command.mergeKey.first = edit.options.overwriteMode;
    if (edit.options.overwriteMode && !replacedSelection) {
        // A combining mark that is typed by itself joins the character before it and overwrites nothing.
        const std::u16string_view line = edit.text.GetLine(start.line);
        const int column = std::min(start.column, Length(line));
        const int previous = PreviousColumn(line, column);
        const std::u16string typed = std::u16string(line.substr(previous, column - previous)).append(text);
        for (int at = column > 0 ? NextColumn(typed, 0) : 0; at < Length(typed); at = NextColumn(typed, at))
            end.column = NextColumn(line, end.column);
    }
    end = edit.text.ReplaceText({start, end}, text);
    // The typed text may have formed one character with what follows it.
    const std::u16string_view line = edit.text.GetLine(end.line);
    if (const int character = CharacterStart(line, end.column); character != end.column)
        end.column = NextColumn(line, character);
    edit.caret.SetPosition(end);
}

void Tab(EditContext& edit) {
    ClearSelectionsFirst(edit);
    const TextPos caret = edit.caret.Position();
    const int smart = edit.options.Has(EditOption::SmartTab) ? SmartTabWidth(edit, caret) : 0;
    Type(edit, std::u16string(smart > 0 ? smart : kTextTabWidth - caret.column % kTextTabWidth, u' '));
}

void SplitLine(EditContext& edit) {
    ClearSelectionsFirst(edit);
    const TextPos caret = edit.caret.Position();
    const auto [column, indentation] = PlanLineBreak(edit, caret);
    if (!edit.options.overwriteMode || caret.line >= edit.text.GetLineCount() - 1) {
        edit.text.InsertText({caret.line, column}, u'\n' + indentation);
        if (edit.TrimsLines()) edit.text.TrimLine(caret.line);
    }
    edit.caret.SetPosition({caret.line + 1, Length(indentation)});
}

void Delete(EditContext& edit) {
    if (DeletedSelection(edit)) return;
    const TextPos caret = edit.caret.Position();
    const std::u16string_view line = edit.text.GetLine(caret.line);
    if (caret.column < Length(line))
        return DeleteAndPlaceCaret(edit, {caret, {caret.line, NextColumn(line, caret.column)}});
    const std::u16string_view prefix = GetQuotePrefix(line);
    const bool joinsQuotation = edit.options.Has(EditOption::QuoteContinuation) &&
                                prefix == GetQuotePrefix(edit.text.GetLine(caret.line + 1));
    // The space at the end of the prefix stays between the joined texts.
    JoinNextLine(edit, joinsQuotation ? LengthWithoutTrailingSpaces(prefix) : 0);
}

void DeleteWordRight(EditContext& edit) {
    if (DeletedSelection(edit)) return;
    const TextPos caret = edit.caret.Position();
    const std::u16string_view line = edit.text.GetLine(caret.line);
    if (caret.column < Length(line)) {
        const int end = SkipSpaces(line, static_cast<int>(WordEnd(line, caret.column)));
        return DeleteAndPlaceCaret(edit, {caret, {caret.line, end}});
    }
    const std::u16string_view next = edit.text.GetLine(caret.line + 1);
    JoinNextLine(edit, static_cast<int>(std::min(next.find_first_not_of(u" \t\u00A0\u3000"), next.size())));
}

void DeleteToEndOfLine(EditContext& edit) {
    if (DeletedSelection(edit)) return;
    const TextPos caret = edit.caret.Position();
    DeleteAndPlaceCaret(edit, {caret, edit.text.LineEnd(caret.line)});
}

void DeleteChunk(EditContext& edit, TextPos start, int count) {
    edit.command.start = start = edit.caret.Allowed(edit.text.Clamp(start));
    edit.command.absorbsNext = false;
    DeleteAndPlaceCaret(edit, CharactersFrom(edit.text, start, count));
}

void DeleteBack(EditContext& edit) {
    if (DeletedSelection(edit)) return;
    const TextPos caret = edit.caret.Position();
    if (caret.column == 0) return JoinPreviousLine(edit);
    const std::u16string_view line = edit.text.GetLine(caret.line);
    TextSpan span = TextSpan::OnLine(caret.line, PreviousColumn(line, caret.column), caret.column);
    if (edit.options.Has(EditOption::BackspaceUnindents)) {
        const int indent = SkipSpaces(line);
        if (indent == Length(line)) {
            const std::u16string_view above = edit.text.GetLine(caret.line - 1);
            const bool hasStop =
                caret.line < edit.text.GetLineCount() && SkipSpaces(above) > 0 && !IsBlankLine(above);
            span = TextSpan::OnLine(caret.line, hasStop ? FindIndentStop(edit, caret) : 0, Length(line));
        } else if (caret.line > 0 && indent == caret.column) {
            span.start.column = FindIndentStop(edit, caret);
        }
    }
    DeleteAndPlaceCaret(edit, span);
}

void DeleteWordLeft(EditContext& edit) {
    if (DeletedSelection(edit)) return;
    const TextPos caret = edit.caret.Position();
    if (caret.column == 0) return JoinPreviousLine(edit);
    DeleteAndPlaceCaret(edit, {edit.text.FindWordBoundary(caret, true), caret});
}

void DeleteLine(EditContext& edit) {
    const int line = edit.caret.Position().line;
    if (line >= edit.text.GetLineCount()) return;
    const bool isLast = line > 0 && line + 1 == edit.text.GetLineCount();
    edit.text.DeleteText({isLast ? edit.text.LineEnd(line - 1) : TextPos{line, 0}, {line + 1, 0}});
    edit.caret.SetPosition({line, 0});
}

}

}
