/*
 * Reads two flags of a message record; the second counts only while the record is live and parked.
 */
#pragma once

#include "store/msgbase/MessageRecord.h"

namespace mailer {

inline bool MayHaveArrived(const MessageRecord& record) {
    return (record.extendedFlags & ExtendedFlag::MayHaveArrived) != 0;
}
inline bool AwaitsFiling(const MessageRecord& record) {
    return (record.extendedFlags & ExtendedFlag::AwaitsFiling) != 0 && record.Live() &&
           record.Is(MessageFlag::Parked);
}

}
