#include "backup/mapi/Conversion.h"
#include "core/ByteReader.h"
#include "message/charsets/CharsetNames.h"
#include "message/text/ContentTypes.h"

namespace mailer::mapi {
namespace {

std::string NameOf(const TRFCAddressItem& item) {
    const std::string name = item.GetDisplayName();
    return name.empty() ? item.GetAddress() : name;
}

class Filler {
public:
    Filler(Message& message, bool htmlAllowed, AddressBook& book)
        : message_(message), htmlAllowed_(htmlAllowed), book_(book) {}

    Status Run(const TRFCMessage& source, const EntryId& sentItems) {
        const HeaderFields fields = source.Headers();
        if (auto added = AddRecipients(fields); !added) return added;
        if (const std::string id = fields.MessageId(); !id.empty()) {
            values_.Set(Prop::InternetMessageId, id);
            values_.Set(Prop::TnefCorrelationKey, Binary{id});
        }
        values_.Set(Prop::Subject, fields.Subject());
        sentItems.empty() ? values_.Set(Prop::DeleteAfterSubmit, 1)
                          : values_.Set(Prop::SentMailEntryId, Binary{sentItems});
        if (fields.Priority() != 3) values_.Set(Prop::Priority, fields.Priority() < 3 ? 1 : -1);
        if (auto set = SetAddresses(fields); !set) return set;

        Choose(source.Root(), false);
        if (html_ && !htmlAllowed_) attachments_.insert(attachments_.begin(), std::exchange(html_, {}));
        if (const TRFCMessagePart body = html_ ? html_ : plain_)
            if (auto written = WriteBody(body, bool(html_)); !written) return written;
        if (auto set = message_.SetProps(values_); !set) return set;
        for (std::size_t i = 0; i < attachments_.size(); ++i)
            if (auto written = WriteAttachment(attachments_[i], i); !written) return written;
        return {};
    }

private:
    Result<EntryId> OneOff(const TRFCAddressItem& item) const {
        return book_.CreateOneOff(NameOf(item), item.GetAddress());
    }

    Status AddRecipients(const HeaderFields& fields) {
        for (const auto& [field, type] :
             {std::pair(AddressField::To, kTo), {AddressField::Cc, kCc}, {AddressField::Bcc, kBcc}})
            for (const TRFCAddressItem& item : fields.Addresses(field)) {
                Props entry{{{Prop::EmailAddress, item.GetAddress()},
                             {Prop::DisplayName, NameOf(item)},
                             {Prop::AddressType, "SMTP"},
                             {Prop::RecipientType, type}}};
                const auto id = OneOff(item);
                if (id) entry.Set(Prop::EntryId, Binary{*id});
                // An entry with a one-off id can be delivered even if the directory does not know it.
                const auto resolved = book_.ResolveName(entry);
                if (!resolved && !id) return id.error();
                if (auto added = message_.AddRecipient(resolved ? *resolved : entry); !added) return added;
            }
        return {};
    }

    Status SetEntryId(Prop id, const TRFCAddressItem& item) {
        const auto made = OneOff(item);
        if (!made) return made.error();
        values_.Set(id, Binary{*made});
        return {};
    }

    Status SetReplyTo(const TRFCAddressList& list) {
        std::string names, entries;
        for (const TRFCAddressItem& item : list) {
            const auto id = OneOff(item);
            if (!id) return id.error();
            names += (names.empty() ? "" : ";") + NameOf(item);
            ByteWriter out(entries);
            out.U32(static_cast<std::uint32_t>(id->size()));
            out.Bytes(*id);
            out.Zeros((4 - id->size() % 4) % 4);
        }
        std::string flat;
        ByteWriter(flat).U32(static_cast<std::uint32_t>(list.size()));
        ByteWriter(flat).U32(static_cast<std::uint32_t>(entries.size()));
        values_.Set(Prop::ReplyRecipientNames, names);
        values_.Set(Prop::ReplyRecipientEntries, Binary{flat + entries});
        return {};
    }

    Status SetAddresses(const HeaderFields& fields) {
        const TRFCAddressList replyTo = fields.Addresses(AddressField::ReplyTo);
        Status set = replyTo.empty() ? Status() : SetReplyTo(replyTo);
        TRFCAddressList from = fields.Addresses(AddressField::From);
        if (from.empty()) from = replyTo;
        if (set && !from.empty()) {
            values_.Set(Prop::SenderName, NameOf(from[0]));
            values_.Set(Prop::SenderAddressType, "SMTP");
            values_.Set(Prop::SenderAddress, from[0].GetAddress());
            set = SetEntryId(Prop::SenderEntryId, from[0]);
        }
        if (const TRFCAddressList report(fields.Raw("Return-Receipt-To")); set && !report.empty()) {
            values_.Set(Prop::ReportName, NameOf(report[0]));
            values_.Set(Prop::DeliveryReportRequested, 1);
            set = SetEntryId(Prop::ReportEntryId, report[0]);
        }
        TRFCAddressList reading(fields.Raw("Disposition-Notification-To"));
        if (reading.empty()) reading.Parse(fields.Raw("X-Confirm-Reading-To"));
        if (set && !reading.empty()) {
            values_.Set(Prop::ReadReceiptRequested, 1);
            set = SetEntryId(Prop::ReadReceiptEntryId, reading[0]);
        }
        return set;
    }

    // Sorts the leaves into the bodies and the attachments.
    void Choose(const TRFCMessagePart& part, bool isAlternative) {
        const std::string type = part.MediaType();
        if (part.IsMultipart()) {
            const bool alternatives = type == "multipart/alternative";
            for (auto child = part.GetPart(0); child; child = child.NextPart()) Choose(child, alternatives);
            chosen_ |= html_ || plain_;
            return;
        }
        TRFCMessagePart* body = type == "text/html" ? &html_ : type == "text/plain" ? &plain_ : nullptr;
        if (!body || chosen_ || part.ContentDisposition().Value() == "attachment")
            return attachments_.push_back(part);
        *body = part;
        chosen_ = !isAlternative;
    }

    Status WriteBody(const TRFCMessagePart& part, bool isHtml) {
        const auto content = ReadAll(*part.Body());
        if (!content) return content.error();
        values_.Set(Prop::EditorFormat, isHtml ? kHtmlFormat : kPlainFormat);
        if (const std::int64_t page = CharsetNameToCodePage(part.Charset()))
            values_.Set(Prop::InternetCodePage, page);
        return isHtml ? message_.WriteStream(Prop::Html, Binary{*content})
                      : message_.WriteStream(Prop::Body, CharsetOf(part.Charset()).Decode(*content));
    }

    Status WriteAttachment(const TRFCMessagePart& part, std::size_t number) {
        auto content = ReadAll(*part.Body());
        if (!content) return content.error();
        if (content->empty()) return {};
        const auto attachment = message_.CreateAttach();
        if (!attachment) return attachment.error();

        Props values{{{Prop::AttachMethod, kByValue}, {Prop::AttachMimeTag, part.MediaType()}}};
        if (!part.ContentId().empty()) values.Set(Prop::AttachContentId, part.ContentId());
        std::string name = part.FileName();
        if (const std::string extension = ExtensionOfContentType(part.MediaType());
            name.empty() && !extension.empty())
            name = std::to_string(number) + "." + extension;
        if (!name.empty()) {
            values.Set(Prop::AttachLongFileName, name);
            values.Set(Prop::DisplayName, name);
            values.Set(Prop::AttachExtension, name.substr(std::min(name.size(), name.rfind('.'))));
        }
        Status written = (*attachment)->SetProps(values);
        if (written) written = (*attachment)->WriteStream(Prop::AttachData, Binary{std::move(*content)});
        return written ? (*attachment)->SaveChanges() : written;
    }

    Message& message_;
    const bool htmlAllowed_;
    AddressBook& book_;
    Props values_;
    TRFCMessagePart html_, plain_;
    bool chosen_ = false; // Further text parts are attachments.
    std::vector<TRFCMessagePart> attachments_;
};

}

Status ConvertRfc822ToMapiMessage(Message& message, const TRFCMessage& source, TMapiMsgProps* saved,
                                  const EntryId& sentItems, bool htmlAllowed, AddressBook& book) {
    const Status filled = Filler(message, htmlAllowed, book).Run(source, sentItems);
    if (!filled || !saved) return filled;
    if (auto done = message.SaveChanges(); !done) return done;
    const auto keys = message.GetProps({Prop::EntryId, Prop::SearchKey, Prop::RecordKey});
    if (!keys) return keys.error();
    *saved = {keys->Text(Prop::EntryId), keys->Text(Prop::SearchKey), keys->Text(Prop::RecordKey)};
    return saved->entryId.empty() || saved->searchKey.empty() ? MakeError(kNotFound) : Status();
}

}
