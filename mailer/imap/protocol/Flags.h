#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace mailer::imap {

// The system flags that a client may change. The values are stored.
namespace ImapFlag {
inline constexpr unsigned Answered = 1, Flagged = 2, Deleted = 4, Seen = 8, Draft = 16;
}

struct FlagName {
    unsigned flag;
    std::string_view name;
    // The search key for the state that few messages are in, which keeps the answer short.
    std::string_view rareKey;
    bool rareIsSet;
};
inline constexpr FlagName kFlagNames[] = {
    {ImapFlag::Answered, "\\Answered", "ANSWERED", true}, {ImapFlag::Flagged, "\\Flagged", "FLAGGED", true},
    {ImapFlag::Deleted, "\\Deleted", "DELETED", true},    {ImapFlag::Seen, "\\Seen", "UNSEEN", false},
    {ImapFlag::Draft, "\\Draft", "DRAFT", true},
};

// Returns the names separated by spaces, without parentheses.
std::string SystemFlagNames(unsigned flags);

// Colour groups are kept on the server as keywords such as "CG0000000A".
std::string ColourKeyword(std::int32_t group);
std::optional<std::int32_t> ColourOfKeyword(std::string_view keyword);

}
