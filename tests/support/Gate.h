#pragma once

// For tests: a network connection that can be blocked.

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

#include <atomic>
#include <cstdint>
#include <stdexcept>

#include "core/platform/FileDescriptor.h"
#include "core/platform/Thread.h"

namespace mailer {

// Forwards a port on loopback to another one, one connection at a time, until the server has sent as many
// bytes as CloseAfter() allows.
class Gate {
public:
    explicit Gate(std::uint16_t target) : target_(target), listener_(::socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in place = At(0);
        socklen_t size = sizeof place;
        if (::bind(listener_.Get(), reinterpret_cast<sockaddr*>(&place), size) != 0 ||
            ::listen(listener_.Get(), 5) != 0 ||
            ::getsockname(listener_.Get(), reinterpret_cast<sockaddr*>(&place), &size) != 0)
            throw std::runtime_error("no port for a test");
        port_ = ntohs(place.sin_port);
        thread_ = platform::Thread("gate", [this](std::stop_token stop) {
            while (!stop.stop_requested())
                if (IsReady(listener_.Get())) Serve(stop);
        });
    }

    std::uint16_t Port() const { return port_; }
    void CloseAfter(std::int64_t bytes) { left_ = bytes; }
    void Open() { left_ = kOpen; }
    bool IsClosed() const { return left_ <= 0; }

private:
    static constexpr std::int64_t kOpen = std::int64_t{1} << 60;

    static sockaddr_in At(std::uint16_t port) {
        sockaddr_in place{};
        place.sin_family = AF_INET;
        place.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        place.sin_port = htons(port);
        return place;
    }
    static bool IsReady(int socket) {
        pollfd wait{socket, POLLIN, 0};
        return ::poll(&wait, 1, 20) > 0;
    }

    void Serve(const std::stop_token& stop) {
        const platform::FileDescriptor client(::accept(listener_.Get(), nullptr, nullptr));
        const platform::FileDescriptor server(::socket(AF_INET, SOCK_STREAM, 0));
        sockaddr_in place = At(target_);
        if (::connect(server.Get(), reinterpret_cast<sockaddr*>(&place), sizeof place) != 0) return;
        const auto pass = [](int from, int to) {
            char bytes[4096];
            const ssize_t got = ::recv(from, bytes, sizeof bytes, 0);
            return got > 0 && ::send(to, bytes, static_cast<std::size_t>(got), MSG_NOSIGNAL) == got ? got : 0;
        };
        while (!stop.stop_requested()) {
            pollfd waits[] = {{client.Get(), POLLIN, 0},
                              {IsClosed() ? -1 : server.Get(), POLLIN, 0}}; // -1 is passed over
            if (::poll(waits, 2, 20) <= 0) continue;
            if (waits[0].revents && pass(client.Get(), server.Get()) == 0) return;
            if (!waits[1].revents) continue;
            const ssize_t passed = pass(server.Get(), client.Get());
            if (passed == 0) return;
            left_ -= passed;
        }
    }

    const std::uint16_t target_;
    std::uint16_t port_ = 0;
    std::atomic<std::int64_t> left_ = kOpen;
    const platform::FileDescriptor listener_;
    platform::Thread thread_; // last: it uses everything above
};

}
