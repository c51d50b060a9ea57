#pragma once

#include <span>
#include <string>
#include <vector>

#include "core/Texts.h"
#include "store/accounts/AccountList.h"
#include "ui/shell/UserRights.h"

namespace mailer {

// An action that can be disabled for an account with user rights.
struct RightsRow {
    TextId caption;
    Property<bool> property;
    Restriction restriction;
};
std::span<const RightsRow> RightsTable();
UserRights GetAccountRights(const TUser& account);

// Accounts that one password opens together.
struct TUserGroup {
    std::string name, password;
    std::vector<Ref<TUser>> members;
    bool operator==(const TUserGroup&) const = default;
};
using UserGroups = std::vector<TUserGroup>;

// Letter case is ignored. Returns null if there is no such group.
const TUserGroup* FindUserGroup(const UserGroups& groups, std::string_view name);

// A missing file has no groups. After an error the caller must not store any.
Result<UserGroups> LoadUserGroups(const AccountList& accounts);
Status StoreUserGroups(const StoreContext& context, const UserGroups& groups);

}
