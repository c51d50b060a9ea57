#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <string_view>
#include <vector>

#include "core/StoredObjects.h"
#include "store/folders/MailFolder.h"

namespace mailer {

// Makes folders by the class id that is stored with them.
class TFolderCreator {
public:
    using Factory = std::function<std::unique_ptr<TMailFolder>()>;

    // False, and logged, when the id is taken.
    bool RegisterFolderClass(std::uint32_t classId, Factory factory);
    std::unique_ptr<TMailFolder> CreateFolder(std::uint32_t classId) const;

private:
    std::map<std::uint32_t, Factory> factories_;
};

// This suffix is appended to a base's directory before its folder is removed from the tree; the directory is
// deleted afterwards. The next start restores such a directory if the tree still has the folder, and deletes
// it otherwise.
inline constexpr std::string_view kGoneBase = ".gone";

// The file in which an account's folders are objects.
class TFolderStorage final : public TDCStorageAbstract {
public:
    TFolderStorage(const TFolderCreator& creator, StoredFiles& files, std::filesystem::path path)
        : TDCStorageAbstract(files, std::move(path)), creator_(creator) {}

    std::vector<TMailFolder*> Folders() const;

protected:
    std::unique_ptr<TStoredDC> CreateByClassId(std::uint32_t classId) override {
        return creator_.CreateFolder(classId);
    }

private:
    const TFolderCreator& creator_;
};

}
