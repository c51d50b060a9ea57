#pragma once

#include <cstddef>
#include <deque>
#include <string>
#include <vector>

#include "editctl/buffer/Selection.h"

namespace mailer::editctl {

// Decides the captions of a step and which steps merge.
enum class EditKind {
    Type,
    Delete,
    BackDelete,
    LineDelete,
    LineSplit,
    ClearSelection,
    Format,
    Indent,
    Unindent,
    ChangeCase,
    CopySelection,
    MoveSelection,
    Insert,
    AutoWrap,
    Sort,
    Replace,
    ReplaceAll,
    Calculate,
};

// One step of the history: the exact changes that a command made, with the caret and selections around them.
struct TMEditCommand {
    EditKind kind = EditKind::Type;
    std::vector<TextEdit> edits;
    TextPos start, end;
    std::vector<TMETextSelection> selectionsBefore, selectionsAfter;
    // Steps merge only when this is equal: the overwrite mode of typing, or the lines of an indentation.
    std::pair<int, int> mergeKey;
    bool joinsPrevious = true;
    bool absorbsNext = true;
    int replaceCount = 0;

    std::string GetUndoCaption() const;
    std::string GetRedoCaption() const;
};

// The steps that can be undone and redone. When they need more memory than the budget, the oldest are
// forgotten; the newest step is always kept.
class UndoHistory {
public:
    static constexpr std::size_t kDefaultBudget = 128 << 20;

    explicit UndoHistory(std::size_t budget = kDefaultBudget) : budget_(budget) {}

    // Drops the steps that could be redone, and merges a run of typing or deleting into one step.
    void File(TMEditCommand command);
    // Adds changes to the newest step, which must not be undone.
    void Amend(std::vector<TextEdit> edits);
    void Clear();

    // Return null when there is no such step.
    const TMEditCommand* ToUndo() const { return done_ > 0 ? &steps_[done_ - 1].command : nullptr; }
    const TMEditCommand* ToRedo() const { return done_ < steps_.size() ? &steps_[done_].command : nullptr; }
    void StepBack() { --done_; }
    void StepForward() { ++done_; }

private:
    struct Step {
        TMEditCommand command;
        std::size_t bytes = 0;
    };

    std::size_t budget_;
    std::deque<Step> steps_;
    std::size_t done_ = 0;
    std::size_t bytes_ = 0;
};

}
