#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/DataFiles.h"
#include "core/base/Result.h"
#include "core/platform/File.h"
#include "message/content/Attachment.h"
#include "message/rfc822/LocalFiles.h"
#include "store/accounts/AccountList.h"

// Saving attachments, and finding those that are stored as files.
namespace mailer {

// Returns the cleaned file name of an attachment, or a default name for its type.
std::string SavedNameOf(const TAttach& attachment);

enum class IfExists {
    Refuse,  // an error of kind Exists
    Replace, // the old file stays until the new one is complete
    Number,  // "report(1).pdf"
};
// Examines a written file. A file that it refuses is removed, and has replaced nothing.
using FileCheck = std::function<Status(const std::filesystem::path&)>;

// Saves an attachment inside the folder under its cleaned name. Returns the path once the file is complete
// and synced; after an error, no new file remains.
Result<std::filesystem::path> SaveAttachment(const TAttach& attachment, const std::filesystem::path& folder,
                                             IfExists ifExists, const FileCheck& check = {});
// Saves an attachment at a path that the user chose, replacing any existing file.
Status SaveAttachmentAs(const TAttach& attachment, const std::filesystem::path& file,
                        const FileCheck& check = {});

// Copies of attachments for other programs to open. They are read-only, not executable, and in a private
// folder that is removed with this object. Folders left by a crash are removed by the next Make().
//
// Other programs propose the folder of a copy for what the user saves, such as a form that was filled in. So
// each copy has a folder of its own that is read-only, or the user's file would be removed with it.
//
// The program may run for weeks, and the folder is usually in memory that the whole desktop shares. So the
// oldest copies are removed once all of them take a quarter of the space there.
class TemporaryCopies {
public:
    static Result<std::unique_ptr<TemporaryCopies>> Make();
    ~TemporaryCopies();

    Result<std::filesystem::path> Add(const TAttach& attachment);
    // Ignores paths outside the folder.
    void Remove(const std::filesystem::path& copy);
    const std::filesystem::path& Folder() const { return folder_.Path(); }

    // Removes the folder of an object whose destructor will not run, with the read-only folders in it.
    static void RemoveFolder(const std::filesystem::path& folder);

private:
    TemporaryCopies(platform::PrivateFolder folder, platform::FileLock lock)
        : folder_(std::move(folder)), lock_(std::move(lock)) {}

    void RemoveOldest();

    platform::PrivateFolder folder_;
    std::atomic<int> count_ = 0; // Names the folders of the copies.
    platform::FileLock lock_;    // Shows other instances that the folder is in use.
};

// Finds the files that stored messages name, at their full path or by name in the attachment folders, the
// account's own first. For messages that this program did not write, only the attachment folders are allowed.
class AttachmentFolders final : public LocalFileFinder {
public:
    AttachmentFolders(const AccountList& accounts, const TUser& account,
                      const std::filesystem::path& dataFolder);
    AttachmentFolders(std::vector<std::filesystem::path> folders, const std::filesystem::path& dataFolder)
        : macros_(dataFolder), folders_(std::move(folders)) {}

    std::optional<std::filesystem::path> Find(std::string_view storedName, bool isOurs) const override;
    std::string ContentTypeOf(const std::filesystem::path& file) const override;

private:
    PathMacros macros_;
    std::vector<std::filesystem::path> folders_;
};

}
