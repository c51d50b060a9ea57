#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QComboBox>
#include <QLabel>
#include <QProcess>
#include <QStackedWidget>
#include <QToolButton>
#include <map>

#include "app/MainStatusBar.h"
#include "support/Gate.h"
#include "support/Modal.h"
#include "support/Picture.h"
#include "support/Program.h"
#include "support/net/MailServers.h"

namespace mailer {
namespace {

using net::testing::MailServers;

constexpr int kPatience = 60'000; // ends a test that hangs, and nothing else

std::string Message(int number) {
    return "From: Bob <bob@mail.test>\r\nTo: ann@mail.test\r\nSubject: m" + std::to_string(number) +
           "\r\n\r\n" + std::string(20'000, 'x') + "\r\n";
}

// How often each message stands in the Inbox.
std::map<std::string, int> Inbox(Program& program) {
    std::map<std::string, int> subjects;
    const auto account = program.Run().Store().Accounts().All().front();
    const auto walked = program.Run().Store().Folders(*account).Inbox()->Handle()->OpenBase()->ForEach(
        {}, [&](const MessageRow& row) {
            ++subjects[std::string(row.Text(MessageField::RawSubject))];
            return true;
        });
    EXPECT_TRUE(walked);
    return subjects;
}

std::map<std::string, int> EachOnce(int count) {
    std::map<std::string, int> subjects{{"Welcome to Velora", 1}};
    for (int i = 0; i < count; ++i) subjects["m" + std::to_string(i)] = 1;
    return subjects;
}

// Makes the account as a person does who has got the address and the names of the servers, and leaves the
// password for later.
void MakeAccount(QWidget& wizard, const MailServers::Ports& ports, std::uint16_t pop3s) {
    const WindowHand hand{wizard};
    const auto goTo = [&](const char* page) {
        auto* book = wizard.findChild<QStackedWidget*>("Book");
        for (int i = 0; i < book->count() && book->currentWidget()->objectName() != QLatin1String(page); ++i)
            hand.Click("bNext");
    };
    goTo("DefaultPage");
    hand.Type("eName", "Home");
    goTo("EmailPage");
    hand.Type("eFrom", "Ann Lee");
    hand.Type("eAddress", "ann@mail.test");
    goTo("ServersPage");
    hand.Type("ePOP", MailServers::kHost);
    hand.Type("eReceivePort", QString::number(pop3s));
    hand.Type("eSMTP", MailServers::kHost);
    hand.Type("eSendPort", QString::number(ports.smtps));
    goTo("FinishPage");
    hand.Click("bNext");
}

TEST(FirstMail, ArrivesAndSurvivesAnEndByForce) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    Gate gate(servers.GetPorts().pop3s);
    constexpr int kFirst = 3, kAll = 40;
    for (int i = 0; i < kFirst; ++i) servers.Deliver(Message(i));
    const TestFolder home;
    {
        WhenOpen([](QWidget& window) {
            const WindowHand hand{window};
            hand.Type("ePassword", "correct horse");
            hand.Type("eRepeated", "correct horse");
            hand.Click("bConfirm");
        });
        Program program(home, "");
        ASSERT_TRUE(program.Started());
        WhenOpen([&](QWidget& wizard) { MakeAccount(wizard, servers.GetPorts(), gate.Port()); });
        program.Run().Begin();
        ASSERT_EQ(program.Run().Store().Accounts().All().size(), 1u);

        // The wizard has started a check. The servers' authority is unknown. Cancel ends the check and stores
        // nothing.
        WhenOpen([](QWidget& question) { WindowHand(question).Click("bCancel"); });
        ASSERT_TRUE(
            QTest::qWaitFor([&] { return !program.Window().StatusBar().Problem().isEmpty(); }, kPatience));
        EXPECT_FALSE(exists(program.Run().DataFolder() / DataFiles::TrustedServers.enciphered));

        // The next check asks again, and the user accepts the certificate permanently.
        WhenOpen([](QWidget& question) {
            WindowHand(question).Click("bAddToTrusted");
            WhenOpen([](QWidget& login) {
                const WindowHand fields{login};
                fields.Type("ePassword", MailServers::kPassword);
                fields.Click("bConfirm");
            });
        });
        program.Press("AccountFetchMailCurrent");
        const auto& counters = program.Find<QLabel>("sbCounters");
        EXPECT_TRUE(QTest::qWaitFor([&] { return counters.text() == "0 / 4"; }, kPatience))
            << counters.text().toStdString() << program.Find<QToolButton>("sbLog").toolTip().toStdString();
        EXPECT_EQ(Inbox(program), EachOnce(kFirst));
    }

    for (int i = kFirst; i < kAll; ++i) servers.Deliver(Message(i));
    gate.CloseAfter(300'000);
    QProcess velora;
    velora.start(MAILER_PROGRAM, {"/PASSWORD_FD:0", "/CHECKALL"});
    velora.write("correct horse\n");
    EXPECT_TRUE(QTest::qWaitFor([&] { return gate.IsClosed(); }, kPatience));
    velora.kill();
    EXPECT_TRUE(velora.waitForFinished());
    gate.Open();

    {
        Program program(home);
        ASSERT_TRUE(program.Started()) << program.Started().error().text;
        program.Run().Begin();
        program.Window().activateWindow();
        EXPECT_TRUE(QTest::qWaitForWindowActive(&program.Window()));
        QTest::keyClick(&program.Window(), Qt::Key_F5);
        const auto& counters = program.Find<QLabel>("sbCounters");
        EXPECT_TRUE(QTest::qWaitFor([&] { return counters.text() == "0 / 41"; }, kPatience))
            << counters.text().toStdString();
        EXPECT_TRUE(QTest::qWaitFor([&] { return program.Run().Connections().Jobs().empty(); }, kPatience));
        EXPECT_EQ(Inbox(program), EachOnce(kAll));
    }

    // Started by a clock, it ends by itself when there is nothing new.
    velora.start(MAILER_PROGRAM, {"/PASSWORD_FD:0", "/CHECKALL"});
    velora.write("correct horse\n");
    EXPECT_TRUE(velora.waitForFinished(kPatience));
    EXPECT_EQ(velora.exitCode(), 0);
}

TEST(Closing, WhileMailArrivesLeavesEachMessageOnce) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    Gate gate(servers.GetPorts().pop3);
    constexpr int kCount = 2000;
    std::map<std::string, int> expected;
    for (int i = 0; i < kCount; ++i) {
        const std::string subject = "m" + std::to_string(i);
        servers.Deliver("Subject: " + subject + "\r\n\r\n" + std::string(900, 'x') + "\r\n");
        expected[subject] = 1;
    }
    const TestFolder home;
    {
        Program program(home);
        const Ref<TUser> account = *program.Run().Store().AddAccount("Home");
        account->Set(AccountProperty::MailServer, "127.0.0.1");
        account->Set(AccountProperty::ReceiveConnection, static_cast<int>(ConnectionSecurity::None));
        account->Set(AccountProperty::PlainLoginAllowed, true);
        account->Set(AccountProperty::Pop3Port, gate.Port());
        account->Set(AccountProperty::DeleteFromServer, true);
        account->SetSecret(AccountProperty::UserName, MailServers::kUser);
        account->SetSecret(AccountProperty::Password, MailServers::kPassword);
        ASSERT_TRUE(account->SaveSettings());
    }
    // The first run is interrupted, and the second one exits when it has the rest.
    for (const char* lastAnswer : {"bOK", "bLater"}) {
        Program program(home);
        program.Run().Begin();
        const auto receiveSome = [&] {
            gate.CloseAfter(300'000);
            return QTest::qWaitFor([&] { return gate.IsClosed(); }, kPatience);
        };
        const auto close = [&](const char* answer) {
            WhenOpen("TaskFinisher", [=](QWidget& dialog) { WindowHand(dialog).Click(answer); });
            return program.Window().close();
        };
        gate.CloseAfter(0);
        program.Press("AccountFetchMailCurrent");
        ASSERT_TRUE(receiveSome()) << program.Window().StatusBar().Problem().toStdString();
        EXPECT_FALSE(close("bCancel"));
        ASSERT_TRUE(receiveSome());
        EXPECT_EQ(close(lastAnswer), lastAnswer == std::string_view("bOK"));
        gate.Open();
        ASSERT_TRUE(QTest::qWaitFor([&] { return !program.Window().isVisible(); }, kPatience));
    }
    Program program(home);
    EXPECT_EQ(Inbox(program), expected);
}

}
}
