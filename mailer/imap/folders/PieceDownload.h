#pragma once

#include <functional>
#include <memory>
#include <string>

#include "imap/session/ImapConnection.h"

namespace mailer::imap {

// Fetches a message, or one part of it, in pieces that take about a second each. So a slow line serves other
// tasks too, and a download goes on where it was when the connection was lost.
class PieceDownload {
public:
    // `section` is the number of a part, such as "2.1", or empty for the whole message.
    explicit PieceDownload(std::string section) : section_(std::move(section)) {}

    // Called after each piece with the size so far and the whole size, which is 0 if it is unknown. Returns
    // whether to go on.
    using Progress = std::function<bool(std::uint64_t done, std::uint64_t total)>;
    // Returns true once everything has arrived, and false if `progress` has stopped it. Call it again then,
    // or on a new connection after an error.
    Result<bool> Continue(TImapThread& connection, Uid uid, const Progress& progress);
    const std::shared_ptr<ByteFile>& File() const { return file_; }

private:
    Status Append(const ByteFile& piece);

    const std::string section_;
    std::shared_ptr<ByteFile> file_;
    std::uint64_t size_ = 0, total_ = 0, nextPiece_ = 32 * 1024;
    bool wasShort_ = false;  // The last piece was smaller than what was asked for.
    bool hasBroken_ = false; // The connection was lost during a piece.
};

}
