/*
 * Declares the feature that links account commands to their handlers through kCommands and
 * runner_, and acts as the provider of the account list.
 */
#pragma once

#include <memory>

#include "ui/controls/CommandTable.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer {

// The commands that create, delete and select accounts, and the list of accounts in menus.
class AccountsFeature final : public Feature, private IDynamicItemProvider {
public:
    explicit AccountsFeature(Services& services);
    ~AccountsFeature() override;

private:
    void New(TProperty&);
    void Delete(TProperty&);
    void GoTo(TProperty& account);
    bool IsAdministrator(NameId) const;
    bool CanDelete(NameId id) const { return IsAdministrator(id) && HasAccount(id); }
    bool HasAccount(NameId) const;
    void UpdateCommands();

    static const Command<AccountsFeature> kCommands[];

    std::vector<DynamicItem> Items(NameId query) override;

    Services& services_;
    std::unique_ptr<CommandRunner<AccountsFeature>> runner_;
    // Declared last, so the watchers are destroyed first, before runner_, which UpdateCommands
    // uses when stateWatcher_ calls it.
    EventWatcher storeWatcher_, stateWatcher_;
};

}
