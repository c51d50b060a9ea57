#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <set>

#include "core/AccountEvents.h"
#include "core/platform/Stopwatch.h"
#include "net/auth/Login.h"
#include "store/accounts/Account.h"

namespace mailer {

// Logins that the user has typed. They are held in memory only, sealed. Thread-safe.
class CachedLogins {
public:
    // For accounts that do not store their password but cache it for some minutes. Does nothing unless the
    // account's settings ask for that.
    void Keep(const TUser& account, const net::Login& login);
    std::optional<net::Login> Find(const TUser& account);
    void Forget(const TUser& account);

    // Keeps a login until a server has accepted or refused it, because the connection may break before that.
    // `place` identifies the server and the stored login, so that no other is replaced.
    struct Typed {
        net::Login login;
        bool remember = false; // store it in the account once it is accepted
    };
    void KeepTyped(const TUser& account, const std::string& place, const Typed& typed);
    std::optional<Typed> FindTyped(const TUser& account, const std::string& place);
    void ForgetTyped(const TUser& account, const std::string& place);

    // Whether the user has cancelled the last login of the account's jobs of this kind. Such jobs then wait
    // until the user asks for them, because one that starts by itself would ask again.
    void NoteCancelled(const TUser& account, LogCategory jobs, bool isCancelled);
    bool WasCancelled(const TUser& account, LogCategory jobs);

private:
    struct Entry {
        std::string user, sealedPassword;
        platform::Stopwatch entered;
    };
    struct TypedEntry {
        std::string user, sealedPassword;
        bool remember;
    };
    std::mutex mutex_; // guards what follows
    std::map<std::uint32_t, Entry> entries_;
    std::map<std::pair<std::uint32_t, std::string>, TypedEntry> typed_;
    std::set<std::pair<std::uint32_t, LogCategory>> cancelled_;
};

}
