#pragma once

#include <string_view>

namespace mailer::filters {

// Returns whether a message's line needs another ">" in a Unix mailbox: it looks like a separator, or like a
// line from which an import removes a ">". Lines that merely begin with "from" stay readable in other
// programs.
bool IsMailboxSeparator(std::string_view line);

}
