#pragma once

#include <functional>
#include <utility>

#include "store/folders/FolderHandle.h"
#include "store/msgbase/MessageBase.h"

// The life of a message in an Outbox.
//
// Two flags store its state: a draft is parked, a postponed message is parked and delayed, and a queued one
// is neither. Sending deletes the message from the Outbox. A message that is refused stays queued, or is
// parked with the reason in its memo.
//
// Only a wish to send queues a message: the user's, or that of a rule, event or program that is meant to
// send. Code that carries out such a wish sets TMailMessageAction::mayQueue, or calls
// ActionRegistry::Release. All other actions go through the functions below, which leave a message as it is
// or make it a draft: whatever arrives by copying, moving, importing or undeleting, or from a server, is a
// draft.
namespace mailer {

enum class OutgoingState { Draft, Postponed, Queued, Gone };

OutgoingState GetOutgoingState(const MessageRecord& record);

// Returns `values` as far as they may be applied to this message of an Outbox. A message that is undeleted or
// parked becomes a draft, and with `mayQueue`, one that is unparked is queued. It leaves with a new date,
// unless an earlier copy may have arrived.
MessageValues RestrictOutgoing(const MessageRecord& record, MessageValues values, bool mayQueue);

// Make the copies in an Outbox drafts, or queue them to leave with a new date.
void ArriveAsDraft(CopyOptions& options);
void ArriveQueued(CopyOptions& options);
inline void ArriveAsDraft(NewMessage& message) {
    message.flags = (message.flags | MessageFlag::Parked) & ~MessageFlag::Delayed;
}

// The exclusive use of one message of an Outbox, by an editor or by the job that sends it.
//
// A claim exists only in memory, so a message whose program is killed is what it was. A message that an
// editor holds is not sent, and one that is being sent cannot be opened, changed, moved or deleted. Safe from
// any thread.
class OutgoingClaim {
public:
    enum class Holder { Editor, Sending };

    // Returns an empty claim if the message is already held.
    static OutgoingClaim Take(const FolderHandle& outbox, MessageNumber number, Holder holder);
    static bool IsHeldBy(Holder holder, const FolderHandle& outbox, MessageNumber number);
    // Calls `then` once when the message is free: at once, or later on the thread that releases it.
    static void WhenFree(const FolderHandle& outbox, MessageNumber number, std::function<void()> then);

    OutgoingClaim() = default;
    OutgoingClaim(OutgoingClaim&& other) noexcept : key_(std::exchange(other.key_, {})) {}
    OutgoingClaim& operator=(OutgoingClaim&& other) noexcept {
        if (this != &other) Release();
        key_ = std::exchange(other.key_, {});
        return *this;
    }
    ~OutgoingClaim() { Release(); }

    explicit operator bool() const { return key_.second != 0; }
    void Release();

private:
    using Key = std::pair<std::uint32_t, MessageNumber>; // folder and message
    Key key_;
};

// Lets the calling thread change messages that are being sent, because it records what became of them.
class SettlesOutgoing {
public:
    SettlesOutgoing();
    ~SettlesOutgoing();
    SettlesOutgoing(const SettlesOutgoing&) = delete;
    SettlesOutgoing& operator=(const SettlesOutgoing&) = delete;
};

// Returns true if actions of the calling thread must leave the message alone because it is being sent.
bool IsLockedForSending(const FolderHandle& folder, MessageNumber number);

}
