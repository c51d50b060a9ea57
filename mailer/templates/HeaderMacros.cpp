// The macros that read and set header fields, and those that look up the people named there.

#include <algorithm>

#include "addrbook/AddressBooks.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "message/content/TextPieces.h"
#include "templates/HeaderValues.h"
#include "templates/Macros.h"
#include "templates/TextNames.h"

namespace mailer::templates {
namespace {

struct HeaderMacro {
    std::string_view header;
    bool appends = false;
};

// Without a parameter these yield the header; with one they set it.
constexpr auto kHeaders = MakeNameTable<HeaderMacro>({
    {"FROM", {"From"}},
    {"REPLYTO", {"Reply-To"}},
    {"RETURNPATH", {"Return-Path"}},
    {"TO", {.header = "To", .appends = true}},
    {"CC", {.header = "Cc", .appends = true}},
    {"BCC", {.header = "Bcc", .appends = true}},
    {"ORGANIZATION", {"Organization"}},
    {"COMMENTS", {"Comments"}},
    {"MSGID", {"Message-ID"}},
    {"SUBJECT", {"Subject"}},
    {"FULLSUBJECT", {"Subject"}},
});

constexpr auto kOriginalHeaders = MakeNameTable<std::string_view>({
    {"OTO", "To"},
    {"OCC", "Cc"},
    {"OBCC", "Bcc"},
    {"OORGANIZATION", "Organization"},
    {"ORETURNPATH", "Return-Path"},
    {"OCOMMENT", "Comments"},
    {"OMSGID", "Message-ID"},
    {"OSHORTMSGID", "Message-ID"},
    {"OFULLSUBJECT", "Subject"},
});

// A macro such as OFROMNAME is one of these followed by the name of an address part.
struct Person {
    std::string_view prefix, header;
    bool isOriginal;
};
constexpr Person kPeople[] = {
    {"TO", "To", false}, {"OFROM", "From", true}, {"OREPLY", "Reply-To", true},
    {"OTO", "To", true}, {"FROM", "From", false}, {"REPLY", "Reply-To", false},
};

constexpr auto kAddressParts = MakeNameTable<AddressPart>({
    {"ADDR", AddressPart::Address},
    {"NAME", AddressPart::Name},
    {"FNAME", AddressPart::FirstName},
    {"LNAME", AddressPart::LastName},
});

namespace Field = addrbook::Field;
// clang-format off
constexpr auto kContactFields = MakeNameTable<int>({
    {"NAME", Field::DisplayName},
    {"FIRSTNAME", Field::FirstName}, {"FNAME", Field::FirstName},
    {"LASTNAME", Field::LastName}, {"LNAME", Field::LastName},
    {"MIDDLENAME", Field::MiddleName}, {"MNAME", Field::MiddleName},
    {"GROUP", Field::Groups}, {"GROUPS", Field::Groups},
    {"HANDLE", Field::Handle},
    {"SEX", Field::Gender}, {"GENDER", Field::Gender},
    {"EMAIL", Field::Email},
    {"ADDR", Field::HomeStreet}, {"HOMEADDR", Field::HomeStreet},
    {"CITY", Field::HomeCity}, {"HOMECITY", Field::HomeCity},
    {"STATE", Field::HomeState}, {"PROVINCE", Field::HomeState}, {"HOMESTATE", Field::HomeState},
    {"ZIP", Field::HomeZip}, {"POSTCODE", Field::HomeZip}, {"HOMEZIP", Field::HomeZip},
    {"COUNTRY", Field::HomeCountry}, {"HOMECOUNTRY", Field::HomeCountry},
    {"PHONE", Field::HomePhone}, {"HOMEPHONE", Field::HomePhone},
    {"FAX", Field::HomeFax}, {"HOMEFAX", Field::HomeFax},
    {"MOBILE", Field::Mobile}, {"HOMEMOBILE", Field::Mobile},
    {"PAGE", Field::HomePage}, {"HOMEPAGE", Field::HomePage},
    {"COMPANY", Field::Company}, {"BUSCOMPANY", Field::Company},
    {"BUSADDR", Field::WorkStreet},
    {"BUSCITY", Field::WorkCity},
    {"BUSSTATE", Field::WorkState}, {"BUSPROVINCE", Field::WorkState},
    {"BUSZIP", Field::WorkZip}, {"BUSPOSTCODE", Field::WorkZip},
    {"BUSCOUNTRY", Field::WorkCountry},
    {"JOB", Field::JobTitle}, {"BUSJOB", Field::JobTitle},
    {"DEPT", Field::Department}, {"BUSDEPT", Field::Department},
    {"OFFICE", Field::Office}, {"BUSOFFICE", Field::Office},
    {"BUSPHONE", Field::WorkPhone},
    {"BUSFAX", Field::WorkFax},
    {"BUSPAGER", Field::Pager},
    {"BUSPAGE", Field::WorkPage},
    {"MEMO", Field::Notes},
    {"BIRTHDAY", Field::Birthday},
    {"NAMEPREFIX", Field::NamePrefix},
    {"NAMESUFFIX", Field::NameSuffix},
    {"CHARSET", Field::Charset},
});
// clang-format on

const Person* FindPerson(std::string_view name) {
    const auto person =
        std::ranges::find_if(kPeople, [&](const Person& one) { return name.starts_with(one.prefix); });
    return person == std::end(kPeople) ? nullptr : person;
}

std::string AddressesOf(const Processor& p, const Person& person) {
    return person.isOriginal ? p.GetOriginalHeader(person.header) : p.GetHeader(person.header);
}

addrbook::Contact FindContact(const Processor& p, std::string_view address) {
    try {
        if (p.Help().books && !address.empty())
            return p.Help().books->FindItemByAddress(address, p.GetUser());
    } catch (const std::exception& exception) {
        LogError("Templates", "1", &exception);
    }
    return {};
}

std::string CountEntries(std::string_view list) {
    return std::to_string(std::max<std::size_t>(1, TRFCAddressList(list).size()));
}

int CountRePrefixes(const Processor& p) { return ParseRePrefix(p.GetOriginalHeader("Subject")).count; }

std::string OriginalHeaderLines(const Processor& p) {
    return p.state.original ? TextOfBytes(p.state.original->GetHeaderLines(TMsgContent::HeaderLines::All))
                            : "";
}

std::string OriginalAttachments(Processor& p, Params&) {
    std::vector<std::string_view> names;
    if (p.state.original)
        for (const Ref<TAttach>& part : p.state.original->Parts())
            if (IsAttachedFile(*part)) names.push_back(part->fileName);
    return names.empty() ? GetLng(NamedText::NoAttachmentsInTemplate) : Join(names, ", ");
}

constexpr auto kReaders = MakeNameTable<Macro>({
    {"HEADER", [](Processor& p, Params& a) { return p.GetHeader(a.Get(0)); }},
    {"OHEADER", [](Processor& p, Params& a) { return p.GetOriginalHeader(a.Get(0)); }},
    {"SHORTMSGID", [](Processor& p, Params&) { return p.GetHeader("Message-ID"); }},
    {"TOCOUNT", [](Processor& p, Params&) { return CountEntries(p.GetHeader("To")); }},
    {"REPLYCOUNT", [](Processor& p, Params&) { return CountEntries(p.GetHeader("Reply-To")); }},
    {"OSUBJECT",
     [](Processor& p, Params&) { return std::string(ParseRePrefix(p.GetOriginalHeader("Subject")).rest); }},
    {"REPLYCOUNTER", [](Processor& p, Params&) { return FormatRePrefix(CountRePrefixes(p) + 1); }},
    {"OREPLYCOUNTER",
     [](Processor& p, Params&) { return CountRePrefixes(p) ? FormatRePrefix(CountRePrefixes(p)) : ""; }},
    {"HEADERS", [](Processor& p, Params&) { return OriginalHeaderLines(p); }},
    {"QHEADERS", [](Processor& p, Params&) { return p.QuoteText(OriginalHeaderLines(p)); }},
    {"OATTACHMENTS", OriginalAttachments},
    {"OCHARSET",
     [](Processor& p, Params&) {
         const Charset* charset = p.state.original ? p.state.original->GetCharset() : nullptr;
         return charset && charset != &DefaultCharset() ? ToLowerAscii(charset->Name()) : "";
     }},
    {"EMAILPRESENTINAB",
     [](Processor& p, Params& a) { return OneOrZero(bool(FindContact(p, Trim(a.Get(0))))); }},
});

constexpr auto kSetters = MakeNameTable<Setter>({
    {"SETHEADER", [](Processor& p, Params& a) { p.ChangeHeader(a.Get(0), a.GetPieces(1), false); }},
    {"ADDHEADER", [](Processor& p, Params& a) { p.ChangeHeader(a.Get(0), a.GetPieces(1), true); }},
    {"SINGLERE",
     [](Processor& p, Params&) {
         const std::string subject = p.GetHeader("Subject");
         if (const ReplyPrefixes prefixes = ParseRePrefix(subject); prefixes.count > 0)
             p.SetHeader("Subject", FormatRePrefix(1).append(prefixes.rest));
     }},
});

TemplateText ExpandVariable(Processor& p, std::string_view name, Params& params) {
    if (params.Count() > 0) {
        TemplateText value;
        for (std::size_t i = 0; i < params.Count(); ++i) value.Append(params.GetPieces(i));
        p.state.variables.insert_or_assign(std::string(name), std::move(value));
        return {};
    }
    if (const auto variable = p.state.variables.find(name); variable != p.state.variables.end())
        return variable->second;
    const TemplateText* argument = p.FindArgument(ParseInteger<std::size_t>(name).value_or(0));
    return argument ? *argument : TemplateText();
}

// Returns nothing if there is no such field.
std::optional<TemplateText> ExpandContactField(Processor& p, std::string_view name, Params& params) {
    const Person* person = FindPerson(name);
    const std::optional<int> field =
        person ? kContactFields.Find(name.substr(person->prefix.size())) : std::nullopt;
    if (!field) return std::nullopt;
    const addrbook::Contact contact =
        FindContact(p, GetAddressPart(AddressesOf(p, *person), AddressPart::Address));
    const std::int64_t number = *field == Field::Email ? params.GetNumber(0).value_or(0) : 0;
    std::string value;
    if (contact && number <= 0)
        value = contact.GetField(*field);
    else if (contact && number <= contact->GetAddressCount())
        value = contact->GetAddress(static_cast<int>(number - 1));
    if (value.empty()) return params.GetPieces(number > 0 ? 1 : 0);
    const bool isName = *field <= Field::DisplayName && *field >= Field::MiddleName;
    return OutsideText(std::move(value), isName ? TextOrigin::PersonName : TextOrigin::Outside);
}

}

std::optional<TemplateText> ExpandHeaderMacro(Processor& processor, std::string_view name, Params& params) {
    if (const std::optional<HeaderMacro> macro = kHeaders.Find(name)) {
        if (params.Count() > 0) {
            processor.ChangeHeader(macro->header, params.GetPieces(0),
                                   macro->appends && !params.Get(0).empty());
            return TemplateText();
        }
        const std::string value = processor.GetHeader(macro->header);
        return OutsideText(name == "SUBJECT" ? std::string(ParseRePrefix(value).rest) : value);
    }
    if (const auto header = kOriginalHeaders.Find(name))
        return OutsideText(processor.GetOriginalHeader(*header));
    if (const auto read = kReaders.Find(name)) return OutsideText((*read)(processor, params));
    if (const auto set = kSetters.Find(name)) {
        (*set)(processor, params);
        return TemplateText();
    }
    const Person* person = FindPerson(name);
    const auto part = person ? kAddressParts.Find(name.substr(person->prefix.size())) : std::nullopt;
    if (!part) return std::nullopt;
    const std::int64_t index = person->header == "From" ? 0 : params.GetNumber(0).value_or(0);
    return OutsideText(
        GetAddressPart(AddressesOf(processor, *person), *part, static_cast<std::size_t>(index)),
        *part == AddressPart::Address ? TextOrigin::Outside : TextOrigin::PersonName);
}

std::optional<TemplateText> ExpandPrefixedMacro(Processor& processor, std::string_view name, Params& params) {
    if (name.starts_with("HDR")) {
        if (params.Count() == 0) return OutsideText(processor.GetHeader(name.substr(3)));
        processor.ChangeHeader(name.substr(3), params.GetPieces(0), false);
        return TemplateText();
    }
    if (name.starts_with("OHDR")) return OutsideText(processor.GetOriginalHeader(name.substr(4)));
    if (name.starts_with('_')) return ExpandVariable(processor, name.substr(1), params);
    if (name.starts_with("VAR")) return ExpandVariable(processor, name.substr(3), params);
    if (name.starts_with("AB")) return ExpandContactField(processor, name.substr(2), params);
    return std::nullopt;
}

}
