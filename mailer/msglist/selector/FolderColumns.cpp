/*
 * Supplies what a tree view needs to show folders in rows: texts, sort order, looks, hints, widths
 * and heights. A row carries just a folder number, which FolderOf looks up in the store on each
 * call, so the methods that take a row cope with a folder that has gone. The column table decides
 * how a cell is aligned, shortened and sized, and TextOf supplies the words for drawing, hints and
 * the text comparisons. Captions of view modes come from a database pointer shared by all
 * instances, set through SetViewModeDatabase.
 */
#include "msglist/selector/FolderColumns.h"

#include <QFontMetrics>
#include <QPainter>
#include <QStyle>
#include <algorithm>

#include "core/LocalTime.h"
#include "core/Unicode.h"
#include "msglist/selector/FolderItem.h"
#include "msglist/selector/TextNames.h"
#include "store/config/ConfigDB.h"
#include "store/folders/MailStore.h"
#include "ui/base/Colors.h"
#include "ui/base/Counts.h"
#include "ui/base/Lng.h"
#include "ui/tree/XTreeView.h"
#include "ui/widgets/ColorGroupLook.h"

namespace mailer {

namespace {

enum class Cell { Text, Path, Count, Number };

struct ColumnInfo {
    int id;
    TextId caption;
    Cell cell;
    int width; // 0 for the width of a count
};

// The own counts share their captions with the counts that include subfolders. A column missing
// here still works through the fallback in InfoOf.
constexpr ColumnInfo kColumns[] = {
    {FolderColumn::Name, Text::FolderNameColumn, Cell::Text, 120},
    {FolderColumn::Unread, Text::Unread, Cell::Count, 0},
    {FolderColumn::Total, Text::FolderTotalColumn, Cell::Count, 0},
    {FolderColumn::Deleted, Text::FolderDeletedColumn, Cell::Count, 0},
    {FolderColumn::Size, Text::FolderSizeColumn, Cell::Number, 80},
    {FolderColumn::ViewMode, NamedText::DlFldHdrViewMode, Cell::Text, 120},
    {FolderColumn::LastIn, NamedText::FolderColumnLastIn, Cell::Text, 100},
    {FolderColumn::LastOut, NamedText::FolderColumnLastOut, Cell::Text, 100},
    {FolderColumn::Email, Text::Email, Cell::Text, 120},
    {FolderColumn::FullPath, NamedText::FolderColumnFullPath, Cell::Path, 160},
    {FolderColumn::Home, NamedText::FolderColumnHome, Cell::Path, 100},
    {FolderColumn::OwnUnread, Text::Unread, Cell::Count, 0},
    {FolderColumn::OwnTotal, Text::FolderTotalColumn, Cell::Count, 0},
    {FolderColumn::OrderNumber, Text::NumberSign, Cell::Number, 50},
    {FolderColumn::Account, NamedText::FolderColumnAccount, Cell::Text, 100},
};

constexpr int kAccountRowExtra = 4;
constexpr double kAccountLineStrength = 0.15;
constexpr std::int32_t kNamedViewSource = 4;

// Not owned. The database must outlive its use here, or be replaced by null before it goes.
const TConfigDB* viewModes = nullptr;

// Columns without an entry, such as Keep and Linked, get an empty caption, plain text and a width
// of 80.
ColumnInfo InfoOf(int columnId) {
    const auto found = std::ranges::find(kColumns, columnId, &ColumnInfo::id);
    return found != std::end(kColumns) ? *found : ColumnInfo{columnId, {}, Cell::Text, 80};
}

// A locked account does not reveal its counts.
FolderCounts OwnCounts(const TMailFolder& folder) {
    if (!folder.Account().IsAccessible()) return {};
    // For an account's root the sum over its subfolders counts as its own. TextOf therefore leaves
    // the bracketed count out for roots, which would show the same mail twice.
    return folder.IsRoot() ? folder.GetSubfolderCounts() : folder.GetCounts();
}

// Zero counts are not shown: 3 and 5 give "3 (5)", 3 and 0 give "3", and 0 and 5 give "(5)", where
// trimming removes the leading space. DrawCell relies on the " (" between the two numbers.
QString CountsText(int own, int below = 0) {
    const QString text = own > 0 ? CountText(own) : QString();
    return below > 0 ? (text + QStringLiteral(" (%1)").arg(CountText(below))).trimmed() : text;
}

// Parked messages do not wait to be sent: with 5 in the outbox and 2 of them parked, 3 are
// waiting; with 5 parked, none. An account without an outbox has none either.
bool HasWaitingMail(const TMailFolder* outbox) {
    return outbox && outbox->GetCounts().total > outbox->Handle()->GetParkedCount();
}

// Unread mail in the folder or below it highlights the row, as do messages waiting in the outbox.
// For those, the account's row lights up along with the outbox itself.
bool IsHighlighted(const TMailFolder& folder) {
    if (!folder.Account().IsAccessible()) return false;
    if (OwnCounts(folder).unread > 0 || folder.GetSubfolderCounts().unread > 0) return true;
    if (folder.IsRoot()) return HasWaitingMail(folder.Tree().Outbox());
    return folder.GetStandardFolder() == StandardFolder::Outbox && HasWaitingMail(&folder);
}

std::optional<TColorGroup> ColorGroupOf(const TMailFolder& folder) {
    const auto key = static_cast<std::uint32_t>(folder.Get(FolderProperty::ColourGroup));
    const TColorGroupList& groups = folder.Store().ColorGroups();
    // A group at index 0 counts as none, just like a key of 0, so such folders keep the ordinary
    // look.
    if (key == 0 || groups.IndexOfKey(key) <= 0) return std::nullopt;
    return groups.ColorGroupFor(key);
}

}

void SetViewModeDatabase(const TConfigDB* config) { viewModes = config; }

// A folder can still hold a name while its source is a different one; the name then has no effect.
std::string ViewModeNameOf(const TMailFolder& folder) {
    return folder.Get(FolderProperty::ViewSource) == kNamedViewSource
               ? folder.Get(FolderProperty::ViewModeName)
               : std::string();
}

TMailFolder* TXTVFolderColumns::FolderOf(NodeData data) const {
    return store_.FindFolderByNumber(static_cast<std::uint32_t>(data.Key()));
}

QString TXTVFolderColumns::TextOf(const TMailFolder& folder, int columnId) const {
    const FolderCounts own = OwnCounts(folder);
    const FolderCounts below = folder.IsRoot() ? FolderCounts() : folder.GetSubfolderCounts();
    switch (columnId) {
        case FolderColumn::Name:
            return QString::fromStdString(folder.IsRoot() ? folder.Account().GetName()
                                                          : folder.GetDisplayName());
        case FolderColumn::Unread:
            return CountsText(own.unread, below.unread);
        case FolderColumn::Total:
            return CountsText(own.total, below.total);
        case FolderColumn::OwnUnread:
            return CountsText(own.unread);
        case FolderColumn::OwnTotal:
            return CountsText(own.total);
        case FolderColumn::Deleted:
            return CountsText(folder.Handle()->GetDeletedCount());
        case FolderColumn::Size: {
            // Held in 64 bits, so that the multiplication by 1024 does not overflow for large
            // folders.
            const std::int64_t kilobytes = folder.Handle()->GetKilobytes();
            return kilobytes > 0 ? QString::fromStdString(FormatByteSize(kilobytes * 1024)) : QString();
        }
        case FolderColumn::ViewMode: {
            const std::string ident = ViewModeNameOf(folder);
            const TViewMode* mode =
                viewModes && !ident.empty() ? viewModes->FindViewModeByIdent(ident) : nullptr;
            return mode ? QString::fromStdString(mode->GetCaption()) : QString();
        }
        case FolderColumn::FullPath:
            return QString::fromStdString(folder.GetPath());
        case FolderColumn::Home:
            return QString::fromStdString(folder.IsRoot() ? folder.Account().GetHomeDir()
                                                          : folder.Handle()->BaseFile().parent_path());
        case FolderColumn::OrderNumber:
            // Goes through CountsText, so a place of 0 leaves the cell empty.
            return orderNumber ? CountsText(orderNumber(folder)) : QString();
        case FolderColumn::Account:
            return folder.Account().IsRoot() ? QString() : QString::fromStdString(folder.Account().GetName());
        default:
            return {};
    }
}

// Numeric columns are compared by value, because as text "10" would come before "9". Unread and
// Total use the own counts, not the bracketed ones. The other columns compare the text that is
// shown, so those that are empty for folders leave the order to the next key.
int TXTVFolderColumns::Compare(const TMailFolder& a, const TMailFolder& b, int columnId) const {
    const auto by = [&](auto value) { return value(a) < value(b) ? -1 : value(b) < value(a) ? 1 : 0; };
    switch (columnId) {
        case FolderColumn::Unread:
        case FolderColumn::OwnUnread:
            return by([](const TMailFolder& folder) { return OwnCounts(folder).unread; });
        case FolderColumn::Total:
        case FolderColumn::OwnTotal:
            return by([](const TMailFolder& folder) { return OwnCounts(folder).total; });
        case FolderColumn::Deleted:
            return by([](const TMailFolder& folder) { return folder.Handle()->GetDeletedCount(); });
        case FolderColumn::Size:
            return by([](const TMailFolder& folder) { return folder.Handle()->GetKilobytes(); });
        case FolderColumn::OrderNumber:
            return orderNumber ? by(orderNumber) : 0;
        default:
            return CompareText(TextOf(a, columnId).toStdString(), TextOf(b, columnId).toStdString());
    }
}

void TXTVFolderColumns::Sort(std::vector<TMailFolder*>& folders, const std::vector<int>& keys) const {
    std::ranges::stable_sort(folders, [&](const TMailFolder* a, const TMailFolder* b) {
        // The first key that tells the two apart decides. With key 2 a negative order puts a
        // first, with key -2 a positive one does. Folders equal in all keys keep their previous
        // order, as the sort is stable.
        for (const int key : keys)
            if (const int order = Compare(*a, *b, std::abs(key)); order != 0) return (order < 0) == (key > 0);
        return false;
    });
}

QString TXTVFolderColumns::GetText(TreeNode, NodeData data, int columnId) const {
    const TMailFolder* folder = FolderOf(data);
    return folder ? TextOf(*folder, columnId) : QString();
}

void TXTVFolderColumns::GetRowLook(TreeNode, NodeData data, TreeLook& look) const {
    const TMailFolder* folder = FolderOf(data);
    if (!folder) return;
    // The order matters: the colour group may replace the list's text colour, and the grey for
    // unavailable rows comes last so that it wins over both.
    look.color = textColor;
    const bool highlighted = IsHighlighted(*folder);
    if (const auto group = ColorGroupOf(*folder))
        ApplyColorGroup(*group, highlighted, View()->font(), look);
    else
        look.bold = highlighted;
    // Unavailable accounts and server folders that cannot hold messages are greyed.
    if (folder->IsRoot() ? !folder->Account().IsAvailable() : folder->IsImap() && !folder->HasMessageBase())
        look.color = View()->palette().color(QPalette::Disabled, QPalette::Text);
}

void TXTVFolderColumns::GetCellLook(TreeNode node, NodeData data, int columnId, TreeLook& look) const {
    look.alignment = GetCaptionAlignment(columnId);
    // Cutting in the middle keeps both the start of a path and the folder at its end visible.
    if (InfoOf(columnId).cell == Cell::Path) look.elide = Qt::ElideMiddle;
    const TMailFolder* folder = columnId == FolderColumn::Name ? FolderOf(data) : nullptr;
    if (!folder) return;
    const bool bold = look.bold; // The row's colour group decides the style.
    // A selected row gets the icon of an opened folder. DrawFolderItem also sets bold by its own
    // rule, so the value from GetRowLook is saved before the call and put back after it.
    DrawFolderItem(*folder, View()->Nodes().IsSelected(node), look);
    look.bold = bold;
}

void TXTVFolderColumns::DrawCell(QPainter& painter, const TreeCell& cell) const {
    const QString text = GetText(cell.node, cell.data, cell.columnId);
    const QRect room = cell.rect.adjusted(kCellMargin, 0, -kCellMargin, 0);
    const bool isWide =
        HasCount(cell.columnId) && painter.fontMetrics().horizontalAdvance(text) > room.width();
    // A cut number would be a wrong one, so the subfolders' count is left out instead.
    if (const QString own = text.section(QStringLiteral(" ("), 0, 0); isWide && own != text) {
        painter.setPen(cell.color);
        const auto alignment =
            QStyle::visualAlignment(View()->layoutDirection(), cell.look.alignment | Qt::AlignVCenter);
        // The side is already resolved for the layout direction; AlignAbsolute keeps drawText from
        // mirroring it again in right-to-left layouts.
        painter.drawText(room, int(alignment | Qt::AlignAbsolute), own);
    } else {
        TXTVColumns::DrawCell(painter, cell);
    }
    const TMailFolder* folder = FolderOf(cell.data);
    // Each cell of an account's row draws its own piece of the line below, and together they span
    // the columns. A selected row goes without it.
    if (!folder || !folder->IsRoot() || cell.states & xdsSelected) return;
    const QPalette& colors = View()->palette();
    painter.fillRect(
        QRect(cell.rect.left(), cell.rect.bottom() - 1, cell.rect.width(), 1),
        BlendColors(colors.color(QPalette::Base), colors.color(QPalette::Text), kAccountLineStrength));
}

QString TXTVFolderColumns::GetCaption(int columnId) const { return Lng(InfoOf(columnId).caption); }

// GetCellLook uses this for the cells too, so that captions and contents line up. Numbers are
// always at the trailing edge, counts only if the list wants it.
Qt::Alignment TXTVFolderColumns::GetCaptionAlignment(int columnId) const {
    const Cell cell = InfoOf(columnId).cell;
    return cell == Cell::Number || (cell == Cell::Count && alignCountsRight) ? Qt::AlignTrailing
                                                                             : Qt::AlignLeading;
}

// The parts are separated by tabs: name, kind of row, then the unread and total counts, each left
// out if it is zero. Columns other than the name have no hint.
QString TXTVFolderColumns::GetHint(TreeNode, NodeData data, int columnId) const {
    const TMailFolder* folder = FolderOf(data);
    if (!folder || columnId != FolderColumn::Name) return {};
    QStringList parts{TextOf(*folder, FolderColumn::Name),
                      Lng(folder->IsRoot() ? Text::Account : Text::FolderLowerCase)};
    const FolderCounts counts = OwnCounts(*folder);
    if (counts.unread > 0) parts += Lng(Text::UnreadCount, CountText(counts.unread));
    if (counts.total > 0) parts += Lng(Text::TotalCount, CountText(counts.total));
    return parts.join(u'\t');
}

bool TXTVFolderColumns::HasCount(int columnId) const { return InfoOf(columnId).cell == Cell::Count; }

int TXTVFolderColumns::DefaultWidth(int columnId) const {
    const int width = InfoOf(columnId).width;
    return width > 0 ? width : WidthForCount();
}

// A colour group's font can be larger than the list's, so the usual padding is added to its text
// height: with a row of 20, a font height of 16 and a group text of 22, the row becomes 22 + 4 =
// 26. It does not get lower than a normal row. Account rows ignore the group and get a fixed extra
// instead.
int TXTVFolderColumns::GetRowHeight(TreeNode, NodeData data) const {
    const TMailFolder* folder = FolderOf(data);
    if (!folder) return FontRowHeight();
    if (folder->IsRoot()) return FontRowHeight() + kAccountRowExtra;
    const auto group = ColorGroupOf(*folder);
    if (!group) return FontRowHeight();
    const int padding = FontRowHeight() - View()->fontMetrics().height();
    return std::max(FontRowHeight(), GetTextHeight(*group, View()->font()) + padding);
}

}
