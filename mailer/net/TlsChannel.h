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
    std::string host; // sent to the server, and what its certificate must be made for
    std::filesystem::path authorityFile;
    bool oldVersions = false;
    std::shared_ptr<Trust> trust;
    std::function<void(LogLevel, std::string)> tell; // lines for the account log
};

// The client's side of TLS over a connected socket: versions 1.2 and 1.3, the server's certificate checked
// before a byte of the application goes either way.
class TlsChannel final : public Channel {
public:
    // The handshake. `silence` bounds each wait for the server, not a person's answer to the trust question.
    static Result<std::unique_ptr<TlsChannel>> Open(int socket, TlsOptions options, Waiter& waiter,
                                                    std::chrono::milliseconds silence);
    ~TlsChannel() override;

    Outcome TryRead(char* data, std::size_t size) override;
    Outcome TryWrite(const char* data, std::size_t size) override;
    void Close() override;

private:
    TlsChannel(int socket, TlsOptions options) : socket_(socket), options_(std::move(options)) {}
    Status Prepare();
    Status Shake(Waiter& waiter, std::chrono::milliseconds silence);
    Status WhyFailed(const std::string& reason);
    Outcome OutcomeOf(int result, std::size_t moved);

    static int Verify(X509_STORE_CTX* context, void* self);
    bool Accepts(X509_STORE_CTX* context);
    static void OnEvent(const SSL* ssl, int where, int value);

    int socket_;
    TlsOptions options_;
    SSL* ssl_ = nullptr;
    std::string refusal_;       // why the certificate was refused
    int serverAlert_ = -1;      // the last fatal one that came
    int systemError_ = 0;       // of the socket
    bool socketClosed_ = false; // without the goodbye of TLS
    friend struct SocketBio;
};

}
