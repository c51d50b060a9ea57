#include "message/maker/MakerParts.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"
#include "crypto/TemporaryFile.h"
#include "html/parser/Entities.h"
#include "html/text/HtmlToText.h"
#include "message/charsets/HeaderText.h"
#include "message/rfc822/BodyScan.h"
#include "message/rfc822/HeaderWriter.h"

namespace mailer {

namespace {

bool HasEightBit(std::string_view bytes) {
    return std::any_of(bytes.begin(), bytes.end(),
                       [](char c) { return static_cast<unsigned char>(c) >= 128; });
}

// What happens to a text on its way when it is not encoded.
struct TextScan {
    explicit TextScan(std::string_view rawText) : isEightBit(HasEightBit(rawText)) {
        for (const std::string_view line : SplitLines(rawText)) {
            isRefused = isRefused || line.size() > BodyScan::kMaxLine || line.find('\0') != line.npos;
            hasFromLine = hasFromLine || line.starts_with("From ");
            hasTrailingSpace = hasTrailingSpace || line.ends_with(' ');
        }
    }

    bool isEightBit;
    bool isRefused = false;        // no server takes it
    bool hasFromLine = false;      // some mailboxes change lines that begin like a message
    bool hasTrailingSpace = false; // some servers cut it off
};

// Returns an HTML page in another charset, which the page then names as well. The characters that it lacks
// become references. Returns nothing for a page that names no charset.
std::optional<std::string> EncodeHtml(std::string_view page, const Charset& charset) {
    constexpr std::string_view kKey = "charset=";
    const std::string declared = html::GetHtmlCharset(page);
    const std::size_t place =
        declared.empty() ? std::string::npos : FindNoCase(page, std::string(kKey) + declared);
    if (place == std::string::npos) return std::nullopt;
    std::string text(page);
    text.replace(place + kKey.size(), declared.size(), charset.Name());
    if (std::optional<std::string> raw = charset.Encode(text)) return raw;
    std::string encodable;
    for (std::string_view rest = text; !rest.empty();) {
        const std::string_view before = rest;
        const bool isAscii = TakeCharacter(rest) < 0x80;
        const std::string_view character = before.substr(0, before.size() - rest.size());
        encodable += isAscii || charset.CanEncode(character) ? std::string(character)
                                                             : html::EncodeEntities(character);
    }
    return charset.Encode(encodable);
}

}

PartStyle PartStyle::Of(const TUser& account) {
    PartStyle style;
    if (const Charset* charset = FindCharset(account.Get(AccountProperty::Charset))) style.charset = charset;
    const std::int32_t encoding = account.Get(AccountProperty::BodyEncoding);
    style.text = encoding == 1   ? TransferEncoding::QuotedPrintable
                 : encoding == 2 ? TransferEncoding::Base64
                                 : TransferEncoding::EightBit;
    style.labelsAscii =
        static_cast<HeaderEncoding>(account.Get(AccountProperty::HeaderEncoding)) == HeaderEncoding::Plain;
    style.uuencodeFiles = account.Get(AccountProperty::AttachmentEncoding) == 1;
    return style;
}

// ---- multipart

TMsgMakerMultiPart::TMsgMakerMultiPart(std::string subtype)
    : subtype_(std::move(subtype)), boundary_(MakeMimeBoundary()) {}

const TMsgMakerPart* TMsgMakerMultiPart::OnlyPart() const {
    return parts_.size() == 1 && parts_[0]->CanStandAlone() ? parts_[0].get() : nullptr;
}

Status TMsgMakerMultiPart::Prepare(const PartStyle& style) {
    for (const auto& part : parts_)
        if (Status status = part->Prepare(style); !status) return status;
    return {};
}

bool TMsgMakerMultiPart::IsEightBit() const {
    return std::any_of(parts_.begin(), parts_.end(), [](const auto& part) { return part->IsEightBit(); });
}

const Charset* TMsgMakerMultiPart::GetCharset() const {
    return parts_.empty() ? nullptr : parts_.front()->GetCharset();
}

std::string TMsgMakerMultiPart::GetHeaders() const {
    if (parts_.empty()) return {};
    if (const TMsgMakerPart* only = OnlyPart()) return only->GetHeaders();
    return "Content-Type: multipart/" + subtype_ + ";\r\n boundary=\"" + boundary_ + "\"\r\n" +
           (IsEightBit() ? "Content-Transfer-Encoding: 8bit\r\n" : "");
}

Status TMsgMakerMultiPart::WriteBody(OutputStream& output) const {
    if (parts_.empty()) return {};
    if (const TMsgMakerPart* only = OnlyPart()) return only->WriteBody(output);
    // The line end in front of a boundary line belongs to it, so that a part may end without one.
    std::string lineEnd = preamble_.empty() ? "" : preamble_ + "\r\n\r\n";
    for (const auto& part : parts_) {
        Status status = output.Write(lineEnd + "--" + boundary_ + "\r\n" + part->GetHeaders() + "\r\n");
        if (status) status = part->WriteBody(output);
        if (!status) return status;
        lineEnd = "\r\n";
    }
    return output.Write("\r\n--" + boundary_ + "--\r\n");
}

// ---- text

TMsgMakerTextPart::TMsgMakerTextPart(std::string_view text, std::string contentType)
    : contentType_(std::move(contentType)) {
    StringOutput target(text_);
    LineEndWriter lines(target);
    (void)lines.Write(CleanUtf8(text));
    if (!text_.empty() && !text_.ends_with('\n')) text_ += "\r\n";
}

Status TMsgMakerTextPart::Prepare(const PartStyle& style) {
    const Charset* charset = style.charset;
    std::optional<std::string> raw;
    if (charset->IsAsciiCompatible())
        raw = contentType_ == "text/html" ? EncodeHtml(text_, *charset) : charset->Encode(text_);
    if (!raw) {
        charset = &Utf8Charset();
        raw = text_;
    }
    rawText_ = std::move(*raw);
    charset_ = HasEightBit(text_) || style.labelsAscii || style.alwaysNamesCharset ? charset : nullptr;

    const TextScan scan(rawText_);
    encoding_ = TransferEncoding::SevenBit;
    if (scan.isEightBit || scan.isRefused || scan.hasFromLine || scan.hasTrailingSpace)
        encoding_ = style.text;
    if ((scan.isRefused || (scan.hasFromLine && style.encodesFromLines)) &&
        encoding_ == TransferEncoding::EightBit)
        encoding_ = TransferEncoding::QuotedPrintable;
    return {};
}

std::string TMsgMakerTextPart::GetHeaders() const {
    std::string headers = "Content-Type: " + contentType_;
    if (charset_) headers += "; charset=\"" + charset_->Name() + '"';
    if (encoding_ != TransferEncoding::SevenBit)
        headers += "\r\nContent-Transfer-Encoding: " + std::string(NameOf(encoding_));
    return headers + "\r\n";
}

Status TMsgMakerTextPart::WriteBody(OutputStream& output) const {
    const std::unique_ptr<OutputStream> encoder =
        MakeTransferEncoder(encoding_, output, {.finalLineEnd = encoding_ == TransferEncoding::Base64});
    const Status status = encoder->Write(rawText_);
    return status ? encoder->Finish() : status;
}

// ---- attachments

Status TMsgMakerSinglePart::Prepare(const PartStyle& style) {
    // Servers may change the line ends of files that look like text.
    PartWriter::Options options{.encoding = TransferEncoding::Base64};
    if (style.uuencodeFiles && attachment_->contentId.empty() && attachment_->GetSize().bytes > 0)
        options.encoding = TransferEncoding::Uuencode;
    Result<PartWriter> writer = PartWriter::Make(attachment_, options);
    if (!writer) return writer.error();
    writer_ = std::move(*writer);
    if (!attachment_->IsMessage()) return {};

    // Nothing may be encoded around a message, only within it.
    const auto file =
        crypto::WriteTemporaryFile([&](OutputStream& copy) { return attachment_->WriteTo(copy); });
    if (!file) return file.error();
    const Result<TRFCMessage> message = ParseRFCMessage(*file);
    if (!message) return message.error();
    Result<MessageCopy> taken = MessageCopy::Make(*message, message->Root());
    if (!taken) return taken.error();
    message_ = std::move(*taken);
    return {};
}

Status TMsgMakerSinglePart::WriteBody(OutputStream& output) const {
    return message_ ? message_->Write(output) : writer_->WriteBody(output);
}

std::string TMsgMakerReadyPart::GetHeaders() const {
    return headers_ + (IsEightBit() ? "Content-Transfer-Encoding: 8bit\r\n" : "");
}

bool TMsgMakerReadyPart::IsEightBit() const { return HasEightBit(body_); }

// ---- HTML

std::unique_ptr<TMsgMakerPart> MakeHtmlPart(std::string_view html, const std::vector<Ref<TAttach>>& pictures,
                                            std::string_view plainText) {
    std::unique_ptr<TMsgMakerPart> part = std::make_unique<TMsgMakerTextPart>(html, "text/html");
    if (!pictures.empty()) {
        auto related = std::make_unique<TMsgMakerMultiPart>("related; type=\"text/html\"");
        related->Add(std::move(part));
        for (const Ref<TAttach>& picture : pictures)
            related->Add(std::make_unique<TMsgMakerSinglePart>(picture));
        part = std::move(related);
    }
    if (plainText.empty()) return part;
    auto alternative = std::make_unique<TMsgMakerMultiPart>("alternative");
    alternative->Add(std::make_unique<TMsgMakerTextPart>(plainText));
    alternative->Add(std::move(part));
    return alternative;
}

std::string MakeContentId() {
    const std::string digits = ToLowerAscii(HexOfBytes(crypto::RandomBytes(16)));
    return digits.substr(0, 8) + '.' + digits.substr(8, 16) + '@' + digits.substr(24) + ".cid";
}

}
