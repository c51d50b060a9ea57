#include "msglist/model/ListRows.h"

#include <algorithm>
#include <numeric>
#include <unordered_map>

#include "msglist/model/Slices.h"
#include "msglist/model/TextOrder.h"

namespace mailer::msglist {
namespace {

using RowId = ListRows::RowId;

constexpr std::uint64_t kGroupBit = std::uint64_t{1} << 63;
// Of many messages with one Message-ID, only so many are tried as a parent.
constexpr int kMaxCandidates = 16;

std::array<std::uint32_t, 3> DatesOf(const ListEntry& entry) {
    return {entry.received, entry.created, entry.modified};
}

void TakeLatest(std::array<std::uint32_t, 3>& latest, const std::array<std::uint32_t, 3>& other) {
    for (std::size_t i = 0; i < latest.size(); ++i) latest[i] = std::max(latest[i], other[i]);
}

std::uint64_t HashOf(std::string_view text) { return std::hash<std::string_view>()(text); }

std::uint64_t GroupIdentity(ListRows::Kind kind, std::uint8_t dateGroup, std::uint64_t text) {
    return kGroupBit | (kind == ListRows::Kind::DateGroup ? dateGroup : text + dateGroup);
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

    // With room to spare, so that new mail does not move all rows.
    const std::size_t room = entries.size() + entries.size() / 8 + DateGroups::kCount + 1;
    entries_.reserve(room);
    entries_.emplace_back();
    std::ranges::move(entries, std::back_inserter(entries_));
    entries = {};
    nodes_.reserve(room);
    nodes_.resize(entries_.size());
    if (!IsPlain()) {
        parents_.resize(entries_.size());
        branchOf_.resize(entries_.size());
    }
    index_.reserve(room);
    index_.resize(messageCount_);
    std::iota(index_.begin(), index_.end(), 1);

    if (UsesReferences(shape_.threading)) Thread();
    if (TextColumn()) GroupByText();
    if (IsPlain()) {
        branches_[0].children.reserve(room);
        branches_[0].children = index_;
    } else {
        for (RowId row = 1; row < std::ssize(entries_); ++row)
            MakeBranch(parents_[row]).children.push_back(row);
    }
    CountAll();
    if (shape_.groupByDate) GroupByDate();
    std::ranges::sort(index_.begin() + messageCount_, index_.end(), {},
                      [this](RowId row) { return IdentityOf(row); });
    SortAll();
    if (TextColumn() && shape_.messagesHeadGroups) PromoteHeads();
}

int ListRows::TextColumn() const {
    return shape_.threading == Threading::Subject     ? ColumnKind::Subject
           : shape_.threading == Threading::Sender    ? ColumnKind::From
           : shape_.threading == Threading::Recipient ? ColumnKind::To
                                                      : 0;
}

const ListRows::Branch* ListRows::BranchOf(RowId row) const {
    if (row == kRoot) return &branches_[0];
    return branchOf_.empty() || branchOf_[row] == 0 ? nullptr : &branches_[branchOf_[row]];
}

ListRows::Branch& ListRows::MakeBranch(RowId row) {
    if (row == kRoot) return branches_[0];
    if (branchOf_[row] == 0) {
        if (freeBranches_.empty()) {
            freeBranches_.push_back(static_cast<std::int32_t>(branches_.size()));
            branches_.emplace_back();
        }
        branchOf_[row] = freeBranches_.back();
        freeBranches_.pop_back();
        if (const ListEntry* entry = EntryOf(row)) {
            Branch& branch = branches_[branchOf_[row]];
            branch.total = 1;
            branch.unread = entry->IsUnread();
            branch.latest = DatesOf(*entry);
        }
    }
    return branches_[branchOf_[row]];
}

std::span<const RowId> ListRows::ChildrenOf(RowId row) const {
    const Branch* branch = BranchOf(row);
    return branch ? std::span(branch->children) : std::span<const RowId>();
}

std::array<std::uint32_t, 3> ListRows::LatestOf(RowId row) const {
    const Branch* branch = BranchOf(row);
    return branch ? branch->latest : DatesOf(*entries_[row]);
}

ListRows::Row ListRows::operator[](RowId id) const {
    Row row{.entry = EntryOf(id), .parent = ParentOf(id), .node = nodes_[id]};
    if (const Branch* branch = BranchOf(id)) {
        row.children = branch->children;
        row.total = branch->total;
        row.unread = branch->unread;
        row.latest = branch->latest;
        row.kind = branch->kind;
        row.dateGroup = branch->dateGroup;
    } else if (row.entry) {
        row.total = 1;
        row.unread = row.entry->IsUnread();
        row.latest = DatesOf(*row.entry);
    }
    return row;
}

void ListRows::ReadMessages(const std::function<void(std::size_t, RowId, const StoredTexts&)>& visit) const {
    if (!shape_.texts) return;
    shape_.texts->ReadAll(std::span(entries_).subspan(1, messageCount_),
                          [&](std::size_t slice, std::size_t index, const StoredTexts& texts) {
                              visit(slice, static_cast<RowId>(index + 1), texts);
                          });
}

void ListRows::Thread() {
    // The hashes of the possible parents, by slice.
    std::array<platform::LargeVector<std::uint64_t>, kMaxSlices> parents;
    struct Range {
        std::uint32_t start = 0;
        std::uint8_t slice = 0, count = 0;
    };
    platform::LargeVector<Range> parentsOf(entries_.size());
    const bool usesSubject = shape_.threading == Threading::ReferencesAndSubject;
    std::vector<std::uint8_t> isReply(usesSubject ? entries_.size() : 0);
    ids_.resize(entries_.size());
    if (usesSubject) subjects_.assign(entries_.size(), HashOf({}));
    ReadMessages([&](std::size_t slice, RowId row, const StoredTexts& stored) {
        const ThreadKeys keys(stored);
        ids_[row] = keys.Id();
        parentsOf[row] = {static_cast<std::uint32_t>(parents[slice].size()), static_cast<std::uint8_t>(slice),
                          static_cast<std::uint8_t>(keys.Parents().size())};
        parents[slice].insert(parents[slice].end(), keys.Parents().begin(), keys.Parents().end());
        if (!usesSubject) return;
        thread_local EntryTexts texts(EntryTexts::Use::Sorting);
        texts.Read(stored, EntryTexts::Subject, EntryTexts::Subject);
        subjects_[row] = HashOf(texts.ThreadSubject());
        isReply[row] = texts.HasReplyPrefix();
    });

    byMessageId_.reserve(entries_.capacity());
    for (RowId row = 1; row < std::ssize(entries_); ++row)
        if (ids_[row] != 0) byMessageId_.push_back(row);
    std::ranges::sort(byMessageId_, {}, [this](RowId row) { return std::pair(ids_[row], row); });

    // Leads from each row towards the top of its thread, to refuse a parent that would close a ring.
    RowIds towardsTop(entries_.size());
    std::iota(towardsTop.begin(), towardsTop.end(), 0);
    const auto topOf = [&](RowId row) {
        while (towardsTop[row] != row) row = towardsTop[row] = towardsTop[towardsTop[row]];
        return row;
    };
    const auto attach = [&](RowId row, std::uint64_t id) {
        auto at = PlaceById(id);
        for (int tried = 0; at != byMessageId_.end() && ids_[*at] == id && tried < kMaxCandidates;
             ++at, ++tried) {
            if (topOf(*at) == row) continue;
            parents_[row] = towardsTop[row] = *at;
            return true;
        }
        missing_.push_back(id);
        return false;
    };
    // Newest first, so that a ring is opened at its oldest message.
    for (auto row = static_cast<RowId>(entries_.size()); --row > 0;) {
        const Range& range = parentsOf[row];
        for (int i = 0; i < range.count && !attach(row, parents[range.slice][range.start + i]); ++i) {
        }
    }
    std::ranges::sort(missing_);
    missing_.erase(std::ranges::unique(missing_).begin(), missing_.end());
    if (usesSubject) MergeBySubject(isReply);
}

void ListRows::MergeBySubject(const std::vector<std::uint8_t>& isReply) {
    // A question and its answer may have arrived in the same second.
    const auto orderOf = [&](RowId row) {
        return std::pair(DatesOf(*entries_[row])[dateIndex_], isReply[row]);
    };
    std::unordered_map<std::uint64_t, RowId> earliest;
    std::vector<RowId> replies;
    for (RowId row = 1; row < std::ssize(entries_); ++row) {
        if (parents_[row] != kRoot) continue;
        RowId& first = earliest[subjects_[row]];
        if (first == kRoot || orderOf(row) < orderOf(first)) first = row;
        if (isReply[row]) replies.push_back(row);
    }
    for (const RowId row : replies)
        if (const RowId first = earliest[subjects_[row]]; first != row) parents_[row] = first;
}

RowId ListRows::AddRow(Ref<const ListEntry> entry) {
    if (freeRows_.empty()) {
        freeRows_.push_back(static_cast<RowId>(entries_.size()));
        entries_.emplace_back();
        nodes_.push_back(0);
        if (!IsPlain()) {
            parents_.push_back(kRoot);
            branchOf_.push_back(0);
        }
        if (!ids_.empty()) ids_.push_back(0);
        if (!subjects_.empty()) subjects_.push_back(0);
        for (auto& ranks : ranks_)
            if (!ranks.empty()) ranks.push_back(0);
    }
    const RowId row = freeRows_.back();
    freeRows_.pop_back();
    entries_[row] = std::move(entry);
    return row;
}

RowId ListRows::AddGroup(Kind kind, std::uint8_t dateGroup, std::uint64_t identity) {
    const RowId row = AddRow({});
    Branch& group = MakeBranch(row);
    group.kind = kind;
    group.dateGroup = dateGroup;
    group.identity = identity;
    return row;
}

std::uint8_t ListRows::DateGroupOf(RowId row) const {
    if (!shape_.groupByDate) return 0;
    if (!entries_[row]) return BranchOf(row)->dateGroup;
    const auto dates = shape_.newestOrdersThread ? LatestOf(row) : DatesOf(*entries_[row]);
    return static_cast<std::uint8_t>(dateGroups_.GroupOf(TimeOf(dates[dateIndex_])));
}

void ListRows::GroupByText() {
    platform::LargeVector<std::uint64_t> texts(messageCount_ + 1, HashOf({}));
    ReadMessages([&](std::size_t, RowId row, const StoredTexts& stored) {
        texts[row] = HashOf(SortTextOf(TextColumn(), stored));
    });
    std::unordered_map<std::uint64_t, RowId> groups;
    for (RowId row = 1; row <= static_cast<RowId>(messageCount_); ++row) {
        const std::uint8_t dateGroup = DateGroupOf(row);
        const std::uint64_t identity = GroupIdentity(Kind::TextGroup, dateGroup, texts[row]);
        const auto [at, isNew] = groups.try_emplace(identity);
        if (isNew) index_.push_back(at->second = AddGroup(Kind::TextGroup, dateGroup, identity));
        parents_[row] = at->second;
    }
}

void ListRows::CountAll() {
    std::vector<RowId> parentsFirst{kRoot};
    for (std::size_t i = 0; i < parentsFirst.size(); ++i)
        for (const RowId child : ChildrenOf(parentsFirst[i]))
            if (BranchOf(child)) parentsFirst.push_back(child);
    for (auto at = parentsFirst.rbegin(); at != parentsFirst.rend(); ++at) {
        Branch& parent = MakeBranch(*at);
        for (const RowId child : parent.children) {
            const Branch* branch = BranchOf(child);
            parent.total += branch ? branch->total : 1;
            parent.unread += branch ? branch->unread : entries_[child]->IsUnread();
            TakeLatest(parent.latest, LatestOf(child));
        }
    }
}

void ListRows::GroupByDate() {
    std::array<RowId, DateGroups::kCount> groups{};
    for (const RowId top : std::exchange(branches_[0].children, {})) {
        const std::uint8_t number = DateGroupOf(top);
        RowId& group = groups[number];
        if (group == kRoot) {
            group = AddGroup(Kind::DateGroup, number, GroupIdentity(Kind::DateGroup, number, 0));
            index_.push_back(group);
            branches_[0].children.push_back(group);
        }
        parents_[top] = group;
        Branch& branch = MakeBranch(group);
        const Branch* below = BranchOf(top);
        branch.children.push_back(top);
        branch.total += below ? below->total : 1;
        branch.unread += below ? below->unread : entries_[top]->IsUnread();
    }
}

// Moves one message of each group into the group's row.
void ListRows::PromoteHeads() {
    const auto messagesEnd = index_.begin() + static_cast<std::ptrdiff_t>(messageCount_);
    const auto keyOf = [this](RowId row) { return entries_[row]->Key(); };
    for (auto at = messagesEnd; at != index_.end(); ++at) {
        Branch& group = MakeBranch(*at);
        if (group.kind != Kind::TextGroup) continue;
        const auto head = std::ranges::min_element(group.children, {}, [this](RowId row) {
            const std::int64_t received = entries_[row]->received;
            return shape_.oldestHeadsGroup ? received : -received;
        });
        const auto place = std::ranges::lower_bound(index_.begin(), messagesEnd, keyOf(*head), {}, keyOf);
        entries_[*at] = std::move(entries_[*head]);
        *place = *at;
        group.kind = Kind::Message;
        group.children.erase(head);
    }
    index_.erase(std::remove_if(messagesEnd, index_.end(), [this](RowId row) { return bool(entries_[row]); }),
                 index_.end());
}

std::uint64_t ListRows::IdentityOf(RowId row) const {
    return entries_[row] ? entries_[row]->Key() : BranchOf(row) ? BranchOf(row)->identity : 0;
}

ListRows::RowIds::iterator ListRows::PlaceInIndex(std::uint64_t identity) {
    return std::ranges::lower_bound(index_, identity, {}, [this](RowId row) { return IdentityOf(row); });
}

RowId ListRows::Find(std::uint64_t identity) const {
    const auto at =
        std::ranges::lower_bound(index_, identity, {}, [this](RowId row) { return IdentityOf(row); });
    return at != index_.end() && IdentityOf(*at) == identity ? *at : kRoot;
}

ListRows::RowIds::iterator ListRows::PlaceById(std::uint64_t messageId, RowId row) {
    return std::ranges::lower_bound(byMessageId_, std::pair(messageId, row), {},
                                    [this](RowId each) { return std::pair(ids_[each], each); });
}

RowId ListRows::FindById(std::uint64_t messageId) const {
    const auto at =
        std::ranges::lower_bound(byMessageId_, messageId, {}, [this](RowId row) { return ids_[row]; });
    return at != byMessageId_.end() && ids_[*at] == messageId ? *at : kRoot;
}

// Updates in place

// A message that has been deleted meanwhile has empty texts.
ListRows::Keys ListRows::ReadKeys(const ListEntry& entry) const {
    Keys keys{.thread = {}, .subject = HashOf({}), .group = HashOf({}), .ranks = {}};
    const bool hasRanks = std::ranges::any_of(ranks_, [](const auto& ranks) { return !ranks.empty(); });
    if (!shape_.texts || (!hasRanks && !TextColumn() && !UsesReferences(shape_.threading))) return keys;
    const Ref<const ListEntry> read(&entry);
    shape_.texts->ReadAll({&read, 1}, [&](std::size_t, std::size_t, const StoredTexts& stored) {
        if (UsesReferences(shape_.threading)) keys.thread = ThreadKeys(stored);
        if (!subjects_.empty()) keys.subject = HashOf(SortTextOf(ColumnKind::Subject, stored));
        if (TextColumn()) keys.group = HashOf(SortTextOf(TextColumn(), stored));
        for (const auto& [column, order] : orders_)
            if (order && !ranks_[column].empty())
                keys.ranks[column] = order->RankOf(SortTextOf(column, stored));
    });
    return keys;
}

RowId ListRows::FindOrAddGroup(Kind kind, std::uint8_t dateGroup, std::uint64_t text) {
    const std::uint64_t identity = GroupIdentity(kind, dateGroup, text);
    if (const RowId known = Find(identity)) return known;
    const RowId group = AddGroup(kind, dateGroup, identity);
    index_.insert(PlaceInIndex(identity), group);
    return group;
}

// Returns the root, or the date group that the row belongs to. A new group is still empty and unplaced.
RowId ListRows::ParentOfTop(RowId row) {
    return shape_.groupByDate ? FindOrAddGroup(Kind::DateGroup, DateGroupOf(row), 0) : kRoot;
}

void ListRows::Place(RowId row, RowId parent, Watcher& watcher) {
    if (KindOf(parent) == Kind::DateGroup && std::ranges::count(branches_[0].children, parent) == 0)
        Place(parent, kRoot, watcher);
    RowIds& siblings = MakeBranch(parent).children;
    const auto at = siblings.insert(siblings.begin() + SortedPlace(siblings, row), row);
    if (!parents_.empty()) parents_[row] = parent;
    watcher.RowPlaced(row, at + 1 == siblings.end() ? kRoot : at[1]);
}

void ListRows::Detach(RowId row) {
    RowIds& siblings = MakeBranch(ParentOf(row)).children;
    siblings.erase(std::ranges::find(siblings, row));
}

void ListRows::Free(RowId row, Watcher& watcher) {
    watcher.RowRemoved(row);
    Detach(row);
    index_.erase(PlaceInIndex(IdentityOf(row)));
    entries_[row] = {};
    nodes_[row] = 0;
    for (auto& ranks : ranks_)
        if (!ranks.empty()) ranks[row] = 0;
    if (!ids_.empty()) ids_[row] = 0;
    if (!parents_.empty()) parents_[row] = kRoot;
    if (BranchOf(row)) {
        branches_[branchOf_[row]] = {};
        freeBranches_.push_back(std::exchange(branchOf_[row], 0));
    }
    freeRows_.push_back(row);
}

// Adds to the counts from `id` upwards, and moves the rows whose order depends on what is below them.
void ListRows::Recount(RowId id, int total, int unread, Watcher& watcher) {
    const bool ordersByCounts = std::ranges::any_of(shape_.sortKeys, [](int key) {
        return std::abs(key) == ColumnKind::Total || std::abs(key) == ColumnKind::Unread;
    });
    while (id != kRoot) {
        Branch& row = MakeBranch(id);
        const RowId parent = ParentOf(id);
        row.total += total;
        row.unread += unread;
        if (row.kind == Kind::DateGroup) {
            if (row.total == 0) Free(id, watcher);
            return;
        }
        const ListEntry* entry = EntryOf(id);
        row.latest = entry ? DatesOf(*entry) : decltype(row.latest){};
        for (const RowId child : row.children) TakeLatest(row.latest, LatestOf(child));

        const bool changesGroup =
            KindOf(parent) == Kind::DateGroup && DateGroupOf(id) != BranchOf(parent)->dateGroup;
        if (changesGroup) {
            Detach(id);
            const RowId group = ParentOfTop(id);
            Place(id, group, watcher);
            Branch& joined = MakeBranch(group);
            joined.total += row.total;
            joined.unread += row.unread;
            total -= row.total;
            unread -= row.unread;
        } else if (!entry || shape_.newestOrdersThread || ordersByCounts) {
            Detach(id);
            Place(id, parent, watcher);
        }
        id = parent;
    }
}

bool ListRows::Insert(Ref<const ListEntry> entry, Watcher& watcher) {
    if (TextColumn() && shape_.messagesHeadGroups) return false;
    const Keys keys = ReadKeys(*entry);
    RowId parent = kRoot;
    if (UsesReferences(shape_.threading)) {
        if (std::ranges::binary_search(missing_, keys.thread.Id())) return false;
        for (const std::uint64_t id : keys.thread.Parents()) {
            if ((parent = FindById(id)) != kRoot) break;
            if (const auto at = std::ranges::lower_bound(missing_, id); at == missing_.end() || *at != id)
                missing_.insert(at, id);
        }
        if (parent == kRoot && shape_.threading == Threading::ReferencesAndSubject) return false;
    }

    const bool isUnread = entry->IsUnread();
    const RowId row = AddRow(std::move(entry));
    index_.insert(PlaceInIndex(entries_[row]->Key()), row);
    if (!ids_.empty()) ids_[row] = keys.thread.Id();
    if (!subjects_.empty()) subjects_[row] = keys.subject;
    if (keys.thread.Id() != 0) byMessageId_.insert(PlaceById(keys.thread.Id(), row), row);
    for (const auto& [column, rank] : keys.ranks) ranks_[column][row] = rank;
    ++messageCount_;

    if (TextColumn()) parent = FindOrAddGroup(Kind::TextGroup, DateGroupOf(row), keys.group);
    if (parent == kRoot) parent = ParentOfTop(row);
    if (Branch& group = MakeBranch(parent); group.kind == Kind::TextGroup && group.total == 0) {
        // A group sorts by its messages, so the new one needs its message before it can be placed.
        group.children.push_back(row);
        for (const auto& [column, rank] : keys.ranks) ranks_[column][parent] = rank;
        Place(parent, ParentOfTop(parent), watcher);
        group.children.clear();
    }
    Place(row, parent, watcher);
    Recount(parent, 1, isUnread, watcher);
    return true;
}

bool ListRows::Remove(RowId row, Watcher& watcher) {
    if (!ChildrenOf(row).empty()) return false;
    const int unread = entries_[row]->IsUnread();
    RowId parent = ParentOf(row);
    if (!ids_.empty() && ids_[row] != 0) byMessageId_.erase(PlaceById(ids_[row], row));
    Free(row, watcher);
    --messageCount_;
    if (KindOf(parent) == Kind::TextGroup && ChildrenOf(parent).empty()) {
        const RowId group = std::exchange(parent, ParentOf(parent));
        Free(group, watcher);
    }
    // A group with a head was sorted as a group; its head must not be sorted as a message now.
    if (!TextColumn() || !shape_.messagesHeadGroups || !entries_[parent]) {
        Recount(parent, -1, -unread, watcher);
        return true;
    }
    Branch& head = MakeBranch(parent);
    head.total -= 1;
    head.unread -= unread;
    Recount(ParentOf(parent), -1, -unread, watcher);
    return true;
}

// Returns whether a message with these texts would be placed as the row is. A new memo does not count, so
// that writing one does not move the message away.
bool ListRows::HasSamePlace(RowId row, const Keys& keys) const {
    for (const auto& [column, rank] : keys.ranks)
        if (column != ColumnKind::Memo && ranks_[column][row] != 0 && ranks_[column][row] != rank)
            return false;
    if (!subjects_.empty() && subjects_[row] != keys.subject) return false;
    if (!UsesReferences(shape_.threading)) return true;
    if (ids_[row] != keys.thread.Id()) return false;
    const RowId parent = ParentOf(row);
    for (const std::uint64_t id : keys.thread.Parents())
        if (const RowId named = FindById(id); named != kRoot && named != row)
            return parent != kRoot && ids_[parent] == id;
    // Without a parent, the row is at the top or attached to a message with the same subject.
    return !subjects_.empty() || !entries_[parent];
}

bool ListRows::Replace(RowId row, Ref<const ListEntry> entry) {
    const ListEntry& old = *entries_[row];
    if (!old.HasSameDates(*entry)) return false;
    if (old.textVersion != entry->textVersion && !HasSamePlace(row, ReadKeys(*entry))) return false;
    const int unread = entry->IsUnread() - old.IsUnread();
    entries_[row] = std::move(entry);
    for (RowId above = row; unread != 0 && above != kRoot; above = ParentOf(above))
        if (BranchOf(above)) MakeBranch(above).unread += unread;
    return true;
}

}
