#pragma once

#include <stop_token>

#include "core/base/Result.h"

namespace mailer {

class FolderHandle;

// Another device, such as the user's phone, may have sent, changed or deleted what waits in an Outbox on a
// server. Brings the local copy up to date, and fails if the server does not answer within two minutes. Call
// it before something is sent from there. A local Outbox needs no connection. Not for the main thread.
Status ListServerOutbox(const FolderHandle& outbox, std::stop_token stop);

}
