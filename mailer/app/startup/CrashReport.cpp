/*
 * Keeps a report file open during the run and lets a signal handler fill it if the program
 * crashes. The constructor first puts an earlier report aside, then opens the file, writes the
 * header and installs the handlers. Report() adds the signal, the addresses and the modules, and
 * raises the signal again so that the process still dies of it. The destructor leaves just the
 * header in the file, by which the next start knows that nothing crashed.
 */
#include "app/startup/CrashReport.h"

#include <execinfo.h>
#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <cstdint>
#include <utility>

#include "app/startup/TextNames.h"
#include "core/FileNames.h"
#include "core/Log.h"
#include "core/Product.h"
#include "core/Texts.h"

namespace mailer {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kUnfinished = "crash.new";
constexpr std::pair<int, std::string_view> kSignals[] = {
    {SIGSEGV, "SIGSEGV"}, {SIGABRT, "SIGABRT"}, {SIGBUS, "SIGBUS"}, {SIGFPE, "SIGFPE"}, {SIGILL, "SIGILL"}};

// Everything that the handler uses exists beforehand, because it may neither allocate nor lock.
int reportFile = -1;
std::array<char, 64 * 1024> handlerStack;

void Write(std::string_view text) {
    [[maybe_unused]] const ssize_t written = ::write(reportFile, text.data(), text.size());
}

// Fills in the digits from the right, with leading zeros: on a 64-bit system, 0x4f becomes
// fourteen zeros and "4f".
void WriteAddress(std::uintptr_t address) {
    std::array<char, 2 * sizeof address + 1> line;
    line.back() = '\n';
    for (std::size_t i = line.size() - 1; i-- > 0; address >>= 4) line[i] = "0123456789abcdef"[address & 15];
    Write({line.data(), line.size()});
}

// Copies the lines of executable code from the process's memory map. The others could name opened files.
void WriteModules() {
    const int map = ::open("/proc/self/maps", O_RDONLY | O_CLOEXEC);
    if (map < 0) return;
    // Static, so that they take no room on the handler's small stack. A line may span two reads,
    // so it is gathered until its end.
    static std::array<char, 4096> buffer, line;
    std::size_t size = 0;
    for (ssize_t got; (got = ::read(map, buffer.data(), buffer.size())) > 0;)
        for (const char c : std::string_view(buffer.data(), static_cast<std::size_t>(got))) {
            if (size < line.size()) line[size++] = c;
            if (c != '\n') continue;
            const std::string_view whole(line.data(), size);
            if (whole.find(" r-xp ") != whole.npos) Write(whole);
            size = 0;
        }
    ::close(map);
}

// Each part goes straight to the file, so the earlier ones remain if a later one crashes.
void Report(int signal) {
    // Another crash in here, or on another thread, ends the process at once.
    for (const auto& [number, name] : kSignals) std::signal(number, SIG_DFL);
    for (const auto& [number, name] : kSignals)
        if (number == signal) Write(name);
    Write("\n");
    static std::array<void*, 100> frames;
    const int count = ::backtrace(frames.data(), int(frames.size()));
    for (int i = 0; i < count; ++i) WriteAddress(reinterpret_cast<std::uintptr_t>(frames[std::size_t(i)]));
    WriteModules();
    ::fsync(reportFile);
    ::raise(signal);
}

}

CrashReport::CrashReport(const fs::path& dataFolder) {
    const fs::path file = dataFolder / kUnfinished;
    const std::string header = std::string(kProductName) + " " + std::string(kProductVersion) + "\n";
    std::error_code missing;
    if (const auto size = fs::file_size(file, missing); !missing && size > header.size()) {
        // The report must get another name before the file is truncated below.
        const fs::path kept = FreshPathIn(dataFolder, "crash.txt");
        fs::rename(file, kept, missing);
        if (!missing) TellUser(FormatText(NamedText::CrashReported, kept.string()));
    }
    reportFile = ::open(file.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC | O_NOFOLLOW, 0600);
    // Without a file, no handlers are installed.
    if (reportFile < 0) return;
    Write(header);
    // The first call loads a library.
    void* frame = nullptr;
    ::backtrace(&frame, 1);

    stack_t stack{};
    // A separate stack lets the handler run even when the normal one has overflowed.
    stack.ss_sp = handlerStack.data();
    stack.ss_size = handlerStack.size();
    ::sigaltstack(&stack, nullptr);
    struct sigaction action{};
    action.sa_handler = Report;
    // SA_NODEFER leaves the signal unblocked in the handler, so that raise() takes effect at once.
    action.sa_flags = SA_ONSTACK | SA_NODEFER;
    for (const auto& [number, name] : kSignals) ::sigaction(number, &action, nullptr);
}

CrashReport::~CrashReport() {
    if (reportFile < 0) return;
    // The handlers go first, so that none writes to a closed file.
    for (const auto& [number, name] : kSignals) std::signal(number, SIG_DFL);
    ::close(std::exchange(reportFile, -1));
}

}
