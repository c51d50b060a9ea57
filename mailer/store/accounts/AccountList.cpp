#include "store/accounts/AccountList.h"

#include <algorithm>
#include <array>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/IniFile.h"
#include "core/Log.h"
#include "core/MissingDisks.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "store/accounts/AccountFiles.h"
#include "store/accounts/FormerName.h"
#include "store/accounts/MoveFolder.h"
#include "store/accounts/NtlmTrust.h"
#include "store/accounts/OldSettings.h"
#include "store/accounts/ServerLists.h"
#include "store/accounts/TextNames.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kSection = "Users", kCount = "Count", kDefault = "Default mailto User",
                           kDeleting = "Deleting";

std::string NameKey(std::size_t number) { return "User #" + std::to_string(number); }
std::string FolderKey(std::size_t number) { return "Dir #" + std::to_string(number); }

std::string FolderName(std::string_view account) {
    return CleanFileName(ReplaceAll(std::string(account), "/", "_"));
}

bool SameName(std::string_view a, std::string_view b) { return FoldCase(a) == FoldCase(b); }

// Returns whether this program has written an account's files there.
bool HasPresentFiles(const StoreContext& context, const fs::path& home) {
    return std::ranges::any_of(std::array{DataFiles::AccountSettings, DataFiles::AccountFolders},
                               [&](const DataFile& file) {
                                   std::error_code ignored;
                                   return fs::exists(home / file.Name(context.files.Enciphered()), ignored);
                               });
}

// A copy of the directory may be older than the encryption of this data folder.
std::array<fs::path, 2> SettingsFilesIn(const fs::path& home) {
    return {home / DataFiles::AccountSettings.plain, home / DataFiles::AccountSettings.enciphered};
}

// Returns the listed account of which this directory is a copy, or null. Two accounts with the same files
// would send each queued message twice, and share the directories that the user chose for their folders.
Ref<TUser> FindOriginal(const AccountList& accounts, const StoreContext& context, const fs::path& home) {
    TUser copy(context, TUser::Role::Account, home);
    copy.LoadSettings();
    const std::int64_t id = copy.Get(AccountProperty::AccountId);
    for (const auto& account : accounts.All())
        if (id != 0 && account->Get(AccountProperty::AccountId) == id) return account;
    return nullptr;
}

// Copies of a removed account in the data folder would otherwise take its place at the next start, with the
// mail that was queued when they were made. The user can still restore each of them as a new account.
void KeepCopiesAway(const AccountList& accounts, const TUser& removed) {
    const StoreContext& context = removed.Context();
    const std::int64_t id = removed.Get(AccountProperty::AccountId);
    if (id == 0) return;
    for (const auto& entry : ListDirectory(context.dataFolder)) {
        std::error_code failure;
        const fs::path& home = entry.path();
        if (!entry.is_directory(failure) || entry.is_symlink(failure) || !accounts.HoldsAccount(home))
            continue;
        if (std::ranges::any_of(accounts.All(), [&](const auto& a) { return a->GetHomeDir() == home; }))
            continue;
        TUser copy(context, TUser::Role::Account, home);
        copy.LoadSettings();
        if (copy.Get(AccountProperty::AccountId) != id || copy.Get(AccountProperty::TakenOut)) continue;
        copy.Set(AccountProperty::TakenOut, true);
        if (auto saved = copy.SaveSettings(); !saved) LogError("Records", saved.error().text);
    }
}

// A directory that was copied from a backup may hold an account whose name another one has by now. Paths of
// folders begin with the name, so a rule of one would file its mail with the other.
void KeepNamesApart(const AccountList& accounts) {
    for (const Ref<TUser>& account : accounts.All()) {
        const std::string name = account->GetName();
        if (accounts.FindUser(name) == account) continue;
        std::string free;
        for (int number = 2; free.empty() || accounts.FindUser(free); ++number)
            free = name + " " + std::to_string(number);
        account->Set(AccountProperty::Name, free);
        account->Set(AccountProperty::FormerName, name);
        if (account->IsAvailable())
            if (auto saved = account->SaveSettings(); !saved) LogError("Records", saved.error().text);
    }
}

// The directory of the attachments may have been moved with the account or have stayed where it was.
void FollowAttachments(TUser& account, const fs::path& before, const fs::path& oldHome) {
    const fs::path home = account.GetHomeDir(), inside = before.lexically_relative(oldHome);
    if (inside.empty() || *inside.begin() == "..") return;
    std::error_code ignored;
    const fs::path now = fs::exists(before, ignored) ? before : home / inside;
    const std::string stored = now == home / kAttachmentDirectory
                                   ? std::string()
                                   : PathMacros(account.Context().dataFolder).Compact(now);
    if (account.Get(AccountProperty::AttachmentFolder) == stored) return;
    account.Set(AccountProperty::AttachmentFolder, stored);
    if (auto saved = account.SaveSettings(); !saved) LogError("Records", saved.error().text);
}

}

AccountList::AccountList(const StoreContext& context)
    : context_(context),
      path_(context.dataFolder / DataFiles::UserDepot.Name(context.files.Enciphered())),
      root_(MakeRef<TUser>(context, TUser::Role::Root, context.dataFolder)) {}

Status AccountList::Load() {
    root_->LoadSettings();
    const TBigIniFile depot(context_.files, path_);
    if (!depot.GetStatus()) {
        mayWrite_ = false;
        return depot.GetStatus().error();
    }
    const PathMacros macros(context_.dataFolder);
    const auto count =
        static_cast<std::size_t>(std::clamp<std::int64_t>(depot.ReadInteger(kSection, kCount), 0, 10'000));
    for (std::size_t i = 1; i <= count; ++i) {
        const std::string name = depot.ReadString(kSection, NameKey(i));
        const std::string stored = depot.ReadString(kSection, FolderKey(i));
        if (stored.empty()) continue;
        if (auto put = Put(name, macros.Expand(stored)); !put) LogError("Records", put.error().text);
    }
    // The program ended while it was deleting an account. What is left of its files would make it one again.
    if (const std::string stored = depot.ReadString(kSection, kDeleting); !stored.empty()) {
        const fs::path home = macros.Expand(stored);
        std::error_code ignored;
        const bool listed =
            std::ranges::any_of(accounts_, [&](const auto& a) { return a->GetHomeDir() == home; });
        // The settings were deleted first, so if there are any, the user has put back a copy.
        const bool isBack = std::ranges::any_of(SettingsFilesIn(home),
                                                [&](const auto& file) { return fs::exists(file, ignored); });
        if (!listed && !isBack && !DeleteHome(home))
            LogError("Records", "an account's folder could not be deleted");
        changed_ = true;
    }
    FindUnlisted();
    KeepNamesApart(*this);
    if (const auto account = FindUser(depot.ReadString(kSection, kDefault)); account && !account->IsRoot())
        SetDefault(*account);
    return {};
}

Status AccountList::Put(const std::string& name, const fs::path& home) {
    std::error_code ignored;
    if (home.lexically_normal() == context_.dataFolder.lexically_normal() ||
        fs::equivalent(home, context_.dataFolder, ignored))
        return Error(ErrorKind::Invalid, "An account's folder is the data folder itself: " + name);
    auto account = MakeRef<TUser>(context_, TUser::Role::Account, home);
    // An empty directory is where a disk is usually mounted. Something may have been written there while the
    // disk was missing.
    const fs::path settings = account->GetFile(DataFiles::AccountSettings);
    const std::array known{settings, platform::PreviousName(settings),
                           account->GetFile(DataFiles::AccountFolders), home / kOldSettingsFile};
    const bool isThere =
        PlaceOf(context_.dataFolder, home) == Place::DataFolder
            ? fs::is_directory(home, ignored) && !fs::is_empty(home, ignored)
            : std::ranges::any_of(known, [&](const auto& file) { return fs::exists(file, ignored); });
    if (isThere) {
        account->LoadSettings();
    } else {
        account->availability_ = TUser::Availability::FolderMissing;
        LogError("Records", "folder of account " + name + " is missing: " + home.string());
    }
    if (account->GetName().empty()) {
        account->Set(AccountProperty::Name, name.empty() ? home.filename().string() : name);
    }
    // A copy of the directory is recognised by its id, so the id must be in the settings before anybody
    // copies them.
    if (account->IsAvailable() && account->Get(AccountProperty::AccountId) == 0) {
        account->GetAccountId();
        if (auto saved = account->SaveSettings(); !saved) LogError("Records", saved.error().text);
    }
    if (account->IsAvailable()) ExpectDirectoryOf(settings);
    const std::lock_guard lock(mutex_);
    accounts_.push_back(std::move(account));
    return {};
}

bool AccountList::HoldsAccount(const fs::path& home) const {
    // Files of older programs are read when the account is added, and count as its own.
    std::error_code ignored;
    return HasPresentFiles(context_, home) || fs::exists(home / kOldSettingsFile, ignored) ||
           fs::exists(home / kOldTreeFile, ignored);
}

bool AccountList::IsUsedByOthers(const fs::path& home) const {
    return LiesIn(home, context_.dataFolder) || std::ranges::any_of(All(), [&](const auto& account) {
               return LiesIn(home, account->GetHomeDir()) || LiesIn(account->GetHomeDir(), home);
           });
}

fs::path AccountList::FindKept(std::string_view name) const {
    const auto isKept = [this](const fs::path& home) {
        return HoldsAccount(home) && !IsUsedByOthers(home) && !FindOriginal(*this, context_, home);
    };
    // Empty if the account was not taken out of the list, as that of an older program.
    const auto nameIn = [this](const fs::path& home) {
        TUser kept(context_, TUser::Role::Account, home);
        kept.LoadSettings();
        return kept.Get(AccountProperty::TakenOut) ? kept.GetName() : std::string();
    };
    // An account that is renamed in the folder tree keeps its directory.
    const fs::path usual = context_.dataFolder / FolderName(name);
    if (isKept(usual))
        if (const std::string own = nameIn(usual); own.empty() || SameName(own, name)) return usual;
    for (const auto& entry : ListDirectory(context_.dataFolder)) {
        std::error_code failure;
        const fs::path& home = entry.path();
        if (entry.is_directory(failure) && !entry.is_symlink(failure) && isKept(home) &&
            SameName(nameIn(home), name))
            return home;
    }
    return {};
}

void AccountList::FindUnlisted() {
    std::error_code failure;
    std::vector<fs::path> homes;
    // The files of an older program may be what is left of an account that the user has deleted.
    for (const auto& entry : ListDirectory(context_.dataFolder)) {
        if (entry.is_directory(failure) && !entry.is_symlink(failure) &&
            HasPresentFiles(context_, entry.path()))
            homes.push_back(entry.path());
    }
    std::ranges::sort(homes);
    for (const fs::path& home : homes) {
        const bool listed =
            std::ranges::any_of(accounts_, [&](const auto& a) { return a->GetHomeDir() == home; });
        if (listed) continue;
        if (const auto original = FindOriginal(*this, context_, home)) {
            LogError("Records", home.string() + " is a copy of the account " + original->GetName());
            continue;
        }
        if (auto put = Put({}, home); !put) LogError("Records", put.error().text);
        if (accounts_.back()->Get(AccountProperty::TakenOut))
            accounts_.pop_back();
        else
            changed_ = true;
    }
}

Status AccountList::Store() {
    if (!changed_) return {};
    return Write({});
}

Status AccountList::Write(const fs::path& deleting) {
    if (!mayWrite_) return Error(ErrorKind::NoAccess, GetLng(NamedText::AccountListNotWritten));
    TBigIniFile depot(context_.files, path_);
    if (!depot.GetStatus()) return depot.GetStatus().error();
    const PathMacros macros(context_.dataFolder);
    const auto accounts = All();
    const auto standard =
        std::ranges::find_if(accounts, [](const auto& a) { return a->Get(AccountProperty::DefaultAccount); });
    depot.EraseSection(kSection);
    depot.WriteInteger(kSection, kCount, static_cast<std::int64_t>(accounts.size()));
    depot.WriteString(kSection, kDefault, standard == accounts.end() ? "" : (*standard)->GetName());
    for (std::size_t i = 0; i < accounts.size(); ++i) {
        depot.WriteString(kSection, NameKey(i + 1), accounts[i]->GetName());
        depot.WriteString(kSection, FolderKey(i + 1), macros.Compact(accounts[i]->GetHomeDir()));
    }
    if (!deleting.empty()) depot.WriteString(kSection, kDeleting, macros.Compact(deleting));
    const Status stored = depot.Store();
    changed_ = !stored || !deleting.empty();
    return stored;
}

std::vector<Error> AccountList::StoreSettings() {
    std::vector<Error> problems;
    auto accounts = All();
    accounts.push_back(root_);
    for (const auto& account : accounts) {
        if (!account->IsAvailable()) continue;
        if (auto saved = account->SaveSettings(); !saved) problems.push_back(saved.error());
    }
    return problems;
}

std::vector<Ref<TUser>> AccountList::All() const {
    const std::lock_guard lock(mutex_);
    return accounts_;
}

Ref<TUser> AccountList::FindUser(std::string_view name) const {
    if (name.empty() || name == "\x01") return root_;
    for (const auto& account : All())
        if (SameName(account->GetName(), name)) return account;
    return nullptr;
}

Ref<TUser> AccountList::FindUserById(std::int64_t accountId) const {
    if (root_->GetAccountId() == accountId) return root_;
    for (const auto& account : All())
        if (account->GetAccountId() == accountId) return account;
    return nullptr;
}

Ref<TUser> AccountList::FindByNumber(std::uint32_t number) const {
    if (root_->Number() == number) return root_;
    for (const auto& account : All())
        if (account->Number() == number) return account;
    return nullptr;
}

Status AccountList::CheckName(std::string_view name, const TUser* account) const {
    // A "\" would end the name inside folder paths.
    const bool valid = !name.empty() && Trim(name) == name && std::ranges::none_of(name, [](char c) {
        return c == '\\' || static_cast<unsigned char>(c) < ' ';
    });
    if (!valid) return Error(ErrorKind::Invalid, FormatText(NamedText::InvalidAccountName, name));
    const auto other = FindUser(name);
    if (other && other.get() != account)
        return Error(ErrorKind::Exists, FormatText(NamedText::AccountNameTaken, name));
    return {};
}

Result<Ref<TUser>> AccountList::Add(std::string_view name, MailProtocol protocol, const fs::path& chosen) {
    if (auto checked = CheckName(name, nullptr); !checked) return checked.error();
    if (!chosen.empty() && IsUsedByOthers(chosen))
        return Error(ErrorKind::Exists, FormatText(NamedText::AccountDirectoryInUse, chosen.string()));
    std::error_code ignored;
    const fs::path home =
        chosen.empty() ? FreshPathIn(context_.dataFolder, FolderName(name)) : fs::absolute(chosen, ignored);
    ForgetDirectory(home); // Whatever was there before is gone.
    const bool isBack = HoldsAccount(home);
    if (const auto original = isBack ? FindOriginal(*this, context_, home) : nullptr)
        return Error(ErrorKind::Exists,
                     FormatText(NamedText::AccountDirectoryIsCopy, home.string(), original->GetName()));
    auto account = MakeRef<TUser>(context_, TUser::Role::Account, home);
    if (isBack) {
        account->LoadSettings();
        if (!account->IsAvailable())
            return Error(ErrorKind::NoAccess, FormatText(NamedText::AccountUnreadable, home.string()));
        // Older programs named the directory after the account.
        const std::string own = account->GetName(), before = own.empty() ? home.filename().string() : own;
        if (before != name) account->Set(AccountProperty::FormerName, before);
    } else {
        account->Set(AccountProperty::Protocol, static_cast<std::int32_t>(protocol));
        account->Set(AccountProperty::ReceiveConnection, static_cast<std::int32_t>(ConnectionSecurity::Tls));
        account->Set(AccountProperty::SendConnection, static_cast<std::int32_t>(ConnectionSecurity::Tls));
        // A confirmation tells a stranger that the address is in use, so sending it unasked is the user's
        // choice.
        account->Set(AccountProperty::AskBeforeReadingConfirmation, true);
        account->Set(AccountProperty::NtlmTrusted, false);
        account->ConvertOldForms();
        account->ResetTemplates(true);
    }
    account->Set(AccountProperty::Name, std::string(name));
    account->Set(AccountProperty::TakenOut, false);
    account->GetAccountId();
    (void)GetLastUnmarkedDay(*account); // It is noted with the settings.
    if (auto saved = account->SaveSettings(); !saved) return saved.error();
    {
        const std::lock_guard lock(mutex_);
        accounts_.push_back(account);
    }
    if (auto written = Write({}); !written) {
        {
            const std::lock_guard lock(mutex_);
            std::erase(accounts_, account);
        }
        // The next start would find the account by its files.
        if (!isBack && !DeleteHome(home))
            LogError("Records", "the files of " + account->GetName() + " stayed");
        return written.error();
    }
    ExpectDirectoryOf(account->GetFile(DataFiles::AccountSettings));
    return account;
}

Status AccountList::Revive(TUser& account) {
    const bool isDefault = account.Get(AccountProperty::DefaultAccount);
    account.availability_ = TUser::Availability::Available;
    account.LoadSettings();
    if (!account.IsAvailable())
        return Error(ErrorKind::NoAccess,
                     FormatText(NamedText::AccountUnreadable, account.GetHomeDir().string()));
    if (isDefault) SetDefault(account);
    account.GetAccountId();
    (void)GetLastUnmarkedDay(account);
    ExpectDirectoryOf(account.GetFile(DataFiles::AccountSettings));
    return account.SaveSettings();
}

Status AccountList::Rename(TUser& account, std::string_view name) {
    if (auto checked = CheckName(name, &account); !checked) return checked;
    const std::string oldName = account.GetName();
    account.Set(AccountProperty::Name, std::string(name));
    if (auto saved = account.SaveSettings(); !saved) {
        account.Set(AccountProperty::Name, oldName);
        return saved;
    }
    // The name in the settings counts. The list repeats it, and is written again by the next Store().
    if (auto written = Write({}); !written) LogError("Records", written.error().text);
    return {};
}

void AccountList::SetOrder(const std::vector<Ref<TUser>>& accounts) {
    const std::lock_guard lock(mutex_);
    const auto place = [&](const Ref<TUser>& account) {
        return std::ranges::find(accounts, account) - accounts.begin();
    };
    std::ranges::stable_sort(accounts_, {}, place);
    changed_ = true;
}

Status AccountList::Remove(TUser& account, Files files, const std::function<void()>& beforeDeleting) {
    const Ref<TUser> kept(&account);
    std::vector<Ref<TUser>> before = All();
    const auto mark = [&](bool takenOut) {
        account.Set(AccountProperty::TakenOut, takenOut);
        return account.SaveSettings();
    };
    // The program may be killed before the settings are deleted. The account must not come back then.
    if (account.IsAvailable())
        if (auto marked = mark(true); !marked && files == Files::Keep) return marked;
    KeepCopiesAway(*this, account);
    {
        const std::lock_guard lock(mutex_);
        std::erase(accounts_, kept);
    }
    const fs::path home = account.GetHomeDir();
    if (auto written = Write(files == Files::Delete ? home : fs::path()); !written) {
        {
            const std::lock_guard lock(mutex_);
            accounts_ = std::move(before);
        }
        if (account.IsAvailable() && !mark(false))
            LogError("Records", account.GetName() + " may be missing at the next start");
        return written;
    }
    account.removal_.request_stop();
    ForgetDirectory(home);
    if (files == Files::Delete) {
        const std::lock_guard saving(account.saving_);
        std::error_code ignored;
        for (const fs::path& file : SettingsFilesIn(home)) fs::remove(file, ignored);
    }
    if (beforeDeleting) beforeDeleting();
    if (files == Files::Keep) return {};
    if (auto deleted = DeleteHome(home); !deleted) return deleted;
    return Write({});
}

Status AccountList::DeleteHome(const fs::path& home) const {
    return RemoveAccountFiles(home, PlaceOf(context_.dataFolder, home));
}

void AccountList::SetDefault(TUser& account) {
    for (const auto& other : All()) {
        const bool is = other.get() == &account;
        if (other->Get(AccountProperty::DefaultAccount) == is) continue;
        other->Set(AccountProperty::DefaultAccount, is);
        changed_ = true;
    }
}

Ref<TUser> AccountList::Default() const {
    const auto accounts = All();
    for (const auto& account : accounts)
        if (account->IsAccessible() && account->Get(AccountProperty::DefaultAccount)) return account;
    for (const auto& account : accounts)
        if (account->IsAccessible()) return account;
    return nullptr;
}

Status AccountList::MoveHome(TUser& account, const fs::path& newHome) {
    const fs::path oldHome = account.GetHomeDir(), attachments = account.GetAttachmentDir();
    if (LiesIn(oldHome, newHome) || LiesIn(newHome, context_.dataFolder))
        return Error(ErrorKind::Invalid, FormatText(NamedText::AccountNotMovedThere, newHome.string()));
    const auto use = [&](const fs::path& home) {
        const std::lock_guard lock(account.mutex_);
        account.home_ = home;
    };
    const auto switchOver = [&] {
        use(newHome);
        Status written = Write({});
        if (!written) use(oldHome);
        return written;
    };
    // Outside the data folder, the directory may be full of the user's own files.
    const auto isOwn = [&](std::string_view name) {
        return IsAccountFile(name) || IsBaseName(name) ||
               std::ranges::any_of(ListDirectory(oldHome / name), [](const fs::directory_entry& entry) {
                   return IsBaseFile(entry.path().filename().string());
               });
    };
    const Status moved = PlaceOf(context_.dataFolder, oldHome) == Place::DataFolder
                             ? MoveFolder(oldHome, newHome, switchOver)
                             : MoveFolder(oldHome, newHome, switchOver, isOwn);
    if (moved) {
        ForgetDirectory(oldHome);
        ExpectDirectoryOf(account.GetFile(DataFiles::AccountSettings));
        FollowAttachments(account, attachments, oldHome);
    }
    const std::lock_guard saving(account.saving_);
    account.settingsTime_ = account.SettingsFileTime();
    return moved;
}

}
