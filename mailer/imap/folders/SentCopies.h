#pragma once

#include "store/actions/ActionRegistry.h"

namespace mailer::imap {

class ImapService;

// Registers kDropSentCopy. Some servers put a copy of what is sent through them into Sent, which
// lacks the blind recipients. The action deletes such a copy for good, but only while the server lists
// another message with the same Message-ID that names them. Otherwise it refuses.
void RegisterSentCopies(const ImapService& service, ActionRegistry& actions);

}
