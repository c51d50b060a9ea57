#include "backup/AccountMatcher.h"

#include <algorithm>

#include "backup/AccountData.h"
#include "core/Unicode.h"
#include "store/accounts/AccountFiles.h"

namespace mailer::backup {
namespace {

constexpr std::string_view kRootKey = "\x01";

bool IsSame(std::string_view one, std::string_view other) { return FoldCase(one) == FoldCase(other); }

// Archives of earlier versions have the id only in the settings of the account.
std::int64_t ReadId(const Archive& archive, std::string_view name) {
    for (const Node& section : archive.Sections().nodes) {
        if (!section.Is(Section::kAccount) || !IsSame(section.Text(Key::Account), name)) continue;
        for (const Node& entry : archive.Children(section).nodes) {
            const DataFile* file = FindAccountFile(entry.EntryName());
            TDataContainer settings;
            if (file && file->plain == DataFiles::AccountSettings.plain &&
                ParseSettings(archive.Read(entry).ValueOr({}), settings))
                return settings.Get(AccountProperty::AccountId);
        }
    }
    return 0;
}

}

AccountMatcher::AccountMatcher(const Archive& archive, bool usesIds) {
    const std::vector<std::string> names = archive.Information().List(Key::FirstAccount),
                                   ids = archive.Information().List(Key::FirstAccountId);
    for (std::size_t i = 0; i < names.size(); ++i) {
        Account& account = accounts_.emplace_back(names[i]);
        if (usesIds && names[i] != kRootKey)
            account.id =
                i < ids.size() ? ParseInteger<std::int64_t>(ids[i]).value_or(0) : ReadId(archive, names[i]);
    }
    // Two accounts have the same id if the directory of one was copied.
    const std::vector<Account> all = accounts_;
    for (Account& account : accounts_)
        if (std::ranges::count(all, account.id, &Account::id) > 1) account.id = 0;
}

std::int64_t AccountMatcher::IdOf(std::string_view name) const {
    const auto found =
        std::ranges::find_if(accounts_, [&](const Account& each) { return IsSame(each.name, name); });
    return found == accounts_.end() ? 0 : found->id;
}

Ref<TUser> AccountMatcher::Find(const AccountList& present, std::string_view name) const {
    Ref<TUser> named = present.FindUser(Trim(name));
    if (named && named->IsRoot()) return named;
    const auto idOf = [](const Ref<TUser>& account) { return account->Get(AccountProperty::AccountId); };
    const std::vector<Ref<TUser>> all = present.All();
    if (const std::int64_t id = IdOf(name); id != 0 && std::ranges::count(all, id, idOf) == 1)
        return *std::ranges::find(all, id, idOf);
    // The name may have passed to another account of the archive.
    const bool isOther = named && std::ranges::any_of(accounts_, [&](const Account& each) {
                             return each.id != 0 && each.id == idOf(named) && !IsSame(each.name, name);
                         });
    return isOther ? nullptr : named;
}

void AccountMatcher::Assign(std::string_view name, TUser& account) {
    for (Account& each : accounts_)
        if (IsSame(each.name, name)) each.id = account.GetAccountId();
}

std::vector<std::string> ArchivedAccounts(const std::vector<Archive>& archives) {
    std::vector<std::string> names;
    for (const Archive& archive : archives)
        for (const std::string& name : archive.Information().List(Key::FirstAccount))
            if (std::ranges::none_of(names, [&](const auto& each) { return IsSame(each, name); }))
                names.push_back(name);
    return names;
}

std::vector<std::string> MissingAccounts(const std::vector<Archive>& archives, const AccountList& present) {
    std::vector<std::string> missing;
    for (const Archive& archive : archives) {
        const AccountMatcher matcher(archive, true);
        for (const AccountMatcher::Account& each : matcher.Accounts())
            if (!matcher.Find(present, each.name) &&
                std::ranges::none_of(missing, [&](const auto& name) { return IsSame(name, each.name); }))
                missing.push_back(each.name);
    }
    return missing;
}

}
