#pragma once

#include <filesystem>
#include <stop_token>
#include <vector>

#include "core/StoredFiles.h"
#include "editor/html/Pictures.h"
#include "store/config/BackupSources.h"
#include "templates/HtmlLinks.h"

namespace mailer::editor {

// Keeps the pictures of templates that have no lasting file of their own, in the folder "TemplatePictures" of
// the data folder. They are not enciphered, because templates name their pictures as ordinary files.
class TemplatePictures {
public:
    explicit TemplatePictures(const std::filesystem::path& dataFolder)
        : folder_(dataFolder / templates::kTemplatePictureFolder) {}

    const std::filesystem::path& Folder() const { return folder_; }

    // True for a pasted picture, and for a file that is temporary or whose name a template cannot hold.
    bool NeedsCopy(const Picture& picture) const;
    // Returns the picture's file. Equal pictures share one.
    Result<std::filesystem::path> Store(const Picture& picture) const;

    // Lets a backup carry the pictures along with the templates that name them.
    BackupSource MakeBackupSource() const;

    // Deletes the pictures that no data file in or below `places` names, except those stored in the last
    // day. Deletes nothing if a place cannot be read. Any thread may call.
    void RemoveUnused(StoredFiles& files, const std::vector<std::filesystem::path>& places,
                      std::stop_token stop = {}) const;

private:
    std::filesystem::path folder_;
};

}
