#include "backup/BackupThread.h"

#include <algorithm>
#include <limits>
#include <map>

#include "backup/AccountData.h"
#include "backup/AccountMatcher.h"
#include "backup/BookData.h"
#include "backup/ProgramData.h"
#include "backup/ReceivedMail.h"
#include "backup/TextNames.h"
#include "core/CountText.h"
#include "core/FileNames.h"
#include "core/LocalTime.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"
#include "net/pop3/MessageList.h"
#include "store/accounts/AccountAccess.h"
#include "store/accounts/SentByRules.h"
#include "store/accounts/ServerLists.h"
#include "store/actions/FolderTurn.h"
#include "store/folders/DeletedBases.h"
#include "store/folders/ServerIds.h"
#include "store/msgbase/BaseBackup.h"

namespace mailer::backup {
namespace {

namespace fs = std::filesystem;

Error WriteFailure(const fs::path& file, const Error& reason) {
    return Error(reason.kind,
                 FormatText(NamedText::BackupErrorWriting, file.string()) + "\n\n" + reason.text);
}

fs::path UnfinishedName(const fs::path& target) {
    std::error_code ignored;
    for (int number = 1;; ++number)
        if (const fs::path name = fs::path(target).replace_extension("$" + std::to_string(number));
            !fs::exists(fs::symlink_status(name, ignored)))
            return name;
}

std::vector<Ref<FolderHandle>> FoldersOf(
    const TUser& account, const std::map<std::uint32_t, std::vector<Ref<FolderHandle>>>& folders) {
    const auto found = folders.find(account.Number());
    return found == folders.end() ? std::vector<Ref<FolderHandle>>() : found->second;
}

// Returns the number of the newest message, or 0.
Result<MessageNumber> LastNumber(FolderHandle& folder) {
    FolderBase base = folder.OpenBase();
    const auto count = base->Count();
    return count ? base->NumberAt(*count - 1) : Result<MessageNumber>(count.error());
}

}

std::string FolderKey(std::string_view account, std::string_view path) {
    return FoldCase("\\\\" + std::string(Trim(account)) + "\\" + std::string(path));
}

bool MayHoldReceivedMail(std::string_view path) {
    const StandardFolder kind = StandardFolderOf(path);
    return kind != StandardFolder::Outbox && kind != StandardFolder::Sent && kind != StandardFolder::Trash;
}

fs::path NextNumberedFileName(const fs::path& file) {
    const std::string stem = file.stem().string();
    const std::size_t digits =
        std::min<std::size_t>(stem.size() - (stem.find_last_not_of("0123456789") + 1), 18);
    const std::string base = stem.substr(0, stem.size() - digits);
    const std::string extension = file.has_extension() ? file.extension().string() : ".kvk";
    for (auto number = ParseInteger<std::uint64_t>(stem.substr(base.size())).value_or(0) + 1;; ++number) {
        std::string text = std::to_string(number);
        text.insert(0, std::max(text.size(), digits ? digits : 3) - text.size(), '0');
        const fs::path next = file.parent_path() / (base + text + extension);
        if (std::error_code ignored; !fs::exists(next, ignored)) return next;
    }
}

Status CheckUpdateTarget(const fs::path& target, const fs::path& base) {
    if (std::error_code ignored; !fs::equivalent(target, base, ignored)) return {};
    return Error(ErrorKind::Exists,
                 FormatText(NamedText::BackupOntoBase, NextNumberedFileName(base).string()));
}

TBackupThread::TBackupThread(JobContext context, BackupRequest request)
    : TBckProcessThread(std::move(context)),
      request_(std::move(request)),
      now_(store_.Context().clock.NowSeconds()) {
    if (request_.kind == ArchiveKind::SyncStep1) request_.options &= Option::Folders;
    result_.problems = request_.missingAccounts;
    std::error_code ignored;
    request_.target = fs::absolute(request_.target, ignored);
}

Status TBackupThread::Run() {
    const fs::path& target = request_.target;
    if (request_.base)
        if (auto checked = CheckUpdateTarget(target, request_.base->Path()); !checked) return checked;
    if (auto read = ReadBase(); !read) return read;

    const fs::path unfinished = UnfinishedName(target);
    const Status made = platform::MakeFolders(target.parent_path());
    const auto file = made ? platform::File::Open(unfinished, platform::OpenMode::CreateNew) : made.error();
    if (!file) return WriteFailure(target, file.error());
    // The file is also removed after an exception.
    const std::shared_ptr<void> remover(nullptr, [&](void*) {
        std::error_code ignored;
        fs::remove(unfinished, ignored);
    });
    // A full data disk is a reason to make a backup, so this may fail. Settings that need it are reported.
    (void)work_->Begin(unfinished, request_.kind != ArchiveKind::Backup);
    if (auto collected = OnMainThread([this] { return Collect(); }); !collected) return collected;
    AwaitDeletedBases();

    for (auto& [number, folders] : folders_)
        for (Folder& folder : folders)
            folder.lastBefore = LastNumber(*folder.handle).ValueOr(std::numeric_limits<MessageNumber>::max());

    // A synchronisation needs no proof, and its files are open to the partner.
    writer_.emplace(**file, request_.password,
                    request_.kind == ArchiveKind::Backup ? GetAuthenticator() : Authenticator());
    Status done = WriteAll();
    if (done) done = Publish(unfinished);
    return done || done.error().kind == ErrorKind::Cancelled ? done : WriteFailure(target, done.error());
}

Status TBackupThread::Collect() {
    store_.Save();
    std::erase_if(request_.accounts, [&](const Ref<TUser>& account) {
        if (account->GetRemovalToken().stop_requested()) return true;
        const Status there = CheckDisk(*account);
        if (!there)
            result_.problems.push_back(there.error().text);
        else if (!account->IsAvailable())
            result_.problems.push_back(FormatText(NamedText::BackupAccountUnavailable, account->GetName()));
        return !there || !account->IsAvailable();
    });
    lastingProblems_ = result_.problems.size();
    for (const Ref<TUser>& account : store_.Accounts().All()) allKeys_.push_back(account->GetKey());
    for (const Ref<TUser>& account : request_.accounts)
        snapshots_[account->Number()] = {account->GetKey(),
                                         files_.Read(account->GetFile(DataFiles::AccountFolders))};
    CollectFolders();
    if (!(request_.options & Option::GlobalOptions)) return {};
    for (const BackupSource& source : context_.sources) {
        if (!source.save) continue;
        auto entries = source.save();
        if (!entries) result_.problems.push_back(entries.error().text);
        for (BackupEntry& entry : std::move(entries).ValueOr({}))
            entry.problem.empty() ? entries_.push_back(std::move(entry))
                                  : result_.problems.push_back(entry.problem);
    }
    return {};
}

void TBackupThread::CollectFolders() {
    for (const Ref<TUser>& account : request_.accounts) {
        if (account->GetRemovalToken().stop_requested()) continue;
        for (const TMailFolder* folder : store_.Folders(*account).All()) {
            // Both systems get the messages of a server folder from the server.
            if (folder->IsImap() && request_.kind != ArchiveKind::Backup) continue;
            if (folder->IsVirtual() || !folder->HasMessageBase()) continue;
            const bool isDeleted = IsInTrash(folder->Number());
            if (isDeleted && !IsTrash(folder->Number()))
                deleted_[account->Number()].push_back(folder->Handle());
            if (request_.folders && !request_.folders->Contains(*folder)) {
                const bool isEmpty = folder->Handle()->CountsKnown() && folder->GetCounts().total == 0;
                if (!isEmpty && !isDeleted && MayHoldReceivedMail(folder->GetRelativePath()))
                    leftOut_[account->Number()].push_back(folder->Handle());
                continue;
            }
            if (!collected_.insert(folder->Number()).second) continue;
            folders_[account->Number()].push_back({folder->Handle(), folder->GetRelativePath()});
            ++folderCount_;
        }
    }
}

// A list that cannot be read only means that its folder is stored in full.
Status TBackupThread::ReadBase() {
    if (!request_.base) return {};
    const Archive::Nodes sections = request_.base->Sections();
    const AccountMatcher accounts(*request_.base, request_.kind == ArchiveKind::Backup);
    if (!sections.complete)
        return Error(ErrorKind::Damaged,
                     FormatText(NamedText::BackupBaseDamaged, request_.base->Path().string()));
    for (const Node& section : sections.nodes) {
        if (!section.Is(Section::kFolders) && !section.Is(Section::kSyncFolders)) continue;
        const Ref<TUser> account = accounts.Find(store_.Accounts(), section.Text(Key::Account));
        if (!account) continue;
        for (const Node& folder : request_.base->Children(section).nodes)
            for (const Node& entry : request_.base->Children(folder).nodes)
                if (entry.Is(Section::kSyncList) || section.Is(Section::kSyncFolders))
                    known_.emplace(FolderKey(account->GetKey(), folder.Text(Key::Type)), entry);
    }
    return CheckStop();
}

Status TBackupThread::WriteAll() {
    const unsigned options = request_.options;
    if (!(options & Option::Books)) request_.books.clear();
    // Opening the folders may have shown a loss. The next backup may replace this archive all the same.
    created_ = store_.Context().clock.NowSeconds().time_since_epoch().count();
    // A loss that was noted with a wrong clock would otherwise keep every archive until that time.
    for (const Ref<TUser>& account : request_.accounts)
        if (account->Get(AccountProperty::LastLossOfMail) > created_)
            account->Set(AccountProperty::LastLossOfMail, created_);
    Record information{{Key::Created, std::to_string(created_)}, {Key::Comment, request_.comment}};
    information.SetFlag(Key::HasAccounts, options & Option::Accounts);
    information.SetFlag(Key::HasOptions, options & Option::Preferences);
    information.SetFlag(Key::HasBooks, options & Option::Books);
    information.SetFlag(Key::HasFolders, options & Option::Folders);
    (void)store_.Root().GetAccountId(); // A restore knows the common folders by it.
    std::vector<std::string> keys, ids;
    for (const Ref<TUser>& account : request_.accounts) {
        keys.push_back(KeyOf(*account));
        ids.push_back(std::to_string(account->Get(AccountProperty::AccountId)));
    }
    information.SetList(Key::FirstAccount, keys);
    if (request_.kind == ArchiveKind::Backup) information.SetList(Key::FirstAccountId, ids);
    std::vector<std::string> bookNames;
    for (const auto& book : request_.books) bookNames.push_back(book->Name());
    information.SetList(Key::FirstBook, bookNames);

    Status done = writer_->Begin(request_.kind, information);
    for (const auto& book : request_.books)
        if (done) done = Attempt(book->Name(), [&] { return WriteBook(book); });
    for (const Ref<TUser>& account : request_.accounts) {
        if (done && (options & Option::Accounts)) done = WriteAccount(*account);
        if (done && (options & Option::Folders)) done = WriteFolders(*account);
    }
    if (done && (options & Option::Folders)) done = WriteMovedMessages();
    if (done && (options & Option::GlobalOptions)) done = WritePreferences();
    if (incompleteCount_ > 0 && request_.kind == ArchiveKind::Backup)
        result_.notes.push_back(
            FormatText(NamedText::BackupIncompleteMessages, FormatCount(incompleteCount_)));
    if (done) done = CheckStop();
    return done ? writer_->Finish({{Key::Damage, DescribeDamage()}}) : done;
}

Authenticator TBackupThread::GetAuthenticator() const {
    return [this](std::string_view bytes) { return store_.Context().secrets.Authenticate(bytes); };
}

bool TBackupThread::MayBeOfOther(const fs::path& file) const {
    const auto archive = Archive::Open(file, ArchiveKind::Backup, [this] { return request_.password; });
    if (archive) return archive->GetProof(GetAuthenticator()) == Archive::Proof::None;
    return archive.error().kind != ErrorKind::Invalid && archive.error().kind != ErrorKind::NotFound;
}

bool TBackupThread::MayHaveOtherAccounts(const fs::path& file) const {
    const auto archive = Archive::Open(file, ArchiveKind::Backup, [this] { return request_.password; });
    return !archive ||
           std::ranges::any_of(archive->Information().List(Key::FirstAccount), [&](const auto& name) {
               return std::ranges::count(request_.accounts, name,
                                         [&](const auto& each) { return KeyOf(*each); }) == 0;
           });
}

std::string TBackupThread::DescribeDamage() const {
    std::string list;
    for (const std::uint64_t text : damagedTexts_) list += std::to_string(text) + "\n";
    return list.empty() ? list : crypto::LowerHex(crypto::Hash(crypto::HashKind::Sha256, list));
}

bool TBackupThread::MayHaveIntactTexts(const fs::path& file) const {
    if (damagedTexts_.empty()) return false;
    const auto archive = Archive::Open(file, ArchiveKind::Backup, [this] { return request_.password; });
    const std::vector<Node> sections = archive ? archive->Sections().nodes : std::vector<Node>();
    return sections.empty() || sections.back().Text(Key::Damage) != DescribeDamage();
}

bool TBackupThread::IsFromBeforeLoss(const fs::path& file) const {
    const auto archive = Archive::Open(file, ArchiveKind::Backup, [this] { return request_.password; });
    if (!archive) return false;
    const std::int64_t made = archive->Information().Number(Key::Created);
    return std::ranges::any_of(request_.accounts, [&](const Ref<TUser>& account) {
        const std::int64_t loss = account->Get(AccountProperty::LastLossOfMail);
        return loss > made || (loss != 0 && made > created_); // The clock was or is wrong.
    });
}

Status TBackupThread::Publish(const fs::path& written) {
    const fs::path& target = request_.target;
    std::error_code ignored;
    const bool replaces = request_.kind == ArchiveKind::Backup && fs::exists(target, ignored);
    // A restored event writes to the file of the old computer, perhaps before all mail was restored from it.
    result_.keepsOther = replaces && MayBeOfOther(target);
    if (result_.keepsOther) result_.notes.push_back(FormatText(NamedText::BackupOfOther, target.string()));
    // An account that was deleted, or whose disk is away, is missing in every run, and a damaged message
    // stays so. Only the last archive that has them is needed.
    const bool lacksMore = result_.problems.size() > lastingProblems_ || MayHaveIntactTexts(target);
    if (result_.keepsOther || (replaces && IsFromBeforeLoss(target)) ||
        (replaces && !result_.problems.empty() && (lacksMore || MayHaveOtherAccounts(target)))) {
        const auto date = ToLocal(now_).date;
        const fs::path kept =
            FreshPathIn(target.parent_path(),
                        FormatPattern("%s-before-%4.4d-%2.2d-%2.2d%s",
                                      {target.stem().string(), int(date.year()), unsigned(date.month()),
                                       unsigned(date.day()), target.extension().string()}));
        if (auto renamed = platform::RenameReplacing(target, kept); !renamed) return renamed;
        result_.notes.push_back(FormatText(NamedText::BackupPreviousKept, kept.string()));
    }
    return platform::RenameReplacing(written, target);
}

Status TBackupThread::Attempt(const std::string& subject, const std::function<Status()>& write) {
    if (auto going = CheckStop(); !going) return going;
    const std::uint64_t start = writer_->Position();
    const Status written = write();
    if (written || writer_->HasWriteError()) return written;
    writer_->Rewind(start);
    return NoteProblem(subject, written);
}

Status TBackupThread::WriteBook(const addrbook::BookPtr& book) {
    ShowProgress({FormatText(NamedText::BackupStoringBook, book->Name())});
    std::size_t leftOut = 0;
    const auto text = LdifOfBook(book, request_.password, leftOut);
    if (!text) return text.error();
    if (leftOut) result_.notes.push_back(FormatText(NamedText::BackupCertificatesLeftOut, book->Name()));
    return writer_->WriteNode(RecordOfBook(*book, store_.Context(), request_.password),
                              [&] { return writer_->WriteEntry("BOOK.LDIF", *text, now_); });
}

Status TBackupThread::WriteAccount(TUser& account) {
    ShowProgress({FormatText(NamedText::BackupStoringAccount, DisplayNameOf(KeyOf(account))), foldersDone_,
                  folderCount_});
    const bool bringsKey = request_.password.empty() && request_.kind == ArchiveKind::Backup;
    return writer_->WriteNode(SectionRecordOf(Section::kAccount, account), [&]() -> Status {
        for (const BackupEntry& entry : bringsKey ? MasterKeyEntries(account) : std::vector<BackupEntry>())
            if (auto written = writer_->WriteEntry(entry.name, entry.bytes, now_); !written) return written;
        for (const DataFile& file : FilesToBackUp(account, request_.kind != ArchiveKind::Backup)) {
            // Mail that waits for its deletion from the server may be in the other folders, too.
            if (file.plain == DataFiles::AccountDeleteList.plain && leftOut_.contains(account.Number()))
                continue;
            if (file.plain == DataFiles::AccountRetrievedList.plain &&
                (leftOut_.contains(account.Number()) || deleted_.contains(account.Number()))) {
                const std::string list = ReceivedList(account);
                if (auto written = list.empty() ? Status() : writer_->WriteEntry(file.plain, list, now_);
                    !written)
                    return written;
                continue;
            }
            const Status written = Attempt(account.GetFile(file).string(), [&]() -> Status {
                auto bytes = file.plain == DataFiles::AccountFolders.plain
                                 ? snapshots_.at(account.Number()).tree
                                 : files_.Read(account.GetFile(file));
                if (!bytes) return bytes.error().kind == ErrorKind::NotFound ? Status() : bytes.error();
                return writer_->WriteEntry(
                    file.plain, ToArchivedForm(account, file, std::move(*bytes), !request_.password.empty()),
                    now_);
            });
            if (!written) return written;
        }
        return {};
    });
}

std::string TBackupThread::ReceivedList(TUser& account) const {
    std::set<std::string, std::less<>> elsewhere;
    bool isKnown = true; // False if a folder that was left out has messages without an id.
    for (const Ref<FolderHandle>& folder : FoldersOf(account, leftOut_)) {
        const Status walked = folder->OpenBase()->ForEach({}, [&](const MessageRow& row) {
            const std::string_view id = net::UnqualifiedId(row.Text(MessageField::ServerId));
            isKnown &= !id.empty();
            elsewhere.emplace(id);
            return isKnown;
        });
        isKnown &= bool(walked);
    }
    PresentIds presentIds(account);
    std::map<std::string, int, std::less<>> deleted; // copies
    for (const Ref<FolderHandle>& folder : FoldersOf(account, deleted_))
        ForEachReceived(account, *folder, [&](std::string_view id, std::chrono::sys_seconds received) {
            if (presentIds.MayBelongTo(id, received)) ++deleted[std::string(id)];
        });
    const std::string present = account.Retrieved().Text().ValueOr({});
    const std::int64_t today = GetToday(store_.Context().clock);
    std::string list;
    for (const std::string_view line : SplitLines(present))
        if (IsNoteOfSentMail(line, today) || ParseHeaderNote(line)) list.append(line) += "\r\n";
    for (ReceivedEntry& entry : ParseReceivedLines(present)) {
        if (const auto found = deleted.find(entry.uidl);
            found != deleted.end() && entry.copies != ReceivedEntry::kMostCopies)
            entry.copies = std::max(0, entry.copies - found->second);
        entry.isLeftOut =
            elsewhere.contains(net::UnqualifiedId(entry.uidl)) || (!isKnown && entry.copies != 0);
        if (entry.isLeftOut && !entry.isUndeleted) continue;
        list += LineOf(entry) + "\r\n";
    }
    return list;
}

Record TBackupThread::RecordOf(std::string_view type, const TUser& account) const {
    return {{Key::Type, type},
            {Key::Account, KeyOf(account)},
            {Key::AccountKind, std::to_string(int(account.GetProtocol()) & 0x7F)}};
}

Record TBackupThread::SectionRecordOf(std::string_view type, const TUser& account) const {
    Record record = RecordOf(type, account);
    record.Set(Key::Mailbox, GetMailboxKey(account));
    return record;
}

Record TBackupThread::FoldersRecordOf(const TUser& account) const {
    constexpr std::string_view kTypes[] = {Section::kFolders, Section::kSyncFolders, Section::kSyncFolders2};
    return SectionRecordOf(kTypes[int(request_.kind)], account);
}

Status TBackupThread::WriteFolders(const TUser& account) {
    const TextId doing = request_.kind == ArchiveKind::Backup ? NamedText::BackupStoringFolder
                                                              : NamedText::BackupStoringSyncData;
    return writer_->WriteNode(FoldersRecordOf(account), [&]() -> Status {
        for (Folder& folder : folders_[account.Number()]) {
            ShowProgress({FormatText(doing, folder.path, DisplayNameOf(KeyOf(account))), foldersDone_++,
                          folderCount_});
            const Status written =
                Attempt(FormatText(NamedText::BackupFolderFailed, folder.handle->DisplayName()),
                        [&] { return WriteFolder(account, folder); });
            if (!written) return written;
        }
        return {};
    });
}

Status TBackupThread::WriteMovedMessages() {
    // More may be moved meanwhile. Each round has only what came since the previous one. A single round that
    // finds nothing proves little: a message may have passed from a folder that was not yet looked at into
    // one that was, and its old folder may have been compacted.
    constexpr int kNeededQuietRounds = 2;
    writesAdditions_ = true;
    for (int quietRounds = 0; quietRounds < kNeededQuietRounds;) {
        ++quietRounds;
        if (auto collected = OnMainThread([this] { return CollectFolders(), Status(); }); !collected)
            return collected;
        for (const Ref<TUser>& account : request_.accounts)
            for (Folder& folder : folders_[account->Number()]) {
                if (folder.handle->IsRemoved()) continue;
                const auto last = LastNumber(*folder.handle);
                if (!last || *last <= folder.last) continue;
                quietRounds = 0;
                const Status written =
                    Attempt(FormatText(NamedText::BackupFolderFailed, folder.handle->DisplayName()), [&] {
                        return writer_->WriteNode(FoldersRecordOf(*account),
                                                  [&] { return WriteFolder(*account, folder); });
                    });
                if (!written) return written;
                folder.last = std::max(folder.last, *last); // It is not tried again after a failure.
            }
    }
    return {};
}

Status TBackupThread::WriteFolder(const TUser& account, Folder& folder) {
    // Opening a base whose files are missing or cut short mends it, without an error.
    const bool isCounted =
        folder.handle->CountsKnown() && !folder.handle->IsServerFolder() && !writesAdditions_;
    std::int32_t expected = isCounted ? folder.handle->GetCounts().total : 0;
    FolderBase source = folder.handle->OpenBase();
    auto counters = source->GetCounters();
    // The counts are outdated while messages are being moved away.
    if (counters && expected > counters->live) {
        const FolderTurn turn({folder.handle->FolderNumber()});
        if (!turn.Wait(StopToken(), [] { return false; })) return CheckStop();
        expected = folder.handle->GetCounts().total;
        counters = source->GetCounters();
    }
    if (!counters) return counters.error();
    const auto last = LastNumber(*folder.handle);
    if (!last) return last.error();
    // A message that was moved from a folder already written is left out. What was in a server folder is not,
    // because that folder is restored to what the server has, and the message is no longer there.
    const bool isOnServer = folder.handle->IsServerFolder();
    const ImageFilter filter{
        .after = folder.last,
        .accept =
            [this, isOnServer, before = folder.lastBefore](MessageNumber number, std::uint64_t identity) {
                const bool isKnown =
                    isOnServer ? written_.contains(identity) : !written_.insert(identity).second;
                return !isKnown || number <= before;
            },
        .missed =
            [this, isOnServer](std::uint64_t identity) {
                if (!isOnServer) written_.erase(identity);
            }};
    folder.last = *last;
    Record record = RecordOf(folder.path, account);
    if (request_.kind == ArchiveKind::SyncStep1) {
        const auto states = StatesOf(source.base, filter);
        if (!states) return states.error();
        return writer_->WriteNode(
            record, [&] { return writer_->WriteEntry("MESSAGES.LST", Join(*states, "\r\n"), now_); });
    }

    std::vector<std::string> known;
    for (auto [at, end] = known_.equal_range(FolderKey(KeyOf(account), folder.path)); at != end; ++at) {
        const std::string text = request_.base->Read(at->second).ValueOr({});
        for (const std::string_view line : SplitLines(text)) known.emplace_back(line);
    }
    const auto image = BaseImage::Take(source.base, known, filter);
    if (!image) return image.error();
    if (const std::size_t lost = std::max(0, expected - counters->live) + image->LostCount())
        result_.problems.push_back(
            FormatText(NamedText::BackupLostMessages, folder.handle->DisplayName(), FormatCount(lost)));
    incompleteCount_ += image->IncompleteCount();
    record.SetFlag(Key::IsUpdate, request_.base && request_.kind == ArchiveKind::Backup);
    record.SetFlag(Key::NothingNew, image->Count() == 0);

    const auto writeData = [&](OutputStream& output) -> Status {
        FunctionOutput stoppable([&](std::string_view bytes) {
            const Status going = CheckStop();
            return going ? output.Write(bytes) : going;
        });
        const auto damaged = image->WriteData(stoppable);
        if (!damaged) return damaged.error();
        if (damaged->empty()) return {};
        result_.problems.push_back(FormatText(NamedText::BackupDamagedMessages, folder.handle->DisplayName(),
                                              FormatCount(damaged->size())));
        ++lastingProblems_;
        damagedTexts_.insert(damaged->begin(), damaged->end());
        return {};
    };
    const auto writeIndex = [&](OutputStream& output) -> Status {
        FileInput input({std::shared_ptr<void>(), &image->Index()});
        const auto copied = CopyStream(input, output);
        return copied ? Status() : copied.error();
    };
    return writer_->WriteNode(record, [&] {
        Status written;
        if (image->Count() > 0) {
            written = writer_->WriteEntry("MESSAGES.KVB", image->DataSize(), now_, writeData);
            if (written)
                written =
                    writer_->WriteEntry("MESSAGES.KVN", image->Index().Size().ValueOr(0), now_, writeIndex);
        }
        const bool hasList = request_.kind == ArchiveKind::Backup && !image->States().empty();
        return written && hasList ? writer_->WriteSyncList(Join(image->States(), "\r\n")) : written;
    });
}

Status TBackupThread::WritePreferences() {
    ShowProgress({GetLng(NamedText::BackupStoringPreferences), foldersDone_, folderCount_});
    for (const auto& [name, file] : FindPreferenceFiles(store_.Context())) {
        const std::string plainName = PlainEntryName(name);
        if (std::ranges::any_of(entries_,
                                [&](const BackupEntry& each) { return EqualNoCase(each.name, plainName); }))
            continue;
        auto bytes = ReadPreferenceFile(files_, file);
        if (bytes)
            entries_.push_back({name, std::move(*bytes)});
        else
            result_.problems.push_back(file.string() + ": " + bytes.error().text);
    }

    bool hasPublicKeys = false;
    for (const BackupSource& source : context_.sources) {
        if (!source.saveSlowly || !(request_.options & Option::Preferences) ||
            request_.kind != ArchiveKind::Backup)
            continue;
        auto entries = source.saveSlowly(!request_.password.empty(), StopToken());
        if (!entries) result_.problems.push_back(entries.error().text);
        hasPublicKeys |= entries && !entries->empty();
        std::ranges::move(std::move(entries).ValueOr({}), std::back_inserter(entries_));
    }

    Status done;
    for (const OwnSection& section : kOwnSections) {
        const auto entry = std::ranges::find(entries_, section.entry, &BackupEntry::name);
        if (entry == entries_.end()) continue;
        if (done && (request_.options & section.option))
            done = writer_->WriteNode({{Key::Type, section.type}},
                                      [&] { return writer_->WriteEntry(entry->name, entry->bytes, now_); });
        entries_.erase(entry);
    }
    if (!done || !(request_.options & Option::Preferences)) return done;
    if (request_.password.empty() && hasPublicKeys)
        result_.notes.push_back(GetLng(NamedText::BackupWithoutGnuPgKeys));
    Record record{{Key::Type, Section::kPreferences}};
    record.SetList(Key::FirstAccount, allKeys_);
    return writer_->WriteNode(record, [&] {
        for (const BackupEntry& entry : entries_)
            if (done) done = writer_->WriteEntry(entry.name, entry.bytes, now_);
        return done;
    });
}

}
