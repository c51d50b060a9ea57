#pragma once

#include <condition_variable>
#include <cstddef>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <thread>
#include <type_traits>

#include "core/platform/Task.h"

namespace mailer::platform {

// A first-in, first-out queue of requests for one thread.
//
// A worker runs its queue with Serve(). The main thread's queue is drained by the event loop, which
// SetWakeUp() notifies; tests call Drain() themselves. An exception from a request is logged and affects only
// that request.
class RequestQueue {
public:
    RequestQueue() = default;
    RequestQueue(const RequestQueue&) = delete;
    RequestQueue& operator=(const RequestQueue&) = delete;

    // Queues a request without waiting. Returns false and drops the request if the queue is closed.
    bool Post(Task request);

    // Runs the request on the queue's thread and waits for its result. Returns nothing if the queue closes or
    // a stop is requested first; a request that has not started by then never runs. Called on the queue's own
    // thread, it runs the request directly.
    template <class F>
    auto Call(F request, std::stop_token stop = {}) -> std::optional<std::invoke_result_t<F&>>
        requires(!std::is_void_v<std::invoke_result_t<F&>>);
    // The overload for requests without a result. Returns true if the request ran.
    template <class F>
    bool Call(F request, std::stop_token stop = {})
        requires(std::is_void_v<std::invoke_result_t<F&>>);

    // Runs the queued requests on the calling thread, which becomes the queue's thread. Returns their number.
    std::size_t Drain();
    // Runs requests as they arrive, until the queue is closed or a stop is requested.
    void Serve(std::stop_token stop);

    // Sets a callback that runs on the posting thread whenever the queue becomes non-empty.
    void SetWakeUp(std::function<void()> wakeUp);

    // Rejects further requests, drops the queued ones and releases every waiting Call.
    void Close();

private:
    struct CallState {
        std::mutex mutex; // guards done and abandoned
        std::condition_variable_any changed;
        bool done = false;
        bool abandoned = false;
    };
    // Runs `body` on the queue's thread; true when it ran to its end.
    bool CallAndWait(Task body, std::stop_token stop);
    void Run(Task& request);

    std::mutex mutex_; // guards everything below
    std::condition_variable_any arrived_;
    std::deque<Task> waiting_;
    std::function<void()> wakeUp_;
    std::thread::id owner_;
    bool closed_ = false;
};

template <class F>
auto RequestQueue::Call(F request, std::stop_token stop) -> std::optional<std::invoke_result_t<F&>>
    requires(!std::is_void_v<std::invoke_result_t<F&>>)
{
    // Shared, because a caller that stopped waiting leaves while the request may be running.
    auto answer = std::make_shared<std::optional<std::invoke_result_t<F&>>>();
    if (!CallAndWait([answer, request = std::move(request)]() mutable { answer->emplace(request()); }, stop))
        return std::nullopt;
    return std::move(*answer);
}

template <class F>
bool RequestQueue::Call(F request, std::stop_token stop)
    requires(std::is_void_v<std::invoke_result_t<F&>>)
{
    return CallAndWait(Task(std::move(request)), stop);
}

}
