#include "support/net/ServerProcess.h"

#include <fcntl.h>
#include <grp.h>
#include <netinet/in.h>
#include <pwd.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstddef>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <utility>

#include "core/Ascii.h"
#include "support/WaitUntil.h"

extern char** environ;

namespace mailer::net::testing {

namespace fs = std::filesystem;

namespace {

sockaddr_in Loopback(std::uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(port);
    return address;
}

bool Answers(std::uint16_t port) {
    const int probe = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in address = Loopback(port);
    const bool connected = ::connect(probe, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    ::close(probe);
    return connected;
}

}

// Programs are built into build/PRESET/tests or build/PRESET/bench.
fs::path SourceFolder() {
    if (const char* source = std::getenv("MAILER_SOURCE")) return source;
    return fs::canonical(fs::canonical("/proc/self/exe").parent_path() / "../../..");
}

fs::path UnpackedServer(std::string_view name) { return SourceFolder() / "build/servers" / name; }

bool IsServerAvailable(std::string_view name) { return fs::exists(UnpackedServer(name) / "ready"); }

std::uint16_t FreePort() {
    // Below the range from which the system takes ports for outgoing connections and for port 0, and reserved
    // among test programs by a socket name that the system frees when this process ends.
    constexpr int kFirst = 10'000, kCount = 20'000;
    static std::atomic<int> next = ::getpid() * 16;
    for (int tries = 0; tries < kCount; ++tries) {
        const auto port = static_cast<std::uint16_t>(kFirst + next++ % kCount);
        const int reservation = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_un name{.sun_family = AF_UNIX};
        const int length = std::snprintf(name.sun_path + 1, sizeof name.sun_path - 1, "test-port-%d", port);
        const auto size = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + length);
        if (::bind(reservation, reinterpret_cast<sockaddr*>(&name), size) == 0) {
            const int probe = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
            const sockaddr_in address = Loopback(port);
            const bool isFree =
                ::bind(probe, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
            ::close(probe);
            if (isFree) return port; // the reservation stays open
        }
        ::close(reservation);
    }
    throw std::runtime_error("no loopback port is free");
}

ServerAccount GetServerAccount() {
    const passwd* user = ::getuid() == 0 ? ::getpwnam("nobody") : ::getpwuid(::getuid());
    if (!user) throw std::runtime_error("there is no user that the servers could run as");
    const group* const group = ::getgrgid(user->pw_gid);
    return {user->pw_name, group ? group->gr_name : std::to_string(user->pw_gid), user->pw_uid, user->pw_gid};
}

void GiveToServerAccount(const fs::path& path) {
    if (::getuid() != 0) return;
    static const ServerAccount account = GetServerAccount();
    if (::lchown(path.c_str(), account.uid, account.gid) != 0)
        throw std::runtime_error("cannot change the owner of " + path.string());
    if (fs::is_directory(fs::symlink_status(path)))
        for (const auto& entry : fs::directory_iterator(path)) GiveToServerAccount(entry.path());
}

fs::path MakeServerFolder() {
    // Not below the folder of root's session, which the servers could not enter.
    std::string name = (fs::temp_directory_path() / "velora-servers-XXXXXX").string();
    if (!::mkdtemp(name.data())) throw std::runtime_error("no temporary folder for the servers");
    return name;
}

std::string FillServerConfiguration(std::string text, const fs::path& folder) {
    const ServerAccount account = GetServerAccount();
    const std::pair<const char*, std::string> values[] = {
        {"@FOLDER@", folder.string()},
        {"@USER@", account.user},
        {"@GROUP@", account.group},
        {"@UID@", std::to_string(account.uid)},
        {"@GID@", std::to_string(account.gid)},
    };
    for (const auto& [place, value] : values) text = ReplaceAll(std::move(text), place, value);
    return text;
}

ServerProcess::ServerProcess(std::string_view server, std::vector<std::string> command, const fs::path& log)
    : log_(log) {
    if (!IsServerAvailable(server))
        throw std::runtime_error(std::string(server) + " is not unpacked; run scripts/servers.sh");
    command.insert(command.begin(), {SourceFolder() / "scripts/with-server.sh", UnpackedServer(server)});
    Start(std::move(command));
}

ServerProcess::ServerProcess(std::vector<std::string> script, const fs::path& log) : log_(log) {
    // A "python3" from PATH may be a slow wrapper.
    script.insert(script.begin(), {"/usr/bin/setpriv", "--pdeathsig", "TERM", "/usr/bin/python3"});
    Start(std::move(script));
}

void ServerProcess::Start(std::vector<std::string> command) {
    std::vector<char*> words;
    for (std::string& word : command) words.push_back(word.data());
    words.push_back(nullptr);

    posix_spawn_file_actions_t actions;
    ::posix_spawn_file_actions_init(&actions);
    ::posix_spawn_file_actions_addopen(&actions, 0, "/dev/null", O_RDONLY, 0);
    ::posix_spawn_file_actions_addopen(&actions, 1, log_.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0644);
    ::posix_spawn_file_actions_adddup2(&actions, 1, 2);
    const int error = ::posix_spawn(&process_, words[0], &actions, nullptr, words.data(), environ);
    ::posix_spawn_file_actions_destroy(&actions);
    if (error) throw std::runtime_error(command[0] + ": " + std::strerror(error));
}

ServerProcess::~ServerProcess() {
    if (process_ == 0) return;
    ::kill(process_, SIGTERM);
    Wait();
}

int ServerProcess::Wait() {
    int status = 0;
    if (process_ == 0 || ::waitpid(std::exchange(process_, 0), &status, 0) < 0) return -1;
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

void ServerProcess::WaitForPort(std::uint16_t port) {
    const auto settled = [&] {
        if (process_ != 0 && ::waitpid(process_, nullptr, WNOHANG) == process_) process_ = 0;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return process_ == 0 || Answers(port);
    };
    if (WaitUntil(settled) && process_ != 0) return;
    std::ostringstream logs;
    for (const auto& entry : fs::directory_iterator(log_.parent_path()))
        if (entry.path().extension() == ".log" && entry.file_size() > 0)
            logs << std::ifstream(entry.path()).rdbuf();
    throw std::runtime_error("a server does not start:\n" + logs.str());
}

}
