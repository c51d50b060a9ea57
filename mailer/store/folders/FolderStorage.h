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

// A base folder gets this at the end of its name before its folder is deleted from the tree, and is deleted
// after that. What the next start finds by such a name is put back or deleted, by what the tree says.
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
