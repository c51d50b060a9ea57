/*
 * Shows the correspondents as rows that hold only a key, and looks up a cell's text, glyph and
 * photo in the CorrespondentList when it is needed. Fill rebuilds the rows in sort order when the
 * view is shown, when the sort order or the wanted address changes, and when the list changes
 * while the view is visible. Columns and sort order are restored from the TFldTabHandler and
 * written back as they change, so it and the list must stay alive while the view uses them.
 */
#include "addrbook/ui/history/HistoryView.h"

#include <QHideEvent>
#include <QPainter>
#include <algorithm>

#include "addrbook/ui/forms/Forms.h"
#include "addrbook/ui/history/TextNames.h"
#include "msglist/FolderSets.h"
#include "msglist/selector/FolderColumns.h"
#include "ui/base/Glyphs.h"

namespace mailer::addrbook {

namespace {

constexpr struct ColumnInfo {
    int id;
    TextId caption;
} kColumns[] = {{FolderColumn::Name, Text::NameCaption},     {FolderColumn::Email, Text::EMail},
                {FolderColumn::Unread, Text::UnreadCaption}, {FolderColumn::Total, NamedText::AhTotal},
                {FolderColumn::LastIn, NamedText::AhLastIn}, {FolderColumn::LastOut, NamedText::AhLastOut},
                {FolderColumn::Keep, NamedText::AhKeep},     {FolderColumn::Linked, NamedText::AhLinked}};

class HistoryColumns final : public TXTVColumns {
public:
    explicit HistoryColumns(CorrespondentList& list) : list_(list) {}

    QString GetText(TreeNode, NodeData data, int columnId) const override {
        // A row can outlive its entry, because a hidden view isn't refilled when the list changes.
        // Its text is then empty until the next Fill.
        const TMailHistoryItem* item = list_.Find(data.Key());
        return item ? list_.GetText(*item, columnId) : QString();
    }
    void GetCellLook(TreeNode, NodeData data, int columnId, TreeLook& look) const override {
        const TMailHistoryItem* item = list_.Find(data.Key());
        if (item && columnId == FolderColumn::Name) look.glyph = list_.GetGlyph(item->address);
        if (columnId == FolderColumn::Keep || columnId == FolderColumn::Linked)
            look.alignment = Qt::AlignHCenter;
    }
    void DrawCell(QPainter& painter, const TreeCell& cell) const override {
        const QImage photo = cell.columnId == FolderColumn::Name ? PhotoOf(cell.data) : QImage();
        if (photo.isNull()) return TXTVColumns::DrawCell(painter, cell);
        constexpr QSize kSize = CorrespondentList::kPhotoSize;
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        painter.drawImage(QRect(cell.rect.topLeft() + QPoint(1, 1), kSize), photo);
        TreeLook look = cell.look;
        // The photo takes the place of the glyph, and the text starts to the right of it.
        look.glyph = {};
        TXTVColumns::DrawCell(
            painter, {cell.node, cell.data, cell.columnId, cell.rect.adjusted(kSize.width(), 0, 0, 0),
                      cell.states, cell.color, look});
    }
    // The 2 extra pixels leave one above and one below the photo, which DrawCell puts 1 pixel down
    // from the row's top.
    int GetRowHeight(TreeNode, NodeData data) const override {
        return std::max(FontRowHeight(),
                        PhotoOf(data).isNull() ? 0 : CorrespondentList::kPhotoSize.height() + 2);
    }
    QString GetCaption(int columnId) const override {
        const auto* column = std::ranges::find(kColumns, columnId, &ColumnInfo::id);
        return column == std::end(kColumns) ? QString() : Lng(column->caption);
    }
    int DefaultWidth(int columnId) const override {
        if (columnId == FolderColumn::Name || columnId == FolderColumn::Email) return 180;
        return columnId == FolderColumn::LastIn || columnId == FolderColumn::LastOut ? 140 : 50;
    }

private:
    QImage PhotoOf(NodeData data) const {
        const TMailHistoryItem* item = list_.Find(data.Key());
        return item ? list_.GetPhoto(item->address) : QImage();
    }

    CorrespondentList& list_;
};

}

HistoryView::HistoryView(CorrespondentList& list, TFldTabHandler& set) : list_(list) {
    setObjectName("xtAddrHistory");
    setAccessibleName(Lng(Text::AddressHistory));
    setFrameShape(QFrame::NoFrame);
    SetColumns(std::make_unique<HistoryColumns>(list));
    SetOptions(xtoMultiSelect | xtoQuickSearch | xtoHeaderHotTrack | xtoHeaderClickSort | xtoMoveColumns);
    SetShowHeader(true);
    SetDragAllowed(true);
    for (const FolderColumnSpec& column : set.GetColumns()) Columns().AddColumn(column.id, column.width);
    Columns().SetSortOrderQuiet(set.GetSort().empty() ? std::vector<int>{FolderColumn::Name} : set.GetSort());
    // The callbacks are set only after the stored columns and sort order are restored, so
    // restoring them neither writes them back nor calls Fill.
    Columns().onLayoutChange = [this, &set] {
        std::vector<FolderColumnSpec> columns;
        for (int i = 0; i < Columns().Count(); ++i)
            columns.push_back({Columns().GetColumnKey(i), Columns().GetWidth(i)});
        set.SetColumns(columns);
    };
    Columns().onSortChanged = [this, &set](const std::vector<int>& keys) {
        set.SetSort(keys);
        Fill();
    };
    watchers_ = {list.changed.Watch([this] {
                     if (isVisible()) Fill();
                 }),
                 list.iconsChanged.Watch([this] { Recalc(); })};
}

void HistoryView::showEvent(QShowEvent* event) {
    // Spontaneous events come from the window system, for example when the window is restored. The
    // tab was not switched then, so the listener isn't told.
    if (event->spontaneous()) return;
    Fill();
    if (onVisibilityChanged) onVisibilityChanged(true);
}

void HistoryView::hideEvent(QHideEvent* event) {
    if (!event->spontaneous() && onVisibilityChanged) onVisibilityChanged(false);
}

// wanted_ stays set until Fill finds the address, so one that has no entry yet is selected by a
// later Fill.
void HistoryView::SelectAddress(const std::string& address) {
    wanted_ = CorrespondentList::KeyOf(address);
    Fill();
}

void HistoryView::Fill() {
    const int sortKey = Columns().PrimarySortKey();
    std::vector<std::pair<std::string, std::uint64_t>> rows;
    // The separator sorts before other characters, so a sort key that begins another comes first:
    // of "Ann" and "Anna", Ann leads whatever the addresses are. Equal sort keys are ordered by
    // address.
    for (const auto& [key, item] : list_.Items())
        rows.emplace_back(list_.GetSortKey(item, std::abs(sortKey)) + '\0' + item.address, key);
    std::ranges::sort(rows);
    // The sign of the sort key gives the direction. Reversing also turns round the address order
    // among equal keys.
    if (sortKey < 0) std::ranges::reverse(rows);
    std::vector<NodeData> keys;
    for (const auto& [text, key] : rows) keys.emplace_back(key);
    // Before the list is loaded, a lack of rows doesn't mean that the history is empty, so the
    // text waits.
    if (list_.IsLoaded()) SetEmptyState(Glyph("view_history", GlyphTone::Grey), Lng(NamedText::AhEmpty));
    Nodes().AssignChildren(kNoNode, keys);
    // The row must exist before it can be selected. Clearing wanted_ keeps later fills from
    // selecting it again.
    if (list_.Find(wanted_)) SelectData(NodeData(std::exchange(wanted_, 0)));
    viewport()->update();
}

}
