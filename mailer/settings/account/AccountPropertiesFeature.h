#pragma once

#include <memory>

#include "ui/controls/CommandTable.h"
#include "ui/shell/AccountWindows.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer {

class TUserDialog;

// The commands that edit an account's properties and change its password on the server.
class AccountPropertiesFeature final : public Feature, private AccountEditor {
public:
    explicit AccountPropertiesFeature(Services& services);

    // Handles "KVvars:values('account','USER','names','values')", which proposes values for the user to
    // confirm.
    bool RunSwitch(std::string_view parameter) override;

private:
    bool EditAccountProperties(TUser& account, Page page, QWidget* owner) override;
    bool Run(TUser& account, QWidget* owner, const std::function<void(TUserDialog&)>& prepare);

    void Edit(TProperty&);
    void ChangePassword(TProperty&);
    bool HasFolder(NameId) const;
    bool HasAccount(NameId) const;
    static const Command<AccountPropertiesFeature> kCommands[];

    Services& services_;
    bool isEditing_ = false;
    std::unique_ptr<CommandRunner<AccountPropertiesFeature>> runner_;
    Interfaces::Offer offer_;
    EventWatcher stateWatcher_;
};

}
