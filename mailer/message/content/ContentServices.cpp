#include "message/content/ContentServices.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/NameTable.h"
#include "core/Texts.h"
#include "message/charsets/HeaderText.h"
#include "message/content/TextNames.h"

namespace mailer {

namespace {

// Names in use for fields that have others in the header; where there are two, the second one stands in for
// the first.
struct FieldNames {
    std::string_view first, second;
    bool operator==(const FieldNames&) const = default;
};
constexpr auto kFieldNames = MakeNameTable<FieldNames>({
    {"Reply", {"Reply-To", ""}},
    {"Sender", {"X-Sender", "Sender"}},
    {"Mailer", {"X-Mailer", "User-Agent"}},
    {"X-Mailer", {"X-Mailer", "User-Agent"}},
    {"References", {"References", "In-Reply-To"}},
    {"Comments", {"Comments", "Comment"}},
});

// Fields in which a decoded name must not take the list apart.
bool HoldsAddresses(std::string_view name) {
    for (std::string_view field :
         {"From", "To", "Cc", "Bcc", "Reply-To", "Sender", "X-Sender", "Return-Path"})
        if (EqualNoCase(name, field)) return true;
    return false;
}

// Keeps the sender's layout, unless decoding would change the addresses in the list.
std::string DecodeAddresses(const std::string& rawValue, const Charset* charset) {
    const std::string text = DecodeHeaderText(rawValue, charset, HeaderUse::Phrase);
    if (text == rawValue) return text;
    const TRFCAddressList list(rawValue);
    const bool isSame = std::ranges::equal(list, TRFCAddressList(text), [](const auto& a, const auto& b) {
        return a.localPart == b.localPart && a.domain == b.domain;
    });
    return isSame ? text : list.ToText(charset);
}

template <class Convert>
std::string JoinValues(const HeaderFields& fields, std::string_view name, std::string_view separator,
                       const Convert& convert) {
    const auto valuesOf = [&](std::string_view wanted) {
        std::string values;
        for (std::size_t i = 0; i < fields.Count(); ++i) {
            if (!EqualNoCase(fields.Name(i), wanted)) continue;
            const std::string value = convert(wanted, UnfoldHeader(fields.RawValue(i)));
            if (!value.empty()) values.append(values.empty() ? "" : separator).append(value);
        }
        return values;
    };
    name = Trim(name);
    const FieldNames names = kFieldNames.FindOr(name, {name, ""});
    const std::string values = valuesOf(names.first);
    return values.empty() && !names.second.empty() ? valuesOf(names.second) : values;
}

}

std::string GetHeaderValues(const TMsgContent& content, std::string_view name, std::string_view separator) {
    return JoinValues(content.Headers(), name, separator,
                      [&](std::string_view field, const std::string& raw) {
                          return HoldsAddresses(field) ? DecodeAddresses(raw, content.GetCharset())
                                                       : DecodeHeaderText(raw, content.GetCharset());
                      });
}

TURLMsgID MakeMessageLink(const TMsgContent& content, const MailStore& store) {
    TURLMsgID link;
    const std::string id = content.Headers().MessageId();
    if (id.size() > 2) link.messageId = id.substr(1, id.size() - 2);
    const TMailFolder* folder =
        content.folder ? store.FindFolderByNumber(content.folder->FolderNumber()) : nullptr;
    if (folder) link.folder = folder->GetPath();
    if (content.record.number) link.number = content.record.number;
    link.size = 0;
    link.from = content.GetAddressText(AddressField::From);
    link.to = content.GetAddressText(AddressField::To);
    link.subject = content.GetHeaderText("Subject");
    if (const std::optional<HeaderDate> date = content.Headers().Date()) link.date = date->time;
    return link;
}

Result<Ref<TMailMessage>> FindMessageByLink(const TURLMsgID& link, const MailStore& store) {
    const TMailFolder* folder = store.FindFolder(link.folder);
    if (!folder || !folder->Handle()->HasBase())
        return Error(ErrorKind::NotFound, GetLng(NamedText::LinkedFolderMissing));
    Result<Ref<TMailMessage>> message =
        folder->Handle()->OpenBase()->FindMessage("<" + link.messageId + ">", link.number);
    if (message && !*message) return Error(ErrorKind::NotFound, GetLng(NamedText::LinkedMessageMissing));
    return message;
}

Result<Ref<TAttach>> ContentOfURL(const TURLContainer& url, const MailStore& store,
                                  const VCardFinder& findVCard) {
    const auto make = [&](std::string bytes, std::string name, std::string type) {
        Ref<TAttach> attachment = MakeRef<TAttach>(BodyOfBytes(std::move(bytes)), Origin::ChosenFile);
        attachment->fileName = std::move(name);
        attachment->contentType = std::move(type);
        return attachment;
    };
    if (const auto* file = dynamic_cast<const TURLFile*>(&url)) return TAttach::FromFile(file->path);
    if (const auto* entry = dynamic_cast<const TURLAddrBook*>(&url)) {
        auto card = findVCard(*entry);
        if (!card) return card.error();
        return make(std::move(*card), (entry->name.empty() ? entry->address : entry->name) + ".vcf",
                    "text/vcard");
    }
    if (const auto* link = dynamic_cast<const TURLMsgID*>(&url)) {
        const Result<Ref<TMailMessage>> message = FindMessageByLink(*link, store);
        if (!message) return message.error();
        const TMailFolder* folder = store.FindFolder(link->folder);
        const Result<StoredBody> body = folder->Handle()->OpenBase()->FindBody((*message)->record.number);
        if (!body) return body.error();
        // Text by another author keeps that author, however it is attached.
        Ref<TAttach> attachment =
            MakeRef<TAttach>(BodyOfFile(body->file, body->offset, body->size), Origin::Received);
        attachment->fileName = (*message)->Subject() + ".eml";
        attachment->contentType = "message/rfc822";
        return attachment;
    }
    return make(url.GetShortcut(), url.GetDisplayText() + ".url", "text/x-url");
}

}
