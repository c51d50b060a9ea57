/*
 * Turns a job's byte counts into the progress figures of its status. Expect() sets an estimated
 * total, BeginMessage() swaps a message's estimated share for its real size, and Advance() and
 * EndMessage() move the count within it. Publish() computes speed and time left from the bytes
 * done since the first message began.
 */
#include "net/jobs/ProgressMeter.h"

#include <algorithm>

namespace mailer {

void ProgressMeter::Expect(std::size_t messages, std::uint64_t bytes) {
    count_ = static_cast<std::uint32_t>(messages);
    total_ = bytes;
    Publish();
}

bool ProgressMeter::BeginMessage(std::uint64_t expected, std::uint64_t size) {
    if (current_++ == 0) started_ = clock_.Steady();
    // The subtraction is capped, so an estimate above the total cannot wrap the unsigned value.
    total_ = total_ - std::min(total_, expected) + size;
    // The previous message counts in full, however far Advance() got.
    earlier_ += currentSize_;
    currentSize_ = size;
    currentDone_ = 0;
    constexpr std::uint64_t kSmallMessage = 64 * 1024;
    const bool due = current_ == 1 || current_ >= count_ || size > kSmallMessage ||
                     clock_.Steady() - published_ >= kInterval;
    if (due) Publish();
    return due;
}

void ProgressMeter::Advance(std::uint64_t bytes) {
    currentDone_ = std::min(currentSize_, currentDone_ + bytes);
    if (clock_.Steady() - published_ >= kInterval) Publish();
}

void ProgressMeter::EndMessage() {
    Advance(currentSize_);
    if (current_ >= count_) Publish();
}

void ProgressMeter::Publish() {
    published_ = clock_.Steady();
    const std::uint64_t done = std::min(total_, earlier_ + currentDone_);
    const auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(published_ - started_).count();
    const std::uint64_t speed = elapsed > 0 ? done * 1000 / static_cast<std::uint64_t>(elapsed) : 0;
    job_.SetStatus([&](TMailConnectionCentreTask::JobStatus& status) {
        status.count = count_;
        status.messages = current_;
        status.total = total_;
        status.done = done;
        status.currentSize = currentSize_;
        status.currentDone = currentDone_;
        // Without a measurable speed the earlier figures stay, and the division below is avoided.
        if (speed == 0) return;
        status.bytesPerSecond = speed;
        status.timeLeft = std::chrono::seconds((total_ - done) / speed);
    });
}

}
