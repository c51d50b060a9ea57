#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/Ref.h"
#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/charsets/Charset.h"
#include "message/content/Attachment.h"
#include "message/content/PartWriter.h"
#include "message/maker/MessageCopy.h"
#include "store/accounts/Account.h"

// The tree of MIME parts from which a new message is written.
namespace mailer {

// The account's settings for message parts.
struct PartStyle {
    const Charset* charset = &Utf8Charset(); // UTF-8 is used for texts that it cannot encode.
    // The encoding of texts that are not safe as 7bit: QuotedPrintable, Base64, or EightBit, which applies
    // only if servers accept the lines.
    TransferEncoding text = TransferEncoding::QuotedPrintable;
    bool labelsAscii = false; // Even ASCII text names the charset, because an 8-bit header depends on it.
    bool alwaysNamesCharset = false; // Even ASCII text names the charset, because the user wants that.
    bool encodesFromLines = false;   // A text with a line that starts with "From " is never sent as 8bit.
    bool uuencodeFiles = false;      // Attachments are uuencoded. Pictures in HTML are not affected.

    static PartStyle Of(const TUser& account);
};

class TMsgMakerPart {
public:
    virtual ~TMsgMakerPart() = default;

    // Scans the content and chooses its encoding. Call it before each write. Returns an error if any content
    // is unavailable.
    virtual Status Prepare(const PartStyle& style) = 0;
    // Returns the MIME fields, each with its line end.
    virtual std::string GetHeaders() const = 0;
    virtual Status WriteBody(OutputStream& output) const = 0;
    virtual bool IsEightBit() const { return false; }
    // Returns the charset named by the first text in the part, or null. Valid after Prepare.
    virtual const Charset* GetCharset() const { return nullptr; }
    // Whether the part may be the whole body of a message. Files may not, because servers append a line end.
    virtual bool CanStandAlone() const { return false; }
};

// A multipart. If its only part can stand alone, that part is written without the multipart.
class TMsgMakerMultiPart final : public TMsgMakerPart {
public:
    // `subtype` may have parameters: "mixed", `related; type="text/html"`.
    explicit TMsgMakerMultiPart(std::string subtype = "mixed");

    void SetSubtype(std::string subtype) { subtype_ = std::move(subtype); }
    // Sets a line for programs that show the parts as one text.
    void SetPreamble(std::string line) { preamble_ = std::move(line); }
    void Add(std::unique_ptr<TMsgMakerPart> part) { parts_.push_back(std::move(part)); }
    const std::vector<std::unique_ptr<TMsgMakerPart>>& Parts() const { return parts_; }

    Status Prepare(const PartStyle& style) override;
    std::string GetHeaders() const override;
    Status WriteBody(OutputStream& output) const override;
    bool IsEightBit() const override;
    const Charset* GetCharset() const override;
    bool CanStandAlone() const override { return true; }

private:
    const TMsgMakerPart* OnlyPart() const;

    std::string subtype_, boundary_, preamble_;
    std::vector<std::unique_ptr<TMsgMakerPart>> parts_;
};

// The plain or HTML text of a message.
class TMsgMakerTextPart final : public TMsgMakerPart {
public:
    // The text is UTF-8 with any line ends. A missing final line end is added.
    explicit TMsgMakerTextPart(std::string_view text, std::string contentType = "text/plain");

    const std::string& GetText() const { return text_; }

    Status Prepare(const PartStyle& style) override;
    std::string GetHeaders() const override;
    Status WriteBody(OutputStream& output) const override;
    bool IsEightBit() const override { return encoding_ == TransferEncoding::EightBit; }
    const Charset* GetCharset() const override { return charset_; }
    bool CanStandAlone() const override { return true; }

private:
    std::string text_, contentType_;
    std::string rawText_;              // In its charset, before the transfer encoding.
    const Charset* charset_ = nullptr; // Null if the text needs no label.
    TransferEncoding encoding_ = TransferEncoding::SevenBit;
};

// A file, a picture or an attached message.
class TMsgMakerSinglePart final : public TMsgMakerPart {
public:
    explicit TMsgMakerSinglePart(Ref<TAttach> attachment) : attachment_(std::move(attachment)) {}

    Status Prepare(const PartStyle& style) override;
    std::string GetHeaders() const override { return writer_->Header(); }
    Status WriteBody(OutputStream& output) const override;
    bool IsEightBit() const override { return writer_->Encoding() == TransferEncoding::EightBit; }

private:
    Ref<TAttach> attachment_;
    std::optional<PartWriter> writer_;
    std::optional<MessageCopy> message_; // The source of an attached message.
};

// A part whose fields and body are written unchanged.
class TMsgMakerReadyPart final : public TMsgMakerPart {
public:
    TMsgMakerReadyPart(std::string headers, std::string body)
        : headers_(std::move(headers)), body_(std::move(body)) {}

    Status Prepare(const PartStyle&) override { return {}; }
    std::string GetHeaders() const override;
    Status WriteBody(OutputStream& output) const override { return output.Write(body_); }
    bool IsEightBit() const override;

private:
    std::string headers_, body_;
};

// Returns an HTML text with its pictures, which it refers to by `cid:` and their contentId. If `plainText` is
// not empty, it is added as an alternative.
std::unique_ptr<TMsgMakerPart> MakeHtmlPart(std::string_view html, const std::vector<Ref<TAttach>>& pictures,
                                            std::string_view plainText = {});

// Returns a new Content-ID without angle brackets.
std::string MakeContentId();

}
