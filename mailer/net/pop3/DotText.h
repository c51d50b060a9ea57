#pragma once

#include <string_view>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "net/Connection.h"

namespace mailer::net {

// Takes the dots away that a server has put before lines, up to the line that is a single dot. Only CR LF
// ends a line here, so no stray line end within a message can end it.
class DotFilter {
public:
    // Null throws the text away.
    explicit DotFilter(OutputStream* target) : target_(target) {}

    // Takes bytes, cut anywhere, until the text has ended, and says how many.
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

// Reads such a text from the connection.
Status ReadDotText(Connection& connection, OutputStream* target);

}
