#pragma once

#include <atomic>
#include <mutex>

namespace mailer {

// What the driver for tests does to its tokens. It counts what it passes on. All have one serial number, like
// those of a card with several PINs. A new one is found only by a call of C_GetSlotList without a list.
//
// If the environment has the name kDriverCrash, the driver crashes while it is loaded ("load") or lists its
// slots
// ("list").
inline constexpr char kDriverCrash[] = "TEST_DRIVER_CRASH";
struct DriverFaults {
    std::atomic<bool> isUnplugged = false;
    std::mutex hangs;                             // While it is locked, C_GetSlotList does not return.
    std::mutex typing;                            // While it is locked, the user types the PIN on the reader.
    std::atomic<int> calls = 0;                   // those of C_GetSlotList that have not returned
    std::atomic<bool> unplugsAtOperation = false; // when an operation with a key begins
    std::atomic<int> sessionsUntilOther = 0;      // With the last one, another card is in the reader.
    std::atomic<bool> isOther = false;
    std::atomic<unsigned long> flags = 0; // CKF_..., in addition to the real ones
    std::atomic<int> logins = 0, logouts = 0;
};

}
