#include "addrbook/formats/VCard.h"

#include <algorithm>
#include <optional>

#include "addrbook/formats/Dates.h"
#include "core/Ascii.h"
#include "core/NameTable.h"
#include "core/Unicode.h"
#include "message/charsets/Charset.h"
#include "message/charsets/TransferCoders.h"

namespace mailer::addrbook {

namespace {

using Encoding = TvCardObject::Encoding;
constexpr std::size_t npos = std::string_view::npos;
constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

constexpr auto kEncodings = MakeNameTable<Encoding>({
    {"BASE64", Encoding::Base64},
    {"B", Encoding::Base64},
    {"QUOTED-PRINTABLE", Encoding::QuotedPrintable},
    {"8BIT", Encoding::None},
    {"7BIT", Encoding::None},
});

// Takes one line off the text. CR, LF, CR LF and LF CR end a line, and so does CR CR LF.
std::string_view TakeLine(std::string_view& text) {
    const auto end = std::find_if(text.begin(), text.end(), [](char c) { return c == '\r' || c == '\n'; });
    const std::string_view line(text.begin(), end);
    text.remove_prefix(line.size());
    for (std::string_view lineEnd : {"\r\r\n", "\r\n", "\n\r", "\n", "\r"}) {
        if (!text.starts_with(lineEnd)) continue;
        text.remove_prefix(lineEnd.size());
        break;
    }
    return line;
}

bool StartsWithBlank(std::string_view text) { return !text.empty() && IsBlank(text[0]); }

bool IsMarker(std::string_view line, std::string_view word) {
    if (line.starts_with(kByteOrderMark)) line.remove_prefix(kByteOrderMark.size());
    return EqualNoCase(Trim(CutToken(line, ':')), word) && EqualNoCase(Trim(line), "VCARD");
}

std::string_view Unquoted(std::string_view text) {
    text = Trim(text);
    if (text.starts_with('"')) text.remove_prefix(1);
    if (text.ends_with('"')) text.remove_suffix(1);
    return text;
}

// Returns the position of the first `wanted` that is neither escaped nor quoted.
std::size_t FindInHead(std::string_view text, char wanted) {
    bool quoted = false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == wanted && !quoted) return i;
        quoted ^= text[i] == '"';
        i += text[i] == '\\';
    }
    return npos;
}

void ReadParameter(std::string_view text, TvCardObject& property) {
    const bool isBare = text.find('=') == npos;
    const std::string key = isBare ? "TYPE" : ToUpperAscii(Trim(CutToken(text, '=')));
    const std::string_view value = Unquoted(text);
    if (const auto encoding = kEncodings.Find(value); encoding && (isBare || key == "ENCODING"))
        property.encoding = *encoding;
    else if (key == "CHARSET")
        property.charset = value;
    else if (key == "PREF" && value == "1")
        property.types.push_back(key);
    else if (key == "TYPE")
        for (std::string_view type : Split(value, ','))
            property.types.push_back(ToUpperAscii(Unquoted(type)));
}

// Takes the next property, with its continuation lines, off the text. A line that is none has no name.
TvCardObject TakeProperty(std::string_view& text, bool isModern) {
    const std::string_view start = text;
    TvCardObject property{.isModern = isModern};
    std::string first(TakeLine(text));
    for (bool hasColon = first.find(':') != npos; (isModern || !hasColon) && StartsWithBlank(text);) {
        const std::string_view line = TakeLine(text).substr(1);
        hasColon |= line.find(':') != npos;
        first += line;
    }
    std::size_t colon = FindInHead(first, ':');
    if (colon == npos) colon = first.find(':');
    std::string_view head = std::string_view(first).substr(0, colon == npos ? 0 : colon);
    for (bool isName = true; !head.empty(); isName = false) {
        const std::string_view part = head.substr(0, FindInHead(head, ';'));
        head.remove_prefix(std::min(head.size(), part.size() + 1));
        if (isName)
            property.name = ToUpperAscii(Trim(part.substr(part.rfind('.') + 1)));
        else
            ReadParameter(part, property);
    }

    std::string& value = property.rawValue = std::move(first.erase(0, colon + 1));
    while (!text.empty()) {
        std::string_view rest = text, line = TakeLine(rest);
        if (property.encoding == Encoding::QuotedPrintable && value.ends_with('=')) {
            value.pop_back();
            if (IsMarker(line, "END") || IsMarker(line, "BEGIN")) break;
            // Older versions of this program named no charset and indented the continuation.
            if (property.charset.empty() && StartsWithBlank(line)) line.remove_prefix(1);
        } else if (property.encoding == Encoding::Base64) {
            if (line.empty() || line.find(':') != npos) break;
            line = Trim(line);
        } else if (StartsWithBlank(line) && !IsMarker(line, "END") && !IsMarker(line, "BEGIN")) {
            value += "\r\n";
        } else {
            break;
        }
        value += line;
        text = rest;
    }
    property.source = start.substr(0, start.size() - text.size());
    return property;
}

std::vector<std::string> SplitAndUnescape(std::string_view text, bool isStructured, bool isModern) {
    std::vector<std::string> parts(1);
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char next = i + 1 < text.size() ? text[i + 1] : '\0';
        if (text[i] == '\\' && isModern && ToLowerAscii(next) == 'n') {
            parts.back() += "\r\n";
            ++i;
        } else if (text[i] == '\\' && std::string_view(";=\\,:").find(next) != npos) {
            parts.back() += text[++i];
        } else if (text[i] == ';' && isStructured) {
            parts.emplace_back();
        } else if (!isModern && parts.back().empty() && text.substr(i).starts_with("\r\n")) {
            i += 1 + StartsWithBlank(text.substr(i + 2)); // a fold between two components
        } else {
            parts.back() += text[i];
        }
    }
    return parts;
}

// Returns the last of the property's types that is in the list.
std::string_view LastOf(const TvCardObject& property, std::initializer_list<std::string_view> choices,
                        std::string_view otherwise = {}) {
    for (const std::string& type : property.types)
        if (std::ranges::find(choices, type) != choices.end()) otherwise = type;
    return otherwise;
}

void SetComponents(TAddressItem& contact, const TvCardObject& property, std::initializer_list<int> codes) {
    const std::vector<std::string> parts = property.Components(true);
    for (int code : codes) contact.SetField(code, {});
    for (std::size_t i = 0; i < codes.size() && i < parts.size(); ++i)
        if (!parts[i].empty()) contact.SetField(codes.begin()[i], parts[i]);
}

std::string PhoneNumber(const TvCardObject& property) {
    const std::string text = property.Text();
    return StartsWithNoCase(text, "tel:") ? text.substr(4) : text;
}

// Returns the fields that the types of a TEL name.
std::vector<int> PhoneFields(const TvCardObject& property) {
    const std::string_view place = LastOf(property, {"HOME", "WORK"});
    const std::string_view kind = LastOf(property, {"VOICE", "FAX", "BBS", "MODEM"}, "VOICE");
    const bool isMobile = property.Has("CELL") || property.Has("CAR");
    std::vector<int> codes;
    if (!place.empty() && kind == "FAX") codes.push_back(place == "HOME" ? Field::HomeFax : Field::WorkFax);
    if (!place.empty() && kind == "VOICE")
        codes.push_back(place == "HOME" ? Field::HomePhone : Field::WorkPhone);
    if (property.Has("PAGER")) codes.push_back(Field::Pager);
    if (isMobile) codes.push_back(Field::Mobile);
    return codes;
}

// Adds a number to a field, which may hold several of one kind. The preferred one comes first.
void AddNumber(TAddressItem& contact, int code, const TvCardObject& property) {
    constexpr std::size_t kLongestField = 1000; // A card from outside may have any number of them.
    const std::string separator(kPhoneSeparator), number = PhoneNumber(property);
    const std::string others = contact.Text(code);
    if (number.empty() || others.size() > kLongestField ||
        (separator + others + separator).find(separator + number + separator) != npos)
        return;
    contact.SetField(code, others.empty()         ? number
                           : property.Has("PREF") ? number + separator + others
                                                  : others + separator + number);
}

// Stores a number in the fields that its types name.
void ApplyPhone(TAddressItem& contact, const TvCardObject& property) {
    const std::vector<int> codes = PhoneFields(property);
    const auto isFree = [&](int code) { return contact.Text(code).empty(); };
    const bool hasFree = std::ranges::any_of(codes, isFree);
    for (int code : codes)
        if (isFree(code) || property.Has("PREF") || (!hasFree && code == codes.back()))
            AddNumber(contact, code, property);
}

// A number without a place goes into a field that the other numbers have left free, if there is one.
void ApplyUntypedPhone(TAddressItem& contact, const TvCardObject& property) {
    const std::string_view kind = LastOf(property, {"VOICE", "FAX", "BBS", "MODEM"}, "VOICE");
    std::vector<int> codes;
    if (kind == "VOICE") codes = {Field::HomePhone, Field::WorkPhone, Field::Mobile};
    if (kind == "FAX") codes = {Field::HomeFax, Field::WorkFax};
    for (int code : codes)
        if (contact.Text(code).empty() || code == codes.back()) return AddNumber(contact, code, property);
}

void ApplyEmail(TAddressItem& contact, const TvCardObject& property) {
    const std::string_view network = LastOf(property,
                                            {"AOL", "APPLELINK", "ATTMAIL", "CIS", "EWORLD", "INTERNET",
                                             "IBMMAIL", "MCIMAIL", "POWERSHARE", "PRODIGY", "TLX", "X400"},
                                            "INTERNET");
    if (network != "INTERNET") return;
    const int index = contact.AddAddresses(property.Text());
    if (property.Has("PREF")) contact.SetDefaultIndex(index);
}

// Only pictures in the card itself are taken; a link is never followed.
void ApplyPhoto(TAddressItem& contact, const TvCardObject& property) {
    std::string_view encoded = property.rawValue;
    const bool isDataUri =
        StartsWithNoCase(encoded, "data:") && FindNoCase(CutToken(encoded, ','), "base64") != npos;
    if (!isDataUri && property.encoding != Encoding::Base64) return;
    std::string bytes = DecodeTransfer(TransferEncoding::Base64, encoded);
    if (!bytes.empty() && (property.Has("JPEG") || (property.isModern && bytes.starts_with("\xFF\xD8"))))
        contact.photo.pending = std::move(bytes);
}

constexpr auto kSimpleProperties = MakeNameTable<int>({
    {"FN", Field::DisplayName},
    {"TITLE", Field::JobTitle},
    {"NOTE", Field::Notes},
    {"UID", Field::Handle},
    {"NICKNAME", Field::Handle},
    {"X-TEMPLATE", Field::NewTemplate},
    {"X-REPLY-TEMPLATE", Field::ReplyTemplate},
    {"X-FORWARD-TEMPLATE", Field::ForwardTemplate},
    {"X-TEMPLATE-UTF7", Field::NewTemplateUtf7},
    {"X-REPLY-TEMPLATE-UTF7", Field::ReplyTemplateUtf7},
    {"X-FORWARD-TEMPLATE-UTF7", Field::ForwardTemplateUtf7},
    {"X-PREFERRED-CHARSET", Field::Charset},
    {"X-GENDER", Field::Gender},
    {"X-UAEDRPOU", Field::RegistrationCode},
});

void Apply(TAddressItem& contact, const TvCardObject& property) {
    using namespace Field;
    const std::string& name = property.name;
    if (name == "UID" && property.isModern) return; // Other programs write a random number.
    if (const auto code = kSimpleProperties.Find(name)) {
        contact.SetField(*code, property.Text());
    } else if (name == "N") {
        SetComponents(contact, property, {LastName, FirstName, MiddleName, NamePrefix, NameSuffix});
    } else if (name == "ORG") {
        SetComponents(contact, property, {Company, Department});
    } else if (name == "ADR" && LastOf(property, {"HOME", "WORK"}) == "HOME") {
        SetComponents(contact, property,
                      {HomeStreet, HomeStreet, HomeStreet, HomeCity, HomeState, HomeZip, HomeCountry});
    } else if (name == "ADR") {
        SetComponents(contact, property,
                      {WorkStreet, Office, WorkStreet, WorkCity, WorkState, WorkZip, WorkCountry});
    } else if (name == "TEL") {
        ApplyPhone(contact, property);
    } else if (name == "EMAIL") {
        ApplyEmail(contact, property);
    } else if (name == "URL") {
        contact.SetField(!property.Has("WORK") && contact.Text(HomePage).empty() ? HomePage : WorkPage,
                         property.Text());
    } else if (name == "BDAY") {
        const auto date = ParseBirthday(property.Text());
        contact.SetField(Birthday, date ? FormatCompactDate(*date) : property.Text());
    } else if (name == "REV") {
        contact.SetField(Modified, property.Text());
    } else if (name == "PHOTO") {
        ApplyPhoto(contact, property);
    }
}

// Collects cards line by line. It is known only at the end whether a BEGIN inside a card starts a nested card
// or follows a card that has lost its END.
class CardCollector {
public:
    explicit CardCollector(const std::function<bool(TvCard&&)>& found) : found_(found) {}

    void Read(std::string_view text) {
        while (!text.empty() && !stopped_) {
            std::string_view rest = text;
            const std::string_view line = TakeLine(rest);
            if (IsMarker(line, "BEGIN")) {
                if (!open_.empty() && open_.back().card.IsModern()) Abandon(); // These versions do not nest.
                open_.push_back({{.source = text}});
            } else if (!open_.empty() && IsMarker(line, "END")) {
                Close(rest.size());
            } else if (!open_.empty() && !Trim(line).empty()) {
                TvCard& card = open_.back().card;
                const TvCardObject& property =
                    card.properties.emplace_back(TakeProperty(text, card.IsModern()));
                if (property.name == "VERSION") card.version = Trim(property.rawValue);
                continue;
            }
            text = rest;
        }
        Abandon();
    }

private:
    struct Open {
        TvCard card;
        int depth = 1; // of the card with what is nested in it
    };

    void Emit(TvCard&& card) { stopped_ = stopped_ || !found_(std::move(card)); }

    void Close(std::size_t restSize) {
        Open closed = std::move(open_.back());
        open_.pop_back();
        closed.card.source.remove_suffix(restSize);
        closed.card.valid = closed.depth <= TvCard::kMaxDepth;
        if (!closed.card.valid) closed.card.nested.clear();
        if (open_.empty()) return Emit(std::move(closed.card));
        open_.back().depth = std::max(open_.back().depth, closed.depth + 1);
        open_.back().card.nested.push_back(std::move(closed.card));
    }

    // Reports the open cards as invalid, and the complete cards within them as cards of their own.
    void Abandon() {
        for (Open& open : std::exchange(open_, {})) {
            std::vector<TvCard> nested = std::move(open.card.nested);
            Emit({});
            for (TvCard& card : nested) Emit(std::move(card));
        }
    }

    const std::function<bool(TvCard&&)>& found_;
    std::vector<Open> open_;
    bool stopped_ = false;
};

}

std::vector<std::string_view> SplitPhoneNumbers(std::string_view numbers) {
    // Numbers that were copied on a phone may begin with an invisible mark.
    const auto isExtension = [&](std::size_t at) {
        return at < numbers.size() && (IsAsciiLetter(numbers[at]) || numbers[at] == '#');
    };
    std::vector<std::string_view> found;
    while (!numbers.empty()) {
        std::size_t end = numbers.find(kPhoneSeparator);
        while (end != numbers.npos && isExtension(end + kPhoneSeparator.size()))
            end = numbers.find(kPhoneSeparator, end + 1);
        end = std::min(end, numbers.size());
        found.push_back(numbers.substr(0, end));
        numbers.remove_prefix(std::min(end + kPhoneSeparator.size(), numbers.size()));
    }
    return found;
}

bool TvCardObject::Has(std::string_view type) const { return std::ranges::find(types, type) != types.end(); }

std::vector<std::string> TvCardObject::Components(bool isStructured) const {
    const auto textOf = [&](std::string_view raw) { return CharsetOf(charset).Decode(raw); };
    std::vector<std::string> parts;
    if (encoding == Encoding::QuotedPrintable) {
        // An encoded ";" is text, so the value is split before it is decoded.
        parts = SplitAndUnescape(rawValue, isStructured, isModern);
        for (std::string& part : parts)
            part = textOf(DecodeTransfer(TransferEncoding::QuotedPrintable, part));
    } else {
        const bool isBase64 = encoding == Encoding::Base64;
        parts =
            SplitAndUnescape(textOf(isBase64 ? DecodeTransfer(TransferEncoding::Base64, rawValue) : rawValue),
                             isStructured, isModern);
    }
    for (std::string& part : parts) part.resize(std::min(part.size(), part.find('\0')));
    return parts;
}

bool TvCard::IsModern() const { return !version.empty() && version[0] >= '3' && version[0] <= '9'; }

TAddressItem TvCard::ToItem(
    std::chrono::sys_seconds now,
    const std::function<void(const TvCardObject&, const TAddressItem&)>& applied) const {
    TAddressItem contact;
    contact.modified = now;
    for (const TvCardObject& property : properties) {
        Apply(contact, property);
        if (applied) applied(property, contact);
    }
    for (const TvCardObject& property : properties) {
        if (property.name != "TEL" || !PhoneFields(property).empty()) continue;
        ApplyUntypedPhone(contact, property);
        if (applied) applied(property, contact);
    }
    std::string name = contact.DisplayName();
    if (name.empty())
        for (int code : {Field::FirstName, Field::MiddleName, Field::LastName})
            name = std::string(Trim(name + " " + contact.Text(code)));
    contact.SetFullName(name);
    return contact;
}

void ParseVCards(std::string_view rawText, const std::function<bool(TvCard&&)>& found) {
    CardCollector(found).Read(rawText);
}

std::string WithoutUtf16(std::string bytes) {
    if (!bytes.starts_with("\xFF\xFE") && !bytes.starts_with("\xFE\xFF")) return bytes;
    return Utf8OfUtf16Bytes(std::string_view(bytes).substr(2), bytes[0] == '\xFE');
}

}
