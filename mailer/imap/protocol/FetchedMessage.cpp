#include "imap/protocol/FetchedMessage.h"

#include <algorithm>
#include <array>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "imap/protocol/Flags.h"
#include "imap/protocol/TextNames.h"
#include "message/rfc822/HeaderDate.h"
#include "message/rfc822/Tokens.h"

namespace mailer::imap {

namespace {

using Token = TImapAnswerToken;

// Line breaks become spaces, so that a value cannot start a field of its own.
void AddField(std::string& header, std::string_view name, std::string_view value) {
    if (value.empty()) return;
    (header += name) += ": ";
    const auto start = static_cast<std::ptrdiff_t>(header.size());
    header += value;
    std::replace_if(
        header.begin() + start, header.end(), [](char c) { return c == '\r' || c == '\n' || c == '\0'; },
        ' ');
    header += "\r\n";
}

std::string AddressesOf(Token list) {
    std::string text;
    for (Token entry = list.GetItem(0); entry; entry = entry.Next()) {
        const Token mailbox = entry.GetItem(2), host = mailbox.Next();
        if (host.GetKind() == Token::Kind::Nil) continue; // The start or end of a group.
        std::string_view name = entry.GetItem(0).GetText();
        if (name.size() > 1 && name.starts_with('"') && name.ends_with('"'))
            name = Trim(name.substr(1, name.size() - 2));
        if (!text.empty()) text += ", ";
        if (!name.empty()) (text += QuotePhraseIfNeeded(name)) += " <";
        text += mailbox.GetText().empty() ? "postmaster" : mailbox.GetText();
        if (!host.GetText().empty()) (text += '@') += host.GetText();
        if (!name.empty()) text += '>';
    }
    return text;
}

std::string HeaderOf(Token envelope) {
    constexpr std::string_view kFields[] = {"Date", "Subject", "From", "Sender",      "Reply-To",
                                            "To",   "CC",      "BCC",  "In-Reply-To", "Message-ID"};
    std::string header, from;
    header.reserve(512);
    Token item = envelope.GetItem(0);
    for (const std::string_view name : kFields) {
        if (item.IsList()) {
            // Servers repeat From in place of a missing Sender or Reply-To.
            const std::string addresses = AddressesOf(item);
            if (addresses != from || (name != "Sender" && name != "Reply-To"))
                AddField(header, name, addresses);
            if (name == "From") from = addresses;
        } else {
            AddField(header, name, item.GetText());
        }
        item = item.Next();
    }
    return header;
}

std::string ParametersOf(Token list, std::string* boundary = nullptr) {
    std::string text;
    for (Token name = list.GetItem(0); name; name = name.Next().Next()) {
        const std::string_view value = name.Next().GetText();
        if (boundary && EqualNoCase(name.GetText(), "boundary"))
            *boundary = value;
        else
            text += "; " + ToLowerAscii(name.GetText()) + "=\"" + QuoteSpecials(value) + "\"";
    }
    return text;
}

std::string JoinedTexts(Token item) {
    std::string text(item.GetText());
    for (Token each = item.GetItem(0); each; each = each.Next())
        (text += text.empty() ? "" : ", ") += each.GetText();
    return text;
}

// The reader limits the depth of the recursion.
bool ReadPart(Token list, bool inDigest, PartStructure& part, std::size_t& count) {
    if (!list.IsList() || ++count > PartStructure::kMaxParts) return false;
    Token item = list.GetItem(0), disposition;
    std::string& lines = part.mimeLines;
    if (item.IsList()) {
        while (item.IsList()) item = item.Next();
        part.type = "MULTIPART";
        part.subtype = item.GetText().empty() ? "MIXED" : ToUpperAscii(Trim(item.GetText()));
        for (Token child = list.GetItem(0); child.IsList(); child = child.Next()) {
            PartStructure& added = part.children.emplace_back();
            added.section =
                part.section + (part.section.empty() ? "" : ".") + std::to_string(part.children.size());
            if (!ReadPart(child, part.subtype == "DIGEST", added, count)) return false;
        }
        const std::string parameters = ParametersOf(item.Next(), &part.boundary);
        if (part.boundary.empty() || part.boundary.find_first_of("\r\n") != std::string::npos)
            part.boundary = "=_part_" + part.section + "_=";
        AddField(lines, "Content-Type",
                 ToLowerAscii("multipart/" + part.subtype) + parameters + "; boundary=\"" +
                     QuoteSpecials(part.boundary) + "\"");
        disposition = item.Next().Next();
    } else {
        part.type = ToUpperAscii(Trim(item.GetText()));
        part.subtype = ToUpperAscii(Trim(item.Next().GetText()));
        if (part.type.empty()) {
            part.type = inDigest ? "MESSAGE" : "TEXT";
            part.subtype = inDigest ? "RFC822" : "PLAIN";
        }
        const std::size_t md5 = part.type == "TEXT" ? 8 : list.GetItem(7).IsList() ? 10 : 7;
        part.size = list.GetItem(6).GetNumber();
        if (md5 > 7) part.lines = list.GetItem(md5 - 1).GetNumber();
        part.hasContentId = !list.GetItem(3).GetText().empty();
        AddField(lines, "Content-Type",
                 ToLowerAscii(part.type + "/" + part.subtype) + ParametersOf(list.GetItem(2)));
        AddField(lines, "Content-Transfer-Encoding", list.GetItem(5).GetText());
        AddField(lines, "Content-ID", list.GetItem(3).GetText());
        AddField(lines, "Content-MD5", list.GetItem(md5).GetText());
        AddField(lines, "Content-Description", list.GetItem(4).GetText());
        disposition = list.GetItem(md5 + 1);
    }
    if (disposition.IsList())
        AddField(lines, "Content-Disposition",
                 std::string(disposition.GetItem(0).GetText()) + ParametersOf(disposition.GetItem(1)));
    AddField(lines, "Content-Language", JoinedTexts(disposition.Next()));
    AddField(lines, "Content-Location", JoinedTexts(disposition.Next().Next()));
    return true;
}

void AddSkeleton(const PartStructure& part, std::string& text) {
    (text += part.mimeLines) += "\r\n";
    for (const PartStructure& child : part.children) {
        text += "\r\n--" + part.boundary + "\r\n";
        AddSkeleton(child, text);
    }
    if (part.IsMultipart()) text += "\r\n--" + part.boundary + "--\r\n";
}

void CollectSections(const PartStructure& multipart, std::vector<std::string>& sections) {
    for (const PartStructure& child : multipart.children) {
        if (child.IsNeededForText()) {
            sections.push_back(child.section + ".MIME");
            sections.push_back(child.section);
        } else {
            CollectSections(child, sections);
        }
    }
}

Status CopySection(const Sections& sections, const std::string& name, OutputStream& output) {
    const auto found = sections.find(name);
    if (found == sections.end())
        return Error(ErrorKind::NotFound, GetLng(NamedText::ImapUnreadable), "no section " + name);
    FileInput input(found->second);
    const auto copied = CopyStream(input, output);
    return copied ? Status() : copied.error();
}

// The field that stands for a part that is still on the server.
std::string SizeLineOf(const PartStructure& part) {
    return "X-IMAP-Size: " + std::to_string(part.size) + "/" + std::to_string(part.lines) + "\r\n";
}

// Whether a message that has only this part has its text inside. Some programs and gateways label such
// formats as unknown data, so that only the name tells.
bool MayHoldText(const PartStructure& part) {
    if (part.type != "APPLICATION") return false;
    const std::string lines = ToLowerAscii(part.mimeLines);
    return part.subtype.starts_with("PGP") || part.subtype.ends_with("MS-TNEF") ||
           std::ranges::any_of(std::array{"smime.p7m", "winmail.dat", ".asc\""},
                               [&](const char* name) { return lines.find(name) != lines.npos; });
}

Status WriteChildren(const PartStructure& multipart, const Sections& sections, OutputStream& output) {
    for (const PartStructure& child : multipart.children) {
        Status done = output.Write("\r\n--" + multipart.boundary + "\r\n");
        if (!done) return done;
        if (child.IsNeededForText()) {
            done = CopySection(sections, child.section + ".MIME", output);
            if (done) done = CopySection(sections, child.section, output);
        } else if (child.IsMultipart()) {
            done = output.Write(child.mimeLines + "\r\n");
            if (done) done = WriteChildren(child, sections, output);
        } else {
            done = output.Write(child.mimeLines + SizeLineOf(child) + "\r\n");
        }
        if (!done) return done;
    }
    return output.Write("\r\n--" + multipart.boundary + "--\r\n");
}

}

bool PartStructure::IsNeededForText() const {
    if (IsMultipart())
        return subtype == "SIGNED" || subtype == "ENCRYPTED" ||
               std::ranges::all_of(children, &PartStructure::IsNeededForText);
    return type == "TEXT" || type == "MESSAGE" || (type == "IMAGE" && hasContentId) ||
           (type == "APPLICATION" && subtype.ends_with("PKCS7-MIME"));
}

TImapMessage::TImapMessage(const Response& fetch) : sequence(fetch.number) {
    for (Token item = fetch.GetItem(0).GetItem(0); item; item = item.Next().Next()) {
        const std::string_view name = item.GetText();
        const Token value = item.Next();
        if (EqualNoCase(name, "UID")) {
            uid = ParseInteger<Uid>(value.GetText()).value_or(0);
        } else if (EqualNoCase(name, "FLAGS") && value.IsList()) {
            flags = 0;
            for (Token flag = value.GetItem(0); flag; flag = flag.Next()) {
                for (const FlagName& known : kFlagNames)
                    if (EqualNoCase(flag.GetText(), known.name)) *flags |= known.flag;
                if (const auto colour = ColourOfKeyword(flag.GetText())) colours.push_back(*colour);
            }
        } else if (EqualNoCase(name, "RFC822.SIZE")) {
            size = value.GetNumber();
        } else if (EqualNoCase(name, "INTERNALDATE")) {
            if (const auto date = ParseRFCDate(value.GetText())) internalDate = date->time;
        } else if (EqualNoCase(name, "ENVELOPE")) {
            envelope = HeaderOf(value);
            messageId = Trim(value.GetItem(9).GetText());
        } else if (EqualNoCase(name, "BODYSTRUCTURE") || EqualNoCase(name, "BODY")) {
            std::size_t count = 0;
            if (!ReadPart(value, false, structure.emplace(), count)) structure.reset();
        } else if (StartsWithNoCase(name, "BODY[") && name.ends_with(']')) {
            if (auto file = value.GetFile())
                sections[ToUpperAscii(name.substr(5, name.size() - 6))] = std::move(file);
        } else if (const std::size_t end = name.find("]<");
                   StartsWithNoCase(name, "BODY[") && end != name.npos) {
            sections[ToUpperAscii(name.substr(5, end - 5)) + std::string(name.substr(end + 1))] =
                value.GetFile();
        }
    }
}

bool TImapMessage::HasBlindRecipients() const {
    return envelope && ("\r\n" + *envelope).find("\r\nBCC: ") != std::string::npos;
}

std::string TImapMessage::GetSkeleton() const {
    std::string text = envelope.value_or("") + "MIME-Version: 1.0\r\n";
    AddSkeleton(structure ? *structure : PartStructure(), text);
    return text;
}

std::optional<std::vector<std::string>> SectionsForText(const PartStructure& top) {
    if (top.IsNeededForText() || MayHoldText(top)) return std::nullopt;
    std::vector<std::string> sections;
    CollectSections(top, sections);
    constexpr std::size_t kMaxSections = 100; // Keeps the command line short.
    if (sections.size() > kMaxSections) return std::nullopt;
    return sections;
}

Status WritePartialMessage(const PartStructure& top, const Sections& sections, OutputStream& output) {
    if (!top.IsMultipart()) {
        const Status size = output.Write(SizeLineOf(top));
        return size ? CopySection(sections, "HEADER", output) : size;
    }
    const Status header = CopySection(sections, "HEADER", output);
    return header ? WriteChildren(top, sections, output) : header;
}

}
