#pragma once

#include <string_view>

namespace mailer::filters {

// Returns whether a message's line needs another ">" in a Unix mailbox: it looks like a separator, or like
// one that was quoted before.
bool IsMailboxSeparator(std::string_view line);

}
