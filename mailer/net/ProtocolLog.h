#pragma once

#include <atomic>
#include <filesystem>
#include <memory>
#include <optional>
#include <string_view>

#include "core/DataFiles.h"
#include "core/StoredFiles.h"
#include "core/base/Result.h"

namespace mailer::net {

// An optional trace of the conversation with a server. Only the file's owner can read it. Callers must mask
// secrets before they log a line.
//
// It is thread-safe, and several connections may write to the same file.
class ProtocolLog {
public:
    // The text that replaces a secret.
    static constexpr std::string_view kSecret = "********";

    // `Dated` is for sessions that may last for days: each line has the date, too, and an empty line
    // separates the connections.
    enum class Style { Timed, Dated };

    // Opens the file for appending. Returns null on failure, because a missing log must not stop the mail.
    static std::shared_ptr<ProtocolLog> Open(const std::filesystem::path& file, Style style = Style::Timed);
    ~ProtocolLog();

    void Client(std::string_view bytes) { Write('C', bytes); }
    void Server(std::string_view bytes) { Write('S', bytes); }
    // Logs an errno value.
    void SocketError(int number);

private:
    ProtocolLog(int handle, Style style) : handle_(handle), style_(style) {}
    // Writes each line separately, prefixed with the time.
    void Write(char side, std::string_view bytes);

    const int handle_;
    const Style style_;
    std::atomic<bool> hasWritten_ = false;
};

// Returns the account's log file for a protocol ("POP", "SMTP", "IMAP"), or nothing if logging is off.
std::optional<std::filesystem::path> ProtocolLogFile(StoredFiles& files,
                                                     const std::filesystem::path& accountFolder,
                                                     std::string_view protocol, const PathMacros& macros);

}
