#pragma once

namespace mailer {
class Interfaces;
}

namespace mailer::imap {

// Registers the message lists of IMAP folders, if the program has message lists. Such a list shows the local
// copy at once and has the ImapService in `interfaces` bring it up to date.
void RegisterFolderHolders(const Interfaces& interfaces);

}
