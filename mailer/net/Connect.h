#pragma once

#include <chrono>
#include <cstddef>
#include <string>
#include <vector>

#include "core/base/Result.h"
#include "core/platform/FileDescriptor.h"
#include "net/Resolver.h"
#include "net/Wait.h"

namespace mailer::net {

class ConnectWatcher {
public:
    virtual ~ConnectWatcher() = default;
    virtual void OnConnecting(const Address& address, std::size_t index) = 0;
    virtual void OnConnectFailed(const Address& address, std::size_t index, bool more) = 0;
};

struct ConnectTimes {
    std::chrono::milliseconds silence; // An attempt fails after this long.
    // If an attempt has not finished after this long, the next address is tried in parallel.
    std::chrono::milliseconds headStart = std::chrono::milliseconds(250);
};

// Returns a non-blocking socket that is connected to the first address that answers.
Result<platform::FileDescriptor> ConnectToAny(const std::vector<Address>& addresses, ConnectTimes times,
                                              Waiter& waiter, ConnectWatcher& watcher);

}
