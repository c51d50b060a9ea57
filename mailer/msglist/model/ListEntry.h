#pragma once

#include <atomic>
#include <cstdint>
#include <functional>

#include "core/Ref.h"
#include "core/platform/Memory.h"
#include "store/msgbase/MessageRecord.h"

namespace mailer {
class MessageRow;
class TMailMessage;
}

namespace mailer::msglist {

// The folder's number in the high half and the message's number in the low half.
using MessageKey = std::uint64_t;

constexpr MessageKey KeyOf(std::uint32_t folder, MessageNumber number) {
    return MessageKey{folder} << 32 | static_cast<std::uint32_t>(number);
}
constexpr std::uint32_t FolderOf(MessageKey key) { return static_cast<std::uint32_t>(key >> 32); }
constexpr MessageNumber NumberOf(MessageKey key) { return static_cast<MessageNumber>(key); }

// What a list keeps of each message: 40 bytes. Texts are read from the message base, for display only those
// of visible rows, and for sorting and filtering through a TextSource. Immutable, so any thread may use it.
class ListEntry final {
public:
    ListEntry(const ListEntry&) = delete;
    ListEntry& operator=(const ListEntry&) = delete;

    static Ref<const ListEntry> From(std::uint32_t folder, const MessageRecord& record);
    static Ref<const ListEntry> From(std::uint32_t folder, const MessageRow& row);
    static Ref<const ListEntry> From(const TMailMessage& message);

    // The number of the folder.
    std::uint32_t Folder() const { return GetBlock().folder; }
    MessageKey Key() const { return KeyOf(Folder(), number); }
    bool Is(std::uint32_t flag) const { return (flags & flag) != 0; }
    bool IsUnread() const { return !Is(MessageFlag::Read); }
    bool HasAttachments() const { return MessageRecord{.flags = flags}.HasAttachments(); }
    // Returns whether both have the same dates, which every arrangement may depend on.
    bool HasSameDates(const ListEntry& other) const {
        return created == other.created && received == other.received && arrival == other.arrival;
    }

    // For Ref.
    void AddUse() const { GetBlock().uses.fetch_add(1, std::memory_order_relaxed); }
    void DropUse() const { Drop(GetBlock()); }

    MessageNumber number = 0;
    // Orders messages of equal dates. A server folder is stored newest first, so there it is the UID.
    std::uint32_t arrival = 0;
    std::uint32_t flags = 0;
    std::int32_t colour = 0;
    std::uint32_t size = 0;
    std::uint32_t created = 0, received = 0, modified = 0;
    // Differs after the message's texts have been stored again.
    std::uint32_t textVersion = 0;
    std::int8_t priority = 0;

private:
    friend class EntryMaker;

    // Entries of one folder are made in blocks. A block is freed when nothing refers to any of its entries.
    struct Block {
        mutable std::atomic<std::int32_t> uses;
        std::uint32_t largeSize; // of the block, if it is in large memory
        std::uint32_t folder;
    };

    ListEntry(const MessageRecord& record, std::size_t place);
    const Block& GetBlock() const {
        return *reinterpret_cast<const Block*>(reinterpret_cast<const char*>(this - place_) - sizeof(Block));
    }
    static Block& MakeBlock(std::uint32_t folder, std::size_t entries);
    static void* PlaceIn(Block& block, std::size_t place) {
        return reinterpret_cast<char*>(&block + 1) + place * sizeof(ListEntry);
    }
    static void Drop(const Block& block);

    std::uint16_t place_; // in the block
};

using Entries = platform::LargeVector<Ref<const ListEntry>>;

// Makes many entries with few allocations. Used by one thread.
class EntryMaker {
public:
    // `expected` is the number of entries, or 0 if most may be refused.
    explicit EntryMaker(std::size_t expected = 0) : expected_(expected) {}
    EntryMaker(const EntryMaker&) = delete;
    EntryMaker& operator=(const EntryMaker&) = delete;
    ~EntryMaker();

    // Returns null if `accept` is set and refuses the entry, to which it must not keep a reference.
    Ref<const ListEntry> Make(std::uint32_t folder, const MessageRecord& record,
                              const std::function<bool(const ListEntry&)>& accept = {});

private:
    static constexpr std::size_t kFirstBlock = 16, kLargestBlock = 256;

    ListEntry::Block* block_ = nullptr;
    std::size_t expected_, size_ = 0, used_ = 0;
};

}
