#pragma once

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "msglist/model/DateGroups.h"
#include "msglist/model/ListColumns.h"
#include "msglist/model/ListEntry.h"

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
    AttachmentDisplay attachments = AttachmentDisplay::Icon;
    std::chrono::sys_seconds now = {};
    std::function<std::string(std::uint32_t folder)> folderName = {};
    std::function<int(std::int32_t colour)> colourPosition = {};
};

// The collation of each text column, which one arrangement passes on to the next.
using TextOrders = std::map<int, std::shared_ptr<const TextOrder>>;

// Messages arranged as a sorted tree of threads, groups and date groups. It can be built on any thread and is
// then used by one thread at a time. No operation recurses, so the depth of a thread does not matter.
class ListRows {
public:
    using RowId = std::int32_t;
    static constexpr RowId kRoot = 0; // also "no row"

    enum class Kind : std::uint8_t { Message, TextGroup, DateGroup };
    struct Row {
        Ref<const ListEntry> entry; // null for a group
        std::vector<RowId> children;
        RowId parent = kRoot;
        std::int32_t node = 0; // for the view that shows the rows
        // These three cover the row's own message and all below it.
        std::int32_t total = 0, unread = 0;
        std::array<std::uint32_t, 3> latest{}; // received, created, modified
        Kind kind = Kind::Message;
        std::uint8_t dateGroup = 0; // of the rows that are a date group or directly below one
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

    const Row& operator[](RowId row) const { return rows_[row]; }
    void SetNode(RowId row, std::int32_t node) { rows_[row].node = node; }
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
    // Pairs of a number and a row, sorted.
    using Index = std::vector<std::pair<std::uint64_t, RowId>>;

    // Building, in ListRows.cpp.
    RowId AddRow(Row row);
    void Thread();
    void MergeBySubject();
    void GroupByText();
    void GroupByDate();
    void CountAll();
    void PromoteHeads();
    void Adopt(RowId parent, RowId child);
    int TextColumn() const;
    std::uint8_t DateGroupOf(const Row& row) const;
    std::uint64_t GroupIdentity(Kind kind, std::uint8_t dateGroup, const ListEntry* member) const;
    RowId FindOrAddGroup(Kind kind, std::uint8_t dateGroup, const ListEntry* member);
    RowId ParentOfTop(RowId row);
    void Place(RowId row, RowId parent, Watcher& watcher);
    void Detach(RowId row);
    void Recount(RowId row, int total, int unread, Watcher& watcher);
    void Free(RowId row, std::uint64_t identity, Watcher& watcher);

    // Sorting, in RowOrder.cpp.
    void SortAll();
    void RankTexts(int column);
    std::size_t SortedPlace(const std::vector<RowId>& siblings, RowId row) const;
    bool IsBefore(RowId a, RowId b) const;
    int CompareBy(int column, RowId a, RowId b) const;
    std::int64_t Ordinal(int column, RowId row) const;
    std::string_view SortText(int column, RowId row) const;
    int PrimaryKeyFor(const Row& row) const;
    static std::size_t DateIndex(int column) {
        return column == ColumnKind::Created ? 1 : column == ColumnKind::Modified ? 2 : 0;
    }

    ListShape shape_;
    DateGroups dateGroups_;
    std::size_t dateIndex_ = 0; // of the date that groups are made by
    TextOrders orders_;
    std::vector<Row> rows_;
    std::vector<RowId> freeRows_;
    std::size_t messageCount_ = 0;
    Index index_;                        // by identity
    Index byMessageId_;                  // for threads only
    std::vector<std::uint64_t> missing_; // the sorted Message-IDs that a reply would rather be attached to
    std::array<std::vector<std::uint32_t>, ColumnKind::Tags> ranks_; // by column and row; 0 is unknown
    mutable std::map<std::uint32_t, std::string> folderNames_;
    mutable std::map<std::int32_t, int> colourPositions_;
};

}
