#pragma once

#include <memory>
#include <stop_token>

namespace mailer {

// Waits until no other window asks for a password or PIN. A second one would take the rest of what the user
// is typing, and a token counts that as a wrong PIN. Keep the result until the window has closed, which may
// be after the caller has stopped waiting for the answer. It is null if a stop was requested. Call this on a
// worker thread; on the main thread, it does not wait.
std::shared_ptr<void> BeginSecretQuestion(const std::stop_token& stop = {});

}
