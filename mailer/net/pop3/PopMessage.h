#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "core/platform/Clock.h"
#include "net/pop3/MessageList.h"

namespace mailer::net {

// A message on the server, as shown to a user who chooses what to fetch.
struct TPopMessage {
    // Parses the header in `record`.
    TPopMessage(int number, const TPopMsgRecord& record,
                const platform::Clock& clock = platform::SystemClock());

    // `text` lists each address once ("Ann <ann@a.test>, bob@b.test"), and `names` only the names.
    struct People {
        std::string text, names;
    };

    int number;
    std::uint64_t size;
    std::uint16_t flags; // See TPopMsgRecord::Flag.
    People originators, recipients;
    std::string subject;
    std::string bareSubject; // Without prefixes such as "Re:".
    std::string messageId;
    std::optional<std::chrono::sys_seconds> date;
    std::string dateText; // Only the time if the date is today.
};

}
