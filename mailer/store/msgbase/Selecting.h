#pragma once

#include <chrono>
#include <optional>
#include <vector>

#include "core/base/Result.h"
#include "core/tasks/SmallTask.h"
#include "store/msgbase/MessageBase.h"

// Chooses the messages that maintenance removes. Nothing is deleted here, and parked messages are never
// chosen.
namespace mailer {

// Which messages are the oldest if there are too many.
enum class PurgeOrder {
    ByAge,     // Those received first. Old mail may be stored after newer messages: it was restored or moved.
    ByArrival, // Those that came into this folder first.
};

struct PurgeLimits {
    std::optional<int> keepDays;     // Messages received earlier are purged.
    std::optional<int> keepMessages; // If more remain after that, the oldest are purged.
    bool unreadToo = false;
    PurgeOrder order = PurgeOrder::ByAge;
    // A server folder is listed newest first, so the UIDs tell what came first. The ids of a POP3 server may
    // look like UIDs, but tell nothing.
    bool isOnServer = false;
    std::chrono::sys_seconds folderMoved{}; // Into the Trash or back. What it held came here then.
};

// Returns the numbers in the order the messages were stored.
Result<std::vector<MessageNumber>> SelectForPurge(TUnixMsgBase& base, const PurgeLimits& limits,
                                                  std::chrono::sys_seconds now);

struct DuplicateRules {
    // Copies of one message that arrived by different routes have different Message-IDs.
    bool ignoreMessageId = false;
    bool ignoreRecipients = false; // This also ignores the Message-ID.
    // For server folders: lists only duplicates with a server identifier that differs from that of the
    // message that stays. Deleting any other would delete the only copy on the server.
    bool onServer = false;

    // Reads the switches /DEDUPIGNOREMSGID and /DEDUPIGNORETOMSGID.
    static DuplicateRules FromCommandLine(std::span<const std::string> arguments);
};

// Returns all but one of each group of equal messages. A read one is kept, otherwise the first. Messages are
// equal only if their bodies are. If a body is not here, equal subjects and Message-IDs must do.
//
// The updater may stop the search; the list is then empty.
Result<std::vector<MessageNumber>> SelectDuplicates(TUnixMsgBase& base, const DuplicateRules& rules = {},
                                                    TTaskUpdater* updater = nullptr);

}
