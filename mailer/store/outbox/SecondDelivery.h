#pragma once

#include "store/msgbase/MessageRecord.h"

namespace mailer {

// An extended flag of messages in an Outbox. Sending such a message again could deliver it twice, so the user
// is asked first. The memo explains why, but the user may change it.
inline constexpr std::uint64_t kMayHaveArrived = 1;

inline bool MayHaveArrived(const MessageRecord& record) {
    return (record.extendedFlags & kMayHaveArrived) != 0;
}

}
