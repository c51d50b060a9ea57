#pragma once

#include <filesystem>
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

// Attachments on their way to the disk, and those that lie there already.
namespace mailer {

// The name under which an attachment lies on disk: its own, cleaned, or one by its type.
std::string SavedNameOf(const TAttach& attachment);

enum class IfExists {
    Refuse,  // an error of kind Exists
    Replace, // the old file stays until the new one is complete
    Number,  // "report(2).pdf"
};
// Saves an attachment under its own name, which is cleaned: the file never lies outside of the folder.
// It is on the disk, complete, when its path comes back; otherwise nothing new is there.
Result<std::filesystem::path> SaveAttachment(const TAttach& attachment, const std::filesystem::path& folder,
                                             IfExists ifExists);
// Saves it as exactly this file, which the user chose, and replaces what is there.
Status SaveAttachmentAs(const TAttach& attachment, const std::filesystem::path& file);

// Copies of attachments, for other programs to open. They lie in a folder that only the user can enter, can't
// be run, and are marked read-only, so that nobody takes them for the original. All are gone with this
// object; what a run left behind that ended by force goes when the next one makes its own.
class TemporaryCopies {
public:
    static Result<std::unique_ptr<TemporaryCopies>> Make();
    ~TemporaryCopies();

    Result<std::filesystem::path> Add(const TAttach& attachment);
    // Only copies made here are ever removed.
    void Remove(const std::filesystem::path& copy);
    const std::filesystem::path& Folder() const { return folder_.Path(); }

private:
    TemporaryCopies(platform::PrivateFolder folder, platform::FileLock lock)
        : folder_(std::move(folder)), lock_(std::move(lock)) {}

    platform::PrivateFolder folder_;
    platform::FileLock lock_; // tells other instances that the folder is in use
};

// Finds files that stored messages name: where the name says, or by their name alone in the attachment
// folders, the account's own first. For records that this program did not write, only the latter count.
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
