#include "core/Log.h"

#include <cxxabi.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <mutex>
#include <thread>
#include <typeinfo>

#include "core/Ascii.h"
#include "core/Product.h"
#include "core/platform/File.h"
#include "core/platform/Thread.h"

namespace mailer {

namespace {

// A full log is replaced, so that a repeated fault can't fill the disk.
constexpr std::uint64_t kMaxLogSize = 8 << 20;

struct Log {
    std::mutex mutex; // guards everything below
    std::filesystem::path file;
    std::vector<std::string> notices;
    std::function<void()> wakeUp;
};

Log& TheLog() {
    static Log* log = new Log; // threads may log until the very end
    return *log;
}

std::atomic<bool> traceSteps{false};

std::string ClassName(const std::exception& exception) {
    int status = 0;
    const std::unique_ptr<char, decltype(&std::free)> name(
        abi::__cxa_demangle(typeid(exception).name(), nullptr, nullptr, &status), &std::free);
    return status == 0 ? name.get() : typeid(exception).name();
}

std::string LinePrefix() {
    char host[65] = "";
    ::gethostname(host, sizeof host - 1);
    const char* user = std::getenv("USER");
    const auto now = std::chrono::system_clock::now();
    const std::time_t seconds = std::chrono::system_clock::to_time_t(now);
    std::tm local{};
    ::localtime_r(&seconds, &local);
    char time[32];
    std::strftime(time, sizeof time, "%Y-%m-%d %H:%M:%S", &local);
    char text[160];
    std::snprintf(
        text, sizeof text, "v%s %s/%s %s.%03d ", std::string(kProductVersion).c_str(), host, user ? user : "",
        time,
        static_cast<int>(
            std::chrono::duration_cast<std::chrono::milliseconds>(now.time_since_epoch()).count() % 1000));
    return text;
}

// Several instances may write one log: the system puts each line at the end.
bool AppendTo(const std::filesystem::path& file, const std::string& line) {
    const int handle =
        file.empty() ? -1 : ::open(file.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
    if (handle < 0) return false;
    const bool written = ::write(handle, line.data(), line.size()) == static_cast<ssize_t>(line.size());
    ::close(handle);
    return written;
}

void AppendLine(const std::string& line) {
    Log& log = TheLog();
    const std::lock_guard lock(log.mutex);
    std::error_code ignored;
    if (!log.file.empty() && std::filesystem::file_size(log.file, ignored) > kMaxLogSize && !ignored)
        std::filesystem::rename(log.file, platform::PreviousName(log.file), ignored);
    if (!AppendTo(log.file, line)) std::fputs(line.c_str(), stderr);
}

}

void SetLogFile(const std::filesystem::path& file) {
    platform::SetUncaughtReporter([](std::string_view where, const std::exception* exception) {
        LogError(where, exception ? "uncaught" : "uncaught, of unknown class", exception);
    });
    const std::lock_guard lock(TheLog().mutex);
    TheLog().file = file;
}

void LogError(std::string_view source, std::string_view location, const std::exception* exception) {
    try {
        std::string text = std::string(source) + ":" + std::string(location);
        if (exception) text += " " + ClassName(*exception) + " " + exception->what();
        for (char& c : text)
            if (c == '\n' || c == '\r') c = ' ';
        AppendLine(LinePrefix() + text + "\n");
    } catch (const std::exception&) {
        // The failure cannot be reported either.
    }
}

void LogStartupTiming(std::string_view step) {
    if (traceSteps) LogError("<debug " + std::to_string(::gettid()) + ">", step);
}

void EnableStartupTrace() { traceSteps = true; }

void TellUser(std::string text) {
    std::function<void()> wakeUp;
    {
        Log& log = TheLog();
        const std::lock_guard lock(log.mutex);
        // One fault may have stopped hundreds of messages.
        if (std::ranges::count(log.notices, text) > 0) return;
        log.notices.push_back(std::move(text));
        wakeUp = log.wakeUp;
    }
    if (wakeUp) wakeUp();
}

std::vector<std::string> TakeNotices() {
    const std::lock_guard lock(TheLog().mutex);
    return std::exchange(TheLog().notices, {});
}

void SetNoticeWakeUp(std::function<void()> wakeUp) {
    const std::lock_guard lock(TheLog().mutex);
    TheLog().wakeUp = std::move(wakeUp);
}

}
