#pragma once

#include <cstdint>

#include "store/msgbase/MessageBase.h"

namespace mailer {

// The quick filter of lists and virtual folders. Its bits are stored: a message must have every one that is
// set.
struct TMsgFastSearch {
    enum Bit : std::uint32_t { Unread = 1, Parked = 2, Flagged = 4, NotReplied = 8, Attachments = 16 };
    std::uint32_t bits = 0;

    bool Matches(const MessageRecord& message) const {
        const auto is = [&](Bit bit, bool has) { return (bits & bit) == 0 || has; };
        return is(Unread, message.Unread()) && is(Parked, message.Is(MessageFlag::Parked)) &&
               is(Flagged, message.Is(MessageFlag::Flagged)) &&
               is(NotReplied, !message.Is(MessageFlag::Replied)) && is(Attachments, message.HasAttachments());
    }
    RowSelection Selection() const {
        return {.accept = [search = *this](const MessageRecord& message) { return search.Matches(message); }};
    }
};

}
