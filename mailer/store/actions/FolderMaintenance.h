#pragma once

#include <chrono>
#include <vector>

#include "core/tasks/SmallTask.h"
#include "store/folders/MailStore.h"

namespace mailer {

// Which messages the maintenance of folders is about. Nothing is changed here, and every thread may ask.

// All that are neither deleted nor parked.
Result<std::vector<MessageNumber>> FindMessagesToEmpty(FolderHandle& folder);
Result<std::vector<MessageNumber>> FindUnreadMessages(FolderHandle& folder);
Result<std::vector<MessageNumber>> FindMessagesToPurge(FolderHandle& folder, const PurgeLimits& limits,
                                                       std::chrono::sys_seconds now);
Result<std::vector<MessageNumber>> FindDuplicates(FolderHandle& folder, const DuplicateRules& rules = {},
                                                  TTaskUpdater* updater = nullptr);

// The same with the folder's own actions doing the work. They begin and come back; the number says how many
// messages are concerned. Main thread.
Result<int> EmptyFolder(TMailFolder& folder);
Result<int> MarkAllRead(TMailFolder& folder);
Result<int> PurgeFolder(TMailFolder& folder);
Result<int> DeleteDuplicates(TMailFolder& folder, const std::vector<MessageNumber>& duplicates);

}
