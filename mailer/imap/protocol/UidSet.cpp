#include "imap/protocol/UidSet.h"

#include <algorithm>

#include "core/Ascii.h"

namespace mailer::imap {

UidSet::UidSet(std::vector<Uid> uids) {
    std::ranges::sort(uids);
    for (const Uid uid : uids) {
        if (uid == 0) continue;
        if (!ranges_.empty() && uid - ranges_.back().last <= 1)
            ranges_.back().last = uid;
        else
            ranges_.push_back({uid, uid});
    }
}

std::optional<UidSet> UidSet::Parse(std::string_view text) {
    if (text.empty()) return std::nullopt;
    UidSet set;
    for (const std::string_view item : Split(text, ',')) {
        const std::size_t colon = item.find(':');
        const auto first = ParseInteger<Uid>(item.substr(0, colon));
        const auto last = colon == item.npos ? first : ParseInteger<Uid>(item.substr(colon + 1));
        if (!first || !last || *first == 0 || *last == 0) return std::nullopt;
        set.ranges_.push_back({std::min(*first, *last), std::max(*first, *last)});
    }
    return set;
}

std::uint64_t UidSet::Count() const {
    std::uint64_t count = 0;
    for (const Range& range : ranges_) count += std::uint64_t{range.last} - range.first + 1;
    return count;
}

std::optional<std::vector<Uid>> UidSet::Expand(std::size_t limit) const {
    if (Count() > limit) return std::nullopt;
    std::vector<Uid> uids;
    for (const Range& range : ranges_)
        for (std::uint64_t uid = range.first; uid <= range.last; ++uid) uids.push_back(static_cast<Uid>(uid));
    return uids;
}

std::vector<std::string> UidSet::Texts(std::size_t maxText) const {
    std::vector<std::string> texts;
    for (const Range& range : ranges_) {
        std::string item = std::to_string(range.first);
        if (range.last != range.first) item += ":" + std::to_string(range.last);
        if (texts.empty() || texts.back().size() + item.size() >= maxText)
            texts.push_back(std::move(item));
        else
            texts.back() += "," + item;
    }
    return texts;
}

}
