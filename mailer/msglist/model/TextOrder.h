#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace mailer::msglist {

// The collation order of a set of texts, computed once, so that sorting compares integers. Immutable.
class TextOrder {
public:
    explicit TextOrder(std::span<const std::string_view> texts);

    // Returns the ranks of the texts, from 1 on; 0 for a text that is not in the set.
    std::vector<std::uint32_t> RanksOf(std::span<const std::string_view> texts) const;

private:
    struct Slot {
        std::uint64_t hash = 0;
        std::uint32_t rank = 0; // 0 in an unused slot
    };
    std::size_t SlotOf(std::uint64_t hash) const;

    std::vector<Slot> slots_; // an open hash table
};

}
