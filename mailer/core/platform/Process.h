#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Result.h"

namespace mailer::platform {

struct ProcessResult {
    int exitCode = 0; // 128 + n when signal n ended it
    std::string output;
    std::string errors;
};

struct ProcessOptions {
    std::string_view input; // the data for its standard input
    std::chrono::milliseconds limit =
        std::chrono::minutes(1);                   // after this it is killed; the result is TimedOut
    std::stop_token stop;                          // kills it; the result is Cancelled
    std::size_t maxOutput = std::size_t{64} << 20; // limit for each output stream
    std::filesystem::path inputFile = {};          // if set, its standard input in place of `input`
};

// Runs a program with exactly these arguments, without a shell, and waits for its end.
Result<ProcessResult> RunProcess(const std::filesystem::path& program,
                                 const std::vector<std::string>& arguments,
                                 const ProcessOptions& options = {});

// Starts a program in a session of its own and discards its output, so that it can outlive this process.
// `inputFile` is its standard input and may be empty. Returns its id, which must be passed to WaitForProcess.
Result<int> StartDetached(const std::filesystem::path& program, const std::vector<std::string>& arguments,
                          const std::filesystem::path& inputFile = {});
// Returns the exit code, or nothing if `stop` is requested first; a stop leaves the program running.
std::optional<int> WaitForProcess(int process, std::stop_token stop);
// Calls the two functions above.
Status RunDetached(const std::filesystem::path& program, const std::vector<std::string>& arguments,
                   const std::filesystem::path& inputFile, std::stop_token stop);

// A library loaded at run time; closed with its object.
class DynamicLibrary {
public:
    static Result<DynamicLibrary> Load(const std::filesystem::path& path);
    DynamicLibrary(DynamicLibrary&& other) noexcept;
    DynamicLibrary& operator=(DynamicLibrary&& other) noexcept;
    ~DynamicLibrary();

    // Returns null if the library has no such function.
    template <class Function>
    Function* Find(const char* name) const {
        return reinterpret_cast<Function*>(FindSymbol(name));
    }

private:
    explicit DynamicLibrary(void* handle) : handle_(handle) {}
    void* FindSymbol(const char* name) const;
    void* handle_;
};

}
