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

struct BioLogin;

struct Pop3Options {
    ConnectionOptions connection; // Its `tls` is ignored in favour of `security`.
    Security security = Security::Plain;
    LoginMethod method = LoginMethod::Password;
    Login login;
    int ntlmLevel = kNtlmVersion2Level;
    std::shared_ptr<const BioLogin> biometrics = {}; // If set, it takes the place of the password.
    // Reads the password for LoginMethod::TokenCramMd5. Without it, that method fails.
    std::function<Result<std::string>()> readTokenPassword = {};
    LoginPrompt* prompt = nullptr; // Asked if the password is missing, or refused and unconfirmed.
    bool passwordConfirmed = true; // The password has worked before, so a refusal ends the session.
    bool forceTop = false;         // Fetch whole messages with TOP, which leaves them unread on some servers.
};

// Receives the fetched messages. It is called on the session's thread, so slow work belongs elsewhere.
class Pop3Receiver {
public:
    struct Request {
        int number = 0;
        std::optional<int> lines{}; // If set, only the header and this many lines are fetched.
        std::uint64_t size = 0;     // As listed by the server.
    };

    virtual ~Pop3Receiver() = default;

    // Returns the stream for the message, or null to discard it. An error ends the session.
    virtual Result<OutputStream*> Begin(const Request& request) = 0;
    // Reports that the whole message has arrived. It must not be stored before this call. An error ends the
    // session.
    virtual Status Complete(const Request& request) = 0;
    // Reports that the server refused to send the message. The session continues.
    virtual void Refused(const Request& request, const std::string& reply) {
        (void)request;
        (void)reply;
    }

    // Returns the numbers of the messages that are now safe on disk and may be deleted on the server.
    virtual std::vector<int> TakeDeletions() { return {}; }
    virtual void Deleted(int number) { (void)number; }

    // Called before each message. Returning true skips the remaining ones.
    virtual bool ShouldStop() { return false; }
};

// One conversation with a POP3 server, from connecting to QUIT. An error ends the session; its reason has
// already been written to the account log.
//
// If the server offers pipelining, further messages are requested while one arrives. Deletions become final
// only when Quit() succeeds.
class TPopSession {
public:
    enum class Sizes { Now, Later };

    explicit TPopSession(Pop3Options options);
    ~TPopSession();

    // Connects, starts TLS if the options ask for it, and logs in.
    Status Open();
    void Abort() { connection_.Abort(); }
    // Ends WaitIdle() early. Any thread may call it.
    void Wake() { connection_.Wake(); }

    // Returns the number of messages in the mailbox.
    Result<std::size_t> CountMessages();
    // Reads the sizes and ids of all messages. If the server lacks UIDL, ids are made from the headers, which
    // are fetched with `headerLines` + 1 lines of text.
    Status ReadList(TPopMsgList& list, int headerLines = 0, Sizes sizes = Sizes::Now);
    // Reads the sizes if ReadList has left them out.
    Status ReadSizes(TPopMsgList& list);
    // Gives distinct ids to messages for which the server reports the same one. Call it after ReadList.
    Status SeparateSharedIds(TPopMsgList& list, const RetrievalHistory& history, int headerLines);
    // Fetches the headers and first lines of these messages. If the server refuses one, the record gets a
    // header that describes the refusal.
    Status ReadHeaders(TPopMsgList& list, std::span<const std::size_t> indexes, int lines);

    Status Retrieve(std::span<const Pop3Receiver::Request> requests, Pop3Receiver& receiver);

    // Waits until Wake() is called, and returns true. After `limit` it sends NOOP and returns false.
    Result<bool> WaitIdle(std::chrono::milliseconds limit);

    // Logs off. Only success confirms that the server has carried out the deletions.
    Status Quit();

private:
    struct Reply {
        bool positive = false;
        std::string text;
    };
    class Carrier;
    class HeaderReceiver;

    Status Send(std::string_view command) { return Send(command, command); }
    Status Send(std::string_view command, std::string_view logged);
    Result<Reply> ReadReply();
    // Returns a positive reply, or an error that quotes a negative one.
    Result<Reply> Command(std::string_view command);
    Result<std::string> ReadText(std::size_t limit);

    Status Greet();
    Status ReadCapabilities();
    bool Offers(std::string_view capability) const;

    Status LogIn();
    Result<Reply> TryLogin(const Login& login);
    Result<Reply> LogInApop(const Login& login);
    Result<Reply> LogInPlain(const Login& login);
    Result<Reply> LogInSasl(const LoginMechanism& mechanism, const Login& login);
    Status LogInBiometric();
    Status LogInWithToken();
    Result<std::string> ListMechanisms();
    Result<const LoginMechanism*> ChooseNtlm();

    using OnHeader = std::function<void(TPopMsgRecord&)>;
    Status FetchHeaders(TPopMsgList& list, std::span<const std::size_t> indexes, int lines,
                        const OnHeader& onHeader);
    Status MakeMissingIds(TPopMsgList& list, int headerLines);

    void LogLine(LogLevel level, const std::string& text);
    void ShowStatus(const std::string& text);
    // Logs the session's first error and returns it.
    Error Fail(Error error);
    // The same for an error that is not the connection's fault.
    Error FailLocally(Error error);

    Pop3Options options_;
    ConnectionEvents* events_;
    Connection connection_;
    std::string timeStamp_; // From the greeting, for APOP.
    std::vector<std::string> capabilities_;
    bool pipelining_ = false;
    bool hasSizes_ = false;
    bool failed_ = false;
    std::string lastCommand_, previousCommand_; // Logged if the connection breaks.
    std::size_t deleted_ = 0;
    std::size_t headerBytes_ = 0;
};

}
