#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <variant>
#include <vector>

namespace mailer {

// What happened on an account, for its log and for the windows that show work going on.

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
// What a line of the account log begins with, so that the eye finds mail that came and went.
enum class LogMark : char { None = ' ', Error = '!', Sent = '<', Received = '>' };

struct TLogEvent {
    std::chrono::sys_seconds time;
    std::uint32_t account = 0; // its number for this run; 0 when none is meant
    std::string accountName;
    std::uint32_t task = 0; // the network job it belongs to; 0 when none
    LogLevel level = LogLevel::Information;
    LogCategory category = LogCategory::User;
    std::string text;             // ready for people, without secrets
    LogMark mark = LogMark::None; // errors have theirs without this
};

// The prefix of a category in the account log: "FETCH - ".
std::string_view CategoryPrefix(LogCategory category);

struct EventFilter {
    std::uint32_t account = 0; // 0: all
    std::uint32_t task = 0;
    LogCategory category = LogCategory::Any;
};

// Ends the watching when it goes. A call that another thread has begun by then goes on.
class EventWatcher {
public:
    EventWatcher() = default;
    explicit EventWatcher(std::shared_ptr<void> entry) : entry_(std::move(entry)) {}

private:
    std::shared_ptr<void> entry_;
};

// The callback runs on the posting thread: it hands the event on and returns. It owns what it uses.
[[nodiscard]] EventWatcher WatchEvents(EventFilter filter, std::function<void(const TLogEvent&)> callback);
void PostLogEvent(const TLogEvent& event);

}
