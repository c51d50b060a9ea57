#pragma once

#include <poll.h>

#include <atomic>
#include <chrono>
#include <span>

#include "core/base/Result.h"

namespace mailer::net {

// A poll() that other threads can interrupt.
class Waiter {
public:
    enum class End { Ready, Silence, Woken, Aborted };

    Waiter();
    Waiter(const Waiter&) = delete;
    Waiter& operator=(const Waiter&) = delete;
    ~Waiter();

    // Ends the current wait and all later ones. Any thread may call it.
    void Abort();
    bool Aborted() const { return aborted_; }
    // Ends one wait that has `endsWhenWoken` set. Any thread may call it.
    void Wake();

    // Waits until one of the descriptors has an event, for at most `limit`.
    End Wait(std::span<pollfd> descriptors, std::chrono::milliseconds limit, bool endsWhenWoken = false);
    // Waits for one descriptor, and returns an error on a time-out or an abort.
    Status WaitFor(int descriptor, short events, std::chrono::milliseconds limit);

private:
    void Signal();

    int event_;
    std::atomic<bool> aborted_ = false;
    std::atomic<bool> woken_ = false;
};

// These return the standard errors of a connection.
Error SilenceError(std::chrono::milliseconds limit);
Error AbortError();
Error ClosedError();
// Returns the error for an errno value of a socket call. A reset connection counts as closed.
Error SocketError(int number);

}
