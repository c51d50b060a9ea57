#include "templates/StoredTemplates.h"

#include "core/Unicode.h"
#include "message/text/Url.h"
#include "templates/Macros.h"

namespace mailer::templates {
namespace {

// The bits of the stored flag word, some of which only older programs set.
// clang-format off
constexpr auto kFlagBits = MakeNameTable<int>({
    {"MSFDELETED", 0}, {"MSFREAD", 1}, {"MSFREPLIED", 2}, {"MSFPARKED", 3}, {"MSFATTACH", 4}, {"MSFNOATTACH", 5},
    {"MSFFLAGGED", 6}, {"MSFFORWARDED", 7}, {"MSFISPARTIAL", 8}, {"MSFFLAGSSET", 9}, {"MSFHASMEMO", 10},
    {"MSFPKCS7SIG", 11}, {"MSFNEEDSPLIT", 12}, {"MSFRCPTCFMD", 13}, {"MSFPKCS7ENC", 14}, {"MSFDELAYED", 15},
    {"MSFREMOTE", 16}, {"MSFSTORED", 18}, {"MSFDELETEONLINE", 19}, {"MSFHASREMINDER", 20}, {"MSFCHAT", 21},
    {"MSFREMOTEHDRONLY", 22}, {"MSFNEEDCONFIRM", 23}, {"MSFINREPLY", 24}, {"MSFXLATSET", 25}, {"MSFEXPUNGED", 26},
    {"MSFIMPORTFLAGS", 30},
});
// clang-format on

std::vector<std::string_view> AttachmentNames(const TMailMessage& message) {
    return SplitLines(message.Get(MessageField::AttachmentNames));
}

constexpr auto kMessageMacros = MakeNameTable<std::string (*)(const TMailMessage&)>({
    {"ATTACHMENTS", [](const TMailMessage& m) { return TextOfBytes(Join(AttachmentNames(m), ", ")); }},
    {"ATTACHCOUNT", [](const TMailMessage& m) { return std::to_string(AttachmentNames(m).size()); }},
    {"MESSAGEPARKED", [](const TMailMessage& m) { return OneIf(m.record.Is(MessageFlag::Parked)); }},
    {"MSGID", [](const TMailMessage& m) { return TextOfBytes(m.Get(MessageField::MessageId)); }},
    {"MSGPRIORITY", [](const TMailMessage& m) { return std::to_string(m.record.priority); }},
});

using addrbook::Contact;
namespace Field = addrbook::Field;

constexpr auto kContactMacros = MakeNameTable<std::string (*)(const Contact&)>({
    {"ABNAME", [](const Contact& c) { return c->DisplayName(); }},
    {"ABNICKNAME", [](const Contact& c) { return c->Handle(); }},
    {"ABFULLNAME", [](const Contact& c) { return c->GetFullName(); }},
    {"ABEMAIL", [](const Contact& c) { return c->GetDefaultAddress(); }},
    {"ABPHONEH", [](const Contact& c) { return c->GetField(Field::HomePhone); }},
    {"ABPHONEP", [](const Contact& c) { return c->GetField(Field::HomeFax); }},
    {"ABPHONEC", [](const Contact& c) { return c->GetField(Field::Mobile); }},
    {"ABHASPHOTO", [](const Contact& c) { return OneOrZero(c->HasPhoto()); }},
    {"ABUSERID", [](const Contact& c) { return c.book->Id() + '@' + std::to_string(c->id); }},
});

}

bool IsListMacro(std::string_view name) {
    return kFlagBits.Find(name) || kMessageMacros.Find(name) || kContactMacros.Find(name) ||
           name == "MSGURLID";
}

std::string TLowMsgTemplate::GetLink() {
    TURLMsgID link;
    link.messageId = message_->Get(MessageField::MessageId);
    std::erase_if(link.messageId, [](char c) { return c == '<' || c == '>'; });
    link.number = message_->record.number;
    link.from = message_->SenderName();
    link.to = message_->RecipientNames();
    link.subject = message_->Subject();
    if (message_->record.date != 0) link.date = TimeOf(message_->record.date);
    if (Help().store)
        link.folder = ReadFolder(Help().store->FindHandle(message_->folder), &TMailFolder::GetPath);
    return link.GetURL();
}

TemplateText TLowMsgTemplate::ExpandMacro(std::string_view name, TMacroParams& params) {
    if (message_) {
        if (const auto bit = kFlagBits.Find(name)) return OutsideText(OneIf(message_->record.Is(1u << *bit)));
        if (const auto macro = kMessageMacros.Find(name)) return OutsideText((*macro)(*message_));
        if (name == "MSGURLID") return OutsideText(GetLink());
    }
    return TTemplateProcessor::ExpandMacro(name, params);
}

TemplateText TTAddressItemTemplate::ExpandMacro(std::string_view name, TMacroParams& params) {
    const auto macro = kContactMacros.Find(name);
    return macro && contact_ ? OutsideText((*macro)(contact_)) : TLowMsgTemplate::ExpandMacro(name, params);
}

}
