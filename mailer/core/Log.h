#pragma once

#include <exception>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace mailer {

// The central log "ex_log.txt" records program errors for developers. It never contains secrets or mail text.

// Sets the log file. Until then, lines go to standard error.
void SetLogFile(const std::filesystem::path& file);

// Appends one line: time, source tag and location, then the exception's class and text when there is one.
// Never throws and never fails visibly. Safe from any thread.
void LogError(std::string_view source, std::string_view location, const std::exception* exception = nullptr);

// Logs a start-up or shutdown step if EnableStartupTrace() was called.
void LogStartupTiming(std::string_view step);
void EnableStartupTrace();

// Queues a notice for the user, such as a damaged file that was moved aside. TakeNotices() returns and
// removes the queued notices, oldest first. Both are thread-safe.
void TellUser(std::string text);
std::vector<std::string> TakeNotices();
// Sets a callback that runs after each TellUser(), on the thread that called it.
void SetNoticeWakeUp(std::function<void()> wakeUp);

}
