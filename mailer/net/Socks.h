#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "core/base/Result.h"
#include "net/Connection.h"
#include "net/Wait.h"

namespace mailer::net {

// Asks the proxy at the other end of the socket to connect to the host. Gives the name or address under which
// the proxy presents us there, in brackets when it is an address; empty when it does not say.
Result<std::string> AskSocksProxy(int socket, const SocksProxy& proxy, const std::string& host,
                                  std::uint16_t port, Waiter& waiter, std::chrono::milliseconds silence);

// This machine itself is never reached through a proxy.
bool IsLocalHost(std::string_view host);

}
