#include "ui/shell/AddressWindows.h"

#include <gmock/gmock.h>

#include <QClipboard>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QWheelEvent>
#include <fstream>

#include "addrbook/ContactSearch.h"
#include "addrbook/formats/Csv.h"
#include "addrbook/history/MailHistory.h"
#include "addrbook/ui/contacts/AddrWindow.h"
#include "addrbook/ui/contacts/BookFiles.h"
#include "addrbook/ui/contacts/ContactGrid.h"
#include "addrbook/ui/contacts/ContactPage.h"
#include "addrbook/ui/contacts/EntryEditor.h"
#include "addrbook/ui/contacts/MassAdder.h"
#include "addrbook/ui/contacts/MassMailer.h"
#include "addrbook/ui/history/HistoryScanner.h"
#include "editor/MsgEditor.h"
#include "store/config/InputHistory.h"
#include "store/folders/MailStore.h"
#include "support/CheckCommands.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "support/WaitUntil.h"
#include "templates/ui/TemplateFrame.h"
#include "ui/dialogs/ProgressForm.h"
#include "ui/shell/FeatureList.h"
#include "ui/shell/OpenLink.h"
#include "ui/tree/XTreeView.h"

namespace mailer::addrbook {
namespace {

namespace fs = std::filesystem;
using ::testing::HasSubstr;
using ::testing::Not;

class AddressWindows : public ::testing::Test {
protected:
    static void Press(QWidget& window, const char* button) {
        window.findChild<QPushButton*>(button)->click();
    }
    static void Answer(const char* caption) {
        WhenOpen([caption](QWidget& box) {
            for (QPushButton* button : box.findChildren<QPushButton*>())
                if (button->text().remove(u'&') == caption) return button->click();
        });
    }

    const TestFolder home_;
    Program program_{home_};
    Services& services_ = program_.Run().GetServices();
    BookContext& context_ = *services_.interfaces.Find<BookContext>();
    const BookPtr book_ = context_.books.DefaultBook();
};

TEST_F(AddressWindows, TheWindowCarriesOutAllItsCommands) {
    const TAddrWindow window(context_);
    const TPropertyCollection& commands = window.Commands();
    EXPECT_THAT(CheckCommands(commands.Manager(), commands.Id(), commands.HandledCommands()),
                ::testing::IsEmpty());
}

TEST_F(AddressWindows, ANewAddressBecomesTheLatestRecipientInPlaceOfTheOldOne) {
    const Ref<TUser> account = *services_.store.AddAccount("Ann");
    const auto history = services_.store.History(*account);
    for (const char* sent : {"Bob Cox <bob@old.test>, carl@x.org", "dora@x.org"})
        history->AddEntry("TO History", sent);
    const ContactPtr bob = *book_->AddItem(TAddressItem("Bob Cox", "bob@old.test"));
    TAddressEditor editor(context_, nullptr);
    editor.LoadEntry(*bob, book_);
    editor.show();
    WindowHand(editor).Type("eMail", "bob@new.test");
    Press(editor, "bOK");
    EXPECT_EQ(history->GetHistory("TO History").front(), "Bob Cox <bob@new.test>");

    // The same holds in the list.
    TAddrWindow window(context_);
    auto& grid = static_cast<TAddressBookGrid&>(*window.findChild<TXTreeView*>("Grid"));
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    ASSERT_TRUE(grid.SelectEntry(book_, bob->id));
    grid.setFocus();
    for (const Qt::Key key : {Qt::Key_F2, Qt::Key_Tab}) QTest::keyClick(window.windowHandle(), key);
    auto& cell = *grid.findChild<QLineEdit*>("cellEditor");
    ASSERT_EQ(cell.text(), "bob@new.test");
    cell.setText("bob@newest.test");
    QTest::keyClick(window.windowHandle(), Qt::Key_Return);
    EXPECT_EQ(history->GetHistory("TO History").front(), "Bob Cox <bob@newest.test>");

    // An address that the contact keeps stays first if it was used last.
    history->AddEntry("TO History", "eve@home.test");
    history->AddEntry("TO History", "eve@work.test");
    TAddressItem before("Eve", "eve@home.test"), after("Eve", "eve@new.test");
    for (TAddressItem* eve : {&before, &after}) eve->AddAddress("eve@work.test");
    context_.RenewRecentRecipients(before, after);
    EXPECT_EQ(history->GetHistory("TO History").front(), "eve@work.test");
}

TEST_F(AddressWindows, AnEditedCellStepsThroughTheAddressesOfTheContact) {
    TAddressItem ann("Ann Lee", "ann@x.org");
    ann.AddAddress("ann@home.test");
    TAddressBookGrid grid;
    grid.SetEntries({Contact{book_, *book_->AddItem(ann)}});
    grid.show();
    grid.setFocus();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&grid));
    const auto press = [&](Qt::Key key, Qt::KeyboardModifiers keys = {}) {
        QTest::keyClick(grid.windowHandle(), key, keys);
    };
    press(Qt::Key_F2);
    press(Qt::Key_Tab);
    auto& cell = *grid.findChild<QLineEdit*>("cellEditor");
    ASSERT_EQ(cell.text(), "ann@x.org");
    press(Qt::Key_Space);
    EXPECT_EQ(cell.text(), "ann@home.test");
    press(Qt::Key_Return, Qt::ControlModifier);
    EXPECT_EQ(cell.text(), "ann@x.org");
    press(Qt::Key_Enter, Qt::ControlModifier | Qt::KeypadModifier);
    EXPECT_EQ(cell.text(), "ann@home.test");
    QTest::mouseDClick(&cell, Qt::LeftButton);
    EXPECT_EQ(cell.text(), "ann@x.org");
    cell.undo();
    EXPECT_EQ(cell.text(), "ann@home.test");
    press(Qt::Key_Space);
    EXPECT_EQ(cell.text(), "ann@x.org");
    for (const char* typed : {"ann@new.test", "ann@x.org"}) {
        cell.selectAll();
        QTest::keyClicks(&cell, typed);
        press(Qt::Key_Space);
        EXPECT_EQ(cell.text(), QLatin1String(typed) + ' ');
    }
}

TEST_F(AddressWindows, TheEditorStaysOpenUntilTheContactIsStored) {
    TAddressItem ann;
    ann.SetFullName("Ann Lee");
    ann.SetField(Field::Birthday, "in spring");
    ann.photo.pending = "not a picture";
    const EntryId id = (*book_->AddItem(ann))->id;
    TAddressEditor editor(context_, nullptr);
    editor.LoadEntry(*book_->Contents()->FindItem(id), book_);
    editor.show();
    WindowHand(editor).Type("eMail", " ann@x.org, ann@home.test ");

    const fs::path lock = book_->FileName().string() + ".lock";
    fs::remove(lock);
    fs::create_directory(lock);
    Answer("OK");
    Press(editor, "bOK");
    EXPECT_TRUE(editor.isVisible());
    fs::remove(lock);
    Press(editor, "bOK");
    EXPECT_FALSE(editor.isVisible());
    EXPECT_THAT(editor.Stored()->Addresses(), ::testing::ElementsAre("ann@x.org", "ann@home.test"));
    EXPECT_EQ(editor.Stored()->Text(Field::Birthday), "in spring");
    EXPECT_EQ(*book_->GetPhoto(id), "not a picture");
}

TEST_F(AddressWindows, TheNameOfANewContactFollowsTheCorrectedParts) {
    for (const auto& [name, first, last, expected] : {std::tuple("kim.lee", "Kim", "Lee", "Kim Lee"),
                                                      {"Smith, Anna", "Anne", "Smith", "Smith, Anne"},
                                                      {"李小明", "小明", "李", "李小明"}}) {
        TAddressEditor editor(context_, nullptr);
        editor.LoadNew(name, "kim.lee@x.org", book_);
        editor.show();
        auto *firstName = editor.findChild<QLineEdit*>("eFirstName"),
             *lastName = editor.findChild<QLineEdit*>("eLastName");
        firstName->clear();
        lastName->clear();
        EXPECT_EQ(editor.findChild<QLineEdit*>("ePresent")->text(), name);
        firstName->setText(first);
        lastName->setText(last);
        Press(editor, "bOK");
        EXPECT_EQ(editor.Stored()->DisplayName(), expected);
    }
}

TEST_F(AddressWindows, ALinkOpensItsContactOrOffersToAddIt) {
    TAddressItem ann;
    ann.AddAddress("ann@x.org");
    const std::string link = Contact{book_, *book_->AddItem(ann)}.GetEntryUrl();
    WhenOpen([](QWidget& editor) {
        EXPECT_EQ(editor.findChild<QPlainTextEdit*>("eMail")->toPlainText(), "ann@x.org");
        editor.close();
    });
    OpenLink(services_, link, nullptr);
    WhenOpen([](QWidget& offer) {
        Press(offer, "bAdd");
        offer.close();
    });
    OpenLink(services_, "kvaddr:bob@x.org?name=Bob", nullptr);
    EXPECT_TRUE(context_.books.FindItemByAddress("bob@x.org"));
}

TEST_F(AddressWindows, ExitAsksAboutAnUnsavedContact) {
    TAddressEditor editor(context_, nullptr);
    editor.LoadNew("Ann", "ann@x.org", book_);
    editor.show();
    EXPECT_TRUE(services_.features.PrepareExit(true));
    WindowHand(editor).Type("eHandle", "annie");
    for (const std::string_view answer : {"Cancel", "No", "Yes"}) {
        Answer(answer.data());
        EXPECT_EQ(services_.features.PrepareExit(true), answer != "Cancel");
        EXPECT_EQ(bool(editor.Stored()), answer == "Yes");
        if (answer != "No") continue;
        services_.features.PrepareExit(false);
        EXPECT_FALSE(editor.Stored());
    }
    EXPECT_TRUE(services_.features.PrepareExit(true));
}

TEST_F(AddressWindows, TheEndOfTheSessionKeepsAnUnsavedContact) {
    TAddressItem bob;
    bob.SetField(Field::Handle, "b");
    ASSERT_TRUE(book_->AddItem(bob));
    TAddressEditor editor(context_, nullptr);
    editor.LoadNew("Ann", "ann@x.org", book_);
    editor.show();
    WindowHand(editor).Type("eHandle", "b"); // It is taken.
    for (int call = 0; call < 2; ++call) services_.features.PrepareExit(false);
    EXPECT_EQ(book_->Contents()->FindByAddress("ann@x.org").size(), 1u);
}

TEST_F(AddressWindows, AMovedContactKeepsItsPhotoAndLeavesACopyThatIsNotFound) {
    TAddressItem ann;
    ann.AddAddress("ann@x.org");
    ann.photo.pending = "photo";
    const BookPtr work = *context_.books.CreateBook({.name = "Work"});
    TAddressEditor editor(context_, nullptr);
    editor.LoadEntry(**book_->AddItem(ann), book_);
    editor.show();
    editor.findChild<QComboBox*>("cbABook")->setCurrentText("Work");
    Answer("Yes");
    Press(editor, "bOK");
    const std::vector<Contact> found = context_.books.FindItemByAddressInBook("ann@x.org");
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(*work->GetPhoto(found[0]->id), "photo");
    EXPECT_EQ(context_.books.FindBook("Deleted items")->Contents()->Contacts().size(), 1u);
}

TEST_F(AddressWindows, AddingToAnotherBookKeepsTheGroupsOfAContactThere) {
    TAddressItem ann;
    ann.AddAddress("ann@x.org");
    ASSERT_TRUE(book_->AddItem(ann));
    const BookPtr work = *context_.books.CreateBook({.name = "Work"});
    ASSERT_TRUE(work->Edit([&](BookEdit& edit) -> Status {
        (void)edit.CreateGroup("Friends");
        edit.SetGroupsText(*edit.AddItem(ann), "Friends");
        return {};
    }));
    TABMassAdder dialog(context_, nullptr, {{"Ann", "ann@x.org"}, {"Bob", "bob@x.org"}}, book_);
    dialog.show();
    dialog.findChild<TXTreeView*>("xtList")->Nodes().SelectAll();
    for (QAction* choice : dialog.findChild<QMenu*>("mBooks")->actions())
        if (choice->text() == "Work") choice->trigger();
    Press(dialog, "bSelectAll");
    Press(dialog, "bOK");
    const std::vector<Contact> found = context_.books.FindItemByAddressInBook("ann@x.org", "Work");
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].GetField(Field::Groups), "Friends");
    const std::vector<Contact> bob = context_.books.FindItemByAddressInBook("bob@x.org", "Work");
    ASSERT_EQ(bob.size(), 1u);

    // The display name follows a later correction.
    TAddressEditor editor(context_, nullptr);
    editor.LoadEntry(*bob[0].item, bob[0].book);
    editor.findChild<QLineEdit*>("eFirstName")->setText("Rob");
    EXPECT_EQ(editor.findChild<QLineEdit*>("ePresent")->text(), "Rob");
}

TEST_F(AddressWindows, ThePickerAddsAGroupByKeyboardAndCancelChangesNothing) {
    ASSERT_TRUE(context_.books.AddAddressToBook(nullptr, "Bob <bob@x.org>", "Friends"));
    std::string lists[] = {"dora@x.org", "", ""};
    for (const Qt::Key last : {Qt::Key_Escape, Qt::Key_Return}) {
        WhenOpen([last](QWidget& picker) {
            auto* search = picker.findChild<QLineEdit*>("eSearch");
            QTest::keyClicks(search, "fri");
            QTest::keyClick(search, Qt::Key_Return);
            QTest::keyClick(search, last);
        });
        const bool isPicked =
            services_.interfaces.Find<AddressPicker>()->SelectAddresses(nullptr, nullptr, lists);
        EXPECT_EQ(lists[0], isPicked ? "dora@x.org, Friends <list>" : "dora@x.org");
        EXPECT_EQ(isPicked, last == Qt::Key_Return);
    }
}

TEST_F(AddressWindows, ThePickerTakesTheAddressThatIsTyped) {
    TAddressItem bob("Bob", "bob@office.org");
    bob.AddAddress("bob@home.org");
    ASSERT_TRUE(context_.books.DefaultBook()->AddItem(bob));
    for (const auto& [typed, to] :
         {std::pair("bob", "Bob <bob@office.org>"), {"bob@h", "Bob <bob@home.org>"}}) {
        std::string lists[] = {""};
        WhenOpen([typed](QWidget& picker) {
            auto* search = picker.findChild<QLineEdit*>("eSearch");
            QTest::keyClicks(search, typed);
            for (int i = 0; i < 2; ++i) QTest::keyClick(search, Qt::Key_Return);
        });
        EXPECT_TRUE(services_.interfaces.Find<AddressPicker>()->SelectAddresses(nullptr, nullptr, lists));
        EXPECT_EQ(lists[0], to);
    }
}

// Another program or a planned event may open them while a progress window is in front, which closes by
// itself.
TEST_F(AddressWindows, DialogsCloseWithTheProgressWindowInFront) {
    auto& contacts = services_.interfaces.Get<ContactWindows>();
    std::string lists[] = {"dora@x.org"};
    const std::function<void(QWidget*)> open[] = {
        [&](QWidget* owner) {
            EXPECT_FALSE(services_.interfaces.Get<AddressPicker>().SelectAddresses(owner, nullptr, lists));
        },
        [&](QWidget* owner) {
            contacts.ShowVCards(owner, "a.vcf", "BEGIN:VCARD\r\nVERSION:3.0\r\nFN:Ann\r\nEND:VCARD\r\n");
        }};
    for (const auto& each : open) {
        TProgressForm* work = CreateProgressForm(nullptr, "work", {}, 0);
        WhenOpen([work](QWidget&) { work->Finish(); });
        each(work);
    }
}

TEST_F(AddressWindows, WritingToAGroupAddressesTheGroup) {
    ASSERT_TRUE(context_.books.AddAddressToBook(nullptr, "Bob <bob@x.org>", "Friends"));
    services_.selection.SelectFolder(services_.store.Folders(**services_.store.AddAccount("Ann")).Inbox());
    TAddrWindow window(context_);
    QWidget* tree = window.findChild<QWidget*>("xtBooks");
    window.show();
    tree->setFocus();
    QTest::keyClick(tree, Qt::Key_End);
    static_cast<TXTreeView*>(tree)->FocusItemNow();
    window.Commands().FindProperty("WriteTo"_id)->Fire();
    std::vector<std::string> recipients;
    for (QWidget* each : QApplication::topLevelWidgets())
        if (const auto* opened = dynamic_cast<editor::TMsgEditor*>(each))
            recipients.emplace_back(opened->GetDraft().Get("To"));
    EXPECT_THAT(recipients, ::testing::ElementsAre("Friends <list>"));
}

TEST_F(AddressWindows, MassMailingNamesThoseWhoGetNoMessage) {
    for (const auto& [name, address] : {std::pair("Ann", "ann@x.org"),
                                        {"ann", "Ann@x.org"},
                                        {"Bob", "bob.x.org"},
                                        {"Eve", ""},
                                        {"Tom", "Ann@x.org"}})
        ASSERT_TRUE(book_->AddItem(TAddressItem(name, address)));
    TAddrWindow window(context_);
    window.show();
    window.findChild<TXTreeView*>("Grid")->Nodes().SelectAll();
    QString said;
    WhenOpen("MassMailer", [&](QWidget& mailer) {
        said = mailer.findChild<QLabel*>("lCount")->text();
        mailer.close();
    });
    window.Commands().FindProperty("MassMailing"_id)->Fire();
    EXPECT_THAT(said.toStdString(), ::testing::EndsWith("address of their own: Bob, Eve, Tom"));
}

TEST_F(AddressWindows, ContactsAreCopiedAndPasted) {
    TAddressItem ann;
    ann.SetFullName("Änn Lee");
    ann.AddAddress("ann@x.org");
    ann.SetField(Field::Notes, "one\r\ntwo");
    CopyToClipboard(nullptr, {{book_, *book_->AddItem(ann)}});
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "Änn Lee <ann@x.org>");
    EXPECT_THAT(QGuiApplication::clipboard()->mimeData()->data("text/x-ldif").toStdString(),
                HasSubstr("mail: ann@x.org"));
    const BookPtr other = *context_.books.CreateBook({});
    const EntryId team = (*other->CreateGroup("Team"))->id;
    PasteFromClipboard(nullptr, other, team);
    const std::vector<Contact> pasted = ContactsOf(other, team);
    ASSERT_EQ(pasted.size(), 1u);
    EXPECT_EQ(pasted[0]->Text(Field::Notes), "one\r\ntwo");
    QGuiApplication::clipboard()->setText("ann@x.org");
    Answer("OK");
    PasteFromClipboard(nullptr, other, kNoEntry);
    EXPECT_EQ(ContactsOf(other).size(), 1u);
}

TEST_F(AddressWindows, MassMailingWritesToEachPersonOnce) {
    const Ref<TUser> account = *services_.store.AddAccount("Bob");
    account->Set(AccountProperty::FromAddress, "bob@x.org");
    auto quick = std::make_unique<TQTemplate>();
    quick->Set(TQTemplate::kHandle, "news");
    quick->Set(TQTemplate::kForNew, true);
    quick->Set(TQTemplate::kText, "Dear %TOFNAME,\r\nold text");
    ASSERT_TRUE(services_.store.QuickTemplates(*account).Add(std::move(quick)));
    for (const char* friendly : {"Ann Lee <ann@x.org>", "\"%CLIPBOARD Moss\" <eve@x.org>"})
        ASSERT_TRUE(context_.books.AddAddressToBook(nullptr, friendly, "Friends"));
    QGuiApplication::clipboard()->setText("SECRET");

    const Ref<TUser> other = *services_.store.AddAccount("Zoe");
    other->Set(AccountProperty::FromAddress, "zoe@x.org");
    TMassMailer mailer(context_, nullptr, {"ANN@x.org", "Friends <list>", "nobody"});
    mailer.show();
    auto& accounts = *mailer.findChild<QComboBox*>("cbUser");
    accounts.setCurrentText("Bob");
    QWheelEvent turn({4, 4}, accounts.mapToGlobal(QPoint(4, 4)), {}, {0, -120}, {}, {}, Qt::NoScrollPhase,
                     false);
    QApplication::sendEvent(&accounts, &turn);
    EXPECT_EQ(accounts.currentText(), "Bob");
    EXPECT_EQ(mailer.findChild<QListWidget*>("lvPersons")->count(), 2);
    WhenOpen([](QWidget& editor) {
        editor.findChild<templates::TFr_Template*>()->SetText("%ACCOUNT=Zoe Dear %TONAME,\r\nnews");
        Press(editor, "bOK");
    });
    Press(mailer, "bEditTpl");
    EXPECT_THAT(mailer.findChild<QPlainTextEdit*>("ePreview")->toPlainText().toStdString(),
                ::testing::AllOf(HasSubstr("From: zoe@x.org\n"), HasSubstr("news")));
    WindowHand(mailer).Type("eSubject", "100%CLIPBOARD");
    WhenOpen("ConfirmationDlg", [](QWidget& box) { WindowHand(box).Click("b1"); });
    Press(mailer, "bOK");
    EXPECT_FALSE(mailer.isVisible());

    std::vector<std::string> texts;
    FolderBase outbox = services_.store.Folders(*other).Outbox()->Handle()->OpenBase();
    ASSERT_TRUE(outbox->ForEach({}, [&](const MessageRow& row) {
        EXPECT_FALSE(row.Record().Is(MessageFlag::Parked));
        texts.push_back(*outbox->FindBody(row.Record().number)->Bytes());
        return true;
    }));
    ASSERT_EQ(texts.size(), 2u);
    EXPECT_THAT(texts[0], ::testing::AllOf(HasSubstr("To: ANN@x.org"), Not(HasSubstr("eve@x.org"))));
    EXPECT_THAT(texts[1], ::testing::AllOf(HasSubstr("<eve@x.org>"), HasSubstr("Subject: 100%CLIPBOARD"),
                                           HasSubstr("%CLIPBOARD Moss,\r\nnews"), Not(HasSubstr("SECRET"))));
}

TEST_F(AddressWindows, SwitchesDeleteOnlyWhatWasImported) {
    const std::string good = home_ / "a.ldif", bad = home_ / "b.ldif", out = home_ / "out.txt";
    std::ofstream(good) << "cn: Ann\nmail: ann@x.org\n";
    std::ofstream(bad) << "no entry\n";
    ASSERT_TRUE(book_->CreateGroup("Team"));
    EXPECT_TRUE(
        services_.features.RunSwitch("/LDIFIMPORTin='" + (home_ / "*.ldif").string() + "'; G=team;DEL"));
    EXPECT_TRUE(!fs::exists(good) && fs::exists(bad));
    for (const std::string typo : {"G=Taem", "BOOK=Taem"}) {
        EXPECT_TRUE(services_.features.RunSwitch("/LDIFEXPORT;OUT=" + out + ";" + typo));
        EXPECT_FALSE(fs::exists(out)) << typo;
    }
    EXPECT_TRUE(services_.features.RunSwitch("/LDIFEXPORT;G=Team;OUT=" + out));
    EXPECT_THAT(*PlainFiles().Read(out), HasSubstr("mail: ann@x.org"));
}

TEST_F(AddressWindows, TheWizardAddsTheTrackedCorrespondents) {
    TMailHistory& history = *services_.interfaces.Find<TMailHistory>();
    const Ref<TUser> account = *services_.store.AddAccount("Ann");
    ASSERT_TRUE(
        services_.store.Folders(*account).Inbox()->Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(
            "From: Bob <BOB@x.org>\r\nTo: ann@x.org, bob@x.org\r\nCc: noreply@x.org\r\n\r\ntext\r\n")));
    ASSERT_TRUE(history.WriteDoNotTrack(">noreply"));
    TAddrHistoryScanner wizard(services_, history, nullptr, TAddrHistoryScanner::Purpose::Scan);
    Press(wizard, "bNext");
    ASSERT_TRUE(WaitUntil([&] {
        return QCoreApplication::processEvents(), wizard.findChild<QPushButton*>("bNext")->isEnabled();
    }));
    Press(wizard, "bNext");
    EXPECT_EQ(history.GetItems()->size(), 2u);
    const TMailHistoryItem bob = history.Find("bob@x.org").ValueOr({});
    EXPECT_TRUE(bob.name == "Bob" && bob.lastFrom && !bob.lastTo);
}

TEST(ContactTexts, StayData) {
    TAddressItem contact;
    contact.SetFullName("<img src=/etc/passwd>");
    contact.SetField(Field::Notes, "a\r\n<b>");
    EXPECT_THAT(ContactPageHtml(contact, false), Not(HasSubstr("<img")));
    EXPECT_THAT(ContactPageHtml(contact, false), HasSubstr("a<BR>&lt;b&gt;"));
    EXPECT_EQ(WebAddressOf(" example.org:81/a"), "https://example.org:81/a");
    for (const char* page : {"/usr/bin/xterm", "xterm", "file://host/bin/sh", "./run.sh", "javascript:a.b"})
        EXPECT_FALSE(WebAddressOf(page)) << page;
}

TEST(ContactTable, IsReadWithQuotesAndSearched) {
    const std::vector<CsvRow> rows =
        ParseCsv("\xEF\xBB\xBFLast Name;E-mail\r\n\"Smith; \"\"J\"\"\n2\";j@x.org\n\n");
    ASSERT_EQ(rows, (std::vector<CsvRow>{{"Last Name", "E-mail"}, {"Smith; \"J\"\n2", "j@x.org"}}));
    const TAddressItem contact =
        ContactOfCsvRow({"Smith", "j@x.org"}, {FieldOfCsvTitle(rows[0][0]), FieldOfCsvTitle(rows[0][1])});
    using enum ContactCondition::Test;
    using enum ContactCondition::Place;
    EXPECT_TRUE((ContactSearch{{{Name, SoundsLike, "Smyth"}, {Email, EndsWith, ".ORG"}}}.Matches(contact)));
    EXPECT_FALSE((ContactSearch{{{Name, SoundsLike, "Smyth"}, {Email, NotContains, "x"}}}.Matches(contact)));
}

}
}
