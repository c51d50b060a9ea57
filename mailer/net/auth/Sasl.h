#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/Result.h"
#include "net/auth/Login.h"
#include "net/auth/NtlmClient.h"

namespace mailer::net {

enum class SaslMethod { Login, Plain, Msn, Ntlm, CramMd5, Rpa };

// Empty for what is not known here.
std::optional<SaslMethod> SaslMethodOf(std::string_view name);
std::string_view NameOf(SaslMethod method);
// Whoever reads the conversation reads the password.
bool RevealsPassword(SaslMethod method);

// One login by one mechanism: gives an answer to each challenge. Both are raw bytes; the protocol wraps them
// in base64.
class SaslExchange {
public:
    virtual ~SaslExchange() = default;
    // An error of kind Invalid when the challenge makes no sense.
    virtual Result<std::string> Answer(std::string_view challenge) = 0;
};
std::unique_ptr<SaslExchange> BeginSasl(SaslMethod method, const Login& login,
                                        int ntlmLevel = kNtlmVersion2Level);

// How a protocol carries a login. POP3, SMTP and IMAP each have one.
class SaslCarrier {
public:
    enum class Says { Continue, Yes, No };
    struct Reply {
        Says says = Says::No;
        std::string text; // with Continue the challenge in base64, otherwise what the server has to say
    };
    virtual ~SaslCarrier() = default;
    // Sends the line and waits for the reply. `logged` is what the protocol log may show of it.
    virtual Result<Reply> Exchange(std::string_view line, std::string_view logged) = 0;
};

// Sends the command ("AUTH PLAIN") and answers the server's challenges until it says yes or no. An error
// means that the connection is of no use any more.
Result<SaslCarrier::Reply> RunSasl(std::string_view command, SaslExchange& exchange, SaslCarrier& carrier);

}
