/*
 * Compares the folder's base file with that of each folder in the accounts and under the store's
 * root, and stops at the first match. Equal paths settle it. The file system is asked only if one
 * of the two folders has a directory that the user chose.
 */
#include "store/folders/SharedBases.h"

#include "store/folders/MailStore.h"

namespace mailer {

namespace fs = std::filesystem;

const TMailFolder* FindOtherUser(const MailStore& store, const TMailFolder& folder) {
    const fs::path file = folder.Handle()->BaseFile();
    const auto isChosen = [](const TMailFolder& each) {
        return !each.Get(FolderProperty::BaseFolder).empty();
    };
    std::vector<Ref<TUser>> accounts = store.Accounts().All();
    accounts.emplace_back(&store.Root());
    // If the directories cannot be compared, equivalent returns false and the folder does not
    // count as a match.
    std::error_code ignored;
    for (const Ref<TUser>& account : accounts)
        for (const TMailFolder* other : store.Folders(*account).All()) {
            const fs::path used = other->Handle()->BaseFile();
            if (other == &folder || used.empty()) continue;
            // A directory that the user chose may be reached by several paths.
            if (used == file || ((isChosen(*other) || isChosen(folder)) &&
                                 fs::equivalent(used.parent_path(), file.parent_path(), ignored)))
                return other;
        }
    return nullptr;
}

}
