/*
 * Keeps an editor's steps in one queue that done_ splits: the steps before it can be undone, the
 * rest redone. File drops the redoable part, folds the new command into the last step or appends
 * it, and hands the changes to Amend, which stores them, counts their bytes and forgets old steps
 * over the budget. bytes_ equals the sum of the steps' own counts, so the two must change
 * together.
 */
#include "editctl/buffer/UndoHistory.h"

#include "core/Texts.h"
#include "editctl/buffer/TextNames.h"

namespace mailer::editctl {

namespace {

struct Captions {
    EditKind kind;
    TextId undo, redo;
};

// Every kind but Calculate has a row. Caption dereferences the search result unchecked, so a new
// kind needs a row here or its own case there.
constexpr Captions kCaptions[] = {
    {EditKind::Type, NamedText::MCUndoType, NamedText::MCRedoType},
    {EditKind::Delete, NamedText::MCUndoDelete, NamedText::MCRedoDelete},
    {EditKind::BackDelete, NamedText::MCUndoBackDelete, NamedText::MCRedoBackDelete},
    {EditKind::LineDelete, NamedText::MCUndoLineDelete, NamedText::MCRedoLineDelete},
    {EditKind::LineSplit, NamedText::MCUndoLineSplit, NamedText::MCRedoLineSplit},
    {EditKind::ClearSelection, NamedText::MCUndoClearSel, NamedText::MCRedoClearSel},
    {EditKind::Format, NamedText::MCUndoFormat, NamedText::MCRedoFormat},
    {EditKind::Indent, NamedText::MCUndoIndent, NamedText::MCRedoIndent},
    {EditKind::Unindent, NamedText::MCUndoUnindent, NamedText::MCRedoUnindent},
    {EditKind::ChangeCase, NamedText::MCUndoChangeCase, NamedText::MCRedoChangeCase},
    {EditKind::CopySelection, NamedText::MCUndoCopySel, NamedText::MCRedoCopySel},
    {EditKind::MoveSelection, NamedText::MCUndoMoveSel, NamedText::MCRedoMoveSel},
    {EditKind::Insert, NamedText::MCUndoTextInsert, NamedText::MCRedoTextInsert},
    {EditKind::AutoWrap, NamedText::MCUndoAutoWrap, NamedText::MCRedoAutoWrap},
    {EditKind::Sort, NamedText::MCUndoSortLines, NamedText::MCRedoSortLines},
    {EditKind::Replace, NamedText::MCUndoReplace, NamedText::MCRedoReplace},
    {EditKind::ReplaceAll, NamedText::MCFmtUndoReplaces, NamedText::MCFmtRedoReplaces},
};

std::string Caption(const TMEditCommand& command, bool undo) {
    if (command.kind == EditKind::Calculate)
        return GetLng(undo ? NamedText::UndoCalculation : NamedText::RedoCalculation);
    const Captions& captions = *std::ranges::find(kCaptions, command.kind, &Captions::kind);
    return FormatText(undo ? captions.undo : captions.redo, command.replaceCount);
}

bool Merges(const TMEditCommand& current, const TMEditCommand& next) {
    if (current.kind != next.kind || current.mergeKey != next.mergeKey || !current.absorbsNext ||
        !next.joinsPrevious)
        return false;
    switch (next.kind) {
        case EditKind::Type:
        case EditKind::BackDelete:
            // The next command must go on where the last one stopped: a step from column 5 to 4
            // takes in one that starts at 4.
            return next.start == current.end;
        case EditKind::Delete:
            // Deleting forward leaves the caret in place, so the two starts are compared.
            return next.start == current.start;
        case EditKind::LineDelete:
            return next.start.line == current.start.line;
        case EditKind::Indent:
        case EditKind::Unindent:
            return true;
        default:
            return false;
    }
}

bool ContinuesInsertion(const TextEdit& last, const TextEdit& next) {
    // Only the next edit must be a pure insertion; the last one may also have removed text.
    return next.removed.empty() && !last.keepsPositions && !next.keepsPositions &&
           next.start == EndOfText(last.start, last.inserted);
}

}

std::string TMEditCommand::GetUndoCaption() const { return Caption(*this, true); }
std::string TMEditCommand::GetRedoCaption() const { return Caption(*this, false); }

void UndoHistory::File(TMEditCommand command) {
    for (; steps_.size() > done_; steps_.pop_back()) bytes_ -= steps_.back().bytes;
    // The edits are taken out first because Amend is the one place that joins them and counts
    // their bytes.
    std::vector<TextEdit> edits = std::exchange(command.edits, {});
    if (!steps_.empty() && Merges(steps_.back().command, command)) {
        // The start and selectionsBefore stay those of the first command, so the merged step spans
        // the whole run.
        steps_.back().command.end = command.end;
        steps_.back().command.selectionsAfter = std::move(command.selectionsAfter);
    } else {
        steps_.push_back({std::move(command), sizeof(Step)});
        bytes_ += sizeof(Step);
    }
    Amend(std::move(edits));
}

void UndoHistory::Amend(std::vector<TextEdit> edits) {
    Step& step = steps_.back();
    std::vector<TextEdit>& filed = step.command.edits;
    for (TextEdit& edit : edits) {
        std::size_t bytes = (edit.removed.size() + edit.inserted.size()) * sizeof(char16_t);
        // A joined edit costs only its characters, 2 bytes for one typed letter, and no further
        // TextEdit.
        if (!filed.empty() && ContinuesInsertion(filed.back(), edit)) {
            filed.back().inserted += edit.inserted;
        } else {
            filed.push_back(std::move(edit));
            bytes += sizeof(TextEdit);
        }
        step.bytes += bytes;
        bytes_ += bytes;
    }
    for (; bytes_ > budget_ && steps_.size() > 1; steps_.pop_front()) bytes_ -= steps_.front().bytes;
    // Counts every kept step as done, also after the front of the queue was dropped.
    done_ = steps_.size();
}

void UndoHistory::Clear() {
    steps_.clear();
    done_ = bytes_ = 0;
}

}
