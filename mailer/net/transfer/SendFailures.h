#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "store/msgbase/MessageRecord.h"

namespace mailer {

// Why a message is still in the Outbox after an attempt to send it.
struct SendFailure {
    std::string reason; // For the user. Empty if the attempt was cancelled or the message not queued.
    std::vector<std::string> refused; // The recipients that the server rejects.
    bool mayHaveArrived = false;      // Some recipients have the message, or could have it.
    // The attempt was stopped here, by the user or by the end of the program. In the latter case, the next
    // start sends the message by itself, unless a notice has already reported that it may have arrived.
    bool wasStopped = false;
};

// Returns whether a sending job has added to this memo why the message is still in the Outbox.
bool HasSendNote(std::string_view memo);

// What a sending job knows about each message that it did not send. Every such job derives from this class.
// Thread-safe.
class SendFailures {
public:
    // `jobError` is why the job has ended early, if it has. It concerns the queued messages that have no
    // failure of their own. Returns nothing if the message was not in the job's queue, or nothing is known
    // about it yet.
    std::optional<SendFailure> FindFailure(MessageNumber number, const std::string& jobError) const {
        const std::lock_guard lock(mutex_);
        if (const auto own = failures_.find(number); own != failures_.end()) return own->second;
        if (jobError.empty() || (queue_ && !queue_->contains(number))) return std::nullopt;
        return SendFailure{.reason = jobError};
    }

protected:
    // Until it is called, every message counts as queued.
    void SetQueue(std::set<MessageNumber> numbers) {
        const std::lock_guard lock(mutex_);
        queue_ = std::move(numbers);
    }
    void NoteFailure(MessageNumber number, SendFailure failure) {
        const std::lock_guard lock(mutex_);
        failures_[number] = std::move(failure);
    }
    ~SendFailures() = default;

private:
    mutable std::mutex mutex_; // Guards everything below.
    std::map<MessageNumber, SendFailure> failures_;
    std::optional<std::set<MessageNumber>> queue_;
};

}
