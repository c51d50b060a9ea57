#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "backup/archive/Archive.h"
#include "store/accounts/AccountList.h"

namespace mailer::backup {

// Finds the accounts here that an archive contains. Either may have been renamed since.
class AccountMatcher {
public:
    struct Account {
        std::string name;    // in the archive
        std::int64_t id = 0; // see AccountProperty::AccountId; 0 if the archive does not identify the account
    };

    // With `usesIds`, an account is known by its id, and by its name only if no account here has that id. Set
    // it for the user's own archives: an id in any other proves nothing.
    AccountMatcher(const Archive& archive, bool usesIds);

    const std::vector<Account>& Accounts() const { return accounts_; }
    std::int64_t IdOf(std::string_view name) const;
    // Returns null if the account is not here.
    Ref<TUser> Find(const AccountList& present, std::string_view name) const;
    // Makes the archived account that one from now on.
    void Assign(std::string_view name, TUser& account);

private:
    std::vector<Account> accounts_;
};

// Returns the distinct account names in the archives.
std::vector<std::string> ArchivedAccounts(const std::vector<Archive>& archives);

// Returns those that stand for an account which is not here. Nobody has proven yet whose the archives are, so
// ids count.
std::vector<std::string> MissingAccounts(const std::vector<Archive>& archives, const AccountList& present);

}
