#include <QPaintEvent>
#include <QPainter>
#include <QScrollBar>
#include <QStyleOption>
#include <algorithm>

#include "ui/base/Colors.h"
#include "ui/tree/XTreeView.h"

namespace mailer {

namespace {

constexpr int kMargin = TXTVColumns::kCellMargin;
constexpr int kMaxShownText = 500;       // characters
constexpr double kQuietSelection = 0.16; // the grey of the selection while the view has no focus
constexpr int kEmptyGlyphSize = 48;

QFont FontOf(const TreeLook& look, const QFont& ofView, bool underlined = false) {
    QFont font = look.font.value_or(ofView);
    font.setBold(look.bold || font.bold());
    font.setItalic(look.italic || font.italic());
    font.setStrikeOut(look.strikeOut || font.strikeOut());
    font.setUnderline(underlined || font.underline());
    return font;
}

// Gives a monochrome glyph the colour of the text, so that it shows on the selection. Coloured ones are kept.
void RecolorGrey(QImage& image, const QColor& color) {
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x) {
            const QColor pixel = image.pixelColor(x, y);
            if (pixel.alpha() > 60 && pixel.saturation() > 40 && pixel.value() > 60) return;
        }
    QPainter painter(&image);
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(image.rect(), color);
}

int GlyphSize(const QWidget* view) {
    return view->style()->pixelMetric(QStyle::PM_SmallIconSize, nullptr, view);
}

}

void TXTVColumns::DrawCell(QPainter& painter, const TreeCell& cell) const {
    const Qt::LayoutDirection direction = cell.states & xdsRTL ? Qt::RightToLeft : Qt::LeftToRight;
    QRect room = cell.rect.adjusted(kMargin, 0, -kMargin, 0); // from the leading edge
    if (!cell.look.glyph.isNull()) {
        const int size = GlyphSize(View());
        QRect glyph(room.left(), room.top() + (room.height() - size) / 2, size, size);
        if (room.width() < size) glyph.moveLeft(cell.rect.left() + (cell.rect.width() - size) / 2);
        room.setLeft(glyph.right() + 1 + kMargin);
        if (cell.rect.contains(glyph)) {
            glyph = QStyle::visualRect(direction, cell.rect, glyph);
            const QIcon::Mode mode = cell.states & xdsDisabled ? QIcon::Disabled : QIcon::Normal;
            if (cell.states & xdsSelected && cell.states & xdsFocusOn) {
                QImage image =
                    cell.look.glyph.pixmap(glyph.size(), View()->devicePixelRatioF(), QIcon::Selected)
                        .toImage();
                RecolorGrey(image, cell.color);
                painter.drawImage(glyph, image);
            } else {
                cell.look.glyph.paint(&painter, glyph, Qt::AlignCenter, mode);
            }
        }
    }
    if (room.width() <= 0) return;

    QString text = GetText(cell.node, cell.data, cell.columnId).left(kMaxShownText);
    for (const QChar space : {u'\t', u'\r', u'\n'}) text.replace(space, u' ');
    const QString shown =
        painter.fontMetrics().elidedText(text, cell.look.elide, room.width(), Qt::TextSingleLine);
    // An elided text starts at the leading edge, so that its beginning is visible.
    const Qt::Alignment wanted = shown == text ? cell.look.alignment : Qt::AlignLeading;
    const auto alignment = QStyle::visualAlignment(direction, wanted | Qt::AlignVCenter);
    painter.setPen(cell.color);
    // Emoji and other scripts may come from taller fonts, by whose height Qt would centre the whole text.
    const QFontMetrics metrics = painter.fontMetrics();
    const QRect line = QStyle::alignedRect(Qt::LeftToRight, alignment | Qt::AlignAbsolute,
                                           {metrics.horizontalAdvance(shown), metrics.height()},
                                           QStyle::visualRect(direction, cell.rect, room));
    painter.drawText(line.left(), line.top() + metrics.ascent(), shown);
}

TreeLook TXTreeView::LookOf(TreeNode node, int columnId) const {
    TreeLook look;
    columns_->GetRowLook(node, nodes_->GetData(node), look);
    columns_->GetCellLook(node, nodes_->GetData(node), columnId, look);
    return look;
}

int TXTreeView::GlyphRoom(TreeNode node, int columnId) const {
    return LookOf(node, columnId).glyph.isNull() ? 0 : GlyphSize(this) + kMargin;
}

int TXTreeView::CellWidth(TreeNode node, int column) const {
    const int id = columns_->GetColumnKey(column);
    const QString text = columns_->GetText(node, nodes_->GetData(node), id).left(kMaxShownText);
    return QFontMetrics(FontOf(LookOf(node, id), font())).size(Qt::TextSingleLine, text).width() +
           2 * kMargin + 1 + GlyphRoom(node, id);
}

void TXTreeView::paintEvent(QPaintEvent* event) {
    EnsureLayout();
    QPainter painter(viewport());
    // Each text runs in its own direction, whatever that of the window is.
    painter.setLayoutDirection(Qt::LayoutDirectionAuto);
    const QRect dirty = event->rect();
    int y = 0;
    for (int row = TopRow(); row < nodes_->RowCount() && y <= dirty.bottom(); ++row) {
        const QRect rect(0, y, viewport()->width(), RowHeight(row));
        y += rect.height();
        if (rect.bottom() >= dirty.top()) PaintRow(painter, row, rect);
    }
    if (nodes_->RowCount() == 0) PaintEmptyState(painter);
    if (dropActive_) PaintDropMark(painter);
    RememberSight();
}

void TXTreeView::PaintEmptyState(QPainter& painter) {
    QRect area = viewport()->rect().adjusted(kMargin, 0, -kMargin, 0);
    const bool showsGlyph = !emptyGlyph_.isNull() && area.height() > 2 * kEmptyGlyphSize;
    const int glyphHeight = showsGlyph ? kEmptyGlyphSize + kMargin : 0;
    area.setTop(std::max(0, (area.height() - glyphHeight - fontMetrics().height()) * 2 / 5));
    if (showsGlyph)
        emptyGlyph_.paint(&painter, {area.topLeft(), QSize(area.width(), kEmptyGlyphSize)}, Qt::AlignCenter,
                          QIcon::Disabled);
    painter.setPen(GetThemeColour(ThemeColour::MutedText, palette()));
    painter.drawText(area.adjusted(0, glyphHeight, 0, 0), Qt::AlignHCenter | Qt::TextWordWrap, emptyText_);
}

void TXTreeView::PaintRow(QPainter& painter, int row, const QRect& rect) {
    const TreeNode node = nodes_->RowToNode(row);
    const NodeData data = nodes_->GetData(node);
    const bool isTarget = dropActive_ && dropTarget_.node == node && dropTarget_.place == TreeDrop::Place::On;
    const bool strong = hasFocus() || selectionAsFocused_ || isTarget || editor_;

    TXTVDrawStates states;
    states.setFlag(xdsSelected, nodes_->IsSelected(node) || isTarget);
    states.setFlag(xdsFocused, node == GetFocused() || isTarget);
    states.setFlag(xdsFocusOn, strong);
    states.setFlag(xdsDisabled, !isEnabled());
    states.setFlag(xdsRTL, layoutDirection() == Qt::RightToLeft);
    states.setFlag(xdsHasChildren, nodes_->HasChildren(node));
    states.setFlag(xdsExpanded, nodes_->HasChildren(node) && nodes_->IsExpanded(node));
    states.setFlag(xdsOddRow, rowShading_ > 0 && row % 2 == 1);

    const QPalette& colors = palette();
    const QColor base = colors.color(QPalette::Base), text = colors.color(QPalette::Text);
    QColor selection = strong ? colors.color(QPalette::Active, QPalette::Highlight)
                              : BlendColors(base, text, kQuietSelection);
    const QColor selectedText = strong ? colors.color(QPalette::Active, QPalette::HighlightedText) : text;

    TreeLook rowLook;
    rowLook.states = states;
    columns_->GetRowLook(node, data, rowLook);
    if (states & xdsSelected && rowLook.selectedBackground.isValid()) selection = rowLook.selectedBackground;
    if (states & xdsSelected)
        painter.fillRect(rect, selection);
    else if (rowLook.background.isValid())
        painter.fillRect(rect, rowLook.background);
    else if (states & xdsOddRow)
        painter.fillRect(rect, BlendColors(base, selection, rowShading_ / 100.0));

    const bool full = nodes_->IsFullRow(node);
    int x = ColumnStart(0);
    for (int column = 0; column < (full ? 1 : columns_->Count()); ++column) {
        const int width = full ? std::max(TotalWidth(), rect.width()) : DisplayWidth(column);
        QRect cell(x, rect.top(), width, rect.height()); // from the leading edge until it is drawn
        x += width;
        if (width <= 0 || cell.right() < 0 || cell.left() > rect.right()) continue;

        TreeLook look = rowLook;
        columns_->GetCellLook(node, data, columns_->GetColumnKey(column), look);
        TreeCell drawn{node, data, columns_->GetColumnKey(column), {}, states, {}, look};
        const bool hot = hot_.node == node && hot_.column == column;
        drawn.states.setFlag(xdsHotTrack, hot);
        const QColor marked = look.selectedColor.isValid() ? look.selectedColor : selectedText;
        drawn.color = states & xdsSelected   ? marked
                      : states & xdsDisabled ? colors.color(QPalette::Disabled, QPalette::Text)
                      : hot                  ? colors.color(QPalette::Link)
                      : look.color.isValid() ? look.color
                                             : text;
        painter.save();
        painter.setClipRect(Mirrored(cell));
        if (!(states & xdsSelected) && look.background.isValid() && look.background != rowLook.background)
            painter.fillRect(Mirrored(cell), look.background);
        if (column == 0) {
            PaintPrefix(painter, node, cell, drawn.color, states);
            const Prefix prefix = GetPrefix(node);
            cell.setLeft(cell.left() + prefix.indent + prefix.check);
        }
        painter.setFont(FontOf(look, font(), hot));
        drawn.rect = Mirrored(cell);
        columns_->DrawCell(painter, drawn);
        painter.restore();
    }

    // A single selected row needs no focus rectangle.
    if (states & xdsFocused && strong && (!(states & xdsSelected) || nodes_->SelectedCount() > 1)) {
        QStyleOptionFocusRect option;
        option.initFrom(this);
        option.rect = rect.adjusted(0, 0, -1, 0);
        option.backgroundColor = states & xdsSelected ? selection : base;
        option.state |= QStyle::State_KeyboardFocusChange;
        style()->drawPrimitive(QStyle::PE_FrameFocusRect, &option, &painter, this);
    }
}

// Paints the chevron and the check box.
void TXTreeView::PaintPrefix(QPainter& painter, TreeNode node, const QRect& cell, const QColor& color,
                             TXTVDrawStates states) {
    const Prefix prefix = GetPrefix(node);
    if (prefix.expander >= 0) {
        painter.save();
        painter.translate(
            QRectF(Mirrored(QRect(cell.left() + prefix.expander + 2, cell.top(), kIndentStep, cell.height())))
                .center());
        painter.rotate(states & xdsExpanded ? 90 : states & xdsRTL ? 180 : 0);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setOpacity(0.7);
        painter.setPen(QPen(color, 1.3, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
        painter.drawPolyline(QPolygonF({{-2, -4}, {2, 0}, {-2, 4}}));
        painter.restore();
    }

    if (prefix.check == 0) return;
    const int width = style()->pixelMetric(QStyle::PM_IndicatorWidth, nullptr, this);
    const int height = style()->pixelMetric(QStyle::PM_IndicatorHeight, nullptr, this);
    QStyleOptionViewItem check;
    check.initFrom(this);
    check.rect = Mirrored(QRect(cell.left() + prefix.indent + kMargin,
                                cell.top() + (cell.height() - height) / 2, width, height));
    check.state &= ~(QStyle::State_MouseOver | QStyle::State_HasFocus);
    check.state.setFlag(QStyle::State_Enabled, !(states & xdsDisabled));
    check.state |= nodes_->IsChecked(node) ? QStyle::State_On : QStyle::State_Off;
    // Some styles draw only the outline, and an empty box would look filled on the selection's colour.
    if (states & xdsSelected) painter.fillRect(check.rect.adjusted(1, 1, -1, -1), palette().base());
    style()->drawPrimitive(QStyle::PE_IndicatorItemViewItemCheck, &check, &painter, this);
}

void TXTreeView::PaintDropMark(QPainter& painter) {
    if (dropTarget_.place == TreeDrop::Place::On) return; // shown as selected
    const QRect row = GetCellRect(dropTarget_.node, -1);
    const int y = dropTarget_.place == TreeDrop::Place::Before ? row.top() : row.bottom();
    painter.fillRect(QRect(0, std::max(0, y - 1), row.width(), 2), palette().color(QPalette::Highlight));
}

}
