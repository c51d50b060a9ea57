#include "core/startup/LocalSocket.h"

#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "crypto/Hash.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

constexpr timeval kSocketPatience{5, 0};

// A folder for sockets that belongs to this user alone; empty if another user has created it first.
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

}

fs::path SocketFileOf(const fs::path& dataFolder) {
    std::error_code ignored;
    const std::string name = fs::weakly_canonical(dataFolder, ignored).string();
    const fs::path folder = SocketFolder();
    if (folder.empty()) return {};
    return folder / crypto::LowerHex(crypto::Hash(crypto::HashKind::Sha256, name)).substr(0, 32);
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

}
