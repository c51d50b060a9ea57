#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "core/platform/Clock.h"
#include "net/pop3/MessageList.h"

namespace mailer::net {

// A message that is still on the server, as a list shows it to somebody who chooses what to fetch.
struct TPopMessage {
    // From the header that TOP has given.
    TPopMessage(int number, const TPopMsgRecord& record,
                const platform::Clock& clock = platform::SystemClock());

    // "Ann <ann@a.test>, bob@b.test", each address once; and the names alone.
    struct People {
        std::string text, names;
    };

    int number;
    std::uint64_t size;
    std::uint16_t flags; // those of the record
    People originators, recipients;
    std::string subject;
    std::string bareSubject; // without "Re:" and the like
    std::string messageId;
    std::optional<std::chrono::sys_seconds> date;
    std::string dateText; // of today only the time
};

}
