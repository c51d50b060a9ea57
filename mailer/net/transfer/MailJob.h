#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "core/StoredFiles.h"
#include "core/platform/Clock.h"
#include "message/rfc822/AddressList.h"
#include "net/Connection.h"
#include "net/auth/Login.h"
#include "net/auth/Sasl.h"
#include "net/jobs/ConnectionCentre.h"
#include "net/jobs/ProgressMeter.h"
#include "net/options/CachedLogins.h"
#include "net/options/NetworkAccess.h"
#include "net/transfer/SendRequests.h"
#include "store/actions/ActionRegistry.h"

namespace mailer {

class DispatchRound;
class TransferRules;

// Records when each account last logged in to its POP3 server, for servers that require this before sending.
// Thread-safe.
class PopLogins {
public:
    // How long a server can be expected to remember a login.
    static constexpr std::chrono::minutes kValid{5};

    void Note(std::uint32_t account, platform::SteadyTime now) {
        const std::lock_guard lock(mutex_);
        last_[account] = now;
    }
    // Records that a login has failed, and whether it may succeed later without the user's help.
    void NoteFailure(std::uint32_t account, bool mayRetry) {
        const std::lock_guard lock(mutex_);
        mayRetry_[account] = mayRetry;
    }
    bool MayRetry(std::uint32_t account) const {
        const std::lock_guard lock(mutex_);
        const auto found = mayRetry_.find(account);
        return found != mayRetry_.end() && found->second;
    }
    bool IsValid(std::uint32_t account, platform::SteadyTime now) const {
        const std::lock_guard lock(mutex_);
        const auto found = last_.find(account);
        return found != last_.end() && now - found->second < kValid;
    }

private:
    mutable std::mutex mutex_; // guards the maps
    std::map<std::uint32_t, platform::SteadyTime> last_;
    std::map<std::uint32_t, bool> mayRetry_; // of the last failure
};

// An account may log in to several servers, so the login dialog shows which one asks.
struct LoginQuestion {
    const TUser& account;
    std::string task;   // The name of the job.
    std::string server; // The host that gets the login.
    // See net::LoginPrompt.
    net::Login known;
    std::string refusal;
};

// The user's answer to the login dialog.
struct LoginAnswer {
    net::Login login;
    bool remember = false; // Store the login in the account.
};

namespace SecurityDemand {
inline constexpr unsigned Signature = 4, Encryption = 8;
}

// A message that is still queued after an attempt to send it, and has certainly not arrived.
struct UnsentMessage {
    MessageNumber number = 0;
    std::string reason = {}; // Empty if the user has cancelled the attempt.
    // There was no network, or the server was away or busy, or the program ended. Otherwise the next attempt
    // would fail too, or ask the user something again.
    bool mayRetry = false;
};

// How a session with an account's POP3 server has ended, for its periodic checks.
enum class CheckEnd {
    Done,        // The server was there.
    NoServer,    // The check has failed for want of a network or server.
    OpenedByUser // It was no check: the user has looked at what is on the server.
};

// What all mail jobs share. It must outlive the connection centre's jobs.
struct TransferContext {
    const platform::Clock& clock;
    StoredFiles& files;
    std::filesystem::path dataFolder = {};
    NetworkAccess network = {};
    bool pop3ForceTop = false; // Fetch whole messages with TOP instead of RETR.
    // Asks the user for a login, on a job's thread.
    std::function<std::optional<LoginAnswer>(const LoginQuestion&)> askLogin = {};
    std::shared_ptr<PopLogins> popLogins = std::make_shared<PopLogins>();
    // Called on a job's thread after a check, with the number of new messages in each folder.
    std::function<void(const std::map<Ref<FolderHandle>, int>&)> received = {};
    // Called on a job's thread when a session with a POP3 account's server has ended, with the account's
    // number. One that the user opens is also reported when it begins.
    std::function<void(std::uint32_t account, CheckEnd)> checked = {};
    // Plays the sound of a program event, such as "AccountLogon". Called on a job's thread.
    std::function<void(std::string_view event)> playSound = {};
    // Returns the entries of the address list with this name. Called on a job's thread.
    std::function<std::vector<std::string>(const TUser&, std::string_view name)> expandList = {};
    // Called on a job's thread when the server has taken a message for these recipients.
    std::function<void(const TUser&, const std::vector<NameAndAddress>& recipients)> delivered = {};
    // Returns whether the provider of both servers puts a copy of what is sent into Sent by itself. Called on
    // a job's thread.
    std::function<bool(std::string_view smtpServer, std::string_view mailServer)> filesSentMail = {};
    std::chrono::seconds serverCopyLimit{60}; // After this, the program files its own copy.
    // Returns the bits of SecurityDemand for a recipient. Called on a job's thread.
    std::function<unsigned(std::string_view address)> getSecurityDemands = {};
    // Called on a job's thread for a queued message that lacks the protection which they demand.
    std::function<void(std::uint32_t folder, MessageNumber)> needsProtection = {};
    // Called on a job's thread with what an attempt has left in an Outbox. Returns false if it could not be
    // noted, because the program ends.
    std::function<bool(const Ref<FolderHandle>& outbox, const std::vector<UnsentMessage>&)> notSent = {};
    std::shared_ptr<SendRequests> sendRequests = std::make_shared<SendRequests>();
    // Checks a message in the form in which it is sent, on a job's thread. An error keeps it back, and one
    // of kind Refused parks it.
    std::function<Status(std::shared_ptr<const ByteFile> message, const TUser&)> checkForViruses = {};
    // Stores and changes messages, and holds the arrival hooks.
    const ActionRegistry& actions = ActionRegistry::Local();
    // Selective download and outgoing rules. Set before the first job starts; may stay null.
    TransferRules* rules = nullptr;
    // Shows the mail dispatcher, without waiting. If unset, checks fetch without asking. Called on a job's
    // thread.
    std::function<void(std::shared_ptr<DispatchRound>)> dispatch = {};
    // Opens a message that the dispatcher's user wants to see once it is stored. Called on a job's thread.
    std::function<void(std::uint32_t folder, MessageNumber)> open = {};
    std::shared_ptr<CachedLogins> cachedLogins = std::make_shared<CachedLogins>();
};

// The base of an account's network jobs. It supplies connection options, logging, progress and the login
// prompt.
class MailJob : public TMailConnectionCentreTask,
                protected net::ConnectionEvents,
                protected net::LoginPrompt {
public:
    MailJob(const TransferContext& context, Ref<TUser> account, LogCategory category);

    // Call it before the job is aborted because the user no longer wants what it does. The program's exit and
    // changes of the account abort jobs too.
    void NoteCancelled() { isCancelled_ = true; }

protected:
    bool IsCancelled() const { return isCancelled_; }
    // Returns the options for a connection of this account. `protocol` selects the protocol log ("POP",
    // "SMTP").
    net::ConnectionOptions ConnectTo(std::string host, std::int32_t port, std::string_view protocol,
                                     std::stop_token stop);
    // Converts the stored number. Unknown values mean no encryption.
    static net::Security SecurityOf(std::int32_t stored);
    // Returns whether the login for receiving mail would show the password to the network without the user's
    // consent.
    bool RevealsPassword(net::LoginProtocol protocol) const;
    // Returns the login for the mailbox, without a password if the user must be asked for it.
    net::Login MailboxLogin() const;

    void Log(LogLevel level, const std::string& text, LogMark mark = LogMark::None);
    // Ends the job with an error that has been logged already.
    void Fail(const Error& error);
    void LogAndFail(const Error& error);
    // Remembers whether the user has cancelled the login. `opened` is the result of opening the session.
    void NoteLogin(const Status& opened, const std::stop_token& stop);
    // Returns whether the next attempt would ask for the password or the token again, because the login was
    // refused or cancelled.
    static bool NeedsUser(const Error& error);
    // Like Fail, for a session that could not be opened. Adds advice for the user.
    void FailToConnect(const Error& error);
    // Returns false if the job logs in with a user and password of its own.
    virtual bool UsesMailboxLogin() const { return true; }
    // Returns the login that the user has typed for this server and that it has not judged yet.
    std::optional<net::Login> TypedLogin() const;
    // Returns the host that the job logs in to.
    virtual std::string LoginHost() const { return account_->Get(AccountProperty::MailServer); }
    // Identifies the server that the job logs in to, and its stored login.
    virtual std::string LoginPlace() const;
    static std::string DigestOf(const std::string& server, const net::Login& stored);
    // Stores a login that the server has accepted.
    virtual void KeepLogin(const net::Login& login);

    // Ends the requests for the messages in a sending job's queue. Those in `unsent` are still queued, and
    // the ones that may be sent again by themselves are noted for that.
    void SettleRequests(const Ref<FolderHandle>& outbox, const std::vector<MessageNumber>& queue,
                        std::vector<UnsentMessage> unsent);
    // For a job that has ended before it looked at the Outbox. Its messages, or all if `numbers` is empty,
    // wait for the user again.
    void DropRequests(const Ref<FolderHandle>& outbox, std::vector<MessageNumber> numbers);

    void OnLogLine(LogLevel level, const std::string& text) override { Log(level, text); }
    void OnStatus(const std::string& text) override;
    void OnGreeted() override { SetState(JobState::Connected); }
    std::optional<net::Login> AskLogin(const net::Login& known, const std::string& refusal) override;
    void OnLoginAccepted(const net::Login& login) override;

    const TransferContext& context_;
    const Ref<TUser> account_;
    ProgressMeter progress_{*this, context_.clock};
    bool usesToken_ = false; // The password of the login is on a token.

private:
    const LogCategory category_;
    std::atomic<bool> isCancelled_ = false;
};

}
