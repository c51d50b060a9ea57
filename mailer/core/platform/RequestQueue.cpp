#include "core/platform/RequestQueue.h"

#include <exception>
#include <vector>

#include "core/platform/Thread.h"

namespace mailer::platform {

bool RequestQueue::Post(Task request) {
    std::function<void()> wakeUp;
    {
        const std::lock_guard lock(mutex_);
        if (closed_) return false;
        if (waiting_.empty()) wakeUp = wakeUp_;
        waiting_.push_back(std::move(request));
    }
    arrived_.notify_one();
    if (wakeUp) wakeUp();
    return true;
}

bool RequestQueue::CallAndWait(Task body, std::stop_token stop) {
    bool own = false;
    {
        const std::lock_guard lock(mutex_);
        if (closed_) return false;
        own = owner_ == std::this_thread::get_id();
    }
    if (own) {
        body();
        return true;
    }
    // Destroying a request that never ran ends the wait too, so that Close() frees every caller.
    struct Ending {
        std::shared_ptr<CallState> state;
        bool ran = false;
        explicit Ending(std::shared_ptr<CallState> s) : state(std::move(s)) {}
        Ending(Ending&& other) noexcept : state(std::move(other.state)), ran(other.ran) {}
        ~Ending() {
            if (!state) return;
            {
                const std::lock_guard lock(state->mutex);
                (ran ? state->done : state->abandoned) = true;
            }
            state->changed.notify_all();
        }
    };
    auto state = std::make_shared<CallState>();
    const bool posted = Post([ending = Ending(state), body = std::move(body)]() mutable {
        {
            const std::lock_guard lock(ending.state->mutex);
            if (ending.state->abandoned) return;
        }
        body();
        ending.ran = true;
    });
    if (!posted) return false;
    std::unique_lock lock(state->mutex);
    state->changed.wait(lock, stop, [&] { return state->done || state->abandoned; });
    if (!state->done) state->abandoned = true;
    return state->done;
}

void RequestQueue::Run(Task& request) {
    try {
        request();
    } catch (const std::exception& e) {
        ReportUncaught("RequestQueue", &e);
    } catch (...) {
        ReportUncaught("RequestQueue", nullptr);
    }
}

std::size_t RequestQueue::Drain() {
    std::unique_lock lock(mutex_);
    owner_ = std::this_thread::get_id();
    const std::size_t count = waiting_.size();
    const auto wakeForRest = [&] {
        const std::function<void()> wakeUp = waiting_.empty() ? nullptr : wakeUp_;
        lock.unlock();
        if (wakeUp) wakeUp();
        lock.lock();
    };
    std::size_t run = 0;
    // A request may open a window and serve the queue from there. The others must not wait behind it.
    while (run < count && !waiting_.empty()) {
        Task request = std::move(waiting_.front());
        waiting_.pop_front();
        if (run++ == 0) wakeForRest();
        lock.unlock();
        Run(request);
        request = {};
        lock.lock();
    }
    wakeForRest();
    return run;
}

void RequestQueue::Serve(std::stop_token stop) {
    std::unique_lock lock(mutex_);
    owner_ = std::this_thread::get_id();
    while (arrived_.wait(lock, stop, [this] { return closed_ || !waiting_.empty(); }) && !closed_ &&
           !stop.stop_requested()) {
        Task request = std::move(waiting_.front());
        waiting_.pop_front();
        lock.unlock();
        Run(request);
        request = {};
        lock.lock();
    }
}

void RequestQueue::SetWakeUp(std::function<void()> wakeUp) {
    bool pending;
    {
        const std::lock_guard lock(mutex_);
        wakeUp_ = wakeUp;
        pending = !waiting_.empty();
    }
    if (pending && wakeUp) wakeUp();
}

void RequestQueue::Close() {
    std::deque<Task> dropped;
    {
        const std::lock_guard lock(mutex_);
        closed_ = true;
        dropped.swap(waiting_);
    }
    arrived_.notify_all();
}

}
