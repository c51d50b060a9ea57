#include "filters/sources/MsgMsgSource.h"

#include <algorithm>
#include <utility>

#include "message/charsets/HeaderText.h"
#include "message/content/AttachmentFiles.h"
#include "message/content/ContentLoader.h"
#include "message/content/TextPieces.h"
#include "store/msgbase/MessageTexts.h"

namespace mailer::filters {

TMsgMsgSource::TMsgMsgSource(const SourceContext& context) : TMsgMsgSource(context, {}) {}

TMsgMsgSource::TMsgMsgSource(const SourceContext& context, Options options)
    : TMsgSource(context), options_(options), message_(MakeRef<TMailMessage>()) {}

TMsgMsgSource::~TMsgMsgSource() = default;

void TMsgMsgSource::Reset(Ref<FolderHandle> folder) {
    folder_ = std::move(folder);
    body_.reset();
    isBodyLookedUp_ = isHeaderLoaded_ = readFailed_ = isHeaderMissing_ = false;
    ResetFieldCache();
    ClearParams();
}

void TMsgMsgSource::SetMessage(Ref<FolderHandle> folder, Ref<TMailMessage> message) {
    Reset(std::move(folder));
    message_ = std::move(message);
    row_ = nullptr;
}

void TMsgMsgSource::Relocate(Ref<FolderHandle> folder, Ref<TMailMessage> message) {
    folder_ = std::move(folder);
    message_ = std::move(message);
    isBodyLookedUp_ = isHeaderLoaded_ = false;
}

void TMsgMsgSource::SetRow(Ref<FolderHandle> folder, const MessageRow& row) {
    Reset(std::move(folder));
    row_ = &row;
}

std::string_view TMsgMsgSource::Indexed(MessageField field) const {
    return row_ ? row_->Text(field) : message_->Get(field);
}

std::string TMsgMsgSource::Decoded(MessageField field) const {
    return DecodeStored(Indexed(field), CharsetKey());
}

std::chrono::sys_seconds TMsgMsgSource::GetDate() {
    return TimeOf(Record().date != 0 ? Record().date : Record().received);
}

Priority TMsgMsgSource::GetPriority() {
    const std::int32_t stored = Record().priority;
    return stored > 0 ? Priority::High : stored < 0 ? Priority::Low : Priority::Normal;
}

bool TMsgMsgSource::TestState(MessageState state) {
    constexpr std::uint32_t kFlags[] = {MessageFlag::Read,     MessageFlag::Flagged, MessageFlag::Attachments,
                                        MessageFlag::Signed,   MessageFlag::Replied, MessageFlag::Parked,
                                        MessageFlag::Forwarded};
    if (state == MessageState::WithAttachments) return Record().HasAttachments();
    return Record().Is(kFlags[static_cast<int>(state)]);
}

SignatureStatus TMsgMsgSource::GetSignature() {
    const Ref<TMsgContent> content = LoadContent(false);
    return content ? SignatureOf(*content) : SignatureStatus{};
}

RecordCharset TMsgMsgSource::GetCharset() const {
    return {.charset = FindCharsetByKey(CharsetKey()), .isChosen = Record().Is(MessageFlag::CharsetChosen)};
}

std::optional<StoredBody> TMsgMsgSource::LookUpBody(TUnixMsgBase::Need need) {
    if (!folder_ || Record().Is(MessageFlag::NoBody)) return std::nullopt;
    Result<StoredBody> found = row_ ? row_->FindBody(need != TUnixMsgBase::Need::Unverified)
                                    : folder_->OpenBase()->FindBody(Record().number, need);
    readFailed_ |= !found;
    return found ? std::optional(std::move(*found)) : std::nullopt;
}

const std::optional<StoredBody>& TMsgMsgSource::FindBody() {
    if (!std::exchange(isBodyLookedUp_, true)) body_ = LookUpBody(TUnixMsgBase::Need::WhatIsThere);
    readFailed_ |= Record().Is(MessageFlag::NoBody | MessageFlag::HeaderOnly); // The text is on a server.
    return body_;
}

// Only a message that this program wrote may name a file, and only one in the attachment folder.
std::shared_ptr<const LocalFileFinder> TMsgMsgSource::MakeFileFinder() const {
    if (Indexed(MessageField::IsOurs).empty()) return nullptr;
    return std::make_shared<AttachmentFolders>(std::vector{folder_->Account().GetAttachmentDir()},
                                               Context().dataFolder);
}

HeaderFields TMsgMsgSource::LoadHeader() {
    isHeaderMissing_ = folder_ && Record().Is(MessageFlag::NoBody);
    if (std::exchange(isHeaderLoaded_, true)) return header_.Fields();
    rawHeader_.clear();
    header_.Read(rawHeader_);
    // Verifying the checksum would read the whole message.
    const std::optional<StoredBody> body = body_ ? body_ : LookUpBody(TUnixMsgBase::Need::Unverified);
    if (!body) return header_.Fields();
    const std::uint64_t limit = std::min<std::uint64_t>(body->size, HeaderBlock::kMaxSize);
    for (std::uint64_t size = 4096;; size *= 8) {
        auto front = body->file->ReadExactly(body->offset, static_cast<std::size_t>(std::min(size, limit)));
        readFailed_ |= !front;
        if (!front) break;
        rawHeader_ = std::move(*front);
        if (header_.Read(rawHeader_) || size >= limit) break;
    }
    return header_.Fields();
}

std::string TMsgMsgSource::NameAndAddressOf(MessageField nameField, MessageField addressField) const {
    const std::string name = DecodeHeaderText(Indexed(nameField), GetCharset().charset, HeaderUse::Phrase);
    const std::string address(Indexed(addressField));
    return name.empty() || name == address ? address : name + " <" + address + ">";
}

// Returns nothing for a field that the index does not hold.
std::optional<std::string> TMsgMsgSource::FindIndexedHeader(std::string_view name) const {
    using enum MessageField;
    if (EqualNoCase(name, "Subject")) return Decoded(RawSubject);
    if (EqualNoCase(name, "From")) return NameAndAddressOf(RawSenderName, SenderAddress);
    if (EqualNoCase(name, "Reply")) return NameAndAddressOf(RawReplyToName, ReplyToAddress);
    if (EqualNoCase(name, "Comments")) return Decoded(RawComments);
    if (EqualNoCase(name, "Organization")) return Decoded(RawOrganization);
    if (EqualNoCase(name, "Message-ID")) return std::string(Indexed(MessageId));
    if (EqualNoCase(name, "References")) {
        const std::string list = UnpackText(Indexed(References));
        return Join(SplitLines(list), "\n");
    }
    // The index keeps To, Cc and Bcc as one list, which has to do when there is no header.
    if (folder_ && !Record().Is(MessageFlag::NoBody)) return std::nullopt;
    if (EqualNoCase(name, "To")) return NameAndAddressOf(RawRecipientNames, RecipientAddresses);
    if (EqualNoCase(name, "Reply-To")) return NameAndAddressOf(RawReplyToName, ReplyToAddress);
    if (EqualNoCase(name, "Date") && Record().date != 0) return FormatRFCDate(TimeOf(Record().date));
    return std::nullopt;
}

std::vector<std::string> TMsgMsgSource::LoadHeaderValues(std::string_view name) {
    if (std::optional<std::string> indexed = FindIndexedHeader(name)) return {std::move(*indexed)};
    return DecodeHeaderValues(LoadHeader(), name, GetCharset().charset);
}

Ref<TMsgContent> TMsgMsgSource::LoadContent(bool decrypt) {
    if (!Record().Complete() || !FindBody()) return nullptr;
    ContentOptions options = ContentOptions::PlainText();
    options.decrypt = decrypt;
    auto content = TMsgContentLoader(options, {.files = MakeFileFinder(), .security = Context().security})
                       .LoadFromBody(*folder_, row_ ? *row_->Message() : *message_, *body_);
    readFailed_ |= !content;
    return std::move(content).ValueOr(nullptr);
}

std::string TMsgMsgSource::LoadSecureText(TextKind kind) {
    if (!options_.decodeSecureParts || !Context().security || !FindBody()) return {};
    const auto message = ParseRFCMessage(body_->file, body_->offset, body_->size);
    for (std::size_t i = 0; message && i < message->GetPartCount(); ++i) {
        const std::string type = message->GetPart(i).MediaType();
        if (!type.ends_with("pkcs7-mime") && type != "multipart/encrypted" && type != "multipart/signed")
            continue;
        const Ref<TMsgContent> content = LoadContent(true);
        if (!content) break;
        return kind == TextKind::Body ? content->GetText().ValueOr({}) : AttachmentNamesOf(*content);
    }
    return {};
}

std::string TMsgMsgSource::LoadBody(bool withMarkup) {
    if (!FindBody()) return {};
    const auto message = ParseRFCMessage(body_->file, body_->offset, body_->size);
    readFailed_ |= !message;
    if (!message) return {};
    return LoadTextParts(*message, GetCharset(), MakeFileFinder().get(), {.withMarkup = withMarkup}) +
           LoadSecureText(TextKind::Body);
}

std::string TMsgMsgSource::LoadText(TextKind kind) {
    using enum MessageField;
    switch (kind) {
        case TextKind::Senders:
            if (!options_.addressesFromIndex) break;
            return Join(std::array{Decoded(RawSenderName), std::string(Indexed(SenderAddress)),
                                   Decoded(RawReplyToName), std::string(Indexed(ReplyToAddress))},
                        "\r\n");
        case TextKind::Recipients:
            if (!options_.addressesFromIndex) break;
            return Decoded(RawRecipientNames) + "\r\n" + std::string(Indexed(RecipientAddresses));
        case TextKind::Header:
            return DecodeHeaderBlock(LoadHeader(), GetCharset().charset);
        case TextKind::Body:
            return LoadBody(false);
        case TextKind::Entire:
            return DecodeHeaderBlock(LoadHeader(), GetCharset().charset) + "\r\n" + LoadBody(true);
        case TextKind::Memo:
            return UnpackText(Indexed(Memo));
        case TextKind::Tags:
            return Decoded(Tags);
        case TextKind::AttachmentNames: {
            std::string names(Record().HasAttachments() ? Indexed(AttachmentNames) : "");
            // The index does not name the files inside it.
            const auto isTnef = [](std::string_view name) { return EqualNoCase(name, "winmail.dat"); };
            if (std::ranges::any_of(SplitLines(names), isTnef))
                if (const Ref<TMsgContent> content = LoadContent(false))
                    names = AttachmentNamesOf(*content) + "\n";
            return Join(SplitLines(names + LoadSecureText(kind)), "\r\n");
        }
        default:
            break;
    }
    // The index has the addresses, so a missing header matters only to conditions that name its fields.
    const bool wasMissing = isHeaderMissing_;
    std::string text = TMsgSource::LoadText(kind);
    isHeaderMissing_ = wasMissing;
    return text;
}

std::string TMsgMsgSource::GetSenderAddress() { return ExtractAddress(Indexed(MessageField::SenderAddress)); }

std::vector<std::string> TMsgMsgSource::GetRecipientAddresses() {
    std::vector<std::string> addresses;
    for (const TRFCAddressItem& item : TRFCAddressList(Indexed(MessageField::RecipientAddresses)))
        addresses.push_back(item.GetAddress());
    return addresses;
}

std::string AttachmentNamesOf(const TMsgContent& content) {
    std::vector<std::string_view> names;
    for (const Ref<TAttach>& part : content.Parts())
        if (IsAttachedFile(*part)) names.push_back(part->fileName);
    return Join(names, "\r\n");
}

SignatureStatus SignatureOf(const TMsgContent& content) {
    bool hasGood = false, hasOther = false;
    const auto count = [&](const std::vector<Ref<TMailSecurityObject>>& objects) {
        for (const Ref<TMailSecurityObject>& object : objects)
            if (object->IsSigned())
                (object->GetSignatureState() == SignatureState::Valid ? hasGood : hasOther) = true;
    };
    count(content.security);
    for (const Ref<TAttach>& part : content.Parts()) count(part->security);
    return {.exists = hasGood || hasOther || content.message.IsSigned(), .isValid = hasGood && !hasOther};
}

}
