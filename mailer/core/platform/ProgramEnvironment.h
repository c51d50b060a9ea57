#pragma once

#include <string>
#include <vector>

namespace mailer::platform {

// Sets a variable for the programs that this one starts, while this process keeps its own value. Call it
// before any program is started.
void SetForPrograms(std::string name, std::string value);

// Returns the environment for posix_spawn().
std::vector<char*> EnvironmentOfPrograms();

// While this exists, the process itself has the variables of its programs, because some libraries start
// programs by themselves. Main thread only.
class InProgramEnvironment {
public:
    InProgramEnvironment();
    InProgramEnvironment(const InProgramEnvironment&) = delete;
    ~InProgramEnvironment();

private:
    std::vector<std::string> own_; // "NAME=value"
};

}
