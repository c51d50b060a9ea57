#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Streams.h"

namespace mailer::imap {

// A command without its tag. Each call appends a space and one argument:
//
//     TImapRfcCommand("UID COPY").Raw(set).String(mailbox)
class TImapRfcCommand {
public:
    // A line of the command and the literal that follows it, if any.
    struct Piece {
        std::string text;
        std::shared_ptr<const ByteFile> literal = {};
        std::uint64_t offset = 0, size = 0;
    };

    explicit TImapRfcCommand(std::string_view verb) : pieces_{{std::string(verb)}} {}

    // For text that this program composed, never for outside text.
    TImapRfcCommand& Raw(std::string_view text);
    // Sends any bytes: quoted if possible, otherwise as a literal.
    TImapRfcCommand& String(std::string_view bytes);
    TImapRfcCommand& Literal(std::shared_ptr<const ByteFile> file, std::uint64_t offset, std::uint64_t size);
    // For search criteria whose literals are written inline: "{n}", CR LF and n bytes.
    TImapRfcCommand& Criteria(std::string_view text);

    const std::vector<Piece>& Pieces() const { return pieces_; }

private:
    std::vector<Piece> pieces_;
};

// Returns a time in the form of APPEND, without quotes: " 4-May-2026 10:11:12 +0000".
std::string UnixUtcTimeToImapDateTime(std::chrono::sys_seconds time);

}
