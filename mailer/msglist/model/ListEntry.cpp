/*
 * Builds list entries inside reference-counted blocks of memory. A new block has one use, which
 * belongs to its maker; each reference to an entry adds another, and the memory is freed when the
 * last use is dropped. Single entries get a block of their own, while EntryMaker fills bigger
 * blocks place by place.
 */
#include "msglist/model/ListEntry.h"

#include <algorithm>
#include <new>

#include "store/msgbase/MessageBase.h"

namespace mailer::msglist {
namespace {

constexpr std::int32_t kUnsetPriority = -111333;
// Texts are stored at multiples of this.
constexpr std::uint64_t kTextAlignment = 16;
constexpr std::size_t kLargeMemory = 2 << 20;

}

// A record without a date takes its received time as `created`. Priorities are clamped to fit into
// 8 bits, so 250 becomes 100.
ListEntry::ListEntry(const MessageRecord& record, std::size_t place)
    : number(record.number),
      arrival(record.imapUid != 0 ? record.imapUid : static_cast<std::uint32_t>(record.number)),
      flags(record.flags),
      colour(record.colour),
      size(record.size),
      created(record.date != 0 ? record.date : record.received),
      received(record.received),
      modified(record.changed),
      textVersion(static_cast<std::uint32_t>(record.fieldsOffset / kTextAlignment)),
      priority(static_cast<std::int8_t>(
          record.priority == kUnsetPriority ? 0 : std::clamp(record.priority, -100, 100))),
      place_(static_cast<std::uint16_t>(place)) {}

// The caller owns the first use and must end it with Drop. `largeSize` stays 0 for ordinary
// memory, which tells Drop how to free the block.
ListEntry::Block& ListEntry::MakeBlock(std::uint32_t folder, std::size_t entries) {
    static_assert(sizeof(ListEntry) == 40 && alignof(ListEntry) <= alignof(Block));
    const std::size_t size = sizeof(Block) + entries * sizeof(ListEntry);
    const bool isLarge = size >= kLargeMemory / 2;
    return *::new (isLarge ? platform::AllocateLarge(size) : ::operator new(size))
        Block{.uses = 1, .largeSize = isLarge ? static_cast<std::uint32_t>(size) : 0, .folder = folder};
}

void ListEntry::Drop(const Block& block) {
    if (block.uses.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
    auto* const memory = const_cast<Block*>(&block);
    block.largeSize > 0 ? platform::FreeLarge(memory, block.largeSize) : ::operator delete(memory);
}

Ref<const ListEntry> ListEntry::From(std::uint32_t folder, const MessageRecord& record) {
    Block& block = MakeBlock(folder, 1);
    const Ref<const ListEntry> entry(::new (PlaceIn(block, 0)) ListEntry(record, 0));
    // Ends the maker's use only after the reference has added its own; the other way round would
    // free the entry.
    Drop(block);
    return entry;
}

Ref<const ListEntry> ListEntry::From(std::uint32_t folder, const MessageRow& row) {
    return From(folder, row.Record());
}

Ref<const ListEntry> ListEntry::From(const TMailMessage& message) {
    return From(message.folder, message.record);
}

EntryMaker::~EntryMaker() {
    if (block_) ListEntry::Drop(*block_);
}

Ref<const ListEntry> EntryMaker::Make(std::uint32_t folder, const MessageRecord& record,
                                      const std::function<bool(const ListEntry&)>& accept) {
    // The folder's number is stored once per block, so another folder needs a new block even if
    // places are left.
    if (used_ == size_ || block_->folder != folder) {
        if (block_) ListEntry::Drop(*block_);
        constexpr std::size_t kFilling = (kLargeMemory - sizeof(ListEntry::Block)) / sizeof(ListEntry);
        // Without an expected number, blocks grow from 16 to 64 to 256 entries. With 100,000
        // expected, the first takes 52,428, which still fits into the 16 bits of `place_`, and the
        // second the other 47,572.
        size_ = expected_ > kLargestBlock ? std::min(expected_, kFilling)
                                          : std::clamp(size_ * 4, kFirstBlock, kLargestBlock);
        expected_ -= std::min(expected_, size_);
        used_ = 0;
        block_ = &ListEntry::MakeBlock(folder, size_);
    }
    const ListEntry* entry = ::new (ListEntry::PlaceIn(*block_, used_)) ListEntry(record, used_);
    // `used_` has not advanced yet, so the next entry overwrites a refused one.
    if (accept && !accept(*entry)) return {};
    ++used_;
    return Ref(entry);
}

}
