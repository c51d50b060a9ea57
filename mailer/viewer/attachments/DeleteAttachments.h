#pragma once

#include <memory>
#include <vector>

#include "message/content/MsgContent.h"
#include "store/actions/StandardActions.h"

namespace mailer::viewer {

// Returns an action that stores the message without these parts and then deletes the old one. The new message
// keeps the flags, colour, priority, memo and tags. It copies the message, so call it on a worker thread.
Result<std::shared_ptr<StoreAction>> CreateDeleteAttachmentsAction(const ActionRegistry& actions,
                                                                   const TMsgContent& content,
                                                                   const std::vector<Ref<TAttach>>& parts);

}
