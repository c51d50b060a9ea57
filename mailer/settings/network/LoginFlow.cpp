#include "settings/network/LoginFlow.h"

#include <QLineEdit>

#include "core/Ascii.h"
#include "core/Log.h"
#include "core/startup/PasswordFile.h"
#include "core/startup/StartOptions.h"
#include "crypto/Hash.h"
#include "settings/network/TextNames.h"
#include "store/folders/AccountOrder.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/controls/GuiController.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/PageDialog.h"
#include "ui/pages/Rows.h"
#include "ui/shell/FeatureList.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Services.h"

namespace mailer {

namespace {

constexpr std::string_view kLoginSwitch = "/LOGIN";

constexpr PageRow kRows[] = {
    rows::Plain(PageRow::Text, "eUser", NamedText::NetCfgUser),
    rows::Plain(PageRow::Password, "ePsw", NamedText::NetCfgPassword),
};

// Keeps the rights of the log-on on offer until the program ends.
class LoggedOn final : public Feature {
public:
    LoggedOn(Interfaces& interfaces, UserRights rights)
        : rights_(rights), offer_(interfaces.Provide(rights_)) {}
    bool RunSwitch(std::string_view line) override { return StartsWithNoCase(line, kLoginSwitch); }

private:
    UserRights rights_;
    Interfaces::Offer offer_;
};

// Items are separated by ";". Quotes protect it, and a doubled quote inside them stands for one.
std::vector<std::string> SplitSwitchItems(std::string_view text) {
    std::vector<std::string> items(1);
    bool isQuoted = false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (isQuoted && text.substr(i).starts_with("\"\""))
            items.back() += text[i++];
        else if (text[i] == '"')
            isQuoted = !isQuoted;
        else if (text[i] == ';' && !isQuoted)
            items.emplace_back();
        else
            items.back() += text[i];
    }
    return items;
}

Credentials ReadItems(std::string_view text) {
    Credentials found;
    for (const std::string& item : SplitSwitchItems(text)) {
        const std::size_t equals = item.find('=');
        if (equals == item.npos) continue;
        const std::string key = ToUpperAscii(Trim(item.substr(0, equals))),
                          value(Trim(item.substr(equals + 1)));
        if (key == "U" || key == "USER") found.user = value;
        if (key == "P" || key == "PWD" || key == "PASSWORD") {
            WarnOfVisiblePassword("PWDFILE=");
            found.password = value;
        }
        if (key == "PWDFILE") {
            const auto read = ReadPasswordFile(value);
            if (!read) TellUser(read.error().text);
            found.password = read ? *read : std::string();
        }
    }
    return found;
}

Error Unavailable(const TUser& account) {
    return Error(ErrorKind::Refused, FormatText(Text::AccountIsLockedPleaseContact, account.GetName()),
                 account.GetHomeDir().string());
}

void HideAllBut(const AccountList& accounts, const std::vector<Ref<TUser>>& allowed) {
    for (const Ref<TUser>& account : accounts.All())
        account->SetHidden(std::ranges::count(allowed, account) == 0);
}

}

std::optional<Credentials> ParseLoginSwitches(std::span<const std::string> arguments) {
    std::optional<Credentials> result;
    for (const std::string_view argument : arguments)
        for (const std::string_view name :
             {kLoginSwitch, std::string_view("/MAIL"), std::string_view("/FOCUS")}) {
            if (!StartsWithNoCase(argument, name) || (result && name != kLoginSwitch)) continue;
            if (Credentials found = ReadItems(argument.substr(name.size())); !found.user.empty())
                result = std::move(found);
        }
    return result;
}

Result<UserRights> LogOn(const AccountList& accounts, const UserGroups& groups,
                         const Credentials& credentials) {
    HideAllBut(accounts, accounts.All());
    const Error wrongPassword(ErrorKind::WrongKey, GetLng(Text::YouHaveEnteredInvalidPassword));
    if (const Ref<TUser> account = accounts.FindUser(credentials.user); account && !account->IsRoot()) {
        // Unreadable settings would look like those of an administrator without a password.
        if (!account->IsAvailable()) return Unavailable(*account);
        if (!account->Unlock(credentials.password)) return wrongPassword;
        UserRights rights = GetAccountRights(*account);
        rights.account = account->Number();
        if (rights.Has(Restriction::User)) HideAllBut(accounts, {account});
        return rights;
    }
    const TUserGroup* group = FindUserGroup(groups, credentials.user);
    if (!group)
        return Error(ErrorKind::NotFound, FormatText(Text::UserAccountDoesNotExist, credentials.user));
    if (!crypto::SameSecret(credentials.password, group->password)) return wrongPassword;
    if (std::ranges::none_of(group->members, [](const Ref<TUser>& member) { return member->IsAvailable(); }))
        return group->members.empty() ? Error(FormatText(NamedText::GroupHasNoMembers, group->name))
                                      : Unavailable(*group->members.front());
    UserRights rights;
    for (const Ref<TUser>& member : group->members) {
        rights.bits |= GetAccountRights(*member).bits;
        if (!member->IsAvailable()) TellUser(Unavailable(*member).text);
        member->Unlock(credentials.password);
    }
    HideAllBut(accounts, group->members);
    return rights;
}

Status ExecuteLogin(Services& services) {
    const AccountList& accounts = services.store.Accounts();
    if (std::ranges::none_of(accounts.All(),
                             [](const Ref<TUser>& each) { return each->Get(AccountProperty::UserRights); }))
        return {};
    const auto groups = LoadUserGroups(accounts);
    if (!groups) ShowError(nullptr, groups.error());

    TDataContainer unused;
    PageDialog dialog("TLoginDlg", Lng(NamedText::LogOnCaption), unused, services.secrets, nullptr);
    const SettingsPage& page = dialog.AddPage("Default", kRows);
    auto &user = page.Get<QLineEdit>("eUser"), &password = page.Get<QLineEdit>("ePsw");
    const auto given = ParseLoginSwitches(services.options.lines);
    if (given) {
        user.setText(QString::fromStdString(given->user));
        password.setText(QString::fromStdString(given->password));
    }
    for (bool asks = !given; !asks || dialog.Run(); asks = true) {
        const auto rights = LogOn(accounts, groups ? *groups : std::vector<TUserGroup>(),
                                  {user.text().toStdString(), password.text().toStdString()});
        if (!rights) {
            ShowError(nullptr, rights.error());
            continue;
        }
        services.controller.SetCustomizeEnabled(!rights->Has(Restriction::Shortcuts));
        TPropertyCollection& commands = services.window.Commands();
        if (rights->Has(Restriction::User))
            commands.SetVisible({"ActionEditNetCfg"_id, "AccountNew"_id, "AccountDelete"_id}, false);
        if (rights->Has(Restriction::Folders))
            commands.SetVisible(
                {"FolderNew"_id, "FolderDelete"_id, "FolderEditAction"_id, "FolderCommonNew"_id}, false);
        if (const Status loaded = LoadOwnOrder(services.store); !loaded)
            LogError("LoginFlow", "the order of accounts: " + loaded.error().text);
        services.features.Add(std::make_unique<LoggedOn>(services.interfaces, *rights));
        return {};
    }
    return Error(ErrorKind::Cancelled, "no log-on");
}

}
