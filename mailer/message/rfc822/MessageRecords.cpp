#include "message/rfc822/MessageRecords.h"

#include <algorithm>
#include <initializer_list>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "message/charsets/HeaderText.h"

namespace mailer {

namespace {

enum class Source : std::uint8_t { Type, Disposition, Header };

struct MessageRecord {
    std::uint32_t number;
    std::string_view field, otherField;
    std::string_view separator; // not empty: all such fields count, joined with it
};

constexpr MessageRecord kMessageRecords[] = {
    {1, "Subject"},
    {2, "Date"},
    {3, "Comments", "Comment"},
    {4, "In-Reply-To"},
    {5, "Message-ID"},
    {6, "Newsgroups"},
    {11, "Organization"},
    {16, "Content-Location"},
    {24, "References"},
    {39, "X-JOX-FILES", "", ","},
    {40, "X-JOX-MESSAGES", "", ","},
    {41, "Return-Path"},
    {49, "Disposition-Notification-To", "X-Confirm-Reading-To"},
    {50, "Return-Receipt-To"},
    {51, "X-JOX-FILES-SUBST"},
    {57, "References", "", " "},
    {64, "List-Help"},
    {65, "List-Unsubscribe"},
    {66, "List-Subscribe"},
    {67, "List-Post"},
    {68, "List-Owner"},
    {69, "List-Archive"},
    {74, "From", "", ", "},
    {75, "To", "Apparently-To", ", "},
    {76, "Cc", "", ", "},
    {77, "Bcc", "", ", "},
    {78, "Reply-To", "", ", "},
    {79, "Sender", "Resent-From", ", "},
    {80, "X-Sender", "", ", "},
    {81, "X-IMAP-URL"},
    {82, "X-Mail-Chat", "Mail-Chat"},
    {83, "X-Mailing-List", "Mailing-List"},
    {89, "X-IMAP-Size"},
    {93, "Original-Recipient"},
    {106, "X-Mozilla-Status"},
    {107, "X-Mozilla-Status2"},
    {108, "X-Jox-Delay"},
    {109, "X-Jox-Delay-Event"},
    {112, "X-Message-Tags", "Message-Tags"},
    {113, "X-Jox-Referred-Message", "Jox-Referred-Message"},
};

struct PartValue {
    std::uint32_t number;
    Source source;
    std::string_view name, otherName;
    bool isUpperCase = false;
};

constexpr PartValue kPartRecords[] = {
    {12, Source::Header, "Content-ID"},
    {13, Source::Header, "Content-MD5"},
    {16, Source::Header, "Content-Location"},
    {17, Source::Header, "Content-Transfer-Encoding", "", true},
    {18, Source::Type, "charset", "", true},
    {19, Source::Type, "boundary"},
    {21, Source::Type, "name", "filename"},
    {22, Source::Disposition, "filename", "name"},
    {23, Source::Type, "report-type"},
    {25, Source::Header, "Content-Description"},
    {29, Source::Type, "id"},
    {30, Source::Type, "access-type", "", true},
    {31, Source::Type, "expiration", "", true},
    {32, Source::Type, "size"},
    {33, Source::Type, "permission", "", true},
    {34, Source::Type, "site"},
    {35, Source::Type, "directory"},
    {36, Source::Type, "mode", "", true},
    {37, Source::Type, "server"},
    {38, Source::Type, "subject"},
    {52, Source::Type, "number"},
    {53, Source::Type, "total"},
    {54, Source::Header, "X-Content-File"},
    {58, Source::Type, "micalg"},
    {59, Source::Type, "smime-type"},
    {60, Source::Type, "protocol"},
    {81, Source::Header, "X-IMAP-URL"},
    {84, Source::Type, "format", "", true},
    {85, Source::Type, "type"},
    {86, Source::Type, "min"},
    {87, Source::Type, "max"},
    {88, Source::Type, "mandatory"},
    {89, Source::Header, "X-IMAP-Size"},
    {90, Source::Type, "external"},
    {91, Source::Type, "exvalname"},
    {92, Source::Type, "default"},
    {94, Source::Type, "interndata"},
    {95, Source::Type, "cspscope"},
    {96, Source::Type, "cloadfrom"},
    {97, Source::Type, "csaveparto"},
    {98, Source::Type, "spscope"},
    {99, Source::Type, "loadfrom"},
    {100, Source::Type, "saveparto"},
    {101, Source::Type, "ccalck"},
    {102, Source::Type, "scalck"},
    {110, Source::Type, "cdecimal"},
    {111, Source::Type, "sdecimal"},
};

template <class Records>
const auto* FindRecord(const Records& records, std::uint32_t number) {
    const auto found = std::find_if(std::begin(records), std::end(records),
                                    [&](const auto& record) { return record.number == number; });
    return found == std::end(records) ? nullptr : &*found;
}

TRFCAddressList AllOf(const HeaderFields& fields, std::initializer_list<AddressField> kinds) {
    TRFCAddressList all;
    for (AddressField kind : kinds)
        for (const TRFCAddressItem& item : fields.Addresses(kind)) all.Add(item);
    return all;
}

constexpr std::initializer_list<AddressField> kRecipients = {AddressField::To, AddressField::Cc,
                                                             AddressField::Bcc};
constexpr std::initializer_list<AddressField> kSenders = {AddressField::From, AddressField::ReplyTo,
                                                          AddressField::XSender, AddressField::Sender};

std::string FirstRecipient(const TRFCAddressList& recipients, const Charset* charset) {
    const std::string first = recipients.empty() ? "" : recipients[0].GetFullText(charset);
    return recipients.size() > 1 ? FormatText(Text::AndOthers, first) : first;
}

// What an attached message brings is its own and not named.
void AddNames(const TRFCMessagePart& part, std::vector<std::string>& names, int& messages) {
    if (part.IsMultipart()) {
        for (TRFCMessagePart below = part.GetPart(0); below; below = below.NextPart())
            AddNames(below, names, messages);
        return;
    }
    std::string name = part.FileName();
    if (name.empty() && part.MediaType() == "message/rfc822") {
        ++messages;
        name = (messages < 10 ? "0" : "") + std::to_string(messages) + ".EML";
    }
    if (!name.empty()) names.push_back(std::move(name));
}

// "APPLICATION/PGP-ENCRYPTED" and the like, cut at the slash.
std::string Half(std::string_view text, bool second) {
    const std::string_view first = CutToken(text, '/');
    return std::string(Trim(second ? text : first));
}

}

std::string GetMessageRecord(const TRFCMessage& message, std::uint32_t number) {
    const HeaderFields fields = message.Headers();
    const Charset* charset = FindCharset(message.Root().Charset());
    switch (number) {
        case 7:
            for (std::string_view name : {"X-Mailer", "Mailer", "User-Agent"})
                if (fields.Has(name)) return fields.Value(name);
            return {};
        case 14:
            return std::to_string(fields.Priority());
        case RecordNumber::Author:
            return AllOf(fields, kSenders).empty() ? "" : fields.Author().GetFullText(charset);
        case RecordNumber::Recipients:
            return AllOf(fields, kRecipients).ToText(charset);
        case RecordNumber::Subject:
            return DecodeHeaderText(fields.Raw("Subject"), charset);
        case RecordNumber::FirstRecipient:
            return FirstRecipient(AllOf(fields, kRecipients), charset);
    }
    const MessageRecord* record = FindRecord(kMessageRecords, number);
    if (!record) return {};
    std::string value;
    for (std::size_t i = 0; i < fields.Count(); ++i) {
        const std::string_view name = fields.Name(i);
        if (!EqualNoCase(name, record->field) && !EqualNoCase(name, record->otherField)) continue;
        const std::string one = UnfoldHeader(fields.RawValue(i));
        value =
            value.empty() || record->separator.empty() ? one : value + std::string(record->separator) + one;
    }
    return value;
}

std::string GetPartRecord(const TRFCMessagePart& part, std::uint32_t number) {
    if (number == 8 || number == 9) return ToUpperAscii(Half(part.MediaType(), number == 9));
    if (number == 26) return ToUpperAscii(part.ContentDisposition().Value());
    if (number == 61 || number == 62) return Half(part.ContentType()["protocol"], number == 62);
    const PartValue* record = FindRecord(kPartRecords, number);
    if (!record) return {};
    std::string value;
    if (record->source == Source::Header) {
        value = part.Headers().Value(record->name);
    } else {
        const ContentField field =
            record->source == Source::Type ? part.ContentType() : part.ContentDisposition();
        value = field[record->name].empty() ? field[record->otherName] : field[record->name];
    }
    return record->isUpperCase ? ToUpperAscii(value) : value;
}

std::pair<std::string_view, std::string_view> FieldsOfRecord(std::uint32_t number) {
    if (const MessageRecord* record = FindRecord(kMessageRecords, number))
        return {record->field, record->otherField};
    const PartValue* record = FindRecord(kPartRecords, number);
    return {record && record->source == Source::Header ? record->name : "", ""};
}

std::vector<std::string> AttachmentNames(const TRFCMessage& message) {
    std::vector<std::string> names;
    int messages = 0;
    AddNames(message.Root(), names, messages);
    return names;
}

std::vector<std::string> RecipientAddresses(const HeaderFields& fields) {
    std::vector<std::string> addresses;
    for (const TRFCAddressItem& item : AllOf(fields, kRecipients))
        addresses.push_back(ToLowerAscii(item.GetAddress()));
    return addresses;
}

}
