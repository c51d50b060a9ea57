#include <cstdlib>

#include "core/Ascii.h"
#include "message/maker/MessageCopy.h"
#include "message/rfc822/LocalFiles.h"

// Whatever came from outside, its copy names no file of this machine, at no level.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace mailer;
    const TRFCMessage message = ParseRFCMessage(std::string(reinterpret_cast<const char*>(data), size));
    for (const auto attachments : {MessageCopy::Attachments::Keep, MessageCopy::Attachments::Drop}) {
        const Result<MessageCopy> copy = MessageCopy::Make(message, message.Root(), attachments);
        std::string bytes;
        StringOutput output(bytes);
        if (!copy || !copy->Write(output)) std::abort();
        if (NamesLocalFiles(ParseRFCMessage(bytes))) std::abort();
    }
    return 0;
}
