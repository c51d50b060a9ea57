#include "store/accounts/MoveFolder.h"

#include <vector>

#include "core/Texts.h"
#include "core/platform/File.h"
#include "store/accounts/CopiesAhead.h"
#include "store/accounts/TextNames.h"

namespace mailer {

namespace fs = std::filesystem;

Status MoveFolder(const fs::path& from, const fs::path& to, const std::function<Status()>& switchOver,
                  const std::function<bool(std::string_view)>& accept) {
    std::vector<fs::path> made, copied; // parents first
    const auto drop = [](std::vector<fs::path>& paths) {
        std::error_code ignored;
        for (; !paths.empty(); paths.pop_back()) fs::remove(paths.back(), ignored);
    };
    const fs::path staging = to / kStagingName;
    std::vector<fs::path> staged;
    const auto copyAll = [&]() -> Status {
        std::error_code failure;
        const bool existed = fs::exists(to, failure);
        if (auto done = platform::MakeFolders(to); !done) return done;
        if (!existed) made.push_back(to);
        fs::remove_all(staging, failure);
        if (auto done = platform::MakeFolders(staging); !done) return done;
        for (fs::recursive_directory_iterator entry(from, failure), end; !failure && entry != end;
             entry.increment(failure)) {
            std::error_code ignored;
            if (accept && entry.depth() == 0 && !accept(entry->path().filename().string())) {
                entry.disable_recursion_pending();
                continue;
            }
            const fs::path relative = entry->path().lexically_relative(from), target = staging / relative;
            if (relative == kStagingName) {
                entry.disable_recursion_pending();
                continue;
            }
            if (fs::exists(fs::symlink_status(to / relative, ignored)))
                return Error(ErrorKind::Exists,
                             FormatText(NamedText::PlaceIsTaken, (to / relative).string()));
            staged.push_back(relative);
            if (entry->is_symlink(ignored))
                fs::copy_symlink(entry->path(), target, failure);
            else if (entry->is_directory(ignored)) {
                if (auto done = platform::MakeFolders(target); !done) return done;
            } else if (!TakeCopyAhead(entry->path(), target)) {
                if (auto done = CopyFile(entry->path(), target); !done) return done;
            }
            if (failure) break;
            copied.push_back(entry->path());
        }
        for (auto each = staged.begin(); !failure && each != staged.end(); ++each) {
            if (!each->has_parent_path()) fs::rename(staging / *each, to / *each, failure);
            if (!failure) made.push_back(to / *each);
        }
        if (failure)
            return Error(FormatText(NamedText::DirectoryNotCopied, from.string(), failure.message()));
        for (const fs::path& path : made)
            if (fs::is_directory(fs::symlink_status(path, failure)))
                if (auto synced = platform::SyncFolder(path); !synced) return synced;
        return platform::SyncFolder(to);
    };
    Status done = copyAll();
    std::error_code leftOver;
    fs::remove_all(staging, leftOver);
    if (done) done = switchOver();
    if (!done) {
        drop(made);
        return done;
    }
    copied.insert(copied.begin(), from);
    drop(copied);
    return {};
}

}
