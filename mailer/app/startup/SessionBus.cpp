/*
 * Tests whether the D-Bus session bus answers, and turns this process away from it if not.
 * IsBusFrozen() connects to the socket, sends the start of a login and waits for a reply, with one
 * time limit for the whole exchange. Only silence counts as frozen; a bus that is absent or
 * refuses fails at once and needs no help. AvoidFrozenSessionBus() must run before anything else
 * in the process connects to the bus.
 */
#include "app/startup/SessionBus.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/un.h>

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <string>

#include "core/Log.h"
#include "core/platform/FileDescriptor.h"
#include "core/platform/ProgramEnvironment.h"

namespace mailer {
namespace {

constexpr std::chrono::seconds kLimit{5};
constexpr const char* kAddress = "DBUS_SESSION_BUS_ADDRESS";

}

bool IsBusFrozen(std::string_view address, std::chrono::milliseconds limit) {
    constexpr std::string_view kPath = "unix:path=", kAbstract = "unix:abstract=";
    const bool isAbstract = address.starts_with(kAbstract);
    if (!isAbstract && !address.starts_with(kPath)) return false;
    address.remove_prefix(isAbstract ? kAbstract.size() : kPath.size());
    // Parameters and further addresses are cut off: "/run/bus,guid=1" gives "/run/bus".
    const std::string_view name = address.substr(0, address.find_first_of(",;"));
    sockaddr_un place{.sun_family = AF_UNIX, .sun_path = {}};
    // One byte is needed for the zero that ends a path or starts an abstract name.
    if (name.size() + 1 >= sizeof place.sun_path) return false;
    std::memcpy(place.sun_path + isAbstract, name.data(), name.size());
    // Every byte counted here belongs to an abstract name, so the length must not cover unused
    // ones.
    const auto size = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + name.size() + 1);

    const auto end = std::chrono::steady_clock::now() + limit;
    const platform::FileDescriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // connect() waits while other programs' connections fill the server's queue, as at a busy login.
    const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(limit);
    const timeval longest{.tv_sec = seconds.count(),
                          .tv_usec = std::chrono::microseconds(limit - seconds).count()};
    ::setsockopt(socket.Get(), SOL_SOCKET, SO_SNDTIMEO, &longest, sizeof longest);
    if (::connect(socket.Get(), reinterpret_cast<const sockaddr*>(&place), size) != 0)
        return errno == EAGAIN; // the queue is still full
    // Asks which ways to log in there are.
    constexpr std::string_view kQuestion("\0AUTH\r\n", 7);
    if (::send(socket.Get(), kQuestion.data(), kQuestion.size(), MSG_NOSIGNAL) < 0) return false;
    pollfd answer{.fd = socket.Get(), .events = POLLIN, .revents = 0};
    // Rounded up so that less than a millisecond is not lost, and never below 0, because poll()
    // waits without end on a negative time.
    const auto left =
        std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now()).count();
    // A result of 0 means that the time ran out. An answer or a hang-up gives 1.
    return ::poll(&answer, 1, static_cast<int>(std::max<std::int64_t>(left, 0))) == 0;
}

void AvoidFrozenSessionBus() {
    const char* const address = std::getenv(kAddress);
    const char* const folder = std::getenv("XDG_RUNTIME_DIR");
    // This is a copy, because setenv() may invalidate what getenv() returned.
    const std::string used = address  ? address
                             : folder ? std::string("unix:path=") + folder + "/bus"
                                      : std::string();
    if (!IsBusFrozen(used, kLimit)) return;
    LogError("Start", "The session bus does not answer and is not used");
    // Only this process gets the substitute address, where connecting fails at once instead of
    // waiting.
    platform::SetForPrograms(kAddress, used); // It may recover.
    ::setenv(kAddress, "unix:path=/dev/null", 1);
}

}
