#pragma once

#include <string>
#include <vector>

#include "core/base/Result.h"
#include "store/msgbase/MessageBase.h"

// Keeping a folder in a second message base, and bringing it back. Messages are matched by their identity
// keys (TMailMessage::GetIdentityKey). The state of each, its flags and memo, travels as a line of text:
// TMailMessage::GetFlagLine() and the key.
namespace mailer {

struct BackupResult {
    int copied = 0;
    std::vector<std::string> states; // of all messages, sorted
};

// Adds to the target what it doesn't hold yet. The known keys, or state lines of an earlier backup, say what
// that is.
Result<BackupResult> BackupNew(TUnixMsgBase& source, TUnixMsgBase& target,
                               const std::vector<std::string>& known);
// Makes the target a copy of the source, deleted messages included. What it held before stays until the copy
// is complete.
Result<BackupResult> BackupWhole(TUnixMsgBase& source, TUnixMsgBase& target);

// Restores the message states in `states`, or those in the backup if that is empty. Copies missing messages
// back and replaces damaged texts. An error of kind Busy leaves everything as it is.
Result<int> RestoreBackup(TUnixMsgBase& base, TUnixMsgBase* backup, const std::vector<std::string>& states);

// The keys of all messages, sorted, each once.
Result<std::vector<std::string>> IdentityKeys(TUnixMsgBase& base);

}
