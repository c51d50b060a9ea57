#pragma once

#include <string>
#include <vector>

#include "core/base/Result.h"
#include "store/msgbase/MessageRecord.h"

namespace mailer {

// What an action did to each message. Once the action has ended, every message given to it is in exactly one
// of `done`, `refused` and `failed`. Flags, deletions on servers and reports to the user must follow this
// result, never the fact that an action was started.
struct ActionResult {
    struct Problem {
        MessageNumber number = 0;
        std::string reason; // For the user.
    };

    std::vector<MessageNumber> done;
    // After copying or storing: the new numbers, in the order of `done`. 0 if a server has not told it.
    std::vector<MessageNumber> copies;
    std::vector<Problem> refused; // Left alone on purpose: protected, or no longer there.
    std::vector<Problem> failed;  // Includes the messages that were never tried.
    std::optional<Error> whole;   // Why the action could not start or go on.
    bool stopped = false;         // It was cancelled, or one of its folders was deleted.

    bool AllDone() const { return failed.empty() && refused.empty() && !whole && !stopped; }
    // Returns the most important reason as one line; empty if all went well.
    std::string FirstProblem() const;
    // Call this after storing a new version of a message, and delete the old one only if it returns false.
    // Some servers keep only the first message with a Message-ID, and then the old version is the only one.
    // In another folder, the same number means another message.
    bool MustKeepOldVersion(MessageNumber old, bool isSameFolder = true) const;
};

}
