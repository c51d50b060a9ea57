#pragma once

#include "imap/folders/ImapAccount.h"

namespace mailer::imap {

// Creates the mailbox of a folder again if the server has lost it. What the folder holds may be only on this
// computer then, so it moves to a local folder first. Returns whether the mailbox was created; if not, the
// folder is unchanged. Not for the main thread.
Result<bool> CreateLostMailbox(TImapThread& connection, ImapAccount& account, TImapFolderWatcher& lost);

// Call this when the mailbox of an Outbox has been listed. If it had replaced another one, the messages that
// it lacks move to a local folder, as drafts. Not for the main thread.
void KeepUnsentMail(ImapAccount& account, TImapFolderWatcher& outbox);

}
