#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <thread>

namespace mailer::plugins {

// Lets worker threads wait for libraries that are loading in the background, so that no mail slips past them.
// It starts open.
class LoadGate {
public:
    // Call it on the main thread, which never waits here.
    void Close() {
        const std::lock_guard lock(mutex_);
        isOpen_ = false;
        main_ = std::this_thread::get_id();
    }
    // Call it on the loading thread, which must not wait for itself.
    void BeginLoading() {
        const std::lock_guard lock(mutex_);
        loader_ = std::this_thread::get_id();
    }
    void Open() {
        const std::lock_guard lock(mutex_);
        isOpen_ = true;
        opened_.notify_all();
    }

    // Returns false if the libraries are still not loaded.
    bool Wait(std::stop_token stop = {}) const {
        std::unique_lock lock(mutex_);
        if (const auto self = std::this_thread::get_id(); self == main_ || self == loader_) return isOpen_;
        if (!hasTimedOut_ && !opened_.wait_for(lock, stop, kLimit, [this] { return isOpen_; }))
            hasTimedOut_ = !stop.stop_requested();
        return isOpen_;
    }

private:
    static constexpr std::chrono::seconds kLimit{60};

    mutable std::mutex mutex_; // Guards everything below.
    mutable std::condition_variable_any opened_;
    mutable bool hasTimedOut_ = false;
    bool isOpen_ = true;
    std::thread::id main_, loader_;
};

}
