#pragma once

#include <chrono>
#include <cstddef>
#include <string>
#include <vector>

#include "core/base/Result.h"
#include "net/Resolver.h"
#include "net/Wait.h"

namespace mailer::net {

// A descriptor that is closed with its object.
class Descriptor {
public:
    explicit Descriptor(int number = -1) : number_(number) {}
    Descriptor(Descriptor&& other) noexcept : number_(other.Release()) {}
    Descriptor& operator=(Descriptor&& other) noexcept;
    ~Descriptor();

    int Get() const { return number_; }
    int Release();

private:
    int number_;
};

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
Result<Descriptor> ConnectToAny(const std::vector<Address>& addresses, ConnectTimes times, Waiter& waiter,
                                ConnectWatcher& watcher);

}
