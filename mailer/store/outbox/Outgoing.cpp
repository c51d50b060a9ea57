/*
 * Decides which flag changes a message of an Outbox may undergo, and keeps a table of the messages
 * that are in use. The flag functions work on their arguments alone. Claims share one table behind
 * a mutex: Take adds an entry, WhenFree attaches callbacks to it, and Release removes it and runs
 * them. IsLockedForSending combines that table with a counter for the calling thread.
 */
#include "store/outbox/Outgoing.h"

#include <map>
#include <mutex>
#include <vector>

#include "store/outbox/SecondDelivery.h"

namespace mailer {

namespace {

using Holder = OutgoingClaim::Holder;

struct Held {
    Holder holder;
    std::vector<std::function<void()>> waiting = {};
};

struct Claims {
    std::mutex mutex; // Guards held.
    std::map<std::pair<std::uint32_t, MessageNumber>, Held> held;
};

Claims& TheClaims() {
    static Claims* claims = new Claims; // Jobs may outlive static objects.
    return *claims;
}

// A counter and not a flag, so that SettlesOutgoing objects can be nested.
thread_local int settling = 0;

}

OutgoingState GetOutgoingState(const MessageRecord& record) {
    return !record.Live()                    ? OutgoingState::Gone
           : !record.Is(MessageFlag::Parked) ? OutgoingState::Queued
           : record.Is(MessageFlag::Delayed) ? OutgoingState::Postponed
                                             : OutgoingState::Draft;
}

MessageValues RestrictOutgoing(const MessageRecord& record, MessageValues values, bool mayQueue) {
    // Clearing wins over setting, so a flag in both masks ends up cleared.
    const std::uint32_t after = (record.flags | values.setFlags) & ~values.clearFlags;
    if (after & MessageFlag::Deleted) return values;
    values.setFlags &= ~MessageFlag::Delayed;
    const bool queues = mayQueue && values.clearFlags & MessageFlag::Parked;
    if (queues) {
        values.clearFlags |= MessageFlag::Delayed;
        // If an earlier copy may have arrived, servers should recognise this one by its old date.
        if (!MayHaveArrived(record)) values.setExtendedFlags |= ExtendedFlag::NeedsNewDate;
    } else if (!record.Live() || values.setFlags & MessageFlag::Parked) {
        values.setFlags |= MessageFlag::Parked;
        values.clearFlags = (values.clearFlags & ~MessageFlag::Parked) | MessageFlag::Delayed;
    } else {
        // Neither queued nor made a draft, the message keeps its state. A request to clear Parked
        // without `mayQueue` loses that part, while its other flags still apply.
        values.clearFlags &= ~(MessageFlag::Parked | MessageFlag::Delayed);
    }
    return values;
}

void ArriveAsDraft(CopyOptions& options) {
    options.unpark = false;
    // Parked and Delayed each end up in just one mask, so the order in which the masks are applied
    // does not matter.
    options.values.setFlags = (options.values.setFlags | MessageFlag::Parked) & ~MessageFlag::Delayed;
    options.values.clearFlags = (options.values.clearFlags & ~MessageFlag::Parked) | MessageFlag::Delayed;
}

void ArriveQueued(CopyOptions& options) {
    constexpr std::uint32_t kHeld = MessageFlag::Parked | MessageFlag::Delayed;
    options.values.setFlags &= ~kHeld;
    options.values.clearFlags |= kHeld;
    options.values.setExtendedFlags |= ExtendedFlag::NeedsNewDate;
}

OutgoingClaim OutgoingClaim::Take(const FolderHandle& outbox, MessageNumber number, Holder holder) {
    OutgoingClaim claim;
    const Key key(outbox.FolderNumber(), number);
    Claims& claims = TheClaims();
    const std::lock_guard lock(claims.mutex);
    // Testing and inserting are one step under the lock, so of two threads one gets the claim.
    // Number 0 is refused because it marks an empty claim.
    if (number != 0 && claims.held.try_emplace(key, Held{holder}).second) claim.key_ = key;
    return claim;
}

bool OutgoingClaim::IsHeldBy(Holder holder, const FolderHandle& outbox, MessageNumber number) {
    Claims& claims = TheClaims();
    const std::lock_guard lock(claims.mutex);
    const auto found = claims.held.find({outbox.FolderNumber(), number});
    return found != claims.held.end() && found->second.holder == holder;
}

void OutgoingClaim::WhenFree(const FolderHandle& outbox, MessageNumber number, std::function<void()> then) {
    Claims& claims = TheClaims();
    std::unique_lock lock(claims.mutex);
    const auto found = claims.held.find({outbox.FolderNumber(), number});
    if (found != claims.held.end()) return found->second.waiting.push_back(std::move(then));
    // `then` may take a claim itself, which would deadlock if the mutex were still held.
    lock.unlock();
    then();
}

void OutgoingClaim::Release() {
    if (!*this) return;
    Claims& claims = TheClaims();
    std::unique_lock lock(claims.mutex);
    // Emptying key_ makes a second Release do nothing. Callbacks run unlocked, in the order they
    // were added, and an earlier one may claim the message again. They must not throw, because the
    // destructor calls this too.
    const auto node = claims.held.extract(std::exchange(key_, {}));
    lock.unlock();
    if (node)
        for (const auto& then : node.mapped().waiting) then();
}

SettlesOutgoing::SettlesOutgoing() { ++settling; }
SettlesOutgoing::~SettlesOutgoing() { --settling; }

bool IsLockedForSending(const FolderHandle& folder, MessageNumber number) {
    return settling == 0 && folder.IsOutbox() && OutgoingClaim::IsHeldBy(Holder::Sending, folder, number);
}

}
