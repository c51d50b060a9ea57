#pragma once

#include <string_view>

#include "core/Texts.h"

// The columns of message lists, and the kinds of grouping. Their numbers are stored in view modes.
namespace mailer::msglist {

// A sort key is one of these, negated for the reverse of the column's natural order.
namespace ColumnKind {
enum Kind : int {
    Status = 1,
    From = 2,
    To = 3,
    Subject = 4,
    Created = 5,
    Received = 6,
    Parked = 7,
    Attachments = 8,
    Size = 9,
    Total = 10,
    Unread = 11,
    Priority = 12,
    Folder = 13,
    Flag = 14,
    ColourGroup = 15,
    Memo = 16,
    MessageId = 17,
    Blank = 18,
    FromAddress = 19,
    ToAddress = 20,
    Modified = 21,
    Tags = 22,
    Count // of these numbers, with 0
};
}

enum class SortedBy { Nothing, Text, Number, Date };

// Everything that the program knows about a column before it has a message. To add a column, add its
// kind before ColumnKind::Count, an entry here, its cells in TMsgListColumns::MessageText, and its order: a
// text in SortTextOf, a number in ListRows::Ordinal, or a date in ListRows::DateIndex.
struct ColumnInfo {
    int kind;
    TextId caption;
    int width; // in the default layouts. A column with this width is shown as wide as its content needs.
    SortedBy sortedBy;
    int importance; // A stored record that has no space for all columns leaves out the one with the highest
                    // number.
    std::string_view glyph = {}; // in the header, in place of the caption
};

inline constexpr ColumnInfo kListColumns[] = {
    {ColumnKind::Status, Text::MessageFlags, 26, SortedBy::Number, 3, "mlvHdrMessage"},
    {ColumnKind::From, Text::FromHeaderCaption, 100, SortedBy::Text, 1},
    {ColumnKind::To, Text::ToHeaderCaption, 100, SortedBy::Text, 4},
    {ColumnKind::Subject, Text::SubjectHeaderCaption, 150, SortedBy::Text, 0},
    {ColumnKind::Created, Text::Created, 80, SortedBy::Date, 5},
    {ColumnKind::Received, Text::Received, 80, SortedBy::Date, 2},
    {ColumnKind::Parked, Text::Parking, 24, SortedBy::Number, 8, "mlvHdrPark"},
    {ColumnKind::Attachments, Text::Attachments, 24, SortedBy::Number, 6, "mlvHdrAttach"},
    {ColumnKind::Size, Text::Size, 70, SortedBy::Number, 9},
    {ColumnKind::Total, Text::TotalMessages, 40, SortedBy::Number, 11},
    {ColumnKind::Unread, Text::UnreadMessages, 40, SortedBy::Number, 10},
    {ColumnKind::Priority, Text::Priority, 24, SortedBy::Number, 14, "mlvHdrPriority"},
    {ColumnKind::Folder, Text::Folder, 150, SortedBy::Text, 12},
    {ColumnKind::Flag, Text::Flagging, 24, SortedBy::Number, 7, "mlvHdrFlag"},
    {ColumnKind::ColourGroup, Text::ColourGroup, 40, SortedBy::Number, 16},
    {ColumnKind::Memo, Text::MemoColumn, 150, SortedBy::Text, 15},
    {ColumnKind::MessageId, Text::MessageID, 150, SortedBy::Text, 20},
    {ColumnKind::Blank, TextId(), 100, SortedBy::Nothing, 21}, // never offered
    {ColumnKind::FromAddress, Text::FromEmail, 100, SortedBy::Text, 18},
    {ColumnKind::ToAddress, Text::ToEmail, 100, SortedBy::Text, 19},
    {ColumnKind::Modified, Text::ModifiedColumn, 80, SortedBy::Date, 17},
    {ColumnKind::Tags, Text::Tags, 100, SortedBy::Nothing, 13},
};
static_assert([] {
    int kind = 0;
    for (const ColumnInfo& info : kListColumns)
        if (info.kind != ++kind) return false;
    return kind + 1 == ColumnKind::Count;
}());

constexpr bool IsColumn(int kind) { return kind >= ColumnKind::Status && kind < ColumnKind::Count; }
// Returns null for a number that is no column.
constexpr const ColumnInfo* FindColumnInfo(int kind) {
    return IsColumn(kind) ? &kListColumns[kind - 1] : nullptr;
}
constexpr SortedBy GetSorting(int kind) {
    return IsColumn(kind) ? kListColumns[kind - 1].sortedBy : SortedBy::Nothing;
}
constexpr bool IsSortable(int key) { return GetSorting(key < 0 ? -key : key) != SortedBy::Nothing; }
constexpr bool IsDateColumn(int kind) { return GetSorting(kind) == SortedBy::Date; }

enum class Threading : int { Flat, References, Subject, Sender, Recipient, ReferencesAndSubject };
inline constexpr int kThreadingCount = 6;

constexpr bool UsesReferences(Threading kind) {
    return kind == Threading::References || kind == Threading::ReferencesAndSubject;
}

// What fits into the attachment column, which is also what it sorts by.
enum class AttachmentDisplay { Icon, Count, Names };

}
