#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <thread>
#include <type_traits>

#include "crypto/tokens/DriverWatch.h"

namespace mailer::tokens {

// Runs `call` on a thread of its own and returns its result. Returns nothing if a stop is requested and the
// call does not end soon: a driver may hang for ever, so the thread is left alone then, and `call` must own
// everything that it uses. `onSilence` is called once if the call takes long. A call that is repeated all the
// time is not watched for crashes.
template <class F>
auto CallDriver(F call, const std::stop_token& stop, const std::function<void()>& onSilence = {},
                bool isWatched = true) -> std::optional<std::invoke_result_t<F&>> {
    struct End {
        std::mutex mutex; // guards isReached
        std::condition_variable_any reached;
        bool isReached = false;
    };
    const auto end = std::make_shared<End>();
    std::packaged_task<std::invoke_result_t<F&>()> task(std::move(call));
    auto result = task.get_future();
    std::thread([end, task = std::move(task), isWatched]() mutable {
        {
            std::optional<DriverAtWork> work;
            if (isWatched) work.emplace();
            task();
            task = {};
        }
        const std::lock_guard lock(end->mutex);
        end->isReached = true;
        end->reached.notify_all();
    }).detach();
    constexpr std::chrono::milliseconds kGrace{500};
    constexpr std::chrono::seconds kPatience{10};
    const auto isReached = [&] { return end->isReached; };
    std::unique_lock lock(end->mutex);
    if (onSilence && !end->reached.wait_for(lock, stop, kPatience, isReached) && !stop.stop_requested()) {
        lock.unlock();
        onSilence();
        lock.lock();
    }
    if (!end->reached.wait(lock, stop, isReached) && !end->reached.wait_for(lock, kGrace, isReached))
        return std::nullopt;
    return result.get();
}

}
