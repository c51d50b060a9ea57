#include <algorithm>

#include "app/switches/Switches.h"
#include "app/switches/TextNames.h"
#include "core/Ascii.h"
#include "core/NameTable.h"
#include "core/Texts.h"
#include "core/platform/File.h"
#include "core/platform/RequestQueue.h"
#include "core/platform/TimeLimit.h"
#include "net/ui/MailService.h"
#include "store/accounts/ServerLists.h"
#include "store/folders/MailStore.h"
#include "ui/shell/Services.h"
#include "ui/shell/UserRights.h"

namespace mailer {
namespace {

using namespace AccountProperty;
using Keys = SwitchItems::Keys;

constexpr std::chrono::seconds kListingPatience{10};
constexpr int kDefaultCheckMinutes = 15, kHighestPort = 65535, kSubmissionPort = 587;
constexpr auto kAnswers = MakeNameTable<bool>({{"YES", true},
                                               {"TRUE", true},
                                               {"ON", true},
                                               {"1", true},
                                               {"NO", false},
                                               {"FALSE", false},
                                               {"OFF", false},
                                               {"0", false}});

// Collects the changes that the items ask for, so that nothing is changed if one of them is wrong.
class AccountChanges {
public:
    AccountChanges(const SwitchItems& items, bool isNew) : items_(items), isNew_(isNew) {}

    Status Read();
    void ApplyTo(TUser& account) const {
        for (const auto& change : changes_) change(account);
        if (account.Get(PeriodicCheck) && account.Get(CheckPeriod) == 0)
            account.Set(CheckPeriod, kDefaultCheckMinutes);
    }

private:
    template <class T>
    void Set(const Property<T>& property, std::type_identity_t<T> value) {
        changes_.push_back([&property, value](TUser& account) { account.Set(property, value); });
    }
    void SetSecret(const Property<std::string>& property, const std::optional<std::string>& value) {
        if (value)
            changes_.push_back([&property, value](TUser& account) { account.SetSecret(property, *value); });
    }
    void Text(Keys keys, const Property<std::string>& property) {
        if (const auto value = items_.Find(keys)) Set(property, *value);
    }
    void Flag(Keys keys, const Property<bool>& property) {
        if (items_.Has(keys)) Set(property, true);
    }
    void YesNo(Keys keys, const Property<bool>& property) {
        if (const auto answer = kAnswers.Find(ToUpperAscii(Trim(items_.Get(keys))))) Set(property, *answer);
    }
    void Limit(Keys keys, int least, const Property<bool>& isOn, const Property<std::int32_t>& limit) {
        if (items_.Number(keys).value_or(0) < least) return;
        Set(isOn, true);
        Set(limit, *items_.Number(keys));
    }
    void Template(Keys keys, const Property<std::string>& property) {
        if (!items_.Has(keys)) return;
        const Result<std::string> text = items_.FileText(keys);
        text ? Set(property, *text) : void(status_ = text.error());
    }
    void Password(Keys keys, std::string_view fileKey, const Property<std::string>& property) {
        const auto password = items_.Password(keys, fileKey);
        password ? SetSecret(property, *password) : void(status_ = password.error());
    }
    // A new account uses TLS from the start of a connection, which the standard plain ports do not offer.
    // `security` is null for the protocol that the account does not use.
    void Port(Keys keys, const Property<std::int32_t>& plain, const Property<std::int32_t>& tls,
              const Property<std::int32_t>* security) {
        const int port = items_.Number(keys).value_or(0);
        if (port <= 0 || port > kHighestPort) return;
        Set(plain, port);
        if (port != TDataContainer().Get(plain) && port != kSubmissionPort)
            Set(tls, port);
        else if (isNew_ && security)
            Set(*security, static_cast<std::int32_t>(ConnectionSecurity::StartTls));
    }

    const SwitchItems& items_;
    const bool isNew_;
    std::vector<std::function<void(TUser&)>> changes_;
    Status status_;
};

Status AccountChanges::Read() {
    const bool isImap = items_.Has({"IMAP", "IMAP4"});
    Text({"IN", "INSRV", "INSERVER", "MAILSERVER"}, MailServer);
    SetSecret(UserName, items_.Find({"INUSER"}));
    Password({"INPASSWORD", "INPWD"}, "INPWDFILE", AccountProperty::Password);
    Text({"OUT", "OUTSRV", "OUTSERVER"}, SmtpHost);
    Text({"OUTUSER"}, SmtpUser);
    if (isNew_) {
        Flag({"OUTUSER"}, SmtpAuth);
        Flag({"OUTUSER"}, SmtpOwnLogin);
    }
    Password({"OUTPASSWORD", "OUTPWD"}, "OUTPWDFILE", SmtpPassword);
    Text({"FROMADDR", "FROMADDRESS"}, FromAddress);
    Text({"FROMNAME"}, FromName);
    Text({"REPLYADDR", "REPLYADDRESS"}, ReplyAddress);
    Text({"REPLYNAME"}, ReplyName);
    Template({"NEWTPL", "TEMPLATE", "TPL", "T"}, NewMessageTemplate);
    Template({"REPLYTPL", "REPLYTEMPLATE"}, ReplyTemplate);
    Template({"FWDTPL", "FWDTEMPLATE", "FORWARDTPL", "FORWARDTEMPLATE"}, ForwardTemplate);
    Port({"POPPORT", "PORTPOP"}, Pop3Port, Pop3TlsPort, isImap ? nullptr : &ReceiveConnection);
    Port({"IMAPPORT", "PORTIMAP"}, ImapPort, ImapTlsPort, isImap ? &ReceiveConnection : nullptr);
    Port({"SMTPPORT", "PORTSMTP"}, SmtpPort, SmtpTlsPort, &SendConnection);
    Limit({"MAXSIZE", "LIMITSIZE", "SIZELIMIT"}, 2, LimitMessageSize, SizeLimit);
    Limit({"KEEPDAYS"}, 1, LeaveForDays, LeaveDays);
    Flag({"COMBINED"}, CombinedDelivery);
    Flag({"DEFERRED"}, DeferredDelivery);
    Flag({"DELETE", "DEL", "NOKEEP"}, DeleteFromServer);
    Flag({"DELETETRASH"}, DeleteTrashFromServer);
    YesNo({"AUTOCHECK"}, PeriodicCheck);
    YesNo({"STARTCHECK"}, CheckAtStartup);
    if (const Keys keys = {"ATTACHDIR", "DIR"}; items_.Has(keys)) {
        Set(AttachmentFolder, items_.Path(keys).string());
        if (status_) status_ = platform::MakeFolders(items_.Path(keys));
    }
    items_.All({"INAUTH", "OUTAUTH", "PASSWORD", "P", "PWD", "PWDFILE"}); // Known, but not settings.
    if (const auto unknown = items_.FindUnusedKey())
        return Error(ErrorKind::Invalid, FormatText(NamedText::SwitchUnknownItem, *unknown));
    return status_;
}

// An IMAP folder forgets the mail of another server. Only the account's properties can keep it, after a
// question.
Status CheckServer(const MailStore& store, const TUser& account, const AccountChanges& changes) {
    if (account.GetProtocol() != MailProtocol::Imap) return {};
    const auto changed = MakeRef<TUser>(account.Context(), TUser::Role::Account, account.GetHomeDir());
    changed->SetSettings(account.GetSettings());
    changes.ApplyTo(*changed);
    const bool hasMail = std::ranges::any_of(store.Folders(account).All(), [](const TMailFolder* folder) {
        return folder->IsImap() && folder->GetCounts().total > 0;
    });
    if (!hasMail || NamesSameMailbox(account, changed->GetSettings())) return {};
    return Error(ErrorKind::Refused, FormatText(NamedText::SwitchOtherServer, account.GetName()));
}

// Makes the next switch wait until a new account has its server's folders. It could otherwise use the first
// Sent folder, which the server's replaces a moment later.
void AwaitFolders(TProtocolHandler& handler, CommandLine& line) {
    if (!handler.ConnectOnDemand(TUser::ConnectTrigger::Selected)) return;
    const auto listed = std::make_shared<platform::RequestQueue>();
    handler.UpdateFolders([listed](const Status&) { listed->Close(); });
    line.Continue([listed](std::stop_token stop) {
        const platform::TimeLimit limit(kListingPatience, std::move(stop));
        listed->Serve(limit.Token());
        return Status(); // The window reports a failed connection.
    });
}

}

Status RunAddSwitch(Services& services, CommandLine& line, const SwitchItems& items) {
    if (IsRestricted(services.interfaces, Restriction::User))
        return Error(ErrorKind::Refused, GetLng(NamedText::SwitchNotPermitted));
    const std::string name(Trim(items.Get({"USER", "U", "ACCOUNT"})));
    if (name.empty()) return Error(ErrorKind::Invalid, FormatText(NamedText::SwitchNeedsItem, "USER"));

    Ref<TUser> account = services.store.Accounts().FindUser(name);
    if (account)
        if (const Status unlocked = UnlockWithItems(*account, items); !unlocked) return unlocked;
    const bool isNew = !account;
    AccountChanges changes(items, isNew);
    if (const Status read = changes.Read(); !read) return read;
    if (!account) {
        const auto added = services.store.AddAccount(
            name, items.Has({"IMAP", "IMAP4"}) ? MailProtocol::Imap : MailProtocol::Pop3);
        if (!added) return added.error();
        account = *added;
    } else if (const Status checked = CheckServer(services.store, *account, changes); !checked) {
        return checked;
    }
    changes.ApplyTo(*account);
    const Status saved = account->SaveSettings();
    // The next switch may use the Inbox. In a new IMAP account, the server's takes the place of an empty one.
    MailCheckers& checkers = services.interfaces.Get<MailService>().Checkers();
    TProtocolHandler* handler = checkers.GetMailChecker(*account);
    if (handler) handler->RefreshFolders();
    if (handler && isNew && !account->GetPassword().empty()) AwaitFolders(*handler, line);
    return saved;
}

}
