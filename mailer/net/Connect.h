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
    std::chrono::milliseconds silence; // then an address has failed
    // An address that is silent for this long gets company by the next one.
    std::chrono::milliseconds headStart = std::chrono::milliseconds(250);
};

// A connected socket to the first of the addresses that answers. It does not block.
Result<platform::FileDescriptor> ConnectToAny(const std::vector<Address>& addresses, ConnectTimes times,
                                              Waiter& waiter, ConnectWatcher& watcher);

}
