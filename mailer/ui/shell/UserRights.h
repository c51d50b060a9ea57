#pragma once

#include <bitset>
#include <cstdint>

#include "ui/shell/Interfaces.h"

namespace mailer {

// What a person who logged on with user rights may not do.
enum class Restriction {
    User = 30, // Set for every log-on with user rights. The others count only together with this one.
    Transport = 31,
    Folders = 32,
    Attachments = 33,
    SortingOffice = 34,
    Preferences = 42,
    MessageList = 68,
    Editor = 69,
    Charsets = 70,
    HotKeys = 71,
    Shortcuts = 72,
};

// The rights of the log-on. Find them through Services::interfaces; if they are absent, nothing is
// restricted.
struct UserRights {
    std::bitset<104> bits;
    std::uint32_t account = 0; // The number of the account that logged on; 0 for a group.

    void Add(Restriction restriction) { bits.set(std::size_t(restriction)); }
    bool Has(Restriction restriction) const {
        return bits[std::size_t(Restriction::User)] && bits[std::size_t(restriction)];
    }
};

inline bool IsRestricted(const Interfaces& interfaces, Restriction restriction) {
    const UserRights* rights = interfaces.Find<UserRights>();
    return rights && rights->Has(restriction);
}

}
