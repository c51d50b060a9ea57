#pragma once

#include <chrono>
#include <string_view>

namespace mailer {

// Returns whether the D-Bus server at this address accepts connections but does not answer within the limit.
// Only Unix sockets are tested.
bool IsBusFrozen(std::string_view address, std::chrono::milliseconds limit);

// Without this, the first widget waits forever for a frozen session bus. Call it before QApplication is made.
void AvoidFrozenSessionBus();

}
