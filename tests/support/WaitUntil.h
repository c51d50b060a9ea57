#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

namespace mailer {

// Calls `condition` until it returns true, and fails after `limit`. Use it as ASSERT_TRUE(WaitUntil(...)). A
// condition that depends on queued work runs the queue itself (RequestQueue::Drain, processEvents).
template <class Condition>
[[nodiscard]] ::testing::AssertionResult WaitUntil(Condition&& condition,
                                                   std::chrono::seconds limit = std::chrono::seconds(60)) {
    const auto deadline = std::chrono::steady_clock::now() + limit;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > deadline)
            return ::testing::AssertionFailure() << "still waiting after " << limit.count() << " seconds";
        std::this_thread::sleep_for(std::chrono::microseconds(200));
    }
    return ::testing::AssertionSuccess();
}

}
