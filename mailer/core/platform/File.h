#pragma once

#include <sys/types.h>

#include <chrono>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "core/base/Result.h"
#include "core/base/Streams.h"

namespace mailer::platform {

// Builds an error from errno and the failed operation: "Cannot open /x/y: Permission denied".
Error SystemError(std::string_view what, int errorNumber);

enum class OpenMode {
    Read,      // must exist
    Write,     // must exist; reads and writes
    Create,    // reads and writes; created if missing
    CreateNew, // reads and writes; must not exist
};

// An open file. Unless the caller sets other permissions, only the user can read a new one.
class File final : public ByteFile {
public:
    static Result<std::unique_ptr<File>> Open(const std::filesystem::path& path, OpenMode mode,
                                              mode_t permissions = 0600);
    // Creates an unnamed file in the system's temporary folder; it disappears when closed.
    static Result<std::unique_ptr<File>> Temporary();
    ~File() override;

    Result<std::size_t> ReadAt(std::uint64_t offset, char* data, std::size_t size) const override;
    Status WriteAt(std::uint64_t offset, std::string_view bytes) override;
    Result<std::uint64_t> Size() const override;
    Status Resize(std::uint64_t size) override;
    Status Sync() override;

    int Handle() const { return handle_; }

private:
    explicit File(int handle) : handle_(handle) {}
    int handle_;
};

// Creates a folder and its missing parents with mode 0700.
Status MakeFolders(const std::filesystem::path& folder);

// Makes earlier creations, renames and removals in the folder durable.
Status SyncFolder(const std::filesystem::path& folder);

// Renames a file, replacing any file at `to`, and makes the change durable.
Status RenameReplacing(const std::filesystem::path& from, const std::filesystem::path& to);

// Returns the name of a file's previous version: "x.ini" becomes "x.ini.previous".
std::filesystem::path PreviousName(const std::filesystem::path& path);

// Whether replacing a file keeps its previous version.
enum class Previous { Drop, Keep };
// Keeps the current file, if there is one, under PreviousName.
Status KeepPrevious(const std::filesystem::path& path);

// Renames an unreadable file to "NAME.damaged-YYYYMMDD-HHMMSS" (numbered if that exists), so that it is not
// overwritten. Returns the new name.
Result<std::filesystem::path> SetAside(const std::filesystem::path& path);

// An advisory lock between processes, held on a dedicated file that is never removed. It is released when the
// object is destroyed or the process ends.
class FileLock {
public:
    // Waits up to `wait` for the lock; returns a Busy error if it is still held elsewhere.
    static Result<FileLock> Take(const std::filesystem::path& lockFile,
                                 std::chrono::milliseconds wait = std::chrono::milliseconds(0));
    FileLock(FileLock&& other) noexcept;
    FileLock& operator=(FileLock&& other) noexcept;
    ~FileLock();

private:
    explicit FileLock(int handle) : handle_(handle) {}
    int handle_;
};

// A temporary folder with mode 0700 that is removed with its contents on destruction. It is created under
// $XDG_RUNTIME_DIR if that is set.
class PrivateFolder {
public:
    static Result<PrivateFolder> Make(std::string_view prefix);
    PrivateFolder(PrivateFolder&& other) noexcept : path_(std::move(other.path_)) { other.path_.clear(); }
    PrivateFolder& operator=(PrivateFolder&&) = delete;
    ~PrivateFolder();

    const std::filesystem::path& Path() const { return path_; }

private:
    explicit PrivateFolder(std::filesystem::path path) : path_(std::move(path)) {}
    std::filesystem::path path_;
};

}
