/*
 * Prepares messages for signing and encryption, and takes signed ones apart. PlainMessage::Read
 * divides a message into outer header and inner entity and finds senders and recipients;
 * WriteTwoParts puts a protected multipart together, and SignedParts::Read splits one for
 * checking. Since signatures cover exact bytes, CanonicalInput gives the content CR LF line ends
 * on both paths, and the result is buffered so that later readers see the same bytes.
 */
#include "secure/Entity.h"

#include "addrbook/AddressBooks.h"
#include "core/Ascii.h"
#include "message/content/AccountSendingHelp.h"
#include "message/rfc822/HeaderWriter.h"
#include "secure/Signature.h"

namespace mailer::secure {

namespace {

// Turns bare line feeds into CR LF, as files and some servers store messages without the CR.
class CanonicalInput final : public InputStream {
public:
    // `start` is delivered first and unchanged, so it must already have CR LF line ends.
    CanonicalInput(std::string start, std::unique_ptr<InputStream> raw)
        : waiting_(std::move(start)), raw_(std::move(raw)) {}

    Result<std::size_t> Read(char* data, std::size_t size) override {
        if (at_ == waiting_.size()) {
            // The caller's buffer serves as scratch space for the raw bytes. The converted text
            // can be longer, as "a\nb\n" grows from 4 to 6 bytes, so it waits in waiting_ and may
            // take several calls to deliver. An empty raw read leaves nothing waiting and so
            // returns 0, the end.
            const Result<std::size_t> read = raw_->Read(data, size);
            if (!read) return read;
            waiting_.clear();
            at_ = 0;
            for (std::string_view rest(data, *read); !rest.empty();) {
                const std::size_t end = std::min(rest.find('\n'), rest.size());
                waiting_ += rest.substr(0, end);
                // The flag outlives the call because a CR LF may be split between two reads. After
                // "a\r" it is set; the next chunk "\nb" has nothing before its line feed, keeps
                // the flag and gets no second CR. Resetting it below makes the second of two bare
                // line feeds get its own CR.
                if (end > 0) afterReturn_ = rest[end - 1] == '\r';
                if (end == rest.size()) break;
                waiting_ += std::exchange(afterReturn_, false) ? "\n" : "\r\n";
                rest.remove_prefix(end + 1);
            }
        }
        const std::size_t count = waiting_.copy(data, size, at_);
        at_ += count;
        return count;
    }

private:
    std::string waiting_;
    std::size_t at_ = 0;
    std::unique_ptr<InputStream> raw_;
    bool afterReturn_ = false;
};

// Splitting and joining gives the folded lines of a field CR LF ends too, not just its last line.
std::string FieldLines(const HeaderFields& fields, std::size_t index) {
    return Join(SplitLines(fields.RawField(index)), "\r\n") + "\r\n";
}

// Runs the header through the code that prepares messages for sending, so that the envelope has
// the recipients of the real sending. Those who aren't in the visible fields of its output are
// blind: with "To: a" and "Bcc: b", the envelope has both and b is marked.
Result<std::vector<Recipient>> FindRecipients(const std::string& header, const TUser& account,
                                              addrbook::AddressBooks& books) {
    const AccountSendingHelp help(
        {account.GetAttachmentDir()}, account.Context().dataFolder,
        [&](std::string_view name) { return books.ExpandAddressBookList(name, &account); });
    std::string sent;
    StringOutput output(sent);
    SendableOptions options;
    options.isOurs = true;
    const Result<Envelope> envelope =
        MakeSendableMessage(ParseRFCMessage(header + "\r\n"), help, output, options);
    if (!envelope) return envelope.error();

    std::vector<std::string> visible;
    const TRFCMessage shown = ParseRFCMessage(std::move(sent));
    for (const char* name : {"To", "Cc", "Resent-To", "Resent-Cc"})
        for (const TRFCAddressItem& item : TRFCAddressList(shown.Headers().Value(name)))
            visible.push_back(item.GetAddress());
    std::vector<Recipient> recipients;
    for (const std::string& address : envelope->recipients)
        recipients.push_back({address, !HasAddress(visible, address)});
    return recipients;
}

}

Status WriteBody(const BodySource& body, OutputStream& output) {
    const Result<std::unique_ptr<InputStream>> input = body.Open();
    const Result<std::uint64_t> copied = input ? CopyStream(**input, output) : input.error();
    return copied ? Status() : copied.error();
}

Result<std::string> ReadBody(const BodySource& body) {
    const Result<std::unique_ptr<InputStream>> input = body.Open();
    return input ? ReadAll(**input) : input.error();
}

Result<PlainMessage> PlainMessage::Read(std::shared_ptr<const ByteFile> file, const TUser& account,
                                        addrbook::AddressBooks& books) {
    Result<TRFCMessage> parsed = ParseRFCMessage(std::move(file));
    if (!parsed) return parsed.error();
    PlainMessage plain;
    plain.message = std::move(*parsed);
    const HeaderFields fields = plain.message.Headers();
    // Fields beginning with "Content-" describe the body and move into the entity, while others
    // such as Subject stay outside. A message without a Content-Type gets the MIME default spelled
    // out.
    std::string contentFields = fields.Has("Content-Type") ? "" : "Content-Type: text/plain\r\n";
    for (std::size_t i = 0; i < fields.Count(); ++i)
        (StartsWithNoCase(fields.Name(i), "Content-") ? contentFields : plain.header) +=
            FieldLines(fields, i);
    if (!fields.Has("MIME-Version")) plain.header += "MIME-Version: 1.0\r\n";

    CanonicalInput entity(contentFields + "\r\n", plain.message.Root().RawBody());
    const Result<std::shared_ptr<const ByteFile>> buffered = BufferStream(entity);
    if (!buffered) return buffered.error();
    plain.entity = BodyOfFile(*buffered);

    // The order of these names sets the order of preference among the senders.
    for (const char* name : {"Resent-From", "From", "Reply-To", "Return-Path"})
        for (const TRFCAddressItem& item : TRFCAddressList(fields.Value(name)))
            plain.senders.push_back(item.GetAddress());
    Result<std::vector<Recipient>> recipients = FindRecipients(plain.header, account, books);
    if (!recipients) return recipients.error();
    plain.recipients = std::move(*recipients);
    plain.isAutomatic = fields.Has("Auto-Submitted");
    return plain;
}

Status WriteTwoParts(std::string_view type, const BodySource& first, std::string_view secondHeader,
                     const BodySource& second, OutputStream& output) {
    // The line break before the dashes belongs to the delimiter and not to the part, so the first
    // part keeps its exact bytes. After the header it also forms the empty line that ends the
    // fields.
    const std::string boundary = MakeMimeBoundary(), delimiter = "\r\n--" + boundary;
    Status status = output.Write("Content-Type: " + std::string(type) + ";\r\n boundary=\"" + boundary +
                                 "\"\r\n" + delimiter + "\r\n");
    // The first part is copied byte for byte, as a conversion here could break a signature over
    // it; the second gets CR LF line ends.
    if (status) status = WriteBody(first, output);
    if (status) status = output.Write(delimiter + "\r\n" + std::string(secondHeader) + "\r\n");
    if (!status) return status;
    Result<std::unique_ptr<InputStream>> raw = second.Open();
    if (!raw) return raw.error();
    CanonicalInput lines({}, std::move(*raw));
    const Result<std::uint64_t> copied = CopyStream(lines, output);
    return copied ? output.Write(delimiter + "--\r\n") : copied.error();
}

std::optional<SignedParts> SignedParts::Read(const TRFCMessage& message, const TRFCMessagePart& multipart,
                                             std::string_view subtype) {
    if (multipart.MediaType() != "multipart/signed" || multipart.GetPartCount() != 2) return std::nullopt;
    const TRFCMessagePart content = multipart.GetPart(0), signature = multipart.GetPart(1);
    // Dropping "x-" makes "application/x-pkcs7-signature" equal to "application/pkcs7-signature".
    if (ReplaceAll(signature.MediaType(), "/x-", "/") != "application/" + std::string(subtype))
        return std::nullopt;
    // The range in the raw message is used, not decoded content, because the signature covers the
    // encoded form.
    CanonicalInput bytes({}, message.Raw(content.Offset(), content.Size()));
    const Result<std::shared_ptr<const ByteFile>> file = BufferStream(bytes);
    Result<TRFCMessage> inner = file ? ParseRFCMessage(*file) : file.error();
    if (!inner) return std::nullopt;
    return SignedParts{BodyOfFile(*file), std::move(*inner), BodyOfPart(message, signature)};
}

}
