#include "viewer/attachments/AttachmentPane.h"

#include <QAbstractListModel>
#include <QMouseEvent>
#include <QPainter>
#include <QStyledItemDelegate>
#include <algorithm>
#include <utility>

#include "core/LocalTime.h"
#include "ui/base/Colors.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "viewer/attachments/AttachmentActions.h"
#include "viewer/parts/PartViewers.h"

namespace mailer::viewer {
namespace {

constexpr int kSizeRole = Qt::UserRole;
constexpr int kLargeIcon = 32, kSmallIcon = 16, kMargin = 4, kGap = 7, kMaxNameWidth = 190;
constexpr int kMaxRows = 3, kMaxMeasured = 50;

}

class AttachmentPane::Model final : public QAbstractListModel {
public:
    explicit Model(AttachmentPane& pane) : QAbstractListModel(&pane), pane_(pane) {}

    using QAbstractListModel::beginResetModel;
    using QAbstractListModel::endResetModel;

    int rowCount(const QModelIndex& parent) const override {
        return parent.isValid() ? 0 : static_cast<int>(pane_.parts_.size());
    }
    Qt::ItemFlags flags(const QModelIndex& index) const override {
        return QAbstractListModel::flags(index) | Qt::ItemIsDragEnabled;
    }

    // The name is the one that a saved or opened file gets, so it cannot disguise the extension.
    QVariant data(const QModelIndex& index, int role) const override {
        if (!index.isValid()) return {}; // Copying asks for the current row, also if there is none.
        const TAttach& part = *pane_.parts_[index.row()];
        if (role == Qt::DisplayRole) return QString::fromStdString(SavedNameOf(*WithReadableName(part)));
        if (role == Qt::DecorationRole) return GetAttachmentIcon(part);
        if (role == kSizeRole || role == Qt::AccessibleDescriptionRole)
            return QString::fromStdString(part.GetSizeText());
        if (role != Qt::ToolTipRole) return {};
        QStringList lines{index.data().toString(), index.data(kSizeRole).toString()};
        if (part.modified)
            lines +=
                QString::fromStdString(FormatLocalTime(*part.modified, DateStyle::Short, DateStyle::Short));
        return LiteralToolTip(lines.join(u'\n'));
    }

private:
    const AttachmentPane& pane_;
};

class AttachmentPane::Delegate final : public QStyledItemDelegate {
public:
    explicit Delegate(AttachmentPane& pane) : QStyledItemDelegate(&pane), pane_(pane) {}

    QSize sizeHint(const QStyleOptionViewItem&, const QModelIndex& index) const override {
        const QFontMetrics font = pane_.fontMetrics();
        const int icon = pane_.iconSize().width();
        const int name = std::min(font.horizontalAdvance(index.data().toString()) + 2, kMaxNameWidth);
        const int size = font.horizontalAdvance(index.data(kSizeRole).toString());
        const QSize text = IsSmall() ? QSize(name + kGap + size, font.height())
                                     : QSize(std::max(name, size), 2 * font.height());
        return {icon + text.width() + 3 * kGap, std::max(icon, text.height()) + 2 * kMargin};
    }

    void paint(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override {
        pane_.style()->drawPrimitive(QStyle::PE_PanelItemViewItem, &option, painter, &pane_);
        QRect rest = (option.rect &
                      pane_.viewport()->rect().adjusted(0, -option.rect.height(), 0, option.rect.height()))
                         .adjusted(kGap, kMargin, -kGap, -kMargin);
        const int icon = pane_.iconSize().width();
        index.data(Qt::DecorationRole)
            .value<QIcon>()
            .paint(painter, rest.left(), rest.top(), icon, rest.height());
        rest.setLeft(rest.left() + icon + kGap);

        const bool isSelected = option.state & QStyle::State_Selected;
        const QPalette::ColorGroup group =
            option.state & QStyle::State_Active ? QPalette::Active : QPalette::Inactive;
        const QColor color =
            option.palette.color(group, isSelected ? QPalette::HighlightedText : QPalette::Text);
        const QString size = index.data(kSizeRole).toString();
        const int nameWidth =
            rest.width() - (IsSmall() ? option.fontMetrics.horizontalAdvance(size) + kGap : 0);
        painter->setPen(color);
        painter->drawText(rest, Qt::AlignTop,
                          option.fontMetrics.elidedText(index.data().toString(), Qt::ElideMiddle, nameWidth));
        painter->setPen(isSelected ? color : GetThemeColour(ThemeColour::MutedText, option.palette));
        painter->drawText(rest, IsSmall() ? Qt::AlignTop | Qt::AlignRight : Qt::Alignment(Qt::AlignBottom),
                          size);
    }

private:
    bool IsSmall() const { return pane_.iconSize().width() == kSmallIcon; }

    const AttachmentPane& pane_;
};

AttachmentPane::AttachmentPane() : model_(new Model(*this)) {
    setObjectName("lvFiles");
    setAccessibleName(Lng(Text::Attachments));
    setFrameShape(NoFrame);
    viewport()->setBackgroundRole(QPalette::Window);
    setModel(model_);
    setItemDelegate(new Delegate(*this));
    setSelectionMode(ExtendedSelection);
    setDragEnabled(true);
    setResizeMode(Adjust);
    setLayoutMode(Batched);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
}

void AttachmentPane::SetParts(std::vector<Ref<TAttach>> parts) {
    model_->beginResetModel();
    parts_ = std::move(parts);
    model_->endResetModel();
}

std::vector<Ref<TAttach>> AttachmentPane::SelectedParts() const {
    QModelIndexList rows = selectedIndexes();
    std::sort(rows.begin(), rows.end());
    std::vector<Ref<TAttach>> selected;
    for (const QModelIndex& row : rows) selected.push_back(parts_[row.row()]);
    return selected;
}

void AttachmentPane::SetLook(bool isWide, bool hasSmallIcons) {
    const int icon = hasSmallIcons ? kSmallIcon : kLargeIcon;
    setIconSize({icon, icon});
    setFlow(isWide ? LeftToRight : TopToBottom);
    setWrapping(isWide);
}

int AttachmentPane::ExtentOfContent(int width) const {
    QSize largest(0, 0);
    int rows = 1, used = 0;
    for (int row = 0; row < std::min(model_->rowCount({}), kMaxMeasured); ++row) {
        const QSize size = sizeHintForIndex(model_->index(row));
        largest = largest.expandedTo(size);
        used += size.width();
        if (used <= width - style()->pixelMetric(QStyle::PM_ScrollBarExtent)) continue;
        ++rows;
        used = size.width();
    }
    return isWrapping() ? largest.height() * std::min(rows, kMaxRows) + 2 : largest.width();
}

void AttachmentPane::focusInEvent(QFocusEvent* event) {
    QListView::focusInEvent(event);
    if (!selectionModel()->hasSelection() && !parts_.empty())
        selectionModel()->setCurrentIndex(model_->index(0), QItemSelectionModel::Select);
}

// A double click takes effect on the release, so that a file can be dragged right after a click on it.
void AttachmentPane::mouseDoubleClickEvent(QMouseEvent* event) {
    const QModelIndex file = indexAt(event->position().toPoint());
    if (event->button() != Qt::LeftButton || event->modifiers() || !file.isValid() || file != currentIndex())
        return QListView::mouseDoubleClickEvent(event);
    QMouseEvent press(QEvent::MouseButtonPress, event->position(), event->scenePosition(),
                      event->globalPosition(), event->button(), event->buttons(), event->modifiers(),
                      event->pointingDevice());
    mousePressEvent(&press);
    isDoubleClick_ = true;
}

void AttachmentPane::mousePressEvent(QMouseEvent* event) {
    isDoubleClick_ = false; // A dialog may have taken the release of the button.
    QListView::mousePressEvent(event);
}

void AttachmentPane::mouseReleaseEvent(QMouseEvent* event) {
    QListView::mouseReleaseEvent(event);
    const QModelIndex file = indexAt(event->position().toPoint());
    if (std::exchange(isDoubleClick_, false) && file.isValid() && file == currentIndex())
        emit doubleClicked(file);
}

void AttachmentPane::startDrag(Qt::DropActions) {
    isDoubleClick_ = false;
    onDrag();
}

}
