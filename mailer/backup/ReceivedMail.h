#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "backup/AccountData.h"
#include "store/accounts/ServerLists.h"
#include "store/folders/FolderHandle.h"

// Which messages on its POP3 server an account counts as received after a restore or synchronisation.
namespace mailer::backup {

using ReceivedVisitor = std::function<void(std::string_view id, std::chrono::sys_seconds received)>;
// Calls `visit` with the ids that the account's server gave the messages in a folder. What cannot be read is
// left out.
void ForEachReceived(const TUser& account, FolderHandle& folder, const ReceivedVisitor& visit);

// The lists of an account in an archive.
struct ArchivedLists {
    Origin origin = Origin::Own;
    std::string received, deletions;
    // Messages first seen up to this day may have been deleted without a note; see
    // AccountProperty::LastUnmarkedDay.
    std::int64_t lastUnmarkedDay = -1;
    // The archive and all that it holds have been restored, so what is not here was deleted before.
    bool isWhole = false;
};

enum class Settling {
    // The folders are still to be restored. One of an earlier archive may hold a message that this one
    // removes again, so what is in the folders changes no line.
    BeforeFolders,
    AfterFolders,
    // The same, but a message that is in no folder of the account is fetched again, unless the user has
    // deleted its last copy.
    LookForLosses,
};

// What the account has received stays received. From the archived lists, of which the oldest comes first, it
// takes only what is here and what the user has deleted. `folders` are the account's own. Call this on the
// job's thread.
Status SettleReceivedMail(TUser& account, const std::vector<Ref<FolderHandle>>& folders,
                          const std::vector<ArchivedLists>& archived, Settling settling);

// Removes the lines of messages whose ids are not valid here.
void DropForeignIds(ArchivedLists& archived, SharedIds shared);

// Adds the notes of what the account's rules have sent; see SentByRules.h.
Status KeepNotesOfSentMail(TUser& account, const ArchivedLists& archived);

}
