#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "core/AccountEvents.h"
#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "net/ProtocolLog.h"
#include "net/Trust.h"

namespace mailer::net {

// How a connection is encrypted. The numbers are stored.
enum class Security : std::int32_t { Plain = 0, StartTls = 1, Tls = 2 };

struct SocksProxy {
    std::string host;
    std::uint16_t port = 1080;
    int version = 4; // Any other value means 5.
    // Only version 5 uses a login, and only if the user name is not empty.
    std::string user;
    std::string password;
    bool operator==(const SocksProxy&) const = default;
};

// Receives a connection's log lines and status texts, on the connection's thread.
class ConnectionEvents {
public:
    virtual ~ConnectionEvents() = default;
    virtual void OnLogLine(LogLevel level, const std::string& text) = 0;

    // Reports the current step, for the progress display.
    virtual void OnStatus(const std::string& text) { (void)text; }

    // The server has greeted the client, and the login comes next.
    virtual void OnGreeted() {}

    // Logs a text as a single line, with control characters replaced by spaces.
    void LogLine(LogLevel level, std::string text);
};

// A value for ConnectionOptions::silence that never expires.
inline constexpr std::chrono::seconds kNoTimeout = std::chrono::years(100);

// In the program, start from MakeConnectionOptions, which applies the user's settings.
struct ConnectionOptions {
    std::string host;
    std::uint16_t port = 0;
    bool tls = false; // Use TLS from the start. Otherwise StartTls() may follow later.

    // A wait fails when no byte has moved in either direction for this long.
    std::chrono::milliseconds silence = std::chrono::seconds(60);
    std::optional<SocksProxy> proxy; // Not used for the local host.
    // Opening waits while the process has begun this many connections in the current second. 0 is no limit.
    int maxPerSecond = 0;

    std::filesystem::path authorityFile; // A PEM file that replaces the system's authorities.
    bool oldTlsVersions = false;         // Also accept TLS 1.0 and 1.1.
    std::shared_ptr<Trust> trust;        // If null, unknown certificates are refused.

    std::shared_ptr<ProtocolLog> log; // May be null.
    ConnectionEvents* events = nullptr;
    std::stop_token stop; // Aborts the connection.
};

// A TCP connection for any protocol, optionally through a proxy and with TLS.
//
// One thread uses it, and calls block. Only Abort() and Wake() may be called from other threads. After any
// error except ErrorKind::Invalid from WriteLine(), the connection is unusable and further calls return the
// same error. If the server closes the connection, the error is of kind Closed.
//
// Output is buffered until something is read, Flush() is called or the buffer is full. Commands can therefore
// be pipelined, and a server that replies early does not cause a deadlock.
class Connection {
public:
    // A longer line ends the connection, which bounds memory use.
    static constexpr std::size_t kMaxLine = 64 * 1024;

    explicit Connection(ConnectionOptions options);
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;
    ~Connection();

    // Tries the host's addresses until one answers. The next attempt starts when the previous one fails or is
    // slow. Includes the TLS handshake if the options ask for TLS.
    Status Open();

    // Performs the TLS handshake on the open connection. Unread input is discarded, and the caller must
    // forget what the server announced earlier. `host` is the name that the certificate must match if it
    // differs from the host connected to, as in a tunnel.
    Status StartTls(const std::string& host = {});
    bool IsEncrypted() const;
    // Returns true if the TCP connection was established, even if it failed later.
    bool WasReached() const;

    // Makes the current wait and all later ones fail with ErrorKind::Cancelled. Any thread may call it.
    void Abort();

    // Returns the next line without its CR LF; a lone CR or LF is kept. The view is valid until the next
    // call.
    Result<std::string_view> ReadLine(std::size_t limit = kMaxLine);
    // Copies exactly `size` bytes to `target`.
    Status ReadTo(OutputStream& target, std::uint64_t size);
    // Returns the unread input, which is empty only if the server has closed the connection cleanly. Take()
    // consumes bytes from its front. The bytes are not logged.
    Result<std::string_view> Peek();
    void Take(std::size_t count);

    // Writes a command. If it contains CR, LF or NUL, nothing is written and the error is of kind Invalid, so
    // that no argument can become a command of its own.
    Status WriteLine(std::string_view line) { return WriteLine(line, line); }
    // The same for a line with a secret in it: the protocol log gets `logged` instead.
    Status WriteLine(std::string_view line, std::string_view logged);
    // Returns a reply with the secret of the last command replaced by stars, because some servers echo what
    // they reject. Apply it before a reply is logged or shown.
    std::string MaskSecret(std::string_view reply) const;
    // Writes raw bytes without logging them.
    Status Write(std::string_view bytes);
    Status Flush();

    // Waits for input that the server sends without being asked.
    enum class Waited { Input, Woken, Silence };
    Result<Waited> WaitForInput(std::chrono::milliseconds limit);
    // Ends the current or the next WaitForInput(). Any thread may call it.
    void Wake();

    // Changes the time-out, for steps that may take longer.
    void SetSilence(std::chrono::milliseconds silence);
    std::chrono::milliseconds Silence() const;
    // After the connection has ended: whether something that was written has never left this computer.
    bool HasUnsent() const;

    // Returns the local end's host name, or its address in brackets.
    std::string LocalName();
    const std::string& Host() const;
    std::uint64_t BytesRead() const;
    std::uint64_t BytesWritten() const;

    ProtocolLog* Log() const;

private:
    class Impl;
    std::unique_ptr<Impl> impl_;
};

}
