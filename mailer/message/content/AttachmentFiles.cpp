#include "message/content/AttachmentFiles.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "message/content/Secrecy.h"
#include "message/text/ContentTypes.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kCopiesPrefix = "velora-opened";
constexpr std::string_view kLockName = ".lock";
// Between two looks at a folder others may take the free name that was found.
constexpr int kMaxTries = 100;
// The program that opens a copy may still be starting.
constexpr std::chrono::hours kShortestLife{1};

// The user may share a folder with others. The umask decides what they can do, but what was encrypted stays
// private.
mode_t PermissionsFor(const TAttach& attachment) {
    const bool wasEncrypted =
        std::ranges::any_of(attachment.security, [](const auto& object) { return object->IsEncrypted(); }) ||
        !attachment.message.Headers().Raw(kDecryptedField).empty();
    return wasEncrypted ? 0600 : 0666;
}

// Writes the body into a new file and leaves none when that fails.
Status WriteNew(const TAttach& attachment, const fs::path& path, platform::File& file) {
    FileOutput output(file);
    Status status = attachment.WriteFile(output);
    if (status) status = output.Finish();
    if (status) status = file.Sync();
    if (!status) {
        std::error_code ignored;
        fs::remove(path, ignored);
    }
    return status;
}

Result<fs::path> WriteFresh(const TAttach& attachment, const fs::path& folder, const std::string& name) {
    for (int tries = 1;; ++tries) {
        const fs::path path = FreshPathIn(folder, name);
        const auto file =
            platform::File::Open(path, platform::OpenMode::CreateNew, PermissionsFor(attachment));
        if (!file && file.error().kind == ErrorKind::Exists && tries < kMaxTries) continue;
        if (!file) return file.error();
        if (Status status = WriteNew(attachment, path, **file); !status) return status.error();
        return path;
    }
}

Result<fs::path> Checked(Result<fs::path> file, const FileCheck& check) {
    const Status passed = file && check ? check(*file) : Status();
    if (passed) return file;
    std::error_code ignored;
    fs::remove(*file, ignored);
    return passed.error();
}

Result<fs::path> WriteReplacing(const TAttach& attachment, const fs::path& target, const FileCheck& check) {
    std::error_code ignored;
    // A new file is checked under its own name, which the check may report.
    const bool replaces = fs::exists(fs::symlink_status(target, ignored));
    Result<fs::path> fresh =
        WriteFresh(attachment, target.parent_path(), target.filename().string() + ".part");
    if (replaces) fresh = Checked(fresh, check);
    if (!fresh) return fresh;
    if (Status status = platform::RenameReplacing(*fresh, target); !status) {
        fs::remove(*fresh, ignored);
        return status.error();
    }
    return replaces ? target : Checked(target, check);
}

bool IsOwnFolder(const fs::path& path) {
    struct stat info{};
    return ::lstat(path.c_str(), &info) == 0 && S_ISDIR(info.st_mode) && info.st_uid == ::geteuid();
}

// Removes the folders of instances that are gone.
void Sweep(const fs::path& own) {
    std::error_code error;
    for (const fs::directory_entry& entry : fs::directory_iterator(own.parent_path(), error)) {
        const fs::path& path = entry.path();
        if (path == own || !path.filename().string().starts_with(kCopiesPrefix) || !IsOwnFolder(path) ||
            !fs::exists(path / kLockName, error)) // one that is just being made
            continue;
        if (const auto lock = platform::FileLock::Take(path / kLockName)) TemporaryCopies::RemoveFolder(path);
    }
}

bool IsFile(const fs::path& path) {
    std::error_code error;
    return fs::is_regular_file(path, error);
}

}

std::string SavedNameOf(const TAttach& attachment) {
    std::string name = CleanFileName(
        attachment.fileName.empty() ? ReplaceAll(attachment.GetDefaultName(), "%", "") : attachment.fileName);
    // "tar czf mail.tgz *" would take such a name for an option, which may start a program.
    if (name.starts_with('-')) name[0] = '_';
    return name;
}

Result<fs::path> SaveAttachment(const TAttach& attachment, const fs::path& folder, IfExists ifExists,
                                const FileCheck& check) {
    const std::string name = SavedNameOf(attachment);
    if (ifExists == IfExists::Number) return Checked(WriteFresh(attachment, folder, name), check);
    const fs::path path = folder / name;
    if (ifExists == IfExists::Replace) return WriteReplacing(attachment, path, check);
    const auto file = platform::File::Open(path, platform::OpenMode::CreateNew, PermissionsFor(attachment));
    if (!file) return file.error();
    if (Status status = WriteNew(attachment, path, **file); !status) return status.error();
    return Checked(path, check);
}

Status SaveAttachmentAs(const TAttach& attachment, const fs::path& file, const FileCheck& check) {
    const Result<fs::path> saved = WriteReplacing(attachment, file, check);
    return saved ? Status() : Status(saved.error());
}

Result<std::unique_ptr<TemporaryCopies>> TemporaryCopies::Make() {
    Result<platform::PrivateFolder> folder = platform::PrivateFolder::Make(kCopiesPrefix);
    if (!folder) return folder.error();
    // Until it is locked, the file has another name, because another instance that starts now removes folders
    // whose lock is free.
    const fs::path made = folder->Path() / ".made";
    Result<platform::FileLock> lock = platform::FileLock::Take(made);
    if (!lock) return lock.error();
    std::error_code ignored;
    fs::rename(made, folder->Path() / kLockName, ignored);
    Sweep(folder->Path());
    return std::unique_ptr<TemporaryCopies>(new TemporaryCopies(std::move(*folder), std::move(*lock)));
}

TemporaryCopies::~TemporaryCopies() { RemoveFolder(Folder()); }

void TemporaryCopies::RemoveFolder(const fs::path& folder) {
    if (!IsOwnFolder(folder)) return; // It may be a link that leads elsewhere.
    std::error_code error;
    fs::permissions(folder, fs::perms::owner_write, fs::perm_options::add, error);
    for (fs::directory_iterator entry(folder, error), end; entry != end; entry.increment(error))
        RemoveFolder(entry->path());
    fs::remove_all(folder, error);
}

void TemporaryCopies::RemoveOldest() {
    std::error_code error;
    const std::uintmax_t most = fs::space(Folder(), error).capacity / 4;
    std::uintmax_t size = 0;
    for (int number = count_; number > 0; --number) {
        const fs::path folder = Folder() / std::to_string(number);
        const fs::directory_iterator copy(folder, error);
        if (copy == fs::directory_iterator()) continue;
        size += copy->file_size(error);
        const auto age = fs::file_time_type::clock::now() - copy->last_write_time(error);
        if (size > most && age > kShortestLife) RemoveFolder(folder);
    }
}

Result<fs::path> TemporaryCopies::Add(const TAttach& attachment) {
    RemoveOldest();
    const fs::path folder = Folder() / std::to_string(++count_);
    if (const Status made = platform::MakeFolders(folder); !made) return made.error();
    const Result<fs::path> copy = WriteFresh(attachment, folder, SavedNameOf(attachment));
    std::error_code ignored;
    if (copy) fs::permissions(*copy, fs::perms::owner_read, ignored);
    fs::permissions(folder, fs::perms::owner_read | fs::perms::owner_exec, ignored);
    return copy;
}

void TemporaryCopies::Remove(const fs::path& copy) {
    if (copy.parent_path().parent_path() == Folder()) RemoveFolder(copy.parent_path());
}

AttachmentFolders::AttachmentFolders(const AccountList& accounts, const TUser& account,
                                     const fs::path& dataFolder)
    : macros_(dataFolder), folders_{account.GetAttachmentDir()} {
    for (const Ref<TUser>& other : accounts.All())
        if (other.get() != &account && other->IsAccessible()) folders_.push_back(other->GetAttachmentDir());
}

std::optional<fs::path> AttachmentFolders::Find(std::string_view storedName, bool isOurs) const {
    if (storedName.empty()) return std::nullopt;
    const fs::path named = macros_.Expand(storedName);
    if (isOurs && IsFile(named)) return named;
    for (const fs::path& folder : folders_)
        if (IsFile(named) && LiesIn(folder, named)) return named;
    const std::string name = CleanFileName(storedName);
    for (const fs::path& folder : folders_)
        if (const fs::path found = folder / name; IsFile(found) && LiesIn(folder, found)) return found;
    return std::nullopt;
}

std::string AttachmentFolders::ContentTypeOf(const fs::path& file) const {
    return ContentTypeOfFileName(file.filename().string());
}

}
