#include "store/accounts/ServerLists.h"

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "crypto/Hash.h"
#include "store/accounts/Account.h"

namespace mailer {

namespace {

constexpr Property<std::string> kServerOfLists{33304, "ServerOfLists"};
constexpr Property<std::int64_t> kListsBegan{33305, "ListsBegan"}; // in seconds since 1970

}

std::string GetServerKey(const TUser& account, const TDataContainer& settings) {
    const std::string sealed = settings.Get(AccountProperty::UserName);
    const std::string user =
        sealed.empty() ? std::string() : account.Context().secrets.Open(sealed).ValueOr({});
    const std::string server(Trim(settings.Get(AccountProperty::MailServer)));
    return crypto::LowerHex(
        crypto::Hash(crypto::HashKind::Sha256, ToLowerAscii(server) + "\n" + std::string(Trim(user))));
}

std::int64_t GetLastUnmarkedDay(TUser& account) {
    using AccountProperty::LastUnmarkedDay;
    if (!account.GetSettings().HasProperty(LastUnmarkedDay.number)) {
        const std::chrono::sys_days today(ToLocal(account.Context().clock.NowSeconds()).date);
        const bool isNew = account.Retrieved().Text().ValueOr({}).empty();
        account.Set(LastUnmarkedDay, isNew ? -1 : std::int64_t(today.time_since_epoch().count()));
    }
    return account.Get(LastUnmarkedDay);
}

std::string GetServerKey(const TUser& account) { return GetServerKey(account, account.GetSettings()); }

Result<bool> NoteServer(TUser& account) {
    const std::string key = GetServerKey(account), before = account.Get(kServerOfLists);
    const bool isMarked = account.GetSettings().HasProperty(AccountProperty::LastUnmarkedDay.number);
    if (key == before && isMarked) return false;
    (void)GetLastUnmarkedDay(account);
    const bool isOther = key != before && !before.empty(); // Older versions did not note the server.
    if (isOther)
        if (auto forgotten = ForgetServer(account); !forgotten) return forgotten.error();
    account.Set(kServerOfLists, key);
    if (auto saved = account.SaveSettings(); !saved) return saved.error();
    return isOther;
}

Status ForgetServer(TUser& account) {
    const auto none = [](const std::string&) { return false; };
    for (IdList* list : {&account.DeleteFromServer(), &account.Retrieved()})
        if (auto emptied = list->Keep(none); !emptied) return emptied;
    account.Set(kListsBegan, account.Context().clock.NowSeconds().time_since_epoch().count());
    return {};
}

bool IsFromThisServer(const TUser& account, std::chrono::sys_seconds received) {
    return received.time_since_epoch().count() >= account.Get(kListsBegan);
}

}
