#pragma once

#include <atomic>
#include <mutex>

namespace mailer {

// What the driver for tests does to its token. It counts what it passes on.
struct DriverFaults {
    std::atomic<bool> isUnplugged = false;
    std::mutex hangs;                             // While it is locked, C_GetSlotList does not return.
    std::atomic<int> calls = 0;                   // those of C_GetSlotList that have not returned
    std::atomic<bool> unplugsAtOperation = false; // when an operation with a key begins
    std::atomic<int> sessionsUntilOther = 0;      // With the last one, another card is in the reader.
    std::atomic<bool> isOther = false;
    std::atomic<unsigned long> flags = 0; // CKF_..., in addition to the real ones
    std::atomic<int> logins = 0, logouts = 0;
};

}
