#pragma once

#include <chrono>
#include <cstdint>

#include "net/jobs/ConnectionCentre.h"

namespace mailer {

// Counts the bytes that a job transfers, and publishes them in its status together with the speed and the
// time left. Only the job's own thread may use it.
class ProgressMeter {
public:
    // Progress is normally published no more often than this.
    static constexpr std::chrono::milliseconds kInterval{250};

    ProgressMeter(TMailConnectionCentreTask& job, const platform::Clock& clock) : job_(job), clock_(clock) {}

    void Expect(std::size_t messages, std::uint64_t bytes);
    // `expected` is the share of the total that the message had, and `size` what it turned out to be.
    // Returns false if the change was not published, because small messages follow each other too quickly.
    bool BeginMessage(std::uint64_t expected, std::uint64_t size);
    // Bytes beyond the message's size are not counted.
    void Advance(std::uint64_t bytes);
    // Counts the whole message as done, also if it failed.
    void EndMessage();

private:
    void Publish();

    TMailConnectionCentreTask& job_;
    const platform::Clock& clock_;
    platform::SteadyTime started_{}, published_{};
    std::uint64_t total_ = 0, earlier_ = 0, currentDone_ = 0, currentSize_ = 0;
    std::uint32_t count_ = 0, current_ = 0;
};

}
