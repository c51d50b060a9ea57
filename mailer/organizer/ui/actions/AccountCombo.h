#pragma once

#include <QComboBox>

#include "store/folders/MailStore.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

namespace mailer::organizer {

// Lists the accessible accounts, and selects the named one, or else the current one, or else the first.
inline void FillAccounts(QComboBox& box, Services& services, std::string_view name) {
    Ref<TUser> chosen = services.store.Accounts().FindUser(name);
    if (!chosen || chosen->IsRoot()) chosen = services.selection.Account();
    for (const Ref<TUser>& account : services.store.Accounts().All()) {
        if (!account->IsAccessible()) continue;
        box.addItem(QString::fromStdString(account->GetName()));
        if (account == chosen) box.setCurrentIndex(box.count() - 1);
    }
}

// Returns the root user if the chosen account no longer exists.
inline Ref<TUser> ChosenAccount(const QComboBox& box, Services& services) {
    const Ref<TUser> account = services.store.Accounts().FindUser(box.currentText().toStdString());
    return account ? account : Ref<TUser>(&services.store.Root());
}

}
