#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string_view>
#include <vector>

#include "msglist/model/TextSource.h"

namespace mailer::msglist {

// The collation order of one text of many messages, computed once, so that sorting compares integers. It
// keeps the ranks, not the texts. Immutable.
class TextOrder {
public:
    using Messages = std::span<const Ref<const ListEntry>>;
    using TextOf = std::function<std::string_view(const StoredTexts&)>;

    // The messages must be sorted by key. One that cannot be read counts as having an empty text.
    TextOrder(Messages messages, const TextSource& source, const TextOf& textOf);

    // Returns the rank of the text, from 1 on; 0 for a text that is not in the order.
    std::uint32_t RankOf(std::string_view text) const;
    // Sets the ranks of other messages, and reads only the texts of those that are not in the order. Returns
    // false if so many texts are new that a new order is cheaper than comparing them one by one.
    bool FindRanks(Messages messages, const TextSource& source, const TextOf& textOf,
                   std::span<std::uint32_t> ranks) const;

private:
    struct Slot {
        std::uint64_t hash = 0;
        std::uint32_t rank = 0; // 0 in an unused slot
    };
    struct Message {
        MessageKey key;
        std::uint32_t textVersion, rank;
    };
    std::size_t SlotOf(std::uint64_t hash) const;

    platform::LargeVector<Slot> slots_;       // an open hash table
    platform::LargeVector<Message> messages_; // sorted by key
};

}
