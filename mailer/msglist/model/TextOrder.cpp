#include "msglist/model/TextOrder.h"

#include <array>
#include <string>

#include "core/Unicode.h"
#include "msglist/model/Slices.h"

namespace mailer::msglist {
namespace {

// Each comparison with a text that has no rank reads messages.
constexpr std::size_t kMaxNewTexts = 30;
// More unknown messages than one in so many are not worth looking up.
constexpr std::size_t kKnownShare = 20;

std::uint64_t HashOf(std::string_view text) { return std::hash<std::string_view>()(text); }

}

std::size_t TextOrder::SlotOf(std::uint64_t hash) const {
    std::size_t slot = hash % slots_.size();
    while (slots_[slot].rank != 0 && slots_[slot].hash != hash) slot = (slot + 1) % slots_.size();
    return slot;
}

std::uint32_t TextOrder::RankOf(std::string_view text) const { return slots_[SlotOf(HashOf(text))].rank; }

TextOrder::TextOrder(Messages messages, const TextSource& source, const TextOf& textOf) {
    // Each slice collects the sort keys of its distinct texts, one after another.
    struct Slice {
        platform::LargeVector<char> keys;
        platform::LargeVector<std::pair<std::uint64_t, std::size_t>> texts; // hash and end of the key
        platform::LargeVector<std::uint64_t> seen;                          // an open hash table

        void Reserve(std::size_t count) {
            constexpr std::size_t kUsualKey = 48;
            keys.reserve(count * kUsualKey);
            texts.reserve(count);
            seen.resize(count * 2 + 2);
        }
        void Add(std::uint64_t hash, std::string_view text) {
            std::size_t at = hash % seen.size();
            while (seen[at] != 0 && seen[at] != hash) at = (at + 1) % seen.size();
            if (std::exchange(seen[at], hash) == hash) return;
            const std::string key = SortKey(text);
            keys.insert(keys.end(), key.begin(), key.end());
            texts.emplace_back(hash, keys.size());
        }
    };
    std::array<Slice, kMaxSlices> slices;
    platform::LargeVector<std::uint64_t> hashes(messages.size(), HashOf({}));
    const std::size_t count = SliceCount(messages.size());
    for (std::size_t slice = 0; slice < count; ++slice) slices[slice].Reserve(messages.size() / count + 2);
    slices[0].Add(HashOf({}), {});
    source.ReadAll(messages, [&](std::size_t slice, std::size_t index, const StoredTexts& stored) {
        const std::string_view text = textOf(stored);
        hashes[index] = HashOf(text);
        slices[slice].Add(hashes[index], text);
    });

    struct Distinct {
        std::string_view key;
        std::uint64_t hash;
    };
    platform::LargeVector<Distinct> distinct;
    distinct.reserve(messages.size() + 1);
    for (Slice& slice : slices) {
        slice.seen = {};
        for (std::size_t start = 0; const auto& [hash, end] : slice.texts) {
            distinct.push_back({std::string_view(slice.keys.data() + start, end - start), hash});
            start = end;
        }
    }
    std::vector<std::size_t> ends(SliceCount(distinct.size()));
    ForEachSlice(distinct.size(), [&](std::size_t slice, std::size_t first, std::size_t end) {
        std::ranges::sort(distinct.begin() + first, distinct.begin() + end, {}, &Distinct::key);
        ends[slice] = end;
    });
    for (std::size_t slice = 1; slice < ends.size(); ++slice)
        std::ranges::inplace_merge(distinct.begin(), distinct.begin() + ends[slice - 1],
                                   distinct.begin() + ends[slice], {}, &Distinct::key);

    slots_.resize(distinct.size() * 3 / 2 + 1);
    std::uint32_t rank = 0;
    for (std::size_t i = 0; i < distinct.size(); ++i) {
        if (i == 0 || distinct[i].key != distinct[i - 1].key) ++rank;
        slots_[SlotOf(distinct[i].hash)] = {distinct[i].hash, rank};
    }
    messages_.reserve(messages.size());
    for (std::size_t i = 0; i < messages.size(); ++i)
        messages_.push_back({messages[i]->Key(), messages[i]->textVersion, slots_[SlotOf(hashes[i])].rank});
}

bool TextOrder::FindRanks(Messages messages, const TextSource& source, const TextOf& textOf,
                          std::span<std::uint32_t> ranks) const {
    Entries unknown;
    std::vector<std::size_t> places;
    auto known = messages_.begin();
    for (std::size_t i = 0; i < messages.size(); ++i) {
        const ListEntry& entry = *messages[i];
        while (known != messages_.end() && known->key < entry.Key()) ++known;
        if (known != messages_.end() && known->key == entry.Key() &&
            known->textVersion == entry.textVersion) {
            ranks[i] = known->rank;
            continue;
        }
        unknown.push_back(messages[i]);
        places.push_back(i);
    }
    if (unknown.size() > kMaxNewTexts + messages.size() / kKnownShare) return false;
    source.ReadAll(unknown, [&](std::size_t, std::size_t index, const StoredTexts& stored) {
        ranks[places[index]] = RankOf(textOf(stored));
    });
    return std::ranges::count_if(places, [&](std::size_t place) { return ranks[place] == 0; }) <=
           std::ptrdiff_t{kMaxNewTexts};
}

}
