/*
 * Keeps one process-wide count of the connections begun in the current second of the steady clock;
 * a caller over its limit sleeps until the next second and asks again.
 */
#include "net/ConnectionRate.h"

namespace mailer::net {

namespace {

ConnectionRate& TheRate() {
    static ConnectionRate* rate = new ConnectionRate;
    return *rate;
}

}

std::chrono::milliseconds ConnectionRate::Take(int limit, std::chrono::steady_clock::time_point now) {
    const auto second = std::chrono::floor<std::chrono::seconds>(now.time_since_epoch());
    const std::lock_guard lock(mutex_);
    if (second != second_) begun_ = 0;
    second_ = second;
    // With limit 2, a third call 300 ms into the second gets 700 ms. Rounding up keeps a last
    // fraction of a millisecond from becoming 0, which would mean success.
    if (limit >= 1 && begun_ >= limit)
        return std::chrono::ceil<std::chrono::milliseconds>(second + std::chrono::seconds(1) -
                                                            now.time_since_epoch());
    ++begun_;
    return std::chrono::milliseconds(0);
}

Status WaitForConnectionSlot(int limit, Waiter& waiter) {
    for (;;) {
        const auto wait = TheRate().Take(limit, std::chrono::steady_clock::now());
        if (wait.count() == 0) return {};
        if (waiter.Wait({}, wait) == Waiter::End::Aborted) return AbortError();
    }
}

}
