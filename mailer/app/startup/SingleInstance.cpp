#include "app/startup/SingleInstance.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "app/startup/TextNames.h"
#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/Texts.h"
#include "crypto/Hash.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

constexpr timeval kSocketPatience{5, 0};
constexpr char kTaken = '+';

// A folder for sockets that belongs to this user alone; empty when somebody else got there first.
fs::path SocketFolder() {
    const char* runtime = std::getenv("XDG_RUNTIME_DIR");
    const fs::path folder = runtime && *runtime ? fs::path(runtime) / "velora"
                                                : fs::path("/tmp") / ("velora-" + std::to_string(::getuid()));
    ::mkdir(folder.c_str(), 0700);
    struct stat info;
    const bool own = ::lstat(folder.c_str(), &info) == 0 && S_ISDIR(info.st_mode) &&
                     info.st_uid == ::getuid() && (info.st_mode & 077) == 0;
    return own ? folder : fs::path();
}

bool MakeAddress(const fs::path& path, sockaddr_un& address) {
    address = {};
    address.sun_family = AF_UNIX;
    if (path.empty() || path.string().size() >= sizeof address.sun_path) return false;
    std::memcpy(address.sun_path, path.c_str(), path.string().size());
    return true;
}

bool SendAll(int socket, std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t sent = ::send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent < 0 && errno == EINTR) continue;
        if (sent <= 0) return false;
        bytes.remove_prefix(static_cast<std::size_t>(sent));
    }
    return true;
}

bool ReceiveExactly(int socket, std::string& bytes, std::size_t size) {
    bytes.resize(size);
    for (std::size_t done = 0; done < size;) {
        const ssize_t got = ::recv(socket, bytes.data() + done, size - done, 0);
        if (got < 0 && errno == EINTR) continue;
        if (got <= 0) return false;
        done += static_cast<std::size_t>(got);
    }
    return true;
}

bool IsThisUser(int socket) {
    ucred peer{};
    socklen_t size = sizeof peer;
    return ::getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == ::getuid();
}

void LimitWaiting(int socket) {
    ::setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &kSocketPatience, sizeof kSocketPatience);
    ::setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &kSocketPatience, sizeof kSocketPatience);
}

// The total length, then each line with its own; nothing when they are too long.
std::string Pack(const std::vector<std::string>& lines) {
    std::string body;
    ByteWriter out(body);
    for (const std::string& line : lines) {
        out.U32(static_cast<std::uint32_t>(line.size()));
        out.Bytes(line);
    }
    if (body.size() > SingleInstance::kMaxLines) return {};
    std::string message;
    ByteWriter(message).U32(static_cast<std::uint32_t>(body.size()));
    return message + body;
}

bool ReceiveLines(int socket, std::vector<std::string>& lines) {
    std::string head, body;
    if (!ReceiveExactly(socket, head, 4)) return false;
    const std::uint32_t size = ByteReader(head).U32();
    if (size > SingleInstance::kMaxLines || !ReceiveExactly(socket, body, size)) return false;
    ByteReader in(body);
    while (in.Remaining() > 0) lines.emplace_back(in.Bytes(in.U32()));
    return in.Ok();
}

}

SingleInstance::SingleInstance(const fs::path& dataFolder) : lockFile_(dataFolder / "instance.lock") {
    std::error_code ignored;
    const std::string name = fs::weakly_canonical(dataFolder, ignored).string();
    const fs::path folder = SocketFolder();
    if (!folder.empty())
        socketFile_ = folder / crypto::LowerHex(crypto::Hash(crypto::HashKind::Sha256, name)).substr(0, 32);
}

SingleInstance::~SingleInstance() { Close(); }

Result<SingleInstance::Outcome> SingleInstance::Enter(const std::vector<std::string>& lines,
                                                      std::chrono::milliseconds patience) {
    if (auto made = platform::MakeFolders(lockFile_.parent_path()); !made) return made.error();
    const auto end = std::chrono::steady_clock::now() + patience;
    for (;;) {
        auto lock = platform::FileLock::Take(lockFile_);
        if (lock) {
            lock_.emplace(std::move(*lock));
            return Outcome::First;
        }
        if (lock.error().kind != ErrorKind::Busy) return lock.error();
        if (HandOver(lines)) return Outcome::HandedOver;
        if (std::chrono::steady_clock::now() >= end)
            return Error(ErrorKind::Busy,
                         FormatText(NamedText::InstanceDoesNotAnswer, lockFile_.parent_path().string()));
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
}

bool SingleInstance::HandOver(const std::vector<std::string>& lines) {
    sockaddr_un address;
    const std::string message = Pack(lines);
    if (message.empty() || !MakeAddress(socketFile_, address)) return false;
    const int socket = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (socket < 0) return false;
    LimitWaiting(socket);
    std::string answer;
    const bool taken = ::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
                       IsThisUser(socket) && SendAll(socket, message) && ReceiveExactly(socket, answer, 1) &&
                       answer[0] == kTaken;
    ::close(socket);
    return taken;
}

Status SingleInstance::Listen(std::function<void(std::vector<std::string>)> receiver) {
    sockaddr_un address;
    if (!MakeAddress(socketFile_, address))
        return Error("There is no private place for the socket of the command line");
    listener_ = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    ::unlink(socketFile_.c_str()); // left by a program that was ended by force; the lock is ours
    if (listener_ < 0 ||
        ::bind(listener_, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        ::listen(listener_, 16) != 0 || ::pipe2(wake_, O_CLOEXEC) != 0) {
        const int reason = errno;
        Close();
        return platform::SystemError("Cannot listen on " + socketFile_.string(), reason);
    }
    receiver_ = std::move(receiver);
    thread_ = platform::Thread("command line", [this](std::stop_token stop) { Serve(stop); });
    return {};
}

void SingleInstance::Serve(std::stop_token stop) {
    while (!stop.stop_requested()) {
        pollfd waiting[] = {{listener_, POLLIN, 0}, {wake_[0], POLLIN, 0}};
        if (::poll(waiting, 2, -1) < 0 && errno != EINTR) return;
        const int socket = ::accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
        if (socket < 0) continue;
        LimitWaiting(socket);
        std::vector<std::string> lines;
        if (IsThisUser(socket) && ReceiveLines(socket, lines)) {
            receiver_(std::move(lines));
            SendAll(socket, {&kTaken, 1});
        }
        ::close(socket);
    }
}

void SingleInstance::Close() {
    thread_.RequestStop();
    if (wake_[1] >= 0 && ::write(wake_[1], "", 1) < 0) return;
    thread_.Join();
    if (listener_ >= 0) ::unlink(socketFile_.c_str());
    for (int* handle : {&listener_, &wake_[0], &wake_[1]})
        if (*handle >= 0) ::close(std::exchange(*handle, -1));
}

}
