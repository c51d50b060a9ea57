#pragma once

#include <cstdint>

#include "store/msgbase/MessageRecord.h"

namespace mailer {

// Exists while a window waits for the outcome of sending a message, and will report it to the user. Any
// thread.
class AwaitedMessage {
public:
    AwaitedMessage(std::uint32_t outbox, MessageNumber number);
    ~AwaitedMessage();
    AwaitedMessage(const AwaitedMessage&) = delete;
    AwaitedMessage& operator=(const AwaitedMessage&) = delete;

    static bool Exists(std::uint32_t outbox, MessageNumber number);

private:
    const std::uint32_t outbox_;
    const MessageNumber number_;
};

}
