/*
 * Carries out the SOCKS handshake on a socket that is already connected to the proxy, so that what
 * follows on the socket goes to the target host. AskSocksProxy picks the version, and both
 * versions talk through one Dialogue, which turns to the Waiter whenever the socket is not ready.
 * Each step depends on the reply to the one before, and the first failure ends the exchange with
 * an error. On success the replies have been read to their last byte and nothing beyond them.
 */
#include "net/Socks.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "net/Resolver.h"
#include "net/TextNames.h"

namespace mailer::net {

namespace {

using std::chrono::milliseconds;

Error ProxyRefuses(int code) { return {ErrorKind::Refused, FormatText(NamedText::NetProxyRefuses, code)}; }
Error ProxyMakesNoSense() { return {ErrorKind::Invalid, GetLng(NamedText::NetProxyNonsense)}; }

// Gives the port in network byte order, high byte first: 587 is 0x024B and becomes the bytes 02
// 4B.
std::string PortBytes(std::uint16_t port) {
    return {static_cast<char>(port >> 8), static_cast<char>(port & 0xFF)};
}

// The dialogue before the connection proper: short messages of known length.
class Dialogue {
public:
    Dialogue(int socket, Waiter& waiter, milliseconds silence)
        : socket_(socket), waiter_(waiter), silence_(silence) {}

    // The socket may take only part of the bytes, so the rest is offered again until nothing is
    // left.
    Status Send(std::string_view bytes) {
        while (!bytes.empty()) {
            const ssize_t sent = ::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (sent > 0) {
                bytes.remove_prefix(static_cast<std::size_t>(sent));
            } else if (const Status status = WaitAfter(sent, POLLOUT); !status) {
                return status;
            }
        }
        return {};
    }

    // Asks for no more than is still missing, as a byte after the reply would already belong to
    // the connection proper.
    Result<std::string> Receive(std::size_t count) {
        std::string bytes(count, '\0');
        for (std::size_t have = 0; have < count;) {
            const ssize_t got = ::recv(socket_, bytes.data() + have, count - have, 0);
            if (got > 0) {
                have += static_cast<std::size_t>(got);
            } else if (const Status status = WaitAfter(got, POLLIN); !status) {
                return status.error();
            }
        }
        return bytes;
    }

private:
    // Must come straight after the failed call, while errno is still that call's. The limit works
    // only on a non-blocking socket, since the wait starts when a call reports EAGAIN.
    Status WaitAfter(ssize_t result, short events) {
        if (result == 0) return ClosedError();
        if (errno != EAGAIN && errno != EINTR) return Error(std::strerror(errno));
        return waiter_.WaitFor(socket_, events, silence_);
    }

    int socket_;
    Waiter& waiter_;
    milliseconds silence_;
};

// Version 4 knows only IPv4 addresses, so the name is resolved here.
Result<std::string> AskVersion4(Dialogue& dialogue, const std::string& host, std::uint16_t port,
                                Waiter& waiter, milliseconds silence) {
    const auto addresses = Resolve(host, port, waiter, silence, AF_INET);
    if (!addresses) return addresses.error();
    // Resolve returns at least one address, so front() is valid, and AF_INET makes this cast
    // right.
    const auto* address = reinterpret_cast<const sockaddr_in*>(addresses->front().Get());
    std::string request = "\x04\x01" + PortBytes(port);
    request.append(reinterpret_cast<const char*>(&address->sin_addr), 4);
    request += '\0'; // no user id
    if (const Status sent = dialogue.Send(request); !sent) return sent.error();
    const auto reply = dialogue.Receive(8);
    if (!reply) return reply.error();
    // 0x5A means granted. The cast keeps codes from 0x80 up from turning negative in the message.
    if ((*reply)[1] != 0x5A) return ProxyRefuses(static_cast<unsigned char>((*reply)[1]));
    return std::string();
}

Status LogInVersion5(Dialogue& dialogue, const SocksProxy& proxy) {
    // Each length travels in a single byte, in which 256 would become 0.
    if (proxy.user.size() > 255 || proxy.password.size() > 255) return ProxyMakesNoSense();
    std::string request = "\x01";
    request += static_cast<char>(proxy.user.size());
    request += proxy.user;
    request += static_cast<char>(proxy.password.size());
    request += proxy.password;
    const Status sent = dialogue.Send(request);
    // Comes before the result is checked, so that a failed send can't return past it.
    Wipe(request);
    if (!sent) return sent;
    const auto reply = dialogue.Receive(2);
    if (!reply) return reply.error();
    // The explicit length is needed because a zero byte would end a plain literal.
    if (*reply != std::string_view("\x01\0", 2))
        return Error(ErrorKind::Refused, GetLng(NamedText::NetProxyLogin));
    return {};
}

// Reads the rest of the reply, whose size depends on the kind: 4 bytes for 1, 16 for 4, and for 3
// a length byte followed by a name. An address of kind 4 is read to clear it from the socket, but
// is not reported.
Result<std::string> ReadBoundAddress(Dialogue& dialogue, char kind) {
    std::size_t length = kind == 4 ? 16 : 4;
    if (kind == 3) {
        const auto size = dialogue.Receive(1);
        if (!size) return size.error();
        length = static_cast<unsigned char>((*size)[0]);
    } else if (kind != 1 && kind != 4) {
        return ProxyMakesNoSense();
    }
    const auto address = dialogue.Receive(length + 2); // the port follows
    if (!address) return address.error();
    if (kind == 3) return address->substr(0, length);
    if (kind == 4) return std::string();
    char text[INET_ADDRSTRLEN];
    ::inet_ntop(AF_INET, address->data(), text, sizeof text);
    return "[" + std::string(text) + "]";
}

Result<std::string> AskVersion5(Dialogue& dialogue, const SocksProxy& proxy, const std::string& host,
                                std::uint16_t port) {
    if (host.size() > 255) return Error(ErrorKind::Invalid, GetLng(NamedText::NetNoHost));
    // Only one method is offered, 0 for no login or 2 for user and password, so another choice by
    // the proxy is a refusal.
    const char method = proxy.user.empty() ? 0 : 2;
    if (const Status sent = dialogue.Send({"\x05\x01" + std::string(1, method)}); !sent) return sent.error();
    const auto chosen = dialogue.Receive(2);
    if (!chosen) return chosen.error();
    if ((*chosen)[0] != 5) return ProxyMakesNoSense();
    if ((*chosen)[1] != method) return Error(ErrorKind::Refused, GetLng(NamedText::NetProxyLogin));
    if (method == 2)
        if (const Status login = LogInVersion5(dialogue, proxy); !login) return login.error();

    // The host goes out as a name (kind 3), which leaves the lookup to the proxy.
    std::string request("\x05\x01\0\x03", 4);
    request += static_cast<char>(host.size());
    request += host + PortBytes(port);
    if (const Status sent = dialogue.Send(request); !sent) return sent.error();
    const auto reply = dialogue.Receive(4);
    if (!reply) return reply.error();
    if ((*reply)[0] != 5) return ProxyMakesNoSense();
    if ((*reply)[1] != 0) return ProxyRefuses(static_cast<unsigned char>((*reply)[1]));
    return ReadBoundAddress(dialogue, (*reply)[3]);
}

}

Result<std::string> AskSocksProxy(int socket, const SocksProxy& proxy, const std::string& host,
                                  std::uint16_t port, Waiter& waiter, milliseconds silence) {
    Dialogue dialogue(socket, waiter, silence);
    // A version other than 4 is handled as 5. Version 4 uses neither the user nor the password.
    return proxy.version == 4 ? AskVersion4(dialogue, host, port, waiter, silence)
                              : AskVersion5(dialogue, proxy, host, port);
}

bool IsLocalHost(std::string_view host) {
    return EqualNoCase(host, "localhost") || host == "127.0.0.1" || host == "::1";
}

}
