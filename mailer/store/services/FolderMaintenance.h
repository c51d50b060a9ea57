#pragma once

#include <chrono>
#include <vector>

#include "core/SmallTask.h"
#include "store/folders/MailStore.h"

namespace mailer {

// Which messages the maintenance of folders is about. Nothing is changed here, and every thread may ask.

// All that are neither deleted nor parked.
Result<std::vector<MessageNumber>> FindMessagesToEmpty(FolderHandle& folder);
Result<std::vector<MessageNumber>> FindUnreadMessages(FolderHandle& folder);
// Those older than the limit in days, then the first ones until no more than the limit in messages are left.
// Parked messages stay, and unread ones unless the limits say otherwise.
Result<std::vector<MessageNumber>> FindMessagesToPurge(FolderHandle& folder, const PurgeLimits& limits,
                                                       std::chrono::sys_seconds now);

struct DuplicateRules {
    bool ignoreMessageId = false;  // compare senders, recipients, subjects, dates and texts instead
    bool ignoreRecipients = false; // those neither
};
// All but one of each message that is there more than once: a read one stays rather than an unread one, and
// parked ones always. A message without Message-ID is the same as another only when their texts are equal.
Result<std::vector<MessageNumber>> FindDuplicates(FolderHandle& folder, const DuplicateRules& rules = {},
                                                  TTaskUpdater* updater = nullptr);

// The same with the folder's own actions doing the work. They begin and come back; the number says how many
// messages are concerned. Main thread.
Result<int> EmptyFolder(TMailFolder& folder);
Result<int> MarkAllRead(TMailFolder& folder);
Result<int> PurgeFolder(TMailFolder& folder);
Result<int> DeleteDuplicates(TMailFolder& folder, const std::vector<MessageNumber>& duplicates);

}
