#pragma once

#include <QSocketNotifier>
#include <QTimer>
#include <chrono>
#include <functional>
#include <optional>

#include "core/platform/FileDescriptor.h"

namespace mailer {

// Calls a function once after some time. If the machine sleeps meanwhile, the call comes as soon as it wakes,
// whereas a QTimer would go on waiting.
class WakingTimer {
public:
    explicit WakingTimer(std::function<void()> act);

    void Start(std::chrono::nanoseconds wait);
    void Stop();

private:
    platform::FileDescriptor timer_;
    std::optional<QSocketNotifier> notifier_;
    QTimer fallback_; // for a process that is out of descriptors
};

}
