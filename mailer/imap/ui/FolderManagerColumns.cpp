/*
 * Supplies the columns of the folder manager's tree: their widths, texts, sort order and looks.
 * Each node's data is an item of the FolderChoices, which gives the name, the subscription and the
 * download settings; the cache columns look up the local folder in the store. Sorting mostly
 * compares the same texts that GetText returns, so changing a text can change the order too.
 * Nothing here alters an item.
 */
#include "imap/ui/FolderManagerColumns.h"

#include <QPainter>
#include <QStyleOption>
#include <cstdlib>
#include <utility>

#include "core/LocalTime.h"
#include "imap/ui/TextNames.h"
#include "store/folders/MailStore.h"
#include "ui/base/Colors.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/tree/XTreeView.h"

namespace mailer::imap {

using Item = FolderChoices::Item;

void FolderManagerColumns::AddAll() {
    const int kindWidth = WidthForText(Lng(NamedText::ImapKindText));
    const struct {
        Column id;
        TextId caption;
        int width;
    } kColumns[] = {{kName, NamedText::ImapColumnName, 170},
                    {kSubscription, NamedText::ImapColumnSubscription, 0},
                    {kMode, NamedText::ImapColumnMode, 0},
                    {kUnread, NamedText::ImapColumnUnread, kindWidth},
                    {kRead, NamedText::ImapColumnRead, kindWidth},
                    {kCacheSize, NamedText::ImapColumnCacheSize, 0},
                    {kCacheFiles, NamedText::ImapColumnCacheFiles, 120}};
    // The caption is set first because WidthForCaption measures it. A width of 0 leaves the
    // caption to decide; the others are minimums.
    for (const auto& column : kColumns) {
        SetCaption(column.id, Lng(column.caption));
        AddColumn(column.id, std::max(column.width, WidthForCaption(column.id)));
    }
    SetStretchedColumn(kName, kCacheFiles);
}

QString FolderManagerColumns::GetText(TreeNode, NodeData data, int columnId) const {
    // Both tables are indexed by the value of an enum, so their entries must stay in its order.
    constexpr TextId kModes[] = {NamedText::ImapModeDefault, NamedText::ImapModeOwn,
                                 NamedText::ImapModeSubTree};
    constexpr TextId kKinds[] = {NamedText::ImapKindHeaders, NamedText::ImapKindText,
                                 NamedText::ImapKindWhole};
    const Item& item = *data.To<Item>();
    switch (columnId) {
        case kName:
            return QString::fromStdString(item.name);
        case kSubscription:
            // The cell is drawn as a check box, so the text serves for sorting: in ascending order
            // the empty text puts unsubscribed folders first.
            return item.isSubscribed ? QStringLiteral("+") : QString();
        case kMode:
            return Lng(kModes[static_cast<int>(item.download.mode)]);
        // The mode is the folder's own, but the kinds are those in effect, so a folder that
        // inherits shows what it inherits.
        case kUnread:
            return Lng(kKinds[static_cast<int>(choices_.Effective(item).unread)]);
        case kRead:
            return Lng(kKinds[static_cast<int>(choices_.Effective(item).read)]);
        default:
            break;
    }
    // Only the two cache columns get here. A folder without a local copy leaves them blank.
    const Ref<FolderHandle> folder = store_.FindHandle(item.folder);
    if (!folder) return {};
    // The files of all folders have the same names.
    if (columnId == kCacheFiles) return QString::fromStdString(folder->BaseFile().parent_path().string());
    const std::int32_t kilobytes = folder->GetKilobytes();
    // Widened before the multiplication: 3,000,000 KB are 3,072,000,000 bytes, more than 32 signed
    // bits hold.
    return kilobytes > 0
               ? QString::fromStdString(FormatByteSize(static_cast<std::uint64_t>(kilobytes) * 1024))
               : QString();
}

// The sign of the sort key is the direction and its absolute value the column. Swapping the
// arguments, instead of negating the result, keeps equal entries "not before" each other both
// ways, as sorting requires. Key 0 means no sorting; the caller has to rule it out.
bool FolderManagerColumns::IsBefore(NodeData a, NodeData b) const {
    if (PrimarySortKey() < 0) std::swap(a, b);
    const int column = std::abs(PrimarySortKey());
    if (column != kCacheSize)
        return GetText(kNoNode, a, column).compare(GetText(kNoNode, b, column), Qt::CaseInsensitive) < 0;
    // Sizes are compared as numbers, since as text "10" would come before "9". A folder without a
    // local copy counts as 0.
    const auto size = [this](NodeData data) {
        const Ref<FolderHandle> folder = store_.FindHandle(data.To<Item>()->folder);
        return folder ? folder->GetKilobytes() : 0;
    };
    return size(a) < size(b);
}

void FolderManagerColumns::GetCellLook(TreeNode, NodeData data, int columnId, TreeLook& look) const {
    const Item& item = *data.To<Item>();
    // Muted text marks kinds that come from elsewhere and not from the folder's own setting.
    const bool isInherited =
        item.download.mode == DownloadMode::Inherit && (columnId == kRead || columnId == kUnread);
    if (isInherited || !item.server.isSelectable)
        look.color = GetThemeColour(ThemeColour::MutedText, View()->palette());
    if (columnId == kName)
        look.glyph = Glyph("folder", item.server.isSelectable ? GlyphTone::Plain : GlyphTone::Grey);
    // The paths differ mainly at the end, so the start is cut off.
    if (columnId == kCacheFiles) look.elide = Qt::ElideLeft;
    look.alignment = GetCaptionAlignment(columnId);
}

void FolderManagerColumns::DrawCell(QPainter& painter, const TreeCell& cell) const {
    if (cell.columnId != kSubscription) return TXTVColumns::DrawCell(painter, cell);
    const QStyle& style = *View()->style();
    QStyleOptionButton option;
    option.initFrom(View());
    // Replaces the state taken from the view, so the box looks the same whether or not the tree
    // has the focus. Only the drawing is done here; clicks are left to the owner of the tree.
    option.state =
        QStyle::State_Enabled | (cell.data.To<Item>()->isSubscribed ? QStyle::State_On : QStyle::State_Off);
    const QSize size(style.pixelMetric(QStyle::PM_IndicatorWidth),
                     style.pixelMetric(QStyle::PM_IndicatorHeight));
    option.rect = QStyle::alignedRect(Qt::LeftToRight, Qt::AlignCenter, size, cell.rect);
    style.drawPrimitive(QStyle::PE_IndicatorCheckBox, &option, &painter, View());
}

// Cells use this as well, so each column lines up with its caption.
Qt::Alignment FolderManagerColumns::GetCaptionAlignment(int columnId) const {
    return columnId == kCacheSize      ? Qt::AlignTrailing
           : columnId == kSubscription ? Qt::AlignHCenter
                                       : Qt::AlignLeading;
}

}
