#include "store/folders/FolderStorage.h"

#include "core/Log.h"

namespace mailer {

bool TFolderCreator::RegisterFolderClass(std::uint32_t classId, Factory factory) {
    const bool isNew = factories_.try_emplace(classId, std::move(factory)).second;
    if (!isNew)
        LogError("Records",
                 "Folder class with such flags (" + std::to_string(classId) + ") already registered");
    return isNew;
}

std::unique_ptr<TMailFolder> TFolderCreator::CreateFolder(std::uint32_t classId) const {
    const auto found = factories_.find(classId);
    return found == factories_.end() ? std::make_unique<TMailFolder>(classId) : found->second();
}

std::vector<TMailFolder*> TFolderStorage::Folders() const {
    std::vector<TMailFolder*> folders;
    for (TStoredDC* object : Objects()) folders.push_back(static_cast<TMailFolder*>(object));
    return folders;
}

}
