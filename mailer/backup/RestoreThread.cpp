#include "backup/RestoreThread.h"

#include <algorithm>
#include <chrono>
#include <ranges>
#include <thread>

#include "addrbook/formats/Ldif.h"
#include "backup/BackupThread.h"
#include "backup/BookData.h"
#include "backup/ProgramData.h"
#include "backup/ServerListing.h"
#include "backup/TextNames.h"
#include "backup/archive/BlockStream.h"
#include "core/FileNames.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"
#include "crypto/KeyFile.h"
#include "store/accounts/AccountAccess.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/ServerLists.h"
#include "store/folders/AccountOrder.h"
#include "store/folders/DeletedBases.h"

namespace mailer::backup {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t kMaxListedDamage = 10;
constexpr std::chrono::minutes kCheckPatience{1};

std::string NameOf(const CheckedArchive& archive) {
    return OnOneLine(archive.Path().string(), kMostPathBytes);
}

// The owner of an archived base whose messages go into a common folder, where they keep their account.
class ArchivedFolder final : public MessageBaseOwner {
public:
    ArchivedFolder(std::string name, std::int64_t accountId)
        : name_(std::move(name)), accountId_(accountId) {}
    std::string DisplayName() const override { return name_; }
    std::int64_t AccountId() const override { return accountId_; }

private:
    const std::string name_;
    const std::int64_t accountId_;
};

// Certificates decide whom the user trusts, and a directory server learns which people are looked up.
bool IsOrdinaryBook(const Node& section) {
    return section.Number(Key::BookKind) == 0 && !section.Flag(Key::IsDirectory);
}

// Returns whether somebody who is in an address book already has newer values in the archive.
bool ChangesContacts(addrbook::AddressBooks& books, const Node& section, std::string_view people) {
    const addrbook::BookPtr book = FindBook(books, section);
    StringInput input(people);
    const auto report = book
                            ? ImportLdif(input, *book, {.isRestore = true, .onlyAdds = true, .isTrial = true})
                            : Result<addrbook::ImportReport>(addrbook::ImportReport());
    return report && report->newer > 0;
}

// Returns changes that can be made one after another, although an account may now have the name of another.
std::vector<std::pair<std::string, std::string>> OneByOne(
    const std::vector<std::pair<std::string, std::string>>& renamed) {
    const bool isTaken = std::ranges::any_of(renamed, [&](const auto& each) {
        return std::ranges::any_of(
            renamed, [&](const auto& other) { return FoldCase(each.second) == FoldCase(other.first); });
    });
    if (!isTaken) return renamed;
    std::vector<std::pair<std::string, std::string>> first, second;
    for (const auto& [before, now] : renamed) {
        const std::string between = "\\\\\x02" + std::to_string(first.size());
        first.emplace_back(before, between);
        second.emplace_back(between, now);
    }
    std::ranges::move(second, std::back_inserter(first));
    return first;
}

}

TRestoreThread::TRestoreThread(JobContext context, RestoreRequest request)
    : TBckProcessThread(std::move(context)),
      request_(std::move(request)),
      accounts_(store_, *work_),
      merge_(*this, store_) {
    std::ranges::stable_sort(request_.archives, {}, [](const Archive& archive) {
        return archive.Information().Number(Key::Created);
    });
    for (const Archive& archive : request_.archives)
        archives_.emplace_back(archive, request_.isSync ? Origin::Partner : Origin::Own, *this);
}

Status TRestoreThread::Run() {
    std::vector<std::string> damage;
    for (CheckedArchive& archive : archives_) {
        auto damaged = archive.Check(request_, [this](std::string_view bytes) {
            return store_.Context().secrets.Authenticate(bytes);
        });
        if (!damaged) return damaged.error();
        if (damaged->empty()) continue;
        const std::string heading = FormatText(NamedText::RestoreArchiveDamaged, NameOf(archive)) + "\n\n";
        result_.problems.push_back(heading + Join(*damaged, "\n"));
        if (damaged->size() > kMaxListedDamage) {
            damaged->resize(kMaxListedDamage);
            damaged->emplace_back("\u2026");
        }
        damage.push_back(heading + Join(*damaged, "\n"));
    }
    Status done = request_.isSync && damage.empty() ? Status() : Confirm(Join(damage, "\n\n"));
    for (CheckedArchive& archive : archives_) archive.MatchAccounts();
    if (done) done = ConfirmNewAccounts();
    if (done) done = work_->Begin({}, request_.isSync);
    if (done && !request_.isSync) done = OpenOtherSecrets();
    if (done && !request_.isSync) done = ConfirmOldSettings();
    if (done) done = EndChecks();
    if (done) done = ListServerFolders();
    if (done) done = OnMainThread([this] { return ExpectRepeatedMail(), Status(); });
    if (!done) return done;
    done = RestoreAll();
    if (done || done.error().kind == ErrorKind::Cancelled) return done;
    return Error(done.error().kind, done.error().text + "\n\n" + GetLng(NamedText::RestoreStopped),
                 done.error().detail);
}

Status TRestoreThread::ConfirmNewAccounts() {
    for (const CheckedArchive& archive : archives_) {
        if (archive.origin != Origin::Stranger) continue;
        const AccountMatcher byId(archive.Unchecked(), true);
        for (const AccountMatcher::Account& each : byId.Accounts()) {
            const auto isIt = [&](const auto& name) { return FoldCase(name) == FoldCase(each.name); };
            const bool isInOwn = std::ranges::any_of(archives_, [&](const CheckedArchive& other) {
                return other.origin == Origin::Own &&
                       std::ranges::any_of(other.Information().List(Key::FirstAccount), isIt);
            });
            if (isInOwn || !ContainsName(request_.accounts, each.name)) continue;
            const Status answered = OnMainThread([&]() -> Status {
                const AccountList& present = store_.Accounts();
                if (!byId.Find(present, each.name) || archive.Matcher().Find(present, each.name)) return {};
                const Answer answer = context_.prompts.Ask(
                    {.text = FormatText(NamedText::AskCreateAccount, OnOneLine(each.name)),
                     .buttons = Buttons::YesNoCancel,
                     .icon = PromptIcon::Question,
                     .preset = Answer::Yes});
                if (answer == Answer::No) std::erase_if(request_.accounts, isIt);
                return answer == Answer::Yes || answer == Answer::No
                           ? Status()
                           : Error(ErrorKind::Cancelled, GetLng(NamedText::RestoreNothingChanged));
            });
            if (!answered) return answered;
        }
    }
    return {};
}

Status TRestoreThread::EndChecks() const {
    bool areOver = !context_.abortChecks;
    // A rule may be waiting for a program. What its message might do is not worth refusing the restore.
    for (const auto start = std::chrono::steady_clock::now();
         !areOver && std::chrono::steady_clock::now() - start < kCheckPatience;) {
        const Status asked = OnMainThread([&] { return areOver = context_.abortChecks(), Status(); });
        if (!asked) return asked;
        if (!areOver) std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    return {};
}

Status TRestoreThread::ListServerFolders() {
    std::vector<Ref<TUser>> accounts;
    const Status found = OnMainThread([&] {
        // After a restore without settings, an account has no server until this one brings it.
        for (const Ref<TUser>& account : store_.Accounts().All())
            if (account->IsAvailable() && account->GetProtocol() == MailProtocol::Imap &&
                !Trim(account->Get(AccountProperty::MailServer)).empty() && GetsMail(*account))
                accounts.push_back(account);
        return Status();
    });
    if (!found) return found;
    const auto unlisted = ServerListing(*this, context_).List(accounts);
    if (auto going = CheckStop(); !going) return going;
    if (!unlisted) { // The program is about to exit, and must not ask.
        work_->KeepReport();
        return Error(ErrorKind::Cancelled, GetLng(NamedText::RestoreNothingChanged));
    }
    if (unlisted->empty() || request_.isSync) return {};
    std::vector<std::string> names;
    for (const Ref<TUser>& account : *unlisted) names.push_back(OnOneLine(account->GetName()));
    return OnMainThread([&]() -> Status {
        const Answer answer =
            context_.prompts.Ask({.text = FormatText(NamedText::RestoreAskUnlisted, Join(names, ", "),
                                                     GetLng(NamedText::RestoredFolderName)),
                                  .buttons = Buttons::YesNo,
                                  .icon = PromptIcon::Warning,
                                  .preset = Answer::No});
        return answer == Answer::Yes ? Status()
                                     : Error(ErrorKind::Cancelled, GetLng(NamedText::RestoreNothingChanged));
    });
}

Status TRestoreThread::Confirm(const std::string& damage) {
    std::vector<CheckedArchive*> asked;
    std::string names;
    for (CheckedArchive& archive : archives_) {
        const Archive::Proof proof = archive.GetProof();
        if (request_.isSync || request_.isOwn || proof == Archive::Proof::Whole) continue;
        archive.origin = Origin::Stranger;
        if (!NeedsProof(archive)) continue;
        asked.push_back(&archive);
        const std::string name = NameOf(archive);
        names +=
            "\n\u2022 " +
            (proof == Archive::Proof::Changed ? FormatText(NamedText::RestoreChangedArchive, name) : name);
    }
    if (auto going = CheckStop(); !going) return going;

    const std::string unchanged = GetLng(NamedText::RestoreNothingChanged);
    if (!asked.empty()) {
        const Status answered = OnMainThread([&]() -> Status {
            const Answer answer =
                context_.prompts.Ask({.text = GetLng(NamedText::RestoreAskOwner),
                                      .buttons = Buttons::YesNoCancel,
                                      .icon = PromptIcon::Warning,
                                      .preset = Answer::No,
                                      .details = FormatText(NamedText::RestoreUnproven, names)});
            if (answer == Answer::Yes)
                for (CheckedArchive* archive : asked) archive->origin = Origin::Own;
            else if (answer == Answer::No)
                AddNote(FormatText(NamedText::RestoredOnlyMail, names));
            else
                return Error(ErrorKind::Cancelled, unchanged);
            return {};
        });
        if (!answered) return answered;
    }
    if (damage.empty()) return {};
    return OnMainThread([&]() -> Status {
        const Answer answer = context_.prompts.Ask({.text = GetLng(NamedText::RestoreAskIntactRest),
                                                    .buttons = Buttons::YesNo,
                                                    .icon = PromptIcon::Warning,
                                                    .preset = Answer::No,
                                                    .details = damage});
        return answer == Answer::Yes ? Status() : Error(ErrorKind::Damaged, damage + "\n\n" + unchanged);
    });
}

bool TRestoreThread::NeedsProof(const CheckedArchive& archive) const {
    const auto needsProof = [&](const Node& section) {
        if (!request_.Includes(section) || HoldsFolders(section)) return false;
        if (section.Is(Section::kAddress) && section.Flag(Key::IsDirectory)) return true;
        return std::ranges::any_of(archive.Children(section).nodes, [&](const Node& entry) {
            if (section.Is(Section::kAddress)) {
                const std::string people = archive.Read(entry).ValueOr({});
                return !people.empty() && (!IsOrdinaryBook(section) || addrbook::MayHoldTemplates(people) ||
                                           ChangesContacts(context_.books, section, people));
            }
            if (section.Is(Section::kAccount)) {
                const DataFile* file = FindAccountFile(entry.EntryName());
                return !file || !IsTakenFrom(Origin::Stranger, *file);
            }
            const BackupSource* source = FindSource(entry);
            return !source || !source->acceptsFromAnybody;
        });
    };
    return std::ranges::any_of(archive.Sections().nodes, needsProof);
}

const BackupSource* TRestoreThread::FindSource(const Node& entry) const {
    const BackupSource* found = nullptr;
    // If the job is cancelled, nothing is restored any more.
    (void)OnMainThread([&] {
        for (const BackupSource& source : context_.sources)
            if (!found && source.accepts && source.accepts(PlainEntryName(entry.EntryName())))
                found = &source;
        return Status();
    });
    return found;
}

Status TRestoreThread::OpenOtherSecrets() {
    for (const CheckedArchive& archive : archives_) {
        if (archive.origin != Origin::Own) continue;
        std::string key, probe;
        for (const Node& section : archive.Sections().nodes) {
            if (!section.Is(Section::kAccount) || !request_.Includes(section) || !key.empty()) continue;
            for (const Node& entry : archive.Children(section).nodes)
                if (const std::string name = entry.EntryName();
                    name == crypto::kMasterKeyFile || name == kKeyProbeEntry)
                    (name == kKeyProbeEntry ? probe : key) = archive.Read(entry).ValueOr({});
        }
        if (key.empty() || accounts_.OpenSecret(probe)) continue;
        const fs::path folder = FreshPathIn(work_->Path(), "key");
        if (auto made = platform::MakeFolders(folder); !made) return made;
        if (auto written =
                PlainFiles().Replace(folder / crypto::kMasterKeyFile, key, platform::Previous::Drop);
            !written)
            return written;
        std::string text =
            FormatText(NamedText::RestoreAskMasterPassword, OnOneLine(archive.Path().filename().string()));
        for (bool isOpen = false; !isOpen;) {
            std::string password;
            const Status asked = OnMainThread([&] {
                if (context_.askMasterPassword) password = context_.askMasterPassword(text);
                return Status();
            });
            if (!asked) return asked;
            if (password.empty()) break;
            const auto opened = crypto::PasswordToken(folder).Open(password);
            Wipe(password);
            isOpen = bool(opened);
            if (isOpen) accounts_.AddSecrets(std::make_unique<crypto::SecretBox>(**opened));
            text = opened ? "" : opened.error().text;
        }
    }
    return {};
}

Status TRestoreThread::ConfirmOldSettings() {
    std::string names;
    std::set<std::uint32_t> changed, seen;
    for (const CheckedArchive& archive : std::views::reverse(archives_)) { // What the last one brings stays.
        if (archive.origin != Origin::Own) continue;
        for (const Node& section : archive.Sections().nodes) {
            if (!section.Is(Section::kAccount) || !request_.Includes(section)) continue;
            Ref<TUser> account;
            const Status found = OnMainThread([&] {
                account = archive.FindAccount(store_.Accounts(), section);
                accounts_.renamed = FindRenamed(archive);
                return Status();
            });
            if (!found) return found;
            if (!account || !account->IsAvailable() || !seen.insert(account->Number()).second) continue;
            AccountFiles files;
            for (const Node& entry : archive.Children(section).nodes)
                if (const DataFile* file = FindAccountFile(entry.EntryName()))
                    if (auto bytes = archive.Read(entry)) files[std::string(file->plain)] = std::move(*bytes);
            const bool isFromHere = archive.GetProof() == Archive::Proof::Whole;
            if (!accounts_.ChangesServersOrRules(*account, files, isFromHere)) continue;
            changed.insert(account->Number());
            names += "\n\u2022 " + (account->IsRoot() ? GetLng(NamedText::BackupCommonFolders)
                                                      : OnOneLine(account->GetName()));
        }
    }
    if (changed.empty()) return {};
    return OnMainThread([&] {
        const Answer answer =
            context_.prompts.Ask({.text = GetLng(NamedText::RestoreAskOldSettings),
                                  .buttons = Buttons::YesNo,
                                  .icon = PromptIcon::Question,
                                  .preset = Answer::No,
                                  .details = GetLng(NamedText::RestoreOldSettings) + names});
        if (answer != Answer::Yes) keptSettings_ = changed;
        return Status();
    });
}

Status TRestoreThread::RestoreAll() {
    std::vector<CheckedArchive*> archives;
    for (CheckedArchive& archive : archives_) archives.push_back(&archive);
    const auto isOwn = [](const CheckedArchive* archive) { return archive->origin == Origin::Own; };
    std::ranges::stable_partition(archives, isOwn);
    for (CheckedArchive* each : archives) {
        CheckedArchive& archive = *each;
        // To a stranger's archive, what the user's own have brought counts like anything that was here
        // before.
        if (const Origin origin = archive.origin; std::exchange(accounts_.origin, origin) != origin) {
            membersBefore_.clear();
            newAccounts_.clear();
        }
        accounts_.isFromHere = isOwn(&archive) && archive.GetProof() != Archive::Proof::None;
        const Status named = OnMainThread([&] {
            if (accounts_.origin == Origin::Stranger) FollowRenamed(archive);
            accounts_.renamed = FindRenamed(archive);
            return Status();
        });
        if (!named) return named;
        if (auto begun = BeginMerging(archive); !begun) return begun;
        for (const Node& section : archive.Sections().nodes) {
            if (!request_.Includes(section)) continue;
            Status done = CheckStop();
            if (done) done = NoteProblem(SubjectOf(section), RestoreSection(archive, section));
            if (!done) return done;
        }
    }
    if (accounts_.LostSecrets() && !request_.isSync) AddNote(GetLng(NamedText::RestoreSecretsLost));
    if (!request_.isSync && (request_.options & Option::Folders) && request_.accounts.empty() &&
        !ArchivedFolders(request_.archives).empty())
        AddNote(GetLng(NamedText::RestoredNoAccount));
    if (lacksBase_) AddNote(GetLng(NamedText::RestoredUpdateOnly));
    for (const std::string& name : accounts_.KeptProtocols())
        AddNote(FormatText(NamedText::RestoreProtocolKept, name));
    const Status settled = SettleReceivedMail();
    const Status saved = OnMainThread([this] { return store_.Save(), Status(); });
    return settled ? saved : settled;
}

std::vector<Ref<TUser>> TRestoreThread::ReceivingAccounts() const {
    std::vector<Ref<TUser>> accounts;
    for (const CheckedArchive& archive : archives_)
        for (const AccountMatcher::Account& each : archive.Matcher().Accounts())
            if (Ref<TUser> account = archive.Matcher().Find(store_.Accounts(), each.name);
                ContainsName(request_.accounts, each.name) && account && account->IsAvailable() &&
                !account->IsRoot() && account->GetProtocol() != MailProtocol::Imap &&
                std::ranges::count(accounts, account) == 0)
                accounts.push_back(std::move(account));
    return accounts;
}

bool TRestoreThread::GetsFolders(const TUser& account) const {
    return std::ranges::any_of(archives_, [&](const CheckedArchive& archive) {
        return std::ranges::any_of(archive.Sections().nodes, [&](const Node& section) {
            return HoldsFolders(section) && request_.Includes(section) &&
                   archive.FindAccount(store_.Accounts(), section).get() == &account;
        });
    });
}

bool TRestoreThread::GetsMail(const TUser& account) const {
    for (const CheckedArchive& archive : archives_)
        for (const Node& section : archive.Sections().nodes) {
            if (!HoldsFolders(section) || !request_.Includes(section) ||
                archive.FindAccount(store_.Accounts(), section).get() != &account)
                continue;
            for (const Node& folder : archive.Children(section).nodes)
                if (request_.IncludesFolder(section, folder) && !archive.Children(folder).nodes.empty())
                    return true;
        }
    return false;
}

void TRestoreThread::ExpectRepeatedMail() {
    for (const Ref<TUser>& account : ReceivingAccounts()) {
        if (!HasReceivedMail(*account) && !GetsFolders(*account)) continue;
        (void)GetLastUnmarkedDay(*account);
        account->Set(AccountProperty::ExpectsRepeatedMail, true);
        // If its disk is missing, restoring the account fails as well.
        if (const Status saved = account->SaveSettings(); !saved) LogError("BckCentr", saved.error().text);
    }
}

Status TRestoreThread::SettleReceivedMail() {
    std::vector<std::pair<Ref<TUser>, std::vector<Ref<FolderHandle>>>> accounts;
    const Status found = OnMainThread([&] {
        ExpectRepeatedMail(); // The accounts that have been created, too.
        for (const Ref<TUser>& account : ReceivingAccounts())
            accounts.emplace_back(account, FoldersOf(store_, *account));
        return Status();
    });
    if (!found) return found;
    AwaitDeletedBases();
    for (const auto& [account, folders] : accounts) {
        std::vector<ArchivedLists> archived;
        for (ReceivedLists& each : receivedLists_) {
            if (each.number != account->Number()) continue;
            each.lists.isWhole = IsWhole(*each.archive) && !lacksBase_ &&
                                 restoredInboxes_.contains(each.account) &&
                                 !partAccounts_.contains(each.account);
            archived.push_back(each.lists);
        }
        for (const Ref<FolderHandle>& folder : folders) (void)folder->Recount(); // May find losses.
        const bool looksForLosses =
            request_.isSync ? account->Get(AccountProperty::MayHaveLostMail) : GetsFolders(*account);
        const Status settled = backup::SettleReceivedMail(
            *account, folders, archived, looksForLosses ? Settling::LookForLosses : Settling::AfterFolders);
        if (auto noted = NoteProblem(account->GetName(), settled); !noted) return noted;
    }
    return {};
}

bool TRestoreThread::IsWhole(const CheckedArchive& archive) const {
    const Record& information = archive.Information();
    const std::vector<std::string> archived = information.List(Key::FirstAccount);
    const auto isIn = [](const std::vector<std::string>& names) {
        return [&names](const std::string& name) { return ContainsName(names, name); };
    };
    // Mail may have been filed in a common folder or another account.
    const std::vector<Node> sections = archive.Sections().nodes;
    const auto program =
        std::ranges::find_if(sections, [](const Node& section) { return section.Is(Section::kPreferences); });
    return result_.problems.empty() && information.Flag(Key::HasFolders) &&
           (request_.options & Option::Folders) && std::ranges::all_of(archived, isIn(request_.accounts)) &&
           ContainsName(archived, store_.Root().GetKey()) && program != sections.end() &&
           std::ranges::all_of(program->List(Key::FirstAccount), isIn(archived));
}

Status TRestoreThread::BeginMerging(const CheckedArchive& archive) {
    if (!(request_.options & Option::Folders)) return {};
    struct ArchivedList {
        const Node& section;
        std::string path;
        Node entry;
    };
    std::vector<ArchivedList> archivedLists;
    const Archive::Nodes sections = archive.Sections();
    for (const Node& section : sections.nodes)
        for (const Node& folder :
             HoldsFolders(section) ? archive.Children(section).nodes : std::vector<Node>())
            for (const Node& entry : archive.Children(folder).nodes)
                if (entry.Is(Section::kSyncList))
                    archivedLists.push_back({section, folder.Text(Key::Type), entry});
    std::map<std::uint32_t, std::vector<Node>> lists; // by folder number
    const Status found = OnMainThread([&] {
        for (ArchivedList& list : archivedLists)
            if (const Ref<TUser> account = archive.FindAccount(store_.Accounts(), list.section))
                if (const TMailFolder* folder = accounts_.FindFolder(*account, list.path))
                    lists[folder->Number()].push_back(std::move(list.entry));
        return Status();
    });
    if (!found) return found;
    return merge_.NoteMailBefore(archive.origin, [&](std::uint32_t folderNumber) {
        std::vector<std::string> states;
        for (const Node& list : lists[folderNumber]) {
            const std::string text = archive.Unchecked().Read(list).ValueOr({});
            for (const std::string_view line : SplitLines(text)) states.emplace_back(line);
        }
        return states;
    });
}

Status TRestoreThread::RestoreSection(CheckedArchive& archive, const Node& section) {
    if (section.Is(Section::kAccount)) return RestoreAccount(archive, section);
    if (section.Is(Section::kAddress)) return RestoreBook(archive, section);
    if (section.Is(Section::kPreferences) && archive.origin == Origin::Own) {
        std::vector<std::string> lines = section.List(Key::FirstAccount);
        for (std::string& line : lines) line = accounts_.FollowPath("\\\\" + line);
        if (auto done = OnMainThread([&] { return RestoreOrder(store_, lines); }); !done) return done;
    }
    const std::vector<Node> children = archive.Children(section).nodes;
    for (std::size_t i = 0; i < children.size(); ++i) {
        const Node& child = children[i];
        if (HoldsFolders(section) && !request_.IncludesFolder(section, child)) {
            if (!child.Flag(Key::NothingNew) && MayHoldReceivedMail(child.Text(Key::Type)))
                partAccounts_.insert(FoldCase(section.Text(Key::Account)));
            continue;
        }
        if (archive.IsDamaged(child)) continue; // It has been reported.
        const std::string subject = SubjectOf(section, child);
        ShowProgress({HoldsFolders(section) ? FormatText(NamedText::RestoringFolder, subject)
                                            : GetLng(NamedText::RestoringPreferences),
                      i, children.size()});
        Status done = CheckStop();
        if (done)
            done = HoldsFolders(section) ? RestoreFolder(archive, section, child)
                                         : RestoreEntry(archive, section, child);
        if (done = NoteProblem(subject, done); !done) return done;
    }
    return {};
}

void TRestoreThread::FollowRenamed(CheckedArchive& archive) {
    const AccountList& present = store_.Accounts();
    const AccountMatcher byId(archive.Unchecked(), true);
    for (const AccountMatcher::Account& each : byId.Accounts()) {
        const Ref<TUser> account = byId.Find(present, each.name), named = present.FindUser(Trim(each.name));
        if (!account || account == named) continue;
        const bool isSwapped =
            named && std::ranges::any_of(byId.Accounts(), [&](const AccountMatcher::Account& other) {
                return byId.Find(present, other.name) == named;
            });
        const bool isInOwn = !named && std::ranges::any_of(archives_, [&](const CheckedArchive& other) {
            return other.origin == Origin::Own && other.Matcher().IdOf(each.name) == each.id;
        });
        if (isSwapped || isInOwn) archive.Matcher().Assign(each.name, *account);
    }
}

SharedIds TRestoreThread::FindSharedIds(const CheckedArchive& archive, const Node& section,
                                        const TUser& account) const {
    const Origin origin = archive.origin;
    const std::string mailbox = section.Text(Key::Mailbox);
    if (origin == Origin::Stranger) return SharedIds::None;
    if (origin == Origin::Partner || !mailbox.empty())
        return CompareMailboxes(GetMailboxKey(account), mailbox);
    // Archives of earlier versions do not describe the mailbox.
    const std::int64_t id = archive.Matcher().IdOf(section.Text(Key::Account));
    return id == 0 || id == account.Get(AccountProperty::AccountId) ? SharedIds::All : SharedIds::Long;
}

void TRestoreThread::DropInvalidIds(ArchivedLists& lists, const CheckedArchive& archive, const Node& section,
                                    const TUser& account) const {
    DropForeignIds(lists, FindSharedIds(archive, section, account));
    // What is missing in a complete list has left the server, which may have given a short id to new mail.
    if (lists.origin == Origin::Own && account.Get(AccountProperty::HasCompleteList))
        DropForeignIds(lists, SharedIds::Long);
}

std::string TRestoreThread::ChooseName(const CheckedArchive& archive, const std::string& archivedName) const {
    std::string newest = archivedName;
    if (const std::int64_t id = archive.Matcher().IdOf(archivedName))
        for (const CheckedArchive& each : archives_)
            for (const AccountMatcher::Account& account : each.Matcher().Accounts())
                if (account.id == id && ContainsName(request_.accounts, account.name)) newest = account.name;
    std::string name = newest;
    for (int number = 2; store_.Accounts().FindUser(name); ++number)
        name = newest + " " + std::to_string(number);
    return name;
}

std::vector<std::pair<std::string, std::string>> TRestoreThread::FindRenamed(
    const CheckedArchive& archive) const {
    std::vector<std::pair<std::string, std::string>> renamed;
    for (const AccountMatcher::Account& each : archive.Matcher().Accounts()) {
        const Ref<TUser> account = archive.Matcher().Find(store_.Accounts(), each.name);
        const std::string now = account ? account->GetName() : ChooseName(archive, each.name);
        if ((!account || !account->IsRoot()) && now != each.name)
            renamed.emplace_back("\\\\" + each.name, "\\\\" + now);
    }
    return renamed;
}

Result<Ref<TUser>> TRestoreThread::FindOrCreateAccount(CheckedArchive& archive, const Node& section,
                                                       const AccountFiles& files, bool& usedFiles) {
    const std::string archivedName = section.Text(Key::Account);
    const auto expectMailbox = [&](TUser& user) {
        return archive.origin == Origin::Stranger ? Status()
                                                  : ExpectMailbox(user, section.Text(Key::Mailbox));
    };
    const Ref<TUser> account = archive.FindAccount(store_.Accounts(), section);
    // A partner would take the loss for deletions, and a stranger must not supply an account's settings.
    const bool isLost = account && archive.origin == Origin::Own && IsDirectoryLost(*account);
    if (account && !isLost) {
        if (account->IsAvailable()) {
            if (auto noted = expectMailbox(*account); !noted) return noted.error();
            return account;
        }
        return Error(ErrorKind::NoAccess,
                     FormatText(NamedText::BackupAccountUnavailable, account->GetName()));
    }
    const std::string name = isLost ? account->GetName() : ChooseName(archive, archivedName);
    const auto protocol = MailProtocol(
        std::clamp<std::int64_t>(section.Number(Key::AccountKind), 0, int(MailProtocol::Social)));
    Result<Ref<TUser>> created = account;
    if (!isLost)
        created = accounts_.Create(name, protocol, files, usedFiles);
    else if (const Status revived = accounts_.Revive(*account, protocol, files); !revived)
        created = revived.error();
    usedFiles |= isLost;
    if (!created)
        return Error(created.error().kind,
                     FormatText(NamedText::RestoreCannotCreateHome, name) + "\n" + created.error().text);
    Hold(*created);
    // Other archives may have it under another name.
    AccountMatcher& matcher = archive.Matcher();
    if (const std::int64_t id = matcher.IdOf(archivedName); id != 0 && !store_.Accounts().FindUserById(id))
        (*created)->Set(AccountProperty::AccountId, id);
    matcher.Assign(archivedName, **created);
    if (auto noted = expectMailbox(**created); !noted) return noted.error();
    if (usedFiles && files.contains(DataFiles::AccountFolders.plain))
        newAccounts_.insert((*created)->Number());
    return created;
}

Status TRestoreThread::RestoreAccount(CheckedArchive& archive, const Node& section) {
    ShowProgress({FormatText(NamedText::RestoringAccount, SubjectOf(section))});
    const Archive::Nodes entries = archive.Children(section);
    if (!entries.complete) return ArchiveDamaged();
    AccountFiles files;
    for (const Node& entry : entries.nodes) {
        const std::string name = entry.EntryName();
        if (name == crypto::kMasterKeyFile) continue;
        if (name == kKeyProbeEntry) {
            files[name] = archive.Read(entry).ValueOr({});
            continue;
        }
        const DataFile* file = FindAccountFile(name);
        if (!file) {
            result_.problems.push_back(SubjectOf(section, entry) + ": " +
                                       GetLng(NamedText::RestoreUnknownEntry));
            continue;
        }
        if (!IsTakenFrom(archive.origin, *file)) continue;
        auto bytes = archive.Read(entry);
        if (!bytes) return bytes.error();
        files[std::string(file->plain)] = std::move(*bytes);
    }
    if (request_.folders || !IsWhole(archive)) files.erase(std::string(DataFiles::AccountKnownIds.plain));
    for (const DataFile& list : {DataFiles::AccountRetrievedList, DataFiles::AccountDeleteList})
        files.erase(std::string(list.plain));
    auto archived = ReadLists(archive, section);
    if (!archived) return archived.error();
    Ref<TUser> receiver; // null if it has no list of received mail
    std::vector<Ref<FolderHandle>> folders;
    const Status done = OnMainThread([&]() -> Status {
        const Ref<TUser> present = archive.FindAccount(store_.Accounts(), section);
        TDataContainer settingsBefore = present ? present->GetSettings() : TDataContainer();
        bool usedFiles = false;
        const auto account = FindOrCreateAccount(archive, section, files, usedFiles);
        if (!account) return account.error();
        if (present && keptSettings_.contains(present->Number())) AccountRestorer::LeaveOutSettings(files);
        // A removed account whose files were kept has its own lists.
        if (!present && !usedFiles) settingsBefore = (*account)->GetSettings();
        receivedLists_.push_back({&archive, FoldCase(section.Text(Key::Account)), (*account)->Number(),
                                  std::move(archived->lists)});
        Status restored = usedFiles ? Status() : accounts_.Restore(**account, files);
        if (restored) restored = accounts_.MergeOldTree(**account, files);
        if (restored && !usedFiles && archive.origin == Origin::Own)
            restored = NoteReplacedSettings(**account, settingsBefore);
        if (restored && present && GetServerKey(**account) != GetServerKey(**account, settingsBefore)) {
            std::erase_if(receivedLists_, [&](const ReceivedLists& each) {
                return each.number == (*account)->Number() && each.archive != &archive;
            });
        }
        ArchivedLists& lists = receivedLists_.back().lists;
        DropInvalidIds(lists, archive, section, **account);
        for (const BackupSource& source : context_.sources)
            if (source.accountRestored) source.accountRestored(**account);
        if (restored) restored = backup::KeepNotesOfSentMail(**account, lists);
        if (restored && std::ranges::count(ReceivingAccounts(), *account) > 0) {
            receiver = *account;
            folders = FoldersOf(store_, **account);
        }
        return restored;
    });
    return done && receiver ? NoteDeletedMail(*receiver, folders, archive) : done;
}

Status TRestoreThread::NoteDeletedMail(TUser& account, const std::vector<Ref<FolderHandle>>& folders,
                                       const CheckedArchive& archive) {
    std::optional<AccountLists> own, newest;
    for (const CheckedArchive& each : archives_) {
        if (each.origin == Origin::Stranger) continue;
        for (const Node& other : each.Sections().nodes) {
            if (!other.Is(Section::kAccount) || each.FindAccount(store_.Accounts(), other).get() != &account)
                continue;
            auto lists = ReadLists(each, other);
            if (!lists) return {}; // It is reported when its turn comes.
            DropInvalidIds(lists->lists, each, other, account);
            newest = std::move(*lists);
            if (&each == &archive) own = newest;
        }
    }
    // The ids of another server would hide mail.
    if (!own || newest->mailbox != own->mailbox) return {};
    // To an account without this day, any list is that of an earlier version.
    (void)GetLastUnmarkedDay(account);
    if (auto saved = account.SaveSettings(); !saved) return saved;
    newest->lists.deletions.clear();
    return backup::SettleReceivedMail(account, folders, {newest->lists}, Settling::BeforeFolders);
}

Result<TRestoreThread::AccountLists> TRestoreThread::ReadLists(const CheckedArchive& archive,
                                                               const Node& section) {
    AccountLists found{.lists = {.origin = archive.origin}};
    ArchivedLists& lists = found.lists;
    TDataContainer settings;
    for (const Node& entry : archive.Children(section).nodes) {
        const DataFile* file = FindAccountFile(entry.EntryName());
        if (!file || !IsTakenFrom(lists.origin, *file)) continue;
        const bool isReceived = file->plain == DataFiles::AccountRetrievedList.plain;
        const bool isList = isReceived || file->plain == DataFiles::AccountDeleteList.plain;
        if (!isList && file->plain != DataFiles::AccountSettings.plain) continue;
        auto bytes = archive.Read(entry);
        if (bytes && isList) bytes = accounts_.ReadList(*file, *bytes);
        if (!bytes) return bytes.error();
        if (isList)
            (isReceived ? lists.received : lists.deletions) = std::move(*bytes);
        else if (!ParseSettings(*bytes, settings))
            settings.Clear();
    }
    found.mailbox = DescribeMailbox(settings);
    if (lists.origin == Origin::Own && !archive.Information().Flag(Key::Code))
        lists.lastUnmarkedDay = INT64_MAX; // Earlier versions note no deletions.
    else if (settings.HasProperty(AccountProperty::LastUnmarkedDay.number))
        lists.lastUnmarkedDay = settings.Get(AccountProperty::LastUnmarkedDay);
    return found;
}

Status TRestoreThread::RestoreFolder(CheckedArchive& archive, const Node& section, const Node& folder) {
    const Archive::Nodes entries = archive.Children(folder);
    if (!entries.complete) return ArchiveDamaged();
    // Open bases are found by their path, so each gets a new one.
    const fs::path directory = work_->Path() / HexOfBytes(crypto::RandomBytes(8));
    const fs::path dataFile = directory / DataFiles::Messages.Name(files_.Enciphered());
    UnpackedFolder unpacked;
    bool hasData = false;
    const auto unpack = [&](const Node& entry) -> Status {
        if (entry.Is(Section::kSyncList)) {
            const auto text = archive.Read(entry);
            if (!text) return text.error();
            for (const std::string_view line : SplitLines(*text)) unpacked.states.emplace_back(line);
            return {};
        }
        const std::string name = entry.EntryName();
        const fs::path path = EndsWithNoCase(name, ".KVN")   ? NewIndexFileName(dataFile)
                              : EndsWithNoCase(name, ".KVI") ? OldIndexFileName(dataFile)
                                                             : dataFile;
        hasData |= path == dataFile;
        const auto file = files_.Open(path, platform::OpenMode::CreateNew);
        if (!file) return file.error();
        FileOutput output(**file);
        return archive.Extract(entry, output);
    };
    Status done = platform::MakeFolders(directory);
    for (const Node& entry : entries.nodes)
        if (done) done = unpack(entry);
    if (done) {
        TUnixMsgBase restored(files_, dataFile);
        if (hasData) unpacked.base = &restored;
        done = MergeBase(archive, section, folder, unpacked);
    }
    std::error_code ignored;
    fs::remove_all(directory, ignored);
    // An update lacks the messages of its base, and a stranger's archive those of the user.
    if (done && StandardFolderOf(folder.Text(Key::Type)) == StandardFolder::Inbox &&
        !folder.Flag(Key::IsUpdate) && archive.origin != Origin::Stranger)
        restoredInboxes_.insert(FoldCase(section.Text(Key::Account)));
    return done;
}

Result<Ref<FolderHandle>> TRestoreThread::MakeFolder(const std::string& path, TUser& account) {
    // Leading separators would name another account.
    const auto folder =
        store_.MakeFolder(path.substr(std::min(path.size(), path.find_first_not_of('\\'))), account);
    if (!folder) return folder.error();
    return (*folder)->Handle();
}

Status TRestoreThread::MergeBase(CheckedArchive& archive, const Node& section, const Node& folder,
                                 UnpackedFolder& unpacked) {
    const std::string path = folder.Text(Key::Type);
    Ref<FolderHandle> target;
    std::string owner;
    std::int64_t accountId = 0;
    bool isOnServer = false;
    const std::string top = GetLng(NamedText::RestoredFolderName);
    const auto take = [&](Result<Ref<FolderHandle>> folder) {
        if (folder) target = *folder;
        return folder ? Status() : folder.error();
    };
    Status done = OnMainThread([&]() -> Status {
        bool isNew = false;
        const auto account = FindOrCreateAccount(archive, section, {}, isNew);
        if (!account) return account.error();
        owner = DisplayNameOf((*account)->GetKey());
        accountId = (*account)->GetAccountId();
        unpacked.sharedIds = FindSharedIds(archive, section, **account);
        const TMailFolder* present = accounts_.FindFolder(**account, path);
        // A new account has the archive's tree, so its mirrors can take the archived messages and their UIDs.
        const bool isNewMirror = present && present->IsImap() && newAccounts_.contains((*account)->Number());
        isOnServer = (*account)->GetProtocol() == MailProtocol::Imap && (!present || present->IsImap()) &&
                     !isNewMirror;
        if (isNewMirror && unpacked.base) AddNote(FormatText(NamedText::RestoredServerFolders, top));
        if (present) target = present->Handle();
        return present || isOnServer ? Status() : take(MakeFolder(path, **account));
    });
    if (!done || (!unpacked.base && (request_.isSync || unpacked.states.empty()))) return done;
    if (!isOnServer) {
        unpacked.received = FindPartnerList(target->Account());
        done = merge_.MergeInto(*target, unpacked);
        if (done && folder.Flag(Key::IsUpdate) && !lacksBase_) {
            const auto lacksMail = merge_.LacksMail(*target, unpacked.states);
            if (!lacksMail) return lacksMail.error();
            lacksBase_ = *lacksMail;
        }
        if (!done || !target->IsServerFolder()) return done;
        // The server's counts replace these at the first connection.
        const auto counters = target->OpenBase()->GetCounters();
        if (counters) target->SetCounts({counters->live, counters->unread});
        return StatusOf(counters);
    }

    // The messages that the server lacks go into a local folder.
    auto known = merge_.MergeIntoMirror(target.get(), unpacked);
    if (!known || !unpacked.base) return StatusOf(known);
    const auto missing = FindMissing(*unpacked.base, *known);
    if (!missing || missing->empty()) return StatusOf(missing);
    done = OnMainThread([&] { return take(MakeFolder(top + "\\" + owner + "\\" + path, store_.Root())); });
    if (!done) return done;
    AddNote(FormatText(NamedText::RestoredServerMail, top));
    ArchivedFolder archived(path, accountId);
    TUnixMsgBase ofAccount(files_, unpacked.base->DataFile(), &archived);
    unpacked.base = &ofAccount;
    unpacked.received = FindPartnerList(target->Account());
    return merge_.MergeInto(*target, unpacked, std::move(*known));
}

const std::string* TRestoreThread::FindPartnerList(const TUser& account) const {
    const auto partner = std::ranges::find(receivedLists_, account.Number(), &ReceivedLists::number);
    return partner == receivedLists_.end() ? nullptr : &partner->lists.received;
}

Status TRestoreThread::RestoreBook(const CheckedArchive& archive, const Node& section) {
    ShowProgress({FormatText(NamedText::RestoringBook, SubjectOf(section))});
    const bool isOwn = archive.origin == Origin::Own;
    if (!isOwn && !IsOrdinaryBook(section)) return {};
    for (const Node& entry : archive.Children(section).nodes) {
        if (archive.IsDamaged(entry)) continue;
        const auto text = archive.Read(entry);
        if (!text) return text.error();
        const auto book =
            FindOrCreateBook(context_.books, section, store_.Context(), archive.Password(),
                             [this](std::string_view sealed) { return accounts_.OpenSecret(sealed); });
        if (!book) return book.error();
        StringInput input(*text);
        const auto report = ImportLdif(input, **book,
                                       {.password = archive.Password(),
                                        .progress = [this](std::size_t) { return bool(CheckStop()); },
                                        .isRestore = isOwn,
                                        .membersBefore = &membersBefore_[(*book)->Id()],
                                        .onlyAdds = archive.origin == Origin::Stranger});
        if (!report) return report.error();
        if (report->failed || report->failedCertificates) return Error(report->ToText());
    }
    return {};
}

Status TRestoreThread::RestoreEntry(const CheckedArchive& archive, const Node& section, const Node& node) {
    const std::string name = node.EntryName();
    // A section of colours must not bring in other settings, such as programs to run.
    for (const OwnSection& own : kOwnSections)
        if (section.Is(own.type) && !EqualNoCase(PlainEntryName(name), own.entry))
            return Error(ErrorKind::Invalid, GetLng(NamedText::RestoreUnknownEntry));
    if (CleanFileName(name) != name) return Error(ErrorKind::Invalid, GetLng(NamedText::RestoreUnsafeName));
    const BackupSource* source = FindSource(node);
    const Origin origin = archive.origin;
    if (origin != Origin::Own && !(source && (origin == Origin::Partner || source->acceptsFromAnybody)))
        return {};
    auto bytes = archive.Read(node);
    if (!bytes) return bytes.error();
    const BackupEntry entry{
        .name = PlainEntryName(name), .bytes = std::move(*bytes), .renamed = OneByOne(accounts_.renamed)};
    if (source && source->restoreSlowly) return source->restoreSlowly(entry);
    if (source) return OnMainThread([&] { return source->restore(entry); });
    const auto waits = RestorePreferenceFile(store_.Context(), entry);
    if (!waits) return waits.error();
    if (*waits) AddNote(GetLng(NamedText::RestoreNeedsRestart));
    if (IsOldKeyRing(entry.name))
        AddNote(FormatText(NamedText::RestoredKeyRing,
                           (store_.Context().dataFolder / ToLowerAscii(entry.name)).string()));
    return {};
}

}
