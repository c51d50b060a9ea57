#include "backup/RestoreThread.h"

#include <algorithm>

#include "backup/BackupThread.h"
#include "backup/BookData.h"
#include "backup/ProgramData.h"
#include "backup/RestoredTemplates.h"
#include "backup/TextNames.h"
#include "backup/archive/BlockStream.h"
#include "core/FileNames.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"
#include "crypto/KeyFile.h"
#include "message/rfc822/LocalFiles.h"
#include "store/accounts/OldSettings.h"
#include "store/actions/FolderTurn.h"
#include "store/folders/AccountOrder.h"
#include "store/outbox/Outgoing.h"
#include "store/outbox/SecondDelivery.h"

namespace mailer::backup {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t kMaxListedDamage = 10;

bool HoldsFolders(const Node& section) {
    return section.Is(Section::kFolders) || section.Is(Section::kSyncFolders2);
}

bool ContainsName(const std::vector<std::string>& names, const std::string& name) {
    return std::ranges::any_of(names,
                               [&](const std::string& each) { return FoldCase(each) == FoldCase(name); });
}

std::string SubjectOf(const Node& section) {
    if (section.Flag(Key::Account)) return DisplayNameOf(section.Text(Key::Account));
    return section.Text(section.Flag(Key::Name) ? Key::Name : Key::Type);
}

std::string SubjectOf(const Node& section, const Node& child) {
    return SubjectOf(section) + "\\" + (HoldsFolders(section) ? child.Text(Key::Type) : child.EntryName());
}

// Returns the messages that are neither in `live` nor among the `known` state lines.
Result<std::vector<MessageNumber>> FindNew(TUnixMsgBase& live, TUnixMsgBase& restored,
                                           std::vector<std::string> known) {
    const auto present = StatesOf(live);
    if (!present) return present.error();
    known.insert(known.end(), present->begin(), present->end());
    return FindMissing(restored, known);
}

// Stores the messages as an import does, so that none can name local files. Damaged ones are reported last.
Status ImportMessages(TUnixMsgBase& source, TUnixMsgBase& target, const std::vector<MessageNumber>& numbers) {
    constexpr std::size_t kBatchCount = 200, kBatchSize = 16 << 20;
    Status whole;
    std::vector<NewMessage> batch;
    for (std::size_t size = 0; const MessageNumber& number : numbers) {
        const auto message = source.GetMessage(number);
        const auto body = message ? source.FindBody(number) : message.error();
        if (auto text = body ? body->Bytes() : body.error()) {
            size += text->size();
            NewMessage& values = batch.emplace_back(ValuesForImport(**message));
            values.serverId = (*message)->Get(MessageField::ServerId);
            values.raw = std::make_shared<MemoryFile>(std::move(*text));
        } else {
            whole = text.error();
        }
        if (batch.size() < kBatchCount && size < kBatchSize && &number != &numbers.back()) continue;
        if (const auto stored = target.AddMessages(std::exchange(batch, {})); !stored) return stored.error();
        size = 0;
    }
    return whole;
}

// Returns text of an archive in a form that cannot look like a further line, nor hide its end.
std::string ToOneLine(std::string_view text) {
    constexpr std::size_t kLongest = 200;
    std::string line;
    while (!text.empty()) {
        const char32_t c = TakeCharacter(text);
        const bool isHidden = c < ' ' || (c >= 0x7F && c < 0xA0) || (c >= 0x200B && c <= 0x200F) ||
                              (c >= 0x2028 && c <= 0x202E) || (c >= 0x2060 && c <= 0x206F);
        AppendUtf8(line, isHidden ? U'\uFFFD' : c);
    }
    if (line.size() <= kLongest) return line;
    return std::string(CutUtf8(line, kLongest / 2)) + " \u2026 " +
           CleanUtf8(line.substr(line.size() - kLongest / 2));
}

template <class T>
Status StatusOf(const Result<T>& result) {
    return result ? Status() : result.error();
}

}

std::vector<std::string> ArchivedAccounts(const std::vector<Archive>& archives) {
    std::vector<std::string> names;
    for (const Archive& archive : archives)
        for (const std::string& name : archive.Information().List(Key::FirstAccount))
            if (!ContainsName(names, name)) names.push_back(name);
    return names;
}

std::vector<std::pair<std::string, std::string>> ArchivedFolders(const std::vector<Archive>& archives) {
    std::vector<std::pair<std::string, std::string>> folders;
    for (const Archive& archive : archives)
        for (const Node& section : archive.Sections().nodes)
            if (HoldsFolders(section))
                for (const Node& folder : archive.Children(section).nodes) {
                    // What was moved during the backup is in a second node of its folder.
                    std::pair name(section.Text(Key::Account), folder.Text(Key::Type));
                    if (std::ranges::count(folders, name) == 0) folders.push_back(std::move(name));
                }
    return folders;
}

TRestoreThread::TRestoreThread(JobContext context, RestoreRequest request)
    : TBckProcessThread(std::move(context)),
      request_(std::move(request)),
      accounts_(store_, *work_, request_.isSync) {
    std::ranges::stable_sort(request_.archives, {}, [](const Archive& archive) {
        return archive.Information().Number(Key::Created);
    });
}

Status TRestoreThread::Run() {
    for (const Archive& archive : request_.archives) {
        std::vector<std::string> damaged;
        if (auto checked = Check(archive, damaged); !checked) return checked;
        if (damaged.empty()) continue;
        const std::string heading =
            FormatText(NamedText::RestoreArchiveDamaged, archive.Path().string()) + "\n\n";
        result_.problems.push_back(heading + Join(damaged, "\n"));
        if (damaged.size() > kMaxListedDamage) {
            damaged.resize(kMaxListedDamage);
            damaged.emplace_back("\u2026");
        }
        const std::string text = heading + Join(damaged, "\n");
        const Status agreed = OnMainThread([&]() -> Status {
            const Answer answer =
                context_.prompts.Ask({.text = text + "\n\n" + GetLng(NamedText::RestoreAskIntactRest),
                                      .buttons = Buttons::YesNo,
                                      .icon = PromptIcon::Warning,
                                      .preset = Answer::No});
            if (answer == Answer::Yes) return {};
            return Error(ErrorKind::Damaged, text + "\n\n" + GetLng(NamedText::RestoreNothingChanged));
        });
        if (!agreed) return agreed;
    }
    if (auto begun = work_->Begin(); !begun) return begun;
    Status done = request_.isSync ? Status() : OpenOtherSecrets();
    if (done && !request_.isSync) done = ConfirmPrograms();
    if (!done) return done;
    done = RestoreAll();
    if (done || done.error().kind == ErrorKind::Cancelled) return done;
    return Error(done.error().kind, done.error().text + "\n\n" + GetLng(NamedText::RestoreStopped),
                 done.error().detail);
}

Status TRestoreThread::OpenOtherSecrets() {
    for (const Archive& archive : request_.archives) {
        std::string key, probe;
        for (const Node& section : archive.Sections().nodes) {
            if (!section.Is(Section::kAccount) || !IsWanted(section) || !key.empty()) continue;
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
            FormatText(NamedText::RestoreAskMasterPassword, archive.Path().filename().string());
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

bool TRestoreThread::IsGuarded(const Node& section, const Node& entry) const {
    if (section.Is(Section::kAddress)) return true;
    // The names must be read as the restore reads them.
    const DataFile* file = section.Is(Section::kAccount) ? FindAccountFile(entry.EntryName()) : nullptr;
    const std::string name = file ? std::string(file->plain) : PlainEntryName(entry.EntryName());
    return std::ranges::any_of(context_.sources, [&](const BackupSource& source) {
        return std::ranges::any_of(source.guards,
                                   [&](const RestoreGuard& guard) { return EqualNoCase(guard.entry, name); });
    });
}

Result<std::string> TRestoreThread::Read(const Archive& archive, const Node& section, const Node& entry) {
    auto bytes = archive.Read(entry);
    if (!bytes || request_.isSync || !IsGuarded(section, entry)) return bytes;
    const std::string digest = crypto::Hash(crypto::HashKind::Sha256, *bytes);
    const auto [known, isNew] = confirmed_.try_emplace({&archive, entry.offset}, digest);
    return known->second == digest && !(isNew && isConfirmed_) ? bytes : ArchiveDamaged();
}

Result<std::vector<std::string>> TRestoreThread::SwitchOffPrograms(const Node& section, std::string_view name,
                                                                   std::string& bytes) {
    const RestoredAccount account{section.Text(Key::Account), ownAccounts_, ownAddresses_, isNewComputer_};
    std::vector<std::string> lines;
    const Status done = OnMainThread([&]() -> Status {
        for (const BackupSource& source : context_.sources)
            for (const RestoreGuard& guard : source.guards) {
                if (!EqualNoCase(guard.entry, name) || bytes.empty()) continue;
                const fs::path file = FreshPathIn(work_->Path(), "guarded");
                if (auto written = files_.Replace(file, bytes, platform::Previous::Drop); !written)
                    return written;
                std::ranges::move(guard.switchOff(file, account), std::back_inserter(lines));
                bytes = files_.Read(file).ValueOr({});
            }
        const std::vector<std::string> servers =
            section.Is(Section::kAccount) ? FindOtherServers(store_, section.Text(Key::Account), name, bytes)
                                          : std::vector<std::string>();
        // Without these settings, the account keeps those that it has.
        if (!servers.empty()) bytes.clear();
        lines.insert(lines.end(), servers.begin(), servers.end());
        return {};
    });
    return done ? Result<std::vector<std::string>>(std::move(lines)) : done.error();
}

Status TRestoreThread::FindOwnAccounts() {
    std::vector<std::string> strange;
    const Status done = OnMainThread([&] {
        isNewComputer_ = store_.Accounts().All().empty();
        for (const Ref<TUser>& account : store_.Accounts().All())
            if (account->GetProtocol() == MailProtocol::Pop3) ownAccounts_.push_back(account->GetName());
        return Status();
    });
    const crypto::SecretBox& box = store_.Context().secrets;
    for (const Archive& archive : request_.archives)
        for (const Node& section : archive.Sections().nodes) {
            if (!section.Is(Section::kAccount)) continue;
            TDataContainer settings;
            std::string probe;
            bool hasSettings = false; // These hide the ones of an older version.
            for (const Node& entry : archive.Children(section).nodes) {
                if (damaged_.contains({&archive, entry.offset})) continue;
                const DataFile* file = FindAccountFile(entry.EntryName());
                if (entry.EntryName() == kKeyProbeEntry)
                    probe = archive.Read(entry).ValueOr({});
                else if (file && file->plain == kOldSettingsFile && !hasSettings)
                    settings = ReadOldSettings(archive.Read(entry).ValueOr({}));
                else if (file && file->plain == DataFiles::AccountSettings.plain)
                    hasSettings |= ParseSettings(archive.Read(entry).ValueOr({}), settings);
            }
            // Nobody else can have added an account that is sealed with a key of this user. On a new
            // computer, the archive brings all accounts, so its maker gains nothing from a second one.
            const auto isSealed = [&, own = box.Open(MakeKeyProbe(settings, box))](const auto& opened) {
                return own && opened && *own == *opened;
            };
            const bool isUsers =
                isSealed(box.Open(probe)) ||
                (isNewComputer_ && (!archive.Password().empty() || isSealed(accounts_.OpenSecret(probe))));
            if (isUsers) ownAddresses_.push_back(settings.Get(AccountProperty::FromAddress));
            const bool keepsMailHere = section.Number(Key::AccountKind) == int(MailProtocol::Pop3) &&
                                       settings.Get(AccountProperty::Protocol) == int(MailProtocol::Pop3);
            (isUsers || keepsMailHere ? ownAccounts_ : strange).push_back(section.Text(Key::Account));
        }
    std::erase_if(ownAccounts_, [&](const std::string& name) { return ContainsName(strange, name); });
    return done;
}

Status TRestoreThread::ConfirmPrograms() {
    constexpr std::size_t kMaxLines = 30;
    std::vector<std::string> found;
    if (auto done = FindOwnAccounts(); !done) return done;
    for (const Archive& archive : request_.archives)
        for (const Node& section : archive.Sections().nodes) {
            if (!IsWanted(section)) continue;
            const auto add = [&](const std::vector<std::string>& lines) {
                for (const std::string& line : lines)
                    if (std::ranges::count(found, line) == 0) found.push_back(line);
            };
            if (section.Is(Section::kAddress)) {
                for (const Node& entry : archive.Children(section).nodes)
                    if (!damaged_.contains({&archive, entry.offset}))
                        if (const auto read = Read(archive, section, entry); !read) return read.error();
                const auto lines = FindUnknownTrust(archive, section, context_.books, store_.Context());
                if (!lines) return lines.error();
                add(*lines);
            }
            if (!section.Is(Section::kAccount) && !section.Is(Section::kPreferences)) continue;
            for (const Node& entry : archive.Children(section).nodes) {
                if (damaged_.contains({&archive, entry.offset}) || !IsGuarded(section, entry)) continue;
                const DataFile* file =
                    section.Is(Section::kAccount) ? FindAccountFile(entry.EntryName()) : nullptr;
                const std::string name = file ? std::string(file->plain) : PlainEntryName(entry.EntryName());
                auto bytes = Read(archive, section, entry);
                const auto lines = bytes ? SwitchOffPrograms(section, name, *bytes) : bytes.error();
                if (!lines) return lines.error();
                add(*lines);
            }
        }
    isConfirmed_ = true;
    keepsPrograms_ = found.empty();
    if (keepsPrograms_) return {};
    const std::size_t hidden = found.size() - std::min(found.size(), kMaxLines);
    found.resize(found.size() - hidden);
    std::string list;
    for (const std::string& line : found) list += "\n\u2022 " + ToOneLine(line);
    if (hidden > 0) list += "\n" + FormatText(NamedText::RestoreMorePrograms, hidden);
    return OnMainThread([&]() -> Status {
        const Answer answer = context_.prompts.Ask({.text = FormatText(NamedText::RestoreAskPrograms, list),
                                                    .buttons = Buttons::YesNo,
                                                    .icon = PromptIcon::Warning,
                                                    .preset = Answer::No});
        keepsPrograms_ = answer == Answer::Yes;
        if (!keepsPrograms_) AddNote(FormatText(NamedText::RestoreProgramsOff, list));
        return {};
    });
}

Status TRestoreThread::RestoreAll() {
    for (const Archive& archive : request_.archives)
        for (const Node& section : archive.Sections().nodes) {
            if (!IsWanted(section)) continue;
            Status done = CheckStop();
            if (done) done = NoteProblem(SubjectOf(section), RestoreSection(archive, section));
            if (!done) return done;
        }
    if (accounts_.LostSecrets() && !request_.isSync) AddNote(GetLng(NamedText::RestoreSecretsLost));
    for (const std::string& name : accounts_.KeptProtocols())
        AddNote(FormatText(NamedText::RestoreProtocolKept, name));
    return OnMainThread([this] {
        const Status added = AddReceivedLists();
        store_.Save();
        return added;
    });
}

Status TRestoreThread::AddReceivedLists() {
    // Mail that could not be restored may still be on the server.
    if (!result_.problems.empty()) return {};
    for (const ReceivedList& list : receivedLists_)
        if (const Ref<TUser> account = store_.Accounts().FindByNumber(list.number);
            account && restoredInboxes_.contains(list.account) && !partAccounts_.contains(list.account))
            for (const Status& added : {accounts_.AddRetrieved(*account, list.bytes),
                                        accounts_.AddDeletions(*account, list.deletions)})
                if (auto noted = NoteProblem(account->GetName(), added); !noted) return noted;
    return {};
}

bool TRestoreThread::IsWanted(const Node& section) const {
    const unsigned options = request_.options;
    if (request_.isSync && section.Is(Section::kPreferences)) return false;
    if (section.Is(Section::kAddress)) return options & Option::Books;
    if (section.Is(Section::kPreferences)) return options & Option::Preferences;
    for (const OwnSection& own : kOwnSections)
        if (section.Is(own.type)) return options & own.option;
    const unsigned needed = section.Is(Section::kAccount) ? Option::Accounts
                            : HoldsFolders(section)       ? Option::Folders
                                                          : 0u;
    return (options & needed) && ContainsName(request_.accounts, section.Text(Key::Account));
}

bool TRestoreThread::IsWantedFolder(const Node& section, const Node& folder) const {
    return !request_.folders ||
           request_.folders->contains(FolderKey(section.Text(Key::Account), folder.Text(Key::Type)));
}

Status TRestoreThread::Extract(const Archive& archive, const Node& entry, OutputStream& target) const {
    FunctionOutput stoppable([&](std::string_view bytes) {
        const Status going = CheckStop();
        return going ? target.Write(bytes) : going;
    });
    const Status read = archive.Extract(entry, stoppable);
    return read ? target.Finish() : read;
}

Status TRestoreThread::Check(const Archive& archive, std::vector<std::string>& damaged) {
    const std::string doing = FormatText(NamedText::RestoreChecking, archive.Path().filename().string());
    const Archive::Nodes sections = archive.Sections();
    FunctionOutput nowhere([](std::string_view) { return Status(); });
    const auto isIntact = [&](const Node& entry) {
        ShowProgress({doing, entry.offset, sections.nodes.back().offset + sections.nodes.back().length});
        return bool(Extract(archive, entry, nowhere));
    };
    for (const Node& section : sections.nodes) {
        if (!IsWanted(section)) continue;
        const Archive::Nodes children = archive.Children(section);
        for (const Node& child : children.nodes) {
            if (auto going = CheckStop(); !going) return going;
            if (HoldsFolders(section) && !IsWantedFolder(section, child)) continue;
            const Archive::Nodes entries =
                HoldsFolders(section) ? archive.Children(child) : Archive::Nodes{{child}};
            if (entries.complete && std::ranges::all_of(entries.nodes, isIntact)) continue;
            damaged.push_back(SubjectOf(section, child));
            damaged_.emplace(&archive, child.offset);
        }
        if (!children.complete)
            damaged.push_back(FormatText(NamedText::RestoreRestOfSection, SubjectOf(section)));
    }
    if (!sections.complete) damaged.push_back(GetLng(NamedText::RestoreRestOfArchive));
    return CheckStop();
}

Status TRestoreThread::RestoreSection(const Archive& archive, const Node& section) {
    if (section.Is(Section::kAccount)) return RestoreAccount(archive, section);
    if (section.Is(Section::kAddress)) return RestoreBook(archive, section);
    if (section.Is(Section::kPreferences)) {
        std::vector<std::string> lines = section.List(Key::FirstAccount);
        for (std::string& line : lines) line.insert(0, "\\\\");
        if (auto done = OnMainThread([&] { return RestoreOrder(store_, lines); }); !done) return done;
    }
    const std::vector<Node> children = archive.Children(section).nodes;
    for (std::size_t i = 0; i < children.size(); ++i) {
        const Node& child = children[i];
        if (HoldsFolders(section) && !IsWantedFolder(section, child)) {
            if (!child.Flag(Key::NothingNew) && MayHoldReceivedMail(child.Text(Key::Type)))
                partAccounts_.insert(FoldCase(section.Text(Key::Account)));
            continue;
        }
        if (damaged_.contains({&archive, child.offset})) continue; // It has been reported.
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

Result<Ref<TUser>> TRestoreThread::FindOrCreateAccount(const Node& section, const AccountFiles& files,
                                                       bool& usedFiles) {
    const std::string name = section.Text(Key::Account);
    if (const Ref<TUser> account = store_.Accounts().FindUser(name)) {
        if (account->IsAvailable()) return account;
        return Error(ErrorKind::NoAccess, FormatText(NamedText::BackupAccountUnavailable, name));
    }
    const auto protocol = MailProtocol(
        std::clamp<std::int64_t>(section.Number(Key::AccountKind), 0, int(MailProtocol::Social)));
    const auto account = accounts_.Create(name, protocol, files, usedFiles);
    if (!account)
        return Error(account.error().kind,
                     FormatText(NamedText::RestoreCannotCreateHome, name) + "\n" + account.error().text);
    Hold(*account);
    if (usedFiles && files.contains(DataFiles::AccountFolders.plain))
        newAccounts_.insert((*account)->Number());
    return account;
}

Status TRestoreThread::RestoreAccount(const Archive& archive, const Node& section) {
    ShowProgress({FormatText(NamedText::RestoringAccount, SubjectOf(section))});
    const Archive::Nodes entries = archive.Children(section);
    if (!entries.complete) return ArchiveDamaged();
    AccountFiles files;
    for (const Node& entry : entries.nodes) {
        if (entry.EntryName() == crypto::kMasterKeyFile) continue;
        if (entry.EntryName() == kKeyProbeEntry) {
            files[std::string(kKeyProbeEntry)] = archive.Read(entry).ValueOr({});
            continue;
        }
        const DataFile* file = FindAccountFile(entry.EntryName());
        if (!file) {
            result_.problems.push_back(SubjectOf(section, entry) + ": " +
                                       GetLng(NamedText::RestoreUnknownEntry));
            continue;
        }
        auto bytes = Read(archive, section, entry);
        if (!bytes) return bytes.error();
        if (!keepsPrograms_ && !request_.isSync)
            if (auto done = SwitchOffPrograms(section, file->plain, *bytes); !done) return done.error();
        if (!bytes->empty() || entry.Number(Key::Size) == 0)
            files[std::string(file->plain)] = std::move(*bytes);
    }
    const auto received = files.extract(std::string(DataFiles::AccountRetrievedList.plain));
    const auto deletions = files.extract(std::string(DataFiles::AccountDeleteList.plain));
    return OnMainThread([&]() -> Status {
        bool usedFiles = false;
        const auto account = FindOrCreateAccount(section, files, usedFiles);
        if (!account) return account.error();
        if (received)
            receivedLists_.push_back({FoldCase(section.Text(Key::Account)), (*account)->Number(),
                                      received.mapped(), deletions ? deletions.mapped() : ""});
        Status restored = usedFiles ? Status() : accounts_.Restore(**account, files);
        if (restored) restored = accounts_.MergeOldTree(**account, files);
        for (const BackupSource& source : context_.sources)
            if (source.accountRestored) source.accountRestored(**account);
        return restored;
    });
}

Status TRestoreThread::RestoreFolder(const Archive& archive, const Node& section, const Node& folder) {
    const Archive::Nodes entries = archive.Children(folder);
    if (!entries.complete) return ArchiveDamaged();
    // Open bases are found by their path, so each gets a new one.
    const fs::path directory = work_->Path() / HexOfBytes(crypto::RandomBytes(8));
    const fs::path dataFile = directory / DataFiles::Messages.Name(files_.Enciphered());
    std::vector<std::string> states;
    bool hasData = false;
    const auto unpack = [&](const Node& entry) -> Status {
        if (entry.Is(Section::kSyncList)) {
            const auto text = archive.Read(entry);
            if (!text) return text.error();
            for (const std::string_view line : SplitLines(*text)) states.emplace_back(line);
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
        return Extract(archive, entry, output);
    };
    Status done = platform::MakeFolders(directory);
    for (const Node& entry : entries.nodes)
        if (done) done = unpack(entry);
    if (done) {
        TUnixMsgBase restored(files_, dataFile);
        done = MergeBase(section, folder.Text(Key::Type), hasData ? &restored : nullptr, states);
    }
    std::error_code ignored;
    fs::remove_all(directory, ignored);
    // An update lacks the messages of its base.
    if (done && StandardFolderOf(folder.Text(Key::Type)) == StandardFolder::Inbox &&
        !folder.Flag(Key::IsUpdate))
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

Status TRestoreThread::MergeBase(const Node& section, const std::string& path, TUnixMsgBase* restored,
                                 const std::vector<std::string>& states) {
    Ref<FolderHandle> target;
    bool isOnServer = false;
    const std::string top = GetLng(NamedText::RestoredFolderName);
    const auto take = [&](Result<Ref<FolderHandle>> folder) {
        if (folder) target = *folder;
        return folder ? Status() : folder.error();
    };
    Status done = OnMainThread([&]() -> Status {
        bool isNew = false;
        const auto account = FindOrCreateAccount(section, {}, isNew);
        if (!account) return account.error();
        const TMailFolder* folder = accounts_.FindFolder(**account, path);
        // A new account has the archive's tree, so its mirrors can take the archived messages and their UIDs.
        const bool isNewMirror = folder && folder->IsImap() && newAccounts_.contains((*account)->Number());
        isOnServer =
            (*account)->GetProtocol() == MailProtocol::Imap && (!folder || folder->IsImap()) && !isNewMirror;
        if (isNewMirror && restored) AddNote(FormatText(NamedText::RestoredServerFolders, top));
        if (folder) target = folder->Handle();
        return folder || isOnServer ? Status() : take(MakeFolder(path, **account));
    });
    if (!done || (!restored && (request_.isSync || states.empty()))) return done;
    if (!isOnServer) {
        done = MergeInto(*target, restored, states, {});
        if (!done || !target->IsServerFolder()) return done;
        // The server's counts replace these at the first connection.
        const auto counters = target->OpenBase()->GetCounters();
        if (counters) target->SetCounts({counters->live, counters->unread});
        return StatusOf(counters);
    }

    // The mirror of a mailbox must match the server. It gets back only memos, tags and texts, and the
    // messages that it lacks go into a local folder.
    std::vector<std::string> known;
    if (target) {
        FolderBase mirror = target->OpenBase();
        known = StatesOf(mirror.base).ValueOr({});
        if (!request_.isSync)
            done = StatusOf(RestoreBackup(
                mirror.base, restored, states,
                {.keptFlags = ~0u, .addsMessages = false, .before = &marksBefore_[target->FolderNumber()]}));
    }
    if (!done || !restored) return done;
    const auto missing = FindMissing(*restored, known);
    if (!missing || missing->empty()) return StatusOf(missing);
    done = OnMainThread(
        [&] { return take(MakeFolder(top + "\\" + SubjectOf(section) + "\\" + path, store_.Root())); });
    if (!done) return done;
    AddNote(FormatText(NamedText::RestoredServerMail, top));
    return MergeInto(*target, restored, states, std::move(known));
}

Status TRestoreThread::MergeInto(FolderHandle& target, TUnixMsgBase* restored,
                                 const std::vector<std::string>& states,
                                 std::optional<std::vector<std::string>> onServer) {
    if (restored && !request_.isSync)
        if (auto dropped = DropLinkedFiles(*restored, target.IsOutbox()); !dropped) return dropped;
    const FolderTurn turn({target.FolderNumber()});
    if (!turn.Wait(StopToken(), [] { return false; })) return CheckStop();
    FolderBase live = target.OpenBase();
    const bool onlyAdds = onServer || request_.isSync;
    const auto added =
        restored && (onlyAdds || target.IsOutbox())
            ? FindNew(live.base, *restored, std::move(onServer).value_or(std::vector<std::string>()))
            : std::vector<MessageNumber>();
    if (!added) return added.error();
    // What was waiting in the archive's Outbox may have been sent since, or be sent by the partner. It is
    // parked before it is copied, because the program may be killed in between.
    RestoreOptions options{.before = &marksBefore_[target.FolderNumber()]};
    if (target.IsOutbox()) {
        options.keptFlags = MessageFlag::Parked | MessageFlag::Delayed;
        std::vector<MessageNumber> waiting;
        for (const MessageNumber number : *added) {
            const auto record = restored->GetRecord(number);
            if (!record) return record.error();
            if (GetOutgoingState(*record) != OutgoingState::Draft) waiting.push_back(number);
        }
        const auto parked = waiting.empty()
                                ? 0
                                : restored->Change(waiting, {.setFlags = MessageFlag::Parked,
                                                             .clearFlags = MessageFlag::Delayed,
                                                             .setExtendedFlags = kMayHaveArrived});
        if (!parked) return parked.error();
        if (*parked > 0) AddNote(GetLng(NamedText::RestoredOutboxParked));
    }
    if (request_.isSync) return ImportMessages(*restored, live.base, *added);
    return StatusOf(onlyAdds ? CopyAll(*restored, live.base, *added)
                             : RestoreBackup(live.base, restored, states, options));
}

Status TRestoreThread::DropLinkedFiles(TUnixMsgBase& restored, bool isOutbox) {
    // The index may hide what the text names.
    const auto mayNameFiles = [](std::string_view text) {
        for (std::size_t at = 1; (at = text.find('-', at)) != text.npos; ++at)
            if (ToLowerAscii(text[at - 1]) == 'x' && (StartsWithNoCase(text.substr(at), "-JOX-") ||
                                                      StartsWithNoCase(text.substr(at), "-Content-File")))
                return true;
        return false;
    };
    std::vector<MessageNumber> linked;
    const Status walked = restored.ForEach(RowSelection::All(), [&](const MessageRow& row) {
        if (!row.Text(MessageField::IsOurs).empty())
            if (const auto body = row.FindBody(false); body && body->size > 0)
                if (const auto text = body->Bytes();
                    text && mayNameFiles(*text) && NamesLocalFiles(ParseRFCMessage(*text)))
                    linked.push_back(row.Record().number);
        return bool(CheckStop());
    });
    if (!walked || linked.empty()) return walked;
    // As messages from outside they may only name received files, and in the Outbox none.
    for (const MessageNumber number : linked) {
        const auto message = restored.GetMessage(number);
        const auto body =
            message ? restored.FindBody(number, TUnixMsgBase::Need::Unverified) : message.error();
        auto text = body ? body->Bytes() : body.error();
        if (!text) return text.error();
        if (!(*message)->record.Live()) continue;
        NewMessage copy = ValuesForImport(**message);
        copy.serverId = (*message)->Get(MessageField::ServerId);
        copy.raw = std::make_shared<MemoryFile>(std::move(*text));
        copy.withoutLocalFiles = isOutbox;
        if (const auto stored = restored.AddMessage(copy); !stored) return stored.error();
    }
    if (const auto deleted = restored.DeleteMessages(linked, true); !deleted) return deleted.error();
    if (isOutbox) AddNote(GetLng(NamedText::RestoredLinkedFiles));
    return StatusOf(restored.Compress());
}

Status TRestoreThread::RestoreBook(const Archive& archive, const Node& section) {
    ShowProgress({FormatText(NamedText::RestoringBook, SubjectOf(section))});
    // Files in the exchange folder must not decide which certificates are trusted, nor which directory server
    // learns whom the user looks up.
    if (request_.isSync && (section.Number(Key::BookKind) != 0 || section.Flag(Key::IsDirectory))) return {};
    const bool bringsTrust = section.Number(Key::BookKind) == int(addrbook::BookKind::RootCertificates);
    if (!request_.isSync && !keepsPrograms_ && bringsTrust) return {};
    for (const Node& entry : archive.Children(section).nodes) {
        if (damaged_.contains({&archive, entry.offset})) continue;
        const auto text = Read(archive, section, entry);
        if (!text) return text.error();
        const auto book =
            FindOrCreateBook(context_.books, section, store_.Context(), archive.Password(),
                             [this](std::string_view sealed) { return accounts_.OpenSecret(sealed); });
        if (!book) return book.error();
        StringInput input(*text);
        const auto report = ImportLdif(input, **book,
                                       {.password = archive.Password(),
                                        .progress = [this](std::size_t) { return bool(CheckStop()); },
                                        .isRestore = !request_.isSync && keepsPrograms_,
                                        .membersBefore = &membersBefore_[(*book)->Id()]});
        if (!report) return report.error();
        if (report->failed || report->failedCertificates) return Error(report->ToText());
    }
    return {};
}

Status TRestoreThread::RestoreEntry(const Archive& archive, const Node& section, const Node& node) {
    const std::string name = node.EntryName();
    // A section of colours must not bring in other settings, such as programs to run.
    for (const OwnSection& own : kOwnSections)
        if (section.Is(own.type) && !EqualNoCase(PlainEntryName(name), own.entry))
            return Error(ErrorKind::Invalid, GetLng(NamedText::RestoreUnknownEntry));
    if (CleanFileName(name) != name) return Error(ErrorKind::Invalid, GetLng(NamedText::RestoreUnsafeName));
    auto bytes = Read(archive, section, node);
    if (!bytes) return bytes.error();
    BackupEntry entry{PlainEntryName(name), std::move(*bytes)};
    if (!keepsPrograms_ && !request_.isSync && !entry.bytes.empty()) {
        if (auto done = SwitchOffPrograms(section, entry.name, entry.bytes); !done) return done.error();
        if (entry.bytes.empty()) return {};
    }
    const BackupSource* owner = nullptr;
    const Status done = OnMainThread([&]() -> Status {
        const auto accepts = [&](const BackupSource& source) {
            return source.accepts && source.accepts(entry.name);
        };
        const auto found = std::ranges::find_if(context_.sources, accepts);
        if (found == context_.sources.end()) return {};
        owner = &*found;
        return owner->restoreSlowly ? Status() : owner->restore(entry);
    });
    if (!done || owner) return done && owner->restoreSlowly ? owner->restoreSlowly(entry) : done;
    const auto waits = RestorePreferenceFile(store_.Context(), entry);
    if (!waits) return waits.error();
    if (*waits) AddNote(GetLng(NamedText::RestoreNeedsRestart));
    if (IsOldKeyRing(entry.name))
        AddNote(FormatText(NamedText::RestoredKeyRing,
                           (store_.Context().dataFolder / ToLowerAscii(entry.name)).string()));
    return {};
}

void TRestoreThread::AddNote(const std::string& text) {
    if (std::ranges::count(result_.notes, text) == 0) result_.notes.push_back(text);
}

}
