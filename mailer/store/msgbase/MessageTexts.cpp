#include "store/msgbase/MessageTexts.h"

#include <zlib.h>

#include <algorithm>
#include <charconv>
#include <vector>

#include "core/Ascii.h"
#include "crypto/Hash.h"
#include "message/charsets/Charset.h"
#include "message/charsets/HeaderText.h"
#include "message/rfc822/Message.h"
#include "message/rfc822/Tokens.h"

namespace mailer {

namespace {

// What one message may put into the index of its folder, so that a header of megabytes doesn't slow down
// every walk over the folder.
constexpr std::size_t kMaxText = 16 * 1024;

class Filer {
public:
    Filer(const TRFCMessage& message, bool isOurs)
        : root_(message.Root()), headers_(message.Headers()), isOurs_(isOurs) {}

    FiledMessage File() {
        MessageRecord& record = filed_.record;
        record.priority = 3 - headers_.Priority();
        if (const auto date = headers_.Date()) record.date = ToStoredSeconds(date->time);
        const Charset* charset = FindCharset(FirstCharset(root_));
        if (!NamesEncoding(charset)) charset = CharsetOfWords();
        if (charset) record.charset = charset->Key();
        record.flags = Flags();

        AddAddresses({headers_.Addresses(AddressField::From)}, MessageField::SenderAddress,
                     MessageField::RawSenderName);
        AddAddresses({headers_.Addresses(AddressField::ReplyTo)}, MessageField::ReplyToAddress,
                     MessageField::RawReplyToName);
        AddAddresses(Recipients(), MessageField::RecipientAddresses, MessageField::RawRecipientNames);
        const std::string subject = headers_.Value("Subject");
        filed_.subjectIsRaw = subject.find("=?") == std::string::npos &&
                              std::any_of(subject.begin(), subject.end(), [](char c) { return c < 0; });
        Set(MessageField::RawSubject, subject);
        Set(MessageField::MessageId, headers_.MessageId());
        AddReferences();
        Set(MessageField::RawOrganization, headers_.Value("Organization"));
        Set(MessageField::RawComments, headers_.Value("Comments"));
        Set(MessageField::Tags, Either("X-Message-Tags", "Message-Tags"));
        Set(MessageField::ReferredMessage, Either("X-Jox-Referred-Message", "Jox-Referred-Message"));
        Set(MessageField::ConfirmReadingTo, Either("Disposition-Notification-To", "X-Confirm-Reading-To"));
        Set(MessageField::ExternalFiles, AllValues("X-JOX-FILES"));
        Set(MessageField::ExternalMessages, AllValues("X-JOX-MESSAGES"));
        if (record.Is(MessageFlag::Partial)) {
            const ContentField type = root_.ContentType();
            Set(MessageField::PartialId, type["id"].empty() ? root_.ContentId() : type["id"]);
            Set(MessageField::PartialNumber, type["number"]);
            Set(MessageField::PartialTotal, type["total"]);
        }
        if (record.HasAttachments()) AddAttachmentNames(root_);
        Set(MessageField::AttachmentNames, attachments_);
        return std::move(filed_);
    }

private:
    void Set(MessageField field, std::string_view value) {
        if (value.size() > kMaxText) value = value.substr(0, kMaxText);
        filed_.fields.Set(static_cast<std::uint32_t>(field), value);
    }

    std::string Either(std::string_view name, std::string_view otherName) const {
        std::string value = headers_.Value(name);
        return value.empty() ? headers_.Value(otherName) : value;
    }

    // Old programs write the header in the charset of the text without naming it there.
    static std::string FirstCharset(const TRFCMessagePart& part) {
        std::string charset = part.Charset();
        if (part.IsMultipart())
            for (auto below = part.GetPart(0); charset.empty() && below; below = below.NextPart())
                charset = FirstCharset(below);
        return charset;
    }

    // Some of these programs encode only the names. Returns the charset of the first encoded word that names
    // one other than UTF-8, which is recognised without a name and would hide the charset of the folder.
    const Charset* CharsetOfWords() const {
        for (const char* name : {"From", "To", "Reply-To", "Sender", "Cc", "Bcc", "Subject"}) {
            std::string_view value = headers_.Raw(name);
            for (std::size_t at; (at = value.find("=?")) != value.npos;) {
                value.remove_prefix(at + 2);
                const Charset* charset = FindCharset(value.substr(0, value.find_first_of("?*")));
                if (NamesEncoding(charset) && charset != &Utf8Charset()) return charset;
            }
        }
        return nullptr;
    }

    std::string AllValues(std::string_view name) const {
        std::string values;
        for (std::size_t i = 0; i < headers_.Count() && values.size() < kMaxText; ++i)
            if (EqualNoCase(headers_.Name(i), name))
                values += (values.empty() ? "" : ",") + UnfoldedValue(headers_.RawValue(i));
        return values;
    }

    std::uint32_t Flags() const {
        std::uint32_t flags = 0;
        const std::string type = root_.MediaType();
        if (root_.HasAttachments()) flags |= MessageFlag::Attachments;
        if (root_.IsSigned()) flags |= MessageFlag::Signed;
        if (type == "application/pkcs7-mime" || type == "application/x-pkcs7-mime")
            flags |= MessageFlag::SMime;
        if (type == "message/partial") flags |= MessageFlag::Partial;
        if (EqualNoCase(Either("X-Mail-Chat", "Mail-Chat"), "YES") &&
            Either("X-Mailing-List", "Mailing-List").empty())
            flags |= MessageFlag::Chat;
        if (!Either("Disposition-Notification-To", "X-Confirm-Reading-To").empty())
            flags |= MessageFlag::ConfirmReading;
        return flags;
    }

    // A message that was redirected here goes to the recipients in the Resent- fields at its start.
    std::vector<TRFCAddressList> Recipients() const {
        std::vector<TRFCAddressList> lists;
        for (std::size_t i = 0; isOurs_ && i < headers_.Count(); ++i) {
            const std::string_view name = headers_.Name(i);
            if (!StartsWithNoCase(name, "Resent-")) break;
            for (const std::string_view wanted : {"Resent-To", "Resent-Cc", "Resent-Bcc"})
                if (EqualNoCase(name, wanted)) lists.emplace_back(UnfoldedValue(headers_.RawValue(i)));
            if (EqualNoCase(name, "Resent-Message-ID")) break;
        }
        if (lists.empty())
            for (const AddressField field : {AddressField::To, AddressField::Cc, AddressField::Bcc})
                lists.push_back(headers_.Addresses(field));
        return lists;
    }

    // Names and addresses in the same order; a name that holds a comma keeps its quotes.
    void AddAddresses(const std::vector<TRFCAddressList>& lists, MessageField addresses, MessageField names) {
        std::string allAddresses, allNames;
        for (const TRFCAddressList& list : lists)
            for (const TRFCAddressItem& item : list) {
                if (allAddresses.size() + allNames.size() > kMaxText) break;
                allAddresses += (allAddresses.empty() ? "" : ", ") + item.GetAddress();
                const std::string name =
                    item.name.empty() ? item.GetRawCommentText() : UnquotePhraseIfSafe(item.name);
                allNames += (allNames.empty() ? "" : ", ") + (name.empty() ? item.GetAddress() : name);
            }
        Set(addresses, allAddresses);
        Set(names, allNames);
    }

    void AddReferences() {
        const std::vector<std::string> references = headers_.References();
        const std::string answered = ExtractMessageID(headers_.Raw("In-Reply-To"));
        Set(MessageField::InReplyTo, !answered.empty()    ? answered
                                     : references.empty() ? std::string()
                                                          : references.back());
        std::string list;
        for (std::size_t i = 0; i < references.size() && list.size() < kMaxText; ++i)
            list += references[i] + "\r\n";
        Set(MessageField::References, PackText(list));
    }

    void AddAttachmentNames(const TRFCMessagePart& part) {
        if (attachments_.size() > kMaxText) return;
        const bool isSignature =
            part.MediaType().ends_with("-signature") && part.Parent().MediaType() == "multipart/signed";
        const bool isFile = !part.IsMultipart() && !isSignature;
        if (const std::string name = isFile ? part.FileName() : std::string(); !name.empty())
            attachments_ += ReplaceAll(ReplaceAll(name, "\r", " "), "\n", " ") + "\n";
        if (part.IsMultipart())
            for (TRFCMessagePart below = part.GetPart(0); below; below = below.NextPart())
                AddAttachmentNames(below);
    }

    const TRFCMessagePart root_;
    const HeaderFields headers_;
    const bool isOurs_;
    FiledMessage filed_;
    std::string attachments_;
};

}

Result<FiledMessage> FileMessage(std::shared_ptr<const ByteFile> file, std::uint64_t offset,
                                 std::uint64_t size, bool isOurs) {
    const auto message = ParseRFCMessage(std::move(file), offset, size);
    if (!message) return message.error();
    FiledMessage filed = Filer(*message, isOurs).File();
    filed.record.size = static_cast<std::uint32_t>(size);
    return filed;
}

std::string UnfoldedValue(std::string_view raw) {
    std::string value;
    for (const std::string_view line : SplitLines(raw))
        value += (value.empty() ? "" : " ") + std::string(Trim(line));
    return value;
}

std::uint32_t UidOfText(std::string_view serverId) {
    std::uint64_t uid = 0;
    for (char c : serverId) {
        if (!IsDigit(c) || uid >= UINT32_MAX) return 0;
        uid = uid * 10 + static_cast<std::uint64_t>(c - '0');
    }
    return uid < UINT32_MAX ? static_cast<std::uint32_t>(uid) : 0;
}

std::string DecodeStored(std::string_view raw, std::uint32_t charset) {
    return DecodeHeaderText(raw, charset == 0 ? nullptr : FindCharsetByKey(charset));
}

std::string_view WithoutNeedlessQuotes(std::string_view names) {
    const bool isOneQuotedName = names.size() > 2 && names.starts_with('"') &&
                                 names.find_first_of("\"\\", 1) == names.size() - 1 && names.ends_with('"');
    return isOneQuotedName ? names.substr(1, names.size() - 2) : names;
}

std::string_view StripReplyPrefixes(std::string_view subject) {
    for (;;) {
        subject = Trim(subject);
        std::string_view rest;
        for (std::string_view prefix : {"re", "fwd", "fw", "aw", "wg", "sv", "vs", "antw"}) {
            if (!StartsWithNoCase(subject, prefix)) continue;
            const std::size_t colon = subject.find_first_not_of(" ()[]0123456789^", prefix.size());
            if (colon != std::string_view::npos && subject[colon] == ':') rest = subject.substr(colon + 1);
        }
        if (rest.data() == nullptr) return subject;
        subject = rest;
    }
}

std::string PackText(std::string_view text) {
    // Setting up the compressor takes longer than the rest of storing a message.
    constexpr std::size_t kWorthPacking = 2048;
    if (text.empty()) return {};
    if (text.size() < kWorthPacking) return " " + std::string(text);
    std::string packed(::compressBound(text.size()), '\0');
    uLongf size = packed.size();
    if (::compress(reinterpret_cast<Bytef*>(packed.data()), &size,
                   reinterpret_cast<const Bytef*>(text.data()), text.size()) == Z_OK &&
        size * 4 < text.size() * 3) {
        packed.resize(size);
        char digits[16];
        const auto end = std::to_chars(digits, digits + sizeof digits, text.size(), 16).ptr;
        return "$" + ToUpperAscii(std::string_view(digits, end)) + "$" + crypto::Base64(packed);
    }
    return " " + std::string(text);
}

std::string UnpackText(std::string_view packed) {
    constexpr std::size_t kLongest = 64u << 20;
    if (packed.empty()) return {};
    if (packed[0] != '$') return std::string(packed.substr(1));
    packed.remove_prefix(1);
    const std::string_view digits = CutToken(packed, '$');
    std::size_t size = 0;
    const auto parsed = std::from_chars(digits.data(), digits.data() + digits.size(), size, 16);
    const auto bytes = crypto::BytesOfBase64(packed);
    // No text is packed to less than a thousandth.
    if (parsed.ec != std::errc() || !bytes || size > kLongest || size / 1100 > bytes->size()) return {};
    std::string text(size, '\0');
    uLongf got = size;
    if (::uncompress(reinterpret_cast<Bytef*>(text.data()), &got,
                     reinterpret_cast<const Bytef*>(bytes->data()), bytes->size()) != Z_OK ||
        got != size)
        return {};
    return text;
}

}
