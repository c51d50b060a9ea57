#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "store/folders/FolderStorage.h"
#include "store/folders/MailFolder.h"

namespace mailer {

// All folders of one account. Every change of the tree is on disk when its function returns. Main thread.
class FolderTree {
public:
    FolderTree(MailStore& store, Ref<TUser> account);
    ~FolderTree();

    // Reads the tree. Folders without a parent and message bases without a folder are put below a top folder
    // for recovered mail.
    void Load();
    // Writes changed settings and the counters.
    Status Save();

    TUser& Account() const { return *account_; }
    MailStore& Store() const { return store_; }
    TMailFolder& Root() const { return *root_; }
    // From the top down, without the root folder.
    std::vector<TMailFolder*> All() const;

    // Null when the account has none.
    TMailFolder* Standard(StandardFolder kind) const;
    TMailFolder* Inbox() const { return Standard(StandardFolder::Inbox); }
    TMailFolder* Outbox() const { return Standard(StandardFolder::Outbox); }
    TMailFolder* Sent() const { return Standard(StandardFolder::Sent); }
    TMailFolder* Trash() const { return Standard(StandardFolder::Trash); }
    // Finds or creates the folder.
    Result<TMailFolder*> Ensure(StandardFolder kind);

    // Finds a folder by names joined with "\". Surrounding spaces are ignored, and so is case unless it tells
    // two folders apart.
    TMailFolder* FindByPath(std::string_view relativePath) const;
    // The same, or the path of a folder of any account.
    TMailFolder* FindFolder(std::string_view path) const;
    TMailFolder* FindByIds(std::int64_t folderId, std::int64_t uniqueId) const;

    // A place after the last one puts the folder at the end.
    static constexpr std::size_t kAtEnd = ~std::size_t{0};
    Result<TMailFolder*> Add(TMailFolder& parent, std::string_view name, std::uint32_t classId = 0,
                             std::size_t place = kAtEnd);
    Status Rename(TMailFolder& folder, std::string_view name);
    // The new parent may be in another account. The messages then move too, and a new object with the same
    // number and ids replaces the old one.
    Result<TMailFolder*> Move(TMailFolder& folder, TMailFolder& newParent, std::size_t place = kAtEnd);
    // Moves the folder's message base into a directory, or back into the account's if that is empty. Changing
    // FolderProperty::BaseFolder and saving has the same effect. If it fails, nothing changes.
    Status MoveBaseTo(TMailFolder& folder, const std::filesystem::path& directory);
    // Calls `sort` for the subfolders of every folder, and stores the resulting order.
    Status Reorder(const std::function<void(std::vector<TMailFolder*>&)>& sort);
    // Deletes the folder and those below it. Refused for the account's own Inbox, Outbox, Sent and Trash.
    // Their messages are deleted too, unless the files are kept for RestoreLostFolders.
    enum class Files { Delete, Keep };
    Status Remove(TMailFolder& folder, Files files = Files::Delete);
    // Creates a folder for each message base in the account's directory that has none. Returns their number.
    Result<int> RestoreLostFolders();
    static bool CanBeDeleted(const TMailFolder& folder);

    // What deleting means by the account's settings.
    DeleteTarget GetDeleteTarget(bool alternative);
    // Returns the Trash, creating it if necessary, or "mark only" if the server keeps it.
    DeleteTarget TrashTarget();

private:
    friend class MailStore;
    friend class TMailFolder;

    using Folders = std::vector<TMailFolder*>;

    void Load(TFolderStorage& storage);
    void Link(const Folders& folders);
    void FindLostFolders(const Folders& folders);
    void FindLostBases();
    TMailFolder* RecoveredFolder();
    void MakeStandardFolders();
    bool RestoreFromBackup(TFolderStorage& storage);
    void BackUp() const;
    void DropPrevious() const;
    std::vector<std::filesystem::path> Backups() const;

    void Adopt(TMailFolder& folder);
    Result<TMailFolder*> Put(std::unique_ptr<TMailFolder> folder, TMailFolder* parent, std::size_t place);
    void Attach(TMailFolder& folder, TMailFolder& parent, std::size_t place);
    void Detach(TMailFolder& folder);
    void Renumber(const TMailFolder& parent);
    Status CheckName(const TMailFolder& parent, std::string_view name, const TMailFolder* folder) const;
    Result<TMailFolder*> MoveHere(TMailFolder& folder, TMailFolder& newParent, std::size_t place);

    std::filesystem::path BaseDir(const TMailFolder& folder) const;
    std::string FreshBaseName() const;
    void Place(TMailFolder& folder);
    Status FollowBaseFolder(TMailFolder& folder);
    bool WasChangedByOthers() const;
    void HomeMoved();
    void EndAll();

    MailStore& store_;
    const Ref<TUser> account_;
    std::unique_ptr<TFolderStorage> storage_;
    TMailFolder* root_ = nullptr;
    std::unique_ptr<TMailFolder> unstoredRoot_; // when the tree can't be read or the account can't be used
};

}
