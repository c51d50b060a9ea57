#include "msglist/model/ListRows.h"

#include <algorithm>
#include <numeric>
#include <unordered_map>

namespace mailer::msglist {
namespace {

using RowId = ListRows::RowId;

constexpr std::uint64_t kGroupBit = std::uint64_t{1} << 63;
// Of many messages with one Message-ID, only so many are tried as a parent.
constexpr int kMaxCandidates = 16;

std::array<std::uint32_t, 3> DatesOf(const ListEntry& entry) {
    return {entry.received, entry.created, entry.modified};
}

ListRows::Row MessageRowOf(Ref<const ListEntry> entry) {
    ListRows::Row row;
    row.total = 1;
    row.unread = entry->IsUnread();
    row.latest = DatesOf(*entry);
    row.entry = std::move(entry);
    return row;
}

void TakeLatest(ListRows::Row& row, const ListRows::Row& below) {
    for (std::size_t i = 0; i < row.latest.size(); ++i)
        row.latest[i] = std::max(row.latest[i], below.latest[i]);
}

template <class Index>
auto LowerBound(Index& index, std::uint64_t number, RowId row = 0) {
    return std::lower_bound(index.begin(), index.end(), std::pair(number, row));
}

std::string_view GroupText(int column, const ListEntry& entry) {
    return column == ColumnKind::From ? entry.Sender()
           : column == ColumnKind::To ? entry.Recipients()
                                      : entry.ThreadSubject();
}

}

ListRows::ListRows(ListShape shape, Entries entries, TextOrders orders)
    : shape_(std::move(shape)),
      dateGroups_(shape_.now),
      orders_(std::move(orders)),
      messageCount_(entries.size()) {
    std::vector<int>& keys = shape_.sortKeys;
    std::erase_if(keys, [](int key) { return !IsSortable(key); });
    const auto dateKey = std::ranges::find_if(keys, [](int key) { return IsDateColumn(std::abs(key)); });
    if (dateKey != keys.end() && (!TextColumn() || dateKey == keys.begin()))
        dateIndex_ = DateIndex(std::abs(*dateKey));

    // With spare capacity, so that new mail does not move all rows.
    rows_.reserve(entries.size() + entries.size() / 4 + DateGroups::kCount + 1);
    index_.reserve(rows_.capacity());
    rows_.emplace_back();
    for (auto& entry : entries) {
        index_.emplace_back(entry->Key(), static_cast<RowId>(rows_.size()));
        rows_.push_back(MessageRowOf(std::move(entry)));
    }
    if (UsesReferences(shape_.threading)) Thread();
    if (shape_.threading == Threading::ReferencesAndSubject) MergeBySubject();
    if (TextColumn()) GroupByText();
    for (RowId row = 1; row < std::ssize(rows_); ++row) rows_[rows_[row].parent].children.push_back(row);
    CountAll();
    if (shape_.groupByDate) GroupByDate();
    std::sort(index_.begin() + messageCount_, index_.end());
    SortAll();
    if (TextColumn() && shape_.messagesHeadGroups) PromoteHeads();
}

int ListRows::TextColumn() const {
    return shape_.threading == Threading::Subject     ? ColumnKind::Subject
           : shape_.threading == Threading::Sender    ? ColumnKind::From
           : shape_.threading == Threading::Recipient ? ColumnKind::To
                                                      : 0;
}

void ListRows::Thread() {
    byMessageId_.reserve(rows_.capacity());
    for (RowId row = 1; row < std::ssize(rows_); ++row)
        if (const std::uint64_t id = rows_[row].entry->idHash) byMessageId_.emplace_back(id, row);
    std::ranges::sort(byMessageId_);

    // Leads from each row towards the top of its thread, to refuse a parent that would close a ring.
    std::vector<RowId> towardsTop(rows_.size());
    std::iota(towardsTop.begin(), towardsTop.end(), 0);
    const auto topOf = [&](RowId row) {
        while (towardsTop[row] != row) row = towardsTop[row] = towardsTop[towardsTop[row]];
        return row;
    };
    const auto attach = [&](RowId row, std::uint64_t id) {
        auto at = LowerBound(byMessageId_, id);
        for (int tried = 0; at != byMessageId_.end() && at->first == id && tried < kMaxCandidates;
             ++at, ++tried) {
            if (topOf(at->second) == row) continue;
            rows_[row].parent = towardsTop[row] = at->second;
            return true;
        }
        missing_.push_back(id);
        return false;
    };
    // Newest first, so that a ring is opened at its oldest message.
    for (auto row = static_cast<RowId>(rows_.size()); --row > 0;) {
        const ListEntry& entry = *rows_[row].entry;
        for (std::size_t i = 0; i < entry.ParentCount() && !attach(row, entry.Parent(i)); ++i) {
        }
    }
    std::ranges::sort(missing_);
    missing_.erase(std::ranges::unique(missing_).begin(), missing_.end());
}

void ListRows::MergeBySubject() {
    const auto dateOf = [this](RowId row) { return DatesOf(*rows_[row].entry)[dateIndex_]; };
    std::unordered_map<std::string_view, RowId> earliest;
    std::vector<RowId> replies;
    for (RowId row = 1; row < std::ssize(rows_); ++row) {
        if (rows_[row].parent != kRoot) continue;
        RowId& first = earliest[rows_[row].entry->ThreadSubject()];
        if (first == kRoot || dateOf(row) < dateOf(first)) first = row;
        if (rows_[row].entry->HasReplyPrefix()) replies.push_back(row);
    }
    for (const RowId row : replies)
        if (const RowId first = earliest[rows_[row].entry->ThreadSubject()]; dateOf(first) < dateOf(row))
            rows_[row].parent = first;
}

RowId ListRows::AddRow(Row row) {
    if (freeRows_.empty()) {
        rows_.push_back(std::move(row));
        return static_cast<RowId>(rows_.size() - 1);
    }
    const RowId id = freeRows_.back();
    freeRows_.pop_back();
    rows_[id] = std::move(row);
    for (auto& ranks : ranks_)
        if (id < std::ssize(ranks)) ranks[id] = 0;
    return id;
}

std::uint8_t ListRows::DateGroupOf(const Row& row) const {
    if (!shape_.groupByDate) return 0;
    if (!row.entry) return row.dateGroup;
    const auto dates = shape_.newestOrdersThread ? row.latest : DatesOf(*row.entry);
    return static_cast<std::uint8_t>(dateGroups_.GroupOf(TimeOf(dates[dateIndex_])));
}

std::uint64_t ListRows::GroupIdentity(Kind kind, std::uint8_t dateGroup, const ListEntry* member) const {
    if (kind == Kind::DateGroup) return kGroupBit | dateGroup;
    return kGroupBit | (std::hash<std::string_view>()(GroupText(TextColumn(), *member)) + dateGroup);
}

void ListRows::GroupByText() {
    std::unordered_map<std::uint64_t, RowId> groups;
    for (RowId row = 1; row <= static_cast<RowId>(messageCount_); ++row) {
        Row group;
        group.kind = Kind::TextGroup;
        group.dateGroup = DateGroupOf(rows_[row]);
        const auto [at, isNew] =
            groups.try_emplace(GroupIdentity(group.kind, group.dateGroup, rows_[row].entry.get()));
        if (isNew) index_.emplace_back(at->first, at->second = AddRow(std::move(group)));
        rows_[row].parent = at->second;
    }
}

void ListRows::CountAll() {
    std::vector<RowId> parentsFirst = rows_[kRoot].children;
    for (std::size_t i = 0; i < parentsFirst.size(); ++i)
        std::ranges::copy(rows_[parentsFirst[i]].children, std::back_inserter(parentsFirst));
    for (auto at = parentsFirst.rbegin(); at != parentsFirst.rend(); ++at) {
        const Row& row = rows_[*at];
        Row& parent = rows_[row.parent];
        parent.total += row.total;
        parent.unread += row.unread;
        TakeLatest(parent, row);
    }
}

void ListRows::Adopt(RowId parent, RowId child) {
    rows_[parent].children.push_back(child);
    rows_[child].parent = parent;
}

void ListRows::GroupByDate() {
    std::array<RowId, DateGroups::kCount> groups{};
    for (const RowId top : std::exchange(rows_[kRoot].children, {})) {
        const std::uint8_t number = rows_[top].dateGroup = DateGroupOf(rows_[top]);
        RowId& group = groups[number];
        if (group == kRoot) {
            group = AddRow({});
            rows_[group].kind = Kind::DateGroup;
            rows_[group].dateGroup = number;
            index_.emplace_back(IdentityOf(group), group);
            Adopt(kRoot, group);
        }
        Adopt(group, top);
        rows_[group].total += rows_[top].total;
        rows_[group].unread += rows_[top].unread;
    }
}

// Moves one message of each group into the group's row.
void ListRows::PromoteHeads() {
    for (RowId id = 1; id < std::ssize(rows_); ++id) {
        Row& group = rows_[id];
        if (group.kind != Kind::TextGroup) continue;
        const auto head = std::ranges::min_element(group.children, {}, [this](RowId row) {
            const std::int64_t received = rows_[row].entry->received;
            return shape_.oldestHeadsGroup ? received : -received;
        });
        group.entry = std::move(rows_[*head].entry);
        group.kind = Kind::Message;
        LowerBound(index_, group.entry->Key())->second = id;
        group.children.erase(head);
    }
    std::erase_if(index_,
                  [this](const auto& each) { return each.first & kGroupBit && rows_[each.second].entry; });
}

std::uint64_t ListRows::IdentityOf(RowId id) const {
    const Row& row = rows_[id];
    if (row.entry) return row.entry->Key();
    return GroupIdentity(row.kind, row.dateGroup,
                         row.children.empty() ? nullptr : rows_[row.children[0]].entry.get());
}

RowId ListRows::Find(std::uint64_t identity) const {
    const auto at = LowerBound(index_, identity);
    return at != index_.end() && at->first == identity ? at->second : kRoot;
}

// Updates in place

RowId ListRows::FindOrAddGroup(Kind kind, std::uint8_t dateGroup, const ListEntry* member) {
    const std::uint64_t identity = GroupIdentity(kind, dateGroup, member);
    if (const RowId known = Find(identity)) return known;
    const RowId group = AddRow({});
    rows_[group].kind = kind;
    rows_[group].dateGroup = dateGroup;
    index_.emplace(LowerBound(index_, identity), identity, group);
    return group;
}

// Returns the root, or the date group that the row belongs to. A new group is still empty and unplaced.
RowId ListRows::ParentOfTop(RowId row) {
    rows_[row].dateGroup = DateGroupOf(rows_[row]);
    return shape_.groupByDate ? FindOrAddGroup(Kind::DateGroup, rows_[row].dateGroup, nullptr) : kRoot;
}

void ListRows::Place(RowId row, RowId parent, Watcher& watcher) {
    if (rows_[parent].kind == Kind::DateGroup && std::ranges::count(rows_[kRoot].children, parent) == 0)
        Place(parent, kRoot, watcher);
    std::vector<RowId>& siblings = rows_[parent].children;
    const auto at = siblings.insert(siblings.begin() + SortedPlace(siblings, row), row);
    rows_[row].parent = parent;
    watcher.RowPlaced(row, at + 1 == siblings.end() ? kRoot : at[1]);
}

void ListRows::Detach(RowId row) {
    std::vector<RowId>& siblings = rows_[rows_[row].parent].children;
    siblings.erase(std::ranges::find(siblings, row));
}

void ListRows::Free(RowId row, std::uint64_t identity, Watcher& watcher) {
    watcher.RowRemoved(row);
    Detach(row);
    index_.erase(LowerBound(index_, identity));
    rows_[row] = {};
    freeRows_.push_back(row);
}

// Adds to the counts from `id` upwards, and moves the rows whose order depends on what is below them.
void ListRows::Recount(RowId id, int total, int unread, Watcher& watcher) {
    const bool ordersByCounts = std::ranges::any_of(shape_.sortKeys, [](int key) {
        return std::abs(key) == ColumnKind::Total || std::abs(key) == ColumnKind::Unread;
    });
    while (id != kRoot) {
        Row& row = rows_[id];
        const RowId parent = row.parent;
        row.total += total;
        row.unread += unread;
        if (row.kind == Kind::DateGroup) {
            if (row.total == 0) Free(id, IdentityOf(id), watcher);
            return;
        }
        row.latest = row.entry ? DatesOf(*row.entry) : decltype(row.latest){};
        for (const RowId child : row.children) TakeLatest(row, rows_[child]);

        const bool changesGroup = rows_[parent].kind == Kind::DateGroup && DateGroupOf(row) != row.dateGroup;
        if (changesGroup) {
            const int movedTotal = row.total, movedUnread = row.unread;
            Detach(id);
            const RowId group = ParentOfTop(id);
            Place(id, group, watcher);
            rows_[group].total += movedTotal;
            rows_[group].unread += movedUnread;
            total -= movedTotal;
            unread -= movedUnread;
        } else if (!row.entry || shape_.newestOrdersThread || ordersByCounts) {
            Detach(id);
            Place(id, parent, watcher);
        }
        id = parent;
    }
}

bool ListRows::Insert(Ref<const ListEntry> entry, Watcher& watcher) {
    if (TextColumn() && shape_.messagesHeadGroups) return false;
    RowId parent = kRoot;
    if (UsesReferences(shape_.threading)) {
        if (std::ranges::binary_search(missing_, entry->idHash)) return false;
        for (std::size_t i = 0; i < entry->ParentCount() && parent == kRoot; ++i) {
            const std::uint64_t id = entry->Parent(i);
            if (const auto at = LowerBound(byMessageId_, id); at != byMessageId_.end() && at->first == id)
                parent = at->second;
            else
                missing_.insert(std::ranges::lower_bound(missing_, id), id);
        }
        if (parent == kRoot && shape_.threading == Threading::ReferencesAndSubject) return false;
    }

    const ListEntry& message = *entry;
    const RowId row = AddRow(MessageRowOf(std::move(entry)));
    index_.emplace(LowerBound(index_, message.Key()), message.Key(), row);
    if (UsesReferences(shape_.threading) && message.idHash != 0)
        byMessageId_.emplace(LowerBound(byMessageId_, message.idHash, row), message.idHash, row);
    ++messageCount_;

    if (TextColumn()) parent = FindOrAddGroup(Kind::TextGroup, DateGroupOf(rows_[row]), &message);
    if (parent == kRoot) parent = ParentOfTop(row);
    if (rows_[parent].kind == Kind::TextGroup && rows_[parent].total == 0) {
        // A group sorts by its messages, so the new one needs its message before it can be placed.
        Adopt(parent, row);
        Place(parent, ParentOfTop(parent), watcher);
        Detach(row);
    }
    Place(row, parent, watcher);
    Recount(parent, 1, message.IsUnread(), watcher);
    return true;
}

bool ListRows::Remove(RowId row, Watcher& watcher) {
    if (!rows_[row].children.empty()) return false;
    const Ref<const ListEntry> entry = rows_[row].entry;
    RowId parent = rows_[row].parent;
    const std::uint64_t parentIdentity = parent == kRoot ? 0 : IdentityOf(parent);
    if (UsesReferences(shape_.threading) && entry->idHash != 0)
        byMessageId_.erase(LowerBound(byMessageId_, entry->idHash, row));
    Free(row, entry->Key(), watcher);
    --messageCount_;
    if (rows_[parent].kind == Kind::TextGroup && rows_[parent].children.empty())
        Free(std::exchange(parent, rows_[parent].parent), parentIdentity, watcher);
    // A group with a head was sorted as a group; its head must not be sorted as a message now.
    if (!TextColumn() || !shape_.messagesHeadGroups || !rows_[parent].entry) {
        Recount(parent, -1, -entry->IsUnread(), watcher);
        return true;
    }
    rows_[parent].total -= 1;
    rows_[parent].unread -= entry->IsUnread();
    Recount(rows_[parent].parent, -1, -entry->IsUnread(), watcher);
    return true;
}

bool ListRows::Replace(RowId row, Ref<const ListEntry> entry) {
    if (!rows_[row].entry->HasSamePlace(*entry)) return false;
    const int unread = entry->IsUnread() - rows_[row].entry->IsUnread();
    for (RowId above = row; unread != 0 && above != kRoot; above = rows_[above].parent)
        rows_[above].unread += unread;
    rows_[row].entry = std::move(entry);
    return true;
}

}
