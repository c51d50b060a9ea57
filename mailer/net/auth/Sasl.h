#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "core/base/Result.h"
#include "core/base/TextId.h"
#include "net/auth/Login.h"
#include "net/auth/NtlmClient.h"

namespace mailer::net {

// How an account logs in to receive mail. The numbers are stored. A protocol treats those that it does not
// know as Password.
enum class LoginMethod : std::int32_t {
    Password = 0,
    Apop = 1, // POP3 only
    CramMd5 = 2,
    TokenCramMd5 = 3, // CRAM-MD5 with a password that is stored on a token
    Ntlm = 4,
    Rpa = 5,            // POP3 only
    MutualCramGost = 6, // not supported
};

// One login with one mechanism. Challenges and responses are raw bytes, without Base64.
class SaslExchange {
public:
    virtual ~SaslExchange() = default;
    // Returns an error of kind Invalid if the challenge is malformed.
    virtual Result<std::string> Answer(std::string_view challenge) = 0;
    // Called when the server accepts the login. Returns an error if the mechanism also proves who the server
    // is, and that is still missing.
    virtual Status CheckServer() const { return {}; }
};

enum class LoginProtocol : unsigned { Smtp = 1, Pop3 = 2, Imap = 4 };

// A mechanism that proves who the user is. To add one, write its SaslExchange and a row of the table in
// Sasl.cpp.
struct LoginMechanism {
    std::string_view name;
    LoginMethod method; // The setting that chooses it for receiving mail.
    // The password stays secret on a connection that is not encrypted.
    bool protectsPassword;
    unsigned protocols; // the LoginProtocol bits of those that may use it
    // Null for APOP, which is a command of POP3.
    std::unique_ptr<SaslExchange> (*begin)(const Login& login, int ntlmLevel);
    TextId trying;   // What SMTP logs before the login, if anything.
    TextId accepted; // What POP3 logs after it.

    bool IsFor(LoginProtocol protocol) const { return (protocols & static_cast<unsigned>(protocol)) != 0; }
};

// All mechanisms. The strongest come first.
std::span<const LoginMechanism> LoginMechanisms();
// These return null if the protocol has no such mechanism.
const LoginMechanism* FindMechanism(LoginProtocol protocol, std::string_view name);
const LoginMechanism* FindMechanism(LoginProtocol protocol, LoginMethod method);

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
