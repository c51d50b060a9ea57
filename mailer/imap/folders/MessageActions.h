#pragma once

#include "store/actions/ActionRegistry.h"

namespace mailer::imap {

class ImapService;

// Registers the message actions of IMAP folders, and copying from, to and between them.
//
// Flags and colours change locally at once and are done as soon as they are in the folder's stored queue.
// Copying and storing are done only when the server has confirmed them, and only then is an original deleted.
void RegisterMessageActions(const ImapService& service, ActionRegistry& actions);

}
