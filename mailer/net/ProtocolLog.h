#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string_view>

#include "core/DataFiles.h"
#include "core/StoredFiles.h"
#include "core/base/Result.h"

namespace mailer::net {

// The trace of a conversation with a server, which a user switches on to find out why mail does not come.
// Only its owner can read the file. Whoever writes a line with a secret in it hands over a line without.
//
// Safe from any thread; several connections may write to the same file.
class ProtocolLog {
public:
    // What stands in the place of a secret.
    static constexpr std::string_view kSecret = "********";

    // Appends to the file. Null when it can't be opened: a missing log stops no mail.
    static std::shared_ptr<ProtocolLog> Open(const std::filesystem::path& file);
    ~ProtocolLog();

    void Client(std::string_view bytes) { Write('C', bytes); }
    void Server(std::string_view bytes) { Write('S', bytes); }

private:
    explicit ProtocolLog(int handle) : handle_(handle) {}
    // Each piece between line ends on a line of its own, with the time before it.
    void Write(char side, std::string_view bytes);

    int handle_;
};

// Where the account wants the trace of a protocol ("POP", "SMTP", "IMAP"); nothing when it wants none.
std::optional<std::filesystem::path> ProtocolLogFile(StoredFiles& files,
                                                     const std::filesystem::path& accountFolder,
                                                     std::string_view protocol, const PathMacros& macros);

}
