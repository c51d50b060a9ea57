#include "core/MissingDisks.h"

#include <map>
#include <mutex>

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
    return fs::absolute(path, ignored).lexically_normal();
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
    const std::lock_guard lock(expected.mutex);
    if (expected.files.empty()) return false;
    const auto found = expected.files.find(Normal(directory));
    std::error_code ignored;
    return found != expected.files.end() && !fs::exists(found->second, ignored);
}

}
