#pragma once

#include <atomic>

namespace mailer {

// What the driver for tests does to its token. It counts what it passes on.
struct DriverFaults {
    std::atomic<bool> isUnplugged = false;
    std::atomic<bool> hangs = false;              // until it is reset and notified
    std::atomic<bool> unplugsAtOperation = false; // when an operation with a key begins
    std::atomic<unsigned long> flags = 0;         // CKF_..., in addition to the real ones
    std::atomic<int> logins = 0, logouts = 0;
};

}
