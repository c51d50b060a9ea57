#include "filters/sources/MemContentMsgSource.h"

#include "core/Texts.h"
#include "filters/conditions/TextNames.h"
#include "filters/sources/SearchText.h"
#include "message/rfc822/MessageRecords.h"

namespace mailer::filters {

TMemContentMsgSource::TMemContentMsgSource(const SourceContext& context, std::string rawMessage,
                                           std::uint64_t size)
    : TMsgSource(context),
      message_(ParseRFCMessage(std::move(rawMessage))),
      charset_(FindCharset(message_.Root().Charset())),
      size_(size) {}

std::chrono::sys_seconds TMemContentMsgSource::GetDate() {
    const std::optional<HeaderDate> date = message_.Headers().Date();
    return date ? date->time : GetReceivedDate();
}

Priority TMemContentMsgSource::GetPriority() {
    constexpr int kNormal = 3;
    const int priority = message_.Headers().Priority();
    return priority < kNormal ? Priority::High : priority > kNormal ? Priority::Low : Priority::Normal;
}

SignatureStatus TMemContentMsgSource::GetSignature() {
    SetUnanswered(Error(GetLng(NamedText::ConditionNeedsWholeMessage)));
    return {};
}

std::vector<std::string> TMemContentMsgSource::LoadHeaderValues(std::string_view name) {
    return DecodeHeaderValues(message_.Headers(), name, charset_);
}

std::string TMemContentMsgSource::LoadText(TextKind kind) {
    const HeaderFields fields = message_.Headers();
    switch (kind) {
        case TextKind::Header:
            return DecodeHeaderBlock(fields, charset_);
        case TextKind::Body:
            return LoadTextParts(message_, {}, nullptr);
        case TextKind::Entire:
            return GetText(TextKind::Header) + "\r\n" +
                   LoadTextParts(message_, {}, nullptr, {.withMarkup = true});
        case TextKind::AttachmentNames:
            return Join(AttachmentNames(message_), "\r\n");
        case TextKind::Tags:
            return fields.Text(fields.Has("X-Message-Tags") ? "X-Message-Tags" : "Message-Tags");
        default:
            return TMsgSource::LoadText(kind);
    }
}

std::string TMemContentMsgSource::GetSenderAddress() {
    for (const AddressField field : {AddressField::From, AddressField::Sender, AddressField::XSender})
        if (const TRFCAddressList list = message_.Headers().Addresses(field); !list.empty())
            return list[0].GetAddress();
    return {};
}

std::vector<std::string> TMemContentMsgSource::GetRecipientAddresses() {
    return RecipientAddresses(message_.Headers());
}

}
