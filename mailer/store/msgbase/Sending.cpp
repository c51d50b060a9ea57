#include "store/msgbase/Sending.h"

#include "core/Ascii.h"
#include "message/rfc822/Message.h"

namespace mailer {

namespace {

bool IsSMimeType(std::string_view type) {
    return type == "application/pkcs7-mime" || type == "application/x-pkcs7-mime";
}

SendableForm KindsOf(const TRFCMessagePart& root) {
    SendableForm form;
    const std::string type = root.MediaType(), first = root.GetPart(0).MediaType();
    form.hasAttachments = root.HasAttachments();
    form.isSigned = type == "multipart/signed";
    form.isSMime = IsSMimeType(type);
    form.isEncrypted = type == "multipart/encrypted" || type == "application/pgp-encrypted" ||
                       (form.isSigned && (first == "multipart/encrypted" || IsSMimeType(first)));
    form.wantsReturnReceipt = !Trim(root.Headers().Raw("Return-Receipt-To")).empty();
    return form;
}

}

Result<SendableForm> WriteSendableForm(TUnixMsgBase& base, MessageNumber number, const SendingHelp& help,
                                       OutputStream& output, SendableOptions options) {
    const auto stored = base.GetMessage(number);
    if (!stored) return stored.error();
    const auto body = base.FindBody(number);
    if (!body) return body.error();
    const auto message = ParseRFCMessage(body->file, body->offset, body->size);
    if (!message) return message.error();
    options.isOurs = !(*stored)->Get(MessageField::IsOurs).empty();
    auto envelope = MakeSendableMessage(*message, help, output, options);
    if (!envelope) return envelope.error();
    SendableForm form = KindsOf(message->Root());
    form.hasAttachments = form.hasAttachments || (options.isOurs && NamesLocalFiles(*message));
    form.envelope = std::move(*envelope);
    return form;
}

}
