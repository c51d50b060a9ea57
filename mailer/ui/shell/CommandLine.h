#pragma once

#include <filesystem>
#include <functional>
#include <stop_token>
#include <string_view>

#include "core/base/Result.h"

namespace mailer {

// The command-line parameter that is being run. Get it from Services::interfaces inside Feature::RunSwitch.
// Main thread only.
class CommandLine {
public:
    // Resolves a file name or file URL against the working folder of the start that gave the parameter.
    virtual std::filesystem::path ResolvePath(std::string_view name) const = 0;
    // Returns false if another process handed the parameter over. Standard input is then not the caller's.
    virtual bool IsFromThisStart() const = 0;
    // Reports that the switch failed. The text must not quote passwords.
    virtual void Fail(const Error& error) = 0;
    // Continues the switch on a worker thread; the next parameter waits for it. Call it at most once.
    virtual void Continue(std::function<Status(std::stop_token)> work) = 0;

protected:
    ~CommandLine() = default;
};

}
