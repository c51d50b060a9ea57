#include "store/accounts/ServerLists.h"

#include "core/Ascii.h"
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

std::string GetServerKey(const TUser& account) { return GetServerKey(account, account.GetSettings()); }

Result<bool> NoteServer(TUser& account) {
    const std::string key = GetServerKey(account), before = account.Get(kServerOfLists);
    if (key == before) return false;
    const bool isOther = !before.empty(); // Older versions did not note the server.
    if (isOther) {
        const auto none = [](const std::string&) { return false; };
        for (IdList* list : {&account.DeleteFromServer(), &account.Retrieved()})
            if (auto emptied = list->Keep(none); !emptied) return emptied.error();
        account.Set(kListsBegan, account.Context().clock.NowSeconds().time_since_epoch().count());
    }
    account.Set(kServerOfLists, key);
    if (auto saved = account.SaveSettings(); !saved) return saved.error();
    return isOther;
}

bool IsFromThisServer(const TUser& account, std::chrono::sys_seconds received) {
    return received.time_since_epoch().count() >= account.Get(kListsBegan);
}

}
