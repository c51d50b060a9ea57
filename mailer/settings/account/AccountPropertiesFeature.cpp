#include "settings/account/AccountPropertiesFeature.h"

#include <QScopedValueRollback>
#include <QTimer>

#include "core/Ascii.h"
#include "core/startup/PasswordFile.h"
#include "settings/account/PasswordChanger.h"
#include "settings/account/UserDialog.h"
#include "store/accounts/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/controls/GuiController.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/CommandFolder.h"
#include "ui/shell/FeatureList.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Selection.h"

namespace mailer {

namespace {

// Returns false after telling the user why the account cannot be changed.
bool CheckAccountLock(const TUser& account, QWidget* owner) {
    if (account.IsAvailable()) return true;
    ShowMessage(owner,
                account.GetAvailability() == TUser::Availability::Hidden
                    ? Lng(Text::YouCannotModifyThisAccount)
                    : Lng(NamedText::AccountUnreadable, account.GetHomeDir().string()),
                PromptIcon::Warning);
    return false;
}

}

const Command<AccountPropertiesFeature> AccountPropertiesFeature::kCommands[] = {
    {"AccountChangePOP3"_id, &AccountPropertiesFeature::ChangePassword,
     &AccountPropertiesFeature::HasAccount},
    {"AccountEdit"_id, &AccountPropertiesFeature::Edit, &AccountPropertiesFeature::HasFolder},
};

AccountPropertiesFeature::AccountPropertiesFeature(Services& services)
    : services_(services),
      runner_(new CommandRunner<AccountPropertiesFeature>(*this, services.window.Commands(), kCommands)),
      offer_(services.interfaces.Provide<AccountEditor>(*this)),
      stateWatcher_(services.selection.stateChanged.Watch([this] { runner_->UpdateEnabled(); })) {
    runner_->UpdateEnabled();
}

bool AccountPropertiesFeature::HasFolder(NameId) const { return CommandFolder(services_); }
bool AccountPropertiesFeature::HasAccount(NameId) const { return bool(CommandAccount(services_)); }

bool AccountPropertiesFeature::Run(TUser& account, QWidget* owner,
                                   const std::function<void(TUserDialog&)>& prepare) {
    const Ref<TUser> kept(&account);
    if (isEditing_ || !CheckAccountLock(account, owner) || !UnlockAccount(account, owner)) return false;
    const QScopedValueRollback editing(isEditing_, true);
    TUserDialog dialog({services_.store, services_.settings, services_.connections, services_.interfaces,
                        services_.features.SettingsPages(FeaturePage::Dialog::AccountProperties), &services_},
                       account, owner);
    prepare(dialog);
    if (dialog.exec() != QDialog::Accepted) return false;
    for (const NameId query : {"UserAccountNames"_id, "GetMessageDelays"_id})
        services_.controller.Manager().RefreshDynamic(query);
    services_.selection.stateChanged.Notify();
    return true;
}

bool AccountPropertiesFeature::EditAccountProperties(TUser& account, Page page, QWidget* owner) {
    return Run(account, owner, [page](TUserDialog& dialog) { dialog.ShowPage(page); });
}

void AccountPropertiesFeature::Edit(TProperty&) {
    const Ref<TUser> account = CommandAccount(services_);
    EditAccountProperties(account ? *account : services_.store.Root(), Page::Last,
                          &services_.window.Widget());
}

void AccountPropertiesFeature::ChangePassword(TProperty&) {
    const Ref<TUser> account = CommandAccount(services_);
    const auto* network = services_.interfaces.Find<NetworkAccess>();
    QWidget* const owner = &services_.window.Widget();
    if (account && network && UnlockAccount(*account, owner))
        TPasswordChanger(*network, account, owner).exec();
}

bool AccountPropertiesFeature::RunSwitch(std::string_view parameter) {
    constexpr std::string_view kStart = "KVvars:values('", kEnd = "')";
    if (!StartsWithNoCase(parameter, kStart)) return false;
    parameter.remove_prefix(kStart.size());
    if (parameter.ends_with(kEnd)) parameter.remove_suffix(kEnd.size());
    const QStringList parts = QString::fromUtf8(parameter.data(), qsizetype(parameter.size())).split("','");
    if (parts.size() < 4 || parts[1].toUpper() != "USER") return true;
    const Ref<TUser> account = services_.store.Accounts().FindUser(parts[0].toStdString());
    if (!account || account->IsRoot()) return true;
    QStringList names = parts[2].split(u','), values = parts[3].split(u',');
    if (names.contains("ReceivePass", Qt::CaseInsensitive)) WarnOfVisiblePassword("ReceivePassFile");
    for (qsizetype i = 0; i < std::min(names.size(), values.size()); ++i) {
        if (names[i].compare("ReceivePassFile", Qt::CaseInsensitive) != 0) continue;
        const auto password = ReadPasswordFile(values[i].toStdString());
        if (!password) {
            ShowError(&services_.window.Widget(), password.error());
            return true;
        }
        names[i] = "ReceivePass";
        values[i] = QString::fromStdString(*password);
    }
    Run(*account, &services_.window.Widget(), [&](TUserDialog& dialog) {
        const QString notice = dialog.MarkChangedProperties(names, values);
        if (!notice.isEmpty())
            QTimer::singleShot(0, &dialog, [&dialog, notice] { ShowMessage(&dialog, notice); });
    });
    return true;
}

}
