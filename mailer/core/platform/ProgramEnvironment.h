#pragma once

#include <string>
#include <vector>

namespace mailer::platform {

// Sets a variable for the programs that this one starts, while this process keeps its own value. Call it
// before any program is started.
void SetForPrograms(std::string name, std::string value);

// Returns the environment for posix_spawn(), and keeps the files that are open here from the program.
std::vector<char*> EnvironmentOfPrograms();

// The same for programs that a library starts by itself: while this exists, the process has their variables.
// Main thread only.
class InProgramEnvironment {
public:
    InProgramEnvironment();
    InProgramEnvironment(const InProgramEnvironment&) = delete;
    ~InProgramEnvironment();

private:
    std::vector<std::string> own_; // "NAME=value"
};

}
