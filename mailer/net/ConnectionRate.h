#pragma once

#include <chrono>
#include <mutex>

#include "net/Wait.h"

namespace mailer::net {

// Limits the number of connections that begin within one clock second. Thread-safe.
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

// Waits until the process may begin another connection.
Status WaitForConnectionSlot(int limit, Waiter& waiter);

}
