#pragma once

#include <functional>
#include <vector>

#include "store/msgbase/MailMessage.h"
#include "ui/shell/MessageId.h"

class QWidget;

namespace mailer {
struct Services;
}

namespace mailer::msglist {

// Reads the messages in this order and passes each one that still exists to `visit`, which must be safe on
// any thread. Many messages are read on a worker, with a progress window that can cancel it. Then `done` is
// called on the main thread, unless `owner` was deleted meanwhile.
void VisitMessages(Services& services, QWidget& owner, std::vector<MessageId> messages,
                   std::function<void(MessageId, const TMailMessage&)> visit,
                   std::function<void(bool isComplete)> done);

}
