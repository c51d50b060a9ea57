#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "net/Connection.h"
#include "net/auth/Login.h"
#include "net/auth/Sasl.h"

namespace mailer::net {

struct BioLogin;

struct SmtpOptions {
    ConnectionOptions connection; // Its `tls` is ignored in favour of `security`.
    Security security = Security::Plain;
    bool authenticate = false;
    bool onlySecureMethods = false; // Never reveal the password, even inside TLS.
    bool allowsPlainLogin = false;  // The user agrees to reveal the password without TLS.
    Login login;
    int ntlmLevel = kNtlmVersion2Level;
    std::shared_ptr<const BioLogin> biometrics = {}; // If set, it takes the place of the password.
    // Reads the password from a token. If set, only CRAM-MD5 is used, and nobody is asked for another
    // password.
    std::function<Result<std::string>()> readTokenPassword = {};
    LoginPrompt* prompt = nullptr; // Asked if the login is incomplete or refused.
    // The time-out for the reply to the final dot, which may take long for a large message.
    std::chrono::milliseconds storing = std::chrono::minutes(10);
};

struct SmtpMessage {
    std::string sender; // Empty for reports that must not be answered.
    std::vector<std::string> recipients;
    std::uint64_t size = 0;
    bool eightBit = false;       // The text contains bytes above 127.
    bool deliveryStatus = false; // Request delivery status notifications.
    // Opens the text at its beginning. It is called once for each group of recipients.
    std::function<Result<std::unique_ptr<InputStream>>()> open;
};

// The outcome of sending a message, for each recipient.
struct SmtpReport {
    enum class State {
        NotSent,   // Certainly not delivered, so it is safe to send again.
        Delivered, // Accepted by the server, so it must not be sent again.
        Refused,   // The server rejects this recipient, and `reply` has the reason.
        Unknown,   // The connection broke after the final dot, so only the user can decide
                   // whether to send the message again.
    };
    struct Recipient {
        std::string address;
        State state = State::NotSent;
        std::string reply{};
    };

    std::vector<Recipient> recipients;
    // Set unless all recipients have the message. The kind Busy means a temporary refusal. It has been
    // logged.
    std::optional<Error> problem;
    // The server refuses all mail because the login has failed.
    bool needsLogin = false;

    std::vector<std::string> With(State state) const;
};

// One conversation with an SMTP server, from connecting to QUIT.
class TSmtpSession {
public:
    explicit TSmtpSession(SmtpOptions options);
    ~TSmtpSession();

    // Connects, starts TLS if the options ask for it, and logs in. A refused login does not end the session,
    // because the server may still accept mail; the first refused message then does. Errors have been logged.
    Status Open();
    void Abort() { connection_.Abort(); }

    // If the server rejects a recipient, the others in the same group do not get the message either, so that
    // the user can correct it. A full mailbox is the exception.
    SmtpReport Send(const SmtpMessage& message);
    // Returns false once nothing more can be sent.
    bool IsAlive() const { return alive_; }

    Status Quit();

private:
    struct Reply {
        int code = 0;
        std::string text;               // The text of the last line.
        std::vector<std::string> lines; // All lines, without their codes.
        bool Positive() const { return code >= 200 && code < 400; }
    };
    struct Extensions {
        bool size = false, pipelining = false, dsn = false, eightBitMime = false, utf8 = false;
        bool biometrics = false;
        std::vector<const LoginMechanism*> mechanisms;
    };
    class Carrier;
    using Group = std::vector<SmtpReport::Recipient*>;

    Status Send(std::string_view command) { return Send(command, command); }
    Status Send(std::string_view command, std::string_view logged);
    Result<Reply> ReadReply();
    Result<Reply> Command(std::string_view command);

    Status Greet();
    Status StartTls();
    Status SayHello();
    void ReadExtensions(const std::vector<std::string>& lines);
    Status LogInBiometric();
    Status LogInWithToken();
    Status Authenticate();
    Result<bool> TryMethods(const Login& login); // Returns true if the login was refused.

    std::string MailCommand(const SmtpMessage& message, bool first) const;
    std::string RecipientCommand(const SmtpMessage& message, const std::string& address) const;
    // Sends MAIL FROM and RCPT TO, and returns the accepted recipients. Those that must wait for the next
    // group remain in `open`.
    Result<Group> Address(const SmtpMessage& message, Group& open, bool first);
    Status SendText(const SmtpMessage& message, const Group& group);

    void LogLine(LogLevel level, const std::string& text);
    void ShowStatus(const std::string& text);
    // Ends the session, logs the reason once and returns it.
    Error Fail(Error error);

    SmtpOptions options_;
    ConnectionEvents* events_;
    Connection connection_;
    Extensions extensions_;
    bool alive_ = false;
    bool transactionOpen_ = false; // MAIL FROM was sent, and the transaction has not ended.
    std::string loginProblem_;     // Why the login failed. Empty if it did not.
    std::string lastCommand_, previousCommand_;
};

}
