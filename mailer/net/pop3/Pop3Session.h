#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "net/Connection.h"
#include "net/auth/Login.h"
#include "net/auth/Sasl.h"
#include "net/pop3/MessageList.h"

namespace mailer::net {

// How an account logs in; the numbers are stored.
enum class Pop3Method : std::int32_t {
    UserPass = 0,
    Apop = 1,
    CramMd5 = 2,
    TokenCramMd5 = 3, // the answer comes from a hardware token, of which there is none here
    Ntlm = 4,
    Rpa = 5,
};

struct Pop3Options {
    ConnectionOptions connection; // `tls` follows from `security`
    Security security = Security::Plain;
    Pop3Method method = Pop3Method::UserPass;
    Login login;
    int ntlmLevel = kNtlmVersion2Level;
    LoginPrompt* prompt = nullptr; // asked when the password is missing, or refused and not confirmed yet
    bool passwordConfirmed = true; // it has worked before: one refusal ends the session
};

// Takes what a retrieval brings. Called on the session's thread, so it hands work on and returns.
class Pop3Receiver {
public:
    struct Request {
        int number = 0;
        std::optional<int> lines{}; // only the header and so many lines of the text
        std::uint64_t size = 0;     // as the server has listed it
    };

    virtual ~Pop3Receiver() = default;

    // The message begins; it goes into the stream with CR LF line ends. Null throws it away. An error ends
    // the session: the disk is full.
    virtual Result<OutputStream*> Begin(const Request& request) = 0;
    // The message has arrived whole. Only now it may be stored, and never after any other ending. An error
    // ends the session.
    virtual Status Complete(const Request& request) = 0;
    // The server does not give the message. The session goes on.
    virtual void Refused(const Request& request, const std::string& reply) {
        (void)request;
        (void)reply;
    }

    // Numbers of messages that are safe on disk and can be deleted on the server by now.
    virtual std::vector<int> TakeDeletions() { return {}; }
    virtual void Deleted(int number) { (void)number; }

    // Asked before each message.
    virtual bool ShouldStop() { return false; }
};

// One conversation with a POP3 server, from connecting to QUIT. An error means that it is over; what the
// server said stands in its text and in the account log.
//
// Where the server offers pipelining, the next messages are asked for while one arrives. Messages are deleted
// only on command, and only a well answered Quit() makes it final.
class TPopSession {
public:
    explicit TPopSession(Pop3Options options);
    ~TPopSession();

    // Connects, encrypts where the account wants it, and logs in.
    Status Open();
    void Abort() { connection_.Abort(); }
    // Ends WaitIdle() early. From any thread.
    void Wake() { connection_.Wake(); }

    // How many messages there are; a login alone is proved by it.
    Result<std::size_t> CountMessages();
    // Sizes and ids of all messages. For a server without UIDL ids are made from the headers, with so many
    // lines of the text as the account has for headers.
    Status ReadList(TPopMsgList& list, int headerLines = 0);
    // Headers with some lines of the text, for the filters and the user to choose by. A message whose header
    // the server does not give gets one that says so.
    Status ReadHeaders(TPopMsgList& list, std::span<const std::size_t> indexes, int lines);

    Status Retrieve(std::span<const Pop3Receiver::Request> requests, Pop3Receiver& receiver);
    Status Delete(std::span<const int> numbers);

    // Keeps the connection alive until it is woken or the time is over; true when woken.
    Result<bool> WaitIdle(std::chrono::milliseconds limit);

    // Says goodbye. Good only when the server has answered: then, and not before, it has deleted what it was
    // told to delete.
    Status Quit();

    std::size_t DeletedCount() const { return deleted_; }
    Connection& GetConnection() { return connection_; }

private:
    struct Reply {
        bool positive = false;
        std::string text;
    };
    class Carrier;

    Status Send(std::string_view command) { return Send(command, command); }
    Status Send(std::string_view command, std::string_view logged);
    Result<Reply> ReadReply();
    // A positive reply, or an error with what the server has said instead.
    Result<Reply> Command(std::string_view command);
    Status ReadBody(OutputStream* target);
    Result<std::string> ReadText();

    Status Greet();
    Status StartTls();
    Status ReadCapabilities();
    bool Offers(std::string_view capability) const;

    Status LogIn();
    Result<Reply> TryLogin(const Login& login);
    Result<Reply> LogInApop(const Login& login);
    Result<Reply> LogInPlain(const Login& login);
    Result<Reply> LogInSasl(SaslMethod method, const Login& login);
    Result<SaslMethod> ChooseNtlm();

    Status MakeIds(TPopMsgList& list, int headerLines);

    void Tell(LogLevel level, const std::string& text);
    void ShowStatus(const std::string& text);
    // Writes the reason into the account log once, and gives it back.
    Error Fail(Error error);

    Pop3Options options_;
    ConnectionEvents* events_;
    Connection connection_;
    std::string timeStamp_; // of the greeting, for APOP
    std::vector<std::string> capabilities_;
    bool pipelining_ = false;
    bool failed_ = false;
    std::string lastCommand_, previousCommand_; // for the log when the connection breaks
    std::size_t deleted_ = 0;
};

}
