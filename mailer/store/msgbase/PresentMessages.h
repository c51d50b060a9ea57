#pragma once

#include <functional>
#include <memory>
#include <unordered_map>

#include "store/msgbase/Selecting.h"

namespace mailer {

// The messages that a base has at one moment. It recognises copies of them by the comparison of
// SelectDuplicates.
class PresentMessages {
public:
    static Result<PresentMessages> Of(TUnixMsgBase& base, const DuplicateRules& rules = {});
    // Returns whether the base already had the message, which is to be stored with this time of receipt. A
    // damaged or partly stored copy does not count, unless one of that size is on the server.
    Result<bool> Has(TUnixMsgBase& base, const std::shared_ptr<const ByteFile>& message,
                     std::chrono::sys_seconds received) const;

private:
    struct Message {
        MessageNumber number;
        std::uint32_t size;
    };

    DuplicateRules rules_;
    std::unordered_multimap<std::size_t, Message> messages_; // by the hash of what their headers say
};

}
