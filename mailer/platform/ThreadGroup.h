#pragma once

#include <functional>
#include <list>
#include <mutex>
#include <stop_token>
#include <string>

#include "platform/Thread.h"

namespace mailer::platform {

// Owns the threads of work that nobody waits for. What a body uses, it owns or shares; nothing else may be
// gone before Stop() came back. A thread that has ended is joined when the next one starts.
class ThreadGroup {
public:
    ThreadGroup() = default;
    ThreadGroup(const ThreadGroup&) = delete;
    ThreadGroup& operator=(const ThreadGroup&) = delete;
    ~ThreadGroup() { Stop(); }

    // False after Stop(): the body never runs then.
    bool Start(std::string name, std::function<void(std::stop_token)> body);

    // Asks all of them to stop, waits until they have, and takes no more. Not called by one of them.
    void Stop();

private:
    struct Entry {
        Thread thread;
        bool ended = false;
    };

    std::mutex mutex_; // guards everything below
    std::list<Entry> threads_;
    bool stopped_ = false;
};

}
