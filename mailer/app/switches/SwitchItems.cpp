#include "app/switches/SwitchItems.h"

#include <algorithm>

#include "app/switches/TextNames.h"
#include "core/Ascii.h"
#include "core/StoredFiles.h"
#include "core/SwitchParameters.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "core/startup/PasswordFile.h"
#include "store/accounts/AccountAccess.h"
#include "store/folders/MailStore.h"

namespace mailer {

SwitchItems::SwitchItems(std::string_view text, const CommandLine& line) : line_(line) {
    for (auto& [key, value] : ParseSwitchParameters(text))
        items_.push_back({std::move(key), std::move(value)});
}

SwitchItems::~SwitchItems() {
    for (Item& item : items_) Wipe(item.value);
}

std::vector<std::string> SwitchItems::All(Keys keys) const {
    std::vector<std::string> values;
    for (const Item& item : items_) {
        // A "*" at the end of a spelling matches any ending.
        const auto matches = [&](std::string_view key) {
            return key.ends_with('*') ? item.key.starts_with(key.substr(0, key.size() - 1)) : item.key == key;
        };
        if (std::ranges::none_of(keys, matches)) continue;
        item.isUsed = true;
        values.push_back(item.value);
    }
    return values;
}

std::optional<std::string> SwitchItems::Find(Keys keys) const {
    std::vector<std::string> values = All(keys);
    return values.empty() ? std::nullopt : std::optional(std::move(values.back()));
}

std::optional<int> SwitchItems::Number(Keys keys) const { return ParseInteger<int>(Trim(Get(keys))); }

Result<std::string> SwitchItems::FileText(Keys keys) const {
    constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
    const Result<std::string> bytes = PlainFiles().Read(Path(keys));
    if (!bytes) return bytes;
    return TextOfBytes(
        std::string_view(*bytes).substr(bytes->starts_with(kByteOrderMark) ? kByteOrderMark.size() : 0));
}

Result<std::optional<std::string>> SwitchItems::Password(Keys keys, std::string_view fileKey) const {
    std::optional<std::string> given = Find(keys);
    if (given) WarnOfVisiblePassword(std::string(fileKey) + "=");
    if (!Has({fileKey})) return given;
    const bool isInput = Get({fileKey}) == "-";
    if (isInput && !line_.IsFromThisStart()) return Error(GetLng(NamedText::SwitchNoStandardInput));
    Result<std::string> read = ReadPasswordFile(isInput ? "-" : Path({fileKey}).string());
    if (!read) return read.error();
    return std::optional(std::move(*read));
}

std::optional<std::string> SwitchItems::FindUnusedKey() const {
    const auto unused = std::ranges::find(items_, false, &Item::isUsed);
    return unused == items_.end() ? std::nullopt : std::optional(unused->key);
}

SwitchTarget FindTarget(MailStore& store, const SwitchItems& items) {
    const std::string name = items.Get({"USER", "U"}), path = items.Get({"FOLDER", "F"});
    SwitchTarget target{name.empty() ? nullptr : store.Accounts().FindUser(name)};
    if (path.empty()) return target;

    std::vector<Ref<TUser>> owners = store.Accounts().All();
    owners.insert(owners.begin(), Ref(&store.Root()));
    if (target.account) owners.insert(owners.begin(), target.account);
    for (const Ref<TUser>& owner : owners)
        if (!target.folder) target.folder = store.Folders(*owner).FindFolder(path);
    return target;
}

std::vector<std::string> DescribeMissingTarget(const SwitchItems& items, const SwitchTarget& target) {
    std::vector<std::string> sentences;
    if (const std::string name = items.Get({"USER", "U"}); !name.empty() && !target.account)
        sentences.push_back(FormatText(NamedText::SwitchNoSuchAccount, name));
    if (const std::string path = items.Get({"FOLDER", "F"}); !path.empty() && !target.folder)
        sentences.push_back(FormatText(NamedText::SwitchNoSuchFolder, path));
    return sentences;
}

Status UnlockWithItems(TUser& account, const SwitchItems& items) {
    if (!account.IsAvailable()) return CheckAccess(account);
    const auto password = items.Password({"PASSWORD", "P", "PWD"}, "PWDFILE");
    if (!password) return password.error();
    if (!account.IsAccessible() && *password) account.Unlock(**password);
    if (account.IsAccessible()) return {};
    return Error(ErrorKind::Refused, FormatText(NamedText::SwitchAccountLocked, account.GetName()));
}

Result<TMailFolder*> RequireFolder(MailStore& store, const SwitchItems& items) {
    const SwitchTarget target = FindTarget(store, items);
    // A mistyped name must not make a script import into, or empty, another folder.
    if (const auto missing = DescribeMissingTarget(items, target); !missing.empty())
        return Error(ErrorKind::NotFound, Join(missing, "\n"));
    TMailFolder* folder = target.folder;
    if (folder && folder->IsRoot()) folder = folder->Tree().Inbox();
    if (!folder && target.account) folder = store.Folders(*target.account).Inbox();
    if (!folder) return Error(ErrorKind::Invalid, FormatText(NamedText::SwitchNeedsItem, "FOLDER"));
    if (const Status unlocked = UnlockWithItems(folder->Account(), items); !unlocked) return unlocked.error();
    return folder;
}

}
