#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace mailer::imap {

using Uid = std::uint32_t; // 0 means none.

// A list of UIDs in the form that commands and response codes use: ranges, in the order written.
class UidSet {
public:
    // Servers limit the length of a command line; RFC 7162 recommends 8192 bytes in all.
    static constexpr std::size_t kMaxText = 4000;

    UidSet() = default;
    // Sorts the UIDs and drops duplicates and zeros.
    explicit UidSet(std::vector<Uid> uids);
    // Reads "1:3,7". Returns nothing for "*", 0 and malformed text. "5:3" means the same as "3:5".
    static std::optional<UidSet> Parse(std::string_view text);

    std::uint64_t Count() const;
    // Returns every UID, or nothing if there are more than `limit`.
    std::optional<std::vector<Uid>> Expand(std::size_t limit) const;
    // Returns one text for each command that the set needs. An empty set needs none.
    std::vector<std::string> Texts(std::size_t maxText = kMaxText) const;

private:
    struct Range {
        Uid first, last;
    };
    std::vector<Range> ranges_;
};

}
