#include "message/text/Url.h"

#include <algorithm>
#include <charconv>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/NameTable.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "message/charsets/HeaderText.h"
#include "message/rfc822/LocalFiles.h"

namespace mailer {

namespace {

// Longer links are cut.
constexpr std::size_t kMaxLink = 1024 * 1024;

// What has a meaning of its own between the parameters of a link.
constexpr std::string_view kInValue = "!()=&;#\"<>";

template <class Url>
struct Parameter {
    std::string_view name;
    std::string Url::* value;
};

template <class Url, std::size_t count>
void ReadParameters(Url& url, std::string_view text, const Parameter<Url> (&table)[count], char separator) {
    for (std::string_view item : Split(text, separator)) {
        const std::string_view name = Trim(CutToken(item, '='));
        while (item.ends_with('/')) item.remove_suffix(1); // between the parameters of imap links
        for (const Parameter<Url>& parameter : table)
            if (EqualNoCase(parameter.name, name)) url.*parameter.value = CleanUtf8(PercentDecode(item));
    }
}

template <class Url, std::size_t count>
std::string WriteParameters(const Url& url, const Parameter<Url> (&table)[count]) {
    std::string text;
    for (const Parameter<Url>& parameter : table)
        if (const std::string& value = url.*parameter.value; !value.empty())
            text.append(text.empty() ? "?" : "&")
                .append(parameter.name)
                .append("=")
                .append(PercentEncode(value, kInValue));
    return text;
}

std::string_view WithoutBrackets(std::string_view id) {
    constexpr std::string_view kAround = "<> \t\r\n\v\f";
    id.remove_prefix(std::min(id.find_first_not_of(kAround), id.size()));
    return id.substr(0, id.find_last_not_of(kAround) + 1);
}

std::int32_t NumberOf(std::string_view text, std::int32_t other) {
    std::int32_t number = other;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// ---- mailto

// A header value on one line: nothing in a link begins another field.
std::string OneLine(std::string_view text) {
    std::string line = DecodeHeaderText(CleanUtf8(text));
    for (char& c : line)
        if (static_cast<unsigned char>(c) < ' ' || c == 127) c = ' ';
    return std::string(Trim(line));
}

std::string BodyText(std::string_view text) {
    std::string body = ReplaceAll(ReplaceAll(CleanUtf8(text), "\r\n", "\n"), "\r", "\n");
    std::erase(body, '\0');
    return body;
}

void AddRecipients(std::string& list, std::string_view encoded) {
    // Encoded words are decoded only after parsing, so that they cannot add entries.
    TRFCAddressList recipients(UnfoldHeader(CleanUtf8(PercentDecode(encoded))));
    for (std::size_t i = recipients.size(); i-- > 0;)
        if (IsLocalRecipient(recipients[i]) || recipients[i].localPart.empty()) recipients.Delete(i);
    if (!recipients.empty()) list += (list.empty() ? "" : ", ") + recipients.ToText();
}

bool HasNames(std::string_view list) {
    const TRFCAddressList items(list);
    return std::ranges::any_of(items,
                               [](const TRFCAddressItem& item) { return !item.GetDisplayName().empty(); });
}

// "ann@example.org,bob@example.org", which every mail program understands.
std::string BareAddresses(std::string_view list) {
    std::string text;
    for (const TRFCAddressItem& item : TRFCAddressList(list))
        text += (text.empty() ? "" : ",") + PercentEncode(item.GetAddress(), "?,;&=#\"<>()/");
    return text;
}

// The addresses as a parameter's value, which also has a place for names.
std::string AddressValue(std::string_view list) {
    return HasNames(list) ? PercentEncode(TRFCAddressList(list).ToText(), kInValue) : BareAddresses(list);
}

std::unique_ptr<TURLContainer> ParseMailTo(std::string_view text) {
    auto url = std::make_unique<TURLMailTo>();
    AddRecipients(url->to, CutToken(text, '?'));
    for (std::string_view field : Split(text, '&')) {
        const std::string_view name = CutToken(field, '=');
        if (EqualNoCase(name, "to"))
            AddRecipients(url->to, field);
        else if (EqualNoCase(name, "cc"))
            AddRecipients(url->cc, field);
        else if (EqualNoCase(name, "bcc"))
            AddRecipients(url->bcc, field);
        else if (EqualNoCase(name, "subject"))
            url->subject = OneLine(PercentDecode(field));
        else if (EqualNoCase(name, "in-reply-to"))
            url->inReplyTo = ExtractMessageID(UnfoldHeader(CleanUtf8(PercentDecode(field))));
        else if (EqualNoCase(name, "body"))
            url->body = BodyText(PercentDecode(field));
    }
    return url;
}

// ---- msgid

constexpr std::string_view kIdExtra = "?#\"<>";

// "20050131235959", or as much of it as there is.
std::optional<std::chrono::sys_seconds> ParseCompactDate(std::string_view text) {
    if (text.size() < 4) return std::nullopt;
    const auto field = [&](std::size_t at, std::size_t size, int other) {
        return text.size() < at + size ? other : NumberOf(text.substr(at, size), other);
    };
    const std::chrono::year_month_day date{std::chrono::year(field(0, 4, 0)),
                                           std::chrono::month(static_cast<unsigned>(field(4, 2, 1))),
                                           std::chrono::day(static_cast<unsigned>(field(6, 2, 1)))};
    if (!date.ok()) return std::nullopt;
    return FromLocal(date, std::chrono::hours(field(8, 2, 0)) + std::chrono::minutes(field(10, 2, 0)) +
                               std::chrono::seconds(field(12, 2, 0)));
}

std::string WriteCompactDate(std::chrono::sys_seconds time) {
    const LocalTime local = ToLocal(time);
    const std::chrono::hh_mm_ss clock(local.sinceMidnight);
    return FormatPattern("%4.4d%2.2d%2.2d%2.2d%2.2d%2.2d",
                         {static_cast<int>(local.date.year()), static_cast<unsigned>(local.date.month()),
                          static_cast<unsigned>(local.date.day()), clock.hours().count(),
                          clock.minutes().count(), clock.seconds().count()});
}

// The parameters that are texts, and those that are written as such.
struct MsgIDParameters {
    std::string to, from, folder, subject, date, size, contentId, number, serverUid, baseIndex, action;
};
constexpr Parameter<MsgIDParameters> kMsgID[] = {
    {"to", &MsgIDParameters::to},
    {"from", &MsgIDParameters::from},
    {"folder", &MsgIDParameters::folder},
    {"subject", &MsgIDParameters::subject},
    {"date", &MsgIDParameters::date},
    {"size", &MsgIDParameters::size},
    {"cid", &MsgIDParameters::contentId},
    {"uid", &MsgIDParameters::number},
    {"serveruid", &MsgIDParameters::serverUid},
    {"baseindex", &MsgIDParameters::baseIndex},
    {"action", &MsgIDParameters::action},
};

std::unique_ptr<TURLContainer> ParseMsgID(std::string_view text) {
    auto url = std::make_unique<TURLMsgID>();
    url->messageId = WithoutBrackets(PercentDecode(CutToken(text, '?')));
    MsgIDParameters found;
    ReadParameters(found, text, kMsgID, '&');
    url->to = found.to;
    url->from = found.from;
    url->folder = found.folder;
    url->subject = found.subject;
    url->date = ParseCompactDate(found.date);
    url->contentId = found.contentId;
    url->number = NumberOf(found.number, -1);
    if (!found.size.empty()) url->size = NumberOf(found.size, 0);
    if (!found.baseIndex.empty()) url->baseIndex = NumberOf(found.baseIndex, 0);
    url->serverUid = found.serverUid;
    url->action = found.action;
    return url;
}

std::unique_ptr<TURLContainer> ParseMID(std::string_view text) {
    auto url = std::make_unique<TURLMID>();
    url->messageId = WithoutBrackets(PercentDecode(CutToken(text, '/')));
    url->contentId = WithoutBrackets(PercentDecode(text));
    return url;
}

// ---- file

std::unique_ptr<TURLContainer> ParseFile(std::string_view text) {
    if (text.starts_with("//")) { // the host, which is this one
        text.remove_prefix(2);
        text.remove_prefix(std::min(text.find('/'), text.size()));
    }
    text = text.substr(0, text.find_first_of("?#"));
    auto url = std::make_unique<TURLFile>();
    std::string path = PercentDecode(text);
    url->path = path.substr(0, path.find('\0'));
    return url;
}

// ---- address book

constexpr Parameter<TURLAddrBook> kAddrBook[] = {
    {"name", &TURLAddrBook::name},   {"addrbook", &TURLAddrBook::book}, {"id", &TURLAddrBook::id},
    {"group", &TURLAddrBook::group}, {"vcard", &TURLAddrBook::vcard},
};

std::unique_ptr<TURLContainer> ParseAddrBook(std::string_view text) {
    auto url = std::make_unique<TURLAddrBook>();
    url->address = OneLine(PercentDecode(CutToken(text, '?')));
    ReadParameters(*url, text, kAddrBook, '&');
    return url;
}

std::string VCardText(std::string_view text) {
    std::string escaped;
    for (char c : OneLine(text)) {
        if (c == ',' || c == ';' || c == '\\') escaped += '\\';
        escaped += c;
    }
    return escaped;
}

// ---- servers

constexpr std::string_view kInServer = "+/:;@?#\"<>";

constexpr Parameter<TURLImap> kImap[] = {
    {"uidvalidity", &TURLImap::uidValidity}, {"uid", &TURLImap::uid},       {"type", &TURLImap::type},
    {"section", &TURLImap::section},         {"search", &TURLImap::search},
};

enum class Scheme { MailTo, MsgID, MID, File, AddrBook, Pop, Pops, Imap, Imaps };
constexpr auto kSchemes = MakeNameTable<Scheme>({
    {"mailto", Scheme::MailTo},
    {"msgid", Scheme::MsgID},
    {"mid", Scheme::MID},
    {"file", Scheme::File},
    {"kvaddr", Scheme::AddrBook},
    {"pop", Scheme::Pop},
    {"pops", Scheme::Pops},
    {"imap", Scheme::Imap},
    {"imaps", Scheme::Imaps},
});

}

std::string PercentEncode(std::string_view text, std::string_view more) {
    std::string encoded;
    for (char c : text) {
        const auto value = static_cast<unsigned char>(c);
        if (value <= ' ' || value >= 127 || c == '%' || more.find(c) != std::string_view::npos)
            encoded += '%' + HexOfBytes({&c, 1});
        else
            encoded += c;
    }
    return encoded;
}

std::string PercentDecode(std::string_view text) {
    std::string decoded;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const std::string byte = text[i] == '%' ? BytesOfHex(text.substr(i + 1, 2)) : std::string();
        decoded += byte.size() == 1 ? byte[0] : text[i];
        if (byte.size() == 1) i += 2;
    }
    return decoded;
}

std::string TURLContainer::GetShortcut() const {
    std::string url = GetURL();
    std::erase_if(url, [](char c) { return static_cast<unsigned char>(c) < ' '; }); // no line of its own
    return "[DEFAULT]\r\nBASEURL=" + url + "\r\n[InternetShortcut]\r\nURL=" + url + "\r\n";
}

std::string TURLMailTo::GetURL() const {
    std::string fields;
    const auto add = [&](std::string_view name, const std::string& encoded) {
        if (!encoded.empty())
            fields.append(fields.empty() ? "?" : "&").append(name).append("=").append(encoded);
    };
    const bool hasNames = HasNames(to);
    if (hasNames) add("to", AddressValue(to));
    add("cc", AddressValue(cc));
    add("bcc", AddressValue(bcc));
    add("subject", PercentEncode(subject, kInValue));
    add("in-reply-to", PercentEncode(inReplyTo, kInValue));
    add("body", PercentEncode(ReplaceAll(body, "\n", "\r\n"), kInValue));
    return "mailto:" + (hasNames ? std::string() : BareAddresses(to)) + fields;
}

std::string TURLMailTo::GetDisplayText() const {
    return to.empty() ? std::string() : FormatText(Text::EMailTo, to);
}

std::string TURLMsgID::GetURL() const {
    const MsgIDParameters parameters{to,
                                     from,
                                     folder,
                                     subject,
                                     date ? WriteCompactDate(*date) : "",
                                     size ? std::to_string(*size) : "",
                                     contentId,
                                     number >= 0 ? std::to_string(number) : "",
                                     serverUid,
                                     baseIndex ? std::to_string(*baseIndex) : "",
                                     action};
    return "msgid:" + PercentEncode(messageId, kIdExtra) + WriteParameters(parameters, kMsgID);
}

std::string TURLMsgID::GetDisplayText() const {
    return folder.empty() ? FormatText(Text::MessageIdLink, messageId)
                          : FormatText(Text::MessageFromSubjectFolder, from, subject, folder);
}

std::string TURLMID::GetURL() const {
    return "mid:" + PercentEncode(messageId, "/?#\"<>") +
           (contentId.empty() ? "" : "/" + PercentEncode(contentId, "/?#\"<>"));
}
std::string TURLMID::GetDisplayText() const { return FormatText(Text::MessageIdLink, messageId); }

std::string TURLFile::GetURL() const { return "file://" + PercentEncode(path.string(), "?#\"<>"); }

std::string TURLAddrBook::GetURL() const {
    return "kvaddr:" + PercentEncode(address, kIdExtra) + WriteParameters(*this, kAddrBook);
}
std::string TURLAddrBook::GetDisplayText() const {
    return name.empty() ? address : address.empty() ? name : name + " <" + address + ">";
}
std::string TURLAddrBook::GetVCard() const {
    if (!vcard.empty()) return vcard;
    // The last of several words is the family name.
    const std::string_view full = Trim(name);
    const std::size_t space = std::min(full.rfind(' '), full.size());
    return "BEGIN:VCARD\r\nVERSION:3.0\r\nN:" + VCardText(full.substr(space)) + ";" +
           VCardText(full.substr(0, space)) + ";;;\r\nFN:" + VCardText(full.empty() ? address : full) +
           "\r\nEMAIL:" + VCardText(address) + "\r\nEND:VCARD\r\n";
}

// "user;AUTH=*@host:1100/path"
void TURLPOPProtocol::ParseServer(std::string_view text) {
    std::string_view server = text.substr(0, text.find('/'));
    SetPath(text.substr(std::min(server.size() + 1, text.size())));
    if (const std::size_t at = server.rfind('@'); at != std::string_view::npos) {
        std::string_view login = server.substr(0, at);
        server.remove_prefix(at + 1);
        user = PercentDecode(CutToken(login, ';'));
        if (StartsWithNoCase(login, "AUTH=")) mechanism = ToUpperAscii(PercentDecode(login.substr(5)));
        if (mechanism.starts_with('+')) mechanism.erase(0, 1);
    }
    // The colons of an IPv6 address are in brackets.
    const std::size_t colon =
        server.find(':', server.starts_with('[') ? std::min(server.find(']'), server.size()) : 0);
    host = PercentDecode(server.substr(0, colon));
    if (colon != std::string_view::npos) port = NumberOf(server.substr(colon + 1), 0);
    if (port < 0 || port > 65535) port = 0;
}

std::string TURLPOPProtocol::GetURL() const {
    std::string url = std::string(GetScheme()) + "://" + PercentEncode(user, kInServer);
    if (!mechanism.empty()) url += ";AUTH=" + PercentEncode(mechanism, kInServer);
    if (!user.empty() || !mechanism.empty()) url += '@';
    url += host.starts_with('[') ? host : PercentEncode(host, kInServer);
    if (port && port != GetDefaultPort()) url += ":" + std::to_string(port);
    const std::string path = GetPath();
    return path.empty() ? url : url + "/" + path;
}

std::string TURLPOPProtocol::GetDisplayText() const {
    return message.empty() ? FormatText(Text::POP3Server, host)
                           : FormatText(Text::MessageOnPOP3Server, message, host);
}

std::string TURLPOPProtocol::GetPath() const { return PercentEncode(message, kInServer); }
void TURLPOPProtocol::SetPath(std::string_view encoded) { message = PercentDecode(encoded); }

std::string TURLImap::GetPath() const {
    std::string path = PercentEncode(mailbox, "&;?#\"<>");
    if (!search.empty()) path += "?" + PercentEncode(search, "&;?#\"<>");
    for (const Parameter<TURLImap>& parameter : kImap)
        if (const std::string& value = this->*parameter.value; !value.empty())
            path.append(parameter.name == "uidvalidity" || parameter.name == "search" ? ";" : "/;")
                .append(parameter.name)
                .append("=")
                .append(PercentEncode(value, "&;?#\"<>/"));
    return path;
}

// Parameters may come before and after the search text: "INBOX;uidvalidity=5?UNSEEN;type=list".
void TURLImap::SetPath(std::string_view encoded) {
    const auto read = [&](std::string_view text) {
        std::string_view first = CutToken(text, ';');
        while (first.ends_with('/')) first.remove_suffix(1);
        ReadParameters(*this, text, kImap, ';');
        return PercentDecode(first);
    };
    mailbox = read(CutToken(encoded, '?'));
    if (std::string text = read(encoded); !text.empty()) search = std::move(text);
}

std::unique_ptr<TURLContainer> ParseURL(std::string_view text) {
    text = Trim(text).substr(0, kMaxLink);
    std::string_view rest = text;
    const std::optional<Scheme> scheme = kSchemes.Find(CutToken(rest, ':'));
    const auto parseServer = [&](auto url, bool isSecure) -> std::unique_ptr<TURLContainer> {
        url->isSecure = isSecure;
        url->ParseServer(rest.starts_with("//") ? rest.substr(2) : rest);
        return url;
    };
    if (scheme) switch (*scheme) {
            case Scheme::MailTo:
                return ParseMailTo(rest);
            case Scheme::MsgID:
                return ParseMsgID(rest);
            case Scheme::MID:
                return ParseMID(rest);
            case Scheme::File:
                return ParseFile(rest);
            case Scheme::AddrBook:
                return ParseAddrBook(rest);
            case Scheme::Pop:
            case Scheme::Pops:
                return parseServer(std::make_unique<TURLPOPProtocol>(), *scheme == Scheme::Pops);
            case Scheme::Imap:
            case Scheme::Imaps:
                return parseServer(std::make_unique<TURLImap>(), *scheme == Scheme::Imaps);
        }
    auto url = std::make_unique<TURLGeneric>();
    url->text = text;
    return url;
}

}
