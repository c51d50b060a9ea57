#pragma once

#include <set>
#include <string>
#include <string_view>

#include "store/accounts/Account.h"

// Small files in an account's directory that are seldom used, and therefore read only when they are needed.
namespace mailer {

// An account's named values, in ACCOUNT.VAR. Names are compared without regard to case. Safe from any thread.
class TDCVariableContainer {
public:
    explicit TDCVariableContainer(Ref<TUser> account) : account_(std::move(account)) {}

    // Returns an empty text for an unknown name. A name of the form "section:key" is looked up in the plain
    // file "intval.dat" in the data folder instead.
    Result<std::string> GetValue(std::string_view name) const;
    // The value is on disk when this returns. An empty one removes the name from ACCOUNT.VAR.
    Status SetValue(std::string_view name, std::string_view value) const;

private:
    const Ref<TUser> account_;
};

// The keys of the messages that were fetched from an Exchange store, in ACCOUNT.XID.
struct KnownIds {
    std::set<std::string> recordKeys, searchKeys;
};
// Returns the entries up to the end of the data; a missing file has none.
Result<KnownIds> LoadKnownIds(const TUser& account);
// Keys of 64 KB or more are left out.
Status StoreKnownIds(const TUser& account, const KnownIds& ids);

}
