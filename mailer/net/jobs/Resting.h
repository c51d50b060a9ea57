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

// Implemented by a job that may go on after it has done what the user asked for.
class LingeringJob {
public:
    // Returns whether it only waits for something that a server does by itself. Any thread.
    virtual bool IsLingering() const = 0;

protected:
    ~LingeringJob() = default;
};

// Returns true for a job that has nothing to do at the moment, such as a session that stays connected.
inline bool IsResting(const TMailConnectionCentreTask& job) {
    if (const auto* lingering = dynamic_cast<const LingeringJob*>(&job))
        return job.IsBusy() && lingering->IsLingering();
    return job.IsLasting() && job.State() == JobState::Transferring && job.GetStatus().text.empty();
}

}
