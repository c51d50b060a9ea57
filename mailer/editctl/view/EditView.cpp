#include "editctl/view/EditView.h"

#include <QAbstractScrollArea>
#include <QScopedValueRollback>
#include <QScrollBar>

#include "editctl/buffer/Caret.h"
#include "editctl/view/TextDisplay.h"

namespace mailer::editctl {

namespace {

constexpr int kHorizontalStep = 20;
constexpr int kCaretRoom = 2;
constexpr std::int64_t kMaxBarRange = 1 << 30;

}

EditView::EditView(QAbstractScrollArea& area, const TStdTextProcessor& text, TextDisplay& display,
                   const TMETextCaret& caret)
    : TEditTextNotificator(text), area_(area), display_(display), caret_(caret) {}

QRect EditView::GetTextRect() const {
    QRect rect = area_.viewport()->rect().marginsRemoved(margins_);
    rect.setSize(rect.size().expandedTo({1, 1}));
    return rect;
}

int EditView::LastLine() const { return std::max(text_.GetLineCount() - 1, caret_.Position().line); }

int EditView::RowsInPage() const { return std::max(1, GetTextRect().height() / display_.RowHeight()); }

// Moves the anchor to the line that is really at the top, and leaves no gap below the end of the text.
void EditView::Settle() {
    if (topLine_ > LastLine()) topRemainder_ = 0;
    topLine_ = std::clamp(topLine_, 0, LastLine());
    const auto climb = [&] {
        while (topRemainder_ < 0 && topLine_ > 0) topRemainder_ += display_.GetLineHeight(--topLine_);
        topRemainder_ = std::max<std::int64_t>(topRemainder_, 0);
    };
    climb();
    while (topLine_ < LastLine() && topRemainder_ >= display_.GetLineHeight(topLine_))
        topRemainder_ -= display_.GetLineHeight(topLine_++);
    std::int64_t gap = GetTextRect().height() + topRemainder_;
    for (int line = topLine_; gap > 0 && line <= LastLine(); ++line) gap -= display_.GetLineHeight(line);
    topRemainder_ -= std::max<std::int64_t>(gap, 0);
    climb();
}

void EditView::UpdateScrollBars() {
    if (settingBars_) return;
    const QScopedValueRollback setting(settingBars_, true);
    Settle();
    const QRect rect = GetTextRect();

    std::vector<std::pair<LineKind, int>> lines;
    for (std::int64_t line = topLine_, bottom = -topRemainder_; bottom < rect.height() && line <= LastLine();
         ++line) {
        bottom += display_.GetLineHeight(static_cast<int>(line));
        lines.emplace_back(text_.Strings().GetLineKind(static_cast<int>(line)), static_cast<int>(bottom));
    }
    // In a wrapped text only an overlong word or virtual space reaches beyond the width.
    const int caretX =
        caret_.Position() == text_.Clamp(caret_.Position()) ? 0 : display_.ColumnToX(caret_.Position());
    const int room = display_.Rules().wrapWidth > 0 ? 0 : kCaretRoom;
    const int maxLeft = std::max(0, std::max(display_.GetMaxWidth(), caretX) + room - rect.width());
    if (maxLeft == 0) left_ = std::min(left_, maxLeft);

    const std::tuple at(topLine_, topRemainder_, left_);
    if (std::exchange(shownAt_, at) != at || lines != shownLines_) area_.viewport()->update();
    shownLines_ = std::move(lines);

    const std::int64_t range = std::max<std::int64_t>(0, display_.GetLineTop(LastLine() + 1) - rect.height());
    barScale_ = static_cast<int>(range / kMaxBarRange + 1);
    QScrollBar& vertical = *area_.verticalScrollBar();
    vertical.setRange(0, static_cast<int>(range / barScale_));
    vertical.setSingleStep(std::max(1, display_.RowHeight() / barScale_));
    vertical.setPageStep(rect.height() / barScale_);
    vertical.setValue(static_cast<int>((display_.GetLineTop(topLine_) + topRemainder_) / barScale_));
    barValue_ = vertical.value();
    QScrollBar& horizontal = *area_.horizontalScrollBar();
    horizontal.setRange(0, std::max(maxLeft, left_));
    horizontal.setSingleStep(kHorizontalStep);
    horizontal.setPageStep(rect.width());
    horizontal.setValue(left_);
}

void EditView::FollowScrollBars() {
    if (settingBars_) return;
    left_ = area_.horizontalScrollBar()->value();
    const QScrollBar& bar = *area_.verticalScrollBar();
    const std::int64_t distance = std::int64_t{bar.value() - barValue_} * barScale_;
    if (distance != 0 && bar.value() == bar.maximum()) {
        topLine_ = LastLine();
        topRemainder_ = display_.GetLineHeight(topLine_);
    } else if (bar.value() > 0 && std::abs(distance) <= GetTextRect().height()) {
        topRemainder_ += distance; // short steps pass over measured lines, so they are exact
    } else if (distance != 0) {
        const std::int64_t y = std::int64_t{bar.value()} * barScale_;
        topLine_ = display_.LineFromY(y);
        topRemainder_ = y - display_.GetLineTop(topLine_);
    }
    UpdateScrollBars();
}

bool EditView::ScrollPixels(std::int64_t distance) {
    const std::pair before(topLine_, topRemainder_);
    topRemainder_ += distance;
    UpdateScrollBars();
    return before != std::pair(topLine_, topRemainder_);
}

bool EditView::ScrollRows(int count) { return ScrollPixels(std::int64_t{count} * display_.RowHeight()); }

void EditView::SetTopLine(int line) {
    topLine_ = line;
    topRemainder_ = 0;
    UpdateScrollBars();
}

void EditView::SetHScroll(int pixels) {
    left_ = std::max(pixels, 0);
    UpdateScrollBars();
}

void EditView::ScrollTo(TextPos position, bool byMouse) {
    const QRect rect = GetTextRect();
    const QRect cell = display_.Layout(position.line)->Cell(position.column).toAlignedRect();
    const std::optional<QPoint> origin = LineOrigin(position.line);
    const bool isAbove = origin ? origin->y() + cell.top() < rect.top() : position.line < topLine_;
    if (isAbove || !origin || origin->y() + cell.bottom() > rect.bottom()) {
        topLine_ = position.line;
        topRemainder_ = isAbove ? cell.top() : std::min(cell.top(), cell.bottom() + 1 - rect.height());
    }
    const int x = cell.left();
    const int ahead = byMouse ? 0 : rect.width() / 5;
    if (x < left_)
        left_ = std::max(0, x - ahead);
    else if (!byMouse && x > left_ + rect.width() - kCaretRoom)
        left_ = x + ahead - rect.width() + kCaretRoom;
    UpdateScrollBars();
}

std::optional<QPoint> EditView::LineOrigin(int line) {
    const QRect rect = GetTextRect();
    std::int64_t y = rect.top() - topRemainder_;
    for (int above = topLine_; above < line && y <= rect.bottom(); ++above)
        y += display_.GetLineHeight(above);
    if (line < topLine_ || y > rect.bottom()) return std::nullopt;
    return QPoint(rect.left() - left_, static_cast<int>(y));
}

std::optional<QRect> EditView::PositionToRect(TextPos position) {
    const std::optional<QPoint> origin = LineOrigin(position.line);
    if (!origin) return std::nullopt;
    return display_.Layout(position.line)->Cell(position.column).translated(*origin).toRect();
}

TextSpan EditView::RowAt(TextPos position) { return display_.RowAt(position); }

EditView::Hit EditView::PointToPosition(QPoint point) {
    const QRect rect = GetTextRect();
    const int x = std::clamp(point.x(), rect.left(), rect.right()) - rect.left() + left_;
    std::int64_t y = std::clamp(point.y(), rect.top(), rect.bottom()) - rect.top() + topRemainder_;
    int line = topLine_;
    while (y >= display_.GetLineHeight(line)) y -= display_.GetLineHeight(line++);
    const bool isBelowText = line >= text_.GetLineCount();
    if (const int allowed = caret_.Allowed({line, 0}).line; allowed != line) {
        line = allowed;
        y = display_.GetLineHeight(line) - 1;
    }
    const std::shared_ptr<LineLayout> layout = display_.Layout(line);
    const int inRow = layout->RowAtY(static_cast<int>(y));
    const int character = layout->ColumnAt(inRow, x, true);
    const QRectF cell = layout->Cell(character);
    const bool onText = rect.contains(point) && !isBelowText && character < text_.GetLineLength(line) &&
                        std::abs(x - cell.left()) <= cell.width() + 1;
    return {{line, layout->ColumnAt(inRow, x)}, {line, character}, onText, !isBelowText};
}

void EditView::RepaintLine(int line) {
    if (const std::optional<QPoint> origin = LineOrigin(line))
        area_.viewport()->update(0, origin->y(), area_.viewport()->width(), display_.GetLineHeight(line));
    else if (line == topLine_ - 1) // it shows in the top margin
        area_.viewport()->update();
}

void EditView::RepaintChanges() {
    UpdateScrollBars();
    if (changedMore_)
        area_.viewport()->update();
    else if (changedLine_)
        RepaintLine(*changedLine_);
    changedMore_ = false;
    changedLine_.reset();
}

void EditView::TextReplaced(const TextChange& change) {
    changedMore_ |= !change.IsWithinLine() || changedLine_.value_or(change.start.line) != change.start.line;
    changedLine_ = change.start.line;
    if (change.oldEnd.line < topLine_) topLine_ += change.newEnd.line - change.oldEnd.line;
}

void EditView::TextReset() {
    topRemainder_ = topLine_ = left_ = 0;
    changedMore_ = true;
}

}
