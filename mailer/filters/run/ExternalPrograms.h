#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "core/platform/Process.h"
#include "core/platform/ThreadGroup.h"
#include "message/content/AttachmentFiles.h"

namespace mailer::filters {

// Splits a stored command line at spaces outside quotes. The quotes are removed, except those that belong to
// the parameters of a template macro.
std::vector<std::string> SplitCommandLine(std::string_view line);

// Turns one argument of a stored command line into what the program gets: "%1" becomes `messageFile`, and
// the rest goes through `expand`. What a macro yields never starts an option.
std::string ExpandArgument(std::string_view argument, const std::string& messageFile,
                           const std::function<std::string(std::string_view)>& expand);

// Returns true if a program would run the word at `index`, or a part of it, as a command or script: after
// "-c" and "-e", in the script of an interpreter, and in every argument of "ssh".
bool IsScript(const std::vector<std::string>& words, std::size_t index);

// Runs the programs that rules start, directly and never through a shell. Safe from any thread.
class ExternalPrograms {
public:
    // The limit for each program. Further calls of it start when an earlier one ends.
    static constexpr std::size_t kMaxInBackground = 32;
    static constexpr std::chrono::minutes kMaxWait{30};
    static constexpr std::chrono::seconds kLongWait{1};
    static constexpr std::size_t kMaxOutput = std::size_t{256} << 20;

    struct Command {
        std::filesystem::path program;
        std::vector<std::string> arguments;
        std::shared_ptr<const std::filesystem::path> messageFile; // see MakeMessageFile
        std::filesystem::path inputFile;                          // its standard input; may be empty
    };

    // Returns a new file name in a private folder. The file is removed with the last copy of the result, or
    // after a crash at the next start.
    Result<std::shared_ptr<const std::filesystem::path>> MakeMessageFile();

    // Waits only until the program has started, which can take long if it is on a share whose server is away;
    // see Run for `onLongWait`. If too many of the same kind still run, it starts later, and `onError` is
    // called on any thread if that fails.
    Status Start(
        Command command, std::function<void(const Error&)> onError,
        const std::function<void()>& onLongWait = [] {});

    // Waits for the program. `onLongWait` is called on this thread if that takes longer than kLongWait.
    static Result<platform::ProcessResult> Run(const Command& command, bool keepOutput, std::stop_token stop,
                                               const std::function<void()>& onLongWait);

    // Gives the programs in the background a few seconds to end, and then starts all that still wait. Those
    // that still run afterwards are left running and keep their message files until the next start.
    void Stop();

private:
    struct Call {
        Command command;
        std::function<void(const Error&)> onError;
    };
    struct Queue {
        std::deque<Call> waiting;
        std::size_t running = 0;
    };
    void Serve(const std::filesystem::path& program, std::stop_token stop);

    std::mutex mutex_; // Guards the next five members.
    std::shared_ptr<TemporaryCopies> copies_;
    std::uint64_t fileCount_ = 0;
    std::map<std::filesystem::path, Queue> queues_; // only of the programs that run
    std::chrono::steady_clock::time_point lastStart_;
    std::condition_variable ended_;
    platform::ThreadGroup threads_; // Last, because its threads use the other members.
};

}
