/*
 * Reads an account's stored folders, links them into a tree by their parent ids and repairs what
 * does not fit. The public Load opens the file and keeps the storage; the private one links the
 * folders, recovers lost folders and then lost message bases, adds the standard folders, makes the
 * dated copy and sums up the counters. That order matters: a base can only be called lost once the
 * folders have their places, and the copy is made after the repairs. Failures are told to the
 * user, and Load does not return without a root folder.
 */
#include <algorithm>
#include <map>
#include <set>

#include "core/Ascii.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "store/accounts/AccountFiles.h"
#include "store/folders/DeletedBases.h"
#include "store/folders/FolderTree.h"
#include "store/folders/MailStore.h"
#include "store/folders/OldFolders.h"
#include "store/folders/TextNames.h"

// Reading a tree of folders, and putting right what happened to it.
namespace mailer {

namespace fs = std::filesystem;
using namespace FolderProperty;

void FolderTree::Load() {
    if (account_->IsAvailable()) {
        auto storage = std::make_unique<TFolderStorage>(store_.creator_, store_.context_.files,
                                                        account_->GetFile(DataFiles::AccountFolders));
        if (auto loaded = storage->Load(); loaded) {
            storage_ = std::move(storage);
            Load(*storage_);
        } else {
            TellUser(loaded.error().text);
        }
    }
    // There is no root when the account can't be used, its file can't be read or a new root could
    // not be stored. Root() dereferences root_, so an empty folder outside the storage takes its
    // place.
    if (root_) return;
    unstoredRoot_ = std::make_unique<TMailFolder>();
    root_ = unstoredRoot_.get();
    Adopt(*root_);
}

// Every write gives an object a new stamp, so equal stamps mean that only this program wrote the file.
bool FolderTree::WasChangedByOthers() const {
    std::error_code ignored;
    // A missing, unreadable or empty file counts as unchanged. Only a readable one whose ids and
    // stamps differ, in number or in order, counts as changed.
    if (!storage_ || !fs::exists(storage_->Path(), ignored)) return false;
    TFolderStorage onDisk(store_.creator_, store_.context_.files, storage_->Path());
    if (!onDisk.Load() || onDisk.Objects().empty()) return false;
    const auto stamp = [](const TStoredDC* object) {
        return std::pair(object->StorageId(), object->ChangeStamp());
    };
    return !std::ranges::equal(onDisk.Objects(), storage_->Objects(), {}, stamp, stamp);
}

void FolderTree::Load(TFolderStorage& storage) {
    // A file without objects is first replaced from the dated copies. If none of them helps, the
    // tree starts from nothing and Link makes the root.
    if (storage.Objects().empty() && !RestoreFromBackup(storage))
        LogStartupTiming("new folders of " + account_->GetName());
    DropPrevious();

    const Folders folders = storage.Folders();
    for (TMailFolder* folder : folders) Adopt(*folder);
    Link(folders);
    if (!root_) return;
    FindLostFolders(folders);
    FindLostBases();
    // If that fails or is interrupted, the next start tries again.
    if (root_->Get(AwaitsOldFolders) && TakeOverOldFolders(store_, *account_)) {
        root_->Set(AwaitsOldFolders, false);
        if (auto written = storage.WriteChanged(); !written) TellUser(written.error().text);
    }
    if (!account_->IsRoot()) MakeStandardFolders();
    BackUp();

    Place(*root_);
    // All() lists parents first, so in reverse order below_ of a folder is complete before it is
    // passed up. applied_ keeps the share its parent got. If Inbox has 1/1 and a folder below it
    // 2/2, Inbox gets 2/2 in below_, and the root 1/1 and 2/2, together 3/3. A folder that does
    // not propagate its own counters still passes on those below it.
    const Folders all = All();
    for (auto folder = all.rbegin(); folder != all.rend(); ++folder) { // those below before those above
        (*folder)->applied_ = (*folder)->PropagatesCounters() ? (*folder)->GetCounts() : FolderCounts{};
        (*folder)->parent_->below_ += (*folder)->applied_;
        (*folder)->parent_->below_ += (*folder)->below_;
    }
}

void FolderTree::Link(const Folders& folders) {
    std::map<std::uint32_t, TMailFolder*> byId;
    for (TMailFolder* folder : folders) {
        byId[folder->StorageId()] = folder;
        // The root is the first folder with parent 0 and no name. A named folder with parent 0 is
        // not taken for it.
        if (!root_ && folder->Get(Parent) == 0 && folder->GetName().empty()) root_ = folder;
    }
    const bool rootIsNew = !root_;
    if (rootIsNew) {
        auto root = std::make_unique<TMailFolder>();
        // Only a tree without any folder waits for old folders. If just the root was lost, the
        // others are still there and nothing is to be taken over.
        if (folders.empty()) root->Set(AwaitsOldFolders, true);
        auto stored = Put(std::move(root), nullptr, kAtEnd);
        if (!stored) return TellUser(stored.error().text);
        root_ = *stored;
    }
    for (TMailFolder* folder : folders) {
        if (folder == root_) continue;
        // If the root was found, a folder whose parent id is unknown gets no parent here, and
        // FindLostFolders picks it up.
        const auto parent = byId.find(static_cast<std::uint32_t>(folder->Get(Parent)));
        // When the root folder itself was lost, the top folders are those with an unknown parent.
        folder->parent_ = parent != byId.end() ? parent->second : rootIsNew ? root_ : nullptr;
        if (folder->parent_) folder->parent_->subfolders_.push_back(folder);
    }
    // Positions of 0 or less go last, and equal ones keep their stored order: 2, 0, 1 becomes 1,
    // 2, 0.
    for (TMailFolder* folder : folders)
        std::ranges::stable_sort(folder->subfolders_, {}, [](const TMailFolder* below) {
            const std::int32_t position = below->Get(Position);
            return position > 0 ? position : INT32_MAX;
        });
}

// Folders whose parent is gone, or that are below themselves.
void FolderTree::FindLostFolders(const Folders& folders) {
    std::set<const TMailFolder*> reached;
    const auto reach = [&](const TMailFolder& top, auto& self) -> void {
        // Stops at a folder seen before; without this a circle would recurse without end.
        if (!reached.insert(&top).second) return;
        for (const TMailFolder* below : top.subfolders_) self(*below, self);
    };
    reach(*root_, reach);
    const auto isLost = [&](const TMailFolder* folder) { return !reached.contains(folder); };
    // Returns before RecoveredFolder, which tells the user and may create a folder.
    if (std::ranges::none_of(folders, isLost)) return;
    TMailFolder* recovered = RecoveredFolder();
    if (!recovered) return;
    // The first pass takes folders without a parent, and reach then marks those below them as
    // found, so they keep their places. What is still lost has a parent and hangs on a circle,
    // which the second pass cuts at the first such folder in stored order.
    for (const bool inCircle : {false, true}) // first those that can bring others with them
        for (TMailFolder* folder : folders) {
            if (!isLost(folder) || (folder->parent_ && !inCircle)) continue;
            // Leaves the old parent's list first, or the folder would be in two lists and the
            // circle would remain.
            if (folder->parent_) std::erase(folder->parent_->subfolders_, folder);
            Attach(*folder, *recovered, kAtEnd);
            reach(*folder, reach);
        }
    if (auto written = storage_->WriteChanged(); !written) TellUser(written.error().text);
}

// Message bases in the account's folder that no folder of the tree leads to: the tree is older than they are.
// Directories with other names are left alone, because the user may have chosen them for a folder of any
// account.
void FolderTree::FindLostBases() {
    std::set<std::string> used;
    // Names count as used even if the folder has its base in another directory.
    for (const TMailFolder* folder : All()) used.insert(folder->Get(BaseName));
    const fs::path home = account_->GetHomeDir();
    const std::string_view messages = DataFiles::Messages.Name(store_.context_.files.Enciphered());
    std::error_code failure;
    std::vector<std::string> lost;
    std::vector<fs::path> deleted;
    for (const auto& entry : ListDirectory(home)) {
        if (!entry.is_directory(failure) || entry.is_symlink(failure)) continue;
        const std::string name = entry.path().filename().string();
        if (IsDeletedBase(entry.path())) {
            const std::string base = GetNameBeforeDeletion(entry.path());
            // The tree still has a folder for this base, so its deletion is undone by giving the
            // directory its name back. If no folder uses it, or the directory exists again, the
            // deletion is finished instead.
            if (used.contains(base) && !fs::exists(home / base, failure))
                fs::rename(entry.path(), home / base, failure);
            else
                deleted.push_back(entry.path());
        } else if (IsBaseName(name) && !used.contains(name) && fs::exists(entry.path() / messages, failure) &&
                   !fs::exists(entry.path() / kLeftFolderFile, failure)) {
            lost.push_back(name);
        }
    }
    DeleteBases(store_.context_.files, account_, std::move(deleted));
    TMailFolder* recovered = lost.empty() ? nullptr : RecoveredFolder();
    if (!recovered) return;
    for (const std::string& name : lost) {
        auto folder = store_.creator_.CreateFolder(0);
        // The real name went with the tree, so the base name serves as the folder's name. As
        // BaseName it also makes the directory count as used at the next start.
        folder->Set(Name, name);
        folder->Set(BaseName, name);
        if (auto stored = Put(std::move(folder), recovered, kAtEnd); !stored)
            return TellUser(stored.error().text);
    }
}

// Tells the user at each call, so callers ask only when something is lost. An existing folder of
// that name directly below the root is used again.
TMailFolder* FolderTree::RecoveredFolder() {
    const std::string name = GetLng(NamedText::RecoveredMail);
    TellUser(FormatText(NamedText::FoldersRecovered, account_->GetName(), name));
    for (TMailFolder* folder : root_->subfolders_)
        if (folder->GetName() == name) return folder;
    auto added = Add(*root_, name);
    if (added) return *added;
    TellUser(added.error().text);
    return nullptr;
}

void FolderTree::MakeStandardFolders() {
    std::vector<StandardFolder> needed{StandardFolder::Inbox};
    if (account_->GetProtocol() != MailProtocol::Imap)
        needed.insert(needed.end(), {StandardFolder::Outbox, StandardFolder::Sent, StandardFolder::Trash});
    for (const StandardFolder kind : needed) {
        if (Standard(kind)) continue;
        auto made = Ensure(kind);
        if (!made) return TellUser(made.error().text);
    }
}

// The dated copies are newer than the one that the storage keeps when it rewrites its file.
void FolderTree::DropPrevious() const {
    std::error_code ignored;
    fs::remove(platform::PreviousName(storage_->Path()), ignored);
}

// The name must end in exactly eight characters after the dot, which leaves out unfinished copies
// ending in ".new". The oldest comes first: RestoreFromBackup takes from the end, BackUp deletes
// from the start.
std::vector<fs::path> FolderTree::Backups() const {
    const fs::path path = account_->GetFile(DataFiles::AccountFoldersBackup);
    const std::string start = path.filename().string() + ".";
    std::vector<fs::path> backups;
    for (const auto& entry : ListDirectory(path.parent_path())) {
        const std::string name = entry.path().filename().string();
        if (name.starts_with(start) && name.size() == start.size() + 8) backups.push_back(entry.path());
    }
    std::ranges::sort(backups); // the date is the last part of the name
    return backups;
}

bool FolderTree::RestoreFromBackup(TFolderStorage& storage) {
    auto backups = Backups();
    for (; !backups.empty(); backups.pop_back()) {
        std::error_code failure;
        // Copies over the account's own file, because the storage loads from there. A copy that
        // fails, can't be read or is empty gives way to the next older one.
        fs::copy_file(backups.back(), storage.Path(), fs::copy_options::overwrite_existing, failure);
        if (failure || !storage.Load() || storage.Objects().empty()) continue;
        TellUser(FormatText(NamedText::FilePreviousUsed, storage.Path().filename().string()));
        return true;
    }
    return false;
}

// One copy for each day on which the program was started; the last kCopies stay.
void FolderTree::BackUp() const {
    constexpr std::size_t kCopies = 5;
    const std::chrono::year_month_day today(
        std::chrono::floor<std::chrono::days>(store_.context_.clock.Now()));
    const std::string date = FormatPattern(
        "%4.4d%2.2d%2.2d", {static_cast<int>(today.year()), static_cast<unsigned>(today.month()),
                            static_cast<unsigned>(today.day())});
    const fs::path backup = account_->GetFile(DataFiles::AccountFoldersBackup).string() + "." + date;
    std::error_code failure;
    // The first start of a day decides; later ones neither replace its copy nor delete old ones.
    if (fs::exists(backup, failure)) return;
    // Written under another name and renamed when complete, so that an interrupted copy is not
    // taken for a backup.
    const fs::path fresh = backup.string() + ".new";
    fs::copy_file(storage_->Path(), fresh, fs::copy_options::overwrite_existing, failure);
    if (!failure) fs::rename(fresh, backup, failure);
    if (failure)
        return LogError("Records", "no copy of " + storage_->Path().string() + ": " + failure.message());
    const auto backups = Backups();
    // Adding on the left avoids an unsigned difference below zero. With 7 copies the first two go,
    // with 5 or fewer none.
    for (std::size_t i = 0; i + kCopies < backups.size(); ++i) fs::remove(backups[i], failure);
}

}
