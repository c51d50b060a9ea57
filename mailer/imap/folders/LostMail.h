#pragma once

#include "imap/folders/ImapAccount.h"

namespace mailer::imap {

// A setting of the account: when it got its present server, the user had the old one's mail copied. So
// nothing of that mail is kept again.
inline constexpr Property<bool> kHasOldMailCopies{1462, "HasOldMailCopies"};

// Creates the mailbox of a folder again if the server has lost it. What the folder holds may be only on this
// computer then, so it moves to a local folder first. Returns whether the mailbox was created; if not, the
// folder is unchanged. Not for the main thread.
Result<bool> CreateLostMailbox(TImapThread& connection, ImapAccount& account, TImapFolderWatcher& lost);

// Call this when the mailbox of a folder has been listed, or is missing. If it is a new one, and has taken
// the place of an Outbox or of a folder that was missing, what it lacks moves to a local folder. Unsent
// messages become drafts. Not for the main thread.
void KeepLostMail(ImapAccount& account, TImapFolderWatcher& mirror);

}
