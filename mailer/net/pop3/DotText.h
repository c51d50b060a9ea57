#pragma once

#include <string_view>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "net/Connection.h"

namespace mailer::net {

// Removes dot-stuffing from a multi-line reply, up to the line that is a single dot. Only CR LF ends a line,
// so a stray CR or LF in a message cannot end the reply.
class DotFilter {
public:
    // A null target discards the text.
    explicit DotFilter(OutputStream* target) : target_(target) {}

    // Consumes bytes, split at any point, up to the end of the reply. Returns how many it consumed.
    Result<std::size_t> Feed(std::string_view bytes);
    bool Ended() const { return ended_; }

private:
    enum class Place { LineStart, Dot, DotReturn, Line, Return };

    std::size_t SkipLine(std::string_view bytes, std::size_t at);
    Status Write(std::string_view bytes);

    OutputStream* target_;
    Place place_ = Place::LineStart;
    bool ended_ = false;
};

// Reads a multi-line reply from the connection into `target`, which may be null.
Status ReadDotText(Connection& connection, OutputStream* target);

}
