#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/base/Result.h"
#include "core/platform/File.h"
#include "core/platform/Thread.h"

namespace mailer {

// One program for one data folder. The first start holds a lock in the folder until the last data file is
// closed; a later one hands its command line over, through a socket that only this user can open, and ends.
class SingleInstance {
public:
    // More than a long mailto: link or a hundred file names need.
    static constexpr std::size_t kMaxLines = 1 << 20;

    enum class Outcome {
        First,      // this program goes on, and holds the lock
        HandedOver, // the lines reached the running program
    };

    explicit SingleInstance(const std::filesystem::path& dataFolder);
    ~SingleInstance();
    SingleInstance(const SingleInstance&) = delete;
    SingleInstance& operator=(const SingleInstance&) = delete;

    // A running program that is just ending is waited for, and this one goes on as the first. An error when
    // the lock is held but nobody answers within `patience`.
    Result<Outcome> Enter(const std::vector<std::string>& lines,
                          std::chrono::milliseconds patience = std::chrono::seconds(30));

    // The first program listens until Close(); each start's lines come in one call, on a thread of this
    // object.
    Status Listen(std::function<void(std::vector<std::string>)> receiver);
    // Takes no more lines; the lock stays until the object goes.
    void Close();

private:
    bool HandOver(const std::vector<std::string>& lines);
    void Serve(std::stop_token stop);

    std::filesystem::path lockFile_, socketFile_;
    std::optional<platform::FileLock> lock_;
    std::function<void(std::vector<std::string>)> receiver_;
    int listener_ = -1;
    int wake_[2] = {-1, -1};
    platform::Thread thread_;
};

}
