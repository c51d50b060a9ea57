#pragma once

#include <chrono>
#include <functional>
#include <string>

#include "core/base/Result.h"
#include "core/platform/Clock.h"

namespace mailer::net {

// The login mechanism X-BIO of POP3 and SMTP.
struct BioLogin {
    static constexpr std::string_view kMechanism = "X-BIO";

    std::string reader;
    // An accepted record is reused, from memory only, by this account's logins during that time.
    std::uint32_t account = 0;
    std::chrono::minutes keep{0};
    const platform::Clock& clock = platform::SystemClock();

    // How a session talks to its server.
    struct Dialogue {
        bool isEncrypted;
        std::function<Status(std::string_view line, std::string_view logged)> send;
        // Returns an error unless the next reply is positive.
        std::function<Status()> readReply;
        std::function<void(const std::string&)> log;
    };

    // Captures a record and logs in with it. It is never sent over an unencrypted connection.
    Status LogIn(const std::string& user, const Dialogue& dialogue) const;
};

// The error for a server that does not offer the mechanism.
Error BioNotOffered();

}
