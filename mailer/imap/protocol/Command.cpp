#include "imap/protocol/Command.h"

#include <algorithm>
#include <cstdio>

#include "core/Ascii.h"
#include "message/rfc822/HeaderDate.h"

namespace mailer::imap {

TImapRfcCommand& TImapRfcCommand::Raw(std::string_view text) {
    (pieces_.back().text += ' ') += text;
    return *this;
}

TImapRfcCommand& TImapRfcCommand::String(std::string_view bytes) {
    if (std::ranges::any_of(bytes, [](unsigned char c) { return c < ' ' || c >= 0x7F; }))
        return Literal(std::make_shared<MemoryFile>(std::string(bytes)), 0, bytes.size());
    std::string& text = pieces_.back().text;
    text += " \"";
    for (const char c : bytes) {
        if (c == '"' || c == '\\') text += '\\';
        text += c;
    }
    text += '"';
    return *this;
}

TImapRfcCommand& TImapRfcCommand::Literal(std::shared_ptr<const ByteFile> file, std::uint64_t offset,
                                          std::uint64_t size) {
    pieces_.back() = {pieces_.back().text + ' ', std::move(file), offset, size};
    pieces_.emplace_back();
    return *this;
}

TImapRfcCommand& TImapRfcCommand::Criteria(std::string_view text) {
    pieces_.back().text += ' ';
    for (std::size_t end; (end = text.find("}\r\n")) != text.npos;) {
        const std::size_t open = text.rfind('{', end);
        if (open == text.npos) break; // The line break makes the connection refuse the command.
        const auto size = ParseInteger<std::size_t>(text.substr(open + 1, end - open - 1));
        if (!size || *size > text.size() - end - 3) break;
        pieces_.back() = {pieces_.back().text + std::string(text.substr(0, open)),
                          std::make_shared<MemoryFile>(std::string(text.substr(end + 3, *size))), 0, *size};
        pieces_.emplace_back();
        text.remove_prefix(end + 3 + *size);
    }
    pieces_.back().text += text;
    return *this;
}

std::string UnixUtcTimeToImapDateTime(std::chrono::sys_seconds time) {
    const auto day = std::chrono::floor<std::chrono::days>(time);
    const auto seconds = static_cast<int>((time - day).count());
    char text[32];
    std::snprintf(text, sizeof text, " %02d:%02d:%02d +0000", seconds / 3600, seconds / 60 % 60,
                  seconds % 60);
    return FormatImapDate(day) + text;
}

}
