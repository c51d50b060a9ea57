/*
 * Keeps three tables behind one mutex: cached logins by account number, typed logins by account
 * and place, and the kinds of jobs whose login was cancelled. Passwords are sealed on the way in
 * and opened for each lookup. No timer clears anything: an expired cached login stays until Find
 * meets it or Forget removes it.
 */
#include "net/options/CachedLogins.h"

namespace mailer {

namespace {

// Zero unless both settings are on, so a stored time of 10 minutes counts for nothing if the
// account does not ask for its password.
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
    // Replaces an earlier login and restarts its time.
    entries_.insert_or_assign(account.Number(), Entry{login.user, context.secrets.Seal(login.password),
                                                      platform::Stopwatch(context.clock)});
}

std::optional<net::Login> CachedLogins::Find(const TUser& account) {
    const StoreContext& context = account.Context();
    // Read at each lookup, so a changed setting applies to logins already held: one entered 6
    // minutes ago is dropped once the limit becomes 5.
    const auto limit = CacheTime(account);
    const std::lock_guard lock(mutex_);
    const auto found = entries_.find(account.Number());
    if (found == entries_.end()) return std::nullopt;
    // A lookup does not extend the time. A password that cannot be opened comes back empty, with
    // the user name still filled in.
    if (found->second.entered.Elapsed(context.clock) < limit)
        return net::Login{found->second.user, context.secrets.Open(found->second.sealedPassword).ValueOr({})};
    entries_.erase(found);
    return std::nullopt;
}

void CachedLogins::Forget(const TUser& account) {
    const std::lock_guard lock(mutex_);
    entries_.erase(account.Number());
}

void CachedLogins::KeepTyped(const TUser& account, const std::string& place, const Typed& typed) {
    std::string sealed = account.Context().secrets.Seal(typed.login.password);
    const std::lock_guard lock(mutex_);
    typed_[{account.Number(), place}] = {typed.login.user, std::move(sealed), typed.remember};
}

// Unlike Find, this applies no time limit and does not look at the account's cache settings.
std::optional<CachedLogins::Typed> CachedLogins::FindTyped(const TUser& account, const std::string& place) {
    const std::lock_guard lock(mutex_);
    const auto found = typed_.find({account.Number(), place});
    if (found == typed_.end()) return std::nullopt;
    const auto& [user, sealedPassword, remember] = found->second;
    return Typed{{user, account.Context().secrets.Open(sealedPassword).ValueOr({})}, remember};
}

void CachedLogins::ForgetTyped(const TUser& account, const std::string& place) {
    const std::lock_guard lock(mutex_);
    typed_.erase({account.Number(), place});
}

void CachedLogins::NoteCancelled(const TUser& account, LogCategory jobs, bool isCancelled) {
    const std::lock_guard lock(mutex_);
    if (isCancelled)
        cancelled_.emplace(account.Number(), jobs);
    else
        cancelled_.erase({account.Number(), jobs});
}

bool CachedLogins::WasCancelled(const TUser& account, LogCategory jobs) {
    const std::lock_guard lock(mutex_);
    return cancelled_.contains({account.Number(), jobs});
}

}
