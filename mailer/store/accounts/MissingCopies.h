#pragma once

#include <string>

#include "core/Property.h"

namespace mailer::AccountProperty {

// The ids, one on each line, of messages that a restore or synchronisation lets be fetched again, and that
// had several copies. A copy in another account has lost its id. If that is deleted, it must not hide the
// message.
inline constexpr Property<std::string> MissingCopies{33313, "MissingCopies"};

}
