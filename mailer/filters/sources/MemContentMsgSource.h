#pragma once

#include <string>

#include "filters/conditions/MsgSource.h"
#include "message/rfc822/Message.h"

namespace mailer::filters {

// The source for a message that is not in a folder, such as a header that a POP3 server sent for selective
// download. It has no flags, colour or memo, and counts as received now.
class TMemContentMsgSource final : public TMsgSource {
public:
    // `size` is that of the whole message, of which `rawMessage` may be only the beginning.
    TMemContentMsgSource(const SourceContext& context, std::string rawMessage, std::uint64_t size);

    std::uint64_t GetSize() override { return size_; }
    std::chrono::sys_seconds GetDate() override;
    std::chrono::sys_seconds GetReceivedDate() override { return Context().clock->NowSeconds(); }
    std::int32_t GetColourGroup() override { return 0; }
    Priority GetPriority() override;
    bool TestState(MessageState) override { return false; }
    // A header does not tell. Conditions that ask for a signature must not decide about the message.
    SignatureStatus GetSignature() override;

protected:
    std::vector<std::string> LoadHeaderValues(std::string_view name) override;
    std::string LoadText(TextKind kind) override;
    std::string GetSenderAddress() override;
    std::vector<std::string> GetRecipientAddresses() override;

private:
    const TRFCMessage message_;
    const Charset* const charset_; // of header text without a label
    const std::uint64_t size_;
};

}
