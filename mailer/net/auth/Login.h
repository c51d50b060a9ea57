#pragma once

#include <optional>
#include <string>

#include "core/Ascii.h"

namespace mailer::net {

// A user name and password. The password is wiped on destruction.
struct Login {
    std::string user;
    std::string password;

    ~Login() { Wipe(password); }
};

// Asks the user for a login that the account does not store or that the server has refused.
class LoginPrompt {
public:
    virtual ~LoginPrompt() = default;
    // Called on the session's thread. `refusal` describes why the previous attempt failed, and is empty
    // before the first one. Returns nothing if the user cancels.
    virtual std::optional<Login> AskLogin(const Login& known, const std::string& refusal) = 0;
    // Called when the server has accepted a login, whether the user has typed it or not.
    virtual void OnLoginAccepted(const Login&) {}
};

}
