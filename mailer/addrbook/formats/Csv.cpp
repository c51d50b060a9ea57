#include "addrbook/formats/Csv.h"

#include <algorithm>
#include <functional>

#include "addrbook/formats/CsvTable.h"
#include "addrbook/formats/Dates.h"
#include "addrbook/formats/VCard.h"
#include "core/Ascii.h"
#include "core/NameTable.h"
#include "core/Unicode.h"

namespace mailer::addrbook {

namespace {

// Titles are looked up by their letters alone.
constexpr auto kTitles = MakeNameTable<int>({
    {"name", Field::DisplayName},
    {"displayname", Field::DisplayName},
    {"fullname", Field::DisplayName},
    {"first", Field::FirstName},
    {"firstname", Field::FirstName},
    {"givenname", Field::FirstName},
    {"middle", Field::MiddleName},
    {"middlename", Field::MiddleName},
    {"additionalname", Field::MiddleName},
    {"last", Field::LastName},
    {"lastname", Field::LastName},
    {"familyname", Field::LastName},
    {"surname", Field::LastName},
    {"nickname", Field::Handle},
    {"email", Field::Email},
    {"mail", Field::Email},
    {"emailaddress", Field::Email},
    {"emailvalue", Field::Email},
    {"primaryemail", Field::Email},
    {"secondaryemail", Field::Email},
    {"phone", Field::HomePhone},
    {"phonevalue", Field::HomePhone},
    {"telephone", Field::HomePhone},
    {"primaryphone", Field::HomePhone},
    {"homephone", Field::HomePhone},
    {"workphone", Field::WorkPhone},
    {"businessphone", Field::WorkPhone},
    {"mobile", Field::Mobile},
    {"mobilephone", Field::Mobile},
    {"mobilenumber", Field::Mobile},
    {"pager", Field::Pager},
    {"pagernumber", Field::Pager},
    {"fax", Field::HomeFax},
    {"homefax", Field::HomeFax},
    {"faxnumber", Field::HomeFax},
    {"workfax", Field::WorkFax},
    {"businessfax", Field::WorkFax},
    {"company", Field::Company},
    {"organization", Field::Company},
    {"organisation", Field::Company},
    {"organizationname", Field::Company},
    {"department", Field::Department},
    {"organizationdepartment", Field::Department},
    {"jobtitle", Field::JobTitle},
    {"organizationtitle", Field::JobTitle},
    {"street", Field::HomeStreet},
    {"address", Field::HomeStreet},
    {"addressstreet", Field::HomeStreet},
    {"city", Field::HomeCity},
    {"addresscity", Field::HomeCity},
    {"state", Field::HomeState},
    {"addressregion", Field::HomeState},
    {"zip", Field::HomeZip},
    {"zipcode", Field::HomeZip},
    {"postalcode", Field::HomeZip},
    {"addresspostalcode", Field::HomeZip},
    {"country", Field::HomeCountry},
    {"addresscountry", Field::HomeCountry},
    {"homestreet", Field::HomeStreet},
    {"homeaddress", Field::HomeStreet},
    {"homecity", Field::HomeCity},
    {"homestate", Field::HomeState},
    {"homepostalcode", Field::HomeZip},
    {"homezipcode", Field::HomeZip},
    {"homecountry", Field::HomeCountry},
    {"businessstreet", Field::WorkStreet},
    {"businesscity", Field::WorkCity},
    {"businessstate", Field::WorkState},
    {"businesspostalcode", Field::WorkZip},
    {"businesscountry", Field::WorkCountry},
    {"workaddress", Field::WorkStreet},
    {"workcity", Field::WorkCity},
    {"workstate", Field::WorkState},
    {"workzipcode", Field::WorkZip},
    {"workcountry", Field::WorkCountry},
    {"nameprefix", Field::NamePrefix},
    {"namesuffix", Field::NameSuffix},
    {"office", Field::Office},
    {"workwebpage", Field::WorkPage},
    {"webpage", Field::HomePage},
    {"website", Field::HomePage},
    {"websitevalue", Field::HomePage},
    {"birthday", Field::Birthday},
    {"notes", Field::Notes},
    {"note", Field::Notes},
    {"formattedname", Field::DisplayName},
    {"additionalnames", Field::MiddleName},
    {"honorificprefixes", Field::NamePrefix},
    {"honorificsuffixes", Field::NameSuffix},
    {"suffix", Field::NameSuffix},
    {"officelocation", Field::Office},
    {"homepage", Field::HomePage},
    {"homecountryregion", Field::HomeCountry},
    {"businesscountryregion", Field::WorkCountry},
    {"homeaddressstreet", Field::HomeStreet},
    {"homeaddresscity", Field::HomeCity},
    {"homeaddressstate", Field::HomeState},
    {"homeaddressregion", Field::HomeState},
    {"homeaddresszipcode", Field::HomeZip},
    {"homeaddresspostalcode", Field::HomeZip},
    {"homeaddresscountry", Field::HomeCountry},
    {"businessaddressstreet", Field::WorkStreet},
    {"businessaddresscity", Field::WorkCity},
    {"businessaddressstate", Field::WorkState},
    {"businessaddressregion", Field::WorkState},
    {"businessaddresszipcode", Field::WorkZip},
    {"businessaddresspostalcode", Field::WorkZip},
    {"businessaddresscountry", Field::WorkCountry},
    // The titles of a German Outlook. Only their ASCII letters count.
    {"vorname", Field::FirstName},
    {"weiterevornamen", Field::MiddleName},
    {"nachname", Field::LastName},
    {"firma", Field::Company},
    {"abteilung", Field::Department},
    {"position", Field::JobTitle},
    {"bro", Field::Office},
    {"emailadresse", Field::Email},
    {"telefonprivat", Field::HomePhone},
    {"telefongeschftlich", Field::WorkPhone},
    {"mobiltelefon", Field::Mobile},
    {"faxprivat", Field::HomeFax},
    {"faxgeschftlich", Field::WorkFax},
    {"straeprivat", Field::HomeStreet},
    {"ortprivat", Field::HomeCity},
    {"bundeslandkantonprivat", Field::HomeState},
    {"regionprivat", Field::HomeState},
    {"postleitzahlprivat", Field::HomeZip},
    {"landregionprivat", Field::HomeCountry},
    {"landprivat", Field::HomeCountry},
    {"straegeschftlich", Field::WorkStreet},
    {"ortgeschftlich", Field::WorkCity},
    {"regiongeschftlich", Field::WorkState},
    {"postleitzahlgeschftlich", Field::WorkZip},
    {"landregiongeschftlich", Field::WorkCountry},
    {"landgeschftlich", Field::WorkCountry},
    {"webseite", Field::HomePage},
    {"geburtstag", Field::Birthday},
    {"notizen", Field::Notes},
});

// The columns that are written, in the order that other programs use.
constexpr std::pair<std::string_view, int> kColumns[] = {{"Display name", Field::DisplayName},
                                                         {"First name", Field::FirstName},
                                                         {"Middle name", Field::MiddleName},
                                                         {"Last name", Field::LastName},
                                                         {"Name prefix", Field::NamePrefix},
                                                         {"Name suffix", Field::NameSuffix},
                                                         {"Nickname", Field::Handle},
                                                         {"E-mail", Field::Email},
                                                         {"Home phone", Field::HomePhone},
                                                         {"Home fax", Field::HomeFax},
                                                         {"Mobile", Field::Mobile},
                                                         {"Home street", Field::HomeStreet},
                                                         {"Home city", Field::HomeCity},
                                                         {"Home state", Field::HomeState},
                                                         {"Home postal code", Field::HomeZip},
                                                         {"Home country", Field::HomeCountry},
                                                         {"Web page", Field::HomePage},
                                                         {"Company", Field::Company},
                                                         {"Department", Field::Department},
                                                         {"Job title", Field::JobTitle},
                                                         {"Office", Field::Office},
                                                         {"Work phone", Field::WorkPhone},
                                                         {"Work fax", Field::WorkFax},
                                                         {"Pager", Field::Pager},
                                                         {"Work address", Field::WorkStreet},
                                                         {"Work city", Field::WorkCity},
                                                         {"Work state", Field::WorkState},
                                                         {"Work ZIP code", Field::WorkZip},
                                                         {"Work country", Field::WorkCountry},
                                                         {"Work web page", Field::WorkPage},
                                                         {"Birthday", Field::Birthday},
                                                         {"Notes", Field::Notes}};

std::string CellOf(const TAddressItem& contact, int field) {
    if (field == Field::Email) {
        std::string cell = contact.GetDefaultAddress();
        for (int i = 0; i < std::ssize(contact.Addresses()); ++i)
            if (i != contact.GetDefaultIndex()) cell += "; " + contact.GetAddress(i);
        return cell;
    }
    const auto day = field == Field::Birthday ? contact.GetBirthday() : std::nullopt;
    if (!day) return contact.GetField(field);
    const std::string digits = FormatCompactDate(*day);
    return digits.substr(0, 4) + "-" + digits.substr(4, 2) + "-" + digits.substr(6);
}

std::string LineOf(const std::function<std::string(const std::pair<std::string_view, int>&)>& cellOf) {
    std::vector<std::string> cells;
    for (const auto& column : kColumns) {
        const std::string cell = cellOf(column);
        cells.push_back(cell.find_first_of(",;\t\"\r\n") == cell.npos
                            ? cell
                            : '"' + ReplaceAll(cell, "\"", "\"\"") + '"');
    }
    return Join(cells, ",") + "\r\n";
}

// Adds the addresses of one cell, which may hold several.
void AddAddresses(TAddressItem& contact, std::string_view cell) {
    while (!cell.empty()) {
        const std::size_t end = std::min(cell.find_first_of(";, \t\r\n"), cell.size());
        if (const std::string_view address = cell.substr(0, end); address.find('@') != address.npos)
            contact.AddAddress(address);
        cell.remove_prefix(std::min(end + 1, cell.size()));
    }
}

// Puts a second telephone number into a field that is still free.
void AddPhone(TAddressItem& contact, std::string_view number) {
    for (int phone : {Field::Mobile, Field::WorkPhone, Field::HomePhone})
        if (contact.GetField(phone).empty()) return contact.SetField(phone, number);
}

char SeparatorOf(std::string_view text) {
    const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
    return std::ranges::max({',', ';', '\t'}, {}, [&](char c) { return std::ranges::count(line, c); });
}

}

std::vector<CsvRow> ParseCsv(std::string bytes) {
    std::string text = TextOfBytes(WithoutUtf16(std::move(bytes)));
    if (text.starts_with("\xEF\xBB\xBF")) text.erase(0, 3);
    const char separator = SeparatorOf(text);
    std::vector<CsvRow> rows;
    CsvRow row(1);
    bool quoted = false;
    for (std::size_t i = 0; i <= text.size(); ++i) {
        const char c = text[i];
        if (i == text.size() || (!quoted && (c == '\r' || c == '\n'))) {
            if (std::ranges::any_of(row, [](const std::string& cell) { return !Trim(cell).empty(); }))
                rows.push_back(std::move(row));
            row = CsvRow(1);
        } else if (c == '"' && quoted && text[i + 1] == '"') {
            row.back() += text[++i];
        } else if (c == '"' && (quoted || row.back().empty())) {
            quoted = !quoted;
        } else if (c == separator && !quoted) {
            row.emplace_back();
        } else {
            row.back() += c;
        }
    }
    SimplifyCsvTable(rows);
    return rows;
}

std::string CsvTitleLine() {
    return LineOf([](const auto& column) { return std::string(column.first); });
}

std::string CsvLineOf(const TAddressItem& contact) {
    return LineOf([&](const auto& column) { return CellOf(contact, column.second); });
}

std::optional<int> FieldOfCsvTitle(std::string_view title) { return kTitles.Find(LettersOf(title)); }

TAddressItem ContactOfCsvRow(const CsvRow& row, const std::vector<std::optional<int>>& fields) {
    TAddressItem contact;
    contact.SetFlag(ContactFlag::NoNameSplitting, true);
    std::vector<std::string_view> furtherPhones;
    for (std::size_t i = 0; i < row.size() && i < fields.size(); ++i) {
        const std::string_view cell = Trim(row[i]);
        if (!fields[i] || cell.empty()) continue;
        if (fields[i] == Field::Email)
            AddAddresses(contact, cell);
        else if (const auto date = fields[i] == Field::Birthday ? ParseBirthday(cell) : std::nullopt)
            contact.SetBirthday(date);
        else if (contact.GetField(*fields[i]).empty())
            contact.SetField(*fields[i], cell);
        else if (fields[i] == Field::HomePhone || fields[i] == Field::WorkPhone || fields[i] == Field::Mobile)
            furtherPhones.push_back(cell);
    }
    // The other fields may have columns of their own, so they are free only now.
    for (const std::string_view number : furtherPhones) AddPhone(contact, number);
    contact.SetFlag(ContactFlag::NoNameSplitting, false);
    std::string name = contact.DisplayName();
    if (name.empty()) name = contact.GetFullName();
    if (name.empty()) name = contact.GetField(Field::Company);
    contact.SetFullName(name);
    return contact;
}

}
