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

#include "platform/Task.h"

namespace mailer::platform {

// The requests that wait for one thread, in the order they came.
//
// A worker serves its queue with Serve(); the main thread's queue is drained by its event loop, which
// SetWakeUp() tells when there is something to do; a test drains by hand. An exception that a request lets
// out is logged and ends only that request.
class RequestQueue {
public:
    RequestQueue() = default;
    RequestQueue(const RequestQueue&) = delete;
    RequestQueue& operator=(const RequestQueue&) = delete;

    // Hands a request over and goes on. False when the queue is closed: the request is dropped then.
    bool Post(Task request);

    // Has the request run on the queue's thread and waits for its answer. Nothing comes back when the queue
    // closes or `stop` is asked for first; a request that had not begun by then never does. On the queue's
    // own thread the request runs at once.
    template <class F>
    auto Call(F request, std::stop_token stop = {}) -> std::optional<std::invoke_result_t<F&>>
    requires(!std::is_void_v<std::invoke_result_t<F&>>);
    // The same without an answer; true when the request ran.
    template <class F>
    bool Call(F request, std::stop_token stop = {}) requires(std::is_void_v<std::invoke_result_t<F&>>);

    // Runs what is waiting now, on the calling thread, which becomes the queue's own. Gives the number run.
    std::size_t Drain();
    // Runs requests as they come, until the queue is closed or `stop` is asked for.
    void Serve(std::stop_token stop);

    // Called on the posting thread whenever the queue stops being empty.
    void SetWakeUp(std::function<void()> wakeUp);

    // Takes no more requests, drops those that wait, and ends every Call.
    void Close();

private:
    struct CallState {
        std::mutex mutex; // guards the two marks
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
requires(!std::is_void_v<std::invoke_result_t<F&>>) {
    // Shared, because a caller that stopped waiting leaves while the request may be running.
    auto answer = std::make_shared<std::optional<std::invoke_result_t<F&>>>();
    if (!CallAndWait([answer, request = std::move(request)]() mutable { answer->emplace(request()); }, stop))
        return std::nullopt;
    return std::move(*answer);
}

template <class F>
bool RequestQueue::Call(F request, std::stop_token stop) requires(std::is_void_v<std::invoke_result_t<F&>>) {
    return CallAndWait(Task(std::move(request)), stop);
}

}
