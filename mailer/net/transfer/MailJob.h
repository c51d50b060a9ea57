#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "core/StoredFiles.h"
#include "core/platform/Clock.h"
#include "message/rfc822/AddressList.h"
#include "net/Connection.h"
#include "net/auth/Login.h"
#include "net/jobs/ConnectionCentre.h"
#include "net/options/NetworkAccess.h"
#include "store/actions/ActionRegistry.h"

namespace mailer {

class TransferRules;

// When accounts last logged in to their POP3 server: some servers take mail only from who has just done that.
// Safe from any thread.
class PopLogins {
public:
    // How long a server remembers, at least.
    static constexpr std::chrono::minutes kValid{5};

    void Note(std::uint32_t account, platform::SteadyTime now) {
        const std::lock_guard lock(mutex_);
        last_[account] = now;
    }
    bool IsValid(std::uint32_t account, platform::SteadyTime now) const {
        const std::lock_guard lock(mutex_);
        const auto found = last_.find(account);
        return found != last_.end() && now - found->second < kValid;
    }

private:
    mutable std::mutex mutex_; // guards the map
    std::map<std::uint32_t, platform::SteadyTime> last_;
};

// What the user answers when a server doesn't take an account's login.
struct LoginAnswer {
    net::Login login;
    bool remember = false; // in the account
};

// What all mail jobs share. Whoever starts them keeps it alive longer than the connection centre.
struct TransferContext {
    const platform::Clock& clock;
    StoredFiles& files;
    std::filesystem::path dataFolder = {};
    NetworkAccess network = {};
    bool pop3ForceTop = false; // Fetch whole messages with TOP instead of RETR.
    // On a job's thread; `known` lacks the password, or is what the server has refused.
    std::function<std::optional<LoginAnswer>(const TUser&, const net::Login& known)> askLogin = {};
    std::shared_ptr<PopLogins> popLogins = std::make_shared<PopLogins>();
    // New messages stand in a folder. On a job's thread.
    std::function<void(const Ref<FolderHandle>&, int count)> received = {};
    // Returns the entries of the address list with this name. Called on a job's thread.
    std::function<std::vector<std::string>(const TUser&, std::string_view name)> expandList = {};
    // Called on a job's thread when the server has taken a message for these recipients.
    std::function<void(const TUser&, const std::vector<NameAndAddress>& recipients)> delivered = {};
    // Stores and changes messages, and holds the arrival hooks.
    const ActionRegistry& actions = ActionRegistry::Local();
    // Selective download and outgoing rules. Set before the first job starts; may stay null.
    TransferRules* rules = nullptr;
};

// The common part of the network jobs of one account: what a connection needs, and where its words go.
class MailJob : public TMailConnectionCentreTask,
                protected net::ConnectionEvents,
                protected net::LoginPrompt {
public:
    MailJob(const TransferContext& context, Ref<TUser> account, LogCategory category);

protected:
    // For the account's server, with its protocol log when the user wants one ("POP", "SMTP").
    net::ConnectionOptions ConnectTo(std::string host, std::int32_t port, std::string_view protocol,
                                     std::stop_token stop);
    // How the account's stored number is meant: what is unknown protects nothing.
    static net::Security SecurityOf(std::int32_t stored);
    static constexpr std::uint64_t kMaxInMemory = 256 * 1024;
    // A file for a message on its way, never readable on the disk: in memory when it is small.
    static Result<std::shared_ptr<ByteFile>> MakeMessageFile(std::uint64_t expectedSize);

    void Log(LogLevel level, const std::string& text, LogMark mark = LogMark::None);
    // Ends the job with a reason for people.
    void Fail(const Error& error);
    // The same when no session came about: with what the user can do about it, and in the account's log.
    void FailToConnect(const Error& error);
    // The user wants this login to be remembered. The server has not seen it yet.
    virtual void KeepLogin(const net::Login& login);

    void OnLogLine(LogLevel level, const std::string& text) override { Log(level, text); }
    void OnStatus(const std::string& text) override;
    std::optional<net::Login> AskLogin(const net::Login& known) override;

    const TransferContext& context_;
    const Ref<TUser> account_;

private:
    const LogCategory category_;
};

}
