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

// What a new message is put together from: a tree of parts, as it will stand in the message.
namespace mailer {

// How an account wants the parts of its messages.
struct PartStyle {
    const Charset* charset = &Utf8Charset(); // UTF-8 takes its place for texts that it can't hold
    // For texts that can't travel as they are: QuotedPrintable, Base64, or EightBit, which leaves them alone
    // as long as servers take their lines.
    TransferEncoding text = TransferEncoding::QuotedPrintable;

    static PartStyle Of(const TUser& account);
};

class TMsgMakerPart {
public:
    virtual ~TMsgMakerPart() = default;

    // Looks at everything that the part holds and decides how it travels. Comes first, and again for each
    // writing. An error says what can't be had: no message leaves without one of its parts.
    virtual Status Prepare(const PartStyle& style) = 0;
    // Its MIME fields, each with its line end.
    virtual std::string GetHeaders() const = 0;
    virtual Status WriteBody(OutputStream& output) const = 0;
    virtual bool IsEightBit() const { return false; }
    // Whether it may take the place of the whole body. What must arrive to the byte can't: servers add a line
    // end to it.
    virtual bool CanStandAlone() const { return false; }
};

// Parts one behind the other. With only one that can stand alone it adds nothing to it.
class TMsgMakerMultiPart final : public TMsgMakerPart {
public:
    // "mixed", `related; type="text/html"`.
    explicit TMsgMakerMultiPart(std::string subtype = "mixed");

    void SetSubtype(std::string subtype) { subtype_ = std::move(subtype); }
    void Add(std::unique_ptr<TMsgMakerPart> part) { parts_.push_back(std::move(part)); }
    void AddFirst(std::unique_ptr<TMsgMakerPart> part) { parts_.insert(parts_.begin(), std::move(part)); }
    const std::vector<std::unique_ptr<TMsgMakerPart>>& Parts() const { return parts_; }

    Status Prepare(const PartStyle& style) override;
    std::string GetHeaders() const override;
    Status WriteBody(OutputStream& output) const override;
    bool IsEightBit() const override;
    bool CanStandAlone() const override { return true; }

private:
    const TMsgMakerPart* Only() const;

    std::string subtype_, boundary_;
    std::vector<std::unique_ptr<TMsgMakerPart>> parts_;
};

// A text that a person reads.
class TMsgMakerTextPart final : public TMsgMakerPart {
public:
    // In UTF-8, with any line ends; the last line is ended too.
    explicit TMsgMakerTextPart(std::string_view text, std::string contentType = "text/plain");

    const std::string& GetText() const { return text_; }

    Status Prepare(const PartStyle& style) override;
    std::string GetHeaders() const override;
    Status WriteBody(OutputStream& output) const override;
    bool IsEightBit() const override { return encoding_ == TransferEncoding::EightBit; }
    bool CanStandAlone() const override { return true; }

private:
    std::string text_, contentType_;
    std::string rawText_; // as it is written, before the transfer encoding
    std::string charset_; // empty for plain ASCII
    TransferEncoding encoding_ = TransferEncoding::SevenBit;
};

// A file, a picture, an attached message: anything that has bytes.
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
    std::optional<MessageCopy> message_; // what an attached message is written from
};

// Bytes that are ready for the message, with the fields that belong to them.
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

// An HTML text with the pictures that it shows (`<img src="cid:...">` means the one with that contentId), and
// the same as plain text for those who want that. Without a plain text there is only the HTML.
std::unique_ptr<TMsgMakerPart> MakeHtmlPart(std::string_view html, const std::vector<Ref<TAttach>>& pictures,
                                            std::string_view plainText = {});

// For a picture that an HTML text shows; without angle brackets.
std::string MakeContentId();

}
