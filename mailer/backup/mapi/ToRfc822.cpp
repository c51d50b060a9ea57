/*
 * Turns a MAPI message into RFC 822 text. A Converter reads the properties first, because the
 * header, the bodies and the attachments all depend on them, and then collects the content as a
 * tree of parts in memory. Writing starts only when the tree is complete, so a message that cannot
 * be read leaves the output untouched. An embedded message goes through a Converter of its own,
 * and its text becomes the content of an attached part. Facts about the message, such as its
 * subject and delivery time, are returned through the attributes.
 */
#include <algorithm>
#include <set>

#include "backup/mapi/Conversion.h"
#include "backup/mapi/TextNames.h"
#include "core/Ascii.h"
#include "core/Texts.h"
#include "message/charsets/CharsetNames.h"
#include "message/rfc822/HeaderWriter.h"
#include "message/rfc822/Tokens.h"
#include "message/text/ContentTypes.h"

namespace mailer::mapi {
namespace {

// The outer message has depth 0. Embedded messages are opened up to depth 20, and one that lies
// deeper makes the whole conversion fail.
constexpr int kMaxNesting = 20;
constexpr std::size_t kMaxAttachments = TRFCMessage::kMaxParts;

// IsOfClass matches whole dotted names, so IPM.TASK does not cover IPM.TASKREQUEST and both must
// be listed.
constexpr std::string_view kCalendarClasses[] = {"IPM.APPOINTMENT", "IPM.ACTIVITY", "IPM.SCHEDULE",
                                                 "IPM.STICKYNOTE",  "IPM.DOCUMENT", "IPM.TASK",
                                                 "IPM.TASKREQUEST"};
// These transport fields describe a body that is made again.
constexpr std::string_view kBodyFields[] = {"Content-Type",        "Content-Transfer-Encoding",
                                            "Content-Disposition", "Content-ID",
                                            "Content-Description", "Content-Base",
                                            "Content-Location",    "Content-Length",
                                            "Content-MD5",         "Content-Duration",
                                            "Content-Return",      "Content-Identifier",
                                            "Content-SGML-Entity"};

// Either a leaf with a body or, if `parts` is not empty, a multipart whose own body and encoding
// are ignored. The header ends with a line break but lacks the empty line that closes it.
struct TTextualPart {
    std::string header;
    std::string body = {}; // not yet encoded
    TransferEncoding encoding = TransferEncoding::Base64;
    std::string boundary = {};
    std::vector<TTextualPart> parts = {};
};
using Parts = std::vector<TTextualPart>;

// Writes the tree depth first. The line break added to the header here is the empty line that
// separates it from the body.
Status WritePart(const TTextualPart& part, OutputStream& output) {
    if (auto written = output.Write(part.header + "\r\n"); !written) return written;
    if (part.parts.empty()) {
        const auto encoder = MakeTransferEncoder(part.encoding, output);
        const Status written = encoder->Write(part.body);
        return written ? encoder->Finish() : written;
    }
    // Readers that know MIME skip text before the first boundary.
    Status written = output.Write("This is a message in MIME format!\r\n");
    for (const TTextualPart& child : part.parts) {
        // The line break before the dashes belongs to the boundary, so a child need not end with
        // one. After a failure the remaining turns do nothing, and the first error is returned.
        if (written) written = output.Write("\r\n--" + part.boundary + "\r\n");
        if (written) written = WritePart(child, output);
    }
    return written ? output.Write("\r\n--" + part.boundary + "--\r\n") : written;
}

// Appends the parts as one; nothing if there are none.
void AddCombined(Parts& target, Parts parts, std::string_view subtype) {
    // A single part needs no multipart around it. Moving it out leaves the size of the vector at
    // 1, so the next line still returns.
    if (parts.size() == 1) target.push_back(std::move(parts.front()));
    if (parts.size() <= 1) return;
    // The same boundary goes into the header, for the reader, and into the part, for WritePart.
    // The two must stay equal.
    const std::string boundary = MakeMimeBoundary();
    target.push_back({.header = "Content-Type: multipart/" + std::string(subtype) + ";\r\n boundary=\"" +
                                boundary + "\"\r\n",
                      .boundary = boundary,
                      .parts = std::move(parts)});
}

// Takes the ids in order of preference. A text of nothing but white space counts as absent, so the
// next id gets its turn.
std::string FirstText(const Props& props, std::initializer_list<Prop> ids) {
    for (const Prop id : ids) {
        const std::string text = props.Text(id).c_str(); // Binary keys end with a zero byte.
        if (!Trim(text).empty()) return std::string(Trim(text));
    }
    return {};
}

TRFCAddressItem MakeAddress(std::string name, const std::string& address) {
    for (const std::string& repeated : {"(" + address + ")", "<" + address + ">"})
        if (const std::size_t at = name.find(repeated); at != name.npos && at >= 2)
            name.erase(at, repeated.size());
    std::string_view shown = Trim(name);
    // The length check keeps a name that is a lone quotation mark. `shown` points into `name`,
    // which must not change from here on.
    if (shown.size() >= 2 && shown.front() == shown.back() && (shown[0] == '\'' || shown[0] == '"'))
        shown = shown.substr(1, shown.size() - 2);

    const TRFCAddressList parsed(address);
    TRFCAddressItem item = parsed[0];
    // Only a text that parses as exactly one address with a domain is used as it is. With an empty
    // address the name takes its place, so "Ann Lee" becomes the local part.
    if (parsed.size() != 1 || item.domain.empty()) {
        // A directory name or a bare display name stays readable as a quoted local part.
        item = TRFCAddressList("<\"" + QuoteSpecials(address.empty() ? shown : address) + "\">")[0];
    }
    // A name equal to the address would only show it twice.
    if (!shown.empty() && shown != address) item.SetDisplayName(shown);
    return item;
}

// The transport header wins: its fields are copied first, and a generated field is added only if
// the transport header has none of that name. With a transport Subject and Content-Type and a
// generated Subject and Mime-Version, the transport Subject and the generated Mime-Version remain.
// Content-Type comes later from the part that is written.
std::string MergeHeaders(const std::string& transport, const std::string& generated) {
    std::string merged;
    // Compares without regard to case, so a "Cc" from the transport header keeps out the generated
    // "CC".
    std::set<std::string, LessNoCase> copied;
    for (const std::string* text : {&transport, &generated}) {
        HeaderBlock block;
        block.Read(*text);
        const HeaderFields fields = block.Fields();
        for (std::size_t i = 0; i < fields.Count(); ++i) {
            const std::string_view name = fields.Name(i);
            const auto isIt = [&](std::string_view each) { return EqualNoCase(each, name); };
            // `copied` is consulted for generated fields alone, so a field that the transport
            // header repeats, such as Received, keeps all its copies.
            if (text == &transport ? std::ranges::any_of(kBodyFields, isIt) : copied.contains(name)) continue;
            if (text == &transport) copied.emplace(name);
            // A field may be folded over several lines. An empty one among them would end the
            // header too early, so it is dropped.
            for (const std::string_view line : SplitLines(fields.RawField(i)))
                if (!Trim(line).empty()) merged.append(line).append("\r\n");
        }
    }
    return merged;
}

// Converts one message. It keeps references to the message, the options and the attributes, which
// must outlive it.
class Converter {
public:
    Converter(Message& message, const ConversionOptions& options, AddressBook* book,
              TM2R_InternalAttributes& attributes, int depth)
        : message_(message), options_(options), book_(book), attributes_(attributes), depth_(depth) {}

    Status Run(OutputStream& output) {
        if (auto read = ReadProperties(); !read) return read;
        // The stored original is passed on unchanged. If it is missing, empty or unreadable, the
        // message is built from its properties instead. This comes before the class check, so a
        // message with stored content is written whatever its class.
        if (options_.useInternetContent) {
            const auto content = ReadBytes(message_, Prop::InternetContent);
            if (content && !content->empty()) {
                // ReadProperties prefers MessageDeliveryTime; for stored content DeliverTime takes
                // precedence.
                if (const auto time = props_.Time(Prop::DeliverTime)) attributes_.deliveryTime = time;
                return output.Write(*content);
            }
        }
        // A skipped message counts as a success with nothing written. The caller can tell it from
        // a converted one by `skipped`.
        attributes_.skipped = IsRejected(attributes_.messageClass);
        if (attributes_.skipped) return {};

        const auto header = MakeHeader();
        if (!header) return header.error();
        Parts parts, whole;
        if (auto added = AddBodies(parts); !added) return added;
        if (auto added = AddAttachments(parts); !added) return added;
        // Without bodies and attachments there is no part to write, and front() below would have
        // no element.
        if (parts.empty()) return output.Write(*header);
        // `parts` is not empty, so `whole` now holds exactly one part, either the single one or a
        // multipart.
        AddCombined(whole, std::move(parts), "mixed");
        // The header of the message goes before the content fields of the outermost part. Together
        // they form one header, which WritePart closes with the empty line.
        whole.front().header.insert(0, *header);
        return WritePart(whole.front(), output);
    }

private:
    // Must run before the other steps: it fills `props_`, `charset_` and most of the attributes.
    // Bodies and attachment data are not requested here but read later as streams.
    Status ReadProperties() {
        auto props = message_.GetProps({Prop::Subject,
                                        Prop::MessageClass,
                                        Prop::ConversationTopic,
                                        Prop::Importance,
                                        Prop::MessageFlags,
                                        Prop::Priority,
                                        Prop::Sensitivity,
                                        Prop::ClientSubmitTime,
                                        Prop::CreationTime,
                                        Prop::LastModificationTime,
                                        Prop::MessageDeliveryTime,
                                        Prop::DeliverTime,
                                        Prop::SenderName,
                                        Prop::SenderAddress,
                                        Prop::SenderAddressType,
                                        Prop::SenderSmtpAddress,
                                        Prop::SentRepresentingName,
                                        Prop::SentRepresentingAddress,
                                        Prop::SentRepresentingAddressType,
                                        Prop::SentRepresentingSmtpAddress,
                                        Prop::InternetMessageId,
                                        Prop::TnefCorrelationKey,
                                        Prop::InternetCodePage,
                                        Prop::DeliveryReportRequested,
                                        Prop::ReadReceiptRequested,
                                        Prop::EditorFormat,
                                        Prop::TransportHeaders});
        if (!props) return props.error();
        props_ = std::move(*props);
        // With a code page of 0 `charset_` stays null, and the charset is then suggested from the
        // text.
        if (const auto page = static_cast<std::uint32_t>(props_.Number(Prop::InternetCodePage)))
            charset_ = FindCharsetByCodePage(page);
        attributes_.read = props_.Number(Prop::MessageFlags) & kMessageRead;
        // Sent messages may have only the time of their submission.
        attributes_.deliveryTime =
            FirstTime({Prop::MessageDeliveryTime, Prop::DeliverTime, Prop::ClientSubmitTime});
        // The topic replaces a blank subject. If both are blank, MakeHeader writes no Subject.
        attributes_.subject = FirstText(props_, {Prop::Subject, Prop::ConversationTopic});
        attributes_.messageClass = props_.Text(Prop::MessageClass);
        return {};
    }

    std::optional<std::chrono::sys_seconds> FirstTime(std::initializer_list<Prop> ids) const {
        for (const Prop id : ids)
            if (const auto time = props_.Time(id)) return time;
        return std::nullopt;
    }

    bool IsRejected(std::string_view name) const {
        const auto isOf = [&](std::string_view base) { return IsOfClass(name, base); };
        return (options_.skipContacts && isOf("IPM.CONTACT")) ||
               (options_.skipCalendarItems && std::ranges::any_of(kCalendarClasses, isOf));
    }

    // An absent property is empty.
    static Result<Props> Read(Object& object, Prop id) {
        // Only NotFound is turned into an empty result; other errors reach the caller. The value
        // keeps the type in which it was read, and AddBody relies on that.
        Props props;
        auto value = object.ReadStream(id);
        if (value) props.Set(id, std::move(*value));
        if (value || value.error().kind == ErrorKind::NotFound) return props;
        return value.error();
    }

    // The caller cannot tell an absent property from an empty one here.
    static Result<std::string> ReadBytes(Object& object, Prop id) {
        const auto props = Read(object, id);
        return props ? Result<std::string>(props->Text(id)) : props.error();
    }

    // Returns the charset of the message if it can hold the text.
    const Charset& CharsetFor(std::string_view text) const {
        return charset_ && charset_->IsAsciiCompatible() && charset_->CanEncode(text) ? *charset_
                                                                                      : SuggestCharset(text);
    }

    // Tries the stored SMTP address, then the address book for entries of another type than SMTP,
    // then the raw address. A failed lookup is no error: a directory name such as "/o=org/cn=ann"
    // then goes to MakeAddress, which quotes it.
    TRFCAddressItem Resolve(Props entry) const {
        std::string address = FirstText(entry, {Prop::SmtpAddress});
        if (address.empty() && book_ && !EqualNoCase(entry.Text(Prop::AddressType), "SMTP"))
            address = book_->ResolveName(entry).ValueOr({}).Text(Prop::SmtpAddress);
        if (address.empty()) address = FirstText(entry, {Prop::EmailAddress});
        return MakeAddress(FirstText(entry, {Prop::RecipientDisplayName, Prop::DisplayName}), address);
    }

    void WriteSender(HeaderWriter& header) const {
        // The sender's own data is used if it has an address, or if neither side has one and the
        // sender has a name. All four values below come from the same side, so a name is not
        // paired with the address of someone else.
        const bool own = !props_.Text(Prop::SenderAddress).empty() ||
                         (props_.Text(Prop::SentRepresentingAddress).empty() && props_.Has(Prop::SenderName));
        const Props entry{
            {{Prop::DisplayName, props_.Text(own ? Prop::SenderName : Prop::SentRepresentingName)},
             {Prop::EmailAddress, props_.Text(own ? Prop::SenderAddress : Prop::SentRepresentingAddress)},
             {Prop::AddressType,
              props_.Text(own ? Prop::SenderAddressType : Prop::SentRepresentingAddressType)},
             {Prop::SmtpAddress,
              props_.Text(own ? Prop::SenderSmtpAddress : Prop::SentRepresentingSmtpAddress)}}};
        // Without From there are no receipt fields either, since they take their address from it.
        if (FirstText(entry, {Prop::EmailAddress, Prop::SmtpAddress, Prop::DisplayName}).empty()) return;
        TRFCAddressList from;
        from.Add(Resolve(entry));
        header.Addresses("From", from);
        if (props_.Number(Prop::ReadReceiptRequested)) {
            header.Raw("Disposition-Notification-To", from[0].GetAddress());
            header.Raw("X-Confirm-Reading-To", from[0].GetAddress());
        }
        if (props_.Number(Prop::DeliveryReportRequested))
            header.Raw("Return-Receipt-To", from[0].GetAddress());
    }

    Result<std::string> MakeHeader() const {
        HeaderWriter header(charset_ ? *charset_ : SuggestCharset(attributes_.subject),
                            HeaderEncoding::BWords);
        if (!attributes_.subject.empty()) header.Text("Subject", attributes_.subject);
        if (const std::string id = FirstText(props_, {Prop::TnefCorrelationKey, Prop::InternetMessageId});
            !id.empty())
            header.Raw("Message-ID", id);
        WriteSender(header);

        // The rows for one property have different values, so no property writes two fields. A
        // value outside the table, such as an importance of 1, writes none.
        constexpr struct {
            Prop id;
            std::int64_t value;
            std::string_view name, text;
        } kLevels[] = {{Prop::Importance, 2, "Importance", "High"},
                       {Prop::Priority, -1, "X-Priority", "4 (Low)"},
                       {Prop::Priority, 0, "X-Priority", "3 (Normal)"},
                       {Prop::Priority, 1, "X-Priority", "2 (High)"},
                       {Prop::Sensitivity, 1, "Sensitivity", "Personal"},
                       {Prop::Sensitivity, 2, "Sensitivity", "Private"},
                       {Prop::Sensitivity, 3, "Sensitivity", "Company-Confidential"}};
        for (const auto& level : kLevels)
            if (props_.Number(level.id) == level.value) header.Raw(level.name, level.text);
        // The creation time is that of the latest copy, so it is used only for mail that was never sent.
        if (const auto date =
                FirstTime({Prop::ClientSubmitTime, Prop::CreationTime, Prop::LastModificationTime}))
            header.Raw("Date", FormatRFCDate(*date));

        const auto recipients =
            message_.GetRecipients({Prop::RecipientType, Prop::AddressType, Prop::DisplayName,
                                    Prop::EmailAddress, Prop::SmtpAddress, Prop::RecipientDisplayName});
        if (!recipients) return recipients.error();
        TRFCAddressList to, cc, bcc;
        for (const Props& row : *recipients) {
            // For example, 0x10000001 becomes 1.
            const std::int64_t type = row.Number(Prop::RecipientType) & 0xFF; // The upper bits are flags.
            // A type other than kTo and kBcc counts as CC, so a recipient of unknown type is not
            // lost. A row without address and name is left out.
            if (!FirstText(row, {Prop::EmailAddress, Prop::SmtpAddress, Prop::DisplayName}).empty())
                (type == kTo ? to : type == kBcc ? bcc : cc).Add(Resolve(row));
        }
        header.Addresses("To", to);
        header.Addresses("CC", cc);
        header.Addresses("BCC", bcc);
        header.Raw("Mime-Version", "1.0");
        const std::string transport = props_.Text(Prop::TransportHeaders);
        // The generated header only fills the gaps of a transport header, so received mail keeps
        // its original fields.
        return transport.empty() ? header.Take() : MergeHeaders(transport, header.Take());
    }

    // Adds one leaf for the property, or nothing if it is absent or empty.
    Status AddBody(Parts& bodies, Prop id, std::string type) {
        const auto props = Read(message_, id);
        if (!props) return props.error();
        std::string body = props->Text(id);
        if (body.empty()) return {};
        const Charset* charset = id == Prop::RtfBody ? nullptr : charset_;
        // A value held as std::string is text and is encoded here, so the charset is chosen to
        // suit it. Other values are bytes already and are only labelled with the charset of the
        // message, if known. RTF gets no charset at all. at() finds the id because a body that is
        // not empty came from it.
        if (id != Prop::RtfBody && std::holds_alternative<std::string>(props->values.at(id))) {
            charset = &CharsetFor(body);
            body = charset->EncodeLossy(body);
        }
        if (charset) type += "; charset=" + charset->Name();
        // An RTF body is reported as an attachment. The |= keeps what an earlier part has set.
        attributes_.hasAttachments |= id == Prop::RtfBody;
        // Base64 in the header must agree with the default encoding of TTextualPart, which
        // WritePart uses.
        bodies.push_back(
            {"Content-Type: " + type + "\r\nContent-Transfer-Encoding: Base64\r\n", std::move(body)});
        return {};
    }

    // The order runs from the plainest form to the richest, because readers of
    // multipart/alternative prefer the last one they can show. HTML is left out if the message was
    // written as plain text and has a plain body. RTF is read if the message was written in it or
    // nothing else was found.
    Status AddBodies(Parts& parts) {
        const std::int64_t format = props_.Number(Prop::EditorFormat);
        Parts bodies;
        Status added = AddBody(bodies, Prop::Body, "text/plain");
        if (added && (bodies.empty() || format != kPlainFormat))
            added = AddBody(bodies, Prop::Html, "text/html");
        if (added && (bodies.empty() || format == kRtfFormat))
            added = AddBody(bodies, Prop::RtfBody, "text/rtf");
        AddCombined(parts, std::move(bodies), "alternative");
        return added;
    }

    // Empty content adds no part and does not set `hasAttachments`.
    void AddFile(Parts& files, const Props& info, std::string content) {
        if (content.empty()) return;
        const std::string name =
            FirstText(info, {Prop::AttachLongFileName, Prop::AttachFileName, Prop::DisplayName});
        // A tag without a slash is no usable type, so the file name decides.
        std::string type = ContentField(info.Text(Prop::AttachMimeTag)).Value();
        if (type.find('/') == type.npos) type = ContentTypeOfFileName(name);
        // A multipart cannot be encoded, and its boundary is not among the properties.
        if (type.starts_with("multipart/")) type = kUnknownContentType;
        // MIME does not allow Base64 for message/rfc822. The field in the header and the encoding
        // of the part both depend on this flag and must agree.
        const bool isMessage = type == "message/rfc822";

        HeaderWriter header(CharsetFor(name), HeaderEncoding::BWords);
        header.Content("Content-Type", type, std::array{HeaderWriter::Parameter{"name", name}});
        header.Content("Content-Disposition", "attachment",
                       std::array{HeaderWriter::Parameter{"filename", name}});
        header.Raw("Content-Transfer-Encoding", isMessage ? "8bit" : "Base64");
        // The field needs angle brackets: "img1" becomes "<img1>", while an id that has them stays
        // as it is.
        if (const std::string id = FirstText(info, {Prop::AttachContentId}); !id.empty())
            header.Raw("Content-ID", id.starts_with('<') ? id : "<" + id + ">");
        if (const std::string base = FirstText(info, {Prop::AttachContentBase}); !base.empty())
            header.Raw("Content-Base", base);
        if (const std::string location = FirstText(info, {Prop::AttachContentLocation}); !location.empty())
            header.Raw("Content-Location", location);
        files.push_back({header.Take(), std::move(content),
                         isMessage ? TransferEncoding::EightBit : TransferEncoding::Base64});
        attributes_.hasAttachments = true;
    }

    // The method decides where the content comes from: an embedded message is converted, an OLE
    // object gives its streams, and the rest is read as data.
    Status AddAttachment(Parts& files, Attachment& attachment) {
        auto info = attachment.GetProps({Prop::AttachFileName, Prop::AttachLongFileName, Prop::AttachMethod,
                                         Prop::AttachMimeTag, Prop::DisplayName, Prop::AttachContentId,
                                         Prop::AttachContentBase, Prop::AttachContentLocation});
        if (!info) return info.error();
        const std::int64_t method = info->Number(Prop::AttachMethod);
        if (method == kEmbedded) {
            const auto inner = depth_ < kMaxNesting ? attachment.OpenMessage() : MakeError(kCorruptData);
            if (!inner) return inner.error();
            std::string text;
            StringOutput output(text);
            // Keeps the facts about the inner message apart from those of the outer one.
            TM2R_InternalAttributes its;
            // An attached contact or appointment is part of the mail, so its class does not count.
            const ConversionOptions all{options_.useInternetContent, false, false};
            if (auto done = Converter(**inner, all, book_, its, depth_ + 1).Run(output); !done) return done;
            // Replaces whatever tag was stored, so that AddFile does not guess the type from the
            // name and chooses 8bit.
            info->Set(Prop::AttachMimeTag, "message/rfc822");
            AddFile(files, *info, std::move(text));
        } else if (method == kOle) {
            auto storage = attachment.OpenStorage();
            if (!storage) return storage.error();
            // AddFile looks at the file names before the display name, so the name of the storage
            // takes precedence over the latter.
            if (FirstText(*info, {Prop::AttachLongFileName, Prop::AttachFileName}).empty())
                info->Set(Prop::AttachFileName, storage->name);
            // Each stream that is not empty becomes an attachment of its own, with the same name
            // and properties.
            for (std::string& stream : storage->streams) AddFile(files, *info, std::move(stream));
        } else {
            auto content = ReadBytes(attachment, Prop::AttachData);
            if (!content) return content.error();
            AddFile(files, *info, std::move(*content));
        }
        return {};
    }

    Status AddAttachments(Parts& parts) {
        const auto count = message_.CountAttachments();
        if (!count) return count.error();
        // Too many attachments are an error; the list is not cut short.
        if (*count > kMaxAttachments) return MakeError(kCorruptData);
        Parts files;
        for (std::size_t index = 0; index < *count; ++index) {
            const auto attachment = message_.OpenAttach(index);
            // One unreadable attachment fails the whole message, so that none goes missing
            // unnoticed. The error counts from 1: index 0 is reported as attachment 1.
            if (const Status added = attachment ? AddAttachment(files, **attachment) : attachment.error();
                !added)
                return Error(ErrorKind::Other,
                             FormatText(NamedText::MapiAttachmentUnreadable, index + 1, added.error().text),
                             added.error().detail);
        }
        // Several files form a multipart of their own. One body and three files give an outer
        // multipart with two parts, the body and the multipart of the files. Without a body Run
        // finds a single part and adds no outer one.
        AddCombined(parts, std::move(files), "mixed");
        return {};
    }

    Message& message_;
    const ConversionOptions& options_;
    AddressBook* const book_;
    TM2R_InternalAttributes& attributes_;
    const int depth_;
    // Filled once by ReadProperties and only read afterwards.
    Props props_;
    const Charset* charset_ = nullptr; // of the Internet code page
};

}

// The base must end where the name ends or at a dot: "IPM.Contact.Custom" is of class
// "IPM.CONTACT", "IPM.Contacts" is not. The character after the base is looked at only if the
// lengths differ, so the index is in range.
bool IsOfClass(std::string_view name, std::string_view base) {
    return StartsWithNoCase(name, base) && (name.size() == base.size() || name[base.size()] == '.');
}

Status ConvertMapiMessageToRfc822(Message& message, OutputStream& output, const ConversionOptions& options,
                                  AddressBook* book, TM2R_InternalAttributes& attributes) {
    // Clears what an earlier message left behind. The conversion sets `hasAttachments` but does
    // not reset it.
    attributes = {};
    return Converter(message, options, book, attributes, 0).Run(output);
}

}
