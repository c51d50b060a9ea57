#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/Result.h"
#include "net/auth/Login.h"
#include "net/auth/NtlmClient.h"

namespace mailer::net {

// How an account logs in to receive mail. The numbers are stored. A protocol treats those that it does not
// know as Password.
enum class LoginMethod : std::int32_t {
    Password = 0,
    Apop = 1, // POP3 only
    CramMd5 = 2,
    TokenCramMd5 = 3, // Needs a hardware token, which is not supported.
    Ntlm = 4,
    Rpa = 5,            // POP3 only
    MutualCramGost = 6, // not supported
};

enum class SaslMethod { Login, Plain, Msn, Ntlm, CramMd5, Rpa };

// Returns nothing for an unsupported mechanism.
std::optional<SaslMethod> SaslMethodOf(std::string_view name);
std::string_view NameOf(SaslMethod method);

// One login with one mechanism. Challenges and responses are raw bytes, without Base64.
class SaslExchange {
public:
    virtual ~SaslExchange() = default;
    // Returns an error of kind Invalid if the challenge is malformed.
    virtual Result<std::string> Answer(std::string_view challenge) = 0;
};
std::unique_ptr<SaslExchange> BeginSasl(SaslMethod method, const Login& login,
                                        int ntlmLevel = kNtlmVersion2Level);

// Transports a SASL exchange in a protocol's own syntax.
class SaslCarrier {
public:
    enum class Outcome { Continue, Yes, No };
    struct Reply {
        Outcome outcome = Outcome::No;
        std::string text; // The challenge in Base64 for Continue, otherwise the server's reply.
    };
    virtual ~SaslCarrier() = default;
    // Sends the line and waits for the reply. The protocol log gets `logged` instead of the line.
    virtual Result<Reply> Exchange(std::string_view line, std::string_view logged) = 0;
};

// Sends the command, such as "AUTH PLAIN", and answers challenges until the server accepts or refuses the
// login. After an error the connection is unusable.
Result<SaslCarrier::Reply> RunSasl(std::string_view command, SaslExchange& exchange, SaslCarrier& carrier);

}
