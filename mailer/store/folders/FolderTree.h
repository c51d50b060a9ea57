#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "store/folders/FolderStorage.h"
#include "store/folders/MailFolder.h"

namespace mailer {

// All folders of one account. Every change of the tree is on the disk when it comes back. Main thread.
class FolderTree {
public:
    FolderTree(MailStore& store, Ref<TUser> account);
    ~FolderTree();

    // Reads the tree. Folders that lost their place, and message bases that lost their folder, come back
    // below a top folder for recovered mail.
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
    // Finds or makes it: the junk folder, say, is made when the first spam arrives.
    Result<TMailFolder*> Ensure(StandardFolder kind);

    // By names joined with "\"; blanks around them don't count, nor does letter case where it isn't needed to
    // tell folders apart.
    TMailFolder* FindByPath(std::string_view relativePath) const;
    // The same, or the path of a folder of any account.
    TMailFolder* FindFolder(std::string_view path) const;
    TMailFolder* FindByIds(std::int64_t folderId, std::int64_t uniqueId) const;

    // A place behind the last one puts the folder at the end.
    static constexpr std::size_t kAtEnd = ~std::size_t{0};
    Result<TMailFolder*> Add(TMailFolder& parent, std::string_view name, std::uint32_t classId = 0,
                             std::size_t place = kAtEnd);
    Status Rename(TMailFolder& folder, std::string_view name);
    // Also to another account; then the messages move with it, and a new object with the same number and ids
    // takes the place of the old one.
    Result<TMailFolder*> Move(TMailFolder& folder, TMailFolder& newParent, std::size_t place = kAtEnd);
    Status SortSubfolders(TMailFolder& folder);
    // Deletes the folder, those below it and all their messages. Refused for the account's own Inbox, Outbox,
    // Sent and Trash.
    Status Remove(TMailFolder& folder);
    static bool CanBeDeleted(const TMailFolder& folder);

    // What deleting means by the account's settings.
    DeleteTarget GetDeleteTarget(bool alternative);
    // The Trash, made when it is missing; marking alone where the server keeps it.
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
    void HomeMoved();
    void EndAll();

    MailStore& store_;
    const Ref<TUser> account_;
    std::unique_ptr<TFolderStorage> storage_;
    TMailFolder* root_ = nullptr;
    std::unique_ptr<TMailFolder> unstoredRoot_; // when the tree can't be read or the account can't be used
};

}
