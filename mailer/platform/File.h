#pragma once

#include <chrono>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "core/Result.h"
#include "core/Streams.h"

namespace mailer::platform {

// The system's reason for a failed call, with what was tried: "Cannot open /x/y: Permission denied".
Error SystemError(std::string_view what, int errorNumber);

enum class OpenMode {
    Read,      // must exist
    Write,     // must exist; reads and writes
    Create,    // reads and writes; made when missing
    CreateNew, // reads and writes; must not exist
};

// A file of the system. New ones belong to their user alone (0600).
class File final : public ByteFile {
public:
    static Result<std::unique_ptr<File>> Open(const std::filesystem::path& path, OpenMode mode);
    // A private file without a name in the system's folder for temporary files; gone when closed.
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

// Makes a folder with its missing parents, for its user alone (0700).
Status MakeFolders(const std::filesystem::path& folder);

// After it, creations, renames and removals in the folder survive a power cut.
Status SyncFolder(const std::filesystem::path& folder);

// Puts one file in another's place and makes that last. The old one, if any, is gone.
Status RenameReplacing(const std::filesystem::path& from, const std::filesystem::path& to);

// The name under which ReplaceFile keeps the previous file: "x.ini" becomes "x.ini.previous".
std::filesystem::path PreviousName(const std::filesystem::path& path);

enum class Previous { Drop, Keep };
// Writes the whole file anew: beside the old one, synced, then renamed over it. At any moment the path leads
// to the old or the new bytes, complete.
Status ReplaceFile(const std::filesystem::path& path, std::string_view bytes,
                   Previous previous = Previous::Keep);
// For ReplaceFile and its like: keeps the present file, if any, under PreviousName.
Status KeepPrevious(const std::filesystem::path& path);

// Renames a file that can't be read to "NAME.damaged-YYYYMMDD-HHMMSS" (numbered when taken), so that nothing
// writes over it. Gives the new name.
Result<std::filesystem::path> SetAside(const std::filesystem::path& path);

// An advisory lock between instances of the program, on a file of its own that stays. Ends with its object or
// with the process.
class FileLock {
public:
    // Tries for up to `wait`; an error of kind Busy when somebody else holds it.
    static Result<FileLock> Take(const std::filesystem::path& lockFile,
                                 std::chrono::milliseconds wait = std::chrono::milliseconds(0));
    FileLock(FileLock&& other) noexcept;
    FileLock& operator=(FileLock&& other) noexcept;
    ~FileLock();

private:
    explicit FileLock(int handle) : handle_(handle) {}
    int handle_;
};

// A folder for temporary files of this process, for its user alone, removed with everything in it at the end.
// It lies under $XDG_RUNTIME_DIR when there is one.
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
