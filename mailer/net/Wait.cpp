/*
 * Waits for sockets with poll() and adds an eventfd to each wait, so that another thread can end
 * it. Abort and Wake set a flag and then signal the eventfd; the waiting thread empties it and
 * learns the cause from the flags.
 */
#include "net/Wait.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <system_error>
#include <vector>

#include "core/Texts.h"
#include "net/TextNames.h"

namespace mailer::net {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// Non-blocking, so that neither signalling nor emptying it can hang.
Waiter::Waiter() : event_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    if (event_ < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
}

Waiter::~Waiter() { ::close(event_); }

void Waiter::Abort() {
    // Set before the signal. The other way round, the waiter could empty the event, find no flag
    // and sleep on.
    aborted_ = true;
    Signal();
}

void Waiter::Wake() {
    woken_ = true;
    Signal();
}

void Waiter::Signal() {
    const std::uint64_t one = 1;
    // The write fails only if the counter overflows.
    [[maybe_unused]] const auto written = ::write(event_, &one, sizeof one);
}

Waiter::End Waiter::Wait(std::span<pollfd> descriptors, milliseconds limit, bool endsWhenWoken) {
    // Fixed once, so interruptions don't prolong the wait.
    const auto end = steady_clock::now() + limit;
    std::vector<pollfd> all(descriptors.begin(), descriptors.end());
    all.push_back({event_, POLLIN, 0});
    for (;;) {
        if (aborted_) return End::Aborted;
        // Takes the wake-up, so it ends one wait only. A wait that ignores it leaves the flag for
        // a later one.
        if (endsWhenWoken && woken_.exchange(false)) return End::Woken;
        // Rounded up, as 0.4 ms would otherwise become 0 and make the loop spin.
        const auto left = std::chrono::ceil<milliseconds>(end - steady_clock::now());
        const int timeout = static_cast<int>(std::clamp<std::int64_t>(left.count(), 0, 3'600'000));
        const int ready = ::poll(all.data(), all.size(), timeout);
        if (ready < 0 && errno != EINTR) return End::Aborted;
        // Longer limits run in slices of an hour: 90 minutes take one poll of 60 and one of 30.
        if (ready == 0 && left.count() <= timeout) return End::Silence;
        if (ready <= 0) continue;
        if (all.back().revents) {
            std::uint64_t count;
            // Without this, each later poll would return at once.
            [[maybe_unused]] const auto read = ::read(event_, &count, sizeof count);
            if (ready == 1) continue; // The top of the loop finds out why.
        }
        if (aborted_) return End::Aborted;
        for (std::size_t i = 0; i < descriptors.size(); ++i) descriptors[i].revents = all[i].revents;
        return End::Ready;
    }
}

Status Waiter::WaitFor(int descriptor, short events, milliseconds limit) {
    pollfd one{descriptor, events, 0};
    switch (Wait({&one, 1}, limit)) {
        case End::Ready:
            return {};
        case End::Silence:
            return SilenceError(limit);
        default:
            return AbortError();
    }
}

Error SilenceError(milliseconds limit) {
    // Rounded up, so 1500 ms is reported as 2 seconds.
    return {ErrorKind::TimedOut,
            FormatText(NamedText::NetSilence, std::chrono::ceil<std::chrono::seconds>(limit).count())};
}

Error ClosedError() { return {ErrorKind::Closed, GetLng(NamedText::NetClosed)}; }

Error SocketError(int number) {
    const std::string text = std::generic_category().message(number);
    if (number == ECONNRESET || number == EPIPE) return {ErrorKind::Closed, ClosedError().text, text};
    if (number == ECONNREFUSED) return {ErrorKind::Refused, text};
    return {number == ETIMEDOUT ? ErrorKind::TimedOut : ErrorKind::Other, text};
}

Error AbortError() { return {ErrorKind::Cancelled, GetLng(NamedText::NetAborted)}; }

}
