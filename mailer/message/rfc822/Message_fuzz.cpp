#include <cstdlib>

#include "message/rfc822/LocalFiles.h"
#include "message/rfc822/Message.h"

// Any bytes are a message with properly nested parts, and every query about them works.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace mailer;
    const std::string bytes(reinterpret_cast<const char*>(data), size);
    const TRFCMessage message = ParseRFCMessage(bytes);
    const auto check = [](bool holds) {
        if (!holds) std::abort();
    };
    for (std::size_t i = 0; i < message.GetPartCount(); ++i) {
        const TRFCMessagePart part = message.GetPart(i);
        check(part.Offset() <= part.BodyOffset() && part.BodyOffset() + part.BodySize() <= size);
        if (const TRFCMessagePart parent = part.Parent())
            check(parent.BodyOffset() <= part.Offset() &&
                  part.Offset() + part.Size() <= parent.Offset() + parent.Size());
        part.GetPartPath();
        part.FileName();
        part.IsAttachment();
        check(ReadAll(*part.Body()).operator bool());
        const HeaderFields fields = part.Headers();
        fields.Subject();
        fields.References();
        fields.Date();
        for (std::size_t f = 0; f < fields.Count(); ++f) fields.RawValue(f);
    }
    message.HasAttachments();
    check(*ReadAll(*message.Raw()) == bytes);
    std::string clean;
    StringOutput output(clean);
    check(CopyWithoutLocalFiles(message, output).operator bool());
    check(NamesLocalFiles(message) || clean == bytes);
    check(!NamesLocalFiles(ParseRFCMessage(clean)));
    return 0;
}
