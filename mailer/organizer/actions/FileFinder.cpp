#include "organizer/actions/FileFinder.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <deque>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Texts.h"
#include "core/platform/FileDescriptor.h"
#include "core/platform/TimeLimit.h"
#include "organizer/actions/TextNames.h"

namespace mailer::organizer {

namespace fs = std::filesystem;

namespace {

std::pair<std::uint64_t, std::uint64_t> IdentityOf(const struct stat& status) {
    return {status.st_dev, status.st_ino};
}

bool HasRested(const FoundFile& file) {
    struct stat status{};
    return ::lstat(file.path.c_str(), &status) == 0 &&
           std::chrono::system_clock::now() - std::chrono::system_clock::from_time_t(status.st_ctime + 1) >=
               TFileFinder::kRestTime;
}

void KeepComplete(std::vector<FoundFile>& files, std::stop_token stop) {
    std::erase_if(files, [](const FoundFile& file) { return IsOpenForWriting(file.path); });
    if (std::ranges::all_of(files, HasRested)) return;
    platform::PauseFor(TFileFinder::kRestTime, stop);
    std::erase_if(files, [&](const FoundFile& file) {
        return stop.stop_requested() || VersionOf(file.path) != file.version || IsOpenForWriting(file.path);
    });
}

}

// The system grants a read lease only while no one has the file open for writing.
bool IsOpenForWriting(const fs::path& path) {
    const platform::FileDescriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOFOLLOW));
    if (!file) return errno == EAGAIN;
    // A writer that arrives meanwhile breaks the lease with a signal, and the default one ends the process.
    if (::fcntl(file.Get(), F_SETSIG, SIGURG) != 0) return false;
    return ::fcntl(file.Get(), F_SETLEASE, F_RDLCK) != 0 && errno == EAGAIN;
}

std::string VersionOf(const fs::path& file) {
    struct stat status{};
    if (::lstat(file.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return {};
    return std::to_string(status.st_size) + "-" + std::to_string(status.st_mtim.tv_sec) + "." +
           std::to_string(status.st_mtim.tv_nsec);
}

Result<std::unique_ptr<platform::File>> OpenFound(const FoundFile& file) {
    Result<std::unique_ptr<platform::File>> opened =
        platform::File::Open(file.path, platform::OpenMode::Read);
    struct stat status{};
    if (opened && (::fstat((*opened)->Handle(), &status) != 0 || IdentityOf(status) != file.identity))
        return Error(ErrorKind::Refused, FormatText(NamedText::SchFileExchanged, file.path.string()));
    return opened;
}

std::vector<FoundFile> TFileFinder::Find(std::stop_token stop) const {
    const std::string included = ReplaceAll(masks, ";", ","), excluded = ReplaceAll(excludedMasks, ";", ",");
    const bool takesAll = included.find_first_not_of(", ") == included.npos;
    std::vector<FoundFile> files;
    for (std::deque<fs::path> queue{directory}; !queue.empty() && !stop.stop_requested(); queue.pop_front()) {
        std::error_code ignored;
        std::vector<fs::directory_entry> entries;
        for (fs::directory_iterator each(queue.front(), ignored), end; each != end; each.increment(ignored))
            entries.push_back(*each);
        std::ranges::sort(entries);
        for (const fs::directory_entry& entry : entries) {
            const std::string name = entry.path().filename().string(), version = VersionOf(entry.path());
            if (fs::is_directory(entry.symlink_status(ignored))) {
                if (withSubdirectories && !(skipsDirectory && skipsDirectory(entry.path())))
                    queue.push_back(entry.path());
            } else if (!version.empty() && (takesAll || MatchFileMasks(name, included)) &&
                       (excluded.empty() || !MatchFileMasks(name, excluded))) {
                struct stat status{};
                ::lstat(entry.path().c_str(), &status);
                files.push_back({entry.path(), version, IdentityOf(status)});
            }
        }
    }
    if (onlyComplete) KeepComplete(files, stop);
    return files;
}

}
