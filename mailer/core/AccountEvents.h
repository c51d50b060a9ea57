#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <variant>
#include <vector>

namespace mailer {

// Account events, consumed by the account log and by windows that show progress.

enum class LogCategory : int {
    Any = 0,
    User = 1,
    Send = 2,
    Fetch = 3,
    Filter = 4,
    AntiVirus = 5,
    Imap = 7,
    Http = 8
};
enum class LogLevel : int { Error = 1, Warning = 2, Information = 4 };
// The first character of a log line, which makes errors and sent or received mail easy to spot.
enum class LogMark : char { None = ' ', Error = '!', Sent = '<', Received = '>' };

struct TLogEvent {
    std::chrono::sys_seconds time;
    std::uint32_t account = 0; // the account's run-time number; 0 for none
    std::string accountName;
    std::uint32_t task = 0; // the network job it belongs to; 0 when none
    LogLevel level = LogLevel::Information;
    LogCategory category = LogCategory::User;
    std::string text;             // translated; never contains secrets
    LogMark mark = LogMark::None; // errors are flagged automatically
};

// The prefix of a category in the account log: "FETCH - ".
std::string_view CategoryPrefix(LogCategory category);

struct EventFilter {
    std::uint32_t account = 0; // 0: all
    std::uint32_t task = 0;
    LogCategory category = LogCategory::Any;
};

// A subscription that ends when this object is destroyed. A callback already running on another thread is not
// interrupted.
class EventWatcher {
public:
    EventWatcher() = default;
    explicit EventWatcher(std::shared_ptr<void> entry) : entry_(std::move(entry)) {}

private:
    std::shared_ptr<void> entry_;
};

// The callback runs on the posting thread. It must return quickly and must own everything it uses.
[[nodiscard]] EventWatcher WatchEvents(EventFilter filter, std::function<void(const TLogEvent&)> callback);
void PostLogEvent(const TLogEvent& event);

}
