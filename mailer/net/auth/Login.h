#pragma once

#include <optional>
#include <string>

#include "core/Ascii.h"

namespace mailer::net {

// How an account presents itself to a server.
struct Login {
    std::string user;
    std::string password;

    ~Login() { Wipe(password); }
};

// Asked on the session's thread for a login that the account does not store or that the server has refused.
// This one knows none, so that the session ends.
class LoginPrompt {
public:
    virtual ~LoginPrompt() = default;
    virtual std::optional<Login> AskLogin(const Login& known) {
        (void)known;
        return std::nullopt;
    }
};

}
