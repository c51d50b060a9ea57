#pragma once

#include <cstddef>
#include <string>

#include "store/folders/SpecialUse.h"

namespace mailer::imap {

// Some servers keep appointments as messages. Only the name of a folder tells that, so this is never stored.
inline constexpr SpecialUse kCalendarUse{8};

// For servers that do not report special uses: what the name of a mailbox suggests, in the languages in which
// servers and other clients name them. Only the user's own top folders count, which some servers keep below
// the Inbox.
struct UsualUse {
    SpecialUse use = SpecialUse::None;
    std::size_t rank = 0; // Of several names for the same use, the most likely one has the lowest.
};
UsualUse FindUsualUse(const std::string& rawName, const std::string& delimiter);

}
