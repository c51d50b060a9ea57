#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "core/base/Result.h"
#include "net/Connection.h"
#include "net/Wait.h"

namespace mailer::net {

// Asks the proxy on `socket` to connect to the host. Returns the name or bracketed address that the proxy
// uses for this client, or an empty string if it reports none.
Result<std::string> AskSocksProxy(int socket, const SocksProxy& proxy, const std::string& host,
                                  std::uint16_t port, Waiter& waiter, std::chrono::milliseconds silence);

// Returns true for the local host, which is never reached through a proxy.
bool IsLocalHost(std::string_view host);

}
