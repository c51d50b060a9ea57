#include "store/folders/FolderTree.h"

#include <algorithm>
#include <limits>
#include <set>

#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/FileNames.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"
#include "message/charsets/Charset.h"
#include "store/accounts/AccountFiles.h"
#include "store/accounts/MoveFolder.h"
#include "store/folders/DeletedBases.h"
#include "store/folders/MailStore.h"
#include "store/folders/PurgeGuard.h"
#include "store/folders/ServerIds.h"
#include "store/folders/SharedBases.h"
#include "store/folders/TextNames.h"
#include "store/msgbase/ExpectedBases.h"

namespace mailer {

namespace fs = std::filesystem;
using namespace FolderProperty;

namespace {

struct StandardName {
    StandardFolder kind;
    std::string_view name;
};
constexpr StandardName kNames[] = {
    {StandardFolder::Inbox, "Inbox"},   {StandardFolder::Outbox, "Outbox"},
    {StandardFolder::Sent, "Sent"},     {StandardFolder::Trash, "Trash"},
    {StandardFolder::Known, "$KNOWN$"}, {StandardFolder::Names, "$NAME$"},
    {StandardFolder::Junk, "$JUNK$"},   {StandardFolder::Quarantine, "$QRNTN$"},
    {StandardFolder::Chats, "$CHAT$"},  {StandardFolder::Ticker, "$TICKER$"},
};

Status MoveBase(const fs::path& from, const fs::path& to) {
    std::error_code failure;
    if (from == to || !fs::exists(from, failure)) return {};
    fs::rename(from, to, failure);
    return failure ? MoveFolder(from, to, [] { return Status(); }) : Status(); // another file system
}

void Collect(const TMailFolder& folder, std::vector<TMailFolder*>& all) {
    for (TMailFolder* below : folder.Subfolders()) {
        all.push_back(below);
        Collect(*below, all);
    }
}

// Moves the files of a base out of a directory that the user chose, so that a new folder can use it at once.
// Returns nothing if that is impossible.
fs::path SetAside(const fs::path& directory, const std::string& name) {
    const fs::path aside = directory / name;
    std::error_code failure;
    if (!fs::create_directory(aside, failure)) return {};
    for (const fs::directory_entry& entry : ListDirectory(directory))
        if (IsBaseFile(entry.path().filename().string()))
            fs::rename(entry.path(), aside / entry.path().filename(), failure);
    return aside;
}

}

FolderTree::FolderTree(MailStore& store, Ref<TUser> account) : store_(store), account_(std::move(account)) {}
FolderTree::~FolderTree() = default;

void FolderTree::Adopt(TMailFolder& folder) {
    folder.tree_ = this;
    if (!folder.handle_) {
        folder.handle_ = MakeRef<FolderHandle>(store_.context_.files, store_.changes_, account_);
        folder.handle_->deleted_ = folder.Get(DeletedCount);
        folder.handle_->kilobytes_ = folder.Get(BaseKilobytes);
        folder.handle_->PutStoredCounts({folder.Get(TotalCount), folder.Get(UnreadCount)},
                                        folder.Get(CountersKnown));
    }
    folder.handle_->SetKind(folder.GetActionKind());
    SetLastForeignServerId(folder.Number(), folder.Get(LastForeignServerId));
    store_.Register(folder);
}

Status FolderTree::Save() {
    if (!storage_) return {};
    Status moved;
    for (TMailFolder* folder : storage_->Folders()) {
        if (folder->Modified())
            if (auto followed = FollowBaseFolder(*folder); !followed) moved = followed;
        const auto update = [&](const auto& property, auto value) {
            if (folder->Get(property) != value) folder->TStoredDC::Set(property, value);
        };
        const FolderHandle& handle = *folder->handle_;
        const FolderCounts counts = handle.GetCounts();
        update(TotalCount, counts.total);
        update(UnreadCount, counts.unread);
        update(DeletedCount, handle.GetDeletedCount());
        update(BaseKilobytes, handle.GetKilobytes());
        update(CountersKnown, handle.CountsKnown());
    }
    if (auto written = storage_->WriteChanged(); !written) return written;
    const Status compacted = storage_->Compact();
    DropPrevious();
    return moved ? compacted : moved;
}

Status FolderTree::MoveBaseTo(TMailFolder& folder, const fs::path& directory) {
    if (!storage_)
        return Error(ErrorKind::NoAccess, FormatText(NamedText::FoldersNotChangeable, account_->GetName()));
    folder.Set(BaseFolder,
               directory.empty() ? std::string() : PathMacros(store_.context_.dataFolder).Compact(directory));
    return folder.Save();
}

// Brings the message base to where the folder's settings say it is. A crash leaves it complete at the place
// that the stored settings name.
Status FolderTree::FollowBaseFolder(TMailFolder& folder) {
    const fs::path file = folder.handle_->BaseFile(), from = file.parent_path();
    if (file.empty()) return {};
    if (folder.Get(BaseFolder).empty() && folder.Get(BaseName).empty()) folder.Set(BaseName, FreshBaseName());
    std::error_code ignored;
    if (!folder.Get(BaseFolder).empty() && !folder.Get(BaseName).empty()) {
        // The usual place follows the account, so it is not stored as a chosen one.
        const fs::path usual =
            fs::weakly_canonical(account_->GetHomeDir() / folder.Get(BaseName) / ".", ignored);
        if (!usual.empty() && fs::weakly_canonical(BaseDir(folder) / ".", ignored) == usual)
            folder.Set(BaseFolder, {});
    }
    const fs::path to = BaseDir(folder);
    if ((to / file.filename()).lexically_normal() == file.lexically_normal() ||
        fs::equivalent(from, to, ignored))
        return {};

    TUnixMsgBase base(store_.context_.files, file);
    base.BlockWrites(true);
    const auto switchOver = [&] {
        const Status written = storage_->Write(folder);
        if (written) Place(folder);
        return written;
    };
    const Status moved = [&]() -> Status {
        for (const auto& [number, other] : store_.folders_)
            if (other != &folder &&
                other->handle_->BaseFile().lexically_normal() == (to / file.filename()).lexically_normal())
                return Error(ErrorKind::Exists,
                             FormatText(NamedText::BaseDirectoryInUse, other->GetDisplayPath()));
        // Moving or deleting the account would take the messages along.
        for (const Ref<TUser>& account : store_.Accounts().All())
            if (!folder.Get(BaseFolder).empty() && LiesIn(account->GetHomeDir(), to))
                return Error(ErrorKind::Exists,
                             FormatText(NamedText::BaseDirectoryOfAccount, account->GetName()));
        // A folder whose messages are not there takes those that it finds at the new place, for example
        // because their disk is mounted elsewhere.
        if (auto there = CheckExpectedBase(file); !there && !fs::exists(to / file.filename(), ignored))
            return there;
        return fs::exists(file, ignored) ? MoveFolder(from, to, switchOver, IsBaseFile) : switchOver();
    }();
    base.BlockWrites(false);
    if (moved) {
        ForgetExpectedBase(file);
        folder.handle_->BaseChanged({.everything = true});
        return {};
    }
    const bool wasInHome = from == account_->GetHomeDir() / folder.Get(BaseName);
    folder.Set(BaseFolder, wasInHome ? std::string() : PathMacros(store_.context_.dataFolder).Compact(from));
    return moved;
}

std::vector<TMailFolder*> FolderTree::All() const {
    Folders all;
    Collect(*root_, all);
    return all;
}

TMailFolder* FolderTree::Standard(StandardFolder kind) const {
    const auto found = std::ranges::find_if(root_->subfolders_, [&](const TMailFolder* folder) {
        return StandardFolderOf(folder->GetName()) == kind;
    });
    return found == root_->subfolders_.end() ? nullptr : *found;
}

Result<TMailFolder*> FolderTree::Ensure(StandardFolder kind) {
    if (TMailFolder* folder = Standard(kind)) return folder;
    const auto name = std::ranges::find(kNames, kind, &StandardName::kind);
    if (name == std::end(kNames)) return Error(ErrorKind::Invalid, GetLng(NamedText::NoSuchStandardFolder));
    auto made = Add(*root_, name->name);
    // Both lose most of what comes into them.
    if (made && (kind == StandardFolder::Inbox || kind == StandardFolder::Trash)) {
        (*made)->Set(CompressInMaintenance, true);
        if (auto written = storage_->Write(**made); !written) return written.error();
    }
    return made;
}

TMailFolder* FolderTree::FindByPath(std::string_view path) const {
    const TMailFolder* above = root_;
    TMailFolder* found = nullptr;
    for (std::string_view piece : Split(path, '\\')) {
        piece = Trim(piece);
        if (piece.empty()) continue;
        found = nullptr;
        const std::string folded = FoldCase(piece);
        for (TMailFolder* folder : above->subfolders_) {
            const std::string name = folder->GetName();
            if (name == piece) {
                found = folder;
                break;
            }
            if (!found && FoldCase(name) == folded) found = folder;
        }
        if (!found) return nullptr;
        above = found;
    }
    return found;
}

TMailFolder* FolderTree::FindFolder(std::string_view path) const {
    return path.starts_with("\\\\") ? store_.FindFolder(path) : FindByPath(path);
}

TMailFolder* FolderTree::FindByIds(std::int64_t folderId, std::int64_t uniqueId) const {
    for (TMailFolder* folder : All())
        if (folder->GetFolderId() == folderId && folder->GetUniqueId() == uniqueId) return folder;
    return nullptr;
}

Status FolderTree::CheckName(const TMailFolder& parent, std::string_view name,
                             const TMailFolder* folder) const {
    // A "\" ends a name inside paths.
    const bool valid = !name.empty() && Trim(name) == name && std::ranges::none_of(name, [](char c) {
        return c == '\\' || static_cast<unsigned char>(c) < ' ';
    });
    if (!valid) return Error(ErrorKind::Invalid, FormatText(NamedText::InvalidMailFolderName, name));
    for (const TMailFolder* other : parent.subfolders_) {
        // On a server, "Mail" and "mail" can be different folders.
        const bool same =
            other->IsImap() ? other->GetName() == name : FoldCase(other->GetName()) == FoldCase(name);
        if (same && other != folder)
            return Error(ErrorKind::Exists,
                         FormatText(NamedText::MailFolderNameTaken, other->GetDisplayPath()));
    }
    return {};
}

Result<TMailFolder*> FolderTree::Add(TMailFolder& parent, std::string_view name, std::uint32_t classId,
                                     std::size_t place) {
    if (auto checked = CheckName(parent, name, nullptr); !checked) return checked.error();
    auto folder = store_.creator_.CreateFolder(classId);
    folder->Set(Name, std::string(name));
    folder->Set(CountersKnown, true);
    if (!folder->ShowsInTickerAtFirst()) folder->Set(ShowInTicker, false);
    return Put(std::move(folder), &parent, place);
}

// Gives the folder its ids and its place for messages, and stores it below its parent.
Result<TMailFolder*> FolderTree::Put(std::unique_ptr<TMailFolder> folder, TMailFolder* parent,
                                     std::size_t place) {
    if (!storage_)
        return Error(ErrorKind::NoAccess, FormatText(NamedText::FoldersNotChangeable, account_->GetName()));
    if (folder->GetFolderId() == 0) {
        folder->Set(FolderId, store_.context_.clock.Now().time_since_epoch().count() * 10'000 + 1);
        folder->Set(UniqueId, std::int64_t{ByteReader(crypto::RandomBytes(4)).U32() >> 1} + 1);
    }
    if (parent) {
        folder->Set(Parent, static_cast<std::int32_t>(parent->StorageId()));
        folder->Set(Position, static_cast<std::int32_t>(std::min(place, parent->subfolders_.size())) + 1);
        if (folder->HasMessageBase() && folder->Get(BaseName).empty()) folder->Set(BaseName, FreshBaseName());
    }
    auto added = storage_->Add(std::move(folder));
    if (!added) return added.error();
    auto* stored = static_cast<TMailFolder*>(*added);
    Adopt(*stored);
    if (!parent) return stored;
    Attach(*stored, *parent, place);
    if (auto written = storage_->WriteChanged(); !written) TellUser(written.error().text);
    store_.changes_.Notify({.folder = parent->Number(), .subfolders = true});
    return stored;
}

// Puts a folder into its place in memory, with its messages in the counts above it.
void FolderTree::Attach(TMailFolder& folder, TMailFolder& parent, std::size_t place) {
    auto& siblings = parent.subfolders_;
    siblings.insert(siblings.begin() + static_cast<std::ptrdiff_t>(std::min(place, siblings.size())),
                    &folder);
    folder.parent_ = &parent;
    folder.Set(Parent, static_cast<std::int32_t>(parent.StorageId()));
    Renumber(parent);
    Place(folder);
    for (TMailFolder* above = &parent; above; above = above->parent_) {
        above->below_ += folder.applied_;
        above->below_ += folder.below_;
    }
}

void FolderTree::Detach(TMailFolder& folder) {
    for (TMailFolder* above = folder.parent_; above; above = above->parent_)
        above->below_ = above->below_ - folder.applied_ - folder.below_;
    std::erase(folder.parent_->subfolders_, &folder);
    Renumber(*folder.parent_);
    store_.changes_.Notify({.folder = folder.parent_->Number(), .subfolders = true, .counts = true});
    folder.parent_ = nullptr;
}

void FolderTree::Renumber(const TMailFolder& parent) {
    std::int32_t position = 0;
    for (TMailFolder* folder : parent.subfolders_) folder->Set(Position, ++position);
}

Status FolderTree::Rename(TMailFolder& folder, std::string_view name) {
    if (folder.GetName() == name) return {};
    if (!CanBeDeleted(folder))
        return Error(ErrorKind::Refused,
                     FormatText(NamedText::StandardFolderNotRenamed, folder.GetDisplayPath()));
    if (auto checked = CheckName(*folder.parent_, name, &folder); !checked) return checked;
    const std::string oldName = folder.GetName(), oldPath = folder.GetPath();
    folder.Set(Name, std::string(name));
    if (auto written = storage_->Write(folder); !written) {
        folder.Set(Name, oldName);
        return written;
    }
    Place(folder);
    store_.PathChanged(oldPath, folder.GetPath());
    store_.changes_.Notify({.folder = folder.Number(), .settings = true});
    return {};
}

Result<TMailFolder*> FolderTree::Move(TMailFolder& folder, TMailFolder& newParent, std::size_t place) {
    if (auto there = CheckExpectedBase(folder.handle_->BaseFile()); !there && newParent.tree_ != this)
        return there.error();
    if (newParent.IsSelfOrBelow(folder) || (&newParent != folder.parent_ && !CanBeDeleted(folder)))
        return Error(ErrorKind::Refused, FormatText(NamedText::FolderNotMovedThere, folder.GetDisplayPath()));
    if (auto checked = CheckName(newParent, folder.GetName(), &folder); !checked) return checked.error();
    const std::string oldPath = folder.GetPath();
    NoteMove(folder, newParent);
    TMailFolder* moved = &folder;
    if (newParent.tree_ != this) {
        auto there = newParent.tree_->MoveHere(folder, newParent, place);
        if (!there) return there.error();
        moved = *there;
    } else {
        TMailFolder& oldParent = *folder.parent_;
        const auto oldPlace = static_cast<std::size_t>(std::ranges::find(oldParent.subfolders_, &folder) -
                                                       oldParent.subfolders_.begin());
        Detach(folder);
        Attach(folder, newParent, place);
        if (auto written = storage_->WriteChanged(); !written) {
            Detach(folder);
            Attach(folder, oldParent, oldPlace);
            return written.error();
        }
        store_.changes_.Notify({.folder = newParent.Number(), .subfolders = true, .counts = true});
    }
    store_.PathChanged(oldPath, moved->GetPath());
    return moved;
}

// From another account, with everything below it. A crash on the way leaves messages at one of the two
// places, where the next start finds them.
Result<TMailFolder*> FolderTree::MoveHere(TMailFolder& folder, TMailFolder& newParent, std::size_t place) {
    FolderTree& old = *folder.tree_;
    auto copy = store_.creator_.CreateFolder(folder.ClassId());
    copy->AssignProperties(folder);
    const fs::path oldBase = old.BaseDir(folder);
    fs::path newBase = oldBase;
    std::optional<TUnixMsgBase> base; // mail may arrive in it just now
    const bool moves = !folder.Get(BaseName).empty() && folder.Get(BaseFolder).empty();
    if (moves) base.emplace(store_.context_.files, folder.handle_->BaseFile()).BlockWrites(true);
    FolderBase messages = folder.handle_->OpenBase();
    if (const int count = messages->Count().ValueOr(0); count > 0)
        copy->Set(LastForeignServerId,
                  messages->NumberAt(count - 1).ValueOr(std::numeric_limits<int>::max()));
    if (moves) {
        copy->Set(BaseName, FreshBaseName());
        newBase = account_->GetHomeDir() / copy->Get(BaseName);
        if (auto moved = MoveBase(oldBase, newBase); !moved) {
            base->BlockWrites(false);
            return moved.error();
        }
    }
    copy->handle_ = MakeRef<FolderHandle>(store_.context_.files, store_.changes_, account_, folder.Number());
    copy->handle_->PutStoredCounts(folder.GetCounts(), folder.handle_->CountsKnown());
    copy->applied_ = folder.PropagatesCounters() ? folder.GetCounts() : FolderCounts{};
    auto stored = Put(std::move(copy), &newParent, place);
    if (!stored) {
        if (auto back = MoveBase(newBase, oldBase); !back) TellUser(back.error().text);
        if (base) base->BlockWrites(false);
        return stored;
    }
    const Ref<FolderHandle>& handle = (*stored)->handle_;
    folder.handle_->GiveWayTo(handle);
    if (auto counted = handle->Recount(); !counted)
        LogError("Records", "counting " + handle->DisplayName() + ": " + counted.error().text);
    for (TMailFolder* below : Folders(folder.subfolders_))
        if (auto moved = MoveHere(*below, **stored, kAtEnd); !moved) return moved;
    old.Detach(folder);
    folder.handle_->removal_.request_stop();
    if (auto deleted = old.storage_->Delete(folder.StorageId()); !deleted) return deleted.error();
    return stored;
}

Status FolderTree::Reorder(const std::function<void(std::vector<TMailFolder*>&)>& sort) {
    Folders parents{root_};
    Collect(*root_, parents);
    for (TMailFolder* parent : parents) {
        if (parent->subfolders_.size() < 2) continue;
        sort(parent->subfolders_);
        Renumber(*parent);
        store_.changes_.Notify({.folder = parent->Number(), .subfolders = true});
    }
    return storage_ ? storage_->WriteChanged() : Status();
}

bool FolderTree::CanBeDeleted(const TMailFolder& folder) {
    if (folder.IsRoot()) return false;
    if (folder.Account().IsRoot()) return true;
    const StandardFolder kind = folder.GetStandardFolder();
    const bool needed = kind == StandardFolder::Inbox || kind == StandardFolder::Outbox ||
                        kind == StandardFolder::Sent || kind == StandardFolder::Trash;
    return !needed || folder.tree_->Standard(kind) != &folder;
}

Status FolderTree::Remove(TMailFolder& folder, Files files) {
    if (!CanBeDeleted(folder)) return Error(ErrorKind::Refused, GetLng(Text::CannotDeleteASystemFolder));
    if (!storage_)
        return Error(ErrorKind::NoAccess, FormatText(NamedText::FoldersNotChangeable, account_->GetName()));
    Folders doomed{&folder};
    Collect(folder, doomed);
    std::ranges::reverse(doomed); // those below first: what a crash leaves is a tree

    std::error_code failure;
    for (const TMailFolder* each : doomed) {
        if (files != Files::Keep || !fs::exists(BaseDir(*each), failure)) continue;
        std::string mark = each->GetRelativePath();
        if (const MessageNumber last = each->Get(LastForeignServerId)) mark += "\n" + std::to_string(last);
        const Status marked =
            store_.context_.files.Replace(BaseDir(*each) / kLeftFolderFile, mark, platform::Previous::Drop);
        if (!marked) return marked;
    }
    std::vector<std::uint32_t> ids;
    std::vector<TUnixMsgBase> bases; // what arrives in them now is refused, and not deleted with them
    std::vector<std::pair<fs::path, fs::path>> renamed;
    std::vector<std::pair<fs::path, std::string>> elsewhere; // data files at places that the user chose
    for (const TMailFolder* each : doomed) {
        ids.push_back(each->StorageId());
        const fs::path base = BaseDir(*each);
        if (base.empty() || FindOtherUser(store_, *each)) continue;
        bases.emplace_back(store_.context_.files, each->handle_->BaseFile()).BlockWrites(true);
        if (files == Files::Keep || !fs::exists(base, failure)) continue;
        if (!each->Get(BaseFolder).empty()) {
            elsewhere.emplace_back(each->handle_->BaseFile(), GetDeletedSuffix(*each));
            continue;
        }
        const fs::path gone = base.string() + GetDeletedSuffix(*each);
        fs::rename(base, gone, failure);
        if (!failure) renamed.emplace_back(base, gone);
    }
    const std::string path = folder.GetPath();
    auto deleted = storage_->DeleteAll(ids);
    if (!deleted) {
        for (const auto& [base, gone] : renamed) fs::rename(gone, base, failure);
        for (TUnixMsgBase& base : bases) base.BlockWrites(false);
        return deleted.error();
    }
    Detach(folder);
    for (const TMailFolder* each : doomed) {
        each->handle_->BlockWritesForGood();
        store_.Forget(each->Number());
    }
    for (TUnixMsgBase& base : bases) base.BlockWrites(false); // A new folder may use the same place.
    store_.PathChanged(path, {});
    std::vector<fs::path> directories;
    for (const auto& [base, gone] : renamed) directories.push_back(gone);
    for (const auto& [file, suffix] : elsewhere) {
        ForgetExpectedBase(file);
        if (fs::path aside = SetAside(file.parent_path(), FreshBaseName() + suffix); !aside.empty())
            directories.push_back(std::move(aside));
        RemoveBaseFiles(file.parent_path());
    }
    DeleteBases(store_.context_.files, account_, std::move(directories));
    return storage_->WriteChanged(); // the places of its siblings
}

DeleteTarget FolderTree::TrashTarget() {
    if (TMailFolder* trash = Trash()) return {mailer::DeleteMode::ToTrash, trash};
    if (account_->GetProtocol() == MailProtocol::Imap && account_->Get(AccountProperty::ImapServerTrash))
        return {};
    const auto made = Ensure(StandardFolder::Trash);
    return made ? DeleteTarget{mailer::DeleteMode::ToTrash, *made} : DeleteTarget{};
}

DeleteTarget FolderTree::GetDeleteTarget(bool alternative) {
    const auto mode = mailer::DeleteMode(
        account_->Get(alternative ? AccountProperty::AltDeleteMode : AccountProperty::DeleteMode));
    if (mode == mailer::DeleteMode::MarkOnly) return {};
    if (mode == mailer::DeleteMode::ToFolder) {
        const std::string path = account_->Get(alternative ? AccountProperty::AltDeleteFolderPath
                                                           : AccountProperty::DeleteFolderPath);
        if (TMailFolder* folder = FindFolder(path)) return {mode, folder};
    }
    return TrashTarget();
}

// Where its message base is; empty for folders without one.
fs::path FolderTree::BaseDir(const TMailFolder& folder) const {
    if (!folder.HasMessageBase()) return {};
    const std::string chosen = folder.Get(BaseFolder);
    if (!chosen.empty()) return PathMacros(store_.context_.dataFolder).Expand(chosen);
    const std::string name = folder.Get(BaseName);
    return name.empty() ? fs::path() : account_->GetHomeDir() / name;
}

std::string FolderTree::FreshBaseName() const {
    const fs::path home = account_->GetHomeDir();
    std::string name;
    std::error_code failure;
    do {
        name = HexOfBytes(crypto::RandomBytes(6));
        name[8] = '.';
    } while (fs::exists(home / name, failure));
    return name;
}

// Tells the handles of a folder and those below it what depends on its place.
void FolderTree::Place(TMailFolder& folder) {
    const fs::path dir = BaseDir(folder);
    folder.handle_->Place(
        dir.empty() ? dir : dir / DataFiles::Messages.Name(store_.context_.files.Enciphered()),
        folder.GetDisplayPath());
    folder.handle_->charsetKey_ = CharsetKey(folder.Get(FolderProperty::Charset));
    if (!folder.Get(BaseFolder).empty() && !dir.empty())
        ExpectBase(folder.handle_->BaseFile(),
                   folder.handle_->GetKilobytes() > 0 || folder.handle_->GetCounts().total > 0);
    folder.handle_->isOutbox_ = folder.GetStandardFolder() == StandardFolder::Outbox;
    SetTrash(folder.Number(), folder.GetStandardFolder() == StandardFolder::Trash     ? TrashPlace::Trash
                              : folder.parent_ && IsInTrash(folder.parent_->Number()) ? TrashPlace::Below
                                                                                      : TrashPlace::Outside);
    for (TMailFolder* below : folder.subfolders_) Place(*below);
}

void FolderTree::HomeMoved() {
    if (storage_) storage_->MovedTo(account_->GetFile(DataFiles::AccountFolders));
    Place(*root_);
}

void FolderTree::EndAll() {
    Folders all = All();
    all.push_back(root_);
    for (const TMailFolder* folder : all) {
        folder->handle_->BlockWritesForGood();
        store_.Forget(folder->Number());
    }
}

}
