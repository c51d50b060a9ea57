#pragma once

#include "imap/folders/ImapAccount.h"

namespace mailer::imap {

// Runs the arrival hooks on the folder's messages that await them, after fetching what the rules need. A
// message that could not be fetched keeps waiting, and the folder's last filtered UID stays below it.
// Messages below `firstNew`, or all if that is 0, may have been processed in part before.
Status FilterNewMessages(ImapAccount& account, const Mirror& mirror, MessageNumber firstNew,
                         std::stop_token stop);

}
