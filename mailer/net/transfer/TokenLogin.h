#pragma once

#include <functional>
#include <stop_token>
#include <string>

#include "core/base/Result.h"

namespace mailer {

class TDataContainer;

// A login's password on a smart card or a USB key.
struct TokenLogin {
    std::string serial; // of the token
    std::string secret; // the name under which it keeps the password

    // For the login to the mailbox, and for the SMTP login with a user of its own. An account may have
    // several SMTP servers, so the name of that secret contains the user and the server.
    static TokenLogin Receiving(const TDataContainer& account);
    static TokenLogin Sending(const TDataContainer& account);

    // Returns a function that reads the password, on the session's thread. It may ask for the token and its
    // PIN.
    std::function<Result<std::string>()> Reader(std::stop_token stop) const;
};

}
