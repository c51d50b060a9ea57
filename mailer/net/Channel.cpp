#include "net/Channel.h"

#include <sys/socket.h>

#include <cerrno>

#include "net/Wait.h"

namespace mailer::net {

namespace {

Channel::Outcome OutcomeOf(ssize_t moved, Channel::Outcome::Kind blocked) {
    if (moved >= 0) return {Channel::Outcome::Moved, static_cast<std::size_t>(moved)};
    if (errno == EAGAIN || errno == EINTR) return {blocked};
    const int number = errno;
    return {Channel::Outcome::Failed, 0, SocketError(number), number};
}

}

Channel::Outcome PlainChannel::TryRead(char* data, std::size_t size) {
    const ssize_t got = ::recv(socket_, data, size, 0);
    if (got == 0 && size > 0) return {Outcome::Closed};
    return OutcomeOf(got, Outcome::WantsInput);
}

Channel::Outcome PlainChannel::TryWrite(const char* data, std::size_t size) {
    return OutcomeOf(::send(socket_, data, size, MSG_NOSIGNAL), Outcome::WantsOutput);
}

}
