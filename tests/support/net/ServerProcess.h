#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

// Real servers for tests and benchmarks, run from the packages that scripts/servers.sh has unpacked.
namespace mailer::net::testing {

// Returns the top folder of the repository.
std::filesystem::path SourceFolder();
// Returns the folder into which a server of tests/servers.txt is unpacked.
std::filesystem::path UnpackedServer(std::string_view name);
bool IsServerAvailable(std::string_view name);

// Skips the test if the server is unavailable, or fails it if MAILER_REQUIRE_SERVERS is set, as in CI.
#define MAILER_NEEDS_SERVER(name)                                                         \
    if (!::mailer::net::testing::IsServerAvailable(name)) {                               \
        if (std::getenv("MAILER_REQUIRE_SERVERS")) FAIL() << name << " is not available"; \
        GTEST_SKIP() << name << " is not available; scripts/servers.sh says why";         \
    }                                                                                     \
    static_assert(true)

// Returns an unused loopback port, which no other test program gets as long as this one runs.
std::uint16_t FreePort();

// The account that servers run as: the current user, or nobody if that is root.
struct ServerAccount {
    std::string user, group;
    unsigned uid, gid;
};
ServerAccount GetServerAccount();
// Makes that account the owner of a file, or of a folder and its contents.
void GiveToServerAccount(const std::filesystem::path& path);
// Creates a temporary folder for a server's files. The caller removes it.
std::filesystem::path MakeServerFolder();
// Replaces @FOLDER@, and @USER@, @GROUP@, @UID@ and @GID@ with those of the servers' account.
std::string FillServerConfiguration(std::string text, const std::filesystem::path& folder);

// One running server program. It is terminated by the destructor, or when the thread that started it ends.
// The constructors and WaitForPort throw std::runtime_error.
class ServerProcess {
public:
    // Starts a program of an unpacked server. `command` uses the paths of the installed package, such as
    // /usr/sbin/dovecot, and must stay in the foreground. Its output is appended to `log`.
    ServerProcess(std::string_view server, std::vector<std::string> command,
                  const std::filesystem::path& log);
    // Starts a server that is a Python script, with its arguments.
    ServerProcess(std::vector<std::string> script, const std::filesystem::path& log);
    ServerProcess(const ServerProcess&) = delete;
    ~ServerProcess();

    // Waits until the port accepts connections. The exception quotes every *.log file beside `log`.
    void WaitForPort(std::uint16_t port);
    // Waits for the program to end and returns its exit code.
    int Wait();

private:
    void Start(std::vector<std::string> command);

    int process_ = 0;
    std::filesystem::path log_;
};

}
