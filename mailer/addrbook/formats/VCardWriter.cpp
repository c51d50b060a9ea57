/*
 * Turns contacts and groups into vCard text and edits cards that were read before. The centre is
 * Lines, which renders one Row of a contact in a given Syntax and returns an empty string if there
 * is nothing to write. VCardWriter goes through the rows and hands each result to Add, which
 * counts the bytes against the limit; Begin must come first, because it reserves the room for the
 * END line. EditVCard reads the card into a contact again, learns from the rendered rows which
 * property filled which of them, and replaces only the properties that a change touches.
 */
#include "addrbook/formats/VCardWriter.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <map>

#include "addrbook/formats/Dates.h"
#include "core/Ascii.h"
#include "crypto/Hash.h"

namespace mailer::addrbook {

namespace {

constexpr std::string_view kEnd = "END:VCARD\r\n";
// The first limit counts the colon, the separators and the backslashes too, so a single value of
// 253 plain characters still stays on one line. The photo size must be a multiple of 3, or padding
// would appear in the middle of the Base64 text; 48 bytes give 64 characters.
constexpr std::size_t kMaxPlainSize = 254, kEncodedLineSize = 70, kPhotoBytesPerLine = 48;

// Version2 has bare types and can switch to quoted-printable. The other two have a TYPE list and
// write UTF-8 as it is; they differ from each other only in Address and Photo.
enum class Syntax { Version2, Version3, Version4 };

// What is written together, in the order of a full card.
enum class Row {
    Name,
    FullName,
    Handle,
    DefaultEmail,
    OtherEmails,
    Birthday,
    Organization,
    Title,
    WorkPhone,
    HomePhone,
    Mobile,
    Pager,
    WorkFax,
    HomeFax,
    WorkAddress,
    HomeAddress,
    HomePage,
    WorkPage,
    Note,
    Gender,
    RegistrationCode,
    // The three template rows must stay together and in the order of kTemplateNames, because Lines
    // subtracts NewTemplate to get the kind: ForwardTemplate gives 2.
    NewTemplate,
    ReplyTemplate,
    ForwardTemplate,
    Charset,
    Photo,
    // Must stay last, since kRows is derived from it.
    Revision,
};
constexpr int kRows = int(Row::Revision) + 1;

// Must name each row once. A missing one would leave a zero at the end of the array, which is
// Row::Name, so the name would be written twice.
constexpr std::array<Row, kRows> kLimitedOrder{
    Row::Name,          Row::FullName,         Row::Mobile,   Row::DefaultEmail, Row::Organization,
    Row::HomePage,      Row::Handle,           Row::Title,    Row::Note,         Row::Revision,
    Row::WorkPhone,     Row::HomePhone,        Row::Pager,    Row::WorkFax,      Row::HomeFax,
    Row::WorkAddress,   Row::HomeAddress,      Row::WorkPage, Row::Gender,       Row::NewTemplate,
    Row::ReplyTemplate, Row::ForwardTemplate,  Row::Charset,  Row::Photo,        Row::OtherEmails,
    Row::Birthday,      Row::RegistrationCode,
};

// A row that consists of one field. The name carries its types in the bare form of version 2.1;
// ModernProperty turns TEL;WORK;VOICE into TEL;TYPE=WORK,VOICE.
struct SimpleRow {
    Row row;
    std::string_view name;
    int code;
};
constexpr SimpleRow kSimpleRows[] = {
    {Row::FullName, "FN", Field::DisplayName},
    {Row::DefaultEmail, "EMAIL;PREF;INTERNET", Field::Email},
    {Row::Birthday, "BDAY", Field::Birthday},
    {Row::Title, "TITLE", Field::JobTitle},
    {Row::WorkPhone, "TEL;WORK;VOICE", Field::WorkPhone},
    {Row::HomePhone, "TEL;HOME;VOICE", Field::HomePhone},
    {Row::Mobile, "TEL;CELL;VOICE", Field::Mobile},
    {Row::Pager, "TEL;PAGER", Field::Pager},
    {Row::WorkFax, "TEL;WORK;FAX", Field::WorkFax},
    {Row::HomeFax, "TEL;HOME;FAX", Field::HomeFax},
    {Row::HomePage, "URL", Field::HomePage},
    {Row::WorkPage, "URL;WORK", Field::WorkPage},
    {Row::Note, "NOTE", Field::Notes},
    {Row::RegistrationCode, "X-UAEDRPOU", Field::RegistrationCode},
};
constexpr std::string_view kTemplateNames[] = {"X-TEMPLATE", "X-REPLY-TEMPLATE", "X-FORWARD-TEMPLATE"};
constexpr std::string_view kCharsetName = "X-PREFERRED-CHARSET";

bool IsSpecial(char c) { return c == ';' || c == '=' || c == '\\'; }
// Line breaks and tabs count as well, so in version 2.1 a text of several lines is written as
// quoted-printable.
bool IsUnprintable(unsigned char c) { return c < ' ' || c >= 0x80; }

// Encodes byte by byte, so the two UTF-8 bytes of "ü" become =C3=BC, and a line break may fall
// between them. Semicolons inside a value are encoded, which leaves the plain ones as separators.
std::string QuotedPrintable(std::string_view name, const std::vector<std::string>& values) {
    std::string text = std::string(name) + ";CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:";
    std::size_t lineStart = 0;
    for (const std::string& value : values) {
        if (&value != &values[0]) text += ';';
        // The reference is needed: the address of `c` tells whether it is the last character of
        // the value.
        for (const char& c : value) {
            if (text.size() - lineStart >= kEncodedLineSize) lineStart = text.append("=\r\n").size();
            // Readers drop a space at the start or end of a line, and take "END:" there for the card's end.
            const bool isFirst = text.size() == lineStart;
            // A continued line that begins with END:VCARD is written as END=3AVCARD. The first
            // line is not concerned, as the property name and its parameters already take up more
            // than six characters.
            const bool isFragile =
                c == ' ' ? isFirst || &c == &value.back() : c == ':' && text.size() - lineStart < 6;
            if (IsUnprintable(c) || IsSpecial(c) || isFragile)
                text += "=" + HexOfBytes({&c, 1});
            else
                text += c;
        }
    }
    return text + "\r\n";
}

std::string ModernProperty(std::string_view name, const std::vector<std::string>& values) {
    std::string text(CutToken(name, ';'));
    if (!name.empty()) text += ";TYPE=" + ReplaceAll(std::string(name), ";", ",");
    for (const std::string& value : values) {
        text += &value == &values[0] ? ':' : ';';
        // A line break becomes a backslash and an "n". CRLF is reduced to LF first, or it would
        // give two breaks.
        for (char c : ReplaceAll(value, "\r\n", "\n")) {
            if (c == ';' || c == ',' || c == '\\') text += '\\';
            text += c == '\n' || c == '\r' ? "\\n" : std::string(1, c);
        }
    }
    return text + "\r\n";
}

std::string Property(std::string_view name, std::vector<std::string> values,
                     Syntax syntax = Syntax::Version2) {
    // Callers can join the results without asking whether a field is filled. After this check at
    // least one value is not blank, so the loop that cuts blank values off the end must stop:
    // "Doe", "John" and three blanks give N:Doe;John. Blank values in front stay, because the
    // position tells the meaning.
    if (std::ranges::all_of(values, [](const std::string& value) { return Trim(value).empty(); })) return {};
    if (syntax != Syntax::Version2) return ModernProperty(name, values);
    while (Trim(values.back()).empty()) values.pop_back();
    std::string text(name);
    for (const std::string& value : values) {
        text += &value == &values[0] ? ':' : ';';
        for (char c : value) {
            // One such byte is enough to discard the text built so far and encode the whole
            // property.
            if (IsUnprintable(c)) return QuotedPrintable(name, values);
            if (IsSpecial(c)) text += '\\';
            text += c;
        }
    }
    return text.size() - name.size() > kMaxPlainSize ? QuotedPrintable(name, values) : text + "\r\n";
}

// The values are post-office box, extended address, street, locality, region, postal code and country.
std::string Address(const std::string& type, const std::vector<std::string>& values, Syntax syntax) {
    std::vector<std::string> label = values;
    std::string &region = label[4], &postalCode = label[5];
    if (region.size() > 3)
        region = std::string(
            Trim(std::string(Trim(region)) + "  " + std::string(Trim(std::exchange(postalCode, {})))));
    // Only the label loses its blank lines. ADR is written from `values`, which must keep all
    // seven positions.
    std::erase_if(label, [](const std::string& line) { return Trim(line).empty(); });
    const std::string address = Property("ADR;" + type, values, syntax);
    return syntax == Syntax::Version4 ? address
                                      : address + Property("LABEL;" + type, {Join(label, "\r\n")}, syntax);
}

std::string Photo(std::string_view bytes, Syntax syntax) {
    if (bytes.empty()) return {};
    std::string text = syntax == Syntax::Version2   ? "PHOTO;ENCODING=BASE64;TYPE=JPEG:\r\n"
                       : syntax == Syntax::Version3 ? "PHOTO;ENCODING=b;TYPE=JPEG:\r\n"
                                                    : "PHOTO:data:image/jpeg;base64,\r\n";
    // The space at the start marks each line as a continuation of the property. 100 bytes give
    // lines of 64, 64 and 8 characters.
    for (std::size_t at = 0; at < bytes.size(); at += kPhotoBytesPerLine)
        text += " " + crypto::Base64(bytes.substr(at, kPhotoBytesPerLine)) + "\r\n";
    return text;
}

// Serves contacts and groups alike. The field codes of the three kinds must follow one another,
// since `kind` is added to the first code. Kind 1 gives X-REPLY-TEMPLATE and
// X-REPLY-TEMPLATE-UTF7, each left out if its field is blank.
template <class Entry>
std::string Template(const Entry& entry, int kind, int firstCode, int firstUtf7Code, Syntax syntax) {
    if (!entry.UsesTemplate(TemplateKind{kind})) return {};
    const std::string name(kTemplateNames[kind]);
    return Property(name, {entry.GetField(firstCode + kind)}, syntax) +
           Property(name + "-UTF7", {entry.GetField(firstUtf7Code + kind)}, syntax);
}

// Version 2.1 has no property for it.
std::string Nickname(const std::string& handle, Syntax syntax) {
    return Property(syntax == Syntax::Version2 ? "UID" : "NICKNAME", {handle}, syntax);
}

// Each number gets a property of its own, because phones could not dial several in one.
std::string PhoneNumbers(std::string_view name, std::string_view numbers, Syntax syntax) {
    // The lines come back as one string, so under a limit Add takes all numbers of the field or
    // none.
    std::string lines;
    for (const std::string_view number : SplitPhoneNumbers(numbers))
        lines += Property(name, {std::string(number)}, syntax);
    return lines;
}

std::string Lines(const TAddressItem& contact, Row row, Syntax syntax) {
    using namespace Field;
    for (const SimpleRow& simple : kSimpleRows) {
        if (simple.row != row) continue;
        const std::string text = contact.GetField(simple.code);
        return simple.name.starts_with("TEL;") ? PhoneNumbers(simple.name, text, syntax)
                                               : Property(simple.name, {text}, syntax);
    }
    const auto f = [&](int code) { return contact.Text(code); };
    std::string lines;
    switch (row) {
        case Row::Name:
            return Property("N", {f(LastName), f(FirstName), f(MiddleName), f(NamePrefix), f(NameSuffix)},
                            syntax);
        case Row::Handle:
            return Nickname(f(Handle), syntax);
        case Row::OtherEmails:
            for (int i = 0; i < contact.GetAddressCount(); ++i)
                if (i != contact.GetDefaultIndex())
                    lines += Property("EMAIL;INTERNET", {contact.GetAddress(i)}, syntax);
            return lines;
        case Row::Organization:
            return Property("ORG", {f(Company), f(Department)}, syntax);
        case Row::WorkAddress:
            return Address(
                "WORK", {"", f(Office), f(WorkStreet), f(WorkCity), f(WorkState), f(WorkZip), f(WorkCountry)},
                syntax);
        case Row::HomeAddress:
            return Address("HOME",
                           {"", "", f(HomeStreet), f(HomeCity), f(HomeState), f(HomeZip), f(HomeCountry)},
                           syntax);
        case Row::Gender:
            // The gender is used as an index and must lie between 0 and 2. 0 gives a blank value
            // and so no property.
            return Property("X-GENDER", {std::array{"", "Male", "Female"}[int(contact.GetGender())]}, syntax);
        case Row::NewTemplate:
        case Row::ReplyTemplate:
        case Row::ForwardTemplate:
            return Template(contact, int(row) - int(Row::NewTemplate), NewTemplate, NewTemplateUtf7, syntax);
        case Row::Charset:
            return contact.HasFlag(ContactFlag::OwnCharset) ? Property(kCharsetName, {f(Charset)}, syntax)
                                                            : "";
        case Row::Photo:
            return contact.photo.pending ? addrbook::Photo(*contact.photo.pending, syntax) : "";
        default:
            // Only Revision gets here, because the rows of kSimpleRows have returned above. A zero
            // time means that there is no date to write.
            return contact.modified == std::chrono::sys_seconds()
                       ? ""
                       : Property("REV", {FormatDTZ(contact.modified)});
    }
}

// Version 2.1 needs three bytes and more for every byte of an umlaut, so a limited card would lose its
// address.
Syntax SyntaxOf(std::optional<std::size_t> limit) { return limit ? Syntax::Version3 : Syntax::Version2; }

using Rows = std::bitset<kRows>;

// Compares what would be written instead of the fields. Differences that do not show in the text
// do not count: a note with CRLF equals the same note with LF.
Rows DifferentRows(const TAddressItem& a, const TAddressItem& b) {
    Rows rows;
    for (int i = 0; i < kRows; ++i)
        rows[i] = Row{i} == Row::Photo
                      ? a.photo.pending != b.photo.pending
                      : Lines(a, Row{i}, Syntax::Version3) != Lines(b, Row{i}, Syntax::Version3);
    // Which address is the default one depends on all EMAIL properties.
    if (rows[int(Row::DefaultEmail)] || rows[int(Row::OtherEmails)])
        rows.set(int(Row::DefaultEmail)).set(int(Row::OtherEmails));
    return rows;
}

}

// Returns false if not even an empty card fits.
bool VCardWriter::Begin() {
    const std::string_view begin =
        limit_ ? "BEGIN:VCARD\r\nVERSION:3.0\r\n" : "BEGIN:VCARD\r\nVERSION:2.1\r\n";
    // The first card is begun whatever the limit is. BEGIN and VERSION take 26 bytes and END 11,
    // so a limit of 250 leaves 213 for the properties. Take does not reset `used_`, so the limit
    // covers all cards of this writer together.
    if (limit_ && used_ > 0 && used_ + begin.size() + kEnd.size() > *limit_) return false;
    used_ += begin.size() + kEnd.size();
    text_ += begin;
    return true;
}

// A property of several lines is written whole or not at all.
void VCardWriter::Add(const std::string& lines) {
    // Leaving one property out does not end the card. With 30 bytes left, a note of 60 is skipped,
    // but a telephone number of 25 after it still goes in.
    if (limit_ && used_ + lines.size() > *limit_) return;
    used_ += lines.size();
    text_ += lines;
}

void VCardWriter::Write(const TAddressItem& contact) {
    if (!Begin()) return;
    for (int i = 0; i < kRows; ++i) Add(Lines(contact, limit_ ? kLimitedOrder[i] : Row{i}, SyntaxOf(limit_)));
    text_ += kEnd;
}

void VCardWriter::BeginGroup(const TAddressGroup& group) {
    isGroupOpen_ = Begin();
    if (!isGroupOpen_) return;
    const Syntax syntax = SyntaxOf(limit_);
    Add(Property("FN", {group.DisplayName()}, syntax));
    Add(Nickname(group.Handle(), syntax));
    for (int kind = 0; kind < std::ssize(kTemplateNames); ++kind)
        Add(Template(group, kind, GroupField::NewTemplate, GroupField::NewTemplateUtf7, syntax));
    if (group.HasFlag(GroupFlag::OwnCharset))
        Add(Property(kCharsetName, {group.GetField(GroupField::Charset)}, syntax));
    Add(Property("NOTE", {group.GetField(GroupField::Notes)}, syntax));
}

void VCardWriter::EndGroup(const TAddressGroup& group) {
    // After a BeginGroup that found no room there is no BEGIN to close, so nothing may be written
    // here.
    if (!std::exchange(isGroupOpen_, false)) return;
    Add(Property("REV", {FormatDTZ(group.modified)}));
    text_ += kEnd;
}

std::string EditVCard(const TvCard& card, const TAddressItem& edited) {
    // Find out which rows each property has filled when the card was read.
    std::map<const TvCardObject*, Rows> filled;
    TAddressItem before;
    before.modified = edited.modified;
    // The date of `edited` stands in for a missing REV, so `read` and `edited` agree on it and a
    // card without REV does not gain one.
    const TAddressItem read =
        card.ToItem(edited.modified, [&](const TvCardObject& property, const TAddressItem& after) {
            filled[&property] |= DifferentRows(before, after);
            // Address writes ADR and LABEL together. The old label must therefore count as part of
            // the address row even if reading it changed nothing, or it would remain beside the
            // new one.
            if (property.name == "LABEL")
                filled[&property].set(int(property.Has("HOME") ? Row::HomeAddress : Row::WorkAddress));
            // What FN contributes to the name fields is not counted, so a new display name leaves
            // the N line alone. N in turn owns the row even if it changed nothing.
            if (property.name == "FN") filled[&property].reset(int(Row::Name));
            if (property.name == "N") filled[&property].set(int(Row::Name));
            before = after;
        });
    // A property that goes takes all its rows along.
    Rows changed = DifferentRows(read, edited);
    // Repeats until nothing is added, because one property can pull in the next: if one filled
    // rows 1 and 2 and another rows 2 and 3, a change in row 1 replaces both. `changed` only
    // grows, so the loop ends.
    for (Rows known; known != changed;) {
        known = changed;
        for (const auto& [property, rows] : filled)
            if ((rows & changed).any()) changed |= rows;
    }

    const Syntax syntax = !card.IsModern()         ? Syntax::Version2
                          : card.version[0] == '3' ? Syntax::Version3
                                                   : Syntax::Version4;
    std::string text;
    Rows waiting = changed;
    const auto write = [&](Rows rows) {
        // A row is written once, in place of the first property removed for it. If two TEL lines
        // filled Mobile, the first gives way to all mobile numbers and the second just disappears.
        for (int i = 0; i < kRows; ++i)
            if (rows[i] && waiting[i]) text += Lines(edited, Row{i}, syntax);
        waiting &= ~rows;
    };
    // Marks the end of the source text dealt with so far. Properties that stay are skipped in the
    // loop and copied with the stretch before the next replaced one. This needs views into the
    // same living text, in ascending order.
    const char* copied = card.source.data();
    for (const TvCardObject& property : card.properties) {
        if ((filled[&property] & changed).none()) continue;
        text.append(copied, property.source.data());
        copied = property.source.data() + property.source.size();
        write(filled[&property]);
    }
    const std::string_view content = Trim(card.source);
    // Finds the start of the END line. The maximum keeps the copied range from running backwards
    // if the last replaced property reaches beyond that point.
    const char* endLine = std::max(copied, content.data() + content.find_last_of("\r\n") + 1);
    text.append(copied, endLine);
    // Rows that no property had filled, such as the first mobile number of a card, go in just
    // before the END line.
    write(waiting);
    return text.append(endLine, card.source.data() + card.source.size());
}

}
