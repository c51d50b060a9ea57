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

// How an account reaches its server; the numbers are stored.
enum class Security : std::int32_t { Plain = 0, StartTls = 1, Tls = 2 };

struct SocksProxy {
    std::string host;
    std::uint16_t port = 1080;
    int version = 4; // anything else means 5
    // For version 5; nothing is sent when the user is empty.
    std::string user;
    std::string password;
};

// Hears what a connection does, in the words of the account log. Called on the connection's thread.
class ConnectionEvents {
public:
    virtual ~ConnectionEvents() = default;
    virtual void OnLogLine(LogLevel level, const std::string& text) = 0;

    // What is being done now, for the window that shows it.
    virtual void OnStatus(const std::string& text) { (void)text; }

    // Hands a text on as the one line that it has to be, whatever a server has written into it.
    void Tell(LogLevel level, std::string text);
};

// A value for ConnectionOptions::silence that never expires.
inline constexpr std::chrono::seconds kNoTimeout = std::chrono::years(100);

// In the program, start from MakeConnectionOptions, which applies the user's settings.
struct ConnectionOptions {
    std::string host;
    std::uint16_t port = 0;
    bool tls = false; // from the first byte on; without it StartTls() may follow later

    // A wait ends when nothing has moved in either direction for this long, however long it all takes.
    std::chrono::milliseconds silence = std::chrono::seconds(60);
    std::optional<SocksProxy> proxy; // never used for this machine itself
    // Opening waits while the process has begun this many connections in the current second. 0 is no limit.
    int maxPerSecond = 0;

    std::filesystem::path
        authorityFile;            // PEM, in place of the system's authorities; for tests and closed nets
    bool oldTlsVersions = false;  // also accepts TLS 1.0 and 1.1: the account's explicit wish
    std::shared_ptr<Trust> trust; // null: nobody is asked, and unknown authorities are refused

    std::shared_ptr<ProtocolLog> log; // null: none
    ConnectionEvents* events = nullptr;
    std::stop_token stop; // aborts the connection
};

// The connection that all protocols stand on: TCP, through a proxy where one is set, and TLS over it.
//
// One thread uses it, and every call waits for as long as it takes. Only Abort() and Wake() may come from
// other threads. After any error but ErrorKind::Invalid from WriteLine() the connection is of no use any
// more, and each further call gives the same error again.
//
// What is written is gathered and goes out when something is read, when Flush() is called, or when it is
// much. So commands can be written one after the other and their answers read afterwards; a server that
// answers early never blocks this.
class Connection {
public:
    // Longer lines end the connection, so that no server makes the program hold more.
    static constexpr std::size_t kMaxLine = 64 * 1024;

    explicit Connection(ConnectionOptions options);
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;
    ~Connection();

    // Tries the host's addresses until one answers: each next one is started when the one before fails or
    // stays silent for a moment. Comes back after the TLS handshake when the options ask for TLS.
    Status Open();

    // The handshake on the open connection. Whatever the server sent before it is thrown away unseen; what
    // was learnt from earlier answers is the caller's to forget.
    // `host` is the name that the certificate must match if it is not the host connected to, as in a tunnel.
    Status StartTls(const std::string& host = {});
    bool IsEncrypted() const;
    // True once the server has been reached, whatever came of it then.
    bool WasReached() const;

    // Ends every present and later wait at once, with an error of kind Cancelled. From any thread, as long as
    // the object lives.
    void Abort();

    // The next line without its CR LF; a lone CR or LF stays in it. Valid until the next call.
    Result<std::string_view> ReadLine(std::size_t limit = kMaxLine);
    // Up to `size` bytes, as soon as there are any; 0 when the server has properly ended the connection.
    Result<std::size_t> Read(char* data, std::size_t size);
    // Exactly this many bytes, handed on in pieces.
    Status ReadTo(OutputStream& target, std::uint64_t size);
    // What has arrived and not been read yet: at least one byte, or empty when the server has properly ended
    // the connection. Take() removes bytes from its front. Not logged.
    Result<std::string_view> Peek();
    void Take(std::size_t count);

    // A command. An error of kind Invalid, with nothing written, when CR, LF or NUL are in it: no argument
    // becomes a command of its own.
    Status WriteLine(std::string_view line) { return WriteLine(line, line); }
    // The same for a line with a secret in it: the protocol log gets `logged` instead.
    Status WriteLine(std::string_view line, std::string_view logged);
    // Returns a reply with the secret of the last command replaced by stars, because some servers echo what
    // they reject. Apply it before a reply is logged or shown.
    std::string MaskSecret(std::string_view reply) const;
    // Bytes as they are. Not logged.
    Status Write(std::string_view bytes);
    Status Flush();

    // For protocols in which the server speaks unasked.
    enum class Waited { Input, Woken, Silence };
    Result<Waited> WaitForInput(std::chrono::milliseconds limit);
    // Ends the present or next WaitForInput(). From any thread.
    void Wake();

    // For steps that may honestly take longer, such as a server's storing of a message.
    void SetSilence(std::chrono::milliseconds silence);
    std::chrono::milliseconds Silence() const;

    // The name by which this end presents itself: a host name, or an address in brackets.
    std::string LocalName();
    const std::string& Host() const;
    std::uint64_t BytesRead() const;
    std::uint64_t BytesWritten() const;

    ProtocolLog* Log() const;

private:
    class Impl;
    std::unique_ptr<Impl> impl_;
};

// Aborts every connection of the process: for the way out.
void AbortAllConnections();

}
