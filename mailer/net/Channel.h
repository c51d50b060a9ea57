#pragma once

#include <cstddef>
#include <memory>
#include <optional>

#include "core/base/Result.h"

namespace mailer::net {

// Non-blocking I/O on a connected socket, either plain or through TLS.
class Channel {
public:
    struct Outcome {
        enum Kind { Moved, WantsInput, WantsOutput, Closed, Failed } kind;
        std::size_t count = 0;
        std::optional<Error> error{}; // Set if it failed.
        int systemError = 0;          // The errno value, if the socket reported one.
    };

    virtual ~Channel() = default;
    virtual Outcome TryRead(char* data, std::size_t size) = 0;
    virtual Outcome TryWrite(const char* data, std::size_t size) = 0;
    // Notifies the peer if that is possible without blocking.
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
