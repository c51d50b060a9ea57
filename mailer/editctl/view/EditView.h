#pragma once

#include <QMargins>
#include <QRect>
#include <optional>

#include "editctl/buffer/TextProcessor.h"

class QAbstractScrollArea;

namespace mailer::editctl {

class TextDisplay;
class TMETextCaret;

// Knows which part of the text is on the screen: scrolls it, keeps the scroll bars up to date and converts
// between positions and points. Points are in the coordinates of the control's viewport.
class EditView final : private TEditTextNotificator {
public:
    struct Hit {
        TextPos nearest;   // the boundary between characters that is nearest to the point
        TextPos character; // the character under the point
        bool onText;       // the point is on a character
        bool inText;       // the point is beside or on a line, not below the last one
    };

    EditView(QAbstractScrollArea& area, const TStdTextProcessor& text, TextDisplay& display,
             const TMETextCaret& caret);

    QRect GetTextRect() const;
    void SetMargins(QMargins margins) { margins_ = margins; }

    int TopLine() const { return topLine_; }
    int HScroll() const { return left_; }
    void SetTopLine(int line);
    void SetHScroll(int pixels);
    // Scroll down, or up for a negative count. They return false when the view was already at that end.
    bool ScrollRows(int count);
    bool ScrollPages(int count) { return ScrollRows(count * RowsInPage()); }
    int RowsInPage() const;
    // Scrolls as little as possible. While the mouse selects, the view does not jump ahead sideways.
    void ScrollTo(TextPos position, bool byMouse = false);

    // Returns the cell of the character at a position, or nothing when its line is not in view.
    std::optional<QRect> PositionToRect(TextPos position);
    // A point outside the text rectangle counts as the nearest one inside it.
    Hit PointToPosition(QPoint point);
    // Returns the part of a line that is shown in one row with a position.
    TextSpan RowAt(TextPos position);
    // Returns the point at which a line's layout is drawn, or nothing when the line is not in view.
    std::optional<QPoint> LineOrigin(int line);

    // The control calls these after the text, the size, the styles or a scroll bar's value have changed.
    void RepaintChanges();
    void RepaintLine(int line);
    void UpdateScrollBars();
    void FollowScrollBars();

private:
    void TextReplaced(const TextChange& change) override;
    void TextReset() override;
    bool ScrollPixels(std::int64_t distance);
    void Settle();
    int LastLine() const;

    QAbstractScrollArea& area_;
    TextDisplay& display_;
    const TMETextCaret& caret_;
    QMargins margins_{8, 4, 8, 0};
    // The view is anchored to a line, so that measuring other lines never moves the text on the screen.
    int topLine_ = 0;
    std::int64_t topRemainder_ = 0; // pixels of the top line above the view
    int left_ = 0;
    int barValue_ = 0, barScale_ = 1;
    bool settingBars_ = false;

    // What has changed since the last RepaintChanges.
    std::optional<int> changedLine_;
    bool changedMore_ = false;
    // The kind and top of each line in view at the last update; typing repaints one line while they stay.
    std::vector<std::pair<LineKind, int>> shownLines_;
    std::tuple<int, std::int64_t, int> shownAt_;
};

}
