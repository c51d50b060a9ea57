// The order of the rows of ListRows.

#include <algorithm>

#include "core/Unicode.h"
#include "msglist/model/ListRows.h"
#include "msglist/model/TextOrder.h"

namespace mailer::msglist {
namespace {

// The ordinal of a row that can be compared only by its text.
constexpr std::int64_t kUnknown = INT64_MIN;

bool IsTextColumn(int column, AttachmentDisplay attachments) {
    return GetSorting(column) == SortedBy::Text ||
           (column == ColumnKind::Attachments && attachments == AttachmentDisplay::Names);
}

int Sign(std::int64_t a, std::int64_t b) { return a < b ? -1 : a > b; }

}

std::string_view ListRows::SortText(int column, RowId id) const {
    const Row& row = rows_[id];
    if (!row.entry && row.kind != Kind::TextGroup) return {};
    const ListEntry& entry = row.entry ? *row.entry : *rows_[row.children.front()].entry;
    switch (column) {
        case ColumnKind::From:
            return entry.Sender();
        case ColumnKind::To:
            return entry.Recipients();
        case ColumnKind::Subject:
            return entry.ThreadSubject();
        case ColumnKind::Memo:
            return entry.Text(ListEntry::Memo);
        case ColumnKind::MessageId:
            return entry.Text(ListEntry::MessageId);
        case ColumnKind::FromAddress:
            return entry.Text(ListEntry::SenderAddress);
        case ColumnKind::ToAddress:
            return entry.Text(ListEntry::RecipientAddresses);
        case ColumnKind::Attachments:
            return entry.Text(ListEntry::AttachmentNames);
        default: {
            const auto [name, isNew] = folderNames_.try_emplace(entry.folder);
            if (isNew && shape_.folderName) name->second = shape_.folderName(entry.folder);
            return name->second;
        }
    }
}

// Returns a number that orders rows as the column does: the smaller comes first.
std::int64_t ListRows::Ordinal(int column, RowId id) const {
    const Row& row = rows_[id];
    if (IsDateColumn(column)) {
        const std::size_t which = DateIndex(column);
        if (!row.entry) return -std::int64_t{row.latest[which]};
        const ListEntry& entry = *row.entry;
        const std::uint32_t own = which == 0 ? entry.received : which == 1 ? entry.created : entry.modified;
        return -(std::int64_t{shape_.newestOrdersThread ? row.latest[which] : own} << 31 |
                 (entry.arrival & INT32_MAX));
    }
    if (column == ColumnKind::Attachments && !row.entry->HasAttachments()) return INT64_MAX;
    if (IsTextColumn(column, shape_.attachments)) {
        const auto& ranks = ranks_[column];
        return id < std::ssize(ranks) && ranks[id] != 0 ? std::int64_t{ranks[id]} : kUnknown;
    }
    const ListEntry& entry = *row.entry;
    switch (column) {
        case ColumnKind::Status:
            return std::int64_t{!entry.IsUnread()} << 36 | (std::int64_t{entry.priority} - INT32_MIN) << 3 |
                   !entry.Is(MessageFlag::Signed) << 2 | entry.Is(MessageFlag::Replied) << 1 |
                   entry.Is(MessageFlag::Forwarded);
        case ColumnKind::Parked:
            return !entry.Is(MessageFlag::Parked);
        case ColumnKind::Flag:
            return !entry.Is(MessageFlag::Flagged);
        case ColumnKind::Attachments:
            return shape_.attachments == AttachmentDisplay::Count
                       ? std::ranges::count(entry.Text(ListEntry::AttachmentNames), '\n')
                       : 0;
        case ColumnKind::Size:
            return entry.size;
        case ColumnKind::Total:
            return row.total;
        case ColumnKind::Unread:
            return row.unread;
        case ColumnKind::Priority:
            return entry.priority;
        default: {
            const auto [position, isNew] = colourPositions_.try_emplace(entry.colour);
            if (isNew && shape_.colourPosition) position->second = shape_.colourPosition(entry.colour);
            return position->second;
        }
    }
}

int ListRows::CompareBy(int column, RowId a, RowId b) const {
    const std::int64_t first = Ordinal(column, a), second = Ordinal(column, b);
    const bool isKnown =
        (first != kUnknown && second != kUnknown) || first == INT64_MAX || second == INT64_MAX;
    return isKnown ? Sign(first, second) : CompareText(SortText(column, a), SortText(column, b));
}

// Groups follow a date key; otherwise they are in the ascending order of their texts.
int ListRows::PrimaryKeyFor(const Row& row) const {
    const int key = shape_.sortKeys.empty() ? 0 : shape_.sortKeys.front();
    if (row.kind == Kind::DateGroup) return 0;
    return row.kind == Kind::Message || IsDateColumn(std::abs(key)) ? key : TextColumn();
}

bool ListRows::IsBefore(RowId a, RowId b) const {
    const Row &first = rows_[a], &second = rows_[b];
    if (first.kind == Kind::DateGroup) return first.dateGroup < second.dateGroup;
    const int primary = PrimaryKeyFor(first);
    if (first.kind == Kind::TextGroup) {
        if (const int order = CompareBy(std::abs(primary), a, b)) return (order < 0) == (primary > 0);
        return CompareBy(TextColumn(), a, b) < 0;
    }
    for (const int key : shape_.sortKeys)
        if (const int order = CompareBy(std::abs(key), a, b)) return (order < 0) == (key > 0);
    const auto place = [](const Row& row) { return std::pair(row.entry->number, row.entry->folder); };
    return primary < 0 ? place(second) < place(first) : place(first) < place(second);
}

// Siblings whose messages have changed may be out of order, which std::upper_bound does not allow.
std::size_t ListRows::SortedPlace(const std::vector<RowId>& siblings, RowId row) const {
    std::size_t low = 0, high = siblings.size();
    while (low < high) {
        const std::size_t middle = (low + high) / 2;
        IsBefore(row, siblings[middle]) ? high = middle : low = middle + 1;
    }
    return low;
}

void ListRows::RankTexts(int column) {
    if (!IsTextColumn(column, shape_.attachments) || !ranks_[column].empty()) return;
    std::vector<std::string_view> texts(rows_.size());
    for (RowId row = 1; row < std::ssize(rows_); ++row) texts[row] = SortText(column, row);
    auto& order = orders_[column];
    if (order) ranks_[column] = order->RanksOf(texts);
    // A few new texts are cheaper to compare one by one than to collate all again.
    constexpr int kNewShare = 50;
    if (order && std::ranges::count(ranks_[column], 0u) <= std::ssize(texts) / kNewShare) return;
    order = std::make_shared<const TextOrder>(texts);
    ranks_[column] = order->RanksOf(texts);
}

void ListRows::SortAll() {
    for (const int key : shape_.sortKeys) RankTexts(std::abs(key));
    if (TextColumn()) RankTexts(TextColumn());

    std::vector<std::pair<std::int64_t, RowId>> keyed;
    for (Row& parent : rows_) {
        if (parent.children.size() < 2) continue;
        const int key = PrimaryKeyFor(rows_[parent.children.front()]);
        keyed.clear();
        keyed.reserve(parent.children.size());
        for (const RowId child : parent.children)
            keyed.emplace_back(key ? Ordinal(std::abs(key), child) : 0, child);
        std::ranges::sort(keyed, [&](const auto& a, const auto& b) {
            if (a.first == b.first || a.first == kUnknown || b.first == kUnknown)
                return IsBefore(a.second, b.second);
            return (a.first < b.first) == (key > 0);
        });
        std::ranges::transform(keyed, parent.children.begin(), &std::pair<std::int64_t, RowId>::second);
    }
}

}
