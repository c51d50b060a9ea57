#pragma once

#include <atomic>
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

// Another instance that has handed over its command line. It may wait until the last reference is released.
class Caller {
public:
    explicit Caller(int socket) : socket_(socket) {}
    ~Caller(); // reports success if its lines have begun and Fail() was not called
    Caller(const Caller&) = delete;
    Caller& operator=(const Caller&) = delete;

    // Call this before each of its lines. Returns false if it had stopped waiting before the first one: then
    // it has reported a failure, and a script may have changed the files.
    bool Begin();
    // Call this if one of its lines fails or is dropped. Any thread.
    void Fail() { hasFailed_ = true; }

private:
    const int socket_;
    bool hasBegun_ = false;
    std::atomic<bool> hasFailed_ = false;
};

// Ensures one running program per data folder. The first instance holds a lock in the folder until its last
// data file is closed. A later one passes its command line through a socket that only this user can open, and
// exits.
class SingleInstance {
public:
    // The running program may be asking for the master password, and nobody may be there.
    static constexpr std::chrono::minutes kLongestWait{10};
    // Large enough for a long mailto: link or a hundred file names.
    static constexpr std::size_t kMaxLines = 1 << 20;

    enum class Outcome {
        First,      // this instance continues and holds the lock
        HandedOver, // the lines reached the running program
        Failed,     // they did, but it has not carried all of them out in time, and drops those not begun
    };

    explicit SingleInstance(const std::filesystem::path& dataFolder);
    ~SingleInstance();
    SingleInstance(const SingleInstance&) = delete;
    SingleInstance& operator=(const SingleInstance&) = delete;

    // Waits for an instance that is shutting down, then continues as the first. Returns an error if the lock
    // is held but its holder does not answer within `patience`. If the lines use files, it returns only when
    // the running program is done with them, or after kLongestWait: a script may write the next person's file
    // under the same name.
    Result<Outcome> Enter(const std::vector<std::string>& lines,
                          std::chrono::milliseconds patience = std::chrono::seconds(30));

    // A network disk may not share locks between computers, so the lock file names the one that uses the
    // folder. Once this instance is the first, returns the name of another computer that has not closed the
    // folder, or an empty text.
    std::string OtherComputer() const;
    // Call this if the user wants to open the folder nevertheless.
    void TakeOver();

    // Listens for other instances until Close(). Each one's parameters arrive in one call, on a thread owned
    // by this object.
    using Receiver = std::function<void(std::vector<std::string>, std::shared_ptr<Caller>)>;
    Status Listen(Receiver receiver);
    // Stops listening. The lock is held until this object is destroyed.
    void Close();

private:
    // Returns nothing if no running program has taken the lines.
    static std::optional<Outcome> HandOver(const std::vector<std::string>& lines,
                                           const std::string& socketFile);
    void Serve(std::stop_token stop);
    void WriteLockFile() const;

    std::filesystem::path lockFile_, socketFile_;
    const std::string thisComputer_; // as it was called at the start; it may be renamed meanwhile
    std::string computer_;           // The second line of the lock file.
    std::optional<platform::PrivateFolder> folder_; // if there is no usual one for the socket
    std::optional<platform::FileLock> lock_;
    Receiver receiver_;
    int listener_ = -1;
    int wake_[2] = {-1, -1};
    platform::Thread thread_;
};

}
