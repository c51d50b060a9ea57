#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string_view>

#include "core/UserPrompts.h"
#include "store/folders/MailStore.h"

namespace mailer {

// Returns the protocol's name for the user, such as "POP3".
std::string_view ProtocolName(MailProtocol protocol);

// Gets the mail of one account. Each protocol derives its own handler. All calls are made on the main thread
// and only start work.
class TProtocolHandler {
public:
    explicit TProtocolHandler(Ref<TUser> account) : account_(std::move(account)) {}
    virtual ~TProtocolHandler() = default;

    TUser& Account() const { return *account_; }

    // Returns true if a check was started. `interactive` means that the user asked for it and is told of
    // problems.
    virtual bool CheckMail(bool interactive) = 0;
    // Lets the user choose what to do with the messages on the server.
    virtual void DispatchOnServer(bool allMessages) = 0;
    virtual void FetchByUrl(std::string_view) {}
    // Called after the account is loaded, because its folders may have changed on the server.
    virtual void RefreshFolders() {}
    // Connects if necessary, brings the tree of folders up to date with the server, and then calls `done`.
    virtual void UpdateFolders(const std::function<void(const Status&)>& done) { done({}); }
    // Connects if the settings allow it for this trigger. Returns true if a connection exists or is being
    // made.
    virtual bool ConnectOnDemand(TUser::ConnectTrigger) { return false; }
    // Returns false if the target is the folder itself or below it.
    virtual bool CanMoveFolder(const TMailFolder& folder, const TMailFolder& target) const {
        return !target.IsSelfOrBelow(folder);
    }

private:
    const Ref<TUser> account_;
};

// Finds the handler for an account's protocol.
class MailCheckers {
public:
    using Factory = std::function<std::unique_ptr<TProtocolHandler>(Ref<TUser>)>;

    explicit MailCheckers(UserPrompts& prompts) : prompts_(prompts) {}

    void Register(MailProtocol protocol, Factory factory) { factories_[protocol] = std::move(factory); }
    // Returns the account's handler, or null if its protocol has none. The handler is created on first use,
    // and again after the protocol has changed.
    TProtocolHandler* GetMailChecker(TUser& account);
    // Returns false if nothing was started: there is no handler, the account is locked or being backed up, or
    // it has no server. The user is told about the last case.
    bool CheckMail(TUser& account, bool interactive);
    // The same for the mail dispatcher.
    bool Dispatch(TUser& account, bool allMessages);
    // Call it before an account is deleted.
    void Forget(const TUser& account) { handlers_.erase(account.Number()); }

private:
    bool CheckServerSpecified(const TUser& account);

    struct Entry {
        MailProtocol protocol;
        std::unique_ptr<TProtocolHandler> handler;
    };
    UserPrompts& prompts_;
    std::map<MailProtocol, Factory> factories_;
    std::map<std::uint32_t, Entry> handlers_; // By account number.
};

}
