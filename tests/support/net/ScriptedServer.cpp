#include "support/net/ScriptedServer.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <mutex>
#include <stdexcept>
#include <thread>

#include "core/Ascii.h"

namespace mailer::net::testing {

namespace {

bool Matches(std::string_view pattern, std::string_view text) {
    const std::size_t star = pattern.find('*');
    if (star == pattern.npos) return pattern == text;
    if (text.substr(0, star) != pattern.substr(0, star)) return false;
    for (std::size_t at = star; at <= text.size(); ++at)
        if (Matches(pattern.substr(star + 1), text.substr(at))) return true;
    return false;
}

std::string Unescape(std::string_view text) {
    std::string bytes;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '\\' || i + 1 == text.size()) {
            bytes += text[i];
            continue;
        }
        const char c = text[++i];
        bytes += c == 'r' ? '\r' : c == 'n' ? '\n' : c == '0' ? '\0' : c;
    }
    return bytes;
}

SSL_CTX* ContextFor(const Identity& identity) {
    SSL_CTX* context = SSL_CTX_new(TLS_server_method());
    BIO* text = BIO_new_mem_buf(identity.certificate.data(), static_cast<int>(identity.certificate.size()));
    X509* certificate = PEM_read_bio_X509(text, nullptr, nullptr, nullptr);
    BIO_free(text);
    text = BIO_new_mem_buf(identity.key.data(), static_cast<int>(identity.key.size()));
    EVP_PKEY* key = PEM_read_bio_PrivateKey(text, nullptr, nullptr, nullptr);
    BIO_free(text);
    SSL_CTX_use_certificate(context, certificate);
    SSL_CTX_use_PrivateKey(context, key);
    X509_free(certificate);
    EVP_PKEY_free(key);
    return context;
}

// One connection and the script that is played on it.
class Player {
public:
    Player(int socket, SSL_CTX* context) : socket_(socket), context_(context) {}
    ~Player() { SSL_free(ssl_); }

    std::string Play(std::string_view script) {
        int number = 0;
        for (const std::string_view raw : SplitLines(script)) {
            ++number;
            std::string_view line = raw;
            while (line.starts_with(' ')) line.remove_prefix(1);
            if (line.empty()) continue;
            if (line == "CLOSE" || line == "CUT") return End(line == "CUT");
            if (line == "ALERT") return SendAlert();
            const std::string problem = Step(line);
            if (!problem.empty())
                return "line " + std::to_string(number) + " (" + std::string(line) + "): " + problem;
        }
        std::string more;
        return ReadLine(more) ? "behind the script: got \"" + more + "\"" : "";
    }

private:
    std::string Step(std::string_view line) {
        const std::string_view text = line.size() > 3 ? line.substr(3) : "";
        if (line.starts_with("S:")) return Send(std::string(text) + "\r\n");
        if (line.starts_with("S-")) return Send(Unescape(text));
        if (line.starts_with("C-")) return Skip(std::stoul(std::string(text)));
        if (line == "TLS") return StartTls();
        std::string got;
        if (line == "SILENCE") {
            while (ReadLine(got)) continue;
            return "";
        }
        if (!line.starts_with("C:")) return "this is no line of a script";
        if (!ReadLine(got)) return "the client has gone";
        return Matches(text, got) ? "" : "got \"" + got + "\"";
    }

    std::string StartTls() {
        ssl_ = SSL_new(context_);
        SSL_set_fd(ssl_, socket_);
        // Many tests expect the client to refuse the certificate. The next line of the script checks it.
        if (SSL_accept(ssl_) != 1) ERR_clear_error();
        return "";
    }

    std::string End(bool cut) {
        if (cut) {
            const linger now{1, 0};
            ::setsockopt(socket_, SOL_SOCKET, SO_LINGER, &now, sizeof now);
        } else if (ssl_) {
            SSL_shutdown(ssl_);
        }
        return "";
    }

    // The library sends an alert only after input that it cannot read.
    std::string SendAlert() {
        static constexpr char kNoRecord[] = "This is not a record of TLS.";
        SSL_set0_rbio(ssl_, BIO_new_mem_buf(kNoRecord, sizeof kNoRecord));
        char none;
        const bool hasFailed = SSL_read(ssl_, &none, 1) <= 0;
        ERR_clear_error();
        return hasFailed ? "" : "there was no error to report";
    }

    std::string Send(std::string_view bytes) {
        while (!bytes.empty()) {
            const auto sent = ssl_ ? SSL_write(ssl_, bytes.data(), static_cast<int>(bytes.size()))
                                   : ::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (sent <= 0) return "the client has gone";
            bytes.remove_prefix(static_cast<std::size_t>(sent));
        }
        return "";
    }

    bool Fill() {
        char block[16384];
        const auto got = ssl_ ? SSL_read(ssl_, block, sizeof block) : ::recv(socket_, block, sizeof block, 0);
        if (got <= 0) return false;
        input_.append(block, static_cast<std::size_t>(got));
        return true;
    }

    bool ReadLine(std::string& line) {
        std::size_t end;
        while ((end = input_.find("\r\n")) == input_.npos)
            if (!Fill()) return false;
        line = input_.substr(0, end);
        input_.erase(0, end + 2);
        return true;
    }

    std::string Skip(std::size_t count) {
        while (input_.size() < count)
            if (!Fill()) return "the client has gone";
        input_.erase(0, count);
        return "";
    }

    int socket_;
    SSL_CTX* context_;
    SSL* ssl_ = nullptr;
    std::string input_;
};

}

class ScriptedServer::Impl {
    static sockaddr_in Loopback(std::uint16_t port) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        address.sin_port = htons(port);
        return address;
    }

public:
    Impl(std::vector<std::string> scripts, Identity identity, int bufferSize)
        : scripts_(std::move(scripts)), sockets_(scripts_.size(), -1) {
        if (!identity.certificate.empty()) context_ = ContextFor(identity);
        listener_ = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        // The connections inherit these options.
        ::setsockopt(listener_, SOL_SOCKET, SO_RCVBUF, &bufferSize, sizeof bufferSize);
        ::setsockopt(listener_, SOL_SOCKET, SO_SNDBUF, &bufferSize, sizeof bufferSize);
        const int on = 1; // each line goes out at once
        ::setsockopt(listener_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        sockaddr_in address = Loopback(0);
        socklen_t size = sizeof address;
        if (::bind(listener_, reinterpret_cast<sockaddr*>(&address), size) != 0 ||
            ::listen(listener_, 16) != 0)
            throw std::runtime_error("no port on loopback");
        ::getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
        port_ = ntohs(address.sin_port);
        accepting_ = std::thread([this] { Accept(); });
    }

    ~Impl() {
        ::shutdown(listener_, SHUT_RDWR);
        {
            const std::lock_guard lock(mutex_);
            stopped_ = true;
            for (const int socket : sockets_)
                if (socket >= 0) ::shutdown(socket, SHUT_RDWR);
        }
        Join();
        ::close(listener_);
        SSL_CTX_free(context_);
    }

    // Connections are accepted in their order, so once the server has accepted one of its own, none of the
    // client's is left.
    void StopAccepting() {
        const int last = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_in address = Loopback(0);
        socklen_t size = sizeof address;
        ::bind(last, reinterpret_cast<sockaddr*>(&address), size);
        ::getsockname(last, reinterpret_cast<sockaddr*>(&address), &size);
        lastPort_ = address.sin_port;
        address = Loopback(port_);
        ::connect(last, reinterpret_cast<sockaddr*>(&address), size);
        if (accepting_.joinable()) accepting_.join();
        ::close(last);
    }

    void Join() {
        if (accepting_.joinable()) accepting_.join();
        for (std::thread& player : players_)
            if (player.joinable()) player.join();
    }

    std::string problem_; // read after Join()
    std::uint16_t port_ = 0;

private:
    void Accept() {
        for (std::size_t i = 0; i < scripts_.size(); ++i) {
            sockaddr_in peer{};
            socklen_t size = sizeof peer;
            const int socket = ::accept4(listener_, reinterpret_cast<sockaddr*>(&peer), &size, SOCK_CLOEXEC);
            if (socket < 0) return;
            const std::lock_guard lock(mutex_);
            if (peer.sin_port == lastPort_) {
                ::close(socket);
                problem_ += "connection " + std::to_string(i + 1) + " never came\n";
                return;
            }
            if (stopped_) ::shutdown(socket, SHUT_RDWR);
            sockets_[i] = socket;
            players_.emplace_back([this, i, socket] { Play(i, socket); });
        }
    }

    void Play(std::size_t index, int socket) {
        sigset_t pipe;
        sigemptyset(&pipe);
        sigaddset(&pipe, SIGPIPE);
        ::pthread_sigmask(SIG_BLOCK, &pipe, nullptr); // OpenSSL may write to a closed connection
        const std::string problem = Player(socket, context_).Play(scripts_[index]);
        const std::lock_guard lock(mutex_);
        if (!problem.empty()) problem_ += "connection " + std::to_string(index + 1) + ", " + problem + "\n";
        sockets_[index] = -1;
        ::close(socket);
    }

    const std::vector<std::string> scripts_;
    SSL_CTX* context_ = nullptr;
    int listener_ = -1;
    std::atomic<std::uint16_t> lastPort_ = 0; // in network order
    std::mutex mutex_;                        // guards the sockets and the problem
    std::vector<int> sockets_;
    bool stopped_ = false;
    std::thread accepting_;
    std::vector<std::thread> players_; // made by the accepting thread, joined after it
};

ScriptedServer::ScriptedServer(std::vector<std::string> scripts, Identity identity, int bufferSize)
    : impl_(std::make_unique<Impl>(std::move(scripts), std::move(identity), bufferSize)) {}

ScriptedServer::~ScriptedServer() = default;

std::uint16_t ScriptedServer::Port() const { return impl_->port_; }

std::string ScriptedServer::Problem() {
    impl_->StopAccepting();
    impl_->Join();
    return impl_->problem_;
}

}
