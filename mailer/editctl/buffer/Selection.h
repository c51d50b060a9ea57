#pragma once

#include <optional>
#include <vector>

#include "editctl/buffer/TextProcessor.h"

namespace mailer::editctl {

enum class SelectionKind { Stream, Column, Lines };

// A marked part of the text: a continuous stretch, a rectangle on the screen, or whole lines.
struct TMETextSelection {
    SelectionKind kind = SelectionKind::Stream;
    TextPos start; // the anchor
    TextPos end;   // the end that moves with the caret
    bool active = true;

    bool operator==(const TMETextSelection&) const = default;

    // Returns the stretch between both ends in text order; for whole lines up to the start of the next line.
    TextSpan Span() const;
    // Returns the last line that the selection covers a part of.
    int LastLine() const;
    void Follow(const TextChange& change);
};

// Works out what selections cover. A rectangle's sides are x positions, so this depends on the display.
class SelectionGeometry {
public:
    SelectionGeometry(const TStdTextProcessor& text, IEditTextDisplayProcessor& display)
        : text_(text), display_(display) {}

    // A hidden selection counts as empty.
    bool IsEmpty(const TMETextSelection& selection) const;
    // Returns the covered text in order: one span, or one for each row of a rectangle. None is virtual.
    std::vector<TextSpan> Spans(const TMETextSelection& selection) const;
    // Returns those spans of a rectangle that are on one line.
    std::vector<TextSpan> ColumnSpans(const TMETextSelection& selection, int line) const;
    // Returns the left and right side of a rectangle.
    std::pair<int, int> GetPixelRange(const TMETextSelection& selection) const;
    // The ends of a stream selection count as inside it.
    bool IsOutside(const TMETextSelection& selection, TextPos position) const;

private:
    const TStdTextProcessor& text_;
    IEditTextDisplayProcessor& display_;
};

}
