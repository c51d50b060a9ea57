#include <gmock/gmock.h>

#include "addrbook/formats/BookRecords.h"
#include "addrbook/formats/Csv.h"
#include "addrbook/formats/Dates.h"
#include "addrbook/formats/Ldif.h"
#include "addrbook/formats/VCardWriter.h"
#include "core/Ascii.h"

namespace mailer::addrbook {
namespace {

using namespace std::chrono;
using testing::HasSubstr;
using testing::Not;

constexpr sys_seconds kNow = sys_days(2026y / 5 / 4);

TAddressItem FullContact() {
    TAddressItem contact;
    for (int code = Field::MiddleName; code <= Field::LastStored; ++code)
        contact.SetField(code, (code % 2 ? "Zoë; \\n=" : "a;b\\c=") + std::to_string(code));
    contact.SetField(Field::Notes, " :" + std::string(150, ' ') + "END:VCARD\r\nsecond line ");
    contact.SetField(Field::Handle, "zoe");
    contact.SetBirthday(1980y / 2 / 29);
    contact.SetGender(Gender::Female);
    contact.SetField(Field::TemplateOptions, "++++");
    contact.SetField(Field::Addresses, "z@a.org\nz@b.org\r");
    contact.SetDefaultIndex(1);
    contact.modified = kNow - 1h;
    contact.photo.pending = "\xFF\xD8" + std::string(98, 'p');
    return contact;
}

std::vector<TvCard> CardsOf(std::string_view text) {
    std::vector<TvCard> cards;
    ParseVCards(text, [&](TvCard&& card) { return cards.push_back(std::move(card)), true; });
    return cards;
}

std::string CardOf(const TAddressItem& contact, std::optional<std::size_t> limit = {}) {
    VCardWriter writer(limit);
    writer.Write(contact);
    return writer.Take();
}

TEST(Entries, TheDefaultAddressFollowsItsText) {
    const std::pair<const char*, const char*> cases[] = {{"b@x\nc@x", "b@x"},
                                                         {"c@x\na@x\nb@x", "b@x"},
                                                         {"a@x\nc@x", "a@x"},
                                                         {"a@x\nbob@x\nc@x", "bob@x"},
                                                         {"", ""}};
    for (const auto& [edited, expected] : cases) {
        TAddressItem contact;
        contact.SetField(Field::Addresses, "a@x\nb@x\nc@x");
        contact.SetDefaultIndex(1);
        contact.SetField(Field::Addresses, edited);
        EXPECT_EQ(contact.GetDefaultAddress(), expected) << edited;
    }
}

TEST(Entries, FieldsHaveTheirTextForms) {
    const struct {
        int set;
        const char* text;
        int get;
        const char* expected;
    } cases[] = {
        {Field::TemplateOptions, "+-+", Field::TemplateOptions, "+-+--"},
        {Field::TemplateOptions, "---+", Field::HasTemplates, ""},
        {Field::Gender, "female", Field::Gender, "2"},
        {Field::Gender, "-", Field::Gender, "0"},
        {Field::Email, " \"a@b\"@c.org ", Field::EmailHost, "@c.org"},
        {Field::Email, "nohost", Field::EmailHost, ""},
        {Field::Photo, "4096", Field::Photo, "$00001000"},
        {Field::Addresses, "a\rb\n\nc\r\n", Field::Email - 2, "c"},
        {Field::Modified, "2001-02-03 04:05:06z", Field::Modified, "20010203T040506Z"},
        {Field::Modified, "20010230T000000Z", Field::Modified, "19700101T000000Z"},
        {Field::DisplayName, "Ann B. C. Smith", Field::MiddleName, "B. C."},
        {Field::DisplayName, "Smith, Ann", Field::LastName, "Smith"},
        {Field::DisplayName, "Martin King, Jr.", Field::FirstName, "Martin"},
        {Field::DisplayName, "Martin King, Jr.", Field::NameSuffix, "Jr."},
        {43, "x", 43, ""},
    };
    for (const auto& each : cases) {
        TAddressItem contact;
        contact.SetField(each.set, each.text);
        EXPECT_EQ(contact.GetField(each.get), each.expected) << each.text;
    }
}

TEST(Entries, NamesCannotBreakOutOfAHeader) {
    TAddressItem contact;
    contact.SetFullName("Smith, \"Ann\"\r\nBcc: x");
    contact.AddAddress("Ann@x.org");
    contact.SetDefaultIndex(contact.AddAddress("b@x.org"));
    contact.SetDefaultAddress("ann@X.org");
    EXPECT_EQ(contact.GetQuotedNameAndAddress(), "\"Smith, \\\"Ann\\\"  Bcc: x\" <Ann@x.org>");
    EXPECT_EQ(contact.GetNameAndAddress(1), "Smith Ann  Bcc x <b@x.org>");
    contact.SetTemplate(TemplateKind::Reply, "Grüße +1");
    EXPECT_EQ(contact.Text(Field::ReplyTemplateUtf7), "Gr+APwA3w-e +-1");
    EXPECT_EQ(contact.GetTemplate(TemplateKind::Reply), "Grüße +1");
}

TEST(Dates, ABirthdayThatIsNoDateIsNone) {
    for (const char* text : {"19800229", "29021980", "1980-02-29", "19800229T120000Z"})
        EXPECT_EQ(ParseBirthday(text), 1980y / 2 / 29) << text;
    for (const char* text : {"", "spring", "--0415", "19810229", "1980", "1.2.1980"})
        EXPECT_FALSE(ParseBirthday(text)) << text;
}

TEST(BookRecords, HaveTheStoredLayout) {
    EXPECT_EQ(HexOfBytes(
                  MakeEntryRecord(EntryKind::Contact, {7, 9, 0, sys_seconds(1s)}, "123456789").substr(0, 28)),
              "91477419070000000100000009000000800000000900000"
              "0D9C60B34");
    EXPECT_EQ(MakeEntryRecord(EntryKind::Contact, {}, std::string(128, 'x')).size(), 28 + 256);
    TAddressGroup group;
    group.SetMembers({5});
    EXPECT_EQ(HexOfBytes(Serialize(group)),
              "0600000006000000202B20202020"
              "0B000000020000002D31"
              "FFFFFFFF0100000005000000F6FFFFFF");

    const TAddressItem contact = FullContact(), read = DeserializeContact(Serialize(contact));
    for (int code = Field::Email; code <= Field::LastStored; ++code)
        EXPECT_TRUE(code == Field::Modified || read.GetField(code) == contact.GetField(code)) << code;
    // An unknown code, then a name in the legacy code page.
    EXPECT_EQ(DeserializeContact(BytesOfHex("630000000100000078"
                                            "FFFFFFFF030000005A6FEB"))
                  .DisplayName(),
              "Zoë");
    const TBookControl control{"n",
                               "m",
                               "i",
                               BookKind::RootCertificates,
                               true,
                               3,
                               {true, "h", 1, DirectorySecurity::Tls, true, "u", "p", true, "b", 2, 4, true}};
    EXPECT_EQ(DeserializeControl(Serialize(control)), control);
}

TEST(VCard, ReadsBackWhatItWrites) {
    const TAddressItem contact = FullContact();
    const std::string text = CardOf(contact);
    EXPECT_THAT(text, Not(HasSubstr("=\r\n ")));
    const TAddressItem read = CardsOf(text).at(0).ToItem(kNow);
    for (int code = Field::MiddleName; code <= Field::Charset; ++code)
        EXPECT_EQ(read.Text(code), contact.Text(code)) << code;
    for (int code : {Field::Handle, Field::Email, Field::Gender, Field::Modified, Field::ReplyTemplateUtf7,
                     Field::RegistrationCode})
        EXPECT_EQ(read.GetField(code), contact.GetField(code)) << code;
    EXPECT_EQ(read.photo.pending, contact.photo.pending);
    EXPECT_FALSE(read.HasFlag(ContactFlag::OwnTemplates));

    const std::string small = CardOf(contact, VCardWriter::kQrCodeLimit);
    EXPECT_LE(small.size(), 250);
    EXPECT_EQ(CardsOf(small).at(0).ToItem(kNow).Text(Field::LastName), contact.Text(Field::LastName));

    TAddressItem accented;
    for (int code : {Field::FirstName, Field::MiddleName, Field::LastName, Field::JobTitle})
        accented.SetField(code, "Ödön-Jürgen");
    accented.SetFullName("Ödön-Jürgen Ödön-Jürgen");
    accented.SetField(Field::Mobile, "+49 170 1");
    accented.AddAddress("o@example.org");
    const TAddressItem scanned = CardsOf(CardOf(accented, VCardWriter::kQrCodeLimit)).at(0).ToItem(kNow);
    EXPECT_EQ(scanned.GetDefaultAddress(), "o@example.org");
    EXPECT_EQ(scanned.Text(Field::Mobile), "+49 170 1");
}

TEST(VCard, ReadsTheFormsOfOtherPrograms) {
    const struct {
        std::string lines;
        int code;
        const char* expected;
    } cases[] = {
        {"2.1\nNOTE;ENCODING=QUOTED-PRINTABLE:caf=\n =E9", Field::Notes, "café"}, // our own older cards
        {"2.1\nNOTE;CHARSET=UTF-8;QUOTED-PRINTABLE:a=\n b=", Field::Notes, "a b"},
        {"2.1\nN;CHARSET=koi8-r:\xF1;x", Field::DisplayName, "x Я"},
        {"2.1\nORG:a;\n b", Field::Department, "b"},
        {"2.1\nADR;HOME:box;;;City", Field::HomeStreet, "box"},
        {"2.1\nTEL;CELL:1\nTEL;CELL:\nTEL;CELL:2\nTEL;CELL:1\nTEL;CELL:12", Field::Mobile, "1, 2, 12"},
        {"2.1\nTEL;WORK:1\nTEL;PREF;WORK:2", Field::WorkPhone, "2, 1"},
        {"2.1\nTEL;WORK:1\nTEL;WORK;CELL:2", Field::WorkPhone, "1"},
        {"2.1\nTEL;HOME:1\nTEL;WORK:2\nTEL;CELL:3\nTEL:4", Field::Mobile, "3, 4"},
        {"2.1\nEMAIL;X400:a", Field::Email, ""},
        {"2.1\nBDAY:19801340\nREV:99999999", Field::Birthday, "19801340"},
        {"3.0\nitem1.TEL;type=CELL;type=pref:1", Field::Mobile, "1"},
        {"3.0\nTEL:1\nTEL;TYPE=home:2", Field::WorkPhone, "1"},
        {"3.0\nNOTE:Zo\xC3\n \xAB\\, a\\nb\\\\n", Field::Notes, "Zoë, a\r\nb\\n"},
        {"3.0\nNICKNAME:Zoe\nUID:4f-1", Field::Handle, "Zoe"},
        {"4.0\nTEL;VALUE=uri;TYPE=\"work,fax\":tel:+1", Field::WorkFax, "+1"},
        {"4.0\nEMAIL:a@x\nEMAIL;PREF=1:b@x", Field::Email, "b@x"},
        {"4.0\nADR;LABEL=\"a:b;c\";TYPE=home:;;Street", Field::HomeStreet, "Street"},
    };
    for (const auto& each : cases) {
        const std::string text = "begin:vcard\nVERSION:" + each.lines + "\nEND:VCARD";
        const TvCard card = CardsOf(text).at(0);
        EXPECT_TRUE(card.valid) << each.lines;
        EXPECT_EQ(card.ToItem(kNow).GetField(each.code), each.expected) << each.lines;
    }
    for (const auto& [line, taken] : {std::pair("4.0\nPHOTO:data:image/jpeg;base64,/9j/", true),
                                      {"3.0\nPHOTO;ENCODING=b:/9j/", true},
                                      {"2.1\nPHOTO;BASE64;GIF:R0lG", false},
                                      {"3.0\nPHOTO;TYPE=JPEG:file:///etc/passwd", false}})
        EXPECT_EQ(CardsOf("BEGIN:VCARD\nVERSION:" + std::string(line) + "\nEND:VCARD")
                      .at(0)
                      .ToItem(kNow)
                      .HasPhoto(),
                  taken)
            << line;
}

TEST(VCard, ABadCardCostsNoOtherCard) {
    const std::string good = "BEGIN:VCARD\nFN:Good\nEND:VCARD\n";
    const auto nested = [](int depth) {
        return Join(std::vector<std::string>(depth, "BEGIN:VCARD\n"), "") +
               Join(std::vector<std::string>(depth, "END:VCARD\n"), "");
    };
    const std::pair<std::string, std::string> cases[] = {
        {good + "BEGIN:VCARD\nFN:Cut\n" + good + good, "+-++"},
        {"BEGIN:VCARD\nVERSION:3.0\n" + good + "END:VCARD\njunk\n" + good, "-++"},
        {nested(16) + nested(17) + nested(100'000) + good, "+--+"},
    };
    for (const auto& [text, expected] : cases) {
        std::string seen;
        for (const TvCard& card : CardsOf(text)) seen += card.valid ? '+' : '-';
        EXPECT_EQ(seen, expected);
    }
}

TEST(VCard, AnEditLeavesOtherPropertiesAsTheyAre) {
    const std::string text =
        "BEGIN:VCARD\nVERSION:3.0\nFN:Ann Smith\nTEL;TYPE=CELL:1\nTEL;TYPE=CELL:2\nX-PET;KIND=cat:Tom\n  "
        "my\nBDAY:--0415\nEND:VCARD\n";
    const TvCard card = CardsOf(text).at(0);
    TAddressItem edited = card.ToItem(kNow);
    EXPECT_EQ(EditVCard(card, edited), text);
    edited.SetField(Field::Mobile, "3, ext. 5, \u202A2");
    edited.SetField(Field::Notes, "é,\r\nb");
    EXPECT_EQ(EditVCard(card, edited),
              ReplaceAll(ReplaceAll(text, "CELL:1\nTEL;TYPE=CELL:2\n",
                                    "CELL,VOICE:3\\, ext. 5\r\nTEL;TYPE=CELL,VOICE:\u202A2\r\n"),
                         "END:", "NOTE:é\\,\\nb\r\nEND:"));
}

std::vector<TLDAPItem> RecordsOf(std::string_view text) {
    StringInput input(text);
    LdifReader reader(input);
    std::vector<TLDAPItem> records;
    while (auto record = reader.Next()) records.push_back(std::move(*record));
    return records;
}

TEST(Ldif, ReadsBackWhatItWrites) {
    TAddressItem contact = FullContact();
    contact.SetField(Field::DisplayName, "a\nmail: evil@x.org");
    contact.SetField(Field::JobTitle, "<file:///etc/passwd");
    const std::vector<TLDAPItem> records = RecordsOf(LdifRecord(contact));
    ASSERT_EQ(records.size(), 1);
    const TAddressItem read = ContactOf(records[0]).value().contact;
    for (int code = Field::MiddleName; code <= Field::Charset; ++code)
        EXPECT_EQ(read.Text(code), contact.Text(code)) << code;
    EXPECT_THAT(read.Addresses(), testing::ElementsAre("z@b.org", "z@a.org"));
    EXPECT_EQ(read.photo.pending, contact.photo.pending);
    EXPECT_EQ(read.GetField(Field::TemplateOptions), "---+-");
    contact.SetField(Field::DisplayName, "Smith, A.-B.");
    EXPECT_THAT(LdifRecord(contact),
                testing::StartsWith("dn: cn=Smith\\, A.\\-B.,mail=z@b.org\r\ncn: Smith, A.-B.\r\n"));
}

TEST(Ldif, ReadsTheFormsOfOtherPrograms) {
    const std::vector<TLDAPItem> records = RecordsOf(
        "version: 1\n\n# cn: comment\n continued: too\ndn: cn=Zo\xEB\ncn;lang-de:: Wm/Dqw==\ncn: Zoe\nmail: "
        "a@\n x.org\n"
        "mail: b@x.org\ndescription: met in Rome\nphoto:< file:///etc/passwd\nuserCertificate;binary:: "
        "AAEC\n\n\nsearch: 2\nresult: 0 "
        "Success");
    ASSERT_EQ(records.size(), 2);
    EXPECT_EQ(records[0].GetValue("DN"), "cn=Zoë");
    const DirectoryContact read = ContactOf(records[0]).value();
    EXPECT_EQ(read.contact.GetNameAndAddress(), "Zoë <b@x.org>");
    EXPECT_EQ(read.contact.GetAddress(0), "a@x.org");
    EXPECT_EQ(read.contact.GetField(Field::Notes), "met in Rome");
    EXPECT_FALSE(read.contact.HasPhoto());
    EXPECT_THAT(read.certificates, testing::ElementsAre(BytesOfHex("000102")));
    EXPECT_FALSE(ContactOf(records[1]));
}

TEST(Ldif, AValueMayHoldSeveralAddresses) {
    const auto read = ContactOf(RecordsOf("dn: cn=Ann\ncn: Ann\nmail: a@x.org, b@x.org\n")[0]).value();
    EXPECT_THAT(read.contact.Addresses(), testing::ElementsAre("a@x.org", "b@x.org"));
    EXPECT_EQ(read.contact.GetDefaultAddress(), "a@x.org");
}

TEST(Ldif, ReadsAllFieldsOfThunderbird) {
    const std::vector<TLDAPItem> records = RecordsOf(
        "dn: cn=Ann Smith,mail=ann@x.org\nobjectclass: top\nobjectclass: person\n"
        "objectclass: mozillaAbPersonAlpha\ngivenName: Ann\nsn: Smith\ncn: Ann Smith\n"
        "mozillaNickname: annie\nmail: ann@x.org\nmozillaSecondEmail: ann@home.test\nmodifytimestamp: 0\n"
        "mozillaHomeStreet: Lane 1\nmozillaHomeStreet2: Backyard\nmozillaHomeLocalityName: Graz\n"
        "mozillaHomeState: Styria\nmozillaHomePostalCode: 8010\nmozillaHomeCountryName: Austria\n"
        "street: Road 2\nmozillaWorkStreet2: Floor 3\nl: Linz\nmozillaWorkUrl: https://work.test\n"
        "mozillaHomeUrl: https://home.test\nbirthyear: 1980\nbirthmonth: 3\nbirthday: 5\n\n");
    const TAddressItem ann = ContactOf(records.at(0)).value().contact;
    EXPECT_THAT(ann.Addresses(), testing::ElementsAre("ann@x.org", "ann@home.test"));
    EXPECT_EQ(ann.GetDefaultAddress(), "ann@x.org");
    for (const auto& [field, text] : {std::pair(Field::Handle, "annie"),
                                      {Field::HomeStreet, "Lane 1\r\nBackyard"},
                                      {Field::HomeCity, "Graz"},
                                      {Field::HomeState, "Styria"},
                                      {Field::HomeZip, "8010"},
                                      {Field::HomeCountry, "Austria"},
                                      {Field::WorkStreet, "Road 2\r\nFloor 3"},
                                      {Field::WorkCity, "Linz"},
                                      {Field::WorkPage, "https://work.test"},
                                      {Field::HomePage, "https://home.test"},
                                      {Field::Birthday, "19800305"}})
        EXPECT_EQ(ann.GetField(field), text);
}

TEST(Csv, ReadsBackWhatItWrites) {
    TAddressItem contact;
    for (const auto& [field, text] : {std::pair(Field::FirstName, "Ольга"),
                                      {Field::LastName, "O\"Neil, jr."},
                                      {Field::DisplayName, "Ольга \"Olga\""},
                                      {Field::NamePrefix, "Dr."},
                                      {Field::Handle, "olga"},
                                      {Field::HomePhone, "+49 30 1"},
                                      {Field::HomeStreet, "Main St. 1\r\n2nd floor"},
                                      {Field::WorkPage, "https://x.org/?a=1;b=2"},
                                      {Field::Notes, "one\r\n\r\ntwo;\tthree"}})
        contact.SetField(field, text);
    contact.AddAddress("second@x.org");
    contact.AddAddress("first@x.org");
    contact.SetDefaultIndex(1);
    contact.SetBirthday(std::chrono::year(1980) / 5 / 1);

    const std::vector<CsvRow> rows = ParseCsv("\xEF\xBB\xBF" + CsvTitleLine() + CsvLineOf(contact));
    ASSERT_EQ(rows.size(), 2u);
    std::vector<std::optional<int>> fields;
    for (const std::string& title : rows[0]) {
        fields.push_back(FieldOfCsvTitle(title));
        EXPECT_TRUE(fields.back()) << title;
    }
    const TAddressItem read = ContactOfCsvRow(rows[1], fields);
    EXPECT_EQ(read.GetDefaultAddress(), "first@x.org");
    EXPECT_EQ(read.Addresses().size(), 2u);
    for (int field = Field::Handle; field <= Field::NameSuffix; ++field)
        EXPECT_EQ(read.GetField(field), contact.GetField(field)) << field;
}

TEST(Csv, FillsTheFieldsOfOtherPrograms) {
    const std::vector<CsvRow> rows = ParseCsv(
        "First,Last,E-mail 1 - Value,Phone 1 - Value,Phone 2 - Value,Mobile Phone,City,Shoe size\n"
        "Ann,Smith,a@x.org; b@x.org,1,2,3,Gy\xC5\x91r,38\n");
    ASSERT_EQ(rows.size(), 2);
    std::vector<std::optional<int>> fields;
    for (const std::string& title : rows[0]) fields.push_back(FieldOfCsvTitle(title));
    const TAddressItem contact = ContactOfCsvRow(rows[1], fields);
    EXPECT_THAT(contact.Addresses(), testing::ElementsAre("a@x.org", "b@x.org"));
    EXPECT_EQ(contact.DisplayName(), "Ann Smith");
    EXPECT_EQ(contact.GetField(Field::HomePhone), "1");
    EXPECT_EQ(contact.GetField(Field::WorkPhone), "2");
    EXPECT_EQ(contact.GetField(Field::Mobile), "3");
    EXPECT_EQ(contact.GetField(Field::HomeCity), "Győr");
    EXPECT_EQ(fields.back(), std::nullopt);
}

TEST(Csv, ReadsTheTablesOfGoogleOutlookAndKde) {
    using namespace Field;
    const struct {
        const char* table;
        std::vector<std::pair<int, std::string>> expected; // of the first contact
    } kCases[] = {
        {"First Name,Last Name,Birthday,E-mail 1 - Label,E-mail 1 - Value,Phone 1 - Label,Phone 1 - Value,"
         "Phone 2 - Label,Phone 2 - Value,Address 1 - Label,Address 1 - Formatted,Address 1 - Street,"
         "Address 1 - City,Address 1 - Region,Address 2 - Label,Address 2 - Street,Address 2 - Country,"
         "Website 1 - Label,Website 1 - Value\n"
         "Ann,Smith,1980-03-05,* Home,ann@x.org,Mobile,1 ::: 2,Work Fax,3,Work,\"Road 2, Linz\",Road 2,Linz,,"
         "Home,Lane 1,Austria,Work,https://work.test\n",
         {{Birthday, "19800305"},
          {Mobile, "1"},
          {WorkPhone, "2"},
          {HomePhone, ""},
          {WorkFax, "3"},
          {WorkStreet, "Road 2"},
          {WorkCity, "Linz"},
          {WorkCountry, ""},
          {HomeStreet, "Lane 1"},
          {HomeCountry, "Austria"},
          {WorkPage, "https://work.test"}}},
        {"First Name,Last Name,Business Street,Business Street 2,Business Country/Region,Home Street,"
         "Home Country/Region,Business Phone,Business Phone 2,Mobile Phone,Birthday,E-mail Address\n"
         "Ann,Smith,Road 2,Floor 3,Austria,Lane 1,Italy,1,2,3,3/5/1980,ann@x.org\n"
         "Bob,Smith,,,,,,,,,0/0/00,bob@x.org\nCy,Smith,,,,,,,,,12/31/1990,cy@x.org\n",
         {{Birthday, "19800305"},
          {WorkStreet, "Road 2\r\nFloor 3"},
          {WorkCountry, "Austria"},
          {HomeCountry, "Italy"},
          {WorkPhone, "1"},
          {Mobile, "3"}}},
        {"Vorname;Nachname;Straße geschäftlich;Straße geschäftlich 2;Land/Region geschäftlich;Ort privat;"
         "Land privat;Telefon geschäftlich;E-Mail-Adresse;E-Mail-Typ;Geburtstag\n"
         "Ann;Smith;Road 2;Floor 3;Austria;Graz;Italy;1;ann@x.org;SMTP;5.3.1980\n"
         "Bob;Smith;;;;;;;bob@x.org;SMTP;0.0.00\n",
         {{Birthday, "19800305"},
          {WorkStreet, "Road 2\r\nFloor 3"},
          {WorkCountry, "Austria"},
          {HomeCity, "Graz"},
          {HomeCountry, "Italy"},
          {WorkPhone, "1"}}},
        {"Formatted Name,Family Name,Given Name,Nick Name,Birthday,Home Address Street,Home Address City,"
         "Home Address Zip Code,Home Address Country,Business Address Street,Business Address State,"
         "Email Address,Note\nAnn Smith,Smith,Ann,annie,1980-03-05,Lane 1,Graz,8010,Austria,Road 2,Styria,"
         "ann@x.org,met in Rome\n",
         {{Handle, "annie"},
          {Birthday, "19800305"},
          {HomeStreet, "Lane 1"},
          {HomeCity, "Graz"},
          {HomeZip, "8010"},
          {HomeCountry, "Austria"},
          {WorkStreet, "Road 2"},
          {WorkState, "Styria"},
          {Notes, "met in Rome"}}}};
    for (const auto& each : kCases) {
        const std::vector<CsvRow> rows = ParseCsv(each.table);
        std::vector<std::optional<int>> fields;
        for (const std::string& title : rows[0]) fields.push_back(FieldOfCsvTitle(title));
        const TAddressItem ann = ContactOfCsvRow(rows.at(1), fields);
        EXPECT_EQ(ann.GetNameAndAddress(), "Ann Smith <ann@x.org>");
        for (const auto& [field, text] : each.expected) EXPECT_EQ(ann.GetField(field), text) << field;
        for (std::size_t i = 2; i < rows.size(); ++i)
            EXPECT_EQ(ContactOfCsvRow(rows[i], fields).GetField(Birthday), i == 2 ? "" : "19901231");
    }
}

TEST(Csv, ACompanyWithoutAPersonHasItsOwnName) {
    const TAddressItem contact =
        ContactOfCsvRow({"", "", "City Dentists", "info@dentists.test"},
                        {Field::FirstName, Field::LastName, Field::Company, Field::Email});
    EXPECT_EQ(contact.GetNameAndAddress(), "City Dentists <info@dentists.test>");
}

TEST(Csv, JoinsABirthdayThatHasThreeColumns) {
    const std::vector<CsvRow> rows =
        ParseCsv("First Name,Birth Year,Birth Month,Birth Day,Notes\nAnn,1980,5,3,x\nBob,,5,3,x\nEve,,,,x\n");
    ASSERT_EQ(rows.size(), 4);
    std::vector<std::optional<int>> fields;
    for (const std::string& title : rows[0]) fields.push_back(FieldOfCsvTitle(title));
    const std::string expected[] = {"19800503", "--05-03", ""};
    for (std::size_t i = 0; i < 3; ++i) {
        const TAddressItem contact = ContactOfCsvRow(rows[i + 1], fields);
        EXPECT_EQ(contact.GetField(Field::Birthday), expected[i]);
        EXPECT_EQ(contact.GetField(Field::Notes), "x");
    }
}

TEST(Entries, AnAddressMayHaveANameBeforeIt) {
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"Ann Lee <ann@x.org>", "ann@x.org", "Ann <ann@x.org>"},
        {"\"Lee, Ann\" <ann@x.org>,", "ann@x.org", "Ann <ann@x.org>"},
        {"Lee, Ann <ann@x.org>", "ann@x.org", "Ann <ann@x.org>"},
        {"\u200Fann@x.org\u200F", "ann@x.org", "Ann <ann@x.org>"},
        {"ann@x.org (work)", "ann@x.org (work)", "Ann <ann@x.org (work)>"},
        {"Ann <@x.org>", "Ann <@x.org>", "Ann <Ann <@x.org>>"}, // not to the postmaster
        {"ann@x.org, Bob <bob@x.org>", "ann@x.org, Bob <bob@x.org>", "Ann <ann@x.org>, Bob <bob@x.org>"},
        {"Ann <ann@x.org> bob@x.org", "Ann <ann@x.org> bob@x.org", "Ann <Ann <ann@x.org> bob@x.org>"},
    };
    for (const auto& [typed, stored, recipient] : cases) {
        const TAddressItem contact("Ann", typed);
        EXPECT_EQ(contact.GetDefaultAddress(), stored);
        // Earlier versions stored what was typed.
        TAddressItem earlier("Ann", {});
        earlier.SetField(Field::Addresses, typed);
        for (const TAddressItem& each : {contact, earlier})
            EXPECT_EQ(each.GetQuotedNameAndAddress(), recipient);
    }
    // An edit stores the address without the name, and it remains the default one.
    TAddressItem edited("Ann", {});
    edited.SetField(Field::Addresses, "old@x.org\r\nAnn Lee <ann@x.org>");
    edited.SetDefaultIndex(1);
    edited.SetField(Field::Addresses, "old@x.org\r\nann@x.org\r\nnew@x.org");
    EXPECT_EQ(edited.GetDefaultAddress(), "ann@x.org");
    // Without another name, the one that was typed stays.
    EXPECT_EQ(TAddressItem("", "Ann Lee <ann@x.org>").GetQuotedNameAndAddress(), "Ann Lee <ann@x.org>");
}

TEST(Entries, AContactWithoutAnAddressIsItsName) {
    TAddressItem contact;
    contact.SetFullName("localhost");
    EXPECT_EQ(contact.GetQuotedNameAndAddress(), "localhost");
}

}
}
