#pragma once

#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "message/maker/MakerParts.h"
#include "message/maker/MessageCopy.h"
#include "message/rfc822/Message.h"

// What a new message carries along of the one that it is made from.
namespace mailer {

// The whole message, attached.
std::unique_ptr<TMsgMakerPart> MakeOriginalMessagePart(
    TRFCMessage message, MessageCopy::Attachments attachments = MessageCopy::Attachments::Keep);

// Its header alone.
Result<std::unique_ptr<TMsgMakerPart>> MakeOriginalHeaderPart(const TRFCMessage& message);

// Its attachments whose names match one of the masks ("*.pdf, *.doc"), each as its sender made it.
std::vector<std::unique_ptr<TMsgMakerPart>> MakeOriginalFileParts(const TRFCMessage& message,
                                                                  std::string_view masks = "*");

}
