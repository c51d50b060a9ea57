#include "addrbook/formats/Ldif.h"

#include <algorithm>

#include "addrbook/formats/Dates.h"
#include "core/Ascii.h"
#include "core/NameTable.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"
#include "message/charsets/TransferCoders.h"

namespace mailer::addrbook {

namespace {

constexpr std::size_t kBinaryBytesPerLine = 48;
// Sets the display name only while it is empty.
constexpr int kFallbackName = -30;

struct TAttrTableEntry {
    std::string_view name;
    int code;
};

// The attributes of a contact in the order in which they are written. They are also read.
constexpr TAttrTableEntry kContactAttributes[] = {
    {"cn", kFallbackName},
    {"mail", Field::Email},
    {"modifyTimeStamp", Field::Modified},
    {"otherMailbox", Field::Addresses},
    {"givenName", Field::FirstName},
    {"sn", Field::LastName},
    {"initials", Field::MiddleName},
    {"uid", Field::Handle},
    {"gender", Field::Gender},
    {"homePostalAddress", Field::HomeStreet},
    {"homeLocation", Field::HomeCity},
    {"homeState", Field::HomeState},
    {"homePostalCode", Field::HomeZip},
    {"homeCountry", Field::HomeCountry},
    {"homePhone", Field::HomePhone},
    {"otherFacsimileTelephoneNumber", Field::HomeFax},
    {"mobile", Field::Mobile},
    {"homeURL", Field::HomePage},
    {"o", Field::Company},
    {"streetAddress", Field::WorkStreet},
    {"location", Field::WorkCity},
    {"st", Field::WorkState},
    {"postalCode", Field::WorkZip},
    {"c", Field::WorkCountry},
    {"title", Field::JobTitle},
    {"ou", Field::Department},
    {"physicalDeliveryOfficeName", Field::Office},
    {"telephoneNumber", Field::WorkPhone},
    {"facsimileTelephoneNumber", Field::WorkFax},
    {"pager", Field::Pager},
    {"URL", Field::WorkPage},
    {"comment", Field::Notes},
    {"xjoxNewTemplate", Field::NewTemplate},
    {"xjoxReplyTemplate", Field::ReplyTemplate},
    {"xjoxForwardTemplate", Field::ForwardTemplate},
    {"xjoxTemplateOptions", Field::TemplateOptions},
    {"xjoxBirthday", Field::Birthday},
    {"xjoxNamePrefix", Field::NamePrefix},
    {"xjoxNameSuffix", Field::NameSuffix},
    {"xjoxFavourite", Field::Favourite},
    {"xjoxCharset", Field::Charset},
    {"photo", Field::Photo},
    {"userPKCS12", Field::Certificate},
    {"xjoxNewTemplateUTF7", Field::NewTemplateUtf7},
    {"xjoxReplyTemplateUTF7", Field::ReplyTemplateUtf7},
    {"xjoxForwardTemplateUTF7", Field::ForwardTemplateUtf7},
};

// The attributes that are only read.
constexpr auto kOtherAttributes = MakeNameTable<int>({
    {"display-name", Field::DisplayName},
    {"commonName", kFallbackName},
    {"surname", Field::LastName},
    {"countryName", Field::WorkCountry},
    {"co", Field::Company},
    {"organizationName", Field::Company},
    {"organizationalUnitName", Field::Department},
    {"department", Field::Department},
    {"OfficeFax", Field::WorkFax},
    {"cellPhone", Field::Mobile},
    {"pagerPhone", Field::Pager},
    {"otherPager", Field::Pager},
    {"OfficePager", Field::Pager},
    {"info", Field::Notes},
    {"description", Field::Notes},
    {"l", Field::WorkCity},
    {"locality", Field::WorkCity},
    {"postalAddress", Field::WorkStreet},
    {"street", Field::WorkStreet},
    {"xmozillaname", Field::Handle},
    {"uniqueIdentifier", Field::Handle},
    {"jpegPhoto", Field::Photo},
    {"userSMIMECertificate", Field::Certificate},
    {"userCertificate", Field::Certificate},
    {"cACertificate", Field::Certificate},
    {"mozillaNickname", Field::Handle},
    {"mozillaSecondEmail", Field::Addresses},
    {"mozillaHomeStreet", Field::HomeStreet},
    {"mozillaHomeLocalityName", Field::HomeCity},
    {"mozillaHomeState", Field::HomeState},
    {"mozillaHomePostalCode", Field::HomeZip},
    {"mozillaHomeCountryName", Field::HomeCountry},
    {"mozillaHomeUrl", Field::HomePage},
    {"mozillaWorkUrl", Field::WorkPage},
    {"workURL", Field::WorkPage},
});

// The second lines of streets.
constexpr TAttrTableEntry kSecondLines[] = {{"mozillaHomeStreet2", Field::HomeStreet},
                                            {"mozillaWorkStreet2", Field::WorkStreet}};

constexpr TAttrTableEntry kGroupAttributes[] = {
    {"xjoxNewTemplate", GroupField::NewTemplate},
    {"xjoxReplyTemplate", GroupField::ReplyTemplate},
    {"xjoxForwardTemplate", GroupField::ForwardTemplate},
    {"xjoxCharset", GroupField::Charset},
    {"xjoxOptions", GroupField::Options},
    {"xjoxNewTemplateUTF7", GroupField::NewTemplateUtf7},
    {"xjoxReplyTemplateUTF7", GroupField::ReplyTemplateUtf7},
    {"xjoxForwardTemplateUTF7", GroupField::ForwardTemplateUtf7},
};

std::optional<int> CodeOf(std::string_view name) {
    for (const TAttrTableEntry& attribute : kContactAttributes)
        if (EqualNoCase(attribute.name, name)) return attribute.code;
    return kOtherAttributes.Find(name);
}

std::string FirstOf(const TLDAPItem& entry, std::initializer_list<std::string_view> names) {
    for (std::string_view name : names)
        if (std::string text = entry.GetValue(name); !text.empty()) return text;
    return {};
}

void AddLine(std::optional<TLDAPItem>& record, std::string_view line) {
    if (line.starts_with('#') || line.find(':') == line.npos) return;
    const std::string_view name = Trim(CutToken(line, ':'));
    if (line.empty() || line[0] == '<' || (!record && EqualNoCase(name, "version"))) return;
    if (!record) record.emplace();
    if (line[0] == ':')
        return record->Add(name, DecodeTransfer(TransferEncoding::Base64, Trim(line.substr(1))));
    if (line[0] == ' ') line.remove_prefix(1);
    while (!line.empty() && static_cast<unsigned char>(line.back()) <= ' ') line.remove_suffix(1);
    record->Add(name, std::string(line));
}

std::string ValueLine(std::string_view name, std::string_view value) {
    if (value.empty()) return {};
    const bool isPlain = std::ranges::all_of(value, [](unsigned char c) { return c >= ' ' && c < 0x80; }) &&
                         value[0] != ' ' && value[0] != ':' && value[0] != '<' && value.back() != ' ';
    return std::string(name) + (isPlain ? ": " + std::string(value) : ":: " + crypto::Base64(value)) + "\r\n";
}

std::string BinaryLines(std::string_view name, const Blob& blob) {
    if (!blob.pending || blob.pending->empty()) return {};
    std::string text = std::string(name) + ";binary::\r\n";
    for (std::size_t at = 0; at < blob.pending->size(); at += kBinaryBytesPerLine)
        text +=
            " " + crypto::Base64(std::string_view(*blob.pending).substr(at, kBinaryBytesPerLine)) + "\r\n";
    return text;
}

// Other programs reject a name with an empty part.
std::string DistinguishedName(std::string_view name, std::string_view address) {
    if (address.empty()) return "cn=" + LdifEscape(name.empty() ? "-" : name);
    return (name.empty() ? "" : "cn=" + LdifEscape(name) + ",") + "mail=" + LdifEscape(address);
}

// Directories put "$" between the lines of a postal address, and write "$" itself as "\24".
std::string TextOfPostalAddress(std::string text) {
    return ReplaceAll(ReplaceAll(ReplaceAll(std::move(text), "$", "\r\n"), "\\24", "$"), "\\5C", "\\");
}

}

void TLDAPItem::Add(std::string_view name, std::string rawValue) {
    if (rawValue.empty()) return;
    const bool isTagged = FindNoCase(name, ";lang-") != name.npos;
    const std::string key = ToLowerAscii(CutToken(name, ';'));
    if (isTagged && tagged_.insert(key).second) attributes_.erase(key);
    if (isTagged || !tagged_.contains(key)) attributes_[key].push_back(std::move(rawValue));
}

const std::vector<std::string>& TLDAPItem::RawValues(std::string_view name) const {
    static const std::vector<std::string> kNone;
    const auto found = attributes_.find(ToLowerAscii(name));
    return found == attributes_.end() ? kNone : found->second;
}

std::string TLDAPItem::GetValue(std::string_view name, std::size_t index) const {
    const std::vector<std::string>& values = RawValues(name);
    return index < values.size() ? TextOfBytes(values[index]) : "";
}

bool TLDAPItem::HasValue(std::string_view name, std::string_view text) const {
    return std::ranges::any_of(RawValues(name),
                               [&](const std::string& value) { return EqualNoCase(Trim(value), text); });
}

std::optional<TLDAPItem> LdifReader::Next() {
    std::optional<TLDAPItem> record;
    std::string line, logical;
    for (bool isFirst = lines_.Position() == 0; lines_.ReadLine(line); isFirst = false) {
        if (isFirst && line.starts_with("\xEF\xBB\xBF")) line.erase(0, 3);
        if (!line.empty() && IsBlank(line[0])) {
            logical.append(line, 1);
            continue;
        }
        AddLine(record, logical);
        logical = line;
        if (line.empty() && record) return record;
    }
    AddLine(record, logical);
    return GetStatus() ? record : std::nullopt;
}

bool MayHoldTemplates(std::string_view ldif) {
    for (const std::string_view name : {"xjoxNewTemplate", "xjoxReplyTemplate", "xjoxForwardTemplate"})
        if (ldif.find(name) != ldif.npos) return true;
    return false;
}

std::optional<DirectoryContact> ContactOf(const TLDAPItem& entry, bool keepTemplatesOn) {
    DirectoryContact result;
    TAddressItem& contact = result.contact;
    contact.SetFlag(ContactFlag::NoNameSplitting, true);
    // Our own exports always have this attribute, and write addresses as they are.
    const bool isForeign = entry.RawValues("xjoxTemplateOptions").empty();
    bool isUsable = false;
    for (const auto& [name, values] : entry.Attributes()) {
        const std::optional<int> code = CodeOf(name);
        if (!code) continue;
        isUsable |= code != Field::Modified && code != Field::TemplateOptions && code != Field::Favourite;
        if (code == Field::Email || code == Field::Addresses) {
            for (const std::string& value : values) {
                const int index = contact.AddAddresses(TextOfBytes(value));
                if (code == Field::Email) contact.SetDefaultIndex(index);
            }
        } else if (code == Field::Photo) {
            contact.photo.pending = values[0];
        } else if (code == Field::Certificate) {
            result.certificates.insert(result.certificates.end(), values.begin(), values.end());
        } else if (code != kFallbackName || contact.DisplayName().empty()) {
            const std::string text = TextOfBytes(values.back());
            contact.SetField(code == kFallbackName ? Field::DisplayName : *code,
                             isForeign && name.ends_with("postaladdress") ? TextOfPostalAddress(text) : text);
        }
    }
    for (const auto& [name, code] : kSecondLines)
        if (const std::string line = entry.GetValue(name); !line.empty())
            contact.SetField(code, Join(std::array{contact.GetField(code), line},
                                        contact.GetField(code).empty() ? "" : "\r\n"));
    if (const std::string day = JoinBirthday(entry.GetValue("birthyear"), entry.GetValue("birthmonth"),
                                             entry.GetValue("birthday"));
        !day.empty()) {
        const auto date = ParseBirthday(day);
        contact.SetField(Field::Birthday, date ? FormatCompactDate(*date) : day);
    }
    contact.SetFlag(ContactFlag::NoNameSplitting | (keepTemplatesOn ? 0u : ContactFlag::OwnTemplates), false);
    contact.SetFullName(contact.DisplayName());

    // The inner nodes of a directory tree have an "o" or "ou" but are not people.
    const bool isNode =
        std::ranges::any_of(std::array{"organizationalUnit", "organization", "domain", "country"},
                            [&](const char* kind) { return entry.HasValue("objectclass", kind); });
    if (!isUsable || (isNode && contact.DisplayName().empty() && contact.Addresses().empty()))
        return std::nullopt;
    return result;
}

std::optional<DirectoryGroup> GroupOf(const TLDAPItem& entry, bool keepTemplatesOn) {
    DirectoryGroup result;
    result.byUid = !entry.HasValue("objectclass", "groupOfNames");
    if (result.byUid && !entry.HasValue("objectclass", "groupOfUniqueNames")) return std::nullopt;
    TAddressGroup& group = result.group;
    group.SetField(GroupField::Handle, FirstOf(entry, {"uid", "uniqueIdentifier", "cn", "commonName"}));
    group.SetField(GroupField::DisplayName,
                   FirstOf(entry, {"display-name", "cn", "commonName", "uid", "uniqueIdentifier"}));
    group.SetField(GroupField::Notes, FirstOf(entry, {"notes", "comment", "memo"}));
    for (const TAttrTableEntry& attribute : kGroupAttributes)
        if (const std::string text = entry.GetValue(attribute.name); !text.empty())
            group.SetField(attribute.code, text);
    if (!keepTemplatesOn) group.flags &= ~GroupFlag::OwnTemplates;
    result.hasOptions = !entry.RawValues("xjoxOptions").empty();
    for (const std::string& member : entry.RawValues(result.byUid ? "uniqueMember" : "member"))
        result.members.push_back(TextOfBytes(member));
    return result;
}

std::string LdifRecord(const TAddressItem& contact) {
    std::string text = ValueLine("dn", DistinguishedName(contact.DisplayName(), contact.GetDefaultAddress()));
    for (const auto& [name, code] : kContactAttributes) {
        if (code == Field::Photo || code == Field::Certificate) {
            text += BinaryLines(name, code == Field::Photo ? contact.photo : contact.certificate);
        } else if (code == Field::Addresses) {
            for (int i = 0; i < contact.GetAddressCount(); ++i)
                if (i != contact.GetDefaultIndex()) text += ValueLine(name, contact.GetAddress(i));
        } else if (code == Field::Gender) {
            text += ValueLine(name, std::array{"", "male", "female"}[int(contact.GetGender())]);
        } else {
            text += ValueLine(name, contact.GetField(code == kFallbackName ? Field::DisplayName : code));
        }
    }
    return text + "objectclass: top\r\nobjectclass: person\r\n\r\n";
}

std::string LdifRecord(const TAddressGroup& group, const std::vector<const TAddressItem*>& members) {
    std::string text = ValueLine("dn", DistinguishedName(group.Handle(), {})) +
                       ValueLine("cn", group.Handle()) +
                       ValueLine("modifyTimeStamp", FormatDTZ(group.modified)) +
                       ValueLine("display-name", group.DisplayName()) +
                       ValueLine("comment", group.GetField(GroupField::Notes));
    for (const auto& [name, code] : kGroupAttributes) text += ValueLine(name, group.GetField(code));
    text += "objectclass: top\r\nobjectclass: groupOfNames\r\n";
    for (const TAddressItem* member : members)
        text += ValueLine("member", DistinguishedName(member->DisplayName(), member->GetDefaultAddress()));
    return text + "\r\n";
}

std::string LdifEscape(std::string_view text) {
    std::string escaped;
    for (char c : text) {
        if (std::string_view("*+,-/<=>?\\").find(c) != text.npos) escaped += '\\';
        escaped += c;
    }
    return escaped;
}

}
