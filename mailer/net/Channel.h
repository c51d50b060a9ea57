#pragma once

#include <cstddef>
#include <memory>
#include <optional>

#include "core/base/Result.h"

namespace mailer::net {

// Moves bytes over a connected socket without ever waiting: as they are, or through TLS.
class Channel {
public:
    struct Outcome {
        enum Kind { Moved, WantsInput, WantsOutput, Closed, Failed } kind;
        std::size_t count = 0;
        std::optional<Error> error{}; // Set if it failed.
    };

    virtual ~Channel() = default;
    virtual Outcome TryRead(char* data, std::size_t size) = 0;
    virtual Outcome TryWrite(const char* data, std::size_t size) = 0;
    // Tells the other side, as far as that goes without waiting.
    virtual void Close() {}
};

class PlainChannel final : public Channel {
public:
    explicit PlainChannel(int socket) : socket_(socket) {}
    Outcome TryRead(char* data, std::size_t size) override;
    Outcome TryWrite(const char* data, std::size_t size) override;

private:
    int socket_;
};

}
