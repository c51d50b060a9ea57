#include "editor/draft/Assembly.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "editor/draft/TextNames.h"
#include "message/content/PartWriter.h"

namespace mailer::editor {

namespace {

// An attachment in the transfer encoding that the user chose.
class EncodedPart final : public TMsgMakerPart {
public:
    EncodedPart(Ref<TAttach> part, TransferEncoding encoding) : part_(std::move(part)), encoding_(encoding) {}

    Status Prepare(const PartStyle&) override {
        Result<PartWriter> writer = PartWriter::Make(part_, {.encoding = encoding_});
        if (!writer) return writer.error();
        writer_ = std::move(*writer);
        return {};
    }
    std::string GetHeaders() const override { return writer_->Header(); }
    Status WriteBody(OutputStream& output) const override { return writer_->WriteBody(output); }

private:
    Ref<TAttach> part_;
    TransferEncoding encoding_;
    std::optional<PartWriter> writer_;
};

// Gives the maker the number of an event that is created only after the message has been stored.
class ReservedEvent final : public SendingSchedule {
public:
    explicit ReservedEvent(std::int32_t event) : event_(event) {}
    std::int32_t Add(const TUser&, std::string_view, std::string_view, std::string_view) override {
        return event_;
    }

private:
    std::int32_t event_;
};

class DraftProtector final : public MessageProtector {
public:
    explicit DraftProtector(MessageProtector* engine) : engine_(engine) {}
    Status Protect(std::shared_ptr<const ByteFile> plainMessage, const TUser& account, bool, bool,
                   OutputStream& output, std::stop_token stop) override {
        return engine_->EncryptForSender(std::move(plainMessage), account, output, std::move(stop));
    }

private:
    MessageProtector* engine_;
};

std::unique_ptr<TMsgMakerPart> MakeBody(const TEditContent& content) {
    std::string_view plain;
    for (const TEditContentPart& part : content.parts) {
        if (part.contentType == "text/html") return MakeHtmlPart(part.text, content.related, plain);
        plain = part.text;
    }
    return std::make_unique<TMsgMakerTextPart>(plain);
}

bool IsOnePlainText(const Draft& draft, const TEditContent& content) {
    return draft.attachments.empty() && content.related.empty() && content.parts.size() <= 1 &&
           (content.parts.empty() || content.parts.front().contentType == "text/plain");
}

bool IsAsciiText(const TEditContent& content) {
    return content.parts.empty() ||
           std::ranges::all_of(content.parts.front().text, [](unsigned char c) { return c < 128; });
}

Error Refusal(std::string text) { return {ErrorKind::Refused, std::move(text)}; }

}

Result<Protection> ChooseProtection(const Draft& draft, const TEditContent& content, const MakerHelp& help,
                                    const EditorHooks& hooks) {
    using namespace RecipientSecurity;
    std::uint16_t bits = 0;
    std::vector<std::string> againstMethod, againstPgpMime;
    for (const std::string& address : draft.Recipients()) {
        const std::uint16_t own = hooks.getRecipientSecurity ? hooks.getRecipientSecurity(address) : 0;
        if (own & (NeverPgp | NeverSmime)) againstMethod.push_back(address);
        if (own & NeverPgpMime) againstPgpMime.push_back(address);
        bits |= own;
    }

    const DraftOptions& options = draft.options;
    Protection protection{.sign = options.sign || bits & Sign, .encrypt = options.encrypt || bits & Encrypt};
    if (!protection.sign && !protection.encrypt) return protection;

    const bool usePgp = !(bits & NeverPgp) && (bits & UsePgp || options.usePgp);
    const bool useSmime = !(bits & NeverSmime) && (bits & UseSmime || options.useSmime);
    if (!usePgp && !useSmime)
        return Refusal(againstMethod.empty()
                           ? GetLng(NamedText::EdNoProtectionMethod)
                           : FormatText(NamedText::EdRecipientForbidsProtection, Join(againstMethod, ", ")));

    if (help.smime && ChooseProtector(help, *draft.account, useSmime, usePgp) == help.smime) {
        protection.protector = help.smime;
    } else if (usePgp) {
        const bool needsMime = !IsOnePlainText(draft, content);
        // Programs disagree about the charset of an inline signature.
        const bool prefersMime = needsMime || (protection.sign && !IsAsciiText(content));
        bool useMime = options.pgpMime == PgpMime::On || (options.pgpMime == PgpMime::Auto && prefersMime);
        if (options.pgpMime == PgpMime::Off)
            useMime = bits & AlwaysPgpMime || (bits & PgpMimeIfNeeded && prefersMime);
        if (bits & NeverPgpMime) useMime = false;
        if (!useMime && needsMime && protection.encrypt)
            return Refusal(againstPgpMime.empty() ? GetLng(NamedText::EdNeedsPgpMime)
                                                  : FormatText(NamedText::EdRecipientForbidsPgpMime,
                                                               Join(againstPgpMime, ", ")));
        protection.protector = useMime ? help.openPgp : hooks.inlineOpenPgp;
    }
    if (!protection.protector) return Refusal(GetLng(NamedText::EdProtectionUnavailable));
    return protection;
}

Result<Protection> ChooseDraftProtection(const Draft& draft, const MakerHelp& help) {
    if (!draft.options.encrypt && !draft.quotesSecret) return Protection();
    MessageProtector* protector =
        ChooseProtector(help, *draft.account, draft.options.useSmime, draft.options.usePgp);
    if (!protector) return Refusal(GetLng(NamedText::EdDraftNeedsMethod));
    return Protection{.encrypt = true, .protector = protector, .isForSender = true};
}

Result<AssembledMessage> AssembleMessage(const AssemblyRequest& request, const MakerHelp& help,
                                         std::stop_token stop) {
    using Priority = TMsgHeaderMaker::Priority;
    const Draft& draft = request.draft;
    const DraftOptions& options = draft.options;

    ReservedEvent event(request.event);
    MakerHelp chosen = help;
    chosen.schedule = &event;
    DraftProtector forSender(request.protection.protector);
    chosen.smime = chosen.openPgp =
        request.protection.isForSender ? &forSender : request.protection.protector;
    TMessageMaker maker(draft.account, chosen, std::move(stop));
    for (const std::string& name : maker.HeaderNames()) maker.SetHeader(name, {});
    for (const DraftField& field : draft.fields) {
        if (field.isAddresses) {
            maker.SetAddressHeader(field.name, field.text);
            maker.AllowLocalRecipients(field.text);
        } else {
            maker.SetHeader(field.name, field.text);
        }
    }
    if (draft.isResent) maker.SetAddressHeader("Resent-from", SenderOf(*draft.account));
    if (request.isDraft) {
        maker.SetHeader("X-Jox-Referred-Message", draft.referredLink);
        maker.SetHeader(kFurtherLinksField, Join(draft.furtherLinks, " "));
    }

    maker.SetCharset(options.charset);
    maker.options.isFromEditor = true;
    maker.options.sign = request.protection.sign;
    maker.options.encrypt = request.protection.encrypt;
    maker.options.askReadingConfirmation = options.readConfirm;
    maker.options.askReceipt = options.receiptConfirm;
    maker.options.postponedUntil = options.delay;
    maker.options.priority = options.priority > 0   ? Priority::High
                             : options.priority < 0 ? Priority::Low
                                                    : Priority::Normal;

    if (!maker.options.sign && !maker.options.encrypt)
        maker.Parts().SetPreamble(" This is a multipart MIME-coded message");
    maker.Add(MakeBody(request.content));
    for (const auto& [part, encoding] : draft.attachments) {
        // The window keeps using its own object.
        if (encoding && !part->IsMessage())
            maker.Add(std::make_unique<EncodedPart>(part->Clone(), *encoding));
        else
            maker.Add(std::make_unique<TMsgMakerSinglePart>(part->Clone()));
    }

    Result<std::shared_ptr<ByteFile>> file = maker.MakeFile();
    if (!file) return file.error();
    return AssembledMessage{std::move(*file), maker.MessageId()};
}

}
