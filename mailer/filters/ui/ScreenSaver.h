#pragma once

#include <mutex>

#include "core/platform/Clock.h"

namespace mailer::filters {

// Asks the desktop over D-Bus whether the screen saver runs. Safe from any thread.
class ScreenSaver {
public:
    explicit ScreenSaver(const platform::Clock& clock) : clock_(clock) {}

    // False if the desktop does not answer. An answer is reused for a few seconds.
    bool IsActive();

private:
    const platform::Clock& clock_;
    std::mutex mutex_; // Guards the next two.
    platform::SteadyTime validUntil_{};
    bool isActive_ = false;
};

}
