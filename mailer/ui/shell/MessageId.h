#pragma once

#include <compare>
#include <cstdint>

namespace mailer {

// Identifies a stored message while the program runs. Look it up again after any dialog or wait.
struct MessageId {
    std::uint32_t folder = 0; // TMailFolder::Number(); 0 for no message
    std::int32_t number = 0;  // the message's number in that folder

    explicit operator bool() const { return folder != 0; }
    auto operator<=>(const MessageId&) const = default;
};

}
