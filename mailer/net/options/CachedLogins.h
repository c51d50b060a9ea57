#pragma once

#include <map>
#include <mutex>
#include <optional>

#include "net/auth/Login.h"
#include "store/accounts/Account.h"

namespace mailer {

// The logins of accounts that do not store their password but cache it for some minutes. They are held in
// memory only, sealed. Thread-safe.
class CachedLogins {
public:
    // Does nothing unless the account's settings ask for caching.
    void Keep(const TUser& account, const net::Login& login);
    std::optional<net::Login> Find(const TUser& account);
    void Forget(const TUser& account);

private:
    struct Entry {
        std::string user, sealedPassword;
        platform::SteadyTime entered;
    };
    std::mutex mutex_; // guards the map
    std::map<std::uint32_t, Entry> entries_;
};

}
