/*
 * Appends the conversation to a file, each line stamped with the local time and the side that
 * spoke, and works out from the account's settings which file that is. Client, Server and
 * SocketError all end in Write, which builds its whole text first and needs no lock. The object
 * owns the descriptor from Open until its destructor closes it.
 */
#include "net/ProtocolLog.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <system_error>

#include "core/IniFile.h"
#include "core/LocalTime.h"

namespace mailer::net {

std::shared_ptr<ProtocolLog> ProtocolLog::Open(const std::filesystem::path& file, Style style) {
    // O_APPEND puts each write at the current end of the file, even if other connections have it
    // open too.
    const int handle = ::open(file.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600);
    if (handle < 0) return nullptr;
    ::fchmod(handle, 0600); // An existing file may have had other permissions.
    return std::shared_ptr<ProtocolLog>(new ProtocolLog(handle, style));
}

ProtocolLog::~ProtocolLog() { ::close(handle_); }

void ProtocolLog::SocketError(int number) {
    char code[48];
    // Error 111, for example, begins with `#111 (0x0000006f) `.
    std::snprintf(code, sizeof code, "#%d (0x%8.8x) ", number, static_cast<unsigned>(number));
    Server("!!! Socket error: " + (code + std::generic_category().message(number)));
}

void ProtocolLog::Write(char side, std::string_view bytes) {
    using namespace std::chrono;
    const LocalTime now = ToLocal(floor<seconds>(system_clock::now()));
    const auto time = now.sinceMidnight;
    char date[32] = "", prefix[64];
    if (style_ == Style::Dated)
        std::snprintf(date, sizeof date, "%04d-%02u-%02u ", static_cast<int>(now.date.year()),
                      static_cast<unsigned>(now.date.month()), static_cast<unsigned>(now.date.day()));
    std::snprintf(prefix, sizeof prefix, "\r\n[%s%02d:%02d:%02d]  %c: ", date,
                  static_cast<int>(time / hours(1)), static_cast<int>(time % hours(1) / minutes(1)),
                  static_cast<int>(time % minutes(1) / seconds(1)), side);
    std::string text;
    // A failed attempt to connect opens the file, but writes nothing.
    struct stat status{};
    // The exchange comes first, so only one Write per object can add the separator, even if
    // threads race for it.
    if (!hasWritten_.exchange(true) && style_ == Style::Dated && ::fstat(handle_, &status) == 0 &&
        status.st_size > 0)
        text = "\r\n";
    // Runs at least once, so empty input still gives a stamped line. `a\r\nb\r\n` gives two: a
    // line end at the very end adds no third. A lone \r also splits, a lone \n does not.
    do {
        const std::size_t end = bytes.find('\r');
        text += prefix;
        text += bytes.substr(0, end);
        bytes.remove_prefix(end == bytes.npos ? bytes.size() : end + 1);
        if (bytes.starts_with('\n')) bytes.remove_prefix(1);
    } while (!bytes.empty());
    // One call, so that connections that share the file do not mix their lines. A full disk stops no mail.
    [[maybe_unused]] const auto written = ::write(handle_, text.data(), text.size());
}

std::optional<std::filesystem::path> ProtocolLogFile(StoredFiles& files,
                                                     const std::filesystem::path& accountFolder,
                                                     std::string_view protocol, const PathMacros& macros) {
    const TBigIniFile settings(files, accountFolder / DataFiles::AccountProtocol.Name(files.Enciphered()));
    if (!settings.ReadBool(protocol, "Logging")) return std::nullopt;
    std::string path = settings.ReadString(protocol, "Log Relative");
    // Only IMAP has a default name. For other protocols a missing name means no log, even if
    // logging is on.
    if (path.empty()) path = settings.ReadString(protocol, "Log", protocol == "IMAP" ? "IMAP.log" : "");
    if (path.empty()) return std::nullopt;
    const bool onlyName = path.find_first_of("\\/") == path.npos;
    return onlyName ? accountFolder / path : macros.Expand(path);
}

}
