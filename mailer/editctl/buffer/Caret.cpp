/*
 * Keeps the insertion point and the selections valid while the user moves and the text changes. A
 * movement command is turned into a target by TargetOf or MoveRows and goes through GoTo to
 * MoveTo, which corrects the target with Allowed and updates the selections before it stores the
 * position. Changes of position or selection only set the flags moved_ and selectionChanged_; the
 * end of the outermost Freeze reports them. TextReplaced and TextReset set the flags without a
 * Freeze of their own, so they rely on the caller's.
 */
#include "editctl/buffer/Caret.h"

#include "editctl/buffer/Characters.h"

namespace mailer::editctl {

TMETextCaret::Freeze::~Freeze() {
    if (--caret_.freezeCount_ > 0) return;
    // Each flag is cleared before its call, so a listener that moves the caret or selects again
    // does not get the same change reported twice.
    if (std::exchange(caret_.selectionChanged_, false)) caret_.listener_.SelectionChanged();
    if (std::exchange(caret_.moved_, false)) caret_.listener_.CaretMoved();
}

void TMETextCaret::SetVirtualSpace(bool on) {
    virtualSpace_ = on;
    // Passes the old position through Allowed again, which pulls the caret back when the space it
    // stands in has just been switched off.
    SetPosition(position_);
}

void TMETextCaret::SetVirtualLines(bool on) {
    virtualLines_ = on;
    SetPosition(position_);
}

TextPos TMETextCaret::Allowed(TextPos position) const {
    if (position.line >= text_.GetLineCount() && !virtualLines_) position.line = text_.GetLineCount() - 1;
    position = {std::max(position.line, 0), std::max(position.column, 0)};
    const std::u16string_view line = text_.GetLine(position.line);
    // In the line "abc", column 7 becomes 3 here. With virtual space it stays 7, because
    // CharacterStart returns columns beyond the end unchanged.
    if (!virtualSpace_) position.column = std::min(position.column, Length(line));
    return {position.line, CharacterStart(line, position.column)};
}

void TMETextCaret::MoveTo(TextPos position, MoveMode mode) {
    const Freeze freeze(*this);
    position = Allowed(position);
    preferredX_.reset();
    // Must run while position_ still holds the old place, since an extending move uses that as the
    // start of the selection.
    UpdateSelections(position, mode);
    moved_ |= std::exchange(position_, position) != position;
}

void TMETextCaret::GoTo(TextPos position, MoveMode mode) {
    // Set before MoveTo, whose Freeze may report the move as soon as it returns; set afterwards,
    // the flag would wait for the next Freeze.
    moved_ = true;
    MoveTo(position, mode);
}

void TMETextCaret::UpdateSelections(TextPos target, MoveMode mode) {
    switch (mode) {
        case MoveMode::Keep:
            return;
        case MoveMode::Plain:
            if (!persistent_) ClearSelections();
            restartAnchor_ = true;
            return;
        case MoveMode::Add:
            // Empty selections are dropped so that repeated additions do not pile up, and without
            // multiple selections all the others go too. The new one is empty until an extending
            // move gives it an end.
            std::erase_if(selections_,
                          [&](const auto& selection) { return !multiple_ || Geometry().IsEmpty(selection); });
            selections_.push_back({kind_, target, target});
            break;
        case MoveMode::Extend:
            if (target == position_) return;
            // A plain move leaves a persistent selection behind, so the next extending move
            // restarts it at the caret. With columns 2 to 5 selected, a plain move to 9 and an
            // extending one to 12 leave 9 to 12 selected.
            if (persistent_ && restartAnchor_ && !selections_.empty()) {
                if (selections_.back().kind != kind_)
                    ClearSelections();
                else
                    selections_.back().start = position_;
            }
            if (selections_.empty()) selections_.push_back({kind_, position_, position_});
            selections_.back().end = target;
            selections_.back().active = true;
            break;
    }
    restartAnchor_ = false;
    selectionChanged_ = true;
}

void TMETextCaret::Move(CaretMove move, MoveMode mode) {
    if (move == CaretMove::Up || move == CaretMove::Down)
        return MoveRows(move == CaretMove::Up ? -1 : 1, mode);
    GoTo(TargetOf(move), mode);
}

TextPos TMETextCaret::TargetOf(CaretMove move) const {
    const auto [index, column] = position_;
    const std::u16string_view line = text_.GetLine(index);
    switch (move) {
        case CaretMove::Left:
            if (column > 0) return {index, PreviousColumn(line, column)};
            return index > 0 ? text_.LineEnd(index - 1) : position_;
        case CaretMove::Right:
            // With virtual space the caret goes on to the right of the line's end and never passes
            // to the next line from here.
            if (column < Length(line) || virtualSpace_) return {index, NextColumn(line, column)};
            return index + 1 < text_.GetLineCount() || virtualLines_ ? TextPos{index + 1, 0} : position_;
        case CaretMove::WordLeft:
            return text_.FindWordBoundary(position_, true);
        case CaretMove::WordRight:
            return text_.FindWordBoundary(position_, false);
        case CaretMove::TextStart:
            return {};
        case CaretMove::TextEnd:
            return text_.End();
        case CaretMove::LineStart:
            return display_.RowAt(position_).start;
        case CaretMove::LineEnd: {
            // The end of a wrapped row is the start of the next one, so the caret stops one character
            // earlier.
            const TextPos end = display_.RowAt(position_).end;
            return end.column < Length(line) ? TextPos{index, PreviousColumn(line, end.column)} : end;
        }
        default:
            return position_;
    }
}

void TMETextCaret::MoveRows(int count, MoveMode mode) {
    // Also delays the listener until preferredX_ has its value again at the end.
    const Freeze freeze(*this);
    const int x = preferredX_ ? *preferredX_ : display_.ColumnToX(position_);
    TextPos inRow = position_;
    // Steps by displayed rows: a row that ends before its line does is followed by a row of the
    // same line. At the last permitted row the remaining steps change nothing.
    for (; count > 0; --count) {
        const TextPos end = display_.RowAt(inRow).end;
        if (end != text_.LineEnd(end.line))
            inRow = end;
        else if (end.line + 1 < text_.GetLineCount() || virtualLines_)
            inRow = {end.line + 1, 0};
    }
    // The column before the start of a wrapped row lies in the row above, which is all that RowAt
    // needs to find that row.
    for (; count < 0; ++count) {
        const TextPos start = display_.RowAt(inRow).start;
        if (start.column > 0)
            inRow = {start.line, start.column - 1};
        else if (start.line > 0)
            inRow = text_.LineEnd(start.line - 1);
    }
    // When there is no row to go to, the caret keeps its exact column instead of jumping to the
    // remembered x.
    GoTo(inRow == position_ ? inRow : TextPos{inRow.line, display_.XToColumn(inRow, x)}, mode);
    // MoveTo has just forgotten the x, so it is stored again. A series of vertical moves thus
    // passes a short line without losing its column.
    preferredX_ = x;
}

std::vector<TMETextSelection> TMETextCaret::GetSortedSelections() const {
    // Sorts a copy, because the order of selections_ has a meaning: its last entry is the current
    // selection.
    std::vector<TMETextSelection> sorted = selections_;
    std::erase_if(sorted, [&](const auto& selection) { return Geometry().IsEmpty(selection); });
    std::ranges::sort(sorted, {}, &TMETextSelection::Span);
    return sorted;
}

bool TMETextCaret::HasSelection() const {
    return std::ranges::any_of(selections_,
                               [&](const auto& selection) { return !Geometry().IsEmpty(selection); });
}

std::u16string TMETextCaret::GetSelectedText() const {
    std::u16string text;
    for (const TMETextSelection& selection : GetSortedSelections()) {
        for (const TextSpan& span : Geometry().Spans(selection)) {
            text += text_.GetTextRange(span, u"\r\n");
            if (selection.kind == SelectionKind::Column) text += u"\r\n";
        }
    }
    return text;
}

void TMETextCaret::SetSelections(std::vector<TMETextSelection> selections) {
    const Freeze freeze(*this);
    // The comparison has to come before the move, which empties the parameter. For its sake other
    // methods edit a copy of selections_ and hand it over here.
    selectionChanged_ |= selections != selections_;
    selections_ = std::move(selections);
}

void TMETextCaret::ClearSelections() {
    // Remembered for MarkSelection, which revives this selection when there is none to mark.
    if (!selections_.empty()) lastCleared_ = selections_.front();
    SetSelections({});
}

void TMETextCaret::Select(TextSpan span, SelectionKind kind) {
    restartAnchor_ = false;
    SetSelections({{kind, span.start, span.end}});
}

void TMETextCaret::SelectAll(bool moveCaret) {
    const Freeze freeze(*this);
    // A rectangle is not kept for the whole text. The switch to Stream outlasts this call and also
    // applies to later selections.
    if (kind_ == SelectionKind::Column) SetSelectionKind(SelectionKind::Stream);
    Select({{}, text_.End()}, kind_);
    if (moveCaret) SetPosition(text_.End());
}

void TMETextCaret::ToggleSelections() {
    std::vector<TMETextSelection> toggled = selections_;
    for (TMETextSelection& selection : toggled) selection.active = Geometry().IsEmpty(selection);
    SetSelections(std::move(toggled));
}

void TMETextCaret::MarkSelection(bool atStart) {
    std::vector<TMETextSelection> marked = selections_;
    // lastCleared_ does not follow changes of the text, so its ends may no longer exist and are
    // corrected first.
    if (marked.empty()) marked.push_back({kind_, Allowed(lastCleared_.start), Allowed(lastCleared_.end)});
    (atStart ? marked.front().start : marked.front().end) = position_;
    marked.front().active = true;
    SetSelections(std::move(marked));
}

void TMETextCaret::SetSelectionKind(SelectionKind kind) {
    if (std::exchange(kind_, kind) == kind) return;
    std::vector<TMETextSelection> converted = selections_;
    if (!converted.empty()) converted.back().kind = kind;
    SetSelections(std::move(converted));
    // Called at once, even while the caret is frozen, unlike the two calls that the Freeze makes.
    listener_.SelectionTypeChanged();
}

// The owner of the text freezes the caret around changes, so the listener is notified afterwards.
void TMETextCaret::TextReplaced(const TextChange& change) {
    if (change.keepsPositions) return;
    position_ = change.Follow(position_);
    preferredX_.reset();
    moved_ = true;
    for (TMETextSelection& selection : selections_) selection.Follow(change);
    // Reported whenever there are selections, without checking whether the change shifted them.
    selectionChanged_ |= !selections_.empty();
}

void TMETextCaret::TextReset() {
    position_ = {};
    preferredX_.reset();
    // Positions in the former text mean nothing in the new one, so MarkSelection must not revive
    // them.
    lastCleared_ = {};
    moved_ = true;
    selectionChanged_ |= !std::exchange(selections_, {}).empty();
}

}
