#include "store/accounts/SmtpServer.h"

#include <algorithm>

#include "core/Texts.h"
#include "store/accounts/Account.h"
#include "store/accounts/TextNames.h"
#include "store/accounts/TokenNames.h"

namespace mailer {

namespace {

constexpr std::uint32_t kFirst = TSmtpServer::kHost.number, kLast = TSmtpServer::kTokenSerial.number;

// Where an account keeps the properties of its entries. The one of its own settings has only its log-in
// there.
constexpr std::uint32_t BaseOf(int number) { return static_cast<std::uint32_t>(650000 + 30 * number); }
constexpr Property<std::int32_t> kOwnEntryLogin{
    BaseOf(TSmtpServer::kAccountsOwn) + TSmtpServer::kLogin.number, "OwnEntryLogin"};

// Calls back with every property of an entry and the account's setting that it stands for.
template <class Visitor>
void VisitOwnSettings(Visitor visit) {
    visit(TSmtpServer::kHost, AccountProperty::SmtpHost);
    visit(TSmtpServer::kSecurity, AccountProperty::SendConnection);
    visit(TSmtpServer::kPort, AccountProperty::SmtpPort);
    visit(TSmtpServer::kTlsPort, AccountProperty::SmtpTlsPort);
    visit(TSmtpServer::kAuth, AccountProperty::SmtpAuth);
    visit(TSmtpServer::kUser, AccountProperty::SmtpUser);
    visit(TSmtpServer::kPassword, AccountProperty::SmtpPassword);
    visit(TSmtpServer::kTokenUser, AccountProperty::SmtpTokenUser);
    visit(TSmtpServer::kTokenName, AccountProperty::SmtpTokenName);
    visit(TSmtpServer::kTokenSerial, AccountProperty::SmtpTokenSerial);
    visit(TSmtpServer::kBio, AccountProperty::ReceiveBioLogin);
    visit(TSmtpServer::kKeepBio, AccountProperty::SmtpBio);
    visit(TSmtpServer::kKeepBioMinutes, AccountProperty::SmtpBioCacheTime);
    visit(TSmtpServer::kPopFirst, AccountProperty::PopBeforeSmtp);
    visit(TSmtpServer::kSecureOwn, AccountProperty::SmtpSecureAuthOwn);
    visit(TSmtpServer::kSecureMailbox, AccountProperty::SmtpSecureAuthMailbox);
}

TSmtpServer::Login OwnLogin(const TDataContainer& account) {
    if (account.Get(AccountProperty::SmtpOwnLogin)) return TSmtpServer::Own;
    if (account.Get(AccountProperty::SmtpKeyTokenAuth)) return TSmtpServer::KeyToken;
    // The choice of the mailbox log-in is remembered while no log-in is wanted.
    const bool mailbox =
        account.Get(AccountProperty::SmtpAuth) || account.Get(kOwnEntryLogin) == TSmtpServer::Mailbox;
    return mailbox ? TSmtpServer::Mailbox : TSmtpServer::None;
}

}

void TSmtpServer::LoadFrom(TDataContainer& account, int number, const crypto::SecretBox& box) {
    Clear();
    if (number == kAccountsOwn) {
        VisitOwnSettings([&](const auto& mine, const auto& setting) { Set(mine, account.Get(setting)); });
        Set(kActive, true);
        Set(kLogin, OwnLogin(account));
        return;
    }
    const std::uint32_t base = BaseOf(number);
    CopyRangeFrom(account, base + kFirst, base + kLast, -static_cast<std::int64_t>(base));
    const std::string password = Get(kPassword);
    if (password.empty() || crypto::SecretBox::IsSealed(password)) return;
    Set(kPassword, box.Seal(password));
    account.SetValue(base + kPassword.number, Get(kPassword));
}

void TSmtpServer::StoreTo(TDataContainer& account, int number) const {
    if (number == kAccountsOwn) {
        VisitOwnSettings([&](const auto& mine, const auto& setting) { account.Set(setting, Get(mine)); });
        const std::int32_t login = Get(kLogin);
        account.Set(AccountProperty::SmtpOwnLogin, login == Own);
        account.Set(AccountProperty::SmtpKeyTokenAuth, login == KeyToken);
        account.Set(kOwnEntryLogin, login);
        return;
    }
    const std::uint32_t base = BaseOf(number);
    for (std::uint32_t id = kFirst; id <= kLast; ++id) account.Remove(base + id);
    account.CopyRangeFrom(*this, kFirst, kLast, base);
}

namespace {

constexpr std::int32_t kMaxServers = 1000;

std::size_t ChosenIndex(const TUser& account, std::size_t count) {
    const auto chosen = static_cast<std::size_t>(account.Get(AccountProperty::ChosenSmtpServer));
    return chosen < count ? chosen : 0;
}

}

std::vector<TSmtpServer> GetSmtpServers(TUser& account) {
    TDataContainer settings = account.GetSettings();
    std::vector<TSmtpServer> servers;
    for (int number = 0; number < std::min(settings.Get(AccountProperty::SmtpServerCount), kMaxServers);
         ++number) {
        servers.emplace_back().LoadFrom(settings, number, account.Context().secrets);
        if (servers.back().Get(TSmtpServer::kHost).empty()) servers.pop_back();
    }
    if (servers.empty())
        servers.emplace_back().LoadFrom(settings, TSmtpServer::kAccountsOwn, account.Context().secrets);
    return servers;
}

void SetSmtpServers(TUser& account, const std::vector<TSmtpServer>& servers) {
    TDataContainer settings = account.GetSettings();
    const auto count = static_cast<std::int32_t>(servers.size());
    // Entries that are dropped must not leave their passwords behind.
    for (int number = count; number < std::min(settings.Get(AccountProperty::SmtpServerCount), kMaxServers);
         ++number)
        TSmtpServer().StoreTo(settings, number);
    for (int number = 0; number < count; ++number)
        servers[static_cast<std::size_t>(number)].StoreTo(settings, number);
    settings.Set(AccountProperty::SmtpServerCount, count);
    account.SetSettings(settings);
    // The chosen entry may have a new port, security or login under the same host name.
    if (account.Get(AccountProperty::SeveralSmtpServers))
        ChooseSmtpServer(account, ChosenIndex(account, GetSmtpServers(account).size()));
}

void ChooseSmtpServer(TUser& account, std::size_t index) {
    const std::vector<TSmtpServer> servers = GetSmtpServers(account);
    if (index >= servers.size()) return;
    TDataContainer settings = account.GetSettings();
    servers[index].StoreTo(settings, TSmtpServer::kAccountsOwn);
    settings.Set(AccountProperty::ChosenSmtpServer, static_cast<std::int32_t>(index));
    account.SetSettings(settings);
}

void ApplyChosenSmtpServer(TUser& account) {
    if (!account.Get(AccountProperty::SeveralSmtpServers)) return;
    const std::vector<TSmtpServer> servers = GetSmtpServers(account);
    const std::size_t index = ChosenIndex(account, servers.size());
    if (servers[index].Get(TSmtpServer::kHost) != account.Get(AccountProperty::SmtpHost))
        ChooseSmtpServer(account, index);
}

std::string TSmtpServer::DescribeLogin() const {
    switch (Get(kLogin)) {
        case Own:
            return FormatText(NamedText::SmtpLoginOwn, Get(kUser));
        case Mailbox:
            return GetLng(NamedText::SmtpLoginMailbox);
        case KeyToken:
            return FormatText(NamedText::SmtpLoginToken, Get(kTokenUser));
        default:
            return Get(kBio) ? FormatText(NamedText::SmtpLoginBio, Get(kBioReader))
                             : GetLng(NamedText::SmtpLoginNone);
    }
}

}
