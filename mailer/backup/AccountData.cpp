#include "backup/AccountData.h"

#include <algorithm>
#include <functional>
#include <set>

#include "backup/archive/BlockStream.h"
#include "core/FileNames.h"
#include "core/SyncOnce.h"
#include "core/Texts.h"
#include "crypto/KeyFile.h"
#include "crypto/MasterKey.h"
#include "filters/rules/FilterStorage.h"
#include "store/accounts/AccountFiles.h"
#include "store/accounts/OldSettings.h"
#include "store/accounts/ServerLists.h"
#include "store/accounts/SmtpServer.h"
#include "store/config/InputHistory.h"
#include "store/config/QuickTemplates.h"
#include "store/folders/AccountOrder.h"
#include "store/folders/FolderStorage.h"
#include "store/folders/OldFolders.h"
#include "store/folders/PurgeGuard.h"

namespace mailer::backup {
namespace {

namespace fs = std::filesystem;
using crypto::SecretBox;
using namespace DataFiles;

enum class Treatment {
    Replace,
    Merge,    // by AccountRestorer
    IfMissing // The running program has the file open.
};

struct Row {
    DataFile file;
    Treatment treatment = Treatment::Replace;
    Origin takenFrom = Origin::Own; // the last origin from which it is taken
};
// These are converted to the present rules, settings and tree.
constexpr DataFile kOldSettings{kOldSettingsFile, kOldSettingsFile}, kOldTree{kOldTreeFile, "ACCOUNT.ELX"};

constexpr Row kFiles[] = {
    {AccountSettings},
    {AccountDeleteList, Treatment::Merge},
    {AccountRetrievedList, Treatment::Merge, Origin::Partner},
    {AccountProtocol},
    {AccountFolders, Treatment::Merge, Origin::Stranger},
    {AccountOrder, Treatment::Merge},
    {kOldRuleFile},
    {AccountFilters},
    {AccountQuickTemplates, Treatment::Merge},
    {AccountLog, Treatment::IfMissing},
    {AccountCard},
    {AccountCertificates},
    {AccountAssociations},
    {AccountCapabilities},
    {AccountHistories},
    {AccountKnownIds},
    {AccountVariables},
    {AccountLists},
    // Files of older versions, which are kept although nothing reads them.
    {{"ACCOUNT.QTB", "ACCOUNT.ETB"}},
    {{"ACCOUNT.RND", "ACCOUNT.END"}},
    {{"ACCOUNT.IMP", "ACCOUNT.EMP"}},
};
constexpr int kMaxServers = 1000;

// Precedes a secret that is archived in the clear.
constexpr std::string_view kOpenMark = "\x01open:";

// These describe where and how a folder is stored on this system.
constexpr std::uint32_t kLocalProperties[] = {
    FolderProperty::Name.number,         FolderProperty::Parent.number,
    FolderProperty::Position.number,     FolderProperty::BaseFolder.number,
    FolderProperty::BaseName.number,     FolderProperty::BaseKilobytes.number,
    FolderProperty::TotalCount.number,   FolderProperty::UnreadCount.number,
    FolderProperty::DeletedCount.number, FolderProperty::CountersKnown.number,
    FolderProperty::LastPurge.number};

// Returns whether a new folder gets this property from an archive of any origin. Templates, identities,
// purging and deletion are for the user here to decide.
bool IsHarmless(std::uint32_t id) {
    constexpr std::uint32_t kTaken[] = {FolderProperty::Name.number, FolderProperty::Memo.number,
                                        FolderProperty::Position.number, FolderProperty::Expanded.number,
                                        FolderProperty::ColourGroup.number, FolderProperty::Charset.number,
                                        FolderProperty::Parent.number, FolderProperty::FolderId.number,
                                        FolderProperty::UniqueId.number, FolderProperty::BaseName.number,
                                        // Those of virtual folders.
                                        270, 275, 276, 277, 281, 294};
    // The last two are the ranges of the IMAP client.
    return std::ranges::count(kTaken, id) > 0 || (id >= FolderProperty::ImapName.number && id <= 256) ||
           (id >= 328 && id <= 352);
}

void KeepHarmlessProperties(TDataContainer& bag) {
    std::vector<std::uint32_t> dropped;
    for (const auto& [id, value] : bag.Entries())
        if (!IsHarmless(id)) dropped.push_back(id);
    for (const std::uint32_t id : dropped) bag.Remove(id);
}

// Describes the secrets in archived settings together with the servers that get them and the address that
// rules may forward mail to.
std::string DescribeSecrets(TDataContainer settings, const SecretBox& box) {
    using namespace AccountProperty;
    std::string text(kKeyProbeEntry);
    const auto add = [&text](std::uint32_t id, const std::string& value) {
        text += "\n" + std::to_string(id) + "=" + value;
    };
    for (const TDataContainer::Entry& entry : settings.Entries())
        if (const std::string secret = settings.GetText(entry.id);
            SecretBox::IsSealed(secret) || secret.starts_with(kOpenMark))
            add(entry.id, secret);
    const auto addAll = [&](const TDataContainer& bag, const auto&... each) {
        (add(each.number, bag.GetText(each.number)), ...);
    };
    addAll(settings, MailServer, SmtpHost, ReceiveConnection, SendConnection, PlainLoginAllowed,
           OldTlsAllowed, Pop3Port, Pop3TlsPort, ImapPort, ImapTlsPort, SmtpPort, FromAddress);
    const int count = std::min(settings.Get(SmtpServerCount), kMaxServers);
    for (int number = 0; number < count; ++number) {
        TSmtpServer server;
        server.LoadFrom(settings, number, box);
        addAll(server, TSmtpServer::kHost, TSmtpServer::kSecurity, TSmtpServer::kPort, TSmtpServer::kTlsPort);
    }
    return text;
}

std::string NameOf(const DataFile& file) { return std::string(file.plain); }

void CopyProperty(const TDataContainer& from, TDataContainer& to, std::uint32_t id) {
    const TDataContainer::Value* value = from.Find(id);
    value ? to.SetValue(id, *value) : to.Remove(id);
}

fs::path FreeHome(const fs::path& dataFolder, const std::string& name) {
    const std::string clean = CleanFileName(ReplaceAll(name, "/", "_"));
    fs::path home = dataFolder / clean;
    std::error_code ignored;
    for (int number = 0; fs::exists(home, ignored); ++number)
        home = dataFolder / FormatPattern("%s.%3.3x", {clean, number});
    return home;
}

}

bool HaveSameServers(TDataContainer one, TDataContainer other, const SecretBox& box) {
    using namespace AccountProperty;
    const auto isSame = [](const TDataContainer& a, const TDataContainer& b, const auto&... each) {
        return ((a.Get(each) == b.Get(each)) && ...);
    };
    // Another port may belong to another user of the same computer.
    if (!isSame(one, other, MailServer, SmtpHost, ReceiveConnection, SendConnection, PlainLoginAllowed,
                OldTlsAllowed, SeveralSmtpServers, Pop3Port, Pop3TlsPort, ImapPort, ImapTlsPort, SmtpPort,
                SmtpTlsPort))
        return false;
    const int count = std::max(one.Get(SmtpServerCount), other.Get(SmtpServerCount));
    for (int number = 0; number < std::min(count, kMaxServers); ++number) {
        TSmtpServer a, b;
        a.LoadFrom(one, number, box);
        b.LoadFrom(other, number, box);
        if (!isSame(a, b, TSmtpServer::kHost, TSmtpServer::kSecurity, TSmtpServer::kPort,
                    TSmtpServer::kTlsPort))
            return false;
    }
    return true;
}

std::string DescribeMailbox(const TDataContainer& archivedSettings) {
    std::string user = archivedSettings.Get(AccountProperty::UserName);
    if (user.starts_with(kOpenMark)) user.erase(0, kOpenMark.size());
    return ToLowerAscii(Trim(archivedSettings.Get(AccountProperty::MailServer))) + "\n" +
           std::string(Trim(user));
}

std::vector<DataFile> FilesToBackUp(const TUser& account, bool isSync) {
    std::vector<DataFile> files;
    // Earlier versions take the ids of messages on an Exchange server from a partner.
    for (const Row& row : kFiles)
        if ((row.takenFrom >= Origin::Partner || row.file.plain == AccountKnownIds.plain || !isSync) &&
            (account.IsRoot() || row.file.plain != AccountOrder.plain))
            files.push_back(row.file);
    return files;
}

bool ParseSettings(std::string_view bytes, TDataContainer& settings) {
    constexpr std::size_t kChecksumSize = 8;
    return settings.FromBytes(bytes) ||
           settings.FromBytes(bytes.substr(0, bytes.size() - std::min(bytes.size(), kChecksumSize)));
}

const DataFile* FindAccountFile(std::string_view entryName) {
    for (const Row& row : kFiles)
        if (EqualNoCase(entryName, row.file.plain) || EqualNoCase(entryName, row.file.enciphered))
            return &row.file;
    for (const DataFile* old : {&kOldSettings, &kOldTree})
        if (EqualNoCase(entryName, old->plain)) return old;
    return nullptr;
}

bool IsTakenFrom(Origin origin, const DataFile& file) {
    return origin == Origin::Own || std::ranges::any_of(kFiles, [&](const Row& row) {
               return row.file.plain == file.plain && row.takenFrom >= origin;
           });
}

std::string MakeKeyProbe(const TDataContainer& archivedSettings, const SecretBox& box) {
    return box.SealProbe(DescribeSecrets(archivedSettings, box));
}

std::vector<BackupEntry> MasterKeyEntries(const TUser& account) {
    const StoreContext& context = account.Context();
    std::vector<BackupEntry> entries;
    for (const std::string_view name : {crypto::kMasterKeyFile, crypto::kMasterKeyCopy})
        if (auto key = PlainFiles().Read(context.dataFolder / name); key && entries.empty())
            entries.push_back({std::string(crypto::kMasterKeyFile), std::move(*key)});
    TDataContainer settings;
    ParseSettings(ToArchivedForm(account, AccountSettings, {}, false), settings);
    entries.push_back({std::string(kKeyProbeEntry), MakeKeyProbe(settings, context.secrets)});
    return entries;
}

const SecretBox& AccountRestorer::FindKeyOf(std::string_view sealed) const {
    const SecretBox& own = store_.Context().secrets;
    if (!own.Open(sealed))
        for (const auto& other : otherSecrets_)
            if (other->Open(sealed)) return *other;
    return own;
}

std::string ToArchivedForm(const TUser& account, const DataFile& file, std::string bytes, bool hasPassword) {
    const SecretBox& box = account.Context().secrets;
    if (file.plain == AccountCertificates.plain && !hasPassword) return box.Seal(bytes);
    if (file.plain != AccountSettings.plain) return bytes;
    const TDataContainer sealed = account.GetSettings();
    TDataContainer settings = sealed;
    for (const auto& [id, value] : sealed.Entries()) {
        const auto* text = std::get_if<std::string>(&value);
        if (!text || !SecretBox::IsSealed(*text) || (!hasPassword && id != AccountProperty::UserName.number))
            continue;
        if (const auto secret = box.Open(*text)) settings.SetValue(id, std::string(kOpenMark) + *secret);
    }
    return settings.ToBytes();
}

std::string AccountRestorer::FollowPath(const std::string& archived) const {
    for (const auto& [before, now] : renamed)
        if (const auto followed = filters::ReplaceFolderPath(archived, before, now)) return *followed;
    return archived;
}

void AccountRestorer::FollowPathsInRules(AccountFiles& files) {
    const auto rules = files.find(AccountFilters.plain);
    const auto staged = renamed.empty() || rules == files.end() ? fs::path() : Stage({*rules});
    if (!staged || staged->empty()) return;
    const fs::path file = *staged / AccountFilters.Name(files_.Enciphered());
    filters::TFilterStorage storage(files_, file, {PathMacros(store_.Context().dataFolder)});
    Status done = storage.Open();
    if (done)
        done = storage.ChangeRules([this](filters::TMessageFilter& rule) {
            return rule.RenameFolderRefs(std::bind_front(&AccountRestorer::FollowPath, this));
        });
    // What is wrong with the file is reported when it is used.
    if (done) rules->second = files_.Read(file).ValueOr(rules->second);
}

void AccountRestorer::FollowPathsIn(TDataContainer& bag,
                                    std::initializer_list<Property<std::string>> paths) const {
    for (const auto& property : paths)
        if (const std::string path = bag.Get(property), now = FollowPath(path); now != path)
            bag.Set(property, now);
}

std::string AccountRestorer::DescribeRules(const std::string& bytes) {
    const auto staged = bytes.empty() ? fs::path() : Stage({{NameOf(AccountFilters), bytes}});
    if (!staged || staged->empty()) return bytes;
    const filters::RuleTextContext context{PathMacros(store_.Context().dataFolder)};
    filters::TFilterStorage storage(files_, *staged / AccountFilters.Name(files_.Enciphered()), context);
    if (!storage.Open()) return bytes;
    std::string text;
    for (const filters::RuleSetKind kind : filters::kRuleSetKinds)
        for (const auto& [rule, level, state, id, owner] : storage.GetFilterList(kind).GetEntries())
            if (rule)
                text += FormatPattern("%d %d %d ", {int(kind), level, int(rule->folderFlags)}) +
                        rule->folders + "\n" + filters::GetRuleText(*rule, context) + "\n";
    return text;
}

std::map<std::uint32_t, std::optional<std::string>> AccountRestorer::OpenSecrets(
    const TDataContainer& settings) const {
    std::map<std::uint32_t, std::optional<std::string>> secrets;
    for (const TDataContainer::Entry& entry : settings.Entries()) {
        const std::string text = settings.GetText(entry.id);
        if (text.starts_with(kOpenMark)) {
            secrets[entry.id] = text.substr(kOpenMark.size());
        } else if (SecretBox::IsSealed(text)) {
            const auto secret = OpenSecret(text);
            secrets[entry.id] = secret ? std::optional(*secret) : std::nullopt;
        }
    }
    std::erase_if(secrets, [](const auto& each) { return each.second == ""; });
    return secrets;
}

bool AccountRestorer::ChangesServersOrRules(const TUser& account, const AccountFiles& files,
                                            bool isFromHere) {
    using namespace AccountProperty;
    const auto file = files.find(AccountSettings.plain);
    const TDataContainer present = account.GetSettings();
    TDataContainer archived;
    if (file != files.end() && !ParseSettings(file->second, archived)) return false;
    const std::int64_t id = archived.Get(AccountId);
    if (id == 0 ? !account.IsRoot() || !isFromHere : id != present.Get(AccountId)) return false;
    if (const auto rules = files.find(AccountFilters.plain); rules != files.end()) {
        AccountFiles followed{*rules};
        FollowPathsInRules(followed);
        const std::string before = followed.begin()->second,
                          now = files_.Read(account.GetFile(AccountFilters)).ValueOr({});
        if (before != now && DescribeRules(before) != DescribeRules(now)) return true;
    }
    // An account without a server takes that of the archive, and one with another protocol keeps its
    // settings.
    if (file == files.end() || present.Get(MailServer).empty() ||
        archived.Get(AccountProperty::Protocol) != present.Get(AccountProperty::Protocol))
        return false;
    const auto before = OpenSecrets(archived), now = OpenSecrets(present);
    const auto isKnown = [](const auto& secrets, const auto& secret) {
        const auto found = secrets.find(secret.first);
        return found != secrets.end() && (!found->second || !secret.second || found->second == secret.second);
    };
    return !HaveSameServers(present, archived, store_.Context().secrets) ||
           present.Get(SmtpUser) != archived.Get(SmtpUser) ||
           !std::ranges::all_of(before, [&](const auto& secret) { return isKnown(now, secret); }) ||
           !std::ranges::all_of(now, [&](const auto& secret) { return isKnown(before, secret); });
}

void AccountRestorer::LeaveOutSettings(AccountFiles& files) {
    for (const DataFile* file : {&AccountSettings, &AccountFilters, &kOldSettings, &kOldRuleFile})
        files.erase(NameOf(*file));
}

Status AccountRestorer::PrepareFiles(AccountFiles& files, const std::string& name, TUser* present) {
    using namespace AccountProperty;
    const SecretBox& box = store_.Context().secrets;
    if (const auto keys = files.find(AccountCertificates.plain);
        keys != files.end() && SecretBox::IsSealed(keys->second)) {
        const auto opened = OpenSecret(keys->second);
        lostSecrets_ |= !opened;
        opened ? void(keys->second = *opened) : void(files.erase(keys));
    }
    if (const auto old = files.extract(NameOf(kOldSettings)))
        files.emplace(NameOf(AccountSettings), ReadOldSettings(old.mapped()).ToBytes());
    FollowPathsInRules(files);
    const auto probe = files.extract(std::string(kKeyProbeEntry));
    const auto file = files.find(AccountSettings.plain);
    if (file == files.end()) return {};

    TDataContainer archived;
    if (!ParseSettings(file->second, archived)) return ArchiveDamaged();
    if (present && archived.Get(AccountProperty::Protocol) != present->Get(AccountProperty::Protocol)) {
        files.erase(file);
        keptProtocols_.push_back(name);
        return {};
    }
    // Only the key that has sealed the probe counts. The maker of another one could have added secrets that
    // were sealed here.
    const SecretBox& key = probe ? FindKeyOf(probe.mapped()) : box;
    const bool isGenuine = probe && key.Open(probe.mapped()).ValueOr({}) == DescribeSecrets(archived, box);
    TDataContainer settings = archived, kept;
    // A present password must not be sent to another server than the one it was entered for.
    if (present && HaveSameServers(present->GetSettings(), archived, box)) kept = present->GetSettings();
    for (const TDataContainer::Entry& entry : archived.Entries()) {
        // A secret counts whatever kind of value the archive gives it.
        const std::uint32_t id = entry.id;
        const std::string text = archived.GetText(id);
        if (text.starts_with(kOpenMark)) {
            settings.SetValue(id, box.Seal(std::string_view(text).substr(kOpenMark.size())));
        } else if (SecretBox::IsSealed(text)) {
            if (const auto secret = isGenuine ? key.Open(text) : Error(std::string())) {
                settings.SetValue(id, &key == &box ? text : box.Seal(*secret));
                continue;
            }
            CopyProperty(kept, settings, id);
            if (kept.HasProperty(id)) continue;
            settings.Set(NewPasswordPending, true);
            lostSecrets_ = true;
        }
    }
    FollowPathsIn(settings, {DeleteFolderPath, AltDeleteFolderPath});
    settings.Set(AccountProperty::Name, name);
    settings.Set(ExpectsRepeatedMail, true);
    for (const std::uint32_t id : {LastUnmarkedDay.number, MayHaveLostMail.number, LastLossOfMail.number,
                                   HasCompleteList.number, HasReusedIds.number, LastCompleteCheck.number}) {
        settings.Remove(id);
        if (present) CopyProperty(present->GetSettings(), settings, id);
    }
    if (present) KeepServerOfLists(*present, settings);
    settings.Remove(TakenOut.number);
    for (const Ref<TUser>& other : store_.Accounts().All()) {
        if (other.get() == present) continue;
        if (other->Get(DefaultAccount)) settings.Remove(DefaultAccount.number);
        if (other->Get(AccountId) == settings.Get(AccountId))
            present ? CopyProperty(present->GetSettings(), settings, AccountId.number)
                    : settings.Remove(AccountId.number);
    }
    file->second = settings.ToBytes();
    return {};
}

Result<fs::path> AccountRestorer::Stage(const AccountFiles& files) {
    const fs::path directory = FreshPathIn(work_.Path(), "account");
    Status written = platform::MakeFolders(directory);
    for (const auto& [name, bytes] : files)
        if (written)
            written = files_.Replace(directory / FindAccountFile(name)->Name(files_.Enciphered()), bytes,
                                     platform::Previous::Drop);
    if (!written) return written.error();
    return directory;
}

// An archived tree must not decide where mail is stored, and its folders are still empty.
Status AccountRestorer::CleanTree(const fs::path& file) {
    using namespace FolderProperty;
    TFolderStorage storage(store_.Creator(), files_, file);
    if (auto loaded = storage.Load(); !loaded) return loaded;
    for (TMailFolder* folder : storage.Folders()) {
        TStoredDC& bag = *folder;
        if (origin != Origin::Own) KeepHarmlessProperties(bag);
        FollowPathsIn(bag, {FolderProperty::DeleteFolderPath, FolderProperty::AltDeleteFolderPath});
        for (const std::uint32_t id : {BaseFolder.number, BaseKilobytes.number, TotalCount.number,
                                       UnreadCount.number, DeletedCount.number, LastPurge.number})
            bag.Remove(id);
        bag.Set(CountersKnown, true);
        if (bag.HasProperty(BaseName.number) || (folder->HasMessageBase() && bag.Get(Parent) != 0))
            bag.Set(BaseName, ToUpperAscii(FormatPattern("%8.8x.000", {folder->StorageId()})));
        if (const TMailFolder* twin = store_.FindFolderByIds(folder->GetFolderId(), folder->GetUniqueId()))
            bag.Set(UniqueId, twin->GetUniqueId() + 1);
    }
    return storage.WriteChanged();
}

Result<fs::path> AccountRestorer::StageAccount(const std::string& name, MailProtocol protocol,
                                               AccountFiles files, bool keepsArchive) {
    files.erase(NameOf(kOldTree));
    if (!files.contains(AccountSettings.plain) && !files.contains(kOldSettings.plain)) {
        TDataContainer settings;
        settings.Set(AccountProperty::Protocol, static_cast<std::int32_t>(protocol));
        settings.Set(AccountProperty::AskBeforeReadingConfirmation, true);
        files[NameOf(AccountSettings)] = settings.ToBytes();
    }
    if (auto prepared = PrepareFiles(files, name, nullptr); !prepared) return prepared.error();
    if (keepsArchive) {
        std::string& bytes = files[NameOf(AccountSettings)];
        TDataContainer settings;
        if (!ParseSettings(bytes, settings)) return ArchiveDamaged();
        settings.Set(AccountProperty::LastLossOfMail,
                     store_.Context().clock.NowSeconds().time_since_epoch().count());
        bytes = settings.ToBytes();
    }
    auto staged = Stage(files);
    if (staged && files.contains(AccountFolders.plain))
        if (auto cleaned = CleanTree(*staged / AccountFolders.Name(files_.Enciphered())); !cleaned)
            return cleaned.error();
    return staged;
}

Result<Ref<TUser>> AccountRestorer::Create(const std::string& name, MailProtocol protocol, AccountFiles files,
                                           bool& isNew) {
    // It may have rules, and fetch mail.
    const fs::path kept = origin == Origin::Own ? store_.Accounts().FindKept(name) : fs::path();
    isNew = kept.empty();
    if (!isNew) return store_.AddAccount(name, protocol, kept);

    const auto staged = StageAccount(name, protocol, std::move(files), isFromHere);
    if (!staged) return staged.error();
    const fs::path home = FreeHome(store_.Context().dataFolder, name);
    if (auto moved = platform::RenameReplacing(*staged, home); !moved) return moved.error();
    auto account = store_.AddAccount(name, protocol, home);
    if (std::error_code ignored; !account) fs::remove_all(home, ignored);
    return account;
}

Status AccountRestorer::Revive(TUser& lost, MailProtocol protocol, AccountFiles files) {
    const auto staged = StageAccount(lost.GetName(), protocol, std::move(files), true);
    if (!staged) return staged.error();
    const Status moved = platform::RenameReplacing(*staged, lost.GetHomeDir());
    return moved ? store_.ReviveAccount(lost) : moved;
}

Status AccountRestorer::Restore(TUser& account, AccountFiles files) {
    if (auto prepared = PrepareFiles(files, account.GetName(), &account); !prepared) return prepared;
    AccountFiles merged;
    std::vector<WorkFolder::Replacement> replacements;
    for (const Row& row : kFiles) {
        const auto found = files.find(row.file.plain);
        if (found == files.end()) continue;
        std::error_code ignored;
        if (row.treatment == Treatment::Merge)
            merged.insert(*found);
        else if ((row.treatment == Treatment::Replace && origin == Origin::Own) ||
                 !fs::exists(account.GetFile(row.file), ignored))
            replacements.push_back({account.GetFile(row.file), found->second});
    }
    const auto staged = Stage(merged);
    if (!staged) return staged.error();
    const auto stagedFile = [&](const DataFile& file) { return *staged / file.Name(files_.Enciphered()); };

    // The restored rules need their folders, so those come first.
    store_.Save();
    Status done;
    if (merged.contains(AccountFolders.plain))
        done = SyncOnce([&] { return MergeTree(account, stagedFile(AccountFolders)); });
    if (done) done = work_.ReplaceTogether(files_, replacements);
    if (!done) return done;
    account.ReloadSettingsIfChanged();
    store_.Changes().Notify({.subfolders = true});

    done = store_.History(account)->LoadFromFile(files_, account.GetFile(AccountHistories));
    if (done) done = MergeTemplates(account, *staged);
    if (!done || !account.IsRoot()) return done;
    std::vector<std::string> order;
    for (const std::string_view line : SplitLines(merged[NameOf(AccountOrder)]))
        order.push_back(FollowPath(std::string(line)));
    return RestoreOrder(store_, order);
}

Result<std::string> AccountRestorer::ReadList(const DataFile& file, const std::string& archived) {
    const auto staged = Stage({{NameOf(file), archived}});
    if (!staged) return staged.error();
    return IdList(files_, [path = *staged / file.Name(files_.Enciphered())] { return path; }).Text();
}

Status AccountRestorer::MergeFolder(const TMailFolder& archived, TMailFolder& live, bool isNew) {
    // The properties of a server folder describe its present mirror.
    if (live.ClassId() != archived.ClassId() || live.IsImap() || (origin != Origin::Own && !isNew)) return {};
    TDataContainer values;
    values.AssignProperties(archived);
    if (origin != Origin::Own) KeepHarmlessProperties(values);
    FollowPathsIn(values, {FolderProperty::DeleteFolderPath, FolderProperty::AltDeleteFolderPath});
    for (const std::uint32_t id : kLocalProperties) CopyProperty(live, values, id);
    if (!isNew) CopyProperty(live, values, FolderProperty::WhenDeleted.number);
    if (store_.FindFolderByIds(archived.GetFolderId(), archived.GetUniqueId()))
        for (const std::uint32_t id : {FolderProperty::FolderId.number, FolderProperty::UniqueId.number})
            CopyProperty(live, values, id);
    if (values.SameProperties(live)) return {};
    live.AssignProperties(values);
    return live.Save();
}

Status AccountRestorer::MergeTree(TUser& account, const fs::path& file) {
    TFolderStorage storage(store_.Creator(), files_, file);
    if (auto loaded = storage.Load(); !loaded) return loaded;
    std::vector<TMailFolder*> sorted = storage.Folders();
    std::ranges::stable_sort(sorted, {},
                             [](const TMailFolder* folder) { return folder->Get(FolderProperty::Position); });
    std::multimap<std::uint32_t, const TMailFolder*> children;
    for (const TMailFolder* folder : sorted) children.emplace(folder->Get(FolderProperty::Parent), folder);
    const auto root = children.find(0);
    if (root == children.end()) return {};

    struct Level {
        const TMailFolder* archived;
        TMailFolder* live;
        std::string path;
    };
    FolderTree& tree = store_.Folders(account);
    for (std::vector<Level> open{{root->second, &tree.Root(), ""}}; !open.empty();) {
        const Level parent = std::move(open.back());
        open.pop_back();
        while (const auto child = children.extract(parent.archived->StorageId())) {
            const TMailFolder& archived = *child.mapped();
            const std::string name = archived.GetName();
            TMailFolder* live = tree.FindByIds(archived.GetFolderId(), archived.GetUniqueId());
            if (!live) live = tree.FindByPath(parent.live->GetRelativePath() + "\\" + name);
            if (!live && archived.IsImap()) continue; // The server lists its folders.
            const auto found =
                live ? Result<TMailFolder*>(live) : tree.Add(*parent.live, name, archived.ClassId());
            if (!found) return found.error();
            if (auto merged = MergeFolder(archived, **found, !live); !merged) return merged;
            open.push_back({&archived, *found, parent.path.empty() ? name : parent.path + "\\" + name});
            folders_[{account.Number(), open.back().path}] = (*found)->Number();
        }
    }
    return {};
}

Status AccountRestorer::MergeOldTree(TUser& account, const AccountFiles& files) {
    const auto file = files.find(kOldTree.plain);
    if (file == files.end() || files.contains(AccountFolders.plain)) return {};
    return AddOldFolders(store_, account, file->second);
}

TMailFolder* AccountRestorer::FindFolder(const TUser& account, const std::string& archivedPath) const {
    const auto found = folders_.find({account.Number(), archivedPath});
    TMailFolder* folder = found == folders_.end() ? nullptr : store_.FindFolderByNumber(found->second);
    return folder ? folder : store_.Folders(account).FindByPath(archivedPath);
}

Status AccountRestorer::MergeTemplates(TUser& account, const fs::path& directory) {
    TQTStorage archived(files_, directory);
    TQTStorage& live = store_.QuickTemplates(account);
    if (auto loaded = archived.Load(); !loaded) return loaded;
    bool isKept = false; // The texts that the user has changed since the backup.
    for (const TQTemplate* each : archived.Templates()) {
        if (TQTemplate* present = live.Find(each->Get(TQTemplate::kHandle))) {
            if (present->SameProperties(*each)) continue;
            if (!std::exchange(isKept, true))
                if (auto kept = KeepBeforeRestore(files_, live.Path()); !kept) return kept;
            if (auto changed = live.Change(*present, *each); !changed) return changed;
            continue;
        }
        auto copy = std::make_unique<TQTemplate>();
        copy->AssignProperties(*each);
        if (const auto added = live.Add(std::move(copy)); !added) return added.error();
    }
    return {};
}

}
