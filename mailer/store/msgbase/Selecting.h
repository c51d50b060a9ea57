#pragma once

#include <chrono>
#include <optional>
#include <vector>

#include "core/base/Result.h"
#include "core/tasks/SmallTask.h"
#include "store/msgbase/MessageBase.h"

// Which messages upkeep takes out of a folder. Nothing is deleted here; parked messages are never chosen.
namespace mailer {

struct PurgeLimits {
    std::optional<int> keepDays;     // received before that: goes
    std::optional<int> keepMessages; // when more are left after that: the first ones go
    bool unreadToo = false;
};

// In the order they were stored.
Result<std::vector<MessageNumber>> SelectForPurge(TUnixMsgBase& base, const PurgeLimits& limits,
                                                  std::chrono::sys_seconds now);

struct DuplicateRules {
    // Copies of one letter that reached the user by different ways have different identifiers.
    bool ignoreMessageId = false;
    bool ignoreRecipients = false; // and the Message-ID
    // For server folders: lists only duplicates with a server identifier that differs from that of the
    // message that stays. Deleting any other would delete the only copy on the server.
    bool onServer = false;

    // Reads the switches /DEDUPIGNOREMSGID and /DEDUPIGNORETOMSGID.
    static DuplicateRules FromCommandLine(std::span<const std::string> arguments);
};

// Of messages that are the same, all but one: the one that was read stays, else the first. Without a
// Message-ID to go by, only messages with the same text are the same.
//
// The updater hears how far it is and may end the search; what was found by then comes back.
Result<std::vector<MessageNumber>> SelectDuplicates(TUnixMsgBase& base, const DuplicateRules& rules = {},
                                                    TTaskUpdater* updater = nullptr);

}
