#pragma once

#include <poll.h>

#include <atomic>
#include <chrono>
#include <span>

#include "core/base/Result.h"

namespace mailer::net {

// What all waits of a connection stand on: poll(), which other threads can end.
class Waiter {
public:
    enum class End { Ready, Silence, Woken, Aborted };

    Waiter();
    Waiter(const Waiter&) = delete;
    Waiter& operator=(const Waiter&) = delete;
    ~Waiter();

    // Ends the present wait and all later ones. From any thread.
    void Abort();
    bool Aborted() const { return aborted_; }
    // Ends one wait that asks for it. From any thread.
    void Wake();

    // Until one of the descriptors has an event, for at most `limit`.
    End Wait(std::span<pollfd> descriptors, std::chrono::milliseconds limit, bool endsWhenWoken = false);
    // The same for one descriptor; the error says why it did not come to the events.
    Status WaitFor(int descriptor, short events, std::chrono::milliseconds limit);

private:
    void Ring();

    int bell_;
    std::atomic<bool> aborted_ = false;
    std::atomic<bool> woken_ = false;
};

// How a wait without success reads to people.
Error SilenceError(std::chrono::milliseconds limit);
Error AbortError();
Error ClosedError();
// Returns the error for an errno value of a socket call. A reset connection counts as closed.
Error SocketError(int number);

}
