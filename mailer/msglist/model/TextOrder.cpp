#include "msglist/model/TextOrder.h"

#include <string>

#include "core/Unicode.h"
#include "msglist/model/Slices.h"

namespace mailer::msglist {
namespace {

std::uint64_t HashOf(std::string_view text) { return std::hash<std::string_view>()(text); }

}

std::size_t TextOrder::SlotOf(std::uint64_t hash) const {
    std::size_t slot = hash % slots_.size();
    while (slots_[slot].rank != 0 && slots_[slot].hash != hash) slot = (slot + 1) % slots_.size();
    return slot;
}

TextOrder::TextOrder(std::span<const std::string_view> texts) : slots_(texts.size() * 3 / 2 + 1) {
    struct Distinct {
        std::string_view text; // later its sort key
        std::size_t slot;
    };
    std::vector<Distinct> distinct;
    for (const std::string_view text : texts) {
        const std::uint64_t hash = HashOf(text);
        const std::size_t slot = SlotOf(hash);
        if (slots_[slot].rank == 0) distinct.push_back({text, slot});
        slots_[slot] = {hash, 1};
    }

    std::vector<std::string> keys(SliceCount(distinct.size())); // those of a slice, one after another
    std::vector<std::size_t> sliceEnds(keys.size());
    ForEachSlice(distinct.size(), [&](std::size_t slice, std::size_t first, std::size_t end) {
        std::vector<std::size_t> starts;
        for (std::size_t i = first; i < end; ++i) {
            starts.push_back(keys[slice].size());
            keys[slice] += SortKey(distinct[i].text);
        }
        std::string_view rest = keys[slice];
        for (std::size_t i = end; i-- > first; rest = rest.substr(0, starts[i - first]))
            distinct[i].text = rest.substr(starts[i - first]);
        std::ranges::sort(distinct.begin() + first, distinct.begin() + end, {}, &Distinct::text);
        sliceEnds[slice] = end;
    });
    for (std::size_t slice = 1; slice < sliceEnds.size(); ++slice)
        std::ranges::inplace_merge(distinct.begin(), distinct.begin() + sliceEnds[slice - 1],
                                   distinct.begin() + sliceEnds[slice], {}, &Distinct::text);

    std::uint32_t rank = 0;
    for (std::size_t i = 0; i < distinct.size(); ++i) {
        if (i == 0 || distinct[i].text != distinct[i - 1].text) ++rank;
        slots_[distinct[i].slot].rank = rank;
    }
}

std::vector<std::uint32_t> TextOrder::RanksOf(std::span<const std::string_view> texts) const {
    std::vector<std::uint32_t> ranks;
    ranks.reserve(texts.size());
    for (const std::string_view text : texts) ranks.push_back(slots_[SlotOf(HashOf(text))].rank);
    return ranks;
}

}
