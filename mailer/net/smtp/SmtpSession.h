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

struct SmtpOptions {
    ConnectionOptions connection; // `tls` follows from `security`
    Security security = Security::Plain;
    bool authenticate = false;
    bool onlySecureMethods = false; // never a method that shows the password, not even inside TLS
    Login login;
    int ntlmLevel = kNtlmVersion2Level;
    LoginPrompt* prompt = nullptr; // asked when the user or the password is missing, or refused
    // A server may store a long message for long before it answers to its end.
    std::chrono::milliseconds storing = std::chrono::minutes(10);
};

struct SmtpMessage {
    std::string sender; // empty for reports that must not be answered
    std::vector<std::string> recipients;
    std::uint64_t size = 0;
    bool eightBit = false;       // holds bytes above 127
    bool deliveryStatus = false; // asks the server for reports of delivery
    // Opens the text from its beginning. Called again when the server takes the recipients in several groups.
    std::function<Result<std::unique_ptr<InputStream>>()> open;
};

// What has become of a message, for each recipient.
struct SmtpReport {
    enum class State {
        NotSent,   // certainly not delivered: send again
        Delivered, // the server has it: never send again
        Refused,   // the server does not take this recipient; `reply` says why
        Unknown,   // the connection broke before the server had answered to the whole text. It may have the
                   // message: only a person can decide whether it is sent again
    };
    struct Recipient {
        std::string address;
        State state = State::NotSent;
        std::string reply{};
    };

    std::vector<Recipient> recipients;
    // Why not everybody has got it. Busy: the server asks to try again later.
    std::optional<Error> problem;

    bool IsDelivered() const { return !problem; }
    std::vector<std::string> With(State state) const;
};

// One conversation with an SMTP server, from connecting to QUIT.
class TSmtpSession {
public:
    explicit TSmtpSession(SmtpOptions options);
    ~TSmtpSession();

    // Connects, encrypts where the account wants it, and logs in. A refused login does not end the session:
    // the server decides with each message what it takes. The first one that it doesn't take then ends it.
    Status Open();
    void Abort() { connection_.Abort(); }

    // A recipient whom the server refuses holds the message back from the others of the same group, so that
    // the user can correct it; only a full mailbox does not.
    SmtpReport Send(const SmtpMessage& message);
    // False when the connection is gone, and nothing more can be sent.
    bool IsAlive() const { return alive_; }

    Status Quit();

    Connection& GetConnection() { return connection_; }

private:
    struct Reply {
        int code = 0;
        std::string text;               // of the last line
        std::vector<std::string> lines; // all of them, without their codes
        bool Positive() const { return code >= 200 && code < 400; }
    };
    struct Extensions {
        bool size = false, pipelining = false, dsn = false, eightBitMime = false, utf8 = false;
        std::vector<SaslMethod> methods;
    };
    class Carrier;
    using Group = std::vector<SmtpReport::Recipient*>;

    Status Send(std::string_view command) { return Send(command, command); }
    Status Send(std::string_view command, std::string_view logged);
    Result<Reply> ReadReply();
    Result<Reply> Command(std::string_view command);

    Status Greet();
    Status SayHello();
    void ReadExtensions(const std::vector<std::string>& lines);
    Status Authenticate();
    Result<bool> TryMethods(const Login& login); // whether the server refused it

    std::string MailCommand(const SmtpMessage& message, bool first) const;
    std::string RecipientCommand(const SmtpMessage& message, const std::string& address) const;
    // Names the sender and the recipients. Gives who was accepted; who has to wait for the next group is left
    // in `open`.
    Result<Group> Address(const SmtpMessage& message, Group& open, bool first);
    Status SendText(const SmtpMessage& message, const Group& group);

    void Tell(LogLevel level, const std::string& text);
    void ShowStatus(const std::string& text);
    Error Fail(Error error);

    SmtpOptions options_;
    ConnectionEvents* events_;
    Connection connection_;
    Extensions extensions_;
    bool alive_ = false;
    bool transactionOpen_ = false; // the server has heard of a sender and no end
    std::string loginProblem_;     // why the account's login was not made; empty when all is well
    std::string lastCommand_, previousCommand_;
};

}
