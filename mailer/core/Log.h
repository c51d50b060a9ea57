#pragma once

#include <exception>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace mailer {

// The central log "ex_log.txt": faults of the program, for those who mend them. Secrets and mail texts never
// go in.

// Where the log stands from now on; until it is set, lines go to standard error.
void SetLogFile(const std::filesystem::path& file);

// Appends one line: time, source tag and location, then the exception's class and text when there is one.
// Never throws and never fails visibly. Safe from any thread.
void LogError(std::string_view source, std::string_view location, const std::exception* exception = nullptr);

// One line for a step of start or shutdown, written only after EnableStartupTrace().
void LogStartupTiming(std::string_view step);
void EnableStartupTrace();

// Something that the user must hear: a damaged file was put aside, a setting could not be stored. Kept until
// the windows take it; TakeNotices() gives and forgets the texts, oldest first.
void TellUser(std::string text);
std::vector<std::string> TakeNotices();
// Called, on the telling thread, after each new text.
void SetNoticeWakeUp(std::function<void()> wakeUp);

}
