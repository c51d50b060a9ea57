#pragma once

#include <algorithm>

#include "net/jobs/ConnectionCentre.h"

namespace mailer {

// Main thread.
inline bool HasBusyJobs(const ConnectionCentre& centre) {
    return std::ranges::any_of(centre.Jobs(), [](const ConnectionCentre::Job& job) { return job->IsBusy(); });
}

}
