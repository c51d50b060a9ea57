#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/rfc822/Message.h"

// Splitting and joining of partial messages (message/partial, RFC 2046).
namespace mailer {

// One piece of a split message. Its text is read from the whole message on demand.
struct MessagePiece {
    std::string header; // Includes the empty line.
    TRFCMessage message;
    std::uint64_t offset = 0, size = 0; // The range of its text in the whole message.

    Status WriteTo(OutputStream& output) const;
};

// Splits a sendable message at line ends into pieces of at most `limit` bytes; only a longer line makes a
// larger piece. A message that fits is returned unchanged as one piece.
Result<std::vector<MessagePiece>> SplitMessage(const TRFCMessage& message, std::uint64_t limit);

struct PieceInfo {
    std::string id;
    int number = 0;
    int total = 0; // 0 if this piece does not state it.
};
// Returns nothing if the message is not message/partial.
std::optional<PieceInfo> PieceInfoOf(const TRFCMessage& message);

// Writes the original message from its pieces, given in any order. Returns NotFound if one is missing.
Status JoinMessages(const std::vector<TRFCMessage>& pieces, OutputStream& output);

}
