#include "store/accounts/ServerLists.h"

#include "core/Ascii.h"
#include "crypto/Hash.h"
#include "store/accounts/Account.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/SentByRules.h"

namespace mailer {

namespace {

constexpr Property<std::string> kServerOfLists{33304, "ServerOfLists"};
// Identifiers of messages that were received earlier say nothing. In seconds since 1970.
constexpr Property<std::int64_t> kListsBegan{33305, "ListsBegan"};
constexpr Property<std::int64_t> kLongIdsBegan{33314, "LongIdsBegan", -1}; // -1: the same
constexpr Property<std::string> kUserOfLists{33313, "UserOfLists"};        // see GetUserKey

std::string GetServerName(const TDataContainer& settings) {
    return ToLowerAscii(Trim(settings.Get(AccountProperty::MailServer)));
}

std::string OpenUserName(const TUser& account, const TDataContainer& settings) {
    const std::string sealed = settings.Get(AccountProperty::UserName);
    const std::string user =
        sealed.empty() ? std::string() : account.Context().secrets.Open(sealed).ValueOr({});
    return std::string(Trim(user));
}

// Returns a digest of the user name without its domain, and another one of the domain if there is one.
std::string GetUserKey(const TUser& account, const TDataContainer& settings) {
    const std::string user = ToLowerAscii(OpenUserName(account, settings));
    const std::size_t at = std::min(user.find('@'), user.size());
    const auto digest = [](const std::string& text) {
        return crypto::LowerHex(crypto::Hash(crypto::HashKind::Sha256, text));
    };
    return digest(user.substr(0, at)) + (at == user.size() ? "" : " " + digest(user));
}

// Returns whether the names behind two user keys are the same, or one of them only lacks the domain.
bool MayBeSameUser(std::string_view one, std::string_view other) {
    if (one.empty() || other.empty()) return false; // An earlier version noted no user.
    if (one == other) return true;
    const std::size_t end = one.find(' '), otherEnd = other.find(' ');
    return (end == one.npos) != (otherEnd == other.npos) && one.substr(0, end) == other.substr(0, otherEnd);
}

// Returns whether the account may have identifiers of the server in these settings. Earlier versions did not
// note the server.
bool MayHaveIds(TUser& account, const TDataContainer& settings) {
    return !settings.Get(kServerOfLists).empty() ||
           (!Trim(settings.Get(AccountProperty::MailServer)).empty() && HasReceivedMail(account));
}

// Removes the identifiers from both lists, except perhaps the long ones. Those that messages have got so far
// say nothing from now on.
Status ForgetIds(TUser& account, bool sparesLongIds) {
    const auto staysReceived = [&](const std::string& line) {
        if (IsNoteOfSentMail(line, GetToday(account.Context().clock))) return true;
        const std::vector<ReceivedEntry> entries = ParseReceivedLines(line);
        return sparesLongIds && !entries.empty() && IsLongId(entries.front().uidl);
    };
    const auto staysToDelete = [&](const std::string& line) {
        // The line of an unconfirmed deletion begins with a space and a digest.
        const std::size_t id = line.starts_with(' ') ? line.find(' ', 1) : std::string::npos;
        return sparesLongIds && IsLongId(std::string_view(line).substr(id + 1));
    };
    Status done = account.DeleteFromServer().Keep(staysToDelete);
    if (done) done = account.Retrieved().Keep(staysReceived);
    if (!done) return done;
    const std::int64_t now = account.Context().clock.NowSeconds().time_since_epoch().count();
    if (!sparesLongIds)
        account.Set(kLongIdsBegan, now);
    else if (account.Get(kLongIdsBegan) < 0)
        account.Set(kLongIdsBegan, account.Get(kListsBegan));
    account.Set(kListsBegan, now);
    account.Set(AccountProperty::HasCompleteList, false);
    return {};
}

}

std::string GetIdOnServer(std::string_view id) {
    return std::string(id.substr(0, id.size() - (id.ends_with(kNoticeSuffix) ? kNoticeSuffix.size() : 0)));
}

bool IsLongId(std::string_view id) { return GetIdOnServer(id).size() >= 12; }

std::string GetServerKey(const TUser& account, const TDataContainer& settings) {
    return crypto::LowerHex(crypto::Hash(crypto::HashKind::Sha256,
                                         GetServerName(settings) + "\n" + OpenUserName(account, settings)));
}

bool NamesSameMailbox(const TUser& account, const TDataContainer& settings) {
    const TDataContainer present = account.GetSettings();
    return GetServerName(settings) == GetServerName(present) &&
           MayBeSameUser(GetUserKey(account, settings), GetUserKey(account, present));
}

std::string GetServerAndUserKey(const TUser& account) {
    const TDataContainer settings = account.GetSettings();
    return GetServerKey(account, settings) + " " + GetUserKey(account, settings);
}

std::int64_t GetLastUnmarkedDay(TUser& account) {
    using AccountProperty::LastUnmarkedDay;
    if (!account.GetSettings().HasProperty(LastUnmarkedDay.number)) {
        const bool isNew = !HasReceivedMail(account);
        account.Set(LastUnmarkedDay, isNew ? -1 : GetToday(account.Context().clock));
    }
    return account.Get(LastUnmarkedDay);
}

std::string GetServerKey(const TUser& account) { return GetServerKey(account, account.GetSettings()); }

bool HasNewServer(const TUser& account) {
    const std::string known = account.Get(kServerOfLists); // Older versions did not note the server.
    return !known.empty() && known != GetServerKey(account);
}

Result<bool> NoteServer(TUser& account, const std::function<Result<bool>()>& isSameMailbox) {
    const std::string user = GetUserKey(account, account.GetSettings());
    const bool isMarked = account.GetSettings().HasProperty(AccountProperty::LastUnmarkedDay.number);
    const bool isOther = HasNewServer(account);
    if (!isOther && isMarked && user == account.Get(kUserOfLists)) return false;
    Result<bool> isSame = false;
    if (isOther && MayBeSameUser(user, account.Get(kUserOfLists))) isSame = isSameMailbox();
    if (!isSame) return isSame;
    (void)GetLastUnmarkedDay(account);
    if (isOther)
        if (auto forgotten = ForgetIds(account, *isSame); !forgotten) return forgotten.error();
    account.Set(kServerOfLists, GetServerKey(account));
    account.Set(kUserOfLists, user);
    if (auto saved = account.SaveSettings(); !saved) return saved.error();
    return isOther;
}

void KeepServerOfLists(TUser& account, TDataContainer& settings) {
    const TDataContainer present = account.GetSettings();
    if (!MayHaveIds(account, present)) return;
    const std::string server = present.Get(kServerOfLists);
    settings.Set(kServerOfLists, server.empty() ? GetServerKey(account) : server);
    settings.Set(kUserOfLists, present.Get(kUserOfLists));
    // The messages of either may have older identifiers.
    const auto longIdsBegan = [](const TDataContainer& each) {
        const std::int64_t began = each.Get(kLongIdsBegan);
        return began < 0 ? each.Get(kListsBegan) : began;
    };
    settings.Set(kLongIdsBegan, std::max(longIdsBegan(present), longIdsBegan(settings)));
    settings.Set(kListsBegan, std::max(present.Get(kListsBegan), settings.Get(kListsBegan)));
}

Status NoteReplacedSettings(TUser& account, const TDataContainer& before) {
    if (!MayHaveIds(account, before)) return {};
    const std::string server = GetServerKey(account), user = GetUserKey(account, account.GetSettings());
    std::string serverBefore = before.Get(kServerOfLists), userBefore = before.Get(kUserOfLists);
    if (serverBefore.empty()) serverBefore = GetServerKey(account, before);
    if (userBefore.empty()) userBefore = GetUserKey(account, before);
    // Without the master password of its computer, an archive does not tell the user name.
    const bool isUserKnown = !OpenUserName(account, account.GetSettings()).empty();
    const bool mayBeSame = server == serverBefore || !isUserKnown || MayBeSameUser(user, userBefore);
    account.Set(kServerOfLists, mayBeSame ? serverBefore : server);
    account.Set(kUserOfLists, mayBeSame ? userBefore : user);
    return server == serverBefore ? Status() : ForgetIds(account, mayBeSame);
}

std::string GetMailboxKey(const TUser& account) {
    std::string server = account.Get(kServerOfLists), user = account.Get(kUserOfLists);
    if (server.empty() && !Trim(account.Get(AccountProperty::MailServer)).empty())
        server = GetServerKey(account);
    if (user.empty() && server == GetServerKey(account)) user = GetUserKey(account, account.GetSettings());
    return server.empty() ? server : server + " " + user;
}

SharedIds CompareMailboxes(std::string_view key, std::string_view otherKey) {
    if (key.empty() || otherKey.empty()) return SharedIds::Long;
    if (CutToken(key, ' ') == CutToken(otherKey, ' ')) return SharedIds::All;
    return MayBeSameUser(key, otherKey) ? SharedIds::Long : SharedIds::None;
}

bool IsShared(SharedIds shared, std::string_view id) {
    return shared == SharedIds::All || (shared == SharedIds::Long && IsLongId(id));
}

Status ExpectMailbox(TUser& account, std::string_view otherKey) {
    if (otherKey.empty() || !GetMailboxKey(account).empty()) return {};
    account.Set(kServerOfLists, std::string(CutToken(otherKey, ' ')));
    account.Set(kUserOfLists, std::string(otherKey));
    return account.SaveSettings();
}

bool IsFromThisServer(const TUser& account, std::string_view id, std::chrono::sys_seconds received) {
    std::int64_t began = IsLongId(id) ? account.Get(kLongIdsBegan) : -1;
    if (began < 0) began = account.Get(kListsBegan);
    return received.time_since_epoch().count() >= began;
}

}
