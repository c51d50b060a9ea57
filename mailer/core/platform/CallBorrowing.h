#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "core/platform/RequestQueue.h"

namespace mailer::platform {

// Like RequestQueue::Call, but after a stop it still waits for a request that has begun. The request may
// therefore borrow from the caller's stack.
template <class F>
auto CallBorrowing(RequestQueue& queue, const F& request, std::stop_token stop) {
    struct Gate {
        std::mutex mutex; // guards `open`; held while the request runs
        bool open = true;
    };
    const auto gate = std::make_shared<Gate>();
    std::optional<std::invoke_result_t<const F&>> answer;
    queue.Call(
        [gate, &request, &answer] {
            const std::lock_guard lock(gate->mutex);
            if (gate->open) answer.emplace(request());
        },
        std::move(stop));
    const std::lock_guard lock(gate->mutex);
    gate->open = false;
    return answer;
}

}
