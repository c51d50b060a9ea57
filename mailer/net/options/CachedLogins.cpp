#include "net/options/CachedLogins.h"

namespace mailer {

namespace {

std::chrono::minutes CacheTime(const TUser& account) {
    using namespace AccountProperty;
    return std::chrono::minutes(
        account.Get(AskPassword) && account.Get(CachePassword) ? account.Get(PasswordCacheTime) : 0);
}

}

void CachedLogins::Keep(const TUser& account, const net::Login& login) {
    if (CacheTime(account).count() <= 0) return;
    const StoreContext& context = account.Context();
    const std::lock_guard lock(mutex_);
    entries_[account.Number()] = {login.user, context.secrets.Seal(login.password), context.clock.Steady()};
}

std::optional<net::Login> CachedLogins::Find(const TUser& account) {
    const StoreContext& context = account.Context();
    const auto limit = CacheTime(account);
    const std::lock_guard lock(mutex_);
    const auto found = entries_.find(account.Number());
    if (found == entries_.end()) return std::nullopt;
    if (context.clock.Steady() - found->second.entered < limit)
        return net::Login{found->second.user, context.secrets.Open(found->second.sealedPassword).ValueOr({})};
    entries_.erase(found);
    return std::nullopt;
}

void CachedLogins::Forget(const TUser& account) {
    const std::lock_guard lock(mutex_);
    entries_.erase(account.Number());
}

}
