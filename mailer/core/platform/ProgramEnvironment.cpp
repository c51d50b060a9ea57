#include "core/platform/ProgramEnvironment.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <string_view>

namespace mailer::platform {
namespace {

// As "NAME=value".
std::vector<std::string>& Changed() {
    static std::vector<std::string> changed;
    return changed;
}

std::string_view NameIn(std::string_view entry) { return entry.substr(0, entry.find('=')); }

void Set(const std::string& entry) {
    const std::string name(NameIn(entry));
    ::setenv(name.c_str(), entry.c_str() + name.size() + 1, 1);
}

// Qt WebEngine opens its sockets without O_CLOEXEC. A browser or viewer that inherited them would keep the
// engine's processes, and the mail in their memory, alive after the end of this one.
void CloseFilesOnExec() { ::close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC); }

}

void SetForPrograms(std::string name, std::string value) {
    std::erase_if(Changed(), [&](const std::string& entry) { return NameIn(entry) == name; });
    Changed().push_back(std::move(name) + "=" + value);
}

std::vector<char*> EnvironmentOfPrograms() {
    CloseFilesOnExec();
    std::vector<char*> entries;
    const auto isChanged = [](const char* entry) {
        return std::ranges::any_of(Changed(),
                                   [&](const auto& each) { return NameIn(each) == NameIn(entry); });
    };
    for (char** entry = environ; entry && *entry; ++entry)
        if (!isChanged(*entry)) entries.push_back(*entry);
    for (std::string& entry : Changed()) entries.push_back(entry.data());
    entries.push_back(nullptr);
    return entries;
}

InProgramEnvironment::InProgramEnvironment() {
    CloseFilesOnExec();
    for (const std::string& entry : Changed()) {
        const std::string name(NameIn(entry));
        const char* own = std::getenv(name.c_str());
        own_.push_back(name + "=" + (own ? own : ""));
        Set(entry);
    }
}

InProgramEnvironment::~InProgramEnvironment() {
    for (const std::string& entry : own_) Set(entry);
}

}
