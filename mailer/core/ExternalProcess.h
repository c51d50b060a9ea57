#pragma once

#include <atomic>
#include <filesystem>
#include <string>
#include <vector>

#include "core/platform/File.h"
#include "core/platform/Thread.h"

namespace mailer {

// An external program that shows or edits a temporary file. The destructor kills the program if it is still
// running, and removes the file and its folder.
class TExternalProc {
public:
    // Starts the program with the given arguments followed by the file's path.
    TExternalProc(std::filesystem::path program, std::vector<std::string> arguments,
                  platform::PrivateFolder folder, std::filesystem::path file);

    bool HasEnded() const { return ended_; }
    const std::filesystem::path& File() const { return file_; }

private:
    const platform::PrivateFolder folder_;
    const std::filesystem::path file_;
    std::atomic<bool> ended_ = false;
    platform::Thread thread_; // last: it uses everything above
};

}
