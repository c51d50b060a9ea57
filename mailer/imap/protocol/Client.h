#pragma once

#include <set>

#include "core/Ascii.h"
#include "imap/protocol/Command.h"
#include "imap/protocol/Response.h"
#include "net/Connection.h"
#include "net/auth/Login.h"
#include "net/auth/Sasl.h"

namespace mailer::imap {

// The conversation on one IMAP connection: greeting, login, and one command at a time. One thread uses it;
// only Wake and Abort may be called from others.
//
// A refused command is a Reply, not an error. After an error the connection is broken for good.
class Client final : private ResponseSource {
public:
    // Sees the untagged responses of a command. An error breaks the connection.
    using Handler = std::function<Status(const Response&)>;

    struct Options {
        net::ConnectionOptions connection;
        net::Security security = net::Security::Tls;
        net::LoginMethod method = {};
        int ntlmLevel = 3;
        // Sees every untagged response, before the command's own handler.
        Handler observer = {};
    };

    explicit Client(Options options);

    // Connects, reads the greeting, starts TLS and learns the capabilities.
    Status Open();
    // False after Open unless the server greeted with PREAUTH.
    bool IsLoggedIn() const { return isLoggedIn_; }
    // A refusal is ErrorKind::WrongKey and leaves the connection usable for another try.
    Status LogIn(const net::Login& login);
    // Returns whether the last refusal of a login expressly blames the password.
    bool IsPasswordWrong() const { return isPasswordWrong_; }
    bool Has(std::string_view capability) const { return capabilities_.contains(capability); }

    Result<Reply> Execute(const TImapRfcCommand& command, const Handler& handler = {},
                          const SectionTarget& sections = {});

    // Between these calls only WaitForNews may be called. BeginIdle returns false if the server refuses.
    Result<bool> BeginIdle();
    Status EndIdle();
    // Waits for one untagged response and passes it to the observer.
    Result<net::Connection::Waited> WaitForNews(std::chrono::milliseconds limit);
    void LogOut();

    void Wake() { connection_.Wake(); }
    void Abort() { connection_.Abort(); }
    // Why the connection is broken; nothing while it is usable.
    const std::optional<Error>& Failure() const { return failure_; }
    // Returns whether the server itself ended the connection: with BYE, or in place of a readable answer to a
    // FETCH.
    bool HasHungUp() const { return hasHungUp_; }
    std::uint64_t BytesMoved() const { return connection_.BytesRead() + connection_.BytesWritten(); }

private:
    class Carrier;

    Result<std::string_view> Peek() override;
    void Take(std::size_t count) override { connection_.Take(count); }
    void OnLine(std::string_view line) override;

    Error Break(const Error& error);
    std::string NextTag();
    Status ReadResponse(const Handler& handler = {}, const SectionTarget& sections = {});
    // Reads up to the tagged response or, if one is acceptable, a continuation request, which is named "+".
    Result<Reply> ReadReply(bool acceptsContinuation, const Handler& handler = {},
                            const SectionTarget& sections = {});
    Status SendLiteral(const TImapRfcCommand::Piece& piece);
    Status AskCapabilities();
    void NoteCapabilities();
    Result<Reply> SendLogin(const net::Login& login);
    std::string Masked(std::string_view text) const;
    void LogLine(LogLevel level, std::string text) const;

    const Options options_;
    net::Connection connection_;
    ResponseReader reader_{*this};
    Response response_;
    std::set<std::string, LessNoCase> capabilities_;
    std::optional<Error> failure_;
    std::string_view password_; // Set while logging in.
    std::string tag_;           // Of the running command; empty if there is none.
    int lastTag_ = 0;
    bool isLoggedIn_ = false, isLoggingOut_ = false, isFetching_ = false, hasHungUp_ = false,
         isPasswordWrong_ = false;
};

// Returns whether a command was refused because the server limits how much is asked of it.
bool IsThrottled(const Reply& reply);
// Returns whether a refused command may succeed later, for this or another reason.
bool IsTemporary(const Reply& reply);
// Returns the error for a NO or BAD. Its kind is Busy if the refusal is temporary.
Error Refusal(const Reply& reply);
// Returns the error of a broken connection or of a refusal.
Status Accepted(const Result<Reply>& reply);

}
