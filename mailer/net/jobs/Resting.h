#pragma once

#include <cstdint>

#include "net/jobs/ConnectionCentre.h"

namespace mailer {

// Implemented by a session, which has no total to measure its progress against.
class ByteCounter {
public:
    // Returns the bytes sent and received so far. Any thread.
    virtual std::uint64_t GetTotalBytes() const = 0;

protected:
    ~ByteCounter() = default;
};

// Returns true for a session that stays connected and has nothing to do at the moment.
inline bool IsResting(const TMailConnectionCentreTask& job) {
    return job.IsLasting() && job.State() == JobState::Transferring && job.GetStatus().text.empty();
}

}
