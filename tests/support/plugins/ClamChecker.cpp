// A virus checker for tests, and an example. It passes files to clamscan and cannot cure. Its configuration
// is the command, one word on each line; without one, every check fails.

#include <VeloraPlugin.h>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <sstream>
#include <string>
#include <vector>

using namespace kvx;

namespace {

std::vector<std::string> command;

// Returns the exit code, or -1.
int Run(std::vector<std::string> words, std::string& output) {
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    int ends[2], status = 0;
    if (pipe2(ends, O_CLOEXEC) != 0) return -1;
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, ends[1], STDOUT_FILENO);
    pid_t child = 0;
    const bool runs = posix_spawnp(&child, arguments[0], &actions, nullptr, arguments.data(), environ) == 0;
    posix_spawn_file_actions_destroy(&actions);
    close(ends[1]);
    char piece[512];
    for (ssize_t count; (count = read(ends[0], piece, sizeof piece)) > 0;)
        output.append(piece, std::size_t(count));
    close(ends[0]);
    return runs && waitpid(child, &status, 0) == child && WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

}

Int JAV_Initialize() {
    command.clear();
    return 0;
}

Int JAV_GetName(char* buffer, Int size) {
    const std::string name = "ClamAV";
    return Int(buffer ? name.copy(buffer, std::size_t(size)) : name.size());
}

Int JAV_SetCfgData(const void* data, Int length) {
    command.clear();
    std::istringstream lines(std::string(static_cast<const char*>(data), std::size_t(length)));
    for (std::string word; std::getline(lines, word);) command.push_back(word);
    return 0;
}

Int JAV_GetStatus() { return command.empty() ? 1 : 0; }
Int JAV_FileChecking() { return 0; }

Int JAV_CheckFile(const char* path, char* report) {
    if (command.empty()) return kCheckFailed;
    std::vector<std::string> words = command;
    words.insert(words.end(), {"--no-summary", "--", path});
    std::string output;
    const int code = Run(words, output);
    if (code != 1) return code == 0 ? kClean : kCheckFailed;
    std::snprintf(report, kReportSize, "%s",
                  output.substr(output.rfind(": ") + 1).c_str()); // "PATH: NAME FOUND"
    return kInfected;
}
