#pragma once

#include <functional>
#include <list>
#include <mutex>
#include <stop_token>
#include <string>

#include "core/platform/Thread.h"

namespace mailer::platform {

// Owns fire-and-forget threads. Whatever a body borrows must outlive Stop(). Finished threads are joined when
// the next one starts.
class ThreadGroup {
public:
    ThreadGroup() = default;
    ThreadGroup(const ThreadGroup&) = delete;
    ThreadGroup& operator=(const ThreadGroup&) = delete;
    ~ThreadGroup() { Stop(); }

    // Returns false, without running the body, after Stop().
    bool Start(std::string name, std::function<void(std::stop_token)> body);

    // Requests a stop of all threads, joins them and rejects new ones. Must not be called from one of them.
    void Stop();

private:
    struct Entry {
        // Requests no stop, because work that an ended thread has handed over may still use its token.
        ~Entry() { thread.Join(); }
        Thread thread;
        bool ended = false;
    };

    std::mutex mutex_; // guards everything below
    std::list<Entry> threads_;
    bool stopped_ = false;
};

}
