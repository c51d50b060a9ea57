#pragma once

#include <optional>

#include "message/rfc822/Message.h"
#include "plugins/objects/Messages.h"

namespace mailer::plugins {

// Returns the parts of a stored message, or null if it cannot be read. No message gives an empty structure.
// A structure and its parts are used by one thread at a time.
Held<kvx::IKVXMessageStructure> MakeStructure(Environment& environment, const MessagePlace& message);

std::optional<TRFCMessage> ReadMessage(Environment& environment, const MessagePlace& message);
// Copies raw bytes of a part. They must all be inside it.
Code CopyRange(const TRFCMessage& message, const TRFCMessagePart& part, kvx::IStream* target, Int offset,
               Int count);

}
