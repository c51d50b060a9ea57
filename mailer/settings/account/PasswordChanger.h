#pragma once

#include <QDialog>

#include "core/platform/Thread.h"
#include "net/options/NetworkAccess.h"
#include "settings/account/PasswordService.h"
#include "store/accounts/Account.h"

namespace mailer {

class SettingsPage;

// The dialog "Change password on server". After a change it also updates the password that the account
// stores.
class TPasswordChanger final : public QDialog {
public:
    TPasswordChanger(NetworkAccess network, Ref<TUser> account, QWidget* owner,
                     std::int32_t port = kPasswordServicePort);

    void accept() override;
    // While the exchange runs, this stops it. The dialog closes when the outcome is known.
    void reject() override;

private:
    std::string FieldText(const char* name) const;
    void SetRunning(bool running);
    void Finish(const Status& result);

    const NetworkAccess network_;
    const Ref<TUser> account_;
    const std::int32_t port_;
    SettingsPage* page_;
    bool isRunning_ = false;
    platform::Thread thread_;
};

}
