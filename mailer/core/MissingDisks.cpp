#include "core/MissingDisks.h"

#include <map>
#include <mutex>

#include "core/Texts.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

struct Expected {
    std::mutex mutex;
    std::map<fs::path, fs::path> files; // By directory.
};

Expected& TheExpected() {
    static Expected expected;
    return expected;
}

fs::path Normal(const fs::path& path) {
    std::error_code ignored;
    const fs::path normal = fs::absolute(path, ignored).lexically_normal();
    return normal.has_filename() ? normal : normal.parent_path(); // "/disk/" is "/disk".
}

}

void ExpectDirectoryOf(const fs::path& file) {
    const fs::path path = Normal(file);
    std::error_code ignored;
    if (!fs::exists(path, ignored)) return;
    Expected& expected = TheExpected();
    const std::lock_guard lock(expected.mutex);
    expected.files.insert_or_assign(path.parent_path(), path);
}

void ForgetDirectory(const fs::path& directory) {
    Expected& expected = TheExpected();
    const std::lock_guard lock(expected.mutex);
    expected.files.erase(Normal(directory));
}

bool IsDiskMissing(const fs::path& directory) {
    Expected& expected = TheExpected();
    fs::path file;
    {
        const std::lock_guard lock(expected.mutex);
        const auto found = expected.files.find(Normal(directory));
        if (found == expected.files.end()) return false;
        file = found->second;
    }
    // Without the lock: a network disk that does not answer must not stop the threads that use others.
    std::error_code ignored;
    return !fs::exists(file, ignored);
}

Status CheckDiskOf(const fs::path& file) {
    if (!IsDiskMissing(file.parent_path())) return {};
    return Error(ErrorKind::NoAccess, FormatText(Text::CannotOpenFile, file.string()));
}

}
