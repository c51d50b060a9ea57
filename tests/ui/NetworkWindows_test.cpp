/*
 * Drives the mail program's network windows through real key presses, button clicks and commands,
 * and checks what reaches the inbox, the outbox and the servers. A fixture starts the program in a
 * temporary folder with one account, whose settings each test points at a scripted or a real local
 * server. A command then starts a job, the test acts on the window that appears, and the test
 * waits until the jobs have ended before it looks at stored mail. Sessions with a silent server
 * never end by themselves, so those tests have to stop them first. Dialogs that block their caller
 * are handled by callbacks registered before the command that opens them.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <QAbstractButton>
#include <algorithm>
#include <condition_variable>

#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QSpinBox>
#include <QStatusBar>

#include "addrbook/AddressBooks.h"
#include "core/DataFiles.h"
#include "editctl/view/PlainEd.h"
#include "msglist/selector/FolderSelector.h"
#include "net/ui/MailService.h"
#include "settings/account/UserDialog.h"
#include "store/accounts/SmtpServer.h"
#include "support/KeepingFocus.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "support/UseServers.h"
#include "support/net/MailServers.h"
#include "support/net/ScriptedServer.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Selection.h"
#include "ui/shell/UserRights.h"
#include "ui/tree/XTreeView.h"

namespace mailer {
namespace {

using namespace AccountProperty;
using net::testing::MailServers;
using testing::HasSubstr;

// Milliseconds. The waits return as soon as their condition holds, so a generous limit costs time
// only when a test fails.
constexpr int kPatience = 60'000;

// Runs until it is stopped.
struct EndlessTask : TMailConnectionCentreTask {
    using TMailConnectionCentreTask::TMailConnectionCentreTask;
    std::string_view Kind() const override { return "session"; }
    void Run(std::stop_token stop) override {
        SetState(JobState::Connected);
        std::mutex mutex;
        std::unique_lock lock(mutex);
        // The predicate is always false and nobody notifies the variable, so a stop request is the
        // only way out. A request made before the wait begins also ends it, so none is lost.
        std::condition_variable_any().wait(lock, stop, [] { return false; });
        SetState(JobState::Finished);
    }
};

// Starts the program with an account named Ann and her inbox selected, and offers the waits the
// tests share.
class NetworkWindows : public testing::Test {
protected:
    // The account is added before Begin(), so the program begins with it in place. If the first
    // assertion fails, the test body is not run.
    void SetUp() override {
        ASSERT_TRUE(program.Started());
        account = *program.Run().Store().AddAccount("Ann");
        UseLogin(*account);
        program.Run().Begin();
        program.Run().GetSelection().SelectFolder(program.Run().Store().Folders(*account).Inbox());
    }
    // The command must exist among those of the main window, as the result is dereferenced at
    // once. A command that opens a modal dialog returns only after the dialog has closed.
    void Fire(NameId command) { program.Window().Commands().FindProperty(command)->Fire(); }
    // Waits for the window to exist, then activates it and waits again. A missing window throws,
    // because there is nothing to return a reference to; a window that does not become active is
    // only recorded as a failure. Tests that examine who gets the focus must call FindWindow
    // instead, since this method changes it.
    static QWidget& AwaitWindow(const char* name) {
        if (!QTest::qWaitFor([&] { return FindWindow(name) != nullptr; }, kPatience))
            throw std::runtime_error(std::string("no window ") + name);
        FindWindow(name)->activateWindow();
        EXPECT_TRUE(QTest::qWaitForWindowActive(FindWindow(name), kPatience));
        return *FindWindow(name);
    }
    // Pending events run first: an empty job list counts as idle, so a job whose start is still
    // queued would otherwise be overlooked. Ended jobs may stay in the list.
    void AwaitIdle() {
        QCoreApplication::processEvents();
        // No job is busy between the end of one and the start of the next.
        const auto haveAllEnded = [&] {
            return std::ranges::all_of(program.Run().Connections().Jobs(),
                                       [](const auto& job) { return job->HasEnded(); });
        };
        EXPECT_TRUE(QTest::qWaitFor(haveAllEnded, kPatience));
    }
    // Gives -1 if the count cannot be read, so that a failure is not mistaken for an empty inbox.
    int InboxCount() {
        return program.Run().Store().Folders(*account).Inbox()->Handle()->OpenBase()->Count().ValueOr(-1);
    }

    // Declared before the program, which uses it, and therefore destroyed after it.
    const TestFolder home;
    Program program{home};
    Ref<TUser> account;
};

TEST_F(NetworkWindows, AHangingCheckIsStoppedAndTheAccountCorrected) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    servers.Deliver("Subject: one\r\n\r\ntext\r\n");
    // The account is pointed at a server that does not answer, so the first check hangs until the
    // user stops it.
    net::testing::ScriptedServer silent("SILENCE");
    account->Set(Pop3Port, silent.Port());
    account->Set(Timeout, 0);
    Fire("AccountFetchMailCurrent"_id);
    const WindowHand monitor(AwaitWindow("TConnectMonitor"));
    monitor.Click("bDetails");
    EXPECT_EQ(monitor.window.findChild<QLabel*>("lcServer")->text(), "localhost / POP3");
    // Stops the hanging session. Without this, the wait that follows would run into its time
    // limit.
    monitor.Click("bDelete");
    AwaitIdle();

    // The log is opened between the two checks: it has to show the first one from the records and
    // the second one as it happens.
    program.Window().ListCommands().FindProperty("AccountViewLog"_id)->Fire();
    const auto& log = *AwaitWindow("TLogForm").findChild<editctl::TPlainEdW*>("eLog");
    // Registered before the command, because the dialog blocks it. The handler enters the port of
    // the working server and confirms, so the account is corrected by the time the second check
    // starts.
    WhenOpen([&](QWidget& dialog) {
        static_cast<TUserDialog&>(dialog).ShowPage("tsTransport");
        WindowHand(dialog).Type("eRecePort", QString::number(servers.GetPorts().pop3));
        WindowHand(dialog).Click("bOK");
    });
    Fire("AccountEdit"_id);
    Fire("AccountFetchMailCurrent"_id);
    AwaitIdle();
    EXPECT_EQ(InboxCount(), 1);
    // The log window may receive its last lines after the job has ended, hence a wait instead of a
    // plain check.
    EXPECT_TRUE(QTest::qWaitFor([&] { return log.GetText().contains("\n>"); }, kPatience));
    // The account no longer has this port, so the text must come from the first check, made before
    // the log was opened.
    EXPECT_THAT(log.GetText().toStdString(), HasSubstr(std::to_string(silent.Port())));
    // After a check that succeeds, the window closes without being asked.
    EXPECT_TRUE(QTest::qWaitFor([&] { return !FindWindow("TConnectMonitor"); }, kPatience));
}

TEST_F(NetworkWindows, TheKeysOfTheMainWindowWorkInTheConnectionCentre) {
    net::testing::ScriptedServer silent("SILENCE");
    account->Set(Pop3Port, silent.Port());
    program.Window().activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&program.Window()));
    Fire("AccountFetchMailCurrent"_id);
    // FindWindow and not AwaitWindow, which would activate the window and spoil the next check:
    // the main window must stay active when the connection centre appears by itself.
    ASSERT_TRUE(QTest::qWaitFor([] { return FindWindow("TConnectMonitor") != nullptr; }, kPatience));
    EXPECT_TRUE(QTest::qWaitFor([&] { return program.Window().isActiveWindow(); }));
    QWidget& monitor = AwaitWindow("TConnectMonitor"); // A click or the desktop may give it the focus.
    EXPECT_TRUE(monitor.testAttribute(Qt::WA_ShowWithoutActivating));
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Delete); // meant for a message
    // Ctrl+N is pressed while the connection centre has the focus, and must open an editor all the
    // same.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_N, Qt::ControlModifier);
    AwaitWindow("MsgEditor").close();
    const auto& jobs = program.Run().Connections().Jobs();
    // Looked at before the abort below: a session still running shows that Delete did not
    // disconnect it.
    EXPECT_TRUE(std::ranges::any_of(jobs, [](const auto& job) { return !job->HasEnded(); }));
    // The silent server would keep the session open, so it is aborted before the wait.
    program.Run().Connections().DisconnectAll(DisconnectKind::Abort);
    AwaitIdle();
}

// When an editor closes, some desktops activate the connection centre next. The main window is
// expected to take the focus back.
TEST_F(NetworkWindows, TheConnectionCentreIsNotUsedInsteadOfAClosedEditor) {
    net::testing::ScriptedServer silent("SILENCE");
    account->Set(Pop3Port, silent.Port());
    Fire("AccountFetchMailCurrent"_id);
    QWidget& monitor = AwaitWindow("TConnectMonitor");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_N, Qt::ControlModifier);
    AwaitWindow("MsgEditor").close();
    monitor.activateWindow(); // as some desktops do
    EXPECT_TRUE(QTest::qWaitFor([&] { return program.Window().isActiveWindow(); }, kPatience));
    program.Run().Connections().DisconnectAll(DisconnectKind::Abort);
    AwaitIdle();
}

// The counterpart of the test before: after a modal dialog, unlike after an editor, the connection
// centre must keep the focus it is given.
TEST_F(NetworkWindows, TheConnectionCentreIsStillInUseAfterALogin) {
    net::testing::ScriptedServer silent("SILENCE");
    account->Set(Pop3Port, silent.Port());
    Fire("AccountFetchMailCurrent"_id);
    QWidget& monitor = AwaitWindow("TConnectMonitor");
    // An ordinary modal dialog is enough here, as only its opening and closing matter.
    QDialog login;
    login.setModal(true);
    login.show();
    login.activateWindow();
    EXPECT_TRUE(QTest::qWaitForWindowActive(&login, kPatience));
    login.close();
    monitor.activateWindow(); // as some desktops do
    EXPECT_TRUE(QTest::qWaitForWindowActive(&monitor, kPatience));
    // Gives a queued change of focus the chance to happen. Without it, the next check would merely
    // repeat the wait above.
    QCoreApplication::processEvents();
    EXPECT_TRUE(monitor.isActiveWindow());
    program.Run().Connections().DisconnectAll(DisconnectKind::Abort);
    AwaitIdle();
}

// Under X11, Qt restores a minimised window to move it, and IceWM then gives it the focus.
TEST_F(NetworkWindows, TheConnectionCentreIsNotMovedWhileItIsMinimised) {
    // Opens the window once so that it exists and can be placed. Closing it only hides it, as the
    // same object is used afterwards.
    Fire("ToggleConnectionCentre"_id);
    QWidget& monitor = AwaitWindow("TConnectMonitor");
    monitor.close();
    // Half of the window lies below the usable screen, a place that code fitting it to the screen
    // would change. With a bottom of 1079 and a height of 400, y is 879 and the lower 200 rows
    // stick out.
    const QPoint place(0, monitor.screen()->availableGeometry().bottom() - monitor.height() / 2);
    monitor.move(place);
    // The new job brings the window back, minimised, and must leave its position alone.
    program.Run().Connections().Add(std::make_shared<EndlessTask>(account->Number(), account->GetName()));
    EXPECT_TRUE(QTest::qWaitFor([&] { return monitor.isVisible() && monitor.isMinimized(); }, kPatience));
    EXPECT_EQ(monitor.pos(), place);
    program.Run().Connections().DisconnectAll(DisconnectKind::Abort);
    AwaitIdle();
}

TEST_F(NetworkWindows, TheConnectionCentreOpensAtTheSessionOfTheSelectedAccount) {
    struct Session final : EndlessTask {
        using EndlessTask::EndlessTask;
        bool IsLasting() const override { return true; }
    };
    const Ref<TUser> bob = *program.Run().Store().AddAccount("Bob");
    std::vector<std::shared_ptr<Session>> sessions;
    // Ann's session comes first and Bob's second, so sessions[1] is Bob's. The vector shares
    // ownership with the job list, which keeps the numbers readable later.
    for (const TUser* each : {account.get(), bob.get()})
        program.Run().Connections().Add(
            sessions.emplace_back(std::make_shared<Session>(each->Number(), each->GetName())));
    ASSERT_TRUE(QTest::qWaitFor([&] { return program.Run().Connections().Jobs().size() == 2; }, kPatience));
    // SetUp has selected Ann's inbox. Choosing Bob's makes sure that the window follows the
    // selection and does not simply focus the first session.
    program.Run().GetSelection().SelectFolder(program.Run().Store().Folders(*bob).Inbox());
    Fire("ToggleConnectionCentre"_id);
    EXPECT_EQ(AwaitWindow("TConnectMonitor").findChild<TXTreeView*>("xTasks")->GetFocusedData(),
              NodeData(std::uint64_t(sessions[1]->Number())));
    program.Run().Connections().DisconnectAll(DisconnectKind::Abort);
    AwaitIdle();
}

TEST_F(NetworkWindows, TheAccountGetsACardAndADelayOfItsOwn) {
    // The handlers are nested: each inner one is registered just before the click that opens its
    // dialog, while the account dialog is still open.
    WhenOpen([&](QWidget& window) {
        auto& dialog = static_cast<TUserDialog&>(window);
        dialog.ShowPage("tsGeneral");
        const WindowHand hand(dialog);
        hand.Type("eFromName", "Ann Lee");
        hand.Type("eOrg", "Acme");
        // The card is accepted unchanged. The name and organisation found in its file must
        // therefore have come from the fields typed above, which had not been saved yet.
        WhenOpen([](QWidget& card) { static_cast<QDialog&>(card).accept(); });
        hand.Click("bvCard");

        dialog.ShowPage("tsPostponedSending");
        WhenOpen([](QWidget& delay) {
            delay.findChild<QLineEdit*>("eDescription")->setText("Later");
            delay.findChild<QAbstractButton*>("cbHoldOverHours")->setChecked(true);
            delay.findChild<QSpinBox*>("eAddHours")->setValue(3);
            WindowHand(delay).Click("bOK");
        });
        hand.Click("bAdd");
        hand.Click("bOK");
    });
    Fire("AccountEdit"_id);
    // An unreadable file becomes an empty string, which fails the check below instead of ending
    // the test.
    auto card = program.Run().GetServices().files.Read(account->GetFile(DataFiles::AccountCard));
    EXPECT_THAT(std::move(card).ValueOr({}), testing::AllOf(HasSubstr("Ann Lee"), HasSubstr("Acme")));
    // An octal escape takes at most three digits, so this reads as "Later", character 1, "3h",
    // character 1: the description and the delay of three hours, each closed by a separator.
    EXPECT_THAT(account->Get(PostponedSendingChoices), testing::EndsWith("Later\0013h\001"));
}

// Does not use the fixture, whose SetUp has already begun the program: here the rights must be
// provided before Begin().
TEST(LogOn, AUserWhoMayNotManageFoldersCannotCreateOneInTheSelector) {
    const TestFolder home;
    Program program{home};
    ASSERT_TRUE(program.Started());
    ASSERT_TRUE(program.Run().Store().AddAccount("Ann"));
    mailer::UserRights rights;
    rights.Add(Restriction::User);
    rights.Add(Restriction::Folders);
    const auto offer = program.Run().GetServices().interfaces.Provide(rights);
    program.Run().Begin();
    WhenOpen([](QWidget& selector) {
        // The button has to be absent, not merely disabled. Closing the selector then lets
        // SelectFolder return.
        EXPECT_EQ(selector.findChild<QWidget*>("bNew"), nullptr);
        selector.close();
    });
    SelectFolder(nullptr, program.Run().Store(), nullptr);
}

TEST_F(NetworkWindows, ALinkToAMessageOnTheServerOffersIt) {
    // In the script, "S:" lines are sent by the server and "C:" lines are expected from the
    // client, with * for any text. CAPA is refused, so the client logs in with USER and PASS. The
    // one message has the identifier "a", which is the last part of the link. RETR is followed by
    // QUIT without DELE, in line with DeleteFromServer being off.
    net::testing::ScriptedServer server(
        "S: +OK\nC: CAPA\nS: -ERR\nC: USER *\nS: +OK\nC: PASS *\nS: +OK\nC: STAT\nS: +OK 1 9\nC: LIST\nS: "
        "+OK\nS: 1 9\nS: .\n"
        "C: UIDL\nS: +OK\nS: 1 a\nS: .\nC: TOP 1 *\nS: +OK\nS: Subject: huge\nS: .\n"
        "C: RETR 1\nS: +OK\nS: Subject: huge\nS: .\nC: QUIT\nS: +OK\n");
    account->Set(Pop3Port, server.Port());
    account->Set(DeleteFromServer, false);
    account->SetUserName("ann");
    OpenLink(program.Run().GetServices(), "pop://ann@localhost/a", nullptr);
    // F2 starts the transfer. No key has marked the message before, so the link alone must have
    // chosen it for receiving.
    QTest::keyClick(AwaitWindow("TFetchMgr").findChild<TXTreeView*>("xtList"), Qt::Key_F2);
    AwaitIdle();
    EXPECT_EQ(InboxCount(), 1);
}

TEST_F(NetworkWindows, AMessageThatIsNotReceivedIsOnlyDeletedIfTheUserHasMarkedIt) {
    // Three messages are listed, but the script expects only RETR 3, DELE 3 and DELE 2, in this
    // order. A DELE 1 would depart from it.
    net::testing::ScriptedServer server(
        "S: +OK\nC: CAPA\nS: -ERR\nC: USER *\nS: +OK\nC: PASS *\nS: +OK\nC: STAT\nS: +OK 3 27\nC: LIST\nS: "
        "+OK\nS: 1 9\nS: 2 9\nS: 3 9\nS: .\nC: UIDL\nS: +OK\nS: 1 first-message\nS: 2 second-message\n"
        "S: 3 third-message\nS: .\nC: TOP 1 *\nS: +OK\nS: Subject: one\nS: .\nC: TOP 2 *\nS: +OK\nS: "
        "Subject: "
        "two\nS: .\nC: TOP 3 *\nS: +OK\nS: Subject: three\nS: .\n"
        "C: RETR 3\nS: +OK\nS: Subject: three\nS: .\nC: DELE 3\nS: +OK\nC: DELE 2\nS: +OK\nC: QUIT\nS: "
        "+OK\n");
    account->Set(Pop3Port, server.Port());
    account->Set(DeleteFromServer, true);
    account->SetUserName("ann");
    Fire("AccountDispatchSrvAll"_id);
    QWidget& window = AwaitWindow("TFetchMgr");
    auto* list = window.findChild<TXTreeView*>("xtList");
    // Starts from a known row, since the keys below act on the focused one.
    QTest::keyClick(list, Qt::Key_Home);
    QTest::keyClick(list, Qt::Key_Space); // Neither receives nor deletes the first one.
    QTest::keyClick(list, Qt::Key_Down);
    QTest::keyClick(list, Qt::Key_Space);
    QTest::keyClick(list, Qt::Key_Delete); // The second one is to be deleted.
    QTest::keyClick(list, Qt::Key_Down);
    QTest::keyClick(list, Qt::Key_Space); // The third one is received after all.
    // The first Space takes the mark away and the second restores it, so this message is received
    // and, with DeleteFromServer on, deleted afterwards.
    QTest::keyClick(list, Qt::Key_Space);
    // Of the three messages, only the third is still to be received.
    EXPECT_TRUE(window.findChild<QStatusBar*>()->findChild<QLabel*>()->text().endsWith("clear Read: 1."));
    QTest::keyClick(list, Qt::Key_F2);
    AwaitIdle();
    // Shows that the conversation followed the script, and so that the first message was left on
    // the server.
    EXPECT_EQ(server.Problem(), "");
    EXPECT_EQ(InboxCount(), 1);
}

// Its dialogs belong to the window.
TEST_F(NetworkWindows, TheDispatcherOutlivesItsDialogsWhenTheServerHangsUp) {
    net::testing::ScriptedServer server(
        "S: +OK\nC: CAPA\nS: -ERR\nC: USER *\nS: +OK\nC: PASS *\nS: +OK\nC: STAT\nS: +OK 1 9\nC: LIST\nS: "
        "+OK\nS: 1 9\nS: .\nC: UIDL\nS: +OK\nS: 1 a\nS: .\nC: TOP 1 *\nS: +OK\nS: Subject: one\nS: "
        ".\nSILENCE");
    account->Set(Pop3Port, server.Port());
    Fire("AccountDispatchSrvAll"_id);
    // A QPointer turns null when its object is destroyed, so the test can ask whether the window
    // still exists without touching a dead object.
    const QPointer<QWidget> window = &AwaitWindow("TFetchMgr");
    bool isOpen = false;
    WhenOpen("frmCustomizer2", [&](QWidget& customizer) {
        const QPointer<QWidget> dialog = &customizer;
        // The connection is broken while the dialog is open, at the moment when closing the
        // dispatcher would take the dialog with it.
        program.Run().Connections().DisconnectAll(DisconnectKind::Abort);
        AwaitIdle();
        // Handling one event may post another, so several rounds are run to let a premature
        // deletion show itself.
        for (int i = 0; i < 10; ++i) QCoreApplication::sendPostedEvents(), QCoreApplication::processEvents();
        // Only recorded here and checked after Customize returns. As it starts as false, the test
        // also fails if the dialog never opens.
        isOpen = dialog && window;
        if (dialog) dialog->close();
    });
    program.Run().GetServices().controller.Customize(window);
    EXPECT_TRUE(isOpen);
    // The window's end is only postponed: once the dialog is closed, it has to go.
    EXPECT_TRUE(QTest::qWaitFor([&] { return !window; }, kPatience));
}

TEST_F(NetworkWindows, ALinkToTheServerOpensTheDispatcher) {
    // A session that lists one message and quits without RETR or DELE, as nothing is fetched in
    // this test.
    constexpr const char* kSession =
        "S: +OK\nC: CAPA\nS: -ERR\nC: USER *\nS: +OK\nC: PASS *\nS: +OK\nC: STAT\nS: +OK 1 9\nC: LIST\nS: "
        "+OK\nS: 1 9\nS: .\nC: UIDL\nS: +OK\nS: 1 a\nS: .\nC: TOP 1 *\nS: +OK\nS: Subject: one\nS: .\n"
        "C: QUIT\nS: +OK\n";
    net::testing::ScriptedServer server(kSession);
    account->Set(Pop3Port, server.Port());
    account->SetUserName("ann");
    // Optional, so that the loop below can replace it: emplace destroys the old object before it
    // makes the new one.
    std::optional<KeepingFocus> manager(program.Window());
    OpenLink(program.Run().GetServices(), "pop://ann@localhost", nullptr);
    const auto isActive = [] { return FindWindow("TFetchMgr") && FindWindow("TFetchMgr")->isActiveWindow(); };
    EXPECT_TRUE(QTest::qWaitFor(isActive, kPatience)) << "Del would delete the message behind it.";
    QWidget& window = AwaitWindow("TFetchMgr");
    EXPECT_EQ(window.findChild<TXTreeView*>("xtList")->Nodes().RowCount(), 1);
    // With the main window in front, the command must bring forward the dispatcher that is already
    // open.
    program.Window().activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&program.Window(), kPatience));
    Fire("AccountDispatchSrvAll"_id);
    EXPECT_TRUE(QTest::qWaitFor(isActive, kPatience)) << "It may have been behind the main window.";
    window.close();
    AwaitIdle();
    EXPECT_EQ(InboxCount(), 0);

    account->Set(AutoDispatch, true);
    enum class User { Types, IsInAnotherProgram, HasNotAsked };
    // Three situations in which a dispatcher that opens by itself must not take the focus: the
    // user is typing, has turned to another window, or did not ask for the check.
    for (const User user : {User::Types, User::IsInAnotherProgram, User::HasNotAsked}) {
        // The script covers a single session, so each round needs a server of its own and the
        // account its port.
        net::testing::ScriptedServer later(kSession);
        account->Set(Pop3Port, later.Port());
        // The dispatcher of the round before must be gone, or the search below would find it
        // instead of the new one.
        ASSERT_TRUE(Soon([] { return !FindWindow("TFetchMgr"); }));
        manager.emplace(program.Window(), user == User::HasNotAsked ? KeepingFocus::From::AllWindows
                                                                    : KeepingFocus::From::ThoseThatWantNone);
        program.Window().activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&program.Window(), kPatience));
        program.Window().findChild<QWidget*>("eSearch")->setFocus();
        program.Run().GetServices().interfaces.Find<MailService>()->Checkers().CheckMail(
            *account, user != User::HasNotAsked);
        if (user == User::IsInAnotherProgram) {
            // Takes the activation from the main window and is destroyed at the end of this block,
            // before the dispatcher is awaited.
            QWidget closing;
            closing.show();
            ASSERT_TRUE(Soon([&] {
                // Asked for again at each attempt, as a single request may be ignored by the
                // desktop.
                closing.activateWindow();
                return closing.isActiveWindow();
            }));
        }
        ASSERT_TRUE(Soon([&] {
            // A key is pressed at each attempt, so the user is still typing when the list arrives.
            // The left arrow moves the cursor without changing any text.
            if (user == User::Types) QTest::keyClick(program.Window().windowHandle(), Qt::Key_Left);
            return FindWindow("TFetchMgr");
        }));
        // Lets a late activation take effect, so that the check below does not pass merely by
        // being early.
        QCoreApplication::processEvents();
        EXPECT_FALSE(isActive()) << "The user may be writing when the list arrives: " << int(user);
        AwaitWindow("TFetchMgr").close();
        AwaitIdle();
    }
}

TEST_F(NetworkWindows, AMessageLeavesThroughTheServerWhoseFilterItMeets) {
    // Builds a script for one delivery with a fixed subject. The two * lines stand for the From
    // and To headers, and the lone "C:" for the empty line before the text. A message with another
    // subject does not fit the script.
    const auto delivery = [](const std::string& subject) {
        return "S: 220 ready\nC: EHLO *\nS: 250 ok\nC: MAIL *\nS: 250 ok\nC: RCPT *\nS: 250 ok\nC: DATA\nS: "
               "354 go\n"
               "C: Subject: " +
               subject + "\nC: *\nC: *\nC:\nC: text\nC: .\nS: 250 ok\nC: QUIT\nS: 221 bye\n";
    };
    net::testing::ScriptedServer usual(delivery("home")), filtered(delivery("work"));
    std::vector<TSmtpServer> servers(2);
    for (TSmtpServer& server : servers) {
        server.Set(TSmtpServer::kHost, "localhost");
        server.Set(TSmtpServer::kActive, true);
    }
    // The first server has no filter and takes what the other does not claim; the second one's
    // filter is met by the subject "work".
    servers[0].Set(TSmtpServer::kPort, usual.Port());
    servers[1].Set(TSmtpServer::kPort, filtered.Port());
    servers[1].Set(TSmtpServer::kFilterOn, true);
    servers[1].Set(TSmtpServer::kFilter, "{\r\n `2`0`work\r\n}");
    account->Set(SeveralSmtpServers, true);
    SetSmtpServers(*account, servers);
    const Ref<FolderHandle> outbox = program.Run().Store().Folders(*account).Outbox()->Handle();
    const auto queue = [&](const std::string& subject) {
        NewMessage queued =
            NewMessage::FromBytes("Subject: " + subject + "\r\nFrom: a@x.org\r\nTo: b@x.org\r\n\r\ntext\r\n");
        queued.isOurs = true;
        return outbox->OpenBase()->AddMessage(queued);
    };
    // The assertion leaves only this lambda, not the test, which goes on to its own checks.
    const auto send = [&] {
        ASSERT_TRUE(program.Run().GetServices().interfaces.Find<MailService>()->Transfer().Send(*account));
        AwaitIdle();
    };
    ASSERT_TRUE(queue("home") && queue("work"));
    send();
    // Each script accepts only its own subject, so two clean conversations prove that both
    // messages took the right server.
    EXPECT_EQ(usual.Problem(), "");
    EXPECT_EQ(filtered.Problem(), "");

    // Without its address book, nothing tells whose server this is.
    net::testing::ScriptedServer unused(delivery("private"));
    servers[0].Set(TSmtpServer::kPort, unused.Port());
    // This filter refers to an address book named Club, which has not been created yet.
    // SetSmtpServers is called again because changes to the vector do not reach the account by
    // themselves.
    servers[1].Set(TSmtpServer::kFilter, "{\r\n `28`0`0`Club\r\n}");
    SetSmtpServers(*account, servers);
    const auto kept = queue("private");
    ASSERT_TRUE(kept);
    send();
    const auto record = outbox->OpenBase()->GetRecord(*kept);
    // The message must stay queued and not go to the server without a filter, since the last round
    // sends this same message.
    EXPECT_TRUE(record && !record->Is(MessageFlag::Deleted | MessageFlag::Parked));
    // The user has to learn the reason: the error of a job names the book that was not found.
    // Ended jobs are still listed, so this works after the wait.
    EXPECT_TRUE(std::ranges::any_of(program.Run().Connections().Jobs(), [](const auto& job) {
        return job->GetStatus().error.find("\"Club\"") != std::string::npos;
    }));

    // The book is back.
    net::testing::ScriptedServer members(delivery("private"));
    servers[1].Set(TSmtpServer::kPort, members.Port());
    SetSmtpServers(*account, servers);
    auto& books = *program.Run().GetServices().interfaces.Find<addrbook::AddressBooks>();
    const addrbook::BookPtr club = *books.CreateBook({.name = "Club"});
    addrbook::TAddressItem member;
    // The sender of the queued message, so that the filter is met once the book exists.
    member.AddAddress("a@x.org");
    ASSERT_TRUE(club->AddItem(member));
    send();
    EXPECT_EQ(members.Problem(), "");
    // "home" and "work" left in the first round and "private" in this one, so nothing remains in
    // the outbox.
    EXPECT_EQ(outbox->OpenBase()->GetCounters()->live, 0);
}

TEST_F(NetworkWindows, TheDispatcherFetchesAndDeletesExactlyTheMarkedMessages) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    constexpr int kAll = 5000;
    // Four digits with leading zeros, m0000 to m4999, make the alphabetical order of the subjects
    // the numerical one.
    for (int i = 0; i < kAll; ++i)
        servers.Deliver(QString::asprintf("Subject: m%04d\r\n\r\ntext\r\n", i).toStdString());
    account->Set(Pop3Port, servers.GetPorts().pop3);

    // Closing the window transfers nothing and frees the mailbox.
    Fire("AccountDispatchSrvNewOnly"_id);
    AwaitWindow("TFetchMgr").close();
    AwaitIdle();
    EXPECT_EQ(InboxCount(), 0);

    Fire("AccountDispatchSrvAll"_id);
    auto* list = AwaitWindow("TFetchMgr").findChild<TXTreeView*>("xtList");
    ASSERT_EQ(list->Nodes().RowCount(), kAll);
    constexpr int kSubject = 109;
    // A negative column sorts downwards, so m4999 is in the first row and m0000 in the last. The
    // marks must follow the messages and not their rows in the original order.
    list->Columns().SetSortOrder({-kSubject});
    QTest::keyClick(list, Qt::Key_F6, Qt::ShiftModifier); // Receive none,
    QTest::keyClick(list, Qt::Key_Home);
    QTest::keyClick(list, Qt::Key_Space); // but the last,
    QTest::keyClick(list, Qt::Key_End);
    // Extends the selection from m0000 to m0001, so that Delete marks both.
    QTest::keyClick(list, Qt::Key_Up, Qt::ShiftModifier);
    QTest::keyClick(list, Qt::Key_Delete); // and delete the first two.
    QTest::keyClick(list, Qt::Key_Return);
    QTest::keyClick(list, Qt::Key_F2);
    AwaitIdle();
    EXPECT_EQ(InboxCount(), 1);

    Fire("AccountDispatchSrvAll"_id);
    list = AwaitWindow("TFetchMgr").findChild<TXTreeView*>("xtList");
    // Of 5000 messages, 4998 are left: the two marked ones are gone, while the received one is
    // still on the server.
    ASSERT_EQ(list->Nodes().RowCount(), kAll - 2);
    list->Columns().SetSortOrder({kSubject});
    const TreeNode first = list->Nodes().RowToNode(0);
    // Sorted upwards, the list must now begin after the deleted m0000 and m0001. The count alone
    // would not show which two were deleted.
    EXPECT_EQ(list->Columns().GetText(first, list->Nodes().GetData(first), kSubject), "m0002");
    // The window goes when its connection does.
    program.Run().Connections().DisconnectAll(DisconnectKind::Abort);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !FindWindow("TFetchMgr"); }, kPatience));
}

}
}
