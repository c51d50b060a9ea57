#include <gmock/gmock.h>

#include "addrbook/Directory.h"
#include "addrbook/Export.h"
#include "addrbook/Import.h"
#include "addrbook/VCardFile.h"
#include "addrbook/formats/CertificateStore.h"
#include "core/Ascii.h"
#include "crypto/Hash.h"
#include "support/TestContext.h"
#include "support/net/ServerProcess.h"
#include "support/net/TestAuthority.h"

namespace mailer::addrbook {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

// Returns the output of a shell command, with a note if it has failed.
std::string OutputOf(const std::string& command) {
    FILE* pipe = popen((command + " 2>&1").c_str(), "r");
    std::string output;
    for (int c; (c = fgetc(pipe)) != EOF;) output += static_cast<char>(c);
    return pclose(pipe) == 0 ? output : output + "(failed)";
}

std::string DerOf(std::string_view pem) {
    std::vector<std::string_view> lines = SplitLines(pem);
    std::erase_if(lines, [](std::string_view line) { return line.starts_with('-'); });
    return crypto::BytesOfBase64(Join(lines, "")).value();
}

class Exchange : public testing::Test {
protected:
    BookPtr NewBook(TBookControl properties = {}) {
        return std::make_shared<TAddressBook>(plain_, "", test_.clock, properties);
    }
    static ImportReport Ldif(const BookPtr& book, std::string_view text, const ImportOptions& options = {}) {
        StringInput input(text);
        return *ImportLdif(input, *book, options);
    }
    static ImportReport Cards(const BookPtr& book, std::string_view text, const ImportOptions& options = {}) {
        StringInput input(text);
        return *ImportVCards(input, *book, options);
    }
    static std::vector<Contact> ContactsOf(const BookPtr& book) {
        std::vector<Contact> contacts;
        for (const ContactPtr& contact : book->Contents()->Contacts()) contacts.push_back({book, contact});
        return contacts;
    }
    static std::string LdifOf(const BookPtr& book, const std::string& keyPassword = {}) {
        std::vector<Group> groups;
        for (const GroupPtr& group : book->Contents()->Groups()) groups.push_back({book, group});
        std::string text;
        StringOutput output(text);
        EXPECT_TRUE(ExportLdif(output, ContactsOf(book), groups, keyPassword));
        return text;
    }
    std::string Write(const char* name, std::string_view bytes) {
        std::ofstream(test_.folder / name, std::ios::binary) << bytes;
        return test_.folder / name;
    }

    TestContext test_;
    PlainFiles plain_;
    const BookPtr book_ = NewBook();
};

TEST_F(Exchange, OtherLibrariesAndThisProgramReadOurExports) {
    const std::string name = "Zoë Müller-Ångström",
                      note = "é" + Join(std::vector<std::string>(60, "ab"), " ");
    const std::string photo = "\xFF\xD8" + std::string(200, '\x01');
    TAddressItem contact;
    contact.SetFullName(name);
    contact.AddAddress("zoe@x.org");
    contact.SetField(Field::Notes, note);
    contact.photo.pending = photo;
    ASSERT_TRUE(book_->Edit([&](BookEdit& edit) {
        edit.AddMembers(*edit.CreateGroup("Équipe"), {*edit.AddItem(contact)});
        return Status();
    }));
    std::string cards;
    StringOutput output(cards);
    ASSERT_TRUE(ExportVCards(output, ContactsOf(book_)));
    const std::string rest = "|" + note + "|" + ToLowerAscii(HexOfBytes(photo)) + "\n";
    EXPECT_EQ(OutputOf("/usr/bin/python3 '" + TestData("read_with_python.py").string() + "' " +
                       Write("a.vcf", cards) + " " + Write("a.ldif", LdifOf(book_))),
              "card|" + name + "|Müller-Ångström|zoe@x.org" + rest + "person|" + name + rest +
                  "group|Équipe|" + name + "\n");

    const BookPtr other = NewBook();
    EXPECT_EQ(Ldif(other, LdifOf(book_)).merged, 0);
    EXPECT_EQ(Ldif(other, LdifOf(book_)).merged, 2);
    ASSERT_TRUE(ExportVCards(output, {}, {{book_, book_->Contents()->Groups()[0]}}));
    EXPECT_EQ(Cards(other, cards).ToText(), "Entries read: 2, already in the book: 1, failed: 0.");
    const Contact zoe = ContactsOf(other).at(0);
    EXPECT_EQ(zoe.GetField(Field::Groups), "Équipe");
    EXPECT_EQ(*other->GetPhoto(zoe->id), photo);
}

TEST_F(Exchange, EveryFieldSurvivesOurOwnFiles) {
    const std::string longText = Join(std::vector<std::string>(50, "wörd"), " ");
    for (const std::string& tail : {std::string(), std::string(" ;,:=\\é€\"'"), std::string(" 0"), longText,
                                    std::string("a\r\nEND:VCARD\r\n b\r\n\r\n-")}) {
        TAddressItem contact;
        for (int code = Field::MiddleName; code <= Field::RegistrationCode; ++code)
            if (code < Field::NewTemplate || code == Field::NamePrefix || code == Field::NameSuffix ||
                code == Field::RegistrationCode)
                contact.SetField(code, std::to_string(code) + tail);
        contact.SetField(Field::Handle, "nick" + tail);
        contact.SetBirthday(std::chrono::year(1980) / 2 / 29);
        contact.SetGender(Gender::Female);
        for (const char* address : {"a@x.org", "b@x.org", "c@x.org"}) contact.AddAddress(address);
        contact.photo.pending = "\xFF\xD8" + tail;
        const BookPtr source = NewBook(), fromCards = NewBook(), fromLdif = NewBook();
        ASSERT_TRUE(source->AddItem(contact));
        std::string cards;
        StringOutput output(cards);
        ASSERT_TRUE(ExportVCards(output, ContactsOf(source)));
        EXPECT_EQ(Cards(fromCards, cards).ToText(), "Entries read: 1, already in the book: 0, failed: 0.");
        EXPECT_EQ(Ldif(fromLdif, LdifOf(source)).ToText(),
                  "Entries read: 1, already in the book: 0, failed: 0.");
        for (const BookPtr& copy : {fromCards, fromLdif}) {
            const Contact read = ContactsOf(copy).at(0);
            for (int code = Field::Handle; code <= Field::RegistrationCode; ++code)
                if (copy == fromCards || code != Field::RegistrationCode) {
                    EXPECT_EQ(read.GetField(code), contact.GetField(code))
                        << code << (copy == fromCards ? " vCard" : " LDIF");
                }
            EXPECT_EQ(read->Addresses(), contact.Addresses());
            EXPECT_EQ(read->GetGender(), Gender::Female);
            EXPECT_EQ(*copy->GetPhoto(read->id), *contact.photo.pending);
        }
    }
}

TEST_F(Exchange, OnlyANewerCardUpdatesAContact) {
    const auto card = [](const std::string& lines) {
        return "BEGIN:VCARD\nFN:Ann\nEMAIL:ann@x.org\n" + lines + "\nEND:VCARD\n";
    };
    const ImportReport report =
        Cards(book_, "BEGIN:VCARD\nFN:Cut\n" +
                         card("NOTE:first\nREV:20200101T000000Z\nBDAY:x\nPHOTO;JPEG;BASE64:/9j/") +
                         card("NOTE:older\nREV:20190101T000000Z"));
    EXPECT_EQ(report.ToText(), "Entries read: 3, already in the book: 1, failed: 1.");
    EXPECT_EQ(ContactsOf(book_).at(0)->Text(Field::Notes), "first");
    Cards(book_, card("NOTE:newer\nREV:20210101T000000Z"));
    EXPECT_EQ(ContactsOf(book_).at(0)->Text(Field::Notes), "newer");
    EXPECT_TRUE(ContactsOf(book_).at(0)->HasPhoto());

    const std::string two = "cn: Bob\n\ncn: Carl\n";
    StringInput input(two);
    EXPECT_FALSE(ImportLdif(input, *book_, {.progress = [](std::size_t read) { return read == 0; }}));
    EXPECT_EQ(ContactsOf(book_).size(), 1);
}

TEST_F(Exchange, ACardKeepsWhatItLacks) {
    TAddressItem contact("Ann Lee", "ann@x.org");
    for (int code = Field::HomeStreet; code <= Field::Charset; ++code)
        contact.SetField(code, std::to_string(code));
    contact.SetField(Field::Handle, "annie");
    contact.SetGender(Gender::Female);
    contact.AddAddress("lee@x.org");
    contact.SetTemplate(TemplateKind::New, "Dear Ann");
    contact.SetFlag(ContactFlag::OwnNewTemplate | ContactFlag::OwnCharset | ContactFlag::Favourite, true);
    ASSERT_TRUE(book_->AddItem(contact));
    test_.clock.Advance(std::chrono::hours(1));
    Cards(book_,
          "BEGIN:VCARD\nFN:Ann Lee\nEMAIL:Lee@x.org\nEMAIL:new@x.org\nTEL;CELL:123\nTEL;CELL:456\n"
          "ADR;HOME:;;;Bonn\nEND:VCARD\n");

    contact.AddAddress("new@x.org");
    contact.SetField(Field::Mobile, "123, 456");
    for (int code = Field::HomeStreet; code <= Field::HomeCountry; ++code)
        contact.SetField(code, code == Field::HomeCity ? "Bonn" : ""); // She has moved.
    ASSERT_EQ(ContactsOf(book_).size(), 1u);
    for (int code : {+Field::Addresses, +Field::Email})
        EXPECT_EQ(ContactsOf(book_)[0]->GetField(code), contact.GetField(code));
    for (int code = Field::FirstStored; code < Field::ImportedCard; ++code)
        EXPECT_EQ(ContactsOf(book_)[0]->GetField(code), contact.GetField(code)) << code;
}

TEST_F(Exchange, AnOldCardOrATableOnlyAddsWhatAContactLacks) {
    TAddressItem contact("Ann Lee", "ann@x.org");
    contact.SetField(Field::Mobile, "corrected");
    contact.SetField(Field::HomeCity, "Bonn");
    ASSERT_TRUE(book_->AddItem(contact));
    test_.clock.Advance(std::chrono::hours(1));
    const std::string card =
        "BEGIN:VCARD\nFN:Ann Lee\nEMAIL:old@x.org\nEMAIL;PREF:ann@x.org\nTEL;CELL:123\n"
        "ADR;HOME:;;Street;Berlin\nNOTE:note\n";
    Cards(book_, card + "REV:20200101T000000Z\nEND:VCARD\n");
    Cards(book_, card + "TITLE:Boss\nEND:VCARD\n",
          {.written = test_.clock.NowSeconds() - std::chrono::days(9)});
    TAddressItem row("Ann Lee", "ann@x.org");
    row.SetField(Field::Company, "Club");
    ASSERT_TRUE(ImportContacts({row}, *book_));
    Ldif(book_, "cn: Ann Lee\nmail: ann@x.org\nmodifytimestamp: 0\npager: 7\nmobile: 8\n");
    // Without the pager, which the user may have deleted here.
    Ldif(book_, "cn: Ann Lee\nmail: ann@x.org\nmodifytimestamp: 20200101T000000Z\nhomePhone: 9\n");

    ASSERT_EQ(ContactsOf(book_).size(), 1u);
    const Contact found = ContactsOf(book_)[0];
    const std::pair<int, const char*> expected[] = {
        {Field::Mobile, "corrected"}, {Field::HomeCity, "Bonn"},
        {Field::HomeStreet, ""},      {Field::Notes, "note"},
        {Field::Company, "Club"},     {Field::JobTitle, "Boss"},
        {Field::Pager, "7"},          {Field::HomePhone, ""},
        {Field::Email, "ann@x.org"},  {Field::Addresses, "ann@x.org\r\nold@x.org\r\n"}};
    for (const auto& [code, text] : expected) EXPECT_EQ(found->GetField(code), text) << code;
    EXPECT_EQ(found->modified, test_.clock.NowSeconds()); // Other computers get what was added, too.
}

TEST_F(Exchange, OnlyACardThatHasChangedReplacesACorrection) {
    const auto import = [this](const std::string& mobile) {
        std::string cards;
        for (const char* person :
             {"Bob\nEMAIL:family@x.org", "Eve\nEMAIL:family@x.org", "Dad", "Mum", "Ann\nEMAIL:ann@x.org",
              "Tom", "Kim\nEMAIL:kim@x.org", "Max\nEMAIL:office@x.org", "lea roth\nEMAIL:roth@x.org"})
            cards += std::string("BEGIN:VCARD\nFN:") + person + "\nTEL;CELL:" + mobile + "\nEND:VCARD\n";
        test_.clock.Advance(std::chrono::hours(1));
        Cards(book_, cards);
    };
    const auto people = [this] {
        std::multiset<std::string> found;
        for (const Contact& each : ContactsOf(book_))
            found.insert(each->GetNameAndAddress() + " " + each->Text(Field::Mobile));
        return found;
    };
    import("1");
    const auto correct = [&](std::string_view name, int code, const char* text) {
        const auto contacts = ContactsOf(book_);
        const Contact before =
            *std::ranges::find_if(contacts, [&](const Contact& c) { return c->DisplayName() == name; });
        TAddressItem after = *before.item;
        after.SetField(code, text);
        ASSERT_TRUE(book_->Update(*before.item, after));
    };
    correct("Bob", Field::Mobile, "11");
    correct("Eve", Field::Mobile, "");
    correct("Dad", Field::Mobile, "");
    correct("Dad", Field::Email, "dad@x.org");
    correct("Mum", Field::Mobile, "12");
    correct("Ann", Field::Email, "ann@new.org");
    correct("Tom", Field::DisplayName, "Thomas");
    correct("Kim", Field::Email, "lou@x.org");
    correct("Kim", Field::DisplayName, "Lou"); // the successor
    correct("Max", Field::Mobile, "");
    correct("Max", Field::DisplayName, "Jo"); // his successor has the same address
    correct("lea roth", Field::Mobile, "");
    correct("lea roth", Field::Email, "berg@x.org");
    correct("lea roth", Field::DisplayName, "Lea Berg");
    ASSERT_TRUE(book_->AddItem(TAddressItem({}, "roth@x.org")));
    import("1");
    EXPECT_EQ(people(), (std::multiset<std::string>{
                            "Bob <family@x.org> 11", "Eve <family@x.org> 1", "Dad <dad@x.org> 1", "Mum 12",
                            "Ann <ann@new.org> 1", "Thomas 1", "Lou <lou@x.org> 1", "Kim <kim@x.org> 1",
                            "Jo <office@x.org> ", "Lea Berg <berg@x.org> ", "roth@x.org "}));
    import("2"); // Whose first name has been corrected may be somebody else.
    EXPECT_EQ(people(),
              (std::multiset<std::string>{"Bob <family@x.org> 2", "Eve <family@x.org> 2", "Dad <dad@x.org> 2",
                                          "Mum 2", "Ann <ann@new.org> 2", "Thomas 1", "Tom 2",
                                          "Lou <lou@x.org> 1", "Kim <kim@x.org> 2", "Jo <office@x.org> ",
                                          "Max <office@x.org> 2", "Lea Berg <berg@x.org> 2", "roth@x.org "}));

    // The contact is as old as the card, which another one may follow on the same day.
    const std::string card = "BEGIN:VCARD\nFN:Bob\nEMAIL:family@x.org\nTEL;CELL:";
    test_.clock.Advance(std::chrono::hours(9));
    for (const char* written : {"3", "4"})
        Cards(book_, card + written + "\nEND:VCARD\n",
              {.written = test_.clock.NowSeconds() - std::chrono::hours(8 - (*written - '0'))});
    EXPECT_TRUE(people().contains("Bob <family@x.org> 4"));
}

TEST_F(Exchange, AContactKnowsAllItsCards) {
    // The phone has two of them. Each import is that of a new file.
    const auto import = [this](const std::string& mobile, std::chrono::hours age = {}) {
        const std::string card = "BEGIN:VCARD\nFN:Ann\nEMAIL:ann@x.org\nTEL;CELL:" + mobile;
        Cards(book_, card + "\nEND:VCARD\n" + card + "\nNOTE:note\nEND:VCARD\n",
              {.written = test_.clock.NowSeconds() - age});
        test_.clock.Advance(std::chrono::hours(24));
        return ContactsOf(book_).at(0)->Text(Field::Mobile);
    };
    const auto correct = [this](int code, const char* text) {
        const Contact before = ContactsOf(book_).at(0);
        TAddressItem after = *before.item;
        after.SetField(code, text);
        ASSERT_TRUE(book_->Update(*before.item, after));
        test_.clock.Advance(std::chrono::hours(24));
    };
    TAddressItem contact("Ann", "ann@x.org");
    contact.SetField(Field::Mobile, "0");
    contact.SetField(Field::Notes, "mine");
    ASSERT_TRUE(book_->AddItem(contact));
    test_.clock.Advance(std::chrono::hours(24));
    EXPECT_EQ(import("1", std::chrono::hours(99)), "0");
    EXPECT_EQ(import("2", std::chrono::hours(36)), "2"); // It is newer than the contact.
    correct(Field::Mobile, "22");
    EXPECT_EQ(import("2"), "22");
    EXPECT_EQ(import("1"), "22");
    EXPECT_EQ(import("3"), "3");
    correct(Field::Email, "new@x.org");
    import("3");
    EXPECT_EQ(ContactsOf(book_).size(), 1u);
}

TEST_F(Exchange, TablesAndLdifOfOtherProgramsKeepACorrectedAddress) {
    const auto import = [this] {
        ASSERT_TRUE(ImportContacts({TAddressItem("Ann", "ann@x.org")}, *book_));
        Ldif(book_, "cn: Bob\nmail: bob@x.org\n");
    };
    ASSERT_TRUE(book_->AddItem(TAddressItem("", "bob@x.org")));
    import();
    for (const Contact& each : ContactsOf(book_)) {
        TAddressItem after = *each.item;
        after.SetField(Field::Email, "new@x.org");
        ASSERT_TRUE(book_->Update(*each.item, after));
    }
    import();
    ASSERT_EQ(ContactsOf(book_).size(), 2u);
    for (const Contact& each : ContactsOf(book_))
        EXPECT_EQ(each->GetField(Field::Addresses), "new@x.org\r\n");
}

TEST_F(Exchange, AContactThatHasOnlyAnAddressBecomesThePersonOfItsCard) {
    const std::string cards =
        "BEGIN:VCARD\nFN:Dr. Ann Lee\nN:Lee;Ann;;Dr.\nEMAIL:family@x.org\nTEL;CELL:1\nEND:VCARD\n"
        "BEGIN:VCARD\nFN:Dr. Ann Lee\nN:Lee;Ann;;Dr.\nEMAIL:family@x.org\nTEL;CELL:3\nEND:VCARD\n"
        "BEGIN:VCARD\nFN:Bob Lee\nEMAIL:family@x.org\nEND:VCARD\n"
        "BEGIN:VCARD\nEMAIL:family@x.org\nTEL;CELL:2\nEND:VCARD\n";
    for (const char* name : {"", "family", "family@x.org", "Ann Lee", "Lee, Ann", "Family"}) {
        const bool isGiven = name == std::string("Family"); // by the user
        const BookPtr book = NewBook();
        ASSERT_TRUE(book->AddItem(TAddressItem(name, "family@x.org")));
        test_.clock.Advance(std::chrono::hours(1));
        for (const int age : {2, 0}) {
            Cards(book, cards, {.written = test_.clock.NowSeconds() - std::chrono::hours(age)});
            ASSERT_EQ(ContactsOf(book).size(), isGiven ? 4u : 3u) << name;
            const Contact first = ContactsOf(book)[0];
            EXPECT_EQ(first->DisplayName(), isGiven ? name : "Dr. Ann Lee");
            EXPECT_EQ(first->Text(Field::LastName), isGiven ? "" : "Lee");
            EXPECT_EQ(first->Text(Field::Mobile), isGiven ? "" : "1, 3");
        }
    }
}

TEST_F(Exchange, ACardWithoutANameKeepsTheStoredOne) {
    ASSERT_TRUE(book_->AddItem(TAddressItem("bob", "bob@x.org")));
    Cards(book_, "BEGIN:VCARD\nEMAIL:bob@x.org\nTEL;CELL:1\nEND:VCARD\n");
    ASSERT_EQ(ContactsOf(book_).size(), 1u);
    EXPECT_EQ(ContactsOf(book_)[0]->DisplayName() + ContactsOf(book_)[0]->Text(Field::Mobile), "bob1");
}

TEST_F(Exchange, LdifRecordsFollowEachOtherByTheirOwnTimes) {
    const auto import = [this](const char* year, const std::string& more, bool isRestore = false) {
        Ldif(book_,
             std::string("cn: Ann\nmail: ann@x.org\nmodifyTimeStamp: ") + year + "0101T000000Z\n" + more,
             {.isRestore = isRestore});
        EXPECT_EQ(ContactsOf(book_).size(), 1u);
        return ContactsOf(book_).at(0)->Text(Field::Mobile);
    };
    EXPECT_EQ(import("2018", "mobile: 1\n"), "1");
    EXPECT_EQ(import("2020", "mobile: 2\n"), "2");
    EXPECT_EQ(import("2021", "mobile: 3\n"), "3");
    // In the user's own backup, the number was deleted. An older file does not bring it back.
    EXPECT_EQ(import("2022", "", true), "");
    EXPECT_EQ(import("2021", "mobile: 3\n"), "");
    EXPECT_EQ(import("2023", "mobile: 4\n"), "4");
    // Another computer may know only the address, from a message.
    EXPECT_EQ(import("2024", "otherMailbox: new@x.org\n"), "4");
    EXPECT_EQ(ContactsOf(book_)[0]->GetField(Field::Addresses), "ann@x.org\r\nnew@x.org\r\n");
}

TEST_F(Exchange, APersonGetsAFirstAddress) {
    for (const char* address : {"", "EMAIL:ann@x.org\n"})
        Cards(book_, std::string("BEGIN:VCARD\nFN:Ann\nTEL;CELL:1\n") + address + "END:VCARD\n");
    ASSERT_EQ(ContactsOf(book_).size(), 1u);
    EXPECT_EQ(ContactsOf(book_)[0]->GetDefaultAddress(), "ann@x.org");
}

TEST_F(Exchange, SeveralCardsOfOnePersonKeepAllNumbers) {
    const auto import = [this](std::initializer_list<const char*> numbers) {
        std::string cards;
        for (const std::string mobile : numbers)
            cards += "BEGIN:VCARD\nFN:Ann\nEMAIL:ann@x.org\nTEL;CELL:" + mobile + "\nEND:VCARD\n";
        Cards(book_, cards);
        test_.clock.Advance(std::chrono::hours(1));
        return ContactsOf(book_).at(0)->Text(Field::Mobile);
    };
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(import({"+49 170 1234567", "01701234567\nTEL;CELL:88\nTEL;CELL:67, ext. 1"}),
                  "+49 170 1234567, 88, 67, ext. 1");
    EXPECT_EQ(import({"3", "88"}), "3, 88");
    EXPECT_EQ(import({"3", "4"}), "3, 88, 4"); // It is unknown which one the 4 replaces.
    const Contact before = ContactsOf(book_).at(0);
    TAddressItem after = *before.item;
    after.SetField(Field::Mobile, "5");
    ASSERT_TRUE(book_->Update(*before.item, after));
    EXPECT_EQ(import({"3", "4"}), "5");
    EXPECT_EQ(ContactsOf(book_).size(), 1u);
}

TEST_F(Exchange, AnAddressThatWasStoredWithItsNameIsTheSame) {
    TAddressItem earlier("Ann", {});
    earlier.SetField(Field::Addresses, "Ann Lee <ann@x.org>");
    ASSERT_TRUE(book_->AddItem(earlier));
    std::string cards;
    StringOutput output(cards);
    ASSERT_TRUE(ExportVCards(output, ContactsOf(book_)));
    EXPECT_EQ(Ldif(book_, LdifOf(book_)).merged, 1u);
    EXPECT_EQ(Cards(book_, cards).merged, 1u);
    EXPECT_EQ(book_->Contents()->FindByAddress("ann@x.org").size(), 1u);
}

TEST_F(Exchange, AnInputThatOnlyAddsLeavesContactsAndGroupsAlone) {
    const auto ldif = [](const std::string& year, const std::string& others) {
        return "dn: cn=Bob\ncn: Bob\nmail: b@x.org\nmodifyTimeStamp: " + year +
               "0101T000000Z\ncomment: " + year + "\n\n" + others +
               "cn: Family\nobjectclass: groupOfNames\nmember: cn=Bob\nmember: cn=Eve\n";
    };
    const std::string eve = "dn: cn=Eve\ncn: Eve\nmail: e@x.org\n\n";
    Ldif(book_, ldif("2020", ""));
    for (const bool isTrial : {true, false}) {
        EXPECT_EQ(Ldif(book_, ldif("2020", ""), {.onlyAdds = true, .isTrial = isTrial}).newer, 0u);
        EXPECT_EQ(Ldif(book_, ldif("2021", eve), {.onlyAdds = true, .isTrial = isTrial}).newer, 2u);
        EXPECT_EQ(ContactsOf(book_).size(), isTrial ? 1u : 2u);
        EXPECT_EQ(ContactsOf(book_).at(0)->Text(Field::Notes), "2020");
        EXPECT_EQ(book_->Contents()->Groups().at(0)->Members().size(), 1u);
    }
}

TEST_F(Exchange, ImportedTemplatesStayOffAndGroupsGetFreeHandles) {
    const auto ldif = [](const std::string& text) {
        return "cn: ann\nobjectclass: groupOfUniqueNames\nuniqueMember: ANN\nxjoxOptions:  ++++ "
               "\nxjoxNewTemplate: " +
               text +
               "\n\nobjectclass: groupOfNames\n\ndn: cn=Ann\ncn: Ann\nuid: ann\nmodifyTimeStamp: "
               "20300101000000Z\n"
               "xjoxTemplateOptions: +++\nxjoxNewTemplate: " +
               text + "\n";
    };
    EXPECT_EQ(Ldif(book_, ldif("mine")).ToText(), "Entries read: 3, already in the book: 0, failed: 1.");
    const auto inUse = [&] {
        const Contact ann = ContactsOf(book_).at(0);
        return std::pair(ann->UsesTemplate(TemplateKind::New),
                         ann.Groups().at(0)->UsesTemplate(TemplateKind::New));
    };
    EXPECT_EQ(inUse(), std::pair(false, false));
    const Contact ann = ContactsOf(book_)[0];
    ASSERT_TRUE(book_->Edit([&](BookEdit& edit) {
        TAddressItem contact = *ann.item;
        TAddressGroup group = *ann.Groups()[0];
        contact.SetFlag(ContactFlag::OwnNewTemplate, true);
        group.flags |= GroupFlag::OwnNewTemplate;
        EXPECT_TRUE(edit.Update(*ann.item, contact) && edit.Update(*ann.Groups()[0], group));
        return Status();
    }));
    Ldif(book_, ldif("mine"));
    EXPECT_EQ(inUse(), std::pair(true, true));
    Ldif(book_, ldif("theirs"));
    EXPECT_EQ(inUse(), std::pair(false, false));
    EXPECT_EQ(ann.GetField(Field::Groups), "ann 1");

    Ldif(book_, "dn: cn=Bob\ncn: Bob\n\ncn: ann\nobjectclass: groupOfNames\nmember: cn=Bob\n");
    EXPECT_EQ(ann.Groups().at(0)->Members().size(), 2u);
    EXPECT_EQ(ann.Groups().at(0)->GetTemplate(TemplateKind::New), "theirs");
}

TEST_F(Exchange, PrivateKeysLeaveOnlyUnderAPassword) {
    const net::testing::Identity identity = net::testing::TestAuthority().Issue({"ann.example"});
    const CertificateStore store{{DerOf(identity.certificate)}, {DerOf(identity.key)}};
    const std::string oldExport = "cn: Ann\nuserPKCS12;binary:: " + crypto::Base64(store.Write()) + "\n";
    const auto keysAfter = [&](const std::string& text, const std::string& password,
                               TBookControl properties = {}) {
        const BookPtr book = NewBook(properties);
        const auto read =
            CertificateStore::Read(*book->GetCertificate(Ldif(book, text, {password}).contacts.at(0)));
        return read && read->certificates == store.certificates ? static_cast<int>(read->keys.size()) : -1;
    };
    Ldif(book_, oldExport);
    EXPECT_EQ(keysAfter(oldExport, ""), 1);
    EXPECT_EQ(keysAfter(LdifOf(book_), ""), 0);
    EXPECT_EQ(keysAfter(LdifOf(book_, "secret"), "secret"), 1);
    EXPECT_EQ(keysAfter(LdifOf(book_, "secret"), "wrong"), -1);
    EXPECT_EQ(keysAfter(oldExport, "", {.kind = BookKind::RootCertificates}), -1);
}

TEST_F(Exchange, AStoreThatTakesHoursToOpenIsRefused) {
    const net::testing::Identity identity = net::testing::TestAuthority().Issue({"ann.example"});
    const std::string pem = Write("ann.pem", identity.certificate + identity.key), p12 = pem + ".p12";
    ASSERT_EQ(OutputOf("openssl pkcs12 -export -nomac -passout pass: -in " + pem + " -out " + p12), "");
    std::string bytes = *plain_.Read(p12);
    EXPECT_TRUE(CertificateStore::Read(bytes));
    // The iteration count of 2048 takes two bytes of the salt before it, which keeps all lengths valid.
    const std::size_t count = bytes.find(BytesOfHex("02020800"));
    const std::size_t saltSize = bytes[count - 9] == 8 && bytes[count - 10] == 4 ? 8 : 16;
    bytes[count - saltSize - 1] = static_cast<char>(saltSize - 2);
    bytes.replace(count - 2, 6, BytesOfHex("02047FFFFFFF"));
    EXPECT_FALSE(CertificateStore::Read(bytes));
}

TEST_F(Exchange, ARecordWithoutAnAddressKeepsTheStoredOneAndIsFoundAsAMember) {
    ASSERT_TRUE(book_->AddItem({"Ann", "ann@x.org"}));
    Ldif(book_,
         "dn: cn=Ann,dc=x\ncn: Ann\ntitle: Boss\nmodifyTimeStamp: 20990101000000Z\n\n"
         "dn: cn=All\ncn: All\nobjectclass: groupOfNames\nmember: cn=Ann, dc=x\n");
    const std::vector<Contact> people = ContactsOf(book_);
    ASSERT_EQ(people.size(), 2u);
    EXPECT_EQ(people[0].GetField(Field::JobTitle) + people[0]->GetDefaultAddress(), "ann@x.org");
    EXPECT_EQ(people[1].GetField(Field::JobTitle) + people[1]->GetDefaultAddress(), "Boss");
    EXPECT_EQ(people[1].GetField(Field::Groups), "All");
}

TEST_F(Exchange, PeopleOfOneNameWithoutAnAddressStayApart) {
    const auto add = [&](const std::string& name, const std::string& address, const std::string& mobile) {
        TAddressItem contact(name, address);
        contact.SetField(Field::Mobile, mobile);
        ASSERT_TRUE(book_->AddItem(contact));
    };
    const auto people = [](const BookPtr& book) {
        std::multiset<std::string> found;
        for (const Contact& each : ContactsOf(book))
            found.insert(each->GetNameAndAddress() + " " + each->Text(Field::Mobile));
        return found;
    };
    const auto change = [&](std::size_t at, const std::string& mobile) {
        const Contact before = ContactsOf(book_).at(at);
        TAddressItem after = *before.item;
        after.SetField(Field::Mobile, mobile);
        ASSERT_TRUE(book_->Update(*before.item, after));
    };
    for (const char* mobile : {"1", "2", "3"}) add("Anna", "", mobile);
    add("Peter", "", "");
    add("Peter", "peter@x.org", "");

    const BookPtr fromLdif = NewBook(), fromCards = NewBook();
    const auto exchange = [&] {
        std::string cards;
        StringOutput output(cards);
        ASSERT_TRUE(ExportVCards(output, ContactsOf(book_)));
        for (int i = 0; i < 2; ++i) {
            Ldif(fromLdif, LdifOf(book_));
            Cards(fromCards, cards);
        }
    };
    exchange();
    EXPECT_EQ(people(fromLdif), people(book_));
    EXPECT_EQ(people(fromCards), people(book_));

    // Only one can be the Anna whose number has changed.
    test_.clock.Advance(std::chrono::hours(1));
    change(1, "22");
    exchange();
    EXPECT_EQ(people(fromLdif), people(book_));
    EXPECT_EQ(people(fromCards), people(book_));

    // Two might be exchanged for one another, so both are new.
    change(0, "11");
    change(2, "33");
    exchange();
    const std::multiset<std::string> all{
        "Anna 1", "Anna 3", "Anna 11", "Anna 22", "Anna 33", "Peter ", "Peter <peter@x.org> "};
    EXPECT_EQ(people(fromLdif), all);
    EXPECT_EQ(people(fromCards), all);
}

TEST_F(Exchange, AVCardFileKeepsWhatWasNotUnderstood) {
    const std::string second = "BEGIN:VCARD\nFN:Bob\nX-ODD:1\nEND:VCARD\n", broken = "BEGIN:VCARD\nFN:Cut";
    for (const std::string& rest : {second, second + broken}) {
        const std::string text = "BEGIN:VCARD\nFN:Ann\nEND:VCARD\n" + rest;
        const fs::path path = Write("a.vcf", text), copy = test_.folder / "b.vcf";
        VCardFile file = *VCardFile::Open(plain_, path, test_.clock);
        ASSERT_EQ(file.Contacts().size(), 2);
        TAddressItem ann = file.Contacts()[0];
        ann.SetField(Field::JobTitle, "Boss");
        file.Set(0, ann);
        const std::string expected = "BEGIN:VCARD\nFN:Ann\nTITLE:Boss\r\nEND:VCARD\n" + rest;
        EXPECT_EQ(bool(file.Save()), rest == second);
        EXPECT_EQ(*plain_.Read(path), rest == second ? expected : text);
        ASSERT_TRUE(file.SaveAs(copy));
        EXPECT_EQ(*plain_.Read(copy), expected);
    }
}

// OpenLDAP on loopback, with a certificate for "localhost".
class Directory : public Exchange {
protected:
    void SetUp() override {
        using namespace net::testing;
        MAILER_NEEDS_SERVER("slapd");
        // The server's account cannot enter the test's own folder.
        std::string name = fs::temp_directory_path() / "velora-slapd-XXXXXX";
        folder_ = mkdtemp(name.data());
        const Identity identity = authority_.Issue({"localhost"});
        std::ofstream(folder_ / "server.pem") << identity.certificate << identity.key;
        std::ofstream config(folder_ / "slapd.conf"), data(folder_ / "data.ldif");
        for (const char* schema : {"core", "cosine", "inetorgperson"})
            config << std::ifstream(UnpackedServer("slapd") / "etc/ldap/schema" /
                                    (std::string(schema) + ".schema"))
                          .rdbuf();
        config << ReplaceAll(
                      "\nmodulepath /usr/lib/ldap\nmoduleload back_mdb\nTLSCertificateFile @/server.pem\n"
                      "TLSCertificateKeyFile @/server.pem\ndatabase mdb\nsuffix dc=test\nrootdn "
                      "cn=admin,dc=test\n"
                      "rootpw secret\ndirectory @\n",
                      "@", folder_.string())
               << std::flush;
        data << "dn: dc=test\nobjectClass: domain\ndc: test\n\ndn: ou=People,dc=test\nobjectClass: "
                "organizationalUnit\nou: People\n";
        for (const std::string person : {"Ann Smith", "Zoë Smithson", "Bob Jones"})
            data << "\ndn: cn=" << person << ",ou=People,dc=test\nobjectClass: inetOrgPerson\ncn: " << person
                 << "\nsn: " << person.substr(person.find(' ') + 1) << "\nmail: " << person[0]
                 << "@x.org\nmail: second@x.org\npostalAddress: Weg 1$10115 Berlin\nuserCertificate;binary:: "
                 << crypto::Base64(DerOf(identity.certificate)) << "\n";
        data << "\ndn: cn=Team,dc=test\nobjectClass: groupOfNames\ncn: Team\nmember: cn=Zoë "
                "Smithson,ou=People,dc=test\n"
             << std::flush;
        GiveToServerAccount(folder_);

        const std::string file = folder_ / "slapd.conf";
        ASSERT_EQ(
            ServerProcess("slapd", {"/usr/sbin/slapd", "-T", "add", "-f", file, "-l", folder_ / "data.ldif"},
                          Log())
                .Wait(),
            0)
            << *plain_.Read(Log());
        settings_.port = FreePort();
        tlsPort_ = FreePort();
        const std::string urls = Url() + " ldaps://127.0.0.1:" + std::to_string(tlsPort_);
        server_.emplace("slapd",
                        std::vector<std::string>{"/usr/sbin/slapd", "-d", "stats", "-f", file, "-h", urls},
                        Log());
        server_->WaitForPort(tlsPort_);
    }
    void TearDown() override {
        server_.reset();
        if (!folder_.empty()) fs::remove_all(folder_);
    }
    fs::path Log() const { return folder_ / "slapd.log"; }
    std::string Url() const { return "ldap://127.0.0.1:" + std::to_string(settings_.port); }
    Result<DirectoryHits> Search(std::string_view text) {
        return SearchDirectory(settings_, ContactSearch::ForText(text), {.authorityFile = authority_.File()},
                               {});
    }

    net::testing::TestAuthority authority_;
    fs::path folder_;
    std::optional<net::testing::ServerProcess> server_;
    DirectorySettings settings_{.host = "localhost", .base = "dc=test"};
    std::uint16_t tlsPort_ = 0;
};

TEST_F(Directory, FindsWhatLdapsearchFinds) {
    const std::tuple<std::string, std::string, std::size_t> cases[] = {{"smith", "(cn=*smith*)", 2},
                                                                       {"zoë", "(cn=*zoë*)", 1},
                                                                       {"b@x", "(mail=*b@x*)", 1},
                                                                       {"*)(", "(cn=none)", 0},
                                                                       {"", "(objectClass=*)", 3}};
    for (const auto& [text, filter, count] : cases) {
        const BookPtr book = NewBook();
        EXPECT_EQ(Ldif(book, OutputOf("ldapsearch -x -H " + Url() + " -b dc=test '" + filter + "'")).failed,
                  0);
        const auto hits = Search(text);
        ASSERT_TRUE(hits) << hits.error().text;
        ASSERT_EQ(hits->contacts.size(), count) << text;
        ASSERT_EQ(ContactsOf(book).size(), count) << text;
        for (std::size_t i = 0; i < count; ++i) {
            EXPECT_TRUE(hits->contacts[i].IsSameContent(*ContactsOf(book)[i].item));
            EXPECT_EQ(hits->contacts[i].Text(Field::WorkStreet), "Weg 1\r\n10115 Berlin");
            EXPECT_NE(hits->contacts[i].GetDefaultAddress(), "second@x.org");
            EXPECT_TRUE(hits->contacts[i].HasCertificate() && ContactsOf(book)[i]->HasCertificate());
        }
        EXPECT_FALSE(hits->hasMore);
        if (text.empty()) {
            EXPECT_EQ(ContactsOf(book)[1].GetField(Field::Groups), "Team");
        }
    }
    settings_.resultLimit = 1;
    const auto limited = Search("smith");
    ASSERT_TRUE(limited);
    EXPECT_EQ(limited->contacts.size(), 1);
    EXPECT_TRUE(limited->hasMore);
}

TEST_F(Directory, ChecksTheCertificateBeforeThePassword) {
    settings_.login = true;
    settings_.user = "cn=admin,dc=test";
    for (const DirectorySecurity security :
         {DirectorySecurity::Plain, DirectorySecurity::StartTls, DirectorySecurity::Tls}) {
        settings_.security = security;
        if (security == DirectorySecurity::Tls) settings_.port = tlsPort_;
        fs::resize_file(Log(), 0);
        settings_.password = "secret";
        settings_.host = "127.0.0.1";
        EXPECT_FALSE(Search("ann")) << "wrong host";
        settings_.host = "localhost";
        EXPECT_FALSE(SearchDirectory(settings_, {}, {}, {})) << "unknown authority";
        EXPECT_THAT(*plain_.Read(Log()), testing::Not(HasSubstr(" BIND ")));
        EXPECT_TRUE(Search("ann"));
        EXPECT_THAT(*plain_.Read(Log()), HasSubstr(" BIND "));
        settings_.password = "wrong";
        EXPECT_EQ(Search("ann").error().kind, ErrorKind::Refused);
    }
}

}
}
