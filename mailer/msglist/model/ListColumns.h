#pragma once

// The kinds of columns and of grouping. Their numbers are stored in view modes.
namespace mailer::msglist {

// A sort key is one of these, negated for the reverse of the column's natural order.
namespace ColumnKind {
enum : int {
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
};
}

constexpr bool IsColumn(int kind) { return kind >= ColumnKind::Status && kind <= ColumnKind::Tags; }
constexpr bool IsSortable(int key) {
    return key >= -ColumnKind::Modified && key <= ColumnKind::Modified && key != 0 &&
           key != ColumnKind::Blank && key != -ColumnKind::Blank;
}
constexpr bool IsDateColumn(int kind) {
    return kind == ColumnKind::Created || kind == ColumnKind::Received || kind == ColumnKind::Modified;
}

enum class Threading : int { Flat, References, Subject, Sender, Recipient, ReferencesAndSubject };
inline constexpr int kThreadingCount = 6;

constexpr bool UsesReferences(Threading kind) {
    return kind == Threading::References || kind == Threading::ReferencesAndSubject;
}

// What the attachment column has room for, which is also what it sorts by.
enum class AttachmentDisplay { Icon, Count, Names };

}
