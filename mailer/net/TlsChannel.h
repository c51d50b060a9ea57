#pragma once

#include <openssl/ssl.h>

#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>

#include "core/AccountEvents.h"
#include "net/Channel.h"
#include "net/Trust.h"
#include "net/Wait.h"

namespace mailer::net {

struct TlsOptions {
    std::string host; // Sent to the server, and matched against its certificate.
    std::filesystem::path authorityFile;
    bool oldVersions = false;
    std::shared_ptr<Trust> trust;
    std::function<void(LogLevel, std::string)> log; // Receives lines for the account log.
};

// The client side of TLS on a connected socket. The server's certificate is checked before any application
// data is exchanged.
class TlsChannel final : public Channel {
public:
    // Performs the handshake. `silence` limits each wait for the server, but not the wait for the user's
    // answer.
    static Result<std::unique_ptr<TlsChannel>> Open(int socket, TlsOptions options, Waiter& waiter,
                                                    std::chrono::milliseconds silence);
    ~TlsChannel() override;

    Outcome TryRead(char* data, std::size_t size) override;
    Outcome TryWrite(const char* data, std::size_t size) override;
    void Close() override;

private:
    TlsChannel(int socket, TlsOptions options) : socket_(socket), options_(std::move(options)) {}
    Status Prepare();
    Status Handshake(Waiter& waiter, std::chrono::milliseconds silence);
    Status FailureReason(const std::string& reason);
    Outcome OutcomeOf(int result, std::size_t moved);

    static int Verify(X509_STORE_CTX* context, void* self);
    bool Accepts(X509_STORE_CTX* context);
    static void OnEvent(const SSL* ssl, int where, int value);
    static void OnRecord(int sent, int version, int type, const void* data, std::size_t size, SSL* ssl,
                         void*);

    int socket_;
    TlsOptions options_;
    SSL* ssl_ = nullptr;
    std::string refusal_;           // Why the certificate was refused.
    int serverAlert_ = -1;          // The last fatal alert received.
    int systemError_ = 0;           // The socket's errno value.
    bool socketClosed_ = false;     // The peer has closed the socket.
    bool failedInProtocol_ = false; // The error text already says that TLS failed.
    int serverVersion_ = 0;         // From the first record received.
    friend struct SocketBio;
};

}
