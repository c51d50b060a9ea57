#pragma once

#include <QSocketNotifier>
#include <functional>
#include <memory>

namespace mailer {

// Turns SIGTERM, SIGINT and SIGHUP into a clean exit. Only one instance may exist at a time.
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
