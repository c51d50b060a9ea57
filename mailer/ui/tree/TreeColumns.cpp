#include "ui/tree/TreeColumns.h"

#include <QLocale>
#include <QStyle>
#include <algorithm>
#include <cstdlib>

#include "ui/base/Lng.h"
#include "ui/tree/InplaceEditor.h"
#include "ui/tree/TextNames.h"
#include "ui/tree/TreeHeader.h"
#include "ui/tree/XTreeView.h"

namespace mailer {

void TXTVColumns::SetView(TXTreeView* view) {
    view_ = view;
    if (view_) fontRowHeight_ = std::max(16, view_->fontMetrics().height() + 8);
}

std::unique_ptr<TXTInplaceEditor> TXTVColumns::GetEditor(QWidget&, TreeNode, NodeData, int) {
    return nullptr;
}

QString TXTVColumns::GetCaption(int columnId) const {
    const auto found = captions_.find(columnId);
    return found == captions_.end() || found->second.isEmpty() ? Lng(NamedText::TreeColumnCaption, columnId)
                                                               : found->second;
}

void TXTVColumns::SetCaption(int columnId, const QString& caption) {
    captions_[columnId] = caption;
    if (view_) view_->ScheduleLayout();
}

int TXTVColumns::FindColumn(int columnId) const {
    const auto found =
        std::find_if(columns_.begin(), columns_.end(), [&](const Column& c) { return c.id == columnId; });
    return found == columns_.end() ? -1 : static_cast<int>(found - columns_.begin());
}

void TXTVColumns::SetWidth(int position, int width) {
    width = std::max(width, 0);
    if (!InRange(position) || columns_[position].width == width) return;
    columns_[position].width = width;
    Changed();
}

void TXTVColumns::AddColumn(int columnId, int width, const QString& caption) {
    BeginLayoutUpdate();
    SetCaption(columnId, caption);
    AddColumn(columnId, width);
    EndLayoutUpdate();
}

void TXTVColumns::InsertColumn(int position, int columnId, int width) {
    if (Count() >= kMaxColumns) return;
    if (width < 0) {
        width = std::max(DefaultWidth(columnId), 0);
        if (width > 0 && FixedWidth(columnId) <= 0) width = std::max(width, WidthForCaption(columnId));
    }
    columns_.insert(columns_.begin() + std::clamp(position, 0, Count()), {columnId, width});
    Changed();
}

void TXTVColumns::MoveColumn(int from, int to) {
    if (!InRange(from) || !InRange(to) || from == to) return;
    const auto begin = columns_.begin();
    if (from < to)
        std::rotate(begin + from, begin + from + 1, begin + to + 1);
    else
        std::rotate(begin + to, begin + from, begin + from + 1);
    Changed();
}

void TXTVColumns::RemoveColumns() {
    columns_.clear();
    Changed();
}

int TXTVColumns::WidthForCaption(int columnId) const {
    constexpr int kSortMark = 16;
    if (!view_ || !GetCaptionGlyph(columnId).isNull() || !view_->header_->isVisibleTo(view_)) return 0;
    const int margin = view_->style()->pixelMetric(QStyle::PM_HeaderMargin, nullptr, view_);
    return view_->fontMetrics().horizontalAdvance(GetCaption(columnId)) + 2 * (margin + 2) +
           (view_->Options() & xtoHeaderClickSort ? kSortMark : 0);
}

int TXTVColumns::WidthForText(const QString& sample) const {
    QFont font = view_ ? view_->font() : QFont();
    font.setBold(true);
    return QFontMetrics(font).horizontalAdvance(sample) + 2 * kCellMargin + 1;
}

int TXTVColumns::WidthForCount() const { return WidthForText(QLocale().toString(888'888)); }

void TXTVColumns::SetStretchedColumn(int columnId, int secondId) {
    stretched_ = {columnId, secondId};
    if (view_) view_->ScheduleLayout();
}

void TXTVColumns::EndLayoutUpdate() {
    if (updating_ > 0) --updating_;
    Changed();
}

void TXTVColumns::Changed() {
    if (view_) view_->ScheduleLayout();
    if (updating_ > 0) return;
    if (onLayoutChange) onLayoutChange();
}

void TXTVColumns::SetSortOrderQuiet(std::vector<int> keys) {
    sortKeys_ = std::move(keys);
    if (view_) view_->ScheduleLayout();
}

void TXTVColumns::SetSortOrder(std::vector<int> keys) {
    SetSortOrderQuiet(std::move(keys));
    if (onSortChanged) onSortChanged(sortKeys_);
}

void TXTVColumns::HeaderClickSort(int columnId, Qt::KeyboardModifiers modifiers, bool multiSort) {
    std::vector<int> keys = sortKeys_;
    const auto key = std::find_if(keys.begin(), keys.end(), [&](int k) { return std::abs(k) == columnId; });
    if (multiSort && modifiers & Qt::ControlModifier) {
        if (key == keys.end())
            keys.push_back(columnId);
        else
            *key = -*key;
        return SetSortOrder(std::move(keys));
    }
    const auto place = key - keys.begin();
    if (key == keys.end() || place == 1) return SetSortOrder({columnId});
    SetSortOrder({place == 0 ? -*key : *key});
}

QString TBagColumns::GetText(TreeNode node, NodeData data, int columnId) const {
    if (!data) return Lng(NamedText::TreeItemText, node, columnId);
    return QString::fromStdString(data.To<const TDataContainer>()->GetText(columnId));
}

}
