#pragma once

#include <atomic>
#include <filesystem>
#include <string>
#include <vector>

#include "platform/File.h"
#include "platform/Thread.h"

namespace mailer {

// Another program that shows or edits a temporary file. The file and the private folder around it are gone
// when this object is; the program is ended then, should it still run.
class TExternalProc {
public:
    // Begins at once. The arguments go to the program as they are, the file's path after them.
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
