#include "core/startup/PasswordFile.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>

#include "core/Log.h"
#include "core/Texts.h"
#include "core/platform/FileDescriptor.h"
#include "core/startup/TextNames.h"

namespace mailer {

Result<std::string> ReadPasswordFile(const std::string& name) {
    constexpr std::size_t kLongestPassword = 4096;
    constexpr int kPatienceMs = 5000;
    const Error unreadable(FormatText(NamedText::PasswordFileUnreadable, name));
    const bool isInput = name == "-";
    const platform::FileDescriptor file(isInput ? ::fcntl(STDIN_FILENO, F_DUPFD_CLOEXEC, 0)
                                                : ::open(name.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat status{};
    if (::fstat(file.Get(), &status) != 0) return unreadable;
    if (!isInput && (status.st_uid != ::geteuid() || (status.st_mode & (S_IRWXG | S_IRWXO)) != 0))
        return Error(ErrorKind::Refused, FormatText(NamedText::PasswordFileNotPrivate, name));

    std::string password;
    password.reserve(kLongestPassword); // Reallocation would leave copies in memory.
    pollfd input{file.Get(), POLLIN, 0};
    for (char c; password.size() < kLongestPassword; password += c)
        if (::poll(&input, 1, kPatienceMs) != 1 || ::read(file.Get(), &c, 1) != 1 || c == '\n') break;
    if (password.empty()) return unreadable;
    return password;
}

void WarnOfVisiblePassword(std::string_view alternative) {
    const std::string text = FormatText(NamedText::PasswordOnCommandLine, alternative);
    std::fprintf(stderr, "%s\n", text.c_str());
    LogError("Start", text);
}

}
