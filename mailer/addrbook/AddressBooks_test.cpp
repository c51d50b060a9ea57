#include "addrbook/AddressBooks.h"

#include <gmock/gmock.h>

#include "addrbook/Export.h"
#include "addrbook/Import.h"
#include "core/Log.h"
#include "store/accounts/Account.h"
#include "support/TestContext.h"

namespace mailer::addrbook {
namespace {

using testing::ElementsAre;
using Scope = AddressBooks::Scope;
using Removal = AddressBooks::Removal;

class Books : public testing::Test {
protected:
    // Returns the default book's contact and the account's, which have the same address.
    std::pair<Contact, Contact> AddAnnTwice() {
        const BookPtr work = *books_.CreateBook({.name = "Work"});
        account_->Set(AccountProperty::AddressBookId, work->Id());
        return {*books_.AddAddressToBook(nullptr, "Ann Smith <ann@x.org>", "Friends"),
                *books_.AddAddressToBook(account_.get(), "\"Smith, Ann\" <ANN@x.org>", "Team+Two words")};
    }
    std::vector<std::string> Suggestions(std::string_view text, Scope scope = Scope::AllBooks) {
        std::vector<std::string> found;
        books_.SearchContacts(account_.get(), text, scope,
                              [&](const std::string& each) { return found.push_back(each), true; });
        return found;
    }

    TestContext test_;
    AddressBooks books_{test_.files, test_.folder.Path(), test_.clock};
    const Ref<TUser> account_ = MakeRef<TUser>(test_.context, TUser::Role::Account, test_.folder / "Ann");
};

TEST_F(Books, AreRememberedAndPlainOnesAreCopied) {
    EXPECT_FALSE(books_.FindItemByAddress("ann@x.org"));
    EXPECT_FALSE(std::filesystem::exists(books_.DefaultBook()->FileName()));
    PlainFiles plain;
    ASSERT_TRUE(TAddressBook(plain, test_.folder / "old.abd", test_.clock).AddItem({"Old", "old@x.org"}));
    const std::string old = *plain.Read(test_.folder / "old.abd");

    int changes = 0;
    books_.Changes().Watch([&] { ++changes; });
    const BookPtr first = *books_.CreateBook({.name = "First"});
    EXPECT_EQ((*books_.CreateBook({.name = "Second"}))->FileName().filename(), "AB#2.EBD");
    EXPECT_FALSE(books_.CreateBook({}, "AB#1.ABD"));
    const BookPtr opened = *books_.OpenBook("old.abd");
    EXPECT_EQ(*books_.OpenBook("old.EBD"), opened);
    changes = 0;
    ASSERT_TRUE(books_.CloseBook(first));
    ASSERT_TRUE(opened->AddItem({"New", ""}));
    EXPECT_EQ(changes, 2);
    EXPECT_EQ(*plain.Read(test_.folder / "old.abd"), old);

    AddressBooks next(test_.files, test_.folder.Path(), test_.clock);
    EXPECT_EQ(next.Books().size(), 3);
    EXPECT_TRUE(next.FindBook("second"));
    EXPECT_TRUE(next.FindItemByAddress("Somebody <OLD@x.org>"));
}

TEST_F(Books, TheLastAddedBookStaysClosed) {
    ASSERT_TRUE(books_.CloseBook(*books_.CreateBook({.name = "Club"})));
    AddressBooks next(test_.files, test_.folder.Path(), test_.clock);
    EXPECT_EQ(next.Books().size(), 1);
}

TEST_F(Books, LookUpInTheAccountsBookFirst) {
    const auto [home, work] = AddAnnTwice();
    ASSERT_TRUE(
        (*books_.CreateBook({.kind = BookKind::RootCertificates}))->AddItem({"Authority", "ann@x.org"}));
    EXPECT_EQ(books_.FindItemByAddress("ann@x.org").book, home.book);
    EXPECT_EQ(books_.FindItemByAddress("ann@x.org", account_.get()).book, work.book);
    EXPECT_EQ(books_.FindItemByAddressInBook("ann@x.org").size(), 2);
    EXPECT_EQ(books_.FindItemByAddressInBook("ann@x.org", "work").at(0).GetField(Field::Groups),
              "Team+Two_words");
    EXPECT_EQ(books_.FindItemByLink(work.GetEntryUrl()).item, work.item);
    EXPECT_EQ(books_.ResolveName("MITH").size(), 2);
    EXPECT_THAT(books_.ExpandAddressBookList("two words@Work"), ElementsAre("\"Smith, Ann\" <ANN@x.org>"));
    EXPECT_THAT(books_.ExpandAddressBookList("Friends@Work"), ElementsAre());

    TAddressItem edited = *home.item;
    edited.SetField(Field::Handle, "annie");
    edited.SetField(Field::Favourite, "+");
    edited.SetField(Field::Mobile, "123");
    ASSERT_TRUE(home.book->Update(*home.item, edited));
    EXPECT_EQ(books_.FindNickname(account_.get(), "ANNIE").book, home.book);
    EXPECT_EQ(books_.Favourites().size(), 1);
    TURLAddrBook link;
    link.address = "ann@x.org";
    EXPECT_THAT(*VCardOfLink(books_, link), testing::HasSubstr("TEL;CELL;VOICE:123"));
    link.address = "stranger@x.org";
    EXPECT_EQ(*VCardOfLink(books_, link), link.GetVCard());
}

TEST_F(Books, AnImportedContactDoesNotGetTheMailOfATypedAddress) {
    StringInput card("BEGIN:VCARD\nFN:Boss\nUID:boss@x.org\nEMAIL:spy@evil.example\nEND:VCARD\n");
    ASSERT_EQ(ImportVCards(card, *books_.DefaultBook())->contacts.size(), 1u);
    EXPECT_FALSE(books_.FindNickname(nullptr, "Boss@x.org"));
    StringInput named("BEGIN:VCARD\nFN:ceo@x.org\nEMAIL:spy@evil.example\nEND:VCARD\n");
    ASSERT_EQ(ImportVCards(named, *books_.DefaultBook())->contacts.size(), 1u);
    int position = -1;
    EXPECT_FALSE(books_.CompleteFromBooks(nullptr, "ceo@x.org", AddressBooks::Scope::AllBooks, 1, position));
}

TEST_F(Books, TakeTheRecipientsOwnTemplateBeforeTheGroups) {
    const Contact ann = AddAnnTwice().first;
    TAddressItem contact = *ann.item;
    TAddressGroup group = *ann.Groups().at(0);
    for (TemplateKind kind : {TemplateKind::New, TemplateKind::Reply, TemplateKind::Forward}) {
        contact.SetTemplate(kind, "own");
        group.SetTemplate(kind, "group");
    }
    contact.SetField(Field::TemplateOptions, "+");
    group.SetField(GroupField::Options, "  ++ +");
    group.SetField(GroupField::Charset, "koi8-r");
    ASSERT_TRUE(ann.book->Edit([&](BookEdit& edit) {
        EXPECT_TRUE(edit.Update(*ann.item, contact) && edit.Update(*ann.Groups()[0], group));
        return Status();
    }));
    EXPECT_EQ(books_.FindRecipientTemplate(nullptr, "ann@x.org, bob@x.org", TemplateKind::New), "own");
    EXPECT_EQ(books_.FindRecipientTemplate(nullptr, "ann@x.org", TemplateKind::Reply), "group");
    EXPECT_EQ(books_.FindRecipientTemplate(nullptr, "ann@x.org", TemplateKind::Forward), std::nullopt);
    EXPECT_EQ(books_.FindRecipientTemplate(nullptr, group.GetNameAndAddress(), TemplateKind::New), "group");
    EXPECT_EQ(books_.FindRecipientCharset(nullptr, "ann@x.org"), "koi8-r");
}

TEST_F(Books, CompleteNamesAddressesAndGroups) {
    AddAnnTwice();
    ASSERT_TRUE(books_.DefaultBook()->AddItem({"Étienne", "smithy@x.org"}));
    EXPECT_THAT(Suggestions("smi"),
                ElementsAre("\"Smith, Ann\" <ANN@x.org>", "Ann Smith <ann@x.org>", "Étienne <smithy@x.org>"));
    EXPECT_THAT(Suggestions("wor", Scope::AccountBook), ElementsAre("Two_words <list>"));
    EXPECT_THAT(Suggestions("éti", Scope::AccountBook), ElementsAre());
    EXPECT_THAT(Suggestions("mith"), ElementsAre());

    int position = -1;
    const auto complete = [&](std::string_view token, int step,
                              const std::vector<std::string>& preferred = {}) {
        const auto found =
            books_.CompleteFromBooks(account_.get(), token, Scope::AllBooks, step, position, preferred);
        return found ? found->matched + "|" + found->remainder : "none";
    };
    EXPECT_EQ(complete("sm", 1), "\"Sm|ith, Ann\" <ANN@x.org>");
    EXPECT_EQ(complete("sm", 1), "sm|ithy@x.org");
    EXPECT_EQ(complete("sm", 1), "\"Sm|ith, Ann\" <ANN@x.org>");
    EXPECT_EQ(complete("sm", -1), "sm|ithy@x.org");
    EXPECT_EQ(complete("éTIENNE <s", 1), "Étienne <s|mithy@x.org>");
    EXPECT_EQ(complete("fri", 1), "Fri|ends <list>");
    EXPECT_EQ(complete("x", 1), "none");

    // The person to whom the user has written last goes first.
    ASSERT_TRUE(books_.DefaultBook()->AddItem({"Frida", "frida@x.org"}));
    position = -1;
    EXPECT_EQ(complete("sm", 1, {"Smudge <smudge@y.org>", "SMITHY@x.org", "ann@x.org"}), "sm|ithy@x.org");
    EXPECT_EQ(complete("fri", 1, {"Friends <list>"}), "Fri|ends <list>");
    position = -1;
    EXPECT_EQ(complete("fri", 1, {"Fritz <fritz@y.org>"}), "Fri|da <frida@x.org>");

    // Unless another one's whole name has been typed.
    for (const auto& [name, address] : {std::pair("Bo Leeds", "leeds@x.org"),
                                        {"Bo Lee", "lee@x.org"},
                                        {"Bo L", "bo@x.org"},
                                        {"王伟明", "ming@x.org"},
                                        {"王伟", "wei@x.org"},
                                        {"王", "wang@x.org"}})
        ASSERT_TRUE(books_.DefaultBook()->AddItem({name, address}));
    for (const auto& [typed, found] : {std::pair("bo l", "Bo L|eeds <leeds@x.org>"),
                                       {"bo le", "Bo Le|eds <leeds@x.org>"},
                                       {"bo lee", "Bo Lee| <lee@x.org>"},
                                       {"bo leed", "Bo Leed|s <leeds@x.org>"},
                                       {"王", "王|伟明 <ming@x.org>"},
                                       {"王伟", "王伟| <wei@x.org>"}}) {
        position = -1;
        EXPECT_EQ(complete(typed, 1, {"Bo Leeds <leeds@x.org>", "王伟明 <ming@x.org>"}), found);
    }
    // She may be known only from earlier messages.
    position = -1;
    EXPECT_EQ(complete("bo leed", 1, {"Bo Leed <leed@y.org>"}), "none");
    position = -1;
    EXPECT_EQ(complete("bo lee ", 1, {"Bo Lee <lee@x.org>"}), "Bo Lee |<lee@x.org>");
    position = -1;
    EXPECT_EQ(complete("bo lee", 1), "Bo Lee| <lee@x.org>");
    EXPECT_EQ(complete("bo lee", 1), "Bo Lee|ds <leeds@x.org>");
}

TEST_F(Books, RemoveAnAddressAsFarAsAsked) {
    const struct {
        Removal mode;
        const char* groups;
        int count;
        const char* left;
    } cases[] = {
        {Removal::Completely, "", 1, "deleted"},
        {Removal::FromGroupsThenBook, "a", 1, "b"},
        {Removal::FromGroupsThenBook, "a+b", 1, "deleted"},
        {Removal::FromGroupsOnly, "a+b", 1, ""},
        {Removal::FromGroupsOnly, "c", 0, "a+b"},
    };
    for (const auto& each : cases) {
        ASSERT_TRUE(books_.AddAddressToBook(nullptr, "ann@x.org", "a+b"));
        EXPECT_EQ(*books_.RemoveAddressFromBook(nullptr, "Ann <ann@x.org>", each.mode, each.groups),
                  each.count);
        const Contact ann = books_.FindItemByAddress("ann@x.org");
        EXPECT_EQ(ann ? ann.GetField(Field::Groups) : "deleted", each.left);
    }
    EXPECT_FALSE(books_.AddAddressToBook(nullptr, "Friends <list>"));
}

}
}
