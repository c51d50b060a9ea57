#pragma once

#include <array>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <span>
#include <string>

#include "msglist/model/DateGroups.h"
#include "msglist/model/ListColumns.h"
#include "msglist/model/ListEntry.h"
#include "msglist/model/TextSource.h"

namespace mailer::msglist {

class TextOrder;

// How messages are grouped and sorted. The functions may be called on any thread.
struct ListShape {
    Threading threading = Threading::Flat;
    std::vector<int> sortKeys = {};
    bool groupByDate = false;
    bool newestOrdersThread = false; // A thread sorts by its newest message instead of its first.
    bool messagesHeadGroups = false; // A group is headed by its newest message instead of a caption,
    bool oldestHeadsGroup = false;   // or by its oldest.
    // Equal rows follow the dates of receipt instead of the message numbers.
    bool datesOrderEqualRows = false;
    AttachmentDisplay attachments = AttachmentDisplay::Icon;
    std::chrono::sys_seconds now = {};
    std::function<std::string(std::uint32_t folder)> folderName = {};
    std::function<int(std::int32_t colour)> colourPosition = {};
    // Without it, all texts count as empty.
    std::shared_ptr<const TextSource> texts = {};
};

// The collation of each text column, which one arrangement passes on to the next.
using TextOrders = std::map<int, std::shared_ptr<const TextOrder>>;

// Messages arranged as a sorted tree of threads, groups and date groups. It can be built on any thread and is
// then used by one thread at a time. No operation recurses, so the depth of a thread does not matter.
//
// It reads the texts that the shape depends on while it is built, and keeps their hashes and ranks. In a
// plain list, a message costs 20 bytes here.
class ListRows {
public:
    using RowId = std::int32_t;
    static constexpr RowId kRoot = 0; // also "no row"
    using RowIds = platform::LargeVector<RowId>;

    enum class Kind : std::uint8_t { Message, TextGroup, DateGroup };
    // A copy of what is known about a row. Its references are valid until the rows change.
    struct Row {
        const ListEntry* entry = nullptr; // null for a group
        std::span<const RowId> children = {};
        RowId parent = kRoot;
        std::int32_t node = 0; // for the view that shows the rows
        // These three cover the row's own message and all below it.
        std::int32_t total = 0, unread = 0;
        std::array<std::uint32_t, 3> latest{}; // received, created, modified
        Kind kind = Kind::Message;
        std::uint8_t dateGroup = 0; // of a date group
    };

    // Hears what an update in place does. Parents are placed before their children.
    class Watcher {
    public:
        // The row is new, or has moved with all its children. `next` is its next sibling, or kRoot.
        virtual void RowPlaced(RowId row, RowId next) = 0;
        // The row has no children and is about to go.
        virtual void RowRemoved(RowId row) = 0;

    protected:
        ~Watcher() = default;
    };

    // The entries must be sorted by key.
    ListRows(ListShape shape, Entries entries, TextOrders orders = {});

    Row operator[](RowId row) const;
    // The same as two members of the row, but faster.
    const ListEntry* EntryOf(RowId row) const { return entries_[row].get(); }
    std::span<const RowId> ChildrenOf(RowId row) const;
    void SetNode(RowId row, std::int32_t node) { nodes_[row] = node; }
    std::size_t MessageCount() const { return messageCount_; }
    std::size_t RowCount() const { return index_.size(); }
    const ListShape& Shape() const { return shape_; }
    const TextOrders& Orders() const { return orders_; }

    // Returns a number that finds the row again in another arrangement. For a message it is the key.
    std::uint64_t IdentityOf(RowId row) const;
    RowId Find(std::uint64_t identity) const;

    // These return false, and change nothing, if other messages would have to move. The list must then be
    // arranged again.
    [[nodiscard]] bool Insert(Ref<const ListEntry> entry, Watcher& watcher);
    [[nodiscard]] bool Remove(RowId row, Watcher& watcher);
    // The row stays in its place, so that marking a message does not move it away under the user's eyes.
    [[nodiscard]] bool Replace(RowId row, Ref<const ListEntry> entry);

private:
    using Ranks = platform::LargeVector<std::uint32_t>;

    // What only the root, groups and messages with replies need.
    struct Branch {
        RowIds children = {};
        std::uint64_t identity = 0; // of a group
        std::int32_t total = 0, unread = 0;
        std::array<std::uint32_t, 3> latest{};
        Kind kind = Kind::Message;
        std::uint8_t dateGroup = 0; // of a date group, and of a text group in one
    };
    // What the shape needs of the texts of one message.
    struct Keys {
        ThreadKeys thread;
        std::uint64_t subject = 0; // the hash of the subject without reply prefixes
        std::uint64_t group = 0;   // the hash of the text that groups are made by
        std::map<int, std::uint32_t> ranks;
    };

    bool IsPlain() const { return shape_.threading == Threading::Flat && !shape_.groupByDate; }
    int TextColumn() const;
    RowId ParentOf(RowId row) const { return parents_.empty() ? kRoot : parents_[row]; }
    const Branch* BranchOf(RowId row) const;
    Branch& MakeBranch(RowId row);
    Kind KindOf(RowId row) const { return BranchOf(row) ? BranchOf(row)->kind : Kind::Message; }
    std::array<std::uint32_t, 3> LatestOf(RowId row) const;
    // Reads the texts of all messages, while the rows are still in the order of their keys.
    void ReadMessages(
        const std::function<void(std::size_t slice, RowId row, const StoredTexts& texts)>& visit) const;
    Keys ReadKeys(const ListEntry& entry) const;

    // Building, in ListRows.cpp.
    RowId AddRow(Ref<const ListEntry> entry);
    RowId AddGroup(Kind kind, std::uint8_t dateGroup, std::uint64_t identity);
    void Thread();
    void MergeBySubject(const std::vector<std::uint8_t>& isReply);
    void GroupByText();
    void GroupByDate();
    void CountAll();
    void PromoteHeads();
    std::uint8_t DateGroupOf(RowId row) const;
    RowIds::iterator PlaceInIndex(std::uint64_t identity);
    RowIds::iterator PlaceById(std::uint64_t messageId, RowId row = 0);
    RowId FindById(std::uint64_t messageId) const;
    RowId FindOrAddGroup(Kind kind, std::uint8_t dateGroup, std::uint64_t text);
    RowId ParentOfTop(RowId row);
    void Place(RowId row, RowId parent, Watcher& watcher);
    void Detach(RowId row);
    void Recount(RowId row, int total, int unread, Watcher& watcher);
    void Free(RowId row, Watcher& watcher);
    bool HasSamePlace(RowId row, const Keys& keys) const;

    // Sorting, in RowOrder.cpp.
    void SortAll();
    void RankTexts(int column);
    void RankFolders(Ranks& ranks) const;
    std::size_t SortedPlace(const RowIds& siblings, RowId row) const;
    bool IsBefore(RowId a, RowId b) const;
    int CompareBy(int column, RowId a, RowId b) const;
    std::int64_t Ordinal(int column, RowId row) const;
    std::string SortText(int column, RowId row) const;
    const std::string& FolderName(std::uint32_t folder) const;
    int PrimaryKeyFor(RowId row) const;
    static std::size_t DateIndex(int column) {
        return column == ColumnKind::Created ? 1 : column == ColumnKind::Modified ? 2 : 0;
    }

    ListShape shape_;
    DateGroups dateGroups_;
    std::size_t dateIndex_ = 0; // of the date that groups are made by
    TextOrders orders_;

    // By row.
    Entries entries_;
    platform::LargeVector<std::int32_t> nodes_;
    RowIds parents_;                               // empty in a plain list, where the root is the only parent
    platform::LargeVector<std::int32_t> branchOf_; // an index; 0 for none. Empty in a plain list.
    platform::LargeVector<std::uint64_t> ids_;     // the hashes of the Message-IDs; for threads only
    platform::LargeVector<std::uint64_t> subjects_; // see Keys; for threads by reference and subject only
    std::array<Ranks, ColumnKind::Count> ranks_;    // by column and row; 0 is unknown

    std::deque<Branch> branches_{1}; // The first is the root's.
    std::vector<std::int32_t> freeBranches_;
    std::vector<RowId> freeRows_;
    std::size_t messageCount_ = 0;
    RowIds index_;                       // by identity
    RowIds byMessageId_;                 // for threads only
    std::vector<std::uint64_t> missing_; // the sorted Message-IDs that a reply would rather be attached to
    mutable std::map<std::uint32_t, std::string> folderNames_;
    mutable std::map<std::int32_t, int> colourPositions_;
};

}
