#pragma once

#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "message/maker/MakerParts.h"
#include "message/maker/MessageCopy.h"
#include "message/rfc822/Message.h"

// Parts that carry the original message in a reply, forward or report.
namespace mailer {

// Returns the whole message as an attachment.
std::unique_ptr<TMsgMakerPart> MakeOriginalMessagePart(
    TRFCMessage message, MessageCopy::Attachments attachments = MessageCopy::Attachments::Keep);

// Returns a part with only the header.
Result<std::unique_ptr<TMsgMakerPart>> MakeOriginalHeaderPart(const TRFCMessage& message);

// Returns unchanged copies of the attachments whose names match one of the masks ("*.pdf, *.doc").
std::vector<std::unique_ptr<TMsgMakerPart>> MakeOriginalFileParts(const TRFCMessage& message,
                                                                  std::string_view masks = "*");

}
