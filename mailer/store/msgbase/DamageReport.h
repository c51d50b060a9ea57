#pragma once

#include <filesystem>
#include <functional>
#include <string>

namespace mailer {

// Receives the data file of a folder in which damaged messages were just found, and a text for the user. It
// is called on any thread, with the folder locked, so it must not open the folder.
using DamageReporter = std::function<void(const std::filesystem::path& dataFile, std::string text)>;
// Without a reporter, the text becomes a notice; see TellUser().
void SetDamageReporter(DamageReporter reporter);

// Notes that messages of a base are damaged or lost. The path is absolute. Any thread.
void NoteLostMessages(const std::filesystem::path& dataFile);
// Returns whether that was noted since the last call.
bool TakeLostMessages(const std::filesystem::path& dataFile);

}
