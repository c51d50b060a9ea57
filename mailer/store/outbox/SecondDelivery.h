#pragma once

#include "store/msgbase/MessageRecord.h"

namespace mailer {

// An extended flag of messages in an Outbox. Sending such a message again could deliver it twice, so the user
// is asked first. The memo explains why, but the user may change it.
inline constexpr std::uint64_t kMayHaveArrived = 1;
// The message was sent, but could not be moved to Sent. Every round of mail tries that again, unless the user
// releases the message for sending.
inline constexpr std::uint64_t kAwaitsFiling = 2;
// The message was sent, and its original in the Outbox is therefore deleted. Releasing it again removes this
// flag. Rules use the value 4, and reading confirmations 16.
inline constexpr std::uint64_t kWasSent = 8;

inline bool MayHaveArrived(const MessageRecord& record) {
    return (record.extendedFlags & kMayHaveArrived) != 0;
}
inline bool AwaitsFiling(const MessageRecord& record) {
    return (record.extendedFlags & kAwaitsFiling) != 0 && record.Live() && record.Is(MessageFlag::Parked);
}

}
