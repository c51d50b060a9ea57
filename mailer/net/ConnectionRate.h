#pragma once

#include <chrono>
#include <mutex>

#include "net/Wait.h"

namespace mailer::net {

// Lets only so many connections begin within any one second.
class ConnectionRate {
public:
    // Counts a new connection and returns 0, or returns how long to wait before asking again. A limit below 1
    // is no limit.
    std::chrono::milliseconds Take(int limit, std::chrono::steady_clock::time_point now);

private:
    std::mutex mutex_; // Guards everything below.
    std::chrono::seconds second_{-1};
    int begun_ = 0;
};

// Waits until the whole process may begin one more.
Status WaitForConnectionSlot(int limit, Waiter& waiter);

}
