#pragma once

#include <chrono>
#include <mutex>

#include "net/Wait.h"

namespace mailer::net {

// Lets only so many connections begin within any one second.
class ConnectionRate {
public:
    explicit ConnectionRate(int limit) : limit_(limit) {}

    // Below 1: no limit.
    void SetLimit(int limit);
    // 0 when the connection may begin now, otherwise how long to wait before asking again.
    std::chrono::milliseconds Take(std::chrono::steady_clock::time_point now);

private:
    std::mutex mutex_; // guards everything below
    int limit_;
    std::chrono::seconds second_{-1};
    int begun_ = 0;
};

// Waits until the whole process may begin one more.
Status WaitForConnectionSlot(Waiter& waiter);

}
