#include "net/transfer/OutgoingMessage.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "message/content/AccountSendingHelp.h"
#include "message/content/Secrecy.h"
#include "net/transfer/MessageFile.h"
#include "net/transfer/TextNames.h"
#include "store/msgbase/Sending.h"

namespace mailer {

namespace {

constexpr std::int32_t kSmallestPiece = 16; // KB
constexpr std::string_view kServedPrefix = "served: ";

AccountSendingHelp MakeHelp(const std::vector<std::filesystem::path>& folders, const TransferContext& context,
                            const TUser& account) {
    return {folders, context.dataFolder, [&context, &account](std::string_view name) {
                return context.expandList ? context.expandList(account, name) : std::vector<std::string>();
            }};
}

// Writes the message's text to its file and notes its size and whether it is pure ASCII.
class TextOutput final : public OutputStream {
public:
    explicit TextOutput(OutgoingMessage& message) : message_(message), output_(*message.text) {}
    Status Write(std::string_view bytes) override {
        message_.size += bytes.size();
        message_.eightBit =
            message_.eightBit || std::ranges::any_of(bytes, [](unsigned char c) { return c > 127; });
        return output_.Write(bytes);
    }
    Status Finish() override { return output_.Finish(); }

private:
    OutgoingMessage& message_;
    FileOutput output_;
};

Status CheckRules(const TUser& account, const TMailMessage& stored, const SendableForm& form) {
    const std::string_view sender = stored.Get(MessageField::SenderAddress);
    const std::vector<std::string>& to = form.envelope.recipients;
    if (to.empty())
        return Error(ErrorKind::Refused,
                     FormatText(NamedText::LogNotAddressed, sender, OnOneLine(stored.Subject())));
    if (form.hasAttachments && account.Get(AccountProperty::UserRights) &&
        account.Get(AccountProperty::SendRestriction))
        return Error(ErrorKind::Refused, FormatText(to.size() > 1 ? NamedText::LogAttachmentsProhibitedMany
                                                                  : NamedText::LogAttachmentsProhibited,
                                                    to.front(), stored.Subject()));
    if (account.Get(AccountProperty::ConfirmUnencrypted) && !form.isSMime && !form.isEncrypted &&
        !stored.record.Is(MessageFlag::SendingConfirmed))
        return Error(ErrorKind::Refused,
                     FormatText(NamedText::LogUnconfirmedRecipients, sender,
                                stored.Get(MessageField::RecipientAddresses), stored.Subject()));
    return {};
}

bool LacksProtection(const TransferContext& context, const SendableForm& form) {
    unsigned demands = 0;
    for (const std::string& address : form.envelope.recipients)
        if (context.getSecurityDemands) demands |= context.getSecurityDemands(address);
    return !form.isSMime && ((demands & SecurityDemand::Encryption && !form.isEncrypted) ||
                             (demands & SecurityDemand::Signature && !form.isSigned));
}

// Returns whether the message is a decrypted copy, which the user may have sent again or moved to the Outbox.
// One that was redirected has the field, too, but is encrypted anew.
bool IsReadableSecret(const ByteFile& text, const SendableForm& form) {
    if (form.isEncrypted || form.isSMime) return false;
    const std::uint64_t size = std::min<std::uint64_t>(text.Size().ValueOr(0), HeaderBlock::kMaxSize);
    const std::string start = text.ReadExactly(0, static_cast<std::size_t>(size)).ValueOr({});
    HeaderBlock header;
    header.Read(start);
    return header.Fields().Has(kDecryptedField);
}

Status SplitIfLarge(const TUser& account, OutgoingMessage& message) {
    const auto limit =
        static_cast<std::uint64_t>(std::max(account.Get(AccountProperty::SplitSize), kSmallestPiece)) * 1024;
    if (message.size <= limit) return {};
    const auto parsed = ParseRFCMessage(message.text);
    if (!parsed) return parsed.error();
    auto pieces = SplitMessage(*parsed, limit);
    if (!pieces) return pieces.error();
    message.pieces = std::move(*pieces);
    return {};
}

}

Result<std::shared_ptr<ByteFile>> OutgoingMessage::OpenPiece(std::size_t index) const {
    if (pieces.empty()) return text;
    auto file = MakeMessageFile(pieces[index].size);
    if (!file) return file;
    FileOutput output(**file);
    if (auto written = pieces[index].WriteTo(output); !written) return written.error();
    if (auto finished = output.Finish(); !finished) return finished.error();
    return file;
}

Result<OutgoingMessage> PrepareOutgoing(const TransferContext& context, const TUser& account,
                                        FolderHandle& outbox, const TMailMessage& stored,
                                        const std::vector<std::filesystem::path>& attachmentFolders,
                                        bool& lacksProtection) {
    const auto notExported = [](const Error& cause) {
        return Error(ErrorKind::Other, GetLng(NamedText::LogNotExported), cause.text);
    };
    OutgoingMessage message;
    message.number = stored.record.number;
    // Files that the message only names make it larger by an unknown amount.
    const bool grows = !stored.Get(MessageField::ExternalFiles).empty();
    auto file = MakeMessageFile(grows ? UINT64_MAX : stored.record.size);
    if (!file) return notExported(file.error());
    message.text = std::move(*file);

    TextOutput output(message);
    FolderBase base = outbox.OpenBase();
    auto form = WriteSendableForm(
        base.base, message.number, MakeHelp(attachmentFolders, context, account), output,
        {.isOutgoing = true,
         .uuencodeFiles = account.Get(AccountProperty::AttachmentEncoding) == 1,
         .headerEncoding = static_cast<HeaderEncoding>(account.Get(AccountProperty::HeaderEncoding)),
         .now = context.clock.NowSeconds(),
         .isLate = (stored.record.extendedFlags & ExtendedFlag::NeedsNewDate) != 0});
    if (!form) return notExported(form.error());
    if (auto finished = output.Finish(); !finished) return notExported(finished.error());
    lacksProtection = (stored.record.extendedFlags & ExtendedFlag::AwaitsProtection) != 0 ||
                      IsReadableSecret(*message.text, *form) || LacksProtection(context, *form);
    if (lacksProtection) return Error(ErrorKind::Refused, GetLng(Text::ThisMessageMustBeSigned));
    if (auto allowed = CheckRules(account, stored, *form); !allowed) return allowed.error();
    if (context.checkForViruses)
        if (auto clean = context.checkForViruses(message.text, account); !clean) return clean.error();

    message.envelope = std::move(form->envelope);
    message.deliveryStatus = form->wantsReturnReceipt;
    message.served = GetServedRecipients(stored.Get(MessageField::ServerId));
    std::erase_if(message.envelope.recipients, [&](const std::string& address) {
        return std::ranges::any_of(message.served,
                                   [&](const std::string& other) { return IsSameAddress(other, address); });
    });
    if (stored.record.Is(MessageFlag::SplitWanted))
        if (auto split = SplitIfLarge(account, message); !split)
            return Error(ErrorKind::Other,
                         FormatText(NamedText::LogNotSplit, stored.Get(MessageField::RecipientAddresses),
                                    stored.Subject()),
                         split.error().text);
    return message;
}

std::string ServedRecipientsId(const std::vector<std::string>& served) {
    return std::string(kServedPrefix) + Join(served, " ");
}

std::vector<std::string> GetServedRecipients(std::string_view serverId) {
    std::vector<std::string> served;
    if (!serverId.starts_with(kServedPrefix)) return served;
    for (const std::string_view address : Split(serverId.substr(kServedPrefix.size()), ' '))
        served.emplace_back(address);
    return served;
}

}
