#pragma once

#include <chrono>
#include <deque>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "core/platform/File.h"
#include "core/platform/Process.h"
#include "core/platform/ThreadGroup.h"

namespace mailer::filters {

// Splits a stored command line at spaces outside quotes. The quotes are removed, except those that belong to
// the parameters of a template macro.
std::vector<std::string> SplitCommandLine(std::string_view line);

// Turns one argument of a stored command line into what the program gets: "%1" becomes `messageFile`, and
// the rest goes through `expand`. What a macro yields never starts an option.
std::string ExpandArgument(std::string_view argument, const std::string& messageFile,
                           const std::function<std::string(std::string_view)>& expand);

// Runs the programs that rules start, directly and never through a shell. Safe from any thread.
class ExternalPrograms {
public:
    static constexpr std::size_t kMaxInBackground = 32; // further ones start when one of them ends
    static constexpr std::chrono::minutes kMaxWait{30};
    static constexpr std::chrono::seconds kLongWait{1};
    static constexpr std::size_t kMaxOutput = std::size_t{256} << 20;

    struct Command {
        std::filesystem::path program;
        std::vector<std::string> arguments;
        std::optional<platform::PrivateFolder> folder; // holds the message until the program has ended
        std::filesystem::path inputFile;               // its standard input; may be empty
    };

    // Returns at once. `onError` is called on another thread if the program cannot be started.
    void Start(Command command, std::function<void(const Error&)> onError);

    // Waits for the program. `onLongWait` is called on this thread if it still runs after kLongWait.
    static Result<platform::ProcessResult> Run(const Command& command, bool keepOutput, std::stop_token stop,
                                               const std::function<void()>& onLongWait);

    // Ends the programs that still run.
    void Stop() { threads_.Stop(); }

private:
    void Serve(std::stop_token stop);

    std::mutex mutex_; // Guards waiting_ and running_.
    std::deque<std::pair<Command, std::function<void(const Error&)>>> waiting_;
    std::size_t running_ = 0;
    platform::ThreadGroup threads_; // Last, because its threads use the other members.
};

}
