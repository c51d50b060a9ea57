#include "addrbook/formats/Entries.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "addrbook/formats/Dates.h"
#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/Unicode.h"
#include "message/charsets/Charset.h"
#include "message/rfc822/AddressList.h"
#include "message/rfc822/Tokens.h"

namespace mailer::addrbook {

namespace {

const std::string kEmpty;
constexpr int kTemplateOptions = 4;
constexpr int kGroupOptions = 6;

// Reads a decimal number, or a hexadecimal one after "$".
std::int32_t NumberOf(std::string_view text, std::int32_t otherwise) {
    text = Trim(text);
    const bool isHex = text.starts_with('$');
    return ParseInteger<std::int32_t>(text.substr(isHex), isHex ? 16 : 10).value_or(otherwise);
}

std::string BlobIdText(std::int32_t id) {
    if (id <= 0) return {};
    char text[12];
    std::snprintf(text, sizeof text, "$%08X", static_cast<unsigned>(id));
    return text;
}

bool IsTextField(int code) {
    return code == Field::Handle || (code >= Field::MiddleName && code <= Field::LastStored);
}

// Keeps a name or address from breaking out of the header line that it is put into.
std::string OnOneLine(std::string text) {
    std::replace_if(text.begin(), text.end(), [](unsigned char c) { return c < ' '; }, ' ');
    return text;
}

// Users also paste an address with a name before it. In "Lee, Ann <ann@x.org>", a part of the name looks like
// an address of its own.
TRFCAddressList AddressesAfterNames(const std::string& text) {
    TRFCAddressList addresses;
    if (text.find('<') != text.npos)
        for (const TRFCAddressItem& item : TRFCAddressList(text))
            if (!item.localPart.empty() && !item.domain.empty()) addresses.Add(item);
    // Without a comma before it, a second address would get lost.
    if (addresses.size() == 1 && text.find('@', text.find('>')) != text.npos) addresses.Clear();
    return addresses;
}

// Returns the text without the name before its address. A text with several addresses keeps the names.
std::string WithoutName(std::string_view text) {
    std::string address(Trim(OnOneLine(WithoutInvisible(text))));
    TRFCAddressList named = AddressesAfterNames(address);
    if (named.size() != 1) return address;
    named.begin()->name.clear();
    return named.ToHeaderText();
}

std::string WithAddress(const std::string& name, const std::string& address) {
    if (address.empty()) return name;
    const std::string line = OnOneLine(WithoutInvisible(address));
    if (name.empty()) return line;
    TRFCAddressList named = AddressesAfterNames(line);
    if (named.empty()) return name + " <" + line + ">";
    named.begin()->name = name;
    return named.ToHeaderText();
}

std::string TemplateOf(const std::string& plain, const std::string& utf7) {
    return utf7.empty() ? plain : CharsetOf("utf-7").Decode(utf7);
}

}

const std::string& TAddressItem::Text(int code) const {
    for (const auto& [at, text] : texts_)
        if (at == code) return text;
    return kEmpty;
}

void TAddressItem::SetText(int code, std::string_view text) {
    const auto at = std::find_if(texts_.begin(), texts_.end(), [&](auto& f) { return f.first >= code; });
    if (at == texts_.end() || at->first != code) {
        if (!text.empty()) texts_.insert(at, {code, std::string(text)});
    } else if (text.empty()) {
        texts_.erase(at);
    } else {
        at->second = text;
    }
}

std::string TAddressItem::GetField(int code) const {
    if (IsTextField(code)) return Text(code);
    if (code < Field::Email) return GetAddress(Field::Email - code);
    std::string text;
    switch (code) {
        case Field::Email:
            return GetDefaultAddress();
        case Field::Addresses:
            for (const std::string& address : addresses_) text += address + "\r\n";
            return text;
        case Field::HasTemplates:
            return HasFlag(ContactFlag::OwnTemplates) ? "1" : "";
        case Field::Certificate:
            return BlobIdText(certificate.id);
        case Field::Photo:
            return BlobIdText(photo.id);
        case Field::Modified:
            return FormatDTZ(modified);
        case Field::EmailHost:
            text = GetDefaultAddress();
            return text.erase(0, text.rfind('@'));
        case Field::DisplayStyle:
            return std::to_string(displayStyle_);
        case Field::Option:
            return HasFlag(ContactFlag::Option) ? "+" : " ";
        case Field::TemplateOptions:
            for (int i = 0; i < kTemplateOptions; ++i)
                text += HasFlag(ContactFlag::OwnNewTemplate << i) ? '+' : '-';
            return text + '-';
        case Field::Gender:
            return std::to_string(int(GetGender()));
        case Field::DefaultIndex:
            return std::to_string(defaultIndex_);
        case Field::Favourite:
            return HasFlag(ContactFlag::Favourite) ? "+" : " ";
        default:
            return text;
    }
}

void TAddressItem::SetField(int code, std::string_view text) {
    if (code == Field::DisplayName) return SetFullName(text);
    if (IsTextField(code)) return SetText(code, text);
    if (code < Field::Email) return SetAddress(Field::Email - code, text);
    const char first = text.empty() ? ' ' : ToUpperAscii(text[0]);
    switch (code) {
        case Field::Email:
            return SetDefaultAddress(text);
        case Field::Addresses:
            return SetAddressesText(text);
        case Field::Certificate:
            certificate.id = NumberOf(text, -1);
            return;
        case Field::Photo:
            photo.id = NumberOf(text, -1);
            return;
        case Field::Modified:
            modified = DTZToDateTime(text).value_or(modified);
            return;
        case Field::DisplayStyle:
            displayStyle_ = static_cast<std::uint8_t>(NumberOf(text, 0));
            return;
        case Field::Option:
            return SetFlag(ContactFlag::Option, first != ' ');
        case Field::TemplateOptions:
            for (std::size_t i = 0; i < kTemplateOptions; ++i)
                SetFlag(ContactFlag::OwnNewTemplate << i, i < text.size() && text[i] == '+');
            return;
        case Field::Gender:
            SetFlag(ContactFlag::Male, first == '1' || first == 'M');
            return SetFlag(ContactFlag::Female, first == '2' || first == 'F');
        case Field::DefaultIndex:
            return SetDefaultIndex(NumberOf(text, -1));
        case Field::Favourite:
            return SetFlag(ContactFlag::Favourite, first != ' ');
    }
}

std::string TAddressItem::GetFullName() const {
    std::vector<std::string_view> parts;
    for (int code :
         {Field::NamePrefix, Field::FirstName, Field::MiddleName, Field::LastName, Field::NameSuffix})
        if (const std::string_view part = Trim(Text(code)); !part.empty()) parts.push_back(part);
    return Join(parts, " ");
}

namespace {

bool IsInCapitals(std::u16string_view text) {
    const std::string letters = Utf8Of(text);
    return UpperCase(letters) == letters && LowerCase(letters) != letters;
}

// Returns whether the text after the comma is a title or a company, as in "Bob Smith, CPA" or "Anna Meyer,
// ACME GmbH". In "De Vries, Jan", "De Vries, J.P." and "De Vries, JP" it is the first name.
bool IsTitleOrCompany(std::string_view after, std::string_view before) {
    static constexpr std::string_view kStartsOfLastNames[] = {"da",  "de", "del", "den", "der",
                                                              "dos", "du", "van", "von"};
    const std::string_view first = before.substr(0, before.find(' '));
    if (std::ranges::any_of(kStartsOfLastNames, [&](auto each) { return EqualNoCase(each, first); }))
        return false;
    // A sender may add thousands of titles, and each one would compare the whole name.
    constexpr std::size_t kLongestName = 200;
    if (before.size() > kLongestName) return false;
    const std::u16string name = Utf16Of(before), word = Utf16Of(after.substr(0, after.find(' ')));
    const bool isAbbreviation = word.size() > 1 && word.find(u'.') == word.npos && IsInCapitals(word) &&
                                IsInCapitals(word.substr(0, 1)) && IsInCapitals(word.substr(1, 1));
    return isAbbreviation && name.find(u' ') != name.npos && IsInCapitals(name.substr(0, 1)) &&
           !IsInCapitals(name);
}

}

std::string_view WithoutNameSuffix(std::string_view name) {
    const auto isSuffix = [](std::string_view text) {
        static constexpr std::string_view kSuffixes[] = {"Jr", "Sr",  "II",  "III", "IV",  "PhD",
                                                         "MD", "Esq", "Inc", "Ltd", "LLC", "GmbH"};
        const std::string suffix = ReplaceAll(std::string(text), ".", "");
        return suffix.empty() ||
               std::ranges::any_of(kSuffixes, [&](auto each) { return EqualNoCase(each, suffix); });
    };
    std::size_t comma;
    while ((comma = name.rfind(',')) != name.npos) {
        const std::string_view before = Trim(name.substr(0, comma)), after = Trim(name.substr(comma + 1));
        if (!isSuffix(after) && !IsTitleOrCompany(after, before)) break;
        name = before;
    }
    // "Lee, Ann MD"
    const std::size_t space = name.rfind(' ');
    const bool endsFirstName = comma != name.npos && space != name.npos && space > comma + 1;
    return endsFirstName && isSuffix(name.substr(space + 1)) ? Trim(name.substr(0, space)) : name;
}

TAddressItem::TAddressItem(std::string_view fullName, std::string_view address) {
    SetFullName(fullName);
    AddAddress(address);
    // A name that is made of its parts, as "Lee, Kim" or "Kim Lee", follows them when the user corrects them.
    for (const std::uint8_t style : {3, 1})
        if (ComposeDisplayName(*this, style) == fullName) displayStyle_ = style;
}

void TAddressItem::SetFullName(std::string_view text) {
    const std::string name(text); // `text` may point into texts_
    SetText(Field::DisplayName, name);
    if (HasFlag(ContactFlag::NoNameSplitting) || !Text(Field::FirstName).empty() ||
        !Text(Field::MiddleName).empty() || !Text(Field::LastName).empty())
        return;
    std::string_view given = WithoutNameSuffix(Trim(name)), last;
    std::string_view suffix = Trim(name).substr(given.size());
    suffix.remove_prefix(std::min(suffix.find_first_not_of(", "), suffix.size()));
    if (Text(Field::NameSuffix).empty()) SetText(Field::NameSuffix, Trim(suffix));
    if (const std::size_t comma = given.find(','); comma != given.npos) { // "Smith, Ann"
        last = given.substr(0, comma);
        given = Trim(given.substr(comma + 1));
    } else if (const std::size_t space = given.rfind(' '); space != given.npos) {
        last = given.substr(space);
        given = given.substr(0, space);
    }
    SetText(Field::LastName, Trim(last));
    SetText(Field::FirstName, CutToken(given, ' '));
    SetText(Field::MiddleName, Trim(given));
}

std::string TAddressItem::GetName() const {
    std::string name = OnOneLine(DisplayName());
    std::erase_if(name, [](char c) { return std::string_view("\"(),.:;<>@[]\\").find(c) != kEmpty.npos; });
    return name;
}

std::string TAddressItem::GetQuotedName() const { return QuotePhraseIfNeeded(OnOneLine(DisplayName())); }

std::string TAddressItem::GetNameAndAddress(int index) const {
    return WithAddress(GetName(), GetAddress(index < 0 ? defaultIndex_ : index));
}

std::string TAddressItem::GetQuotedNameAndAddress(int index) const {
    return WithAddress(GetQuotedName(), GetAddress(index < 0 ? defaultIndex_ : index));
}

int TAddressItem::GetAddressCount() const { return std::max(1, static_cast<int>(addresses_.size())); }

const std::string& TAddressItem::GetAddress(int index) const {
    return index >= 0 && index < std::ssize(addresses_) ? addresses_[index] : kEmpty;
}

std::string TAddressItem::CleanAddress(std::string_view text) const {
    return DisplayName().empty() ? std::string(Trim(OnOneLine(WithoutInvisible(text)))) : WithoutName(text);
}

void TAddressItem::SetAddress(int index, std::string_view text) {
    const std::string address = CleanAddress(text);
    if (addresses_.empty()) {
        AddAddress(address);
    } else if (index < 0 || index >= std::ssize(addresses_)) {
        return;
    } else if (!address.empty()) {
        addresses_[index] = address;
    } else { // An empty address is not stored, so it must not keep a place either.
        addresses_.erase(addresses_.begin() + index);
        if (defaultIndex_ >= index) defaultIndex_ = defaultIndex_ == index ? 0 : defaultIndex_ - 1;
    }
}

int TAddressItem::AddAddress(std::string_view text) {
    std::string address = CleanAddress(text);
    if (address.empty()) return -1;
    addresses_.push_back(std::move(address));
    return static_cast<int>(addresses_.size()) - 1;
}

int TAddressItem::AddAddresses(std::string_view value) {
    std::vector<std::string> addresses = SplitAddressList(value);
    std::erase_if(addresses, [](const std::string& each) { return each.find('@') == each.npos; });
    if (addresses.size() < 2) return AddAddress(value);
    const int first = static_cast<int>(addresses_.size());
    for (const std::string& address : addresses) AddAddress(address);
    return first;
}

void TAddressItem::SetDefaultAddress(std::string_view address) {
    const std::string key = AddressMatchKey(address);
    for (int i = 0; i < std::ssize(addresses_); ++i)
        if (AddressMatchKey(addresses_[i]) == key) return SetDefaultIndex(i);
    SetAddress(defaultIndex_, address);
}

void TAddressItem::SetDefaultIndex(int index) {
    if (index >= 0 && index < std::ssize(addresses_)) defaultIndex_ = index;
}

void TAddressItem::SetAddressesText(std::string_view text) {
    const std::vector<std::string> before = std::exchange(addresses_, {});
    for (std::string_view line : SplitLines(text))
        if (!line.empty()) addresses_.emplace_back(line);
    // The default address keeps its role wherever it moves. Without a line added or removed, its own line was
    // corrected.
    const auto moved =
        defaultIndex_ < std::ssize(before)
            ? std::ranges::find(addresses_, AddressMatchKey(before[defaultIndex_]), AddressMatchKey)
            : addresses_.end();
    if (moved != addresses_.end())
        defaultIndex_ = static_cast<int>(moved - addresses_.begin());
    else if (!before.empty() && before.size() != addresses_.size())
        defaultIndex_ = 0;
    if (defaultIndex_ >= std::ssize(addresses_)) defaultIndex_ = 0;
}

Gender TAddressItem::GetGender() const {
    return HasFlag(ContactFlag::Male)     ? Gender::Male
           : HasFlag(ContactFlag::Female) ? Gender::Female
                                          : Gender::None;
}

void TAddressItem::SetGender(Gender gender) {
    SetFlag(ContactFlag::Male, gender == Gender::Male);
    SetFlag(ContactFlag::Female, gender == Gender::Female);
}

std::optional<std::chrono::year_month_day> TAddressItem::GetBirthday() const {
    return ParseBirthday(Text(Field::Birthday));
}

void TAddressItem::SetBirthday(std::optional<std::chrono::year_month_day> date) {
    SetText(Field::Birthday, date ? FormatCompactDate(*date) : "");
}

std::string TAddressItem::GetTemplate(TemplateKind kind) const {
    return TemplateOf(Text(Field::NewTemplate + int(kind)), Text(Field::NewTemplateUtf7 + int(kind)));
}

void TAddressItem::SetTemplate(TemplateKind kind, std::string_view text) {
    const std::string utf7 = CharsetOf("utf-7").EncodeLossy(text);
    SetText(Field::NewTemplate + int(kind), text);
    SetText(Field::NewTemplateUtf7 + int(kind), utf7);
}

bool TAddressItem::IsSameContent(const TAddressItem& other) const {
    for (int code = Field::MiddleName; code <= Field::NameSuffix; ++code)
        if (Text(code) != other.Text(code)) return false;
    return addresses_ == other.addresses_;
}

std::string TAddressGroup::GetField(int code) const {
    if (code < 0 || code > GroupField::LastStored) return {};
    if (code == GroupField::Parent) return std::to_string(parent);
    if (code != GroupField::Options) return texts_[code];
    std::string text;
    for (int i = 0; i < kGroupOptions; ++i) text += HasFlag(1u << i) ? '+' : ' ';
    return text;
}

void TAddressGroup::SetField(int code, std::string_view text) {
    if (code == GroupField::Parent) {
        parent = NumberOf(text, kNoEntry);
    } else if (code == GroupField::Options) {
        flags = 0;
        for (std::size_t i = 0; i < kGroupOptions && i < text.size(); ++i)
            if (text[i] != ' ') flags |= 1u << i;
    } else if (code >= 0 && code <= GroupField::LastStored) {
        texts_[code] = text;
    }
}

std::string TAddressGroup::GetNameAndAddress() const {
    return QuotePhraseIfNeeded(OnOneLine(Handle())) + " <list>";
}

std::string TAddressGroup::GetTemplate(TemplateKind kind) const {
    return TemplateOf(texts_[GroupField::NewTemplate + int(kind)],
                      texts_[GroupField::NewTemplateUtf7 + int(kind)]);
}

void TAddressGroup::SetTemplate(TemplateKind kind, std::string_view text) {
    texts_[GroupField::NewTemplateUtf7 + int(kind)] = CharsetOf("utf-7").EncodeLossy(text);
    texts_[GroupField::NewTemplate + int(kind)] = text;
}

bool TAddressGroup::HasMember(EntryId contact) const { return std::ranges::binary_search(members_, contact); }

void TAddressGroup::SetMembers(std::vector<EntryId> contacts) {
    std::ranges::sort(contacts);
    contacts.erase(std::unique(contacts.begin(), contacts.end()), contacts.end());
    members_ = std::move(contacts);
}

std::string MatchKey(std::string_view text) {
    text = Trim(text);
    const bool isAscii = std::ranges::all_of(text, [](unsigned char c) { return c < 0x80; });
    return isAscii ? ToLowerAscii(text) : FoldCase(text);
}

std::string AddressMatchKey(std::string_view address) {
    return MatchKey(WithAsciiDomain(WithoutName(address)));
}

std::string ComposeDisplayName(const TAddressItem& contact, int style) {
    using namespace Field;
    const auto words = [&](std::initializer_list<int> codes) {
        std::vector<std::string_view> parts;
        for (int code : codes)
            if (const std::string_view part = Trim(contact.Text(code)); !part.empty()) parts.push_back(part);
        return Join(parts, " ");
    };
    const auto withComma = [](const std::string& a, const std::string& b) {
        return a.empty() || b.empty() ? a + b : a + ", " + b;
    };
    switch (style) {
        case 2:
            return withComma(words({FirstName, MiddleName, LastName}), words({NameSuffix}));
        case 3:
            return withComma(words({LastName}), words({FirstName, MiddleName}));
        case 4:
            return words({FirstName, MiddleName, LastName});
        case 5:
            return words({FirstName, LastName});
        default:
            return withComma(words({NamePrefix, FirstName, MiddleName, LastName}), words({NameSuffix}));
    }
}

std::string SanitizeGroupHandle(std::string_view text) {
    constexpr std::string_view kForbidden = " \"(<)>+,\\|", kReplacements = "_'[[]]#`/!";
    std::string handle = OnOneLine(std::string(Trim(text)));
    for (char& c : handle)
        if (const std::size_t at = kForbidden.find(c); at != kForbidden.npos) c = kReplacements[at];
    return handle;
}

bool IsValidGroupHandle(std::string_view text) { return text.find_first_of("\"()+<>\\|") == text.npos; }

}
