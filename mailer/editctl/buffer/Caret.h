#pragma once

#include <optional>
#include <string>
#include <vector>

#include "editctl/buffer/Selection.h"

namespace mailer::editctl {

// What a move does to the selections.
enum class MoveMode {
    Keep,   // leaves them alone
    Extend, // moves the end of the current selection along
    Plain,  // drops them, unless they are persistent
    Add,    // starts a new selection at the target
};

enum class CaretMove { Up, Down, Left, Right, WordLeft, WordRight, TextStart, TextEnd, LineStart, LineEnd };

class CaretListener {
public:
    virtual ~CaretListener() = default;
    virtual void CaretMoved() = 0;
    virtual void SelectionChanged() = 0;
    virtual void SelectionTypeChanged() = 0;
};

// The insertion point and the selections. Both follow the changes of the text, and the caret is never placed
// inside a visible character.
class TMETextCaret final : private TEditTextNotificator {
public:
    TMETextCaret(const TStdTextProcessor& text, IEditTextDisplayProcessor& display, CaretListener& listener)
        : TEditTextNotificator(text), display_(display), listener_(listener) {}

    // Whether the caret may be beyond the end of a line, and below the last line.
    void SetVirtualSpace(bool on);
    void SetVirtualLines(bool on);
    bool HasVirtualSpace() const { return virtualSpace_; }
    void SetPersistentSelection(bool on) { persistent_ = on; }
    bool HasPersistentSelection() const { return persistent_; }
    void SetMultipleSelections(bool on) { multiple_ = on; }

    TextPos Position() const { return position_; }
    // Returns the nearest position at which the caret may be.
    TextPos Allowed(TextPos position) const;
    void SetPosition(TextPos position) { MoveTo(position, MoveMode::Keep); }
    void MoveTo(TextPos position, MoveMode mode);
    // Like MoveTo, but brings the caret into view even if it is there already.
    void GoTo(TextPos position, MoveMode mode);
    void Move(CaretMove move, MoveMode mode);
    // Moves down, or up for a negative count, and keeps the x at which the vertical moves began.
    void MoveRows(int count, MoveMode mode);

    // Includes empty and hidden selections. The last one is the current selection.
    const std::vector<TMETextSelection>& Selections() const { return selections_; }
    // Returns the selections that are not empty, in text order.
    std::vector<TMETextSelection> GetSortedSelections() const;
    bool HasSelection() const;
    SelectionGeometry Geometry() const { return {text_, display_}; }
    // Returns the selected text with CR LF between lines, and after every row of a rectangle.
    std::u16string GetSelectedText() const;

    void SetSelections(std::vector<TMETextSelection> selections);
    void ClearSelections();
    // Makes a span the only selection; the next extending move continues it. The caret does not move.
    void Select(TextSpan span, SelectionKind kind = SelectionKind::Stream);
    void SelectAll(bool moveCaret);
    // Hides the selections that are shown, and shows the others.
    void ToggleSelections();
    // Puts the start or the end of the first selection at the caret.
    void MarkSelection(bool atStart);

    // The kind of new selections. Setting it converts the current selection.
    SelectionKind GetSelectionKind() const { return kind_; }
    void SetSelectionKind(SelectionKind kind);

    // Holds back the listener's calls until the outermost object of this class is destroyed.
    class Freeze {
    public:
        explicit Freeze(TMETextCaret& caret) : caret_(caret) { ++caret_.freezeCount_; }
        ~Freeze();
        Freeze(const Freeze&) = delete;
        Freeze& operator=(const Freeze&) = delete;

    private:
        TMETextCaret& caret_;
    };

private:
    void TextReplaced(const TextChange& change) override;
    void TextReset() override;
    void UpdateSelections(TextPos target, MoveMode mode);
    TextPos TargetOf(CaretMove move) const;

    IEditTextDisplayProcessor& display_;
    CaretListener& listener_;
    TextPos position_;
    std::optional<int> preferredX_;
    std::vector<TMETextSelection> selections_;
    TMETextSelection lastCleared_;
    SelectionKind kind_ = SelectionKind::Stream;
    bool virtualSpace_ = false, virtualLines_ = false, persistent_ = false, multiple_ = true;
    bool restartAnchor_ = true;
    int freezeCount_ = 0;
    bool moved_ = false, selectionChanged_ = false;
};

}
