#include "ui/tree/TreeHeader.h"

#include <QAction>
#include <QContextMenuEvent>
#include <QHelpEvent>
#include <QMenu>
#include <QMetaMethod>
#include <QMouseEvent>
#include <QPainter>
#include <QStyleOptionHeader>
#include <QToolTip>
#include <algorithm>

#include "ui/base/OutsideText.h"
#include "ui/tree/XTreeView.h"

namespace mailer {

namespace {

constexpr int kGrip = 4;          // the distance within which a border can be dragged
constexpr int kSmallestWidth = 8; // A narrower column is hidden.

}

TreeHeader::TreeHeader(TXTreeView& view) : QWidget(&view), view_(view) {
    setObjectName("header");
    setMouseTracking(true);
}

QSize TreeHeader::sizeHint() const {
    QStyleOptionHeader option;
    option.initFrom(this);
    option.text = "X";
    return {0, std::max(style()->sizeFromContents(QStyle::CT_HeaderSection, &option, {}, this).height(),
                        fontMetrics().height() + 8)};
}

int TreeHeader::FromLeading(int x) const {
    return layoutDirection() == Qt::RightToLeft ? width() - 1 - x : x;
}

QRect TreeHeader::CellRect(int column) const {
    return QStyle::visualRect(layoutDirection(), rect(),
                              {view_.ColumnStart(column), 0, view_.DisplayWidth(column), height()});
}

int TreeHeader::ColumnAt(int x) const {
    x = FromLeading(x);
    for (int column = 0; column < view_.Columns().Count(); ++column)
        if (const int start = view_.ColumnStart(column); x >= start && x < start + view_.DisplayWidth(column))
            return column;
    return -1;
}

// Of several hidden columns at a border the last is returned, so that it can be dragged open again.
int TreeHeader::BorderAt(int x) const {
    x = FromLeading(x);
    int found = -1;
    for (int column = 0; column < view_.Columns().Count(); ++column) {
        const int border = view_.ColumnStart(column) + view_.DisplayWidth(column);
        if (std::abs(border - x) <= kGrip && (found < 0 || view_.Columns().GetWidth(column) == 0))
            found = column;
    }
    return found;
}

int TreeHeader::InsertionAt(int x) const {
    x = FromLeading(x);
    int position = 0;
    while (position < view_.Columns().Count() &&
           x > view_.ColumnStart(position) + view_.DisplayWidth(position) / 2)
        ++position;
    return position;
}

void TreeHeader::PaintCell(QPainter& painter, int column) {
    const TXTVColumns& columns = view_.Columns();
    const int id = columns.GetColumnKey(column);
    QStyleOptionHeader option;
    option.initFrom(this);
    option.rect = CellRect(column);
    option.section = column;
    option.orientation = Qt::Horizontal;
    option.text = columns.GetCaption(id);
    option.icon = columns.GetCaptionGlyph(id);
    option.iconAlignment = Qt::AlignVCenter;
    option.textAlignment =
        QStyle::visualAlignment(layoutDirection(), columns.GetCaptionAlignment(id) | Qt::AlignVCenter);
    option.position = column == 0 ? QStyleOptionHeader::Beginning : QStyleOptionHeader::Middle;
    option.state &= ~(QStyle::State_MouseOver | QStyle::State_HasFocus);
    option.state |= QStyle::State_Horizontal;
    if (column == column_ && action_ == Action::Press)
        option.state |= QStyle::State_Sunken;
    else if (column == hot_)
        option.state |= QStyle::State_MouseOver;

    const auto& keys = columns.GetSortOrder();
    const auto key = std::find_if(keys.begin(), keys.end(), [&](int k) { return std::abs(k) == id; });
    QString place; // among several sort keys
    if (key != keys.end()) {
        const bool ascending = (*key > 0) != columns.IsDescending(id);
        option.sortIndicator = ascending ? QStyleOptionHeader::SortDown : QStyleOptionHeader::SortUp;
        if (keys.size() > 1) place = QString::number(key - keys.begin() + 1);
    }

    // The text and its sort mark share the cell; the style would let the text run below the mark.
    const int room = option.rect.width() - 2 * style()->pixelMetric(QStyle::PM_HeaderMargin, &option, this) -
                     (option.icon.isNull() ? 0 : 20) - (key == keys.end() ? 0 : 16) -
                     fontMetrics().horizontalAdvance(place);
    if (!option.icon.isNull() && fontMetrics().horizontalAdvance(option.text) > room) option.text.clear();
    option.text = fontMetrics().elidedText(option.text, Qt::ElideRight, std::max(room, 0));
    // Lines the caption up with the texts of the cells. A glyph alone is centred instead.
    if (option.text.isEmpty())
        option.iconAlignment = Qt::AlignCenter;
    else if (option.icon.isNull() && fontMetrics().horizontalAdvance(option.text + u' ') <= room)
        option.text =
            columns.GetCaptionAlignment(id) == Qt::AlignTrailing ? option.text + u' ' : u' ' + option.text;
    painter.save();
    painter.setClipRect(option.rect);
    style()->drawControl(QStyle::CE_Header, &option, &painter, this);
    if (!place.isEmpty()) {
        QFont small = font();
        small.setPointSizeF(small.pointSizeF() * 0.8);
        painter.setFont(small);
        painter.setPen(palette().color(QPalette::ButtonText));
        const QRect mark = style()->subElementRect(QStyle::SE_HeaderArrow, &option, this);
        const int width = QFontMetrics(small).horizontalAdvance(place);
        const bool mirrored = layoutDirection() == Qt::RightToLeft;
        painter.drawText(QRect(mirrored ? mark.right() + 2 : mark.left() - width - 2, 0, width + 1, height()),
                         Qt::AlignVCenter | Qt::AlignLeft | Qt::AlignAbsolute, place);
    }
    painter.restore();
}

void TreeHeader::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    QStyleOptionHeader empty;
    empty.initFrom(this);
    empty.state &= ~QStyle::State_MouseOver;
    empty.state |= QStyle::State_Horizontal;
    empty.rect = rect().adjusted(-2, 0, 2, 0); // hides the lines at both ends
    style()->drawControl(QStyle::CE_HeaderSection, &empty, &painter, this);
    for (int column = 0; column < view_.Columns().Count(); ++column)
        if (const QRect cell = CellRect(column); cell.width() > 0 && cell.intersects(rect()))
            PaintCell(painter, column);

    if (action_ == Action::Move) {
        const int position = InsertionAt(mapFromGlobal(QCursor::pos()).x());
        const int x = position < view_.Columns().Count() ? view_.ColumnStart(position) : view_.TotalWidth();
        const QRect mark = QStyle::visualRect(layoutDirection(), rect(), {x - 1, 0, 3, height()});
        painter.fillRect(mark, palette().highlight());
    }
}

void TreeHeader::mousePressEvent(QMouseEvent* event) {
    const int x = event->position().toPoint().x();
    if (event->button() != Qt::LeftButton) { // Another button cancels the drag.
        if (std::exchange(action_, Action::None) == Action::Resize) {
            view_.Columns().SetWidth(column_, startWidth_);
            view_.Columns().SetWidth(neighbour_, neighbourWidth_);
            view_.Columns().EndLayoutUpdate();
        }
        update();
        return;
    }
    if (!view_.EndEdit()) return;
    startX_ = x;
    column_ = BorderAt(x);
    action_ = column_ >= 0 ? Action::Resize : Action::Press;
    if (column_ < 0) column_ = ColumnAt(x);
    if (column_ < 0) action_ = Action::None;
    startWidth_ = view_.Columns().GetWidth(column_);
    // A hidden column is opened at the expense of the spare width.
    neighbour_ = action_ == Action::Resize && startWidth_ > 0 ? NeighbourToResize() : -1;
    neighbourWidth_ = view_.Columns().GetWidth(neighbour_);
    if (action_ == Action::Resize) view_.Columns().BeginLayoutUpdate(); // stored once, at the end
    update();
}

// If a column up to the dragged border takes the spare width, a resized column would push that one instead of
// its own border. The column after the border then gives and takes the width. Returns -1 for none.
int TreeHeader::NeighbourToResize() const {
    int spare = 0;
    for (int column = 0; column <= column_; ++column) spare += view_.SpareWidthOf(column);
    for (int column = column_ + 1; spare > 0 && column < view_.Columns().Count(); ++column)
        if (view_.DisplayWidth(column) > 0) return column;
    return -1;
}

void TreeHeader::Resize(int distance) {
    TXTVColumns& columns = view_.Columns();
    if (neighbour_ >= 0) distance = std::min(distance, neighbourWidth_ - kSmallestWidth);
    int width = startWidth_ + distance;
    // With spare width a narrow column is still a wide one on the screen.
    if (width < kSmallestWidth) width = view_.SpareWidthOf(column_) > 0 ? kSmallestWidth : 0;
    columns.SetWidth(column_, width);
    if (neighbour_ < 0) return;
    // The width of a column that is hidden becomes spare.
    columns.SetWidth(neighbour_, width == 0 ? neighbourWidth_ : neighbourWidth_ + startWidth_ - width);
}

void TreeHeader::mouseMoveEvent(QMouseEvent* event) {
    const int x = event->position().toPoint().x();
    if (action_ == Action::Resize) {
        Resize(FromLeading(x) - FromLeading(startX_));
    } else if (action_ == Action::Press && view_.Options() & xtoMoveColumns &&
               std::abs(x - startX_) > 2 * kGrip) {
        action_ = Action::Move;
    }
    const int hot =
        event->buttons() == Qt::NoButton && view_.Options() & xtoHeaderHotTrack ? ColumnAt(x) : -1;
    if (action_ == Action::None) setCursor(BorderAt(x) >= 0 ? Qt::SplitHCursor : Qt::ArrowCursor);
    if (hot != std::exchange(hot_, hot) || action_ != Action::None) update();
}

void TreeHeader::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return;
    const int x = event->position().toPoint().x();
    const Action action = std::exchange(action_, Action::None);
    update();
    if (action == Action::Resize) {
        view_.Columns().EndLayoutUpdate();
    } else if (action == Action::Move) {
        const int position = InsertionAt(x);
        view_.Columns().MoveColumn(column_, position > column_ ? position - 1 : position);
    } else if (action == Action::Press && ColumnAt(x) == column_) {
        view_.ClickCaption(view_.Columns().GetColumnKey(column_), event->modifiers());
    }
}

void TreeHeader::mouseDoubleClickEvent(QMouseEvent* event) {
    const int column = BorderAt(event->position().toPoint().x());
    column >= 0 ? view_.AutoSizeColumn(column) : mousePressEvent(event);
}

void TreeHeader::leaveEvent(QEvent*) {
    hot_ = -1;
    update();
}

void TreeHeader::contextMenuEvent(QContextMenuEvent* event) {
    if (view_.isSignalConnected(QMetaMethod::fromSignal(&TXTreeView::HeaderMenuRequested)))
        emit view_.HeaderMenuRequested(event->globalPos());
    else if (view_.Options() & xtoMoveColumns)
        OpenMenu(event->globalPos());
}

void TreeHeader::OpenMenu(QPoint globalPosition) {
    TXTVColumns& columns = view_.Columns();
    int shown = 0;
    for (int column = 0; column < columns.Count(); ++column) shown += columns.GetWidth(column) > 0;

    auto* menu = new QMenu(this);
    menu->setObjectName("columnMenu");
    menu->setAttribute(Qt::WA_DeleteOnClose);
    for (int column = 0; column < columns.Count(); ++column) {
        const int id = columns.GetColumnKey(column);
        QAction* action = menu->addAction(LiteralCaption(columns.GetCaption(id)));
        action->setCheckable(true);
        action->setChecked(columns.GetWidth(column) > 0);
        action->setEnabled(!action->isChecked() || shown > 1);
        connect(action, &QAction::toggled, this, [this, id](bool on) {
            TXTVColumns& now = view_.Columns();
            now.SetWidth(now.FindColumn(id), on ? std::max(now.DefaultWidth(id), kSmallestWidth) : 0);
        });
    }
    menu->popup(globalPosition);
}

bool TreeHeader::event(QEvent* event) {
    if (event->type() != QEvent::ToolTip) return QWidget::event(event);
    const auto* help = static_cast<QHelpEvent*>(event);
    const int column = ColumnAt(help->pos().x());
    const QString caption = view_.Columns().GetCaption(view_.Columns().GetColumnKey(column));
    const bool cut =
        column >= 0 && fontMetrics().horizontalAdvance(caption) + 24 > view_.DisplayWidth(column);
    QToolTip::showText(help->globalPos(), cut ? LiteralToolTip(caption) : QString(), this);
    return true;
}

}
