/*
 * Drives the account properties dialog through its real controls, found by object name, and then
 * checks what reached the account. SetUp() puts one account into a store of its own; a test opens
 * the dialog on it with Open(), fills in fields through Control(), and ends with Accept(),
 * Refusal() or a plain reject(). Pages come into being when first shown, so a test has to show a
 * page before it can touch or check it. Windows that open on top of the dialog are answered by
 * handlers given to WhenOpen(), which must be registered before the click or OK that opens the
 * window.
 */
#include "settings/account/UserDialog.h"

#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QComboBox>
#include <QLineEdit>
#include <QListWidget>
#include <QMessageBox>
#include <QSpinBox>
#include <QTabWidget>
#include <QTreeWidget>
#include <QTreeWidgetItemIterator>
#include <QWheelEvent>

#include "core/Texts.h"
#include "net/ProtocolLog.h"
#include "net/jobs/ConnectionCentre.h"
#include "net/transfer/TokenLogin.h"
#include "store/accounts/SmtpServer.h"
#include "store/config/Settings.h"
#include "support/Modal.h"
#include "support/TestContext.h"
#include "support/tokens/TestToken.h"

namespace mailer {
namespace {

using namespace AccountProperty;

class AccountProperties : public testing::Test {
protected:
    // The tests rely on these values: "hush" must survive an OK that changes nothing, and "Ann" is
    // also the name of the account's folder.
    void SetUp() override {
        ASSERT_TRUE(store.Load());
        account = *store.AddAccount("Ann");
        account->SetUserName("ann");
        account->SetPassword("hush");
    }
    // Edits the account of the fixture unless another user is passed. References from an earlier
    // Open() or Control() dangle after this call, because the old dialog is destroyed with its
    // pages.
    TUserDialog& Open(TUser* edited = nullptr) {
        dialog.reset();
        dialog.emplace(TUserDialog::Environment{store, settings, connections, interfaces},
                       edited ? *edited : *account, nullptr);
        // Shown with show() rather than exec(), so that control returns to the test while the
        // dialog is open.
        dialog->show();
        return *dialog;
    }
    template <class T>
    T& Control(const char* page, const char* name) {
        // Showing the page first is what builds its controls. The account must have the page, as
        // ShowPage() returns null for one it lacks.
        return dialog->ShowPage(page)->Get<T>(name);
    }
    // Returns the titles of all pages, after showing each.
    QStringList VisitAll() {
        QStringList titles;
        auto* tree = dialog->findChild<QTreeWidget*>("lTabs");
        // The iterator also descends into child nodes, so nested pages are visited too. Making a
        // node current shows its page as a user's choice would.
        for (QTreeWidgetItemIterator node(tree); *node; ++node) {
            tree->setCurrentItem(*node);
            titles += (*node)->text(0);
        }
        return titles;
    }
    // accept() returns nothing, so the result is read from the window: a refused OK leaves the
    // dialog visible.
    bool Accept() {
        dialog->accept();
        return !dialog->isVisible();
    }
    // Chooses OK, closes the message that refuses it and returns its text.
    std::string Refusal() {
        std::string text;
        // Capturing the local text by reference works because the box opens and closes inside the
        // Accept() below.
        WhenOpen([&](QWidget& box) {
            text = static_cast<QMessageBox&>(box).text().toStdString();
            QTest::keyClick(&box, Qt::Key_Escape);
        });
        EXPECT_FALSE(Accept());
        return text;
    }

    // Members are destroyed in reverse order, so the dialog has to stay last: its Environment
    // refers to the store, settings, connections and interfaces declared above it.
    TestContext test;
    MailStore store{test.context};
    Settings settings;
    ConnectionCentre connections{test.mainQueue, test.clock};
    Interfaces interfaces;
    Ref<TUser> account;
    std::optional<TUserDialog> dialog;
};

TEST_F(AccountProperties, CancelAndASecondOkChangeNothing) {
    for (const std::int32_t protocol : {0, 1, 2, 4}) {
        SCOPED_TRACE(protocol);
        account->Set(Protocol, protocol);
        account->Set(SeveralSmtpServers, protocol == 4);
        account->Set(SmtpHost, "smtp.example.org");
        TDataContainer before = account->GetSettings();
        Open();
        // VisitAll() also makes the cancelled dialog a full one, with every page built, and shows
        // that only protocol 1 has this page.
        EXPECT_EQ(VisitAll().contains("IMAP Fine-Tune"), protocol == 1);
        Control<QLineEdit>("tsGeneral", "eFromName").setText("Other");
        dialog->reject();
        EXPECT_TRUE(before.SameProperties(account->GetSettings()));

        // The first OK may still bring stored values into their usual form. The snapshot is taken
        // anew in each round, so the comparison after the loop sets the state after the first OK
        // against the state after the second.
        for (int round = 0; round < 2; ++round) {
            before = account->GetSettings();
            Open();
            VisitAll();
            ASSERT_TRUE(Accept());
        }
        EXPECT_TRUE(before.SameProperties(account->GetSettings()));
        EXPECT_EQ(account->Get(Protocol), protocol);
        EXPECT_EQ(account->GetPassword(), "hush");
    }
    // The root user has its own set of pages, so this number has to follow when a page is added to
    // it or removed.
    Open(&store.Root());
    EXPECT_EQ(VisitAll().size(), 11);
    EXPECT_TRUE(Accept());
}

TEST_F(AccountProperties, StoresWhatWasEnteredAndKeepsWhatAJobChanged) {
    // Cleared first, so that the check below proves that entering a new password sets it.
    account->Set(NewPasswordPending, false);
    Open();
    // The blanks around the name must be gone when it is stored.
    Control<QLineEdit>("tsTransport", "ePop").setText(" pop.example.org ");
    Control<QLineEdit>("tsTransport", "ePopPsw").setText("new");
    auto& port = Control<QSpinBox>("tsTransport", "eSendPort");
    // Each kind of connection has its own port. 4465 is entered for the first kind and ends up in
    // SmtpTlsPort; the switch then offers 25, and the 587 typed over it becomes the port in use.
    port.setValue(4465);
    Control<QComboBox>("tsTransport", "cbSendConnection").setCurrentIndex(1);
    EXPECT_EQ(port.value(), 25);
    port.setValue(587);
    // The sign of CheckPeriod carries the unit: 5 with the second unit is stored as -5.
    Control<QSpinBox>("tsOptions", "eCheck").setValue(5);
    Control<QComboBox>("tsOptions", "cbPeriodTime").setCurrentIndex(1);
    Control<QSpinBox>("tsFiles", "eSplitSize").setValue(10);
    Control<QAbstractButton>("tsDeletion", "cbDelMarkRead").setChecked(false);
    Control<QAbstractButton>("tsProtoLog", "cbSendLogging").setChecked(true);
    // Stands for a job that writes to the account while the dialog is open. OK must store only
    // what was edited, or it would put the older value back over this 7.
    account->Set(LastServerMessage, 7);
    ASSERT_TRUE(Accept());

    // A second store loads the data afresh, so the checks below see what was saved and not the
    // account in memory.
    MailStore later(test.context);
    ASSERT_TRUE(later.Load());
    const auto stored = later.Accounts().FindUser("Ann");
    EXPECT_EQ(stored->Get(MailServer), "pop.example.org");
    EXPECT_EQ(stored->GetPassword(), "new");
    EXPECT_TRUE(stored->Get(NewPasswordPending));
    EXPECT_EQ(stored->GetSmtpPort(), 587);
    EXPECT_EQ(stored->Get(SmtpTlsPort), 4465);
    EXPECT_EQ(stored->Get(CheckPeriod), -5);
    // The 10 that was entered is not kept as it is, but becomes 16.
    EXPECT_EQ(stored->Get(SplitSize), 16);
    // The box and the property have opposite senses: clearing the box sets the property.
    EXPECT_TRUE(stored->Get(KeepDeletedUnread));
    EXPECT_EQ(stored->Get(LastServerMessage), 7);
    const PathMacros macros(test.context.dataFolder);
    EXPECT_EQ(net::ProtocolLogFile(test.files, stored->GetHomeDir(), "SMTP", macros),
              stored->GetHomeDir() / "SMTP.log");
    EXPECT_FALSE(net::ProtocolLogFile(test.files, stored->GetHomeDir(), "POP", macros));
}

TEST_F(AccountProperties, PeriodicalCheckingHasAPeriod) {
    // Without this starting value of 0 the test would prove nothing, as the 10 below has to come
    // from ticking the box alone.
    ASSERT_EQ(account->Get(CheckPeriod), 0);
    Open();
    Control<QAbstractButton>("tsOptions", "cbAutoCheck").setChecked(true);
    ASSERT_TRUE(Accept());
    EXPECT_EQ(account->Get(CheckPeriod), 10);
}

TEST_F(AccountProperties, PromptingForThePasswordRemovesIt) {
    Open();
    // The password from SetUp() is still stored here. Choosing the prompt has to clear it at OK,
    // not just set AskPassword beside it.
    WhenOpen([](QWidget& window) {
        window.findChild<QAbstractButton*>("cbPromptPwd")->setChecked(true);
        WindowHand(window).Click("bOK");
    });
    Control<QAbstractButton>("tsTransport", "bReceiveAuth").click();
    ASSERT_TRUE(Accept());
    EXPECT_TRUE(account->Get(AskPassword));
    EXPECT_EQ(account->GetPassword(), "");
}

// Chooses a token on the page of a login, and sets the password.
void KeepPasswordOnToken(QWidget& window) {
    // Not every login window has this box, so it is ticked only where it is found.
    if (auto* sends = window.findChild<QAbstractButton*>("cbSMTPAuth")) sends->setChecked(true);
    window.findChild<QAbstractButton*>("rbIKEY")->click();
    // Each handler is registered just before the click that opens its window. Row 1 is the second
    // token in the list.
    WhenOpen("SelectToken", [](QWidget& list) {
        list.findChild<QListWidget*>("lvTokens")->setCurrentRow(1);
        WindowHand(list).Click("bOK");
    });
    WindowHand(window).Click("biKeyBrowse");
    WhenOpen("TokenPassword", [](QWidget& entry) {
        for (const char* field : {"ePassword", "eRepeat"}) WindowHand(entry).Type(field, "secret");
        WindowHand(entry).Click("bOK");
    });
    WindowHand(window).Click("biKeySetPwd");
    // Once the token holds a password, it can only be changed, so the two buttons swap their
    // states.
    EXPECT_FALSE(window.findChild<QWidget*>("biKeySetPwd")->isEnabled());
    EXPECT_TRUE(window.findChild<QWidget*>("biKeyChangePwd")->isEnabled());
    WindowHand(window).Click("bOK");
}

TEST_F(AccountProperties, ATokenKeepsThePasswordOfALogin) {
    MAILER_NEEDS_SERVER("softhsm");
    TestToken token;
    token.AddTwin(); // A card with two PINs.
    // Nine equal answers are held ready for the PIN questions; the questions themselves are
    // checked at the end.
    TestPrompts prompts(std::vector<std::string>(9, "1234"));
    // Receiving and sending each get a dialog and an OK of their own, so the second also has to
    // keep what the first stored.
    for (const char* button : {"bReceiveAuth", "bSendAuth"}) {
        Open();
        WhenOpen([](QWidget& window) { KeepPasswordOnToken(window); });
        Control<QAbstractButton>("tsTransport", button).click();
        ASSERT_TRUE(Accept());
    }
    EXPECT_EQ(account->Get(AuthMethod), 3);
    EXPECT_TRUE(account->Get(SmtpKeyTokenAuth));
    EXPECT_EQ(account->GetPassword(), "");

    account->Set(SeveralSmtpServers, true);
    Open();
    // Three levels of windows open inside each other: the list of servers, the form of the new
    // server, and the token windows. The handler for the form is therefore registered only once
    // the list is open.
    WhenOpen("TMultiSmtpForm", [](QWidget& list) {
        WhenOpen("TSmtpCfgForm", [](QWidget& window) {
            WindowHand(window).Type("eServer", "two.example");
            window.findChild<QTabWidget*>()->setCurrentIndex(1);
            KeepPasswordOnToken(window);
        });
        WindowHand(list).Click("bAdd");
        WindowHand(list).Click("bOK");
    });
    Control<QAbstractButton>("tsTransport", "bMultiSmtp").click();
    ASSERT_TRUE(Accept());
    // TokenLogin::Sending() reads a set of account properties, so the added server is first
    // written into an empty container under those names.
    TDataContainer second;
    GetSmtpServers(*account).back().StoreTo(second, TSmtpServer::kAccountsOwn);
    EXPECT_EQ(second.Get(SmtpHost), "two.example");
    EXPECT_EQ(GetSmtpServers(*account).back().Get(TSmtpServer::kTokenName), token.Get().label);

    for (const TokenLogin& login : {TokenLogin::Receiving(account->GetSettings(), account->Context().secrets),
                                    TokenLogin::Sending(account->GetSettings()), TokenLogin::Sending(second)})
        EXPECT_EQ(login.Reader({})().ValueOr({}), "secret") << login.secret;
    // With two PINs on one card, a question is only clear if it names the token, so each must
    // contain the label in quotes.
    for (const tokens::PinQuestion& question : prompts.questions)
        EXPECT_NE(question.text.find('"' + token.Get().label + '"'), std::string::npos) << question.text;
}

TEST_F(AccountProperties, RenamingMovesTheFolderUnlessThePlaceIsTaken) {
    ASSERT_TRUE(store.AddAccount("Bob"));
    // The account goes but its folder stays, which makes "Kept" a name that no account has and
    // whose place is still taken.
    ASSERT_TRUE(store.RemoveAccount(**store.AddAccount("Kept"), AccountList::Files::Keep));
    ASSERT_TRUE(store.Folders(*account).Inbox()->Handle()->OpenBase()->AddMessage(
        NewMessage::FromBytes("Subject: a\r\n\r\n")));
    Open();
    // One name for each reason to refuse: "BOB" differs from the account Bob only in case, "a:b"
    // has a character that file names may not contain, and "Kept" meets the folder left behind.
    // The same dialog stays open throughout and is used for the valid name afterwards.
    for (const char* name : {"BOB", "a:b", "Kept"}) {
        Control<QLineEdit>("tsGeneral", "eName").setText(name);
        EXPECT_NE(Refusal(), "") << name;
    }
    EXPECT_EQ(account->GetName(), "Ann");
    Control<QLineEdit>("tsGeneral", "eName").setText("Anna");
    ASSERT_TRUE(Accept());
    EXPECT_FALSE(exists(test.context.dataFolder / "Ann"));
    EXPECT_EQ(account->GetHomeDir(), test.context.dataFolder / "Anna");
    // The message added above must be found through the new folder, which shows that the mail
    // moved along.
    EXPECT_EQ(store.Folders(*account).Inbox()->Handle()->OpenBase()->Count().ValueOr(0), 1);
}

TEST_F(AccountProperties, EditsTheChosenOneOfSeveralSmtpServers) {
    std::vector<TSmtpServer> servers(2);
    servers[0].Set(TSmtpServer::kHost, "one.example");
    servers[1].Set(TSmtpServer::kHost, "two.example");
    SetSmtpServers(*account, servers);
    account->Set(SeveralSmtpServers, true);
    Open();
    // A key press counts as the user's choice: unlike setCurrentIndex(), it also emits
    // activated().
    QTest::keyClick(&Control<QComboBox>("tsTransport", "cbSMTP"), Qt::Key_Down);
    Control<QSpinBox>("tsTransport", "eSendPort").setValue(2525);
    ASSERT_TRUE(Accept());
    // Copies the chosen server into the account's own properties, where the checks below read it.
    ApplyChosenSmtpServer(*account);
    EXPECT_EQ(account->Get(SmtpHost), "two.example");
    EXPECT_EQ(account->GetSmtpPort(), 2525);
    EXPECT_EQ(GetSmtpServers(*account).at(0).Get(TSmtpServer::kHost), "one.example");
}

TEST_F(AccountProperties, EnterInTheTreeLeadsIntoAPageThatWasShownBefore) {
    Open().activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&*dialog));
    // Builds every page and ends on the last one, so that the return to tsGeneral meets a page
    // that already exists.
    VisitAll();
    dialog->ShowPage("tsGeneral");
    QTest::keyClick(dialog->findChild<QTreeWidget*>("lTabs"), Qt::Key_Return);
    EXPECT_EQ(dialog->focusWidget()->objectName().toStdString(), "eName");
}

// It scrolls the page on a small screen, and could turn off the encryption of the connection.
TEST_F(AccountProperties, TheWheelChangesNothing) {
    Open();
    auto& connection = Control<QComboBox>("tsTransport", "cbReceConnection");
    const int chosen = connection.currentIndex();
    // One notch in each direction. At the first or last entry, one of the two could not change the
    // choice anyway, so a single turn might pass for the wrong reason.
    for (const int turn : {-120, 120}) {
        QWheelEvent event({4, 4}, connection.mapToGlobal(QPoint(4, 4)), {}, {0, turn}, {}, {},
                          Qt::NoScrollPhase, false);
        QApplication::sendEvent(&connection, &event);
        EXPECT_EQ(connection.currentIndex(), chosen);
    }
}

// The pages are rebuilt a moment after the protocol was chosen.
TEST_F(AccountProperties, AKeyThatFollowsTheChoiceOfAProtocolOpensNothing) {
    Open();
    // The QPointer turns null when the rebuild deletes the button, which is how the test notices
    // the rebuild.
    const QPointer button = &Control<QAbstractButton>("tsTransport", "bChangeProto");
    WhenOpen("TChangeProtocolForm", [](QWidget& form) { static_cast<QDialog&>(form).accept(); });
    button->click();
    QTimer closing;
    // If the key did open the form again, its loop would block the test for good. The timer closes
    // such a window, and it starts only after the first form is done.
    closing.callOnTimeout([] {
        if (QWidget* form = QApplication::activeModalWidget()) form->close();
    });
    closing.start(100);
    // The button must still exist here: the key has to arrive in the gap between the choice and
    // the rebuild.
    ASSERT_TRUE(button);
    QTest::keyClick(button, Qt::Key_Space);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !button; }));
    // Looks the control up again, as the rebuilt page has a new button.
    EXPECT_TRUE(Control<QAbstractButton>("tsTransport", "bChangeProto").isEnabled());
}

TEST_F(AccountProperties, TheOptionsOpenAtTheOpenPgpBox) {
    Open().ShowPage(AccountEditor::Page::Options);
    EXPECT_EQ(dialog->focusWidget()->objectName().toStdString(), "cbUsePGP");
}

TEST_F(AccountProperties, MarksProposedValues) {
    // Names match without regard to case. The unknown "?" has no title but keeps its place in the
    // list, hence the gap between the two commas.
    EXPECT_EQ(Open().MarkChangedProperties({"fromname", "?", "ReceivePass"}, {"Ann Lee", "x", "new"}),
              "The following properties have been changed :From Name, , Password");
    // The proposed values are only entered in the pages until this OK stores them.
    ASSERT_TRUE(Accept());
    EXPECT_EQ(account->Get(FromName), "Ann Lee");
    EXPECT_EQ(account->GetPassword(), "new");
}

TEST_F(AccountProperties, AnOutboxThatHoldsMailStaysWhereItIs) {
    account->Set(Protocol, static_cast<int>(MailProtocol::Imap));
    // The waiting message is what makes OK refuse to move the outbox.
    ASSERT_TRUE(store.Folders(*account).Outbox()->Handle()->OpenBase()->AddMessage(
        NewMessage::FromBytes("Subject: draft\r\n\r\n.")));
    Open();
    Control<QAbstractButton>("tsMsgManagement", "cbIMAPOutbox").click();
    EXPECT_NE(Refusal().find("stays where it is"), std::string::npos);
}

}
}
