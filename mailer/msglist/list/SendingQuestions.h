#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <vector>

#include "ui/shell/MessageId.h"

class QWidget;

namespace mailer {
struct Services;
}

// What the user is asked before stored messages leave. The messages are read as in VisitMessages. `send` is
// called if nothing had to be asked or the user agreed, unless `owner` was deleted meanwhile.
namespace mailer::msglist {

using MessageIds = std::vector<MessageId>;

// For drafts that are released: asks if some of them may have arrived already. If the user must choose the
// account of one first, an error says so.
void AskBeforeRelease(Services& services, QWidget& owner, const MessageIds& messages,
                      std::function<void()> send);

// For messages that are put into an Outbox: asks about those that the user has not written.
void AskBeforeQueuing(Services& services, QWidget& owner, const MessageIds& messages,
                      std::function<void(const MessageIds& own, const MessageIds& others)> send);

// For "Send again". `send` gets the messages by the numbers of the Outboxes that they belong into: each
// folder's own, and for a common folder the sender's.
void AskBeforeSendingAgain(Services& services, QWidget& owner, const MessageIds& messages,
                           std::function<void(const std::map<std::uint32_t, MessageIds>& byOutbox)> send);

}
