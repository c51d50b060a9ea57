#pragma once

#include <sys/socket.h>

#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

#include "core/base/Result.h"
#include "net/Wait.h"

namespace mailer::net {

struct Address {
    sockaddr_storage bytes{};
    socklen_t length = 0;

    int Family() const { return bytes.ss_family; }
    const sockaddr* Get() const { return reinterpret_cast<const sockaddr*>(&bytes); }
    // "192.0.2.1", "2001:db8::1"
    std::string ToText() const;
};

// True for an address in digits, false for a name.
bool IsAddress(const std::string& host);

// Start-up switches of the program: only IPv4, and a line in the central log for each lookup.
struct ResolverSwitches {
    bool onlyIPv4 = false;
    bool log = false;
};
void SetResolverSwitches(ResolverSwitches switches);

// The addresses of a host in the system's order, never none. The system's resolver can't be interrupted, so
// it runs on a thread of its own, which is left behind when the waiter is aborted or the limit is over.
Result<std::vector<Address>> Resolve(const std::string& host, std::uint16_t port, Waiter& waiter,
                                     std::chrono::milliseconds limit, int family = AF_UNSPEC);

// The name that the system knows for an address; empty when there is none in time.
std::string NameOfAddress(const Address& address, Waiter& waiter, std::chrono::milliseconds limit);

}
