#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "core/AccountEvents.h"
#include "core/StoredFiles.h"
#include "core/platform/Thread.h"

namespace mailer {

struct LogLine {
    LogMark mark = LogMark::None;
    std::string text; // time, category and message
    bool operator==(const LogLine&) const = default;
};

// Writes what PostLogEvent() tells about an account into the log in the account's folder, and keeps the last
// lines for the log window. One thread does it for all accounts; it sleeps while nothing happens.
class TLogThread {
public:
    // So many lines are kept at most; then the oldest go until kFewestLines are left.
    static constexpr std::size_t kMostLines = 210, kFewestLines = 190;

    // New lines of an account were written; `errors` tells whether one was an error. Called on the log
    // thread, which hands it on.
    using Listener = std::function<void(std::uint32_t account, bool errors)>;

    explicit TLogThread(StoredFiles& files, Listener listener = {});
    // Writes what is still waiting.
    ~TLogThread();

    // `account` is its number for this run. A log that outgrows the limit loses its oldest lines.
    void AddAccount(std::uint32_t account, const std::filesystem::path& folder, std::int32_t kilobytes);
    void SetLimit(std::uint32_t account, std::int32_t kilobytes);
    // Once it returns, nothing in the account's folder is touched any more. Waits for a write that goes on.
    void RemoveAccount(std::uint32_t account);

    // Oldest first.
    std::vector<LogLine> RecentLines(std::uint32_t account) const;

    // Reads a log backwards, as it was when Follow() was called. It may outlive the thread.
    class Reader {
    public:
        virtual ~Reader() = default;
        // Returns the whole lines, of about `bytes`, that precede those returned so far.
        virtual Result<std::string> ReadEarlier(std::size_t bytes) = 0;
        virtual bool IsAtStart() const = 0;
    };
    // Opens the account's log. While the reader exists, `onAppended` gets every later line, on the log
    // thread.
    Result<std::shared_ptr<Reader>> Follow(std::uint32_t account,
                                           std::function<void(const std::string& lines)> onAppended);
    // Deletes the account's log file.
    Status Clear(std::uint32_t account);

    // Waits until everything posted before is in the files.
    void Flush();

private:
    struct State;
    class FileReader;
    std::shared_ptr<State> state_; // shared with posting threads that are still in a call
    EventWatcher watcher_;
    platform::Thread thread_;
};

}
