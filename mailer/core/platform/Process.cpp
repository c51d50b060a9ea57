#include "core/platform/Process.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cinttypes>
#include <cstdio>
#include <fstream>
#include <span>
#include <utility>
#include <vector>

#include "core/base/TextLookup.h"
#include "core/platform/File.h"
#include "core/platform/LastError.h"
#include "core/platform/ProgramEnvironment.h"
#include "core/platform/TextNames.h"

namespace mailer::platform {

namespace {

struct Pipe {
    std::array<int, 2> ends{-1, -1};
    Pipe() = default;
    Pipe(const Pipe&) = delete;
    Pipe& operator=(const Pipe&) = delete;
    ~Pipe() {
        Close(0);
        Close(1);
    }
    bool Open() { return ::pipe2(ends.data(), O_CLOEXEC) == 0; }
    void Close(int end) {
        if (ends[end] >= 0) ::close(std::exchange(ends[end], -1));
    }
};

// Takes what is there; false at the end of the stream.
bool Take(int from, std::string& into, std::size_t limit) {
    char block[16384];
    const ssize_t got = ::read(from, block, sizeof block);
    if (got < 0) return errno == EINTR || errno == EAGAIN;
    into.append(block, std::min(static_cast<std::size_t>(got), limit - into.size()));
    return got > 0;
}

// The result points into the arguments.
std::vector<char*> MakeArgv(const std::filesystem::path& program, const std::vector<std::string>& arguments) {
    std::vector<char*> argv{const_cast<char*>(program.c_str())};
    for (const std::string& argument : arguments) argv.push_back(const_cast<char*>(argument.c_str()));
    argv.push_back(nullptr);
    return argv;
}

int ExitCodeOf(int status) { return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status); }

}

Result<ProcessResult> RunProcess(const std::filesystem::path& program,
                                 const std::vector<std::string>& arguments, const ProcessOptions& options) {
    Pipe in, out, err;
    if (!in.Open() || !out.Open() || !err.Open())
        return LastError(NamedText::SystemCannotStart, program.native());

    const std::vector<char*> argv = MakeArgv(program, arguments);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    if (options.inputFile.empty())
        posix_spawn_file_actions_adddup2(&actions, in.ends[0], 0);
    else
        posix_spawn_file_actions_addopen(&actions, 0, options.inputFile.c_str(), O_RDONLY, 0);
    posix_spawn_file_actions_adddup2(&actions, out.ends[1], 1);
    posix_spawn_file_actions_adddup2(&actions, err.ends[1], 2);
    pid_t child = 0;
    const int failure = ::posix_spawnp(&child, program.c_str(), &actions, nullptr, argv.data(),
                                       EnvironmentOfPrograms().data());
    posix_spawn_file_actions_destroy(&actions);
    if (failure != 0) return SystemError(FormatText(NamedText::SystemCannotStart, program.string()), failure);
    in.Close(0);
    out.Close(1);
    err.Close(1);
    ::fcntl(in.ends[1], F_SETFL, O_NONBLOCK);

    // A child that ends early must not end this process through a broken pipe.
    sigset_t brokenPipe, before;
    sigemptyset(&brokenPipe);
    sigaddset(&brokenPipe, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &brokenPipe, &before);

    Pipe wake; // ends the wait when a stop is asked for
    const bool canWake = wake.Open();
    const std::stop_callback onStop(options.stop, [&] {
        if (canWake && ::write(wake.ends[1], "", 1) < 0) return;
    });

    ProcessResult result;
    std::string_view input = options.input;
    const auto end = std::chrono::steady_clock::now() + options.limit;
    std::optional<Error> ended;
    Pipe life; // its first end is readable when the child has ended
    life.ends[0] = static_cast<int>(::syscall(SYS_pidfd_open, child, 0));
    while (out.ends[0] >= 0 || err.ends[0] >= 0 || life.ends[0] >= 0) {
        const bool silent = out.ends[0] < 0 && err.ends[0] < 0; // what it started may still write
        if (input.empty()) in.Close(1);
        const auto left =
            std::chrono::duration_cast<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        if (options.stop.stop_requested())
            ended = Error(ErrorKind::Cancelled, program.string() + " was stopped");
        if (left.count() <= 0) ended = Error(ErrorKind::TimedOut, program.string() + " took too long");
        if (ended) break;
        pollfd waiting[] = {{out.ends[0], POLLIN, 0},
                            {err.ends[0], POLLIN, 0},
                            {in.ends[1], POLLOUT, 0},
                            {wake.ends[0], POLLIN, 0},
                            {silent ? life.ends[0] : -1, POLLIN, 0}};
        if (::poll(waiting, 5, static_cast<int>(std::min<long long>(left.count(), 60'000))) < 0 &&
            errno != EINTR)
            break;
        if (waiting[0].revents && !Take(out.ends[0], result.output, options.maxOutput)) out.Close(0);
        if (waiting[1].revents && !Take(err.ends[0], result.errors, options.maxOutput)) err.Close(0);
        if (waiting[4].revents) life.Close(0);
        if (waiting[2].revents) {
            const ssize_t put = ::write(in.ends[1], input.data(), input.size());
            if (put >= 0)
                input.remove_prefix(static_cast<std::size_t>(put));
            else if (errno != EAGAIN && errno != EINTR)
                input = {}; // it reads no more
        }
    }
    if (ended) ::kill(child, SIGKILL);
    int status = 0;
    while (::waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    const timespec now{};
    while (sigtimedwait(&brokenPipe, nullptr, &now) > 0) {
    }
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    if (ended) return *ended;
    result.exitCode = ExitCodeOf(status);
    return result;
}

Result<int> StartDetached(const std::filesystem::path& program, const std::vector<std::string>& arguments,
                          const std::filesystem::path& inputFile) {
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, 0, inputFile.empty() ? "/dev/null" : inputFile.c_str(),
                                     O_RDONLY, 0);
    posix_spawn_file_actions_addopen(&actions, 1, "/dev/null", O_WRONLY, 0);
    posix_spawn_file_actions_adddup2(&actions, 1, 2);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID);
    pid_t child = 0;
    const int failure = ::posix_spawnp(&child, program.c_str(), &actions, &attributes,
                                       MakeArgv(program, arguments).data(), EnvironmentOfPrograms().data());
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
    if (failure != 0) return SystemError(FormatText(NamedText::SystemCannotStart, program.string()), failure);
    return child;
}

std::optional<int> WaitForProcess(int process, std::stop_token stop) {
    Pipe wake;
    const bool canWake = wake.Open();
    const std::stop_callback onStop(stop, [&] { wake.Close(1); });
    Pipe life; // Its first end is readable when the child has ended. Older kernels cannot provide it.
    life.ends[0] = static_cast<int>(::syscall(SYS_pidfd_open, process, 0));
    constexpr int kPollMs = 200;
    for (int status = 0;;) {
        const pid_t ended = ::waitpid(process, &status, WNOHANG);
        if (ended > 0) return ExitCodeOf(status);
        if (ended < 0 || stop.stop_requested()) return std::nullopt;
        pollfd waiting[] = {{wake.ends[0], POLLIN, 0}, {life.ends[0], POLLIN, 0}};
        ::poll(waiting, 2, canWake && life.ends[0] >= 0 ? -1 : kPollMs);
    }
}

Status RunDetached(const std::filesystem::path& program, const std::vector<std::string>& arguments,
                   const std::filesystem::path& inputFile, std::stop_token stop) {
    const Result<int> process = StartDetached(program, arguments, inputFile);
    if (!process) return process.error();
    WaitForProcess(*process, stop);
    return {};
}

namespace {

struct AddressRange {
    std::uintptr_t base = 0, start = 0, end = 0;
};

AddressRange RangeOf(void* library) {
    link_map* map = nullptr;
    if (::dlinfo(library, RTLD_DI_LINKMAP, &map) != 0 || !map) return {};
    AddressRange range{.base = map->l_addr};
    ::dl_iterate_phdr(
        [](dl_phdr_info* info, std::size_t, void* data) {
            auto& found = *static_cast<AddressRange*>(data);
            if (info->dlpi_addr != found.base) return 0;
            for (const ElfW(Phdr) & part : std::span(info->dlpi_phdr, info->dlpi_phnum)) {
                if (part.p_type != PT_LOAD) continue;
                const std::uintptr_t start = info->dlpi_addr + part.p_vaddr;
                found.start = found.start ? std::min(found.start, start) : start;
                found.end = std::max(found.end, start + part.p_memsz);
            }
            return 1;
        },
        &range);
    return range;
}

// Not memcpy, which a sanitizer would stop at the gaps between the library's variables.
__attribute__((no_sanitize("address"), no_sanitize("thread"))) void CopyWords(std::uintptr_t from, void* to,
                                                                              std::size_t size) {
    const auto* source = reinterpret_cast<const volatile std::uint64_t*>(from);
    auto* target = static_cast<volatile std::uint64_t*>(to);
    for (std::size_t i = 0; i < size / sizeof *target; ++i) target[i] = source[i];
}

// Replaces the pages of a library, which the system reads from its file when they are first used, by copies
// in memory. Otherwise a new version that is copied over the file would change or remove the code that is
// running. Where the system forbids that, the library works as usual.
void DetachFromFile(void* library, const std::string& name) {
    const AddressRange range = RangeOf(library);
    // An empty file in memory gives the copies a name, by which a crash report shows whose code it was.
    constexpr std::size_t kRounding = 128 * 1024; // Segments begin and end at pages.
    int named = ::memfd_create(name.c_str(), MFD_CLOEXEC);
    if (named >= 0 && ::ftruncate(named, off_t(range.end - range.start + kRounding)) != 0)
        ::close(std::exchange(named, -1));
    std::vector<std::string> lines; // Replacing pages changes the list.
    std::ifstream maps("/proc/self/maps");
    for (std::string line; std::getline(maps, line);) lines.push_back(line);
    for (const std::string& line : lines) {
        std::uintptr_t start = 0, end = 0;
        char access[5] = {};
        unsigned long inode = 0;
        if (std::sscanf(line.c_str(), "%" SCNxPTR "-%" SCNxPTR " %4s %*s %*s %lu", &start, &end, access,
                        &inode) != 4 ||
            inode == 0 || end <= range.start || start >= range.end || access[0] != 'r')
            continue;
        const std::size_t size = end - start;
        void* copy = ::mmap(nullptr, size, PROT_READ | PROT_WRITE,
                            MAP_PRIVATE | (named < 0 ? MAP_ANONYMOUS : 0), named, 0);
        if (copy == MAP_FAILED) continue;
        CopyWords(start, copy, size);
        const int protection =
            PROT_READ | (access[1] == 'w' ? PROT_WRITE : 0) | (access[2] == 'x' ? PROT_EXEC : 0);
        if (::mprotect(copy, size, protection) != 0 ||
            ::mremap(copy, size, size, MREMAP_MAYMOVE | MREMAP_FIXED, reinterpret_cast<void*>(start)) ==
                MAP_FAILED)
            ::munmap(copy, size);
    }
    if (named >= 0) ::close(named);
}

}

Result<DynamicLibrary> DynamicLibrary::Load(const std::filesystem::path& path) {
    // Other threads may be using a library that is loaded already.
    void* const loaded = ::dlopen(path.c_str(), RTLD_LAZY | RTLD_NOLOAD);
    if (loaded) ::dlclose(loaded);
    void* handle = ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!handle)
        return Error(ErrorKind::NotFound, FormatText(NamedText::SystemCannotLoadLibrary, ::dlerror()));
    if (!loaded) DetachFromFile(handle, path.filename().string());
    return DynamicLibrary(handle);
}

DynamicLibrary::DynamicLibrary(DynamicLibrary&& other) noexcept
    : handle_(std::exchange(other.handle_, nullptr)) {}

DynamicLibrary& DynamicLibrary::operator=(DynamicLibrary&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
}

DynamicLibrary::~DynamicLibrary() {
    if (handle_) ::dlclose(handle_);
}

void* DynamicLibrary::FindSymbol(const char* name) const { return ::dlsym(handle_, name); }

}
