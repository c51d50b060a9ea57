#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "core/KeywordHash.h"

namespace mailer {

// The keyword hash of a name; 0 means none.
using NameId = std::uint32_t;

// The spellings of the ids, for messages and for writing definitions back.
class TIdentCache {
public:
    // Names that differ only in letter case have one id, and the first spelling is kept.
    NameId RegisterName(std::string_view name);
    bool Knows(NameId id) const { return names_.contains(id); }
    // "<unknown>" for an id that was never registered.
    std::string NameOf(NameId id) const;
    // Registers "UserDefined1", or the next number that is free.
    NameId NewUserName();

private:
    std::map<NameId, std::string> names_;
};

}
