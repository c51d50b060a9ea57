#pragma once

#include <functional>
#include <stop_token>
#include <string>

#include "core/base/Result.h"
#include "crypto/tokens/Tokens.h"

namespace mailer {

class TDataContainer;
namespace crypto {
class SecretBox;
}

// A login's password on a smart card or a USB key.
struct TokenLogin {
    tokens::Token token;
    std::string secret; // the name under which it keeps the password
    std::string server;

    // For the login to the mailbox, and for the SMTP login with a user of its own. The names contain the user
    // and the server, so a renamed account keeps its password, and an account can have several SMTP servers.
    static TokenLogin Receiving(const TDataContainer& account, const crypto::SecretBox& secrets);
    static TokenLogin Sending(const TDataContainer& account);

    // Returns a function that reads the password, on the session's thread. It may ask for the token and its
    // PIN. The error is WrongKey if the token has no such password, Cancelled, or NoAccess.
    std::function<Result<std::string>()> Reader(std::stop_token stop) const;
};

}
