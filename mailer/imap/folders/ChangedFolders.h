#pragma once

#include <stop_token>

#include "imap/folders/ImapAccount.h"

namespace mailer::imap {

// Lists the folders that have got messages since their last listing, if the account is connected. Waits for
// that, but not long. Not for the main thread.
void ListChangedFolders(ImapAccount& account, std::stop_token stop);

}
