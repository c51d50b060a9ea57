#include "net/dialup/DialUpSettings.h"

#include <algorithm>

#include "core/Unicode.h"
#include "crypto/MasterKey.h"

namespace mailer::dialup {

namespace {

bool HasOwnSettings(const TUser* account) { return account && account->Get(AccountProperty::OwnConnection); }

}

DialUpSettings DialUpSettings::Of(const TUser* account, const Settings& program,
                                  const crypto::SecretBox& secrets) {
    const bool isOwn = HasOwnSettings(account);
    if (isOwn ? !account->Get(AccountProperty::UseDialUp) : program.Get<"InetConnectMode">() != kDialUpMode)
        return {};
    const TDataContainer bag = isOwn ? account->GetSettings() : program.Copy();
    const DialUpProperties& p = isOwn ? kOfAccount : kOfProgram;
    const int delay = bag.Get(p.redialDelay);
    return {.entry = bag.Get(p.entry),
            .hangsUp = bag.Get(p.hangsUp),
            .usesExisting = account && bag.Get(p.usesExisting),
            .neverDialsByItself = bag.Get(p.neverDialsByItself),
            .redialDelay = std::chrono::seconds(delay >= 1 ? delay : program.Get<"Redial delay">()),
            .attempts = std::clamp(bag.Get(p.redials), 0, 100'000) + 1,
            .login = {bag.Get(p.overridesLogin), bag.Get(p.user),
                      secrets.Open(bag.Get(p.password)).ValueOr({}), bag.Get(p.domain)}};
}

bool DialUpSettings::Names(const Entry& other) const { return FoldCase(entry) == FoldCase(other.name); }

bool DialUpSettings::IsServedBy(const std::vector<Entry>& entries) const {
    return std::ranges::any_of(
        entries, [this](const Entry& each) { return each.isUp && (usesExisting || Names(each)); });
}

Status StoreLogin(const TRasLoginData& login, TUser* account, Settings& program,
                  const crypto::SecretBox& secrets) {
    const bool isOwn = HasOwnSettings(account);
    const DialUpProperties& p = isOwn ? kOfAccount : kOfProgram;
    TDataContainer bag = isOwn ? account->GetSettings() : TDataContainer();
    bag.Set(p.overridesLogin, true);
    bag.Set(p.user, login.user);
    bag.Set(p.password, secrets.Seal(login.password));
    bag.Set(p.domain, login.domain);
    if (!isOwn) return program.Apply(bag), Status();
    account->SetSettings(bag);
    return account->SaveSettings();
}

}
