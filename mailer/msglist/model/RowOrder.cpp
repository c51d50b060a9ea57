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

std::uint32_t CountLines(std::string_view text) {
    return static_cast<std::uint32_t>(std::ranges::count(text, '\n') + 1);
}

}

const std::string& ListRows::FolderName(std::uint32_t folder) const {
    const auto [name, isNew] = folderNames_.try_emplace(folder);
    if (isNew && shape_.folderName) name->second = shape_.folderName(folder);
    return name->second;
}

std::string ListRows::SortText(int column, RowId row) const {
    const ListEntry* entry = EntryOf(row);
    if (!entry && KindOf(row) == Kind::TextGroup) entry = EntryOf(ChildrenOf(row).front());
    if (!entry) return {};
    if (column == ColumnKind::Folder) return FolderName(entry->Folder());
    std::string text;
    const Ref<const ListEntry> read(entry);
    if (shape_.texts)
        shape_.texts->ReadAll({&read, 1}, [&](std::size_t, std::size_t, const StoredTexts& stored) {
            text = SortTextOf(column, stored);
        });
    return text;
}

// Returns a number that orders rows as the column does: the smaller comes first.
std::int64_t ListRows::Ordinal(int column, RowId id) const {
    if (IsDateColumn(column)) {
        const std::size_t which = DateIndex(column);
        if (!EntryOf(id)) return -std::int64_t{LatestOf(id)[which]};
        const ListEntry& entry = *EntryOf(id);
        const std::uint32_t own = which == 0 ? entry.received : which == 1 ? entry.created : entry.modified;
        return -(std::int64_t{shape_.newestOrdersThread ? LatestOf(id)[which] : own} << 31 |
                 (entry.arrival & INT32_MAX));
    }
    if (column == ColumnKind::Attachments && !EntryOf(id)->HasAttachments()) return INT64_MAX;
    if (IsTextColumn(column, shape_.attachments)) {
        const auto& ranks = ranks_[column];
        return !ranks.empty() && ranks[id] != 0 ? std::int64_t{ranks[id]} : kUnknown;
    }
    const ListEntry& entry = *EntryOf(id);
    const Branch* branch = BranchOf(id);
    switch (ColumnKind::Kind(column)) {
        case ColumnKind::Status:
            return std::int64_t{!entry.IsUnread()} << 36 | (std::int64_t{entry.priority} - INT32_MIN) << 3 |
                   !entry.Is(MessageFlag::Signed) << 2 | entry.Is(MessageFlag::Replied) << 1 |
                   entry.Is(MessageFlag::Forwarded);
        case ColumnKind::Parked:
            return !entry.Is(MessageFlag::Parked);
        case ColumnKind::Flag:
            return !entry.Is(MessageFlag::Flagged);
        case ColumnKind::Attachments: {
            if (shape_.attachments != AttachmentDisplay::Count) return 0;
            const auto& counts = ranks_[column];
            return !counts.empty() && counts[id] != 0 ? counts[id] : CountLines(SortText(column, id));
        }
        case ColumnKind::Size:
            return entry.size;
        case ColumnKind::Total:
            return branch ? branch->total : 1;
        case ColumnKind::Unread:
            return branch ? branch->unread : entry.IsUnread();
        case ColumnKind::Priority:
            return entry.priority;
        case ColumnKind::ColourGroup: {
            const auto [position, isNew] = colourPositions_.try_emplace(entry.colour);
            if (isNew && shape_.colourPosition) position->second = shape_.colourPosition(entry.colour);
            return position->second;
        }
        // These are texts and dates, or no list sorts by them.
        case ColumnKind::From:
        case ColumnKind::To:
        case ColumnKind::Subject:
        case ColumnKind::Created:
        case ColumnKind::Received:
        case ColumnKind::Folder:
        case ColumnKind::Memo:
        case ColumnKind::MessageId:
        case ColumnKind::Blank:
        case ColumnKind::FromAddress:
        case ColumnKind::ToAddress:
        case ColumnKind::Modified:
        case ColumnKind::Tags:
        case ColumnKind::Count:
            break;
    }
    return 0;
}

int ListRows::CompareBy(int column, RowId a, RowId b) const {
    const std::int64_t first = Ordinal(column, a), second = Ordinal(column, b);
    const bool isKnown =
        (first != kUnknown && second != kUnknown) || first == INT64_MAX || second == INT64_MAX;
    return isKnown ? Sign(first, second) : CompareText(SortText(column, a), SortText(column, b));
}

// Groups follow a date key; otherwise they are in the ascending order of their texts.
int ListRows::PrimaryKeyFor(RowId row) const {
    const int key = shape_.sortKeys.empty() ? 0 : shape_.sortKeys.front();
    const Kind kind = KindOf(row);
    if (kind == Kind::DateGroup) return 0;
    return kind == Kind::Message || IsDateColumn(std::abs(key)) ? key : TextColumn();
}

bool ListRows::IsBefore(RowId a, RowId b) const {
    const Kind kind = KindOf(a);
    if (kind == Kind::DateGroup) return BranchOf(a)->dateGroup < BranchOf(b)->dateGroup;
    const int primary = PrimaryKeyFor(a);
    if (kind == Kind::TextGroup) {
        if (const int order = CompareBy(std::abs(primary), a, b)) return (order < 0) == (primary > 0);
        return CompareBy(TextColumn(), a, b) < 0;
    }
    for (const int key : shape_.sortKeys)
        if (const int order = CompareBy(std::abs(key), a, b)) return (order < 0) == (key > 0);
    const auto place = [this](RowId row) {
        const ListEntry& entry = *entries_[row];
        const std::uint64_t date =
            shape_.datesOrderEqualRows ? std::uint64_t{entry.received} << 32 | entry.arrival : 0;
        return std::tuple(date, entry.number, entry.Folder());
    };
    return primary < 0 ? place(b) < place(a) : place(a) < place(b);
}

// Siblings whose messages have changed may be out of order, which std::upper_bound does not allow.
std::size_t ListRows::SortedPlace(const RowIds& siblings, RowId row) const {
    std::size_t low = 0, high = siblings.size();
    while (low < high) {
        const std::size_t middle = (low + high) / 2;
        IsBefore(row, siblings[middle]) ? high = middle : low = middle + 1;
    }
    return low;
}

void ListRows::RankFolders(Ranks& ranks) const {
    std::map<std::uint32_t, std::uint32_t> rankOf;
    for (RowId row = 1; row <= static_cast<RowId>(messageCount_); ++row) rankOf[entries_[row]->Folder()] = 0;
    std::vector<std::uint32_t> folders;
    for (const auto& [folder, rank] : rankOf) folders.push_back(folder);
    const auto compare = [this](std::uint32_t a, std::uint32_t b) {
        return CompareText(FolderName(a), FolderName(b));
    };
    std::ranges::sort(folders, [&](std::uint32_t a, std::uint32_t b) { return compare(a, b) < 0; });
    std::uint32_t rank = 0;
    for (std::size_t i = 0; i < folders.size(); ++i)
        rankOf[folders[i]] = i > 0 && compare(folders[i - 1], folders[i]) == 0 ? rank : ++rank;
    for (RowId row = 1; row <= static_cast<RowId>(messageCount_); ++row)
        ranks[row] = rankOf[entries_[row]->Folder()];
}

void ListRows::RankTexts(int column) {
    const bool areCounts =
        column == ColumnKind::Attachments && shape_.attachments == AttachmentDisplay::Count;
    Ranks& ranks = ranks_[column];
    if (!ranks.empty() || !(areCounts || IsTextColumn(column, shape_.attachments))) return;
    ranks.resize(entries_.size());
    if (areCounts) {
        ReadMessages([&](std::size_t, RowId row, const StoredTexts& stored) {
            ranks[row] = CountLines(SortTextOf(column, stored));
        });
    } else if (column == ColumnKind::Folder) {
        RankFolders(ranks);
    } else if (shape_.texts) {
        const TextOrder::Messages messages = std::span(entries_).subspan(1, messageCount_);
        const auto textOf = [column](const StoredTexts& stored) { return SortTextOf(column, stored); };
        const std::span<std::uint32_t> found = std::span(ranks).subspan(1, messageCount_);
        std::shared_ptr<const TextOrder>& order = orders_[column];
        if (!order || !order->FindRanks(messages, *shape_.texts, textOf, found)) {
            order = std::make_shared<const TextOrder>(messages, *shape_.texts, textOf);
            (void)order->FindRanks(messages, *shape_.texts, textOf, found);
        }
    }
    for (auto row = static_cast<RowId>(messageCount_) + 1; row < std::ssize(entries_); ++row)
        if (KindOf(row) == Kind::TextGroup) ranks[row] = ranks[ChildrenOf(row).front()];
}

void ListRows::SortAll() {
    for (const int key : shape_.sortKeys) RankTexts(std::abs(key));
    if (TextColumn()) RankTexts(TextColumn());

    using Keyed = std::pair<std::int64_t, RowId>;
    platform::LargeVector<Keyed> keyed;
    for (Branch& parent : branches_) {
        if (parent.children.size() < 2) continue;
        const int key = PrimaryKeyFor(parent.children.front());
        const auto withKey = [&](RowId child) {
            return Keyed(key ? Ordinal(std::abs(key), child) : 0, child);
        };
        const auto isBefore = [&](const Keyed& a, const Keyed& b) {
            if (a.first == b.first || a.first == kUnknown || b.first == kUnknown)
                return IsBefore(a.second, b.second);
            return (a.first < b.first) == (key > 0);
        };
        // Messages are mostly stored in the order of their dates.
        if (isBefore(withKey(parent.children.back()), withKey(parent.children.front())))
            std::ranges::reverse(parent.children);
        if (std::ranges::is_sorted(parent.children, isBefore, withKey)) continue;
        keyed.clear();
        keyed.reserve(parent.children.size());
        std::ranges::transform(parent.children, std::back_inserter(keyed), withKey);
        std::ranges::sort(keyed, isBefore);
        std::ranges::transform(keyed, parent.children.begin(), &Keyed::second);
    }
}

}
