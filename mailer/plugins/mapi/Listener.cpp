/*
 * Serves requests over a Unix socket, each framed as a 4-byte length and that many bytes. Listen
 * binds the socket and starts the thread of Accept, which starts a further thread for each
 * connection it takes. Serve then hands one payload after the other to the server and sends back
 * its answers. A stop request wakes the blocked threads by shutting their sockets down.
 */
#include "plugins/mapi/Listener.h"

#include <poll.h>
#include <sys/socket.h>

#include <cerrno>

#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/platform/File.h"
#include "core/startup/LocalSocket.h"
#include "plugins/mapi/Server.h"

namespace mailer::plugins::mapi {

namespace fs = std::filesystem;

namespace {

constexpr int kMaxConnections = 32;
// In bytes. 32 << 20 is 32 MiB, which bounds the memory for one payload.
constexpr std::uint32_t kSmallestRequest = 9, kLargestRequest = 32 << 20;

// Returns the caller's executable, or an empty string if the system does not show it.
std::string ProgramOf(int socket) {
    ucred peer{};
    socklen_t size = sizeof peer;
    if (::getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0) return {};
    std::error_code error;
    const fs::path program = fs::read_symlink("/proc/" + std::to_string(peer.pid) + "/exe", error);
    // An unreadable link gives the process number instead, such as "PID 4711". The result is empty
    // only if getsockopt fails, and Serve then ends at once.
    return error ? "PID " + std::to_string(peer.pid) : program.string();
}

// Shutting the socket down ends the wait.
void WaitForInput(int socket) {
    pollfd waiting{socket, POLLIN, 0};
    while (::poll(&waiting, 1, -1) < 0 && errno == EINTR) {
    }
}

}

fs::path MapiSocketOf(const fs::path& dataFolder) {
    fs::path file = SocketFileOf(dataFolder);
    return file.empty() ? file : file += ".mapi";
}

MapiListener::~MapiListener() {
    // The threads use the socket and the other members, so they must end first.
    threads_.Stop();
    if (socket_) ::unlink(file_.c_str());
}

Status MapiListener::Listen(const fs::path& socketFile) {
    sockaddr_un address;
    // The reason is a parameter so that errno is read before building the text can change it.
    const auto failure = [&](int reason) {
        return platform::SystemError("Cannot listen on " + socketFile.string(), reason);
    };
    if (!MakeAddress(socketFile, address)) return failure(ENAMETOOLONG);
    file_ = socketFile;
    ::unlink(file_.c_str()); // A crash may have left it.
    socket_.Reset(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!socket_ || ::bind(socket_.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        ::listen(socket_.Get(), kMaxConnections) != 0)
        return failure(errno);
    threads_.Start("mapi", [this](std::stop_token stop) { Accept(stop); });
    return {};
}

void MapiListener::Accept(std::stop_token stop) {
    // Shutting the listening socket down makes accept4 fail with an error that ends the loop.
    const std::stop_callback wake(stop, [this] { ::shutdown(socket_.Get(), SHUT_RDWR); });
    while (!stop.stop_requested()) {
        const auto socket = std::make_shared<platform::FileDescriptor>(
            ::accept4(socket_.Get(), nullptr, nullptr, SOCK_CLOEXEC));
        // These two errors concern a single call. Any other ends the listening.
        if (!*socket && errno != EINTR && errno != ECONNABORTED) return;
        // Going on releases the descriptor, which closes the connection of another user or of a
        // caller beyond the limit.
        if (!*socket || !IsThisUser(socket->Get()) || connections_ >= kMaxConnections) continue;
        // Counted here and not in the new thread, so that the next turn of the loop already sees
        // it.
        ++connections_;
        threads_.Start("mapi caller", [this, socket](std::stop_token callerStop) {
            Serve(socket->Get(), callerStop);
            // Closed before the count falls, so the count is never below the number of connections
            // being served.
            socket->Reset();
            --connections_;
        });
    }
}

void MapiListener::Serve(int socket, std::stop_token stop) {
    // The answer to a request that is under way can still be written.
    const std::stop_callback wake(stop, [socket] { ::shutdown(socket, SHUT_RD); });
    LimitWaiting(socket);
    const std::string program = ProgramOf(socket);
    for (std::string head, payload; !program.empty() && !stop.stop_requested();) {
        WaitForInput(socket);
        // A failed read gives 0, which the check for the smallest size refuses.
        const std::uint32_t size = ReceiveExactly(socket, head, 4) ? ByteReader(head).U32() : 0;
        if (size < kSmallestRequest || size > kLargestRequest || !ReceiveExactly(socket, payload, size))
            return;
        const std::string answer = server_.HandleMapiRequest(payload, program, stop);
        Wipe(payload); // It may hold a password.
        if (!SendAll(socket, answer)) return;
    }
}

}
