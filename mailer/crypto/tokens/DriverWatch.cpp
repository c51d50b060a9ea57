#include "crypto/tokens/DriverWatch.h"

#include <mutex>

#include "core/platform/File.h"
#include "crypto/tokens/Tokens.h"

namespace mailer::tokens {

namespace fs = std::filesystem;

namespace {

constexpr const char* kFile = "token.busy";

struct Watch {
    std::mutex mutex; // guards what follows
    fs::path file;    // empty unless the drivers are watched
    int calls = 0;
    bool isLeft = false; // by an earlier run
};
// It is never destroyed, because a driver that hangs keeps its thread until the process ends.
Watch& TheWatch() {
    static Watch& watch = *new Watch;
    return watch;
}

void Remove(const fs::path& file) {
    std::error_code ignored;
    if (!file.empty()) fs::remove(file, ignored);
}

}

void WatchDrivers(const fs::path& dataFolder) {
    std::error_code ignored;
    Watch& watch = TheWatch();
    const std::lock_guard lock(watch.mutex);
    watch.file = dataFolder / kFile;
    watch.isLeft = fs::exists(watch.file, ignored);
}

void StopWatchingDrivers() {
    Watch& watch = TheWatch();
    const std::lock_guard lock(watch.mutex);
    if (!std::exchange(watch.isLeft, false)) Remove(watch.file);
    watch.file.clear();
}

bool AreDriversLeftAlone() {
    Watch& watch = TheWatch();
    const std::lock_guard lock(watch.mutex);
    return watch.isLeft;
}

void UseDriversAgain() {
    Watch& watch = TheWatch();
    const std::lock_guard lock(watch.mutex);
    watch.isLeft = false;
}

// A driver may also crash the whole computer, so the file must be on the disk before the driver begins.
// Without the file, on a full disk, the token still works.
void DriverAtWork::Begin() {
    Watch& watch = TheWatch();
    const std::lock_guard lock(watch.mutex);
    if (watch.calls++ > 0 || watch.file.empty()) return;
    if (platform::File::Open(watch.file, platform::OpenMode::Create))
        (void)platform::SyncFolder(watch.file.parent_path());
}

void DriverAtWork::End() {
    Watch& watch = TheWatch();
    const std::lock_guard lock(watch.mutex);
    if (--watch.calls > 0) return;
    watch.isLeft = false;
    Remove(watch.file);
}

}
