#include "core/platform/File.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <system_error>
#include <thread>

#include "core/base/TextLookup.h"
#include "core/platform/LastError.h"
#include "core/platform/TextNames.h"

namespace mailer::platform {

namespace fs = std::filesystem;

namespace {

constexpr int kFileFlags = O_CLOEXEC | O_NOCTTY;

ErrorKind KindOf(int errorNumber) {
    switch (errorNumber) {
        case ENOENT:
        case ENOTDIR:
            return ErrorKind::NotFound;
        case EEXIST:
            return ErrorKind::Exists;
        case EACCES:
        case EPERM:
        case EROFS:
            return ErrorKind::NoAccess;
        case ENOSPC:
        case EDQUOT:
        case EFBIG:
            return ErrorKind::NoSpace;
        case EWOULDBLOCK:
        case EBUSY:
        case ETXTBSY:
            return ErrorKind::Busy;
        case ETIMEDOUT:
            return ErrorKind::TimedOut;
        default:
            return ErrorKind::Other;
    }
}

int OpenHandle(const fs::path& path, int flags, mode_t permissions = 0600) {
    int handle;
    do handle = ::open(path.c_str(), flags | kFileFlags, permissions);
    while (handle < 0 && errno == EINTR);
    return handle;
}

fs::path FolderOf(const fs::path& path) {
    return path.has_parent_path() ? path.parent_path() : fs::path(".");
}

// Names an open file. A file without a name, such as a temporary one, is named by its folder.
std::string NameOf(int handle) {
    std::error_code ignored;
    const fs::path path = fs::read_symlink("/proc/self/fd/" + std::to_string(handle), ignored);
    return path.native().ends_with(" (deleted)") ? path.parent_path().string() : path.string();
}

// Returns the system's temporary folder, or another one if that is full. Not even a message that is being
// written could be saved otherwise.
fs::path ChooseTemporaryFolder() {
    constexpr std::uintmax_t kEnough = 16 << 20;
    std::error_code failure;
    fs::path usual = fs::temp_directory_path(failure);
    if (usual.empty()) usual = "/tmp";
    const char* session = std::getenv("XDG_RUNTIME_DIR");
    for (const fs::path& folder : {usual, fs::path("/var/tmp"), fs::path(session ? session : "/dev/shm")})
        if (const fs::space_info space = fs::space(folder, failure); !failure && space.available >= kEnough)
            return folder;
    return usual;
}

// Builds the error for the system call on an open file that just failed.
Error FileError(TextId what, int handle) {
    const int reason = errno;
    return SystemError(FormatText(what, NameOf(handle)), reason);
}

}

Error SystemError(std::string_view what, int errorNumber) {
    return Error(KindOf(errorNumber),
                 std::string(what) + ": " + std::generic_category().message(errorNumber));
}

Result<std::unique_ptr<File>> File::Open(const fs::path& path, OpenMode mode, mode_t permissions) {
    const int flags = mode == OpenMode::Read        ? O_RDONLY
                      : mode == OpenMode::Write     ? O_RDWR
                      : mode == OpenMode::CreateNew ? O_RDWR | O_CREAT | O_EXCL
                                                    : O_RDWR | O_CREAT;
    struct stat info;
    // Opening a pipe would wait for its other end.
    if (::stat(path.c_str(), &info) == 0 && S_ISFIFO(info.st_mode))
        return SystemError(FormatText(NamedText::SystemCannotOpen, path.string()), ENOTSUP);
    const int handle = OpenHandle(path, flags, permissions);
    if (handle < 0) return LastError(NamedText::SystemCannotOpen, path.native());
    if (::fstat(handle, &info) == 0 && S_ISDIR(info.st_mode)) {
        ::close(handle);
        return SystemError(FormatText(NamedText::SystemCannotOpen, path.string()), EISDIR);
    }
    return std::unique_ptr<File>(new File(handle));
}

Result<std::unique_ptr<File>> File::Temporary() {
    const fs::path folder = ChooseTemporaryFolder();
    int handle = OpenHandle(folder, O_TMPFILE | O_RDWR);
    if (handle < 0) { // not every file system has nameless files
        std::string name = (folder / "velora-XXXXXX").string();
        handle = ::mkostemp(name.data(), O_CLOEXEC);
        if (handle >= 0) ::unlink(name.c_str());
    }
    if (handle < 0) return LastError(NamedText::SystemCannotMakeTemporaryFile, folder.native());
    return std::unique_ptr<File>(new File(handle));
}

File::~File() { ::close(handle_); }

Result<std::size_t> File::ReadAt(std::uint64_t offset, char* data, std::size_t size) const {
    std::size_t done = 0;
    while (done < size) {
        const ssize_t got = ::pread(handle_, data + done, size - done, static_cast<off_t>(offset + done));
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return FileError(NamedText::SystemCannotRead, handle_);
        if (got == 0) break;
        done += static_cast<std::size_t>(got);
    }
    return done;
}

Status File::WriteAt(std::uint64_t offset, std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t put = ::pwrite(handle_, bytes.data(), bytes.size(), static_cast<off_t>(offset));
        if (put < 0 && errno == EINTR) continue;
        if (put < 0) return FileError(NamedText::SystemCannotWrite, handle_);
        bytes.remove_prefix(static_cast<std::size_t>(put));
        offset += static_cast<std::uint64_t>(put);
    }
    return {};
}

Result<std::uint64_t> File::Size() const {
    struct stat info;
    if (::fstat(handle_, &info) != 0) return FileError(NamedText::SystemCannotReadSize, handle_);
    return static_cast<std::uint64_t>(info.st_size);
}

Status File::Resize(std::uint64_t size) {
    if (::ftruncate(handle_, static_cast<off_t>(size)) != 0)
        return FileError(NamedText::SystemCannotResize, handle_);
    return {};
}

Status File::Sync() {
    if (::fdatasync(handle_) != 0) return FileError(NamedText::SystemCannotSync, handle_);
    return {};
}

Status MakeFolders(const fs::path& folder) {
    std::error_code ignored; // mkdir reports the reason
    if (folder.empty() || fs::is_directory(folder, ignored)) return {};
    if (auto made = MakeFolders(folder.parent_path()); !made) return made;
    if (::mkdir(folder.c_str(), 0700) == 0) return {};
    const int reason = errno;
    if (reason == EEXIST && fs::is_directory(folder, ignored)) return {};
    return SystemError(FormatText(NamedText::SystemCannotMakeFolder, folder.string()), reason);
}

Status SyncFolder(const fs::path& folder) {
    const int handle = OpenHandle(folder.empty() ? fs::path(".") : folder, O_RDONLY | O_DIRECTORY);
    if (handle < 0) return LastError(NamedText::SystemCannotOpenFolder, folder.native());
    const int result = ::fsync(handle);
    const int reason = errno;
    ::close(handle);
    // Some file systems cannot sync a directory and return EINVAL.
    if (result != 0 && reason != EINVAL)
        return SystemError(FormatText(NamedText::SystemCannotSyncFolder, folder.string()), reason);
    return {};
}

Status RenameReplacing(const fs::path& from, const fs::path& to) {
    if (::rename(from.c_str(), to.c_str()) != 0)
        return LastError(NamedText::SystemCannotRename, from.native(), to.native());
    return SyncFolder(FolderOf(to));
}

fs::path PreviousName(const fs::path& path) { return path.string() + ".previous"; }

Status KeepPrevious(const fs::path& path) {
    // A second name for the same file, so that the first one is never missing.
    const fs::path second = path.string() + ".keeping";
    ::unlink(second.c_str());
    if (::link(path.c_str(), second.c_str()) != 0) {
        if (errno == ENOENT) return {};
        std::error_code failure; // a file system without links
        if (!fs::copy_file(path, second, fs::copy_options::overwrite_existing, failure))
            return SystemError(FormatText(NamedText::SystemCannotKeepPrevious, path.string()),
                               failure.value());
    }
    if (::rename(second.c_str(), PreviousName(path).c_str()) != 0)
        return LastError(NamedText::SystemCannotKeepPrevious, path.native());
    ::unlink(second.c_str()); // rename() leaves both names when they are one file already
    return {};
}

Result<fs::path> SetAside(const fs::path& path) {
    char stamp[32];
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    ::localtime_r(&now, &local);
    std::strftime(stamp, sizeof stamp, ".damaged-%Y%m%d-%H%M%S", &local);
    const std::string base = path.string() + stamp;
    fs::path target = base;
    std::error_code ignored; // rename reports the reason
    for (int n = 2; fs::exists(fs::symlink_status(target, ignored)); ++n)
        target = base + "-" + std::to_string(n);
    if (::rename(path.c_str(), target.c_str()) != 0)
        return LastError(NamedText::SystemCannotSetAside, path.native());
    return target;
}

Result<FileLock> FileLock::Take(const fs::path& lockFile, std::chrono::milliseconds wait) {
    const int handle = OpenHandle(lockFile, O_RDWR | O_CREAT);
    if (handle < 0) return LastError(NamedText::SystemCannotOpen, lockFile.native());
    const auto end = std::chrono::steady_clock::now() + wait;
    while (::flock(handle, LOCK_EX | LOCK_NB) != 0) {
        if (errno != EWOULDBLOCK && errno != EINTR) {
            const int reason = errno;
            ::close(handle);
            return SystemError(FormatText(NamedText::SystemCannotLock, lockFile.string()), reason);
        }
        if (std::chrono::steady_clock::now() >= end) {
            ::close(handle);
            return Error(ErrorKind::Busy, lockFile.string() + " is held by another instance");
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return FileLock(handle);
}

FileLock::FileLock(FileLock&& other) noexcept : handle_(std::exchange(other.handle_, -1)) {}

FileLock& FileLock::operator=(FileLock&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
}

FileLock::~FileLock() {
    if (handle_ >= 0) ::close(handle_);
}

Result<PrivateFolder> PrivateFolder::Make(std::string_view prefix) {
    const char* runtime = std::getenv("XDG_RUNTIME_DIR");
    std::error_code ignored;
    fs::path parent = runtime && *runtime && ::access(runtime, W_OK) == 0 ? fs::path(runtime)
                                                                          : fs::temp_directory_path(ignored);
    if (parent.empty()) parent = "/tmp";
    std::string path = (parent / (std::string(prefix) + "-XXXXXX")).string();
    if (!::mkdtemp(path.data()))
        return LastError(NamedText::SystemCannotMakeTemporaryFolder, parent.native());
    return PrivateFolder(path);
}

PrivateFolder::~PrivateFolder() {
    std::error_code ignored;
    if (!path_.empty()) fs::remove_all(path_, ignored); // does not follow links
}

}
