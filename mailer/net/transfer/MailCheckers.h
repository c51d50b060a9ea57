#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string_view>

#include "core/UserPrompts.h"
#include "store/folders/MailStore.h"

namespace mailer {

// "POP3", "IMAP4" ...: for messages to people.
std::string_view ProtocolName(MailProtocol protocol);

// How one account gets its mail. Each protocol client derives its own; all calls are on the main thread and
// only start work.
class TProtocolHandler {
public:
    explicit TProtocolHandler(Ref<TUser> account) : account_(std::move(account)) {}
    virtual ~TProtocolHandler() = default;

    TUser& Account() const { return *account_; }

    // `interactive`: the user asked for it and hears of problems. True when a check was started.
    virtual bool CheckMail(bool interactive) = 0;
    // Lets the user choose what to do with the messages on the server.
    virtual void DispatchOnServer(bool allMessages) = 0;
    virtual void FetchByUrl(std::string_view) {}
    // The account was loaded: its folders may have changed on the server.
    virtual void RefreshFolders() {}
    // Connects when the user's settings allow it for this reason. True when there is a connection, or will
    // be.
    virtual bool ConnectOnDemand(TUser::ConnectTrigger) { return false; }
    // False for a place inside the folder itself.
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
    // Made on first use, and anew when the account's protocol changed. Null when nobody serves it.
    TProtocolHandler* GetMailChecker(TUser& account);
    // False when nothing was started: no handler, an account that is locked or being backed up, or one
    // without a server, of which the user is told.
    bool CheckMail(TUser& account, bool interactive);
    // Before an account is deleted.
    void Forget(const TUser& account) { handlers_.erase(account.Number()); }

private:
    bool CheckServerSpecified(const TUser& account);

    struct Entry {
        MailProtocol protocol;
        std::unique_ptr<TProtocolHandler> handler;
    };
    UserPrompts& prompts_;
    std::map<MailProtocol, Factory> factories_;
    std::map<std::uint32_t, Entry> handlers_; // by account number
};

}
