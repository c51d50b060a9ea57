#include "net/Connect.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

namespace mailer::net {

using platform::FileDescriptor;
using std::chrono::milliseconds;
using std::chrono::steady_clock;

namespace {

// Makes the system notice a dead peer, and keeps routers from forgetting an idle connection.
void EnableKeepAlive(int socket) {
    const int on = 1, idleSeconds = 120, intervalSeconds = 30;
    // Also for what is being sent: a server may take minutes to answer an upload, but its system confirms it.
    const unsigned silenceMs = 180'000;
    ::setsockopt(socket, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
    ::setsockopt(socket, IPPROTO_TCP, TCP_KEEPIDLE, &idleSeconds, sizeof idleSeconds);
    ::setsockopt(socket, IPPROTO_TCP, TCP_KEEPINTVL, &intervalSeconds, sizeof intervalSeconds);
    ::setsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &silenceMs, sizeof silenceMs);
}

// The attempts under way to the addresses of one host.
class Race {
public:
    Race(const std::vector<Address>& addresses, ConnectTimes times, Waiter& waiter, ConnectWatcher& watcher)
        : addresses_(addresses), times_(times), waiter_(waiter), watcher_(watcher) {}

    Result<FileDescriptor> Run() {
        for (;;) {
            const bool waiting = next_ < addresses_.size();
            if (waiting && (runners_.empty() || steady_clock::now() >= nextStart_)) {
                Start();
            } else if (runners_.empty()) {
                return error_;
            } else if (const auto end = WaitForRunners(); end == Waiter::End::Aborted) {
                return AbortError();
            }
            if (winner_.Get() >= 0) return std::move(winner_);
        }
    }

private:
    struct Runner {
        FileDescriptor socket;
        std::size_t index;
        steady_clock::time_point end;
    };

    void Start() {
        const std::size_t index = next_++;
        const Address& address = addresses_[index];
        watcher_.OnConnecting(address, index);
        nextStart_ = steady_clock::now() + times_.headStart;
        FileDescriptor socket(
            ::socket(address.Family(), SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_TCP));
        if (socket.Get() >= 0) {
            const int on = 1; // commands are gathered here, not by the system
            ::setsockopt(socket.Get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
            EnableKeepAlive(socket.Get());
            if (::connect(socket.Get(), address.Get(), address.length) == 0) {
                winner_ = std::move(socket);
                return;
            }
        }
        if (socket.Get() < 0 || errno != EINPROGRESS)
            Fail(index, errno);
        else
            runners_.push_back({std::move(socket), index, steady_clock::now() + times_.silence});
    }

    Waiter::End WaitForRunners() {
        auto until = next_ < addresses_.size() ? nextStart_ : steady_clock::time_point::max();
        std::vector<pollfd> sockets;
        for (const Runner& runner : runners_) {
            sockets.push_back({runner.socket.Get(), POLLOUT, 0});
            until = std::min(until, runner.end);
        }
        const auto wait = std::chrono::ceil<milliseconds>(until - steady_clock::now());
        const auto end = waiter_.Wait(sockets, std::max(wait, milliseconds(0)));
        if (end == Waiter::End::Aborted) return end;
        for (std::size_t i = runners_.size(); i-- > 0 && winner_.Get() < 0;) {
            if (sockets[i].revents)
                Finish(i);
            else if (steady_clock::now() >= runners_[i].end)
                Drop(i, ETIMEDOUT);
        }
        return end;
    }

    void Finish(std::size_t runner) {
        int error = 0;
        socklen_t size = sizeof error;
        ::getsockopt(runners_[runner].socket.Get(), SOL_SOCKET, SO_ERROR, &error, &size);
        if (error)
            Drop(runner, error);
        else
            winner_ = std::move(runners_[runner].socket);
    }

    void Drop(std::size_t runner, int error) {
        const std::size_t index = runners_[runner].index;
        runners_.erase(runners_.begin() + static_cast<std::ptrdiff_t>(runner));
        Fail(index, error);
    }

    void Fail(std::size_t index, int error) {
        error_ = SocketError(error);
        nextStart_ = {}; // the next one need not wait any longer
        watcher_.OnConnectFailed(addresses_[index], index, next_ < addresses_.size());
    }

    const std::vector<Address>& addresses_;
    const ConnectTimes times_;
    Waiter& waiter_;
    ConnectWatcher& watcher_;
    std::size_t next_ = 0;
    steady_clock::time_point nextStart_{};
    std::vector<Runner> runners_;
    FileDescriptor winner_;
    Error error_{std::strerror(EADDRNOTAVAIL)};
};

}

Result<FileDescriptor> ConnectToAny(const std::vector<Address>& addresses, ConnectTimes times, Waiter& waiter,
                                    ConnectWatcher& watcher) {
    return Race(addresses, times, waiter, watcher).Run();
}

}
