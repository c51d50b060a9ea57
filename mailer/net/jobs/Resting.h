#pragma once

#include "net/jobs/ConnectionCentre.h"

namespace mailer {

// Returns true for a session that stays connected and has nothing to do at the moment.
inline bool IsResting(const TMailConnectionCentreTask& job) {
    return job.IsLasting() && job.State() == JobState::Transferring && job.GetStatus().text.empty();
}

}
