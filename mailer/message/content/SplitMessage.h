#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/rfc822/Message.h"

// Messages that travel in several pieces (message/partial, RFC 2046).
namespace mailer {

// The stored flag of a queued message that is to be split if it is large.
inline constexpr std::uint32_t kSplitWanted = 1u << 12;

// One message of those that a large one was split into. Its text stays where it is.
struct MessagePiece {
    std::string header; // with the empty line
    TRFCMessage message;
    std::uint64_t offset = 0, size = 0; // of its text in the whole message

    Status WriteTo(OutputStream& output) const;
};

// Cuts a message in its sendable form into pieces of at most `limit` bytes each, at the ends of lines; only a
// longer line makes a larger piece. One that fits is a single piece, unchanged.
Result<std::vector<MessagePiece>> SplitMessage(const TRFCMessage& message, std::uint64_t limit);

struct PieceInfo {
    std::string id;
    int number = 0;
    int total = 0; // 0 when this piece doesn't say
};
// Nothing for a message that is no piece.
std::optional<PieceInfo> PieceInfoOf(const TRFCMessage& message);

// Writes the message that pieces with the same id were made from, whatever order they are in. An error of
// kind NotFound when one is missing.
Status JoinMessages(const std::vector<TRFCMessage>& pieces, OutputStream& output);

}
