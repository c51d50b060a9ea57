/*
 * Builds a folder in a new directory with a random name, gives it an account and a parent in that
 * account's tree, and registers it with the store last, when it is complete. The destructor first
 * takes it out of the store, then stops writes and deletes the directory. RemoveLeftovers deletes
 * the directory common to all temporary folders, so it must not run while one is open.
 */
#include "store/folders/TemporaryFolder.h"

#include "core/Ascii.h"
#include "crypto/Hash.h"
#include "store/folders/MailStore.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

// In the data folder. Each temporary folder has a directory of its own below it.
constexpr std::string_view kTemporaryBases = ".opened";

}

Result<std::shared_ptr<TTmpMailFolder>> TTmpMailFolder::Create(MailStore& store, TUser& account,
                                                               std::string_view name,
                                                               const TMailFolder* source) {
    const StoreContext& context = store.Context();
    const fs::path directory = context.dataFolder / kTemporaryBases / HexOfBytes(crypto::RandomBytes(8));
    if (auto made = platform::MakeFolders(directory); !made) return made.error();

    std::shared_ptr<TTmpMailFolder> folder(new TTmpMailFolder(store));
    // The source's properties come first, so that the lines below replace its name and ids.
    if (source) folder->AssignProperties(*source);
    folder->Set(FolderProperty::Name, std::string(name));
    folder->Set(FolderProperty::FolderId, 0);
    folder->Set(FolderProperty::UniqueId, 0);
    folder->tree_ = &store.Folders(account);
    folder->parent_ = &folder->tree_->Root();
    folder->handle_ = MakeRef<FolderHandle>(context.files, store.Changes(), Ref(&account));
    folder->handle_->Place(directory / DataFiles::Messages.Name(context.files.Enciphered()),
                           std::string(name));
    folder->handle_->PutStoredCounts({}, true);
    store.Register(*folder);
    return folder;
}

void TTmpMailFolder::RemoveLeftovers(const fs::path& dataFolder) {
    std::error_code ignored;
    fs::remove_all(dataFolder / kTemporaryBases, ignored);
}

TTmpMailFolder::~TTmpMailFolder() {
    store_.Forget(Number());
    // This comes before the deletion, so that no later write goes to a directory that is gone.
    handle_->BlockWritesForGood();
    std::error_code ignored;
    fs::remove_all(handle_->BaseFile().parent_path(), ignored);
}

}
