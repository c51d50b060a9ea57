#include "filters/run/SortingOffices.h"

#include <algorithm>
#include <utility>

#include "core/Log.h"
#include "core/NameList.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "filters/conditions/ConditionKinds.h"
#include "filters/rules/LegacyRule.h"
#include "filters/run/RuleServices.h"
#include "filters/run/TextNames.h"
#include "store/accounts/AccountAccess.h"
#include "store/accounts/FormerName.h"
#include "store/accounts/OldSettings.h"
#include "store/folders/FolderIdList.h"

namespace mailer::filters {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view kKnownFolder = "$Known$";

fs::file_time_type WriteTimeOf(const fs::path& file) {
    std::error_code missing;
    return fs::last_write_time(file, missing);
}

std::set<std::string> TakenOverRules(const TUser& account) {
    const std::string list = account.Get(AccountProperty::TakenOverRules);
    std::set<std::string> uids;
    for (const std::string_view uid : Split(list, ','))
        if (!Trim(uid).empty()) uids.emplace(Trim(uid));
    return uids;
}

void ReportUnreadLines(const TUser& account, const TMsgFilterList& list) {
    for (const auto& entry : list.GetEntries())
        if (entry.rule && entry.rule->isActive && entry.rule->GetCondition().GetUnreadLine())
            TellUser(account.GetName() + (account.IsRoot() ? "" : ": ") + DescribeUnreadLine(*entry.rule));
}

// Returns the account's name in a path such as "\\Ann\Inbox".
std::string_view AccountIn(std::string_view path) {
    if (!path.starts_with("\\\\")) return {};
    path.remove_prefix(2);
    return path.substr(0, path.find('\\'));
}

// Replaces the paths of an old rule by those of existing folders.
std::string ResolveFolders(TMsgFilter& old, const FolderTree& tree) {
    const AccountList& accounts = tree.Store().Accounts();
    // The source is in this account, which may have had another name. Another account may have that name now.
    const TUser& account = tree.Account();
    if (const std::string name(AccountIn(old.sourceFolder));
        !name.empty() && !account.IsRoot() && accounts.FindUser(name).get() != &account)
        for (std::string* path : {&old.sourceFolder, &old.destinationFolder, &old.copyFolder})
            *path = ReplaceFolderPath(*path, "\\\\" + name, "\\\\" + account.GetName()).value_or(*path);

    const auto& topFolders = tree.Root().Subfolders();
    const TMailFolder* source = tree.FindFolder(old.sourceFolder);
    if (!source && !topFolders.empty()) source = topFolders.front();
    const auto pathOf = [](const TMailFolder* folder) { return folder ? folder->GetPath() : std::string(); };
    // The other account may be added later, and an IMAP server has yet to list its folders.
    const auto mayAppear = [&](const std::string& path) {
        const std::string name(AccountIn(path));
        const Ref<TUser> owner = name.empty() ? Ref<TUser>(&tree.Account()) : accounts.FindUser(name);
        return !path.empty() && (!owner || owner->GetProtocol() == MailProtocol::Imap);
    };
    const auto resolve = [&](std::string& path, const TMailFolder* otherwise) {
        const TMailFolder* folder = tree.FindFolder(path);
        if (folder || !mayAppear(path)) path = pathOf(folder ? folder : otherwise);
    };
    resolve(old.destinationFolder, source);
    resolve(old.copyFolder, nullptr);
    old.sourceFolder = pathOf(source);
    TFolderIDList ids;
    if (source) ids.Add(*source);
    return ids.GetText(tree.Store());
}

// The inactive rule that every account starts with. Its folder is made when the rule first moves a message.
RuleRef MakeKnownRule(const TUser& account) {
    TMsgFilter old{.name = "<Known>", .isActive = false};
    old.options.set(TMsgFilter::kKnownSendersBit);
    old.destinationFolder = "\\\\" + account.GetName() + "\\" + std::string(kKnownFolder);
    auto rule = std::make_shared<TMessageFilter>(ConvertLegacyRule(old, 0, {}));
    std::get<StoreSettings>(rule->actions.front().settings).options |= StoreSettings::AutoFolder;
    return rule;
}

}

void LogForRules(const TUser& account, LogLevel level, std::string text) {
    PostLogEvent({.time = platform::SystemClock().NowSeconds(),
                  .account = account.Number(),
                  .accountName = account.GetName(),
                  .level = level,
                  .category = LogCategory::Filter,
                  .text = std::move(text)});
}

std::string DescribeUnreadLine(const TMessageFilter& rule) {
    constexpr std::size_t kMaxShown = 100;
    return FormatText(NamedText::RuleUnreadLine, rule.name,
                      CutUtf8(rule.GetCondition().GetUnreadLine().value_or(""), kMaxShown));
}

void RuleSnapshot::ForEachRule(RuleSetKind kind,
                               const std::function<bool(const TMsgFilterList&, std::size_t)>& visit) const {
    const auto& [shared, own] = SetsOf(kind);
    for (std::size_t i = 0; i < shared.GetCount(); ++i)
        if (const RuleRef& rule = shared.GetEntries()[i].rule; rule && takenOver.contains(rule->uid))
            if (!visit(shared, i)) return;
    for (std::size_t i = 0; i < own.GetCount(); i = own.GetSubtreeEnd(i))
        if (own.GetEntries()[i].rule && !visit(own, i)) return;
}

std::optional<unsigned> RuleSnapshot::GetServerSearchFlags() const {
    std::optional<unsigned> flags;
    ForEachRule(RuleSetKind::Incoming, [&](const TMsgFilterList& set, std::size_t index) {
        for (const auto& entry : set.GetSubtree(index))
            if (entry.rule && entry.rule->isActive && !excluded.contains(entry.rule.get()) &&
                !notForNewMail.contains(entry.rule.get()))
                flags = flags.value_or(0) | entry.rule->GetCondition().GetFlags();
        return true;
    });
    return flags;
}

SortingOffices::SortingOffices(MailStore& store)
    : store_(store),
      textContext_{PathMacros(store.Context().dataFolder)},
      pathWatcher_(store.WatchPaths(
          [this](std::string_view oldPath, std::string_view newPath) { FollowPath(oldPath, newPath); })) {}

std::vector<Ref<TUser>> SortingOffices::AllUsers() const {
    std::vector<Ref<TUser>> users = store_.Accounts().All();
    users.insert(users.begin(), Ref<TUser>(&store_.Root()));
    return users;
}

TFilterStorage* SortingOffices::GetFilterDB(TUser& account) {
    if (!std::exchange(areIdsChecked_, true)) CheckupFilters();
    if (!account.IsAvailable() || account.GetRemovalToken().stop_requested()) return nullptr;
    const Office& office = offices_[account.Number()];
    const fs::path file = account.GetFile(DataFiles::AccountFilters);
    if (!office.storage || office.storage->Path() != file) return LoadFilters(account);
    // While the disk is missing, the rules that were read before it are used.
    if (!CheckDisk(account)) {
        NoteWritten(account);
        return office.storage.get();
    }
    return office.writeTime == WriteTimeOf(file) ? office.storage.get() : LoadFilters(account);
}

TFilterStorage* SortingOffices::LoadFilters(TUser& account) {
    LogStartupTiming("LoadSortingStart " + account.GetName());
    const fs::path file = account.GetFile(DataFiles::AccountFilters);
    std::error_code failure;
    const Status there = CheckDisk(account);
    const bool isNew =
        !fs::exists(file, failure) && !failure && !fs::exists(platform::PreviousName(file), failure) && there;
    RuleTextContext context = textContext_;
    context.getPrintTemplate = [this] {
        return textContext_.getPrintTemplate ? textContext_.getPrintTemplate() : std::string();
    };
    if (const Status converted = isNew ? ConvertOldRules(account, file) : Status(); !converted)
        TellUser(FormatText(NamedText::RuleFileNotSaved, account.GetName(), converted.error().text));
    auto& storage = offices_[account.Number()].storage;
    storage = std::make_unique<TFilterStorage>(store_.Context().files, file, std::move(context));
    const Status opened = storage->Open();
    if (!opened)
        TellUser(
            FormatText(NamedText::RuleFileNotRead, account.GetName(), (there ? opened : there).error().text));
    NoteWritten(account);
    if (const std::string former = account.Get(AccountProperty::FormerName); opened && !former.empty()) {
        account.Set(AccountProperty::FormerName, {});
        ChangeRules(account, [&](TMessageFilter& rule) {
            return rule.RenameFolderRefs([&](const std::string& path) {
                return ReplaceFolderPath(path, "\\\\" + former, "\\\\" + account.GetName()).value_or(path);
            });
        });
    }
    for (const RuleSetKind kind : kRuleSetKinds) ReportUnreadLines(account, storage->GetFilterList(kind));
    return storage.get();
}

void SortingOffices::NoteWritten(const TUser& account) {
    Office& office = offices_[account.Number()];
    // The file is read again when its disk is back, even if there is none.
    office.writeTime = CheckDisk(account) ? WriteTimeOf(office.storage->Path()) : fs::file_time_type::max();
}

// The new file appears only when it is complete, so an interrupted conversion is repeated.
Status SortingOffices::ConvertOldRules(TUser& account, const fs::path& newFile) {
    // An older version may have written the file without encryption.
    PlainFiles plainFiles;
    fs::path file = account.GetFile(kOldRuleFile);
    Result<std::string> bytes = store_.Context().files.Read(file);
    if (!bytes && bytes.error().kind == ErrorKind::NotFound)
        bytes = plainFiles.Read(file = account.GetHomeDir() / kOldRuleFile.plain);
    LegacyRuleFile old = bytes ? ReadLegacyRules(*bytes) : LegacyRuleFile{};
    if (!old.isComplete && (bytes || bytes.error().kind != ErrorKind::NotFound))
        TellUser(FormatText(NamedText::RuleOldFileDamaged, account.GetName(), file.string()));

    const fs::path partial = newFile.string() + ".part";
    std::error_code ignored;
    for (const fs::path& leftover : {partial, platform::PreviousName(partial)}) fs::remove(leftover, ignored);
    TFilterStorage storage(store_.Context().files, partial, textContext_);
    if (Status opened = storage.Open(); !opened) return opened;
    for (std::size_t list = 0; list < old.lists.size(); ++list) {
        TMsgFilterList set;
        bool needsKnownRule = list == 0 && !account.IsRoot() && account.GetProtocol() != MailProtocol::Imap;
        for (TMsgFilter& rule : old.lists[list]) {
            needsKnownRule &= !rule.options[TMsgFilter::kKnownSendersBit];
            std::string folderIds = ResolveFolders(rule, store_.Folders(account));
            set.Add(std::make_shared<TMessageFilter>(ConvertLegacyRule(rule, list, std::move(folderIds))));
        }
        if (needsKnownRule) set.Add(MakeKnownRule(account));
        if (set.GetCount() == 0) continue;
        if (Status saved = storage.SetFilterList(kRuleSetKinds[list], set); !saved) return saved;
    }
    fs::remove(platform::PreviousName(partial), ignored);
    return fs::exists(partial, ignored) ? platform::RenameReplacing(partial, newFile) : Status();
}

// Gives a new id to every rule whose id an earlier rule has.
void SortingOffices::CheckupFilters() {
    LogStartupTiming("CheckupFilters Start");
    std::set<std::string> seen;
    for (const Ref<TUser>& account : AllUsers())
        ChangeRules(*account, [&](TMessageFilter& rule) {
            if (seen.insert(rule.uid).second) return false;
            for (const Ref<TUser>& user : AllUsers()) DropTakenOverRule(*user, rule.uid);
            rule.uid = TMessageFilter::NewUID();
            return true;
        });
    LogStartupTiming("CheckupFilters End");
}

void SortingOffices::ChangeRules(TUser& account, const std::function<bool(TMessageFilter&)>& change) {
    TFilterStorage* storage = GetFilterDB(account);
    if (!storage) return;
    for (const RuleSetKind kind : kRuleSetKinds) {
        TMsgFilterList list = storage->GetFilterList(kind);
        bool changed = false;
        for (std::size_t i = 0; i < list.GetCount(); ++i) {
            if (!list.GetEntries()[i].rule) continue;
            auto copy = std::make_shared<TMessageFilter>(*list.GetEntries()[i].rule);
            if (!change(*copy)) continue;
            list.SetRule(i, std::move(copy));
            changed = true;
        }
        if (const Status saved = changed ? storage->SetFilterList(kind, list) : Status(); !saved)
            TellUser(FormatText(NamedText::RuleFileNotSaved, account.GetName(), saved.error().text));
    }
    NoteWritten(account);
}

void SortingOffices::FollowPath(std::string_view oldPath, std::string_view newPath) {
    // A removed account may be added again, so the rules of others go on naming its folders.
    const bool isAccount = oldPath.find('\\', 2) == oldPath.npos;
    if (isAccount && newPath.empty()) {
        std::erase_if(offices_, [&](const auto& office) {
            const Ref<TUser> account = store_.Accounts().FindByNumber(office.first);
            return office.first != store_.Root().Number() &&
                   (!account || account->GetRemovalToken().stop_requested());
        });
        return;
    }
    // Rules keep the path of a deleted folder. They report it, make the folder again if they may, or use it
    // when it comes back.
    if (newPath.empty()) return;
    for (const Ref<TUser>& account : AllUsers()) {
        const auto follow = [&](const std::string& path) {
            if (path.starts_with("\\\\")) return ReplaceFolderPath(path, oldPath, newPath).value_or(path);
            // In a shared rule, a relative path means a folder of whichever account runs it.
            if (account->IsRoot() || isAccount) return path;
            return ReplaceFolderPath("\\\\" + account->GetName() + "\\" + path, oldPath, newPath)
                .value_or(path);
        };
        ChangeRules(*account, [&](TMessageFilter& rule) { return rule.RenameFolderRefs(follow); });
    }
}

std::vector<std::string> SortingOffices::FindRulesFor(const TMailFolder& folder) {
    return FindNames([&folder, wanted = folder.GetPath()](TMessageFilter& rule, const TUser& account) {
        // In a shared rule, a relative path means a folder of whichever account runs it.
        const std::string home = "\\\\" + (account.IsRoot() ? folder.Account() : account).GetName() + "\\";
        bool isNamed = false;
        rule.RenameFolderRefs([&](const std::string& path) {
            const std::string full = path.starts_with("\\\\") ? path : home + path;
            isNamed |= ReplaceFolderPath(full, wanted, wanted).has_value();
            return path;
        });
        return isNamed;
    });
}

std::vector<std::string> SortingOffices::FindRulesFor(const addrbook::TAddressBook& book) {
    const auto contents = book.Contents();
    return FindNames([&](TMessageFilter& rule, const TUser&) {
        if (!rule.isActive) return false; // as the one that every account starts with
        bool isAsked = false;
        (void)rule.GetCondition().Transform([&](const TBasicMsgFilter& condition) {
            const ConditionType type = condition.Kind().type;
            isAsked |= type == ConditionType::AddressBook;
            if (type == ConditionType::AddressBookEx) isAsked |= Trim(condition.Fields()[2]).empty();
            if (type == ConditionType::AddressGroup)
                for (const std::string& name : SplitNameList(condition.Fields()[0], '+'))
                    isAsked |= contents->FindGroupByName(name) != nullptr;
            return condition;
        });
        return isAsked || rule.RenameBookRefs(false, book.Name(), {}, false) ||
               rule.RenameBookRefs(false, book.Id(), {}, false);
    });
}

std::vector<std::string> SortingOffices::FindNames(
    const std::function<bool(TMessageFilter&, const TUser&)>& uses) {
    std::vector<std::string> names;
    for (const Ref<TUser>& account : AllUsers()) {
        const TFilterStorage* storage = GetFilterDB(*account);
        for (const RuleSetKind kind : kRuleSetKinds)
            for (const auto& entry :
                 storage ? storage->GetFilterList(kind).GetEntries() : std::vector<TMsgFilterList::Entry>()) {
                if (!entry.rule) continue;
                TMessageFilter copy(*entry.rule);
                if (uses(copy, *account)) names.push_back(entry.rule->name);
            }
    }
    return names;
}

void SortingOffices::FollowBookName(const addrbook::TAddressBook::Renaming& renaming, bool isStillUsed) {
    for (const Ref<TUser>& account : AllUsers())
        ChangeRules(*account, [&](TMessageFilter& rule) {
            return rule.RenameBookRefs(renaming.isGroup, renaming.before, renaming.after, isStillUsed);
        });
}

TMsgFilterList SortingOffices::GetFilterList(TUser& account, RuleSetKind kind) {
    const TFilterStorage* storage = GetFilterDB(account);
    TMsgFilterList list = storage ? storage->GetFilterList(kind) : TMsgFilterList();
    for (std::size_t i = 0; i < list.GetCount(); ++i) {
        const TMsgFilterList::Entry& entry = list.GetEntries()[i];
        if (entry.owner == 0) continue;
        const Ref<TUser> owner = entry.owner == store_.Root().Get(AccountProperty::AccountId)
                                     ? Ref<TUser>(&store_.Root())
                                     : store_.Accounts().FindUserById(entry.owner);
        if (const TFilterStorage* other = owner ? GetFilterDB(*owner) : nullptr)
            list.SetRule(i, other->FindRule(entry.storageId));
    }
    return list;
}

TMsgFilterList SortingOffices::GetOrphans(TUser& account) {
    const TFilterStorage* storage = GetFilterDB(account);
    return storage ? storage->GetOrphans() : TMsgFilterList();
}

Status SortingOffices::SetFilterList(TUser& account, RuleSetKind kind, const TMsgFilterList& list) {
    TFilterStorage* storage = GetFilterDB(account);
    if (!storage)
        return Error(ErrorKind::NoAccess, FormatText(NamedText::RuleFileNotSaved, account.GetName(), ""));
    const TMsgFilterList old = storage->GetFilterList(kind);
    const Status saved = storage->SetFilterList(kind, list);
    NoteWritten(account);
    if (account.IsRoot())
        for (const auto& entry : old.GetEntries())
            if (entry.rule && !FindRuleByUid(account, entry.rule->uid))
                for (const Ref<TUser>& user : AllUsers()) DropTakenOverRule(*user, entry.rule->uid);
    return saved;
}

std::shared_ptr<const RuleSnapshot> SortingOffices::GetSnapshot(const TMailFolder& folder,
                                                                TUser* ruleAccount) {
    auto snapshot = std::make_shared<RuleSnapshot>();
    TUser& account = ruleAccount ? *ruleAccount : folder.Account();
    snapshot->folderPath = folder.GetPath();
    // Asking for a missing Trash would create one.
    if (folder.IsImap() && folder.Tree().Trash())
        if (TMailFolder* trash = folder.GetDeleteTarget().folder) snapshot->trash = trash->Handle();
    for (const RuleSetKind kind : kRuleSetKinds) {
        auto& [shared, own] = snapshot->sets[static_cast<std::size_t>(kind) - 1];
        own = GetFilterList(account, kind);
        if (!account.IsRoot()) shared = GetFilterList(store_.Root(), kind);
        for (const TMsgFilterList* set : {&shared, &own})
            for (const auto& entry : set->GetEntries()) {
                if (!entry.rule) continue;
                const bool hasList = entry.rule->folderFlags & TMessageFilter::OnlyListedFolders;
                TFolderIDList listed(store_, hasList ? entry.rule->folders : std::string());
                if (folder.GetSpecialUse() != SpecialUse::None && !listed.Contains(folder))
                    snapshot->notForNewMail.insert(entry.rule.get());
                listed.includeSubfolders = entry.rule->folderFlags & TMessageFilter::WithSubfolders;
                if (hasList && !listed.Contains(folder)) snapshot->excluded.insert(entry.rule.get());
            }
    }
    snapshot->takenOver = TakenOverRules(account);
    return snapshot;
}

RuleRef SortingOffices::FindRule(TUser& account, const std::function<bool(const TMessageFilter&)>& accept) {
    for (const RuleSetKind kind : kRuleSetKinds) {
        const TMsgFilterList list = GetFilterList(account, kind);
        for (const auto& entry : list.GetEntries())
            if (entry.rule && accept(*entry.rule)) return entry.rule;
    }
    return nullptr;
}

RuleRef SortingOffices::FindRuleByUid(TUser& account, std::string_view uid) {
    return FindRule(account, [&](const TMessageFilter& rule) { return rule.uid == uid; });
}

RuleRef SortingOffices::GetRuleByShortcut(TUser& account, std::uint16_t key) {
    return FindRule(
        account, [&](const TMessageFilter& rule) { return key != 0 && rule.isHotkey && rule.hotkey == key; });
}

bool SortingOffices::IsRuleTakenOver(const TUser& account, const std::string& uid) {
    return TakenOverRules(account).contains(uid);
}

void SortingOffices::TakeOverRule(TUser& account, const std::string& uid) {
    if (account.IsRoot() || !FindRuleByUid(store_.Root(), uid)) return;
    std::set<std::string> uids = TakenOverRules(account);
    if (uids.insert(uid).second) account.Set(AccountProperty::TakenOverRules, Join(uids, ","));
}

void SortingOffices::DropTakenOverRule(TUser& account, const std::string& uid) {
    std::set<std::string> uids = TakenOverRules(account);
    if (uids.erase(uid)) account.Set(AccountProperty::TakenOverRules, Join(uids, ","));
}

void SortingOffices::ConvertOldFiles() {
    std::error_code ignored;
    for (const Ref<TUser>& account : AllUsers())
        if (!fs::exists(account->GetFile(DataFiles::AccountFilters), ignored) &&
            (fs::exists(account->GetFile(kOldRuleFile), ignored) ||
             fs::exists(account->GetHomeDir() / kOldRuleFile.plain, ignored)))
            GetFilterDB(*account);
}

void SortingOffices::SaveCounters() {
    for (const Ref<TUser>& account : AllUsers()) {
        TFilterStorage* storage = offices_.contains(account->Number()) ? GetFilterDB(*account) : nullptr;
        if (!storage) continue;
        if (const Status saved = storage->SaveCounters(); !saved) LogError("AdvFlt", saved.error().text);
        NoteWritten(*account);
    }
}

}
