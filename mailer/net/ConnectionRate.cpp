#include "net/ConnectionRate.h"

#include "net/Connection.h"

namespace mailer::net {

namespace {

ConnectionRate& TheRate() {
    static ConnectionRate* rate = new ConnectionRate(10);
    return *rate;
}

}

void ConnectionRate::SetLimit(int limit) {
    const std::lock_guard lock(mutex_);
    limit_ = limit;
}

std::chrono::milliseconds ConnectionRate::Take(std::chrono::steady_clock::time_point now) {
    const auto second = std::chrono::floor<std::chrono::seconds>(now.time_since_epoch());
    const std::lock_guard lock(mutex_);
    if (second != second_) begun_ = 0;
    second_ = second;
    if (limit_ >= 1 && begun_ >= limit_)
        return std::chrono::ceil<std::chrono::milliseconds>(second + std::chrono::seconds(1) -
                                                            now.time_since_epoch());
    ++begun_;
    return std::chrono::milliseconds(0);
}

Status WaitForConnectionSlot(Waiter& waiter) {
    for (;;) {
        const auto wait = TheRate().Take(std::chrono::steady_clock::now());
        if (wait.count() == 0) return {};
        if (waiter.Wait({}, wait) == Waiter::End::Aborted) return AbortError();
    }
}

void SetMaxConnectionsPerSecond(int limit) { TheRate().SetLimit(limit); }

}
