#pragma once

#include <string>
#include <vector>

#include "core/base/Result.h"
#include "store/msgbase/MessageRecord.h"

namespace mailer {

// What an action did to each single message. Marks, deletions on servers and words to the user follow this,
// never the fact that an action was started.
struct ActionResult {
    struct Problem {
        MessageNumber number = 0;
        std::string reason; // for people
    };

    std::vector<MessageNumber> done;
    std::vector<MessageNumber>
        copies;                   // of copying and storing: the new messages' numbers, in the order of `done`
    std::vector<Problem> refused; // left alone on purpose: protected, or no longer there
    std::vector<Problem> failed;
    std::optional<Error> whole; // why nothing at all could be done
    bool stopped = false;       // the rest was never tried

    bool AllDone() const { return failed.empty() && refused.empty() && !whole && !stopped; }
    // The first reason of all, for a single line; empty when all went well.
    std::string FirstProblem() const;
};

}
