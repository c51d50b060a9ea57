#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "backup/AccountData.h"
#include "store/folders/FolderHandle.h"

// Which messages on its POP3 server an account counts as received after a restore or synchronisation.
namespace mailer::backup {

// Calls `visit` with the ids that the account's server gave the messages in a folder. What cannot be read is
// left out.
void ForEachReceived(const TUser& account, FolderHandle& folder,
                     const std::function<void(std::string_view id)>& visit);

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

// Call this after the last folder, on the job's thread. A message in the present or an archived list stays
// received only if it is in one of `folders`, the account's own, or if the user has deleted its last copy.
// Everything else is fetched again: what counts as received is deleted from the server after some days.
// `archived` begins with the oldest.
Status SettleReceivedMail(TUser& account, const std::vector<Ref<FolderHandle>>& folders,
                          const std::vector<ArchivedLists>& archived);

// Call this with the newest lists before the first folder is restored. If the program is killed afterwards,
// the next check fetches what is not here, but nothing that the user has deleted.
Status NoteDeletedMail(TUser& account, const std::vector<Ref<FolderHandle>>& folders,
                       const ArchivedLists& newest);

}
