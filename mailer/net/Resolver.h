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
    // Returns the numeric form, such as "192.0.2.1" or "2001:db8::1".
    std::string ToText() const;
};

// Returns true for a numeric address and false for a name.
bool IsAddress(const std::string& host);

// Command-line switches that restrict lookups to IPv4 and log each lookup.
struct ResolverSwitches {
    bool onlyIPv4 = false;
    bool log = false;
};
void SetResolverSwitches(ResolverSwitches switches);

// Returns at least one address of the host, in the system's order. The system's resolver cannot be
// interrupted, so it runs on a thread that is abandoned on an abort or a time-out.
Result<std::vector<Address>> Resolve(const std::string& host, std::uint16_t port, Waiter& waiter,
                                     std::chrono::milliseconds limit, int family = AF_UNSPEC);

// Returns the host name of an address, or an empty string if none is found in time.
std::string NameOfAddress(const Address& address, Waiter& waiter, std::chrono::milliseconds limit);

}
