#include "store/folders/MailStore.h"

#include <algorithm>
#include <charconv>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "store/accounts/AccountAccess.h"
#include "store/accounts/AccountFiles.h"
#include "store/accounts/CopiesAhead.h"
#include "store/accounts/FormerName.h"
#include "store/config/ColorGroups.h"
#include "store/config/InputHistory.h"
#include "store/folders/AccountOrder.h"
#include "store/folders/DeletedBases.h"
#include "store/folders/PurgeGuard.h"
#include "store/folders/SharedBases.h"
#include "store/folders/TemporaryFolder.h"
#include "store/folders/TextNames.h"
#include "store/msgbase/ExpectedBases.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

// This file exists in the data folder while a store is in use. If it is there at the start, the last run
// crashed or could not save, and the counters of folders may be older than their messages.
constexpr std::string_view kInUse = "store.inuse";

constexpr std::string_view kFolderLine = "\\\\\\", kAccountLine = "\\\\"; // of the order file

// Problems with equal keys are reported once. A full disk concerns every file.
std::string KeyOf(const Error& problem) { return problem.kind == ErrorKind::NoSpace ? "" : problem.text; }

// Where messages go that are deleted in this account.
void FollowPath(FolderTree& tree, std::string_view oldPath, std::string_view newPath) {
    TUser& account = tree.Account();
    const auto update = [&](auto& owner, const Property<std::string>& property) {
        const std::string stored = owner.Get(property);
        if (stored.empty()) return;
        const std::string full = stored.starts_with("\\\\")
                                     ? stored
                                     : std::string(kAccountLine) + account.GetName() + "\\" + stored;
        const bool meant = StartsWithNoCase(full, oldPath) &&
                           (full.size() == oldPath.size() || full[oldPath.size()] == '\\');
        if (meant)
            owner.Set(property,
                      newPath.empty() ? std::string() : std::string(newPath) + full.substr(oldPath.size()));
    };
    update(account, AccountProperty::DeleteFolderPath);
    update(account, AccountProperty::AltDeleteFolderPath);
    for (TMailFolder* folder : tree.All()) {
        update(*folder, FolderProperty::DeleteFolderPath);
        update(*folder, FolderProperty::AltDeleteFolderPath);
    }
}

}

MailStore::MailStore(const StoreContext& context)
    : context_(context),
      changes_(context.mainQueue),
      accounts_(context_),
      colorGroups_(std::make_unique<TColorGroupList>(context.files, context.dataFolder)) {
    changes_.SetFirst([this](std::vector<FolderChange>& changes) { ApplyCounts(changes); });
    changes_.SetUnsavedHandler([this] {
        if (log_)
            for (const auto& [number, tree] : trees_)
                log_->SetLimit(number, tree->Account().Get(AccountProperty::LogSizeLimit));
        if (onUnsaved_) onUnsaved_();
    });
}

MailStore::~MailStore() {
    counter_ = {};
    AwaitDeletedBases();
    log_.reset();
    changes_.SetFirst({});
    changes_.SetUnsavedHandler({});
}

Status MailStore::Load() {
    if (auto made = platform::MakeFolders(context_.dataFolder); !made) return made;
    const fs::path mark = context_.dataFolder / kInUse;
    std::error_code ignored;
    const bool countsAreStale = fs::exists(mark, ignored);
    TTmpMailFolder::RemoveLeftovers(context_.dataFolder);
    CopiesAhead::RemoveLeftovers(context_);
    // A full disk must not keep the user from reading mail.
    if (auto file = platform::File::Open(mark, platform::OpenMode::Create);
        !file && file.error().kind != ErrorKind::NoSpace)
        return file.error();

    if (auto loaded = colorGroups_->LoadColorGroups(); !loaded) TellUser(loaded.error().text);
    const Status listed = accounts_.Load();
    log_ = std::make_unique<TLogThread>(context_.files, [this](std::uint32_t number, bool errors) {
        const std::lock_guard lock(mutex_);
        if (const auto root = rootFolders_.find(number); root != rootFolders_.end())
            changes_.Notify({.folder = root->second, .log = true, .logError = errors});
    });
    LoadAccount(Ref(&accounts_.Root()));
    for (const auto& account : accounts_.All()) LoadAccount(account);

    const auto lines = context_.files.ReadOrRecover(
        accounts_.Root().GetFile(DataFiles::AccountOrder),
        [](std::string_view text) { return IsValidUtf8(text) && text.find('\0') == text.npos; });
    if (lines)
        for (const std::string_view line : SplitLines(*lines)) order_.emplace_back(line);
    loaded_ = true;
    CountAgain(countsAreStale);
    return listed;
}

void MailStore::LoadFolders(const Ref<TUser>& account) {
    auto& tree = trees_[account->Number()] = std::make_unique<FolderTree>(*this, account);
    tree->Load();
    const std::lock_guard lock(mutex_);
    rootFolders_[account->Number()] = tree->Root().Number();
}

bool MailStore::ReloadIfChanged(TUser& account) {
    if (!account.IsAvailable()) return false;
    account.ReloadSettingsIfChanged();
    if (!Folders(account).WasChangedByOthers()) return false;
    Folders(account).EndAll();
    LoadFolders(Ref(&account));
    for (const TMailFolder* folder : Folders(account).All()) folder->Handle()->countsKnown_ = false;
    CountAgain(false);
    changes_.Notify({.subfolders = true});
    return true;
}

void MailStore::LoadAccount(const Ref<TUser>& account) {
    account->SetChangeCallback([changes = changes_]() mutable { changes.NoteUnsaved(); });
    LoadFolders(account);
    if (const std::string former = account->Get(AccountProperty::FormerName); !former.empty())
        FollowPath(Folders(*account), std::string(kAccountLine) + former,
                   std::string(kAccountLine) + account->GetName());
    auto& templates = templates_[account->Number()] =
        std::make_unique<TQTStorage>(context_.files, account->GetHomeDir());
    if (auto loaded = templates->Load(); !loaded && account->IsAvailable()) TellUser(loaded.error().text);
    if (account->IsAvailable()) StartLog(*account);
    ReportNotPurged(*account);
    LogStartupTiming("LoadFolders " + account->GetName());
}

void MailStore::StartLog(const TUser& account) {
    log_->AddAccount(account.Number(), account.GetHomeDir(), account.Get(AccountProperty::LogSizeLimit));
}

TQTStorage& MailStore::QuickTemplates(const TUser& account) const { return *templates_.at(account.Number()); }

std::shared_ptr<TInputHistory> MailStore::History(const TUser& account) {
    constexpr int kFinderSearches = 16;
    auto& history = histories_[Ref(&account)];
    if (!history) {
        history = std::make_shared<TInputHistory>();
        if (auto loaded = history->LoadFromFile(context_.files, account.GetFile(DataFiles::AccountHistories));
            !loaded)
            LogError("InputHistory", loaded.error().text);
        history->SetLimit("MessageFinderSearches", kFinderSearches);
    }
    history->SetDefaultLimit(account.Get(AccountProperty::HistoryLength));
    return history;
}

std::optional<std::string> MailStore::FindQuickTemplate(const TUser& account, std::string_view handle) const {
    std::vector<const TQTStorage*> others;
    for (const auto& [number, templates] : templates_) {
        const Ref<TUser> owner = accounts_.FindByNumber(number);
        if (number != account.Number() && owner && !owner->IsRoot() && owner->IsAvailable())
            others.push_back(templates.get());
    }
    return FindQuickTemplateText(handle, &QuickTemplates(account), &QuickTemplates(Root()), others);
}

void MailStore::CountAgain(bool all) {
    std::vector<Ref<FolderHandle>> folders;
    for (const auto& [number, handle] : handles_) {
        // The number of drafts in an Outbox is not stored.
        const TMailFolder* folder = FindFolderByNumber(number);
        const bool mayHaveDrafts =
            folder && folder->GetStandardFolder() == StandardFolder::Outbox && handle->GetCounts().total > 0;
        if (handle->HasBase() && (all || mayHaveDrafts || !handle->CountsKnown())) folders.push_back(handle);
    }
    if (folders.empty()) return;
    for (const auto& folder : folders) folder->countsKnown_ = false;
    counter_ = platform::Thread("count", [folders = std::move(folders)](std::stop_token stop) {
        for (const auto& folder : folders) {
            if (stop.stop_requested()) return;
            if (auto counted = folder->Recount(); !counted)
                LogError("Records", "counting " + folder->DisplayName() + ": " + counted.error().text);
        }
    });
}

void MailStore::Save() {
    if (!loaded_) return;
    std::set<std::string> problems;
    const auto check = [&](const Status& saved) {
        if (saved) return;
        const std::string key = KeyOf(saved.error());
        if (problems.insert(key).second && !saveProblems_.contains(key)) TellUser(saved.error().text);
    };
    for (const Error& problem : accounts_.StoreSettings()) check(problem);
    for (const auto& [number, tree] : trees_) {
        const Status saved = tree->Save(), there = saved ? Status() : CheckDisk(tree->Account());
        check(there ? saved : there);
    }
    check(accounts_.Store());
    saveProblems_ = std::move(problems);
    std::erase_if(histories_, [this](const auto& entry) { return !trees_.contains(entry.first->Number()); });
    for (const auto& [account, history] : histories_) {
        if (!account->IsAvailable()) continue;
        if (auto saved = history->SaveToFile(context_.files, account->GetFile(DataFiles::AccountHistories));
            !saved)
            LogError("InputHistory", saved.error().text);
    }
}

void MailStore::Close() {
    if (loaded_) {
        ReloadIfChanged(Root());
        for (const auto& account : accounts_.All()) ReloadIfChanged(*account);
    }
    if (loaded_) NoteEndOfRun(*this);
    saveProblems_.clear();
    counter_ = {};
    AwaitDeletedBases();
    log_.reset(); // writes what is waiting
    Save();
    std::error_code ignored;
    // The next run counts the folders again if counting was unfinished or its result could not be saved.
    const bool counted = std::ranges::all_of(
        handles_, [](const auto& h) { return !h.second->HasBase() || h.second->CountsKnown(); });
    if (loaded_ && counted && saveProblems_.empty()) fs::remove(context_.dataFolder / kInUse, ignored);
    loaded_ = false;
}

FolderTree& MailStore::Folders(const TUser& account) const { return *trees_.at(account.Number()); }

Result<Ref<TUser>> MailStore::AddAccount(std::string_view name, MailProtocol protocol, const fs::path& home) {
    auto account = accounts_.Add(name, protocol, home);
    if (!account) return account;
    LoadAccount(*account);
    const std::string former = (*account)->Get(AccountProperty::FormerName);
    const Ref<TUser> present = accounts_.FindUser(former);
    // Outside the account, its former name may mean another one by now.
    if (!former.empty() && (!present || present == *account))
        PathChanged(std::string(kAccountLine) + former, std::string(kAccountLine) + std::string(name));
    changes_.Notify({.subfolders = true});
    return account;
}

Status MailStore::ReviveAccount(TUser& account) {
    if (auto revived = accounts_.Revive(account); !revived) return revived;
    Folders(account).EndAll();
    histories_.erase(Ref(&account));
    LoadAccount(Ref(&account));
    changes_.Notify({.subfolders = true});
    return {};
}

Status MailStore::RenameAccount(TUser& account, std::string_view name) {
    const std::string oldPath = std::string(kAccountLine) + account.GetName();
    if (auto renamed = accounts_.Rename(account, name); !renamed) {
        saveProblems_.insert(KeyOf(renamed.error())); // The caller reports it. Save tries again soon.
        return renamed;
    }
    Folders(account).Place(Folders(account).Root());
    PathChanged(oldPath, std::string(kAccountLine) + std::string(name));
    changes_.Notify({.subfolders = true});
    return {};
}

Status MailStore::RemoveAccount(TUser& account, AccountList::Files files) {
    const Ref<TUser> kept(&account);
    if (files == AccountList::Files::Delete)
        for (const auto& [number, folder] : folders_)
            if (folder->tree_ != &Folders(account) && folder->Handle()->HasBase() &&
                LiesIn(account.GetHomeDir(), folder->Handle()->BaseFile()))
                return Error(ErrorKind::Refused,
                             FormatText(NamedText::AccountHoldsOtherFolder, account.GetName(),
                                        folder->GetDisplayPath(), account.GetHomeDir().string()));
    AwaitDeletedBases();
    if (auto saved = Folders(account).Save(); !saved && files == AccountList::Files::Keep) return saved;
    log_->RemoveAccount(account.Number());
    const Status removed = accounts_.Remove(account, files, [&] {
        Folders(account).EndAll();
        if (files == AccountList::Files::Delete)
            for (const TMailFolder* folder : Folders(account).All())
                if (folder->Handle()->HasBase() && !FindOtherUser(*this, *folder)) {
                    ForgetExpectedBase(folder->Handle()->BaseFile());
                    RemoveBaseFiles(folder->Handle()->BaseFile().parent_path());
                }
        // What is still registered are temporary folders, which their windows keep alive.
        for (const auto& [number, folder] : folders_) {
            if (folder->tree_ != &Folders(account)) continue;
            folder->tree_ = &Folders(Root());
            folder->parent_ = &folder->tree_->Root();
        }
        templates_.erase(account.Number());
        trees_.erase(account.Number());
    });
    if (trees_.contains(account.Number())) { // it stays
        StartLog(account);
        return removed;
    }
    PathChanged(std::string(kAccountLine) + account.GetName(), {});
    changes_.Notify({.subfolders = true});
    return removed;
}

Status MailStore::MoveAccount(TUser& account, const fs::path& newHome) {
    AwaitDeletedBases();
    FolderTree& tree = Folders(account);
    if (auto saved = tree.Save(); !saved) return saved;
    log_->RemoveAccount(account.Number());
    std::vector<TUnixMsgBase> bases; // what would arrive in them on the way is refused
    for (const TMailFolder* folder : tree.All())
        if (folder->Handle()->HasBase())
            bases.emplace_back(context_.files, folder->Handle()->BaseFile()).BlockWrites(true);
    Status moved = accounts_.MoveHome(account, newHome);
    if (moved) {
        tree.HomeMoved();
        TQTStorage& templates = QuickTemplates(account);
        templates.MovedTo(account.GetHomeDir() / templates.Path().filename());
    }
    for (const TMailFolder* folder : tree.All()) // where they are now
        if (folder->Handle()->HasBase()) folder->Handle()->OpenBase()->BlockWrites(false);
    StartLog(account);
    return moved;
}

std::vector<MailStore::TopEntry> MailStore::GetOrder() const {
    std::vector<TopEntry> known, order;
    for (const auto& account : accounts_.All()) known.emplace_back(account);
    for (TMailFolder* folder : Folders(Root()).Root().Subfolders()) known.emplace_back(folder);
    for (const std::string& line : order_) {
        const auto found =
            std::ranges::find_if(known, [&](const TopEntry& entry) { return LineOf(entry) == line; });
        if (found == known.end()) continue;
        order.push_back(std::move(*found));
        known.erase(found);
    }
    std::ranges::move(known, std::back_inserter(order));
    return order;
}

std::string MailStore::LineOf(const TopEntry& entry) {
    if (const auto* account = std::get_if<Ref<TUser>>(&entry))
        return std::string(kAccountLine) + (*account)->GetName();
    return std::string(kFolderLine) + std::get<TMailFolder*>(entry)->GetName();
}

Status MailStore::SetOrder(const std::vector<TopEntry>& order) {
    std::vector<Ref<TUser>> accounts;
    std::vector<std::string> lines;
    for (const TopEntry& entry : order) {
        lines.push_back(LineOf(entry));
        if (const auto* account = std::get_if<Ref<TUser>>(&entry)) accounts.push_back(*account);
    }
    const fs::path file = AccountOrderFile(accounts_);
    if (auto written = context_.files.Replace(file, Join(lines, "\r\n")); !written) return written;
    order_ = std::move(lines);
    const bool isForAll = file == Root().GetFile(DataFiles::AccountOrder);
    if (isForAll) accounts_.SetOrder(accounts);
    changes_.Notify({.subfolders = true});
    return isForAll ? accounts_.Store() : Status();
}

TMailFolder* MailStore::FindFolder(std::string_view path) const {
    if (!path.starts_with("\\\\")) return nullptr;
    path.remove_prefix(2);
    const auto account = accounts_.FindUser(CutToken(path, '\\'));
    return account ? Folders(*account).FindByPath(path) : nullptr;
}

TMailFolder* MailStore::FindFolderByIds(std::int64_t folderId, std::int64_t uniqueId) const {
    for (const auto& [number, folder] : folders_)
        if (!folder->IsRoot() && folder->GetFolderId() == folderId && folder->GetUniqueId() == uniqueId)
            return folder;
    return nullptr;
}

TMailFolder* MailStore::FindFolderByLink(std::string_view idText) const {
    const auto number = [&] {
        std::int64_t value = 0;
        const std::string_view digits = CutToken(idText, ':');
        std::from_chars(digits.data(), digits.data() + digits.size(), value, 16);
        return value;
    };
    const std::int64_t folderId = number(), uniqueId = number();
    TMailFolder* folder = FindFolderByIds(folderId, uniqueId);
    return folder ? folder : FindFolder(idText);
}

TMailFolder* MailStore::FindFolderByNumber(std::uint32_t number) const {
    const auto found = folders_.find(number);
    return found == folders_.end() ? nullptr : found->second;
}

Ref<FolderHandle> MailStore::FindHandle(std::uint32_t number) const {
    const std::lock_guard lock(mutex_);
    const auto found = handles_.find(number);
    return found == handles_.end() ? nullptr : found->second;
}

Result<TMailFolder*> MailStore::MakeFolder(std::string_view path, TUser& account) {
    Ref<TUser> owner(&account);
    if (path.starts_with("\\\\")) {
        path.remove_prefix(2);
        const std::string name(Trim(CutToken(path, '\\')));
        owner = accounts_.FindUser(name);
        if (!owner) return Error(ErrorKind::NotFound, FormatText(NamedText::NoAccountOfThatName, name));
    }
    FolderTree& tree = Folders(*owner);
    TMailFolder* folder = &tree.Root();
    std::string below;
    for (std::string_view name : Split(path, '\\')) {
        name = Trim(name);
        if (name.empty()) continue;
        below += "\\" + std::string(name);
        TMailFolder* next = tree.FindByPath(below);
        if (!next) {
            auto added = tree.Add(*folder, name);
            if (!added) return added;
            next = *added;
        }
        folder = next;
    }
    if (!folder->IsRoot()) return folder;
    return tree.Ensure(StandardFolder::Inbox);
}

// Brings what changed in a folder to those above it, so that one new message costs one addition for each.
void MailStore::ApplyCounts(std::vector<FolderChange>& changes) {
    std::map<std::uint32_t, bool> above;
    for (const FolderChange& change : changes) {
        TMailFolder* folder = change.counts || change.settings ? FindFolderByNumber(change.folder) : nullptr;
        if (!folder) continue;
        const FolderCounts now = folder->PropagatesCounters() ? folder->GetCounts() : FolderCounts{};
        const FolderCounts difference = now - folder->applied_;
        folder->applied_ = now;
        if (difference == FolderCounts{}) continue;
        for (TMailFolder* parent = folder->parent_; parent; parent = parent->parent_) {
            parent->below_ += difference;
            above[parent->Number()] = true;
        }
    }
    for (FolderChange& change : changes)
        if (above.erase(change.folder) != 0) change.counts = true;
    for (const auto& [number, changed] : above) changes.push_back({.folder = number, .counts = changed});
}

void MailStore::Register(TMailFolder& folder) {
    folders_[folder.Number()] = &folder;
    const std::lock_guard lock(mutex_);
    handles_[folder.Number()] = folder.Handle();
}

void MailStore::Forget(std::uint32_t number) {
    folders_.erase(number);
    const std::lock_guard lock(mutex_);
    handles_.erase(number);
}

EventWatcher MailStore::WatchPaths(PathWatcher watcher) {
    auto entry = std::make_shared<PathWatcher>(std::move(watcher));
    pathWatchers_.push_back(entry);
    return EventWatcher(std::move(entry));
}

void MailStore::PathChanged(std::string_view oldPath, std::string_view newPath) {
    if (const auto line = std::ranges::find(order_, oldPath); line != order_.end() && !newPath.empty()) {
        *line = newPath;
        if (auto written = context_.files.Replace(AccountOrderFile(accounts_), Join(order_, "\r\n"));
            !written)
            LogError("Records", "the order of accounts: " + written.error().text);
    }
    for (const auto& entry : pathWatchers_)
        if (const auto watcher = entry.lock()) (*watcher)(oldPath, newPath);
    for (const auto& [number, tree] : trees_) FollowPath(*tree, oldPath, newPath);
}

}
