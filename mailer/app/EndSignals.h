#pragma once

#include <QSocketNotifier>
#include <functional>
#include <memory>

namespace mailer {

// Has the program end in order when the system or a terminal tells it to (SIGTERM, SIGINT, SIGHUP). One at a
// time.
class EndSignals {
public:
    // `end` is called from the event loop.
    explicit EndSignals(std::function<void()> end);
    ~EndSignals();
    EndSignals(const EndSignals&) = delete;

private:
    std::unique_ptr<QSocketNotifier> arrival_;
};

}
