#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QLabel>

#include "backup/exchange/TestProvider.h"
#include "net/dialup/TestNmcli.h"
#include "organizer/actions/MailboxActions.h"
#include "organizer/ui/OrganizerContext.h"
#include "settings/account/UserDialog.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "support/UseServers.h"
#include "support/net/MailServers.h"
#include "support/net/ScriptedServer.h"
#include "ui/shell/Selection.h"

namespace mailer {
namespace {

using namespace AccountProperty;
using net::testing::MailServers;

class DialUp : public testing::Test {
protected:
    void SetUp() override {
        dialup::WriteScriptedNmcli(tools / "nmcli");
        qputenv("PATH", QByteArray((tools / "").c_str()) + ':' + path);
        ASSERT_TRUE(program.Started());
        account = *program.Run().Store().AddAccount("Ann");
        UseLogin(*account);
        program.Run().Begin();
        program.Run().GetSelection().SelectFolder(program.Run().Store().Folders(*account).Inbox());
    }
    void TearDown() override { qputenv("PATH", path); }
    void Fire(NameId command) { program.Window().Commands().FindProperty(command)->Fire(); }
    std::string Calls() { return PlainFiles().Read(tools / "calls").ValueOr({}); }

    const QByteArray path = qgetenv("PATH");
    const TestFolder home, tools;
    exchange::MemoryProvider provider; // It must outlive the jobs.
    Program program{home};
    Ref<TUser> account;
};

TEST_F(DialUp, AnAccountSetToDialAsksForThePasswordFetchesAndHangsUp) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    servers.Deliver("Subject: one\r\n\r\ntext\r\n");
    account->Set(Pop3Port, servers.GetPorts().pop3);
    account->Set(OwnConnection, true);
    WhenOpen([](QWidget& dialog) {
        static_cast<TUserDialog&>(dialog).ShowPage("tsNetwork");
        for (const char* name : {"rbDUN", "cbAutoDisconnect"})
            dialog.findChild<QAbstractButton*>(name)->setChecked(true);
        WindowHand(dialog).Click("bOK");
    });
    Fire("AccountEdit"_id);
    EXPECT_EQ(account->Get(DialUpName), "My:ISP");

    std::ofstream(tools / "locked") << "";
    WhenOpen("TRAS_Params", [](QWidget& dialog) {
        WindowHand(dialog).Type("ePsw", "secret");
        WindowHand(dialog).Click("bOK");
    });
    Fire("AccountFetchMailCurrent"_id);
    EXPECT_TRUE(QTest::qWaitFor([&] { return Calls().ends_with("down\n"); }, 30'000)) << Calls();
    EXPECT_THAT(Calls(), testing::HasSubstr("secret"));
    EXPECT_EQ(*program.Run().Store().Folders(*account).Inbox()->Handle()->OpenBase()->Count(), 1);
}

TEST_F(DialUp, AScheduledCheckDialsAndHangsUpOnlyIfItIsToldTo) {
    using organizer::TCheckMailAction;
    account->Set(Pop3Port, 1);
    account->Set(DialUpName, "My:ISP");
    account->Set(HangUpAfterCheck, false);
    for (const auto& option : {OwnConnection, UseDialUp}) account->Set(option, true);
    const auto action =
        program.Run().GetServices().interfaces.Find<organizer::OrganizerContext>()->classes.Create(
            {organizer::ActionKind::CheckMail, {}});
    static_cast<TCheckMailAction&>(*action).SetAccountNames({"Ann"});
    for (const bool connects : {false, true}) {
        action->Set(TCheckMailAction::kAutoConnect, connects);
        organizer::ActionRun run;
        EXPECT_TRUE(action->Execute(run));
        ASSERT_TRUE(Soon([&] { return std::filesystem::remove(tools / "listed"); }));
        EXPECT_EQ(program.Run().GetServices().connections.Jobs().empty(), !connects);
    }
    EXPECT_TRUE(Soon([&] { return Calls() == "up \ndown\n"; })) << Calls();
}

TEST_F(DialUp, AUserWhoAsksForMailWaitsForNoPause) {
    std::ofstream(tools / "busy") << "1\n2\n3\n";
    account->Set(Pop3Port, 1);
    account->Set(DialUpName, "My:ISP");
    for (const auto& option : {OwnConnection, UseDialUp}) account->Set(option, true);
    account->Set(Redials, 1);
    account->Set(DialUpHold, 3600);
    program.Run().GetServices().settings.Set<"RAS Automatic">(true);
    EXPECT_TRUE(Soon([&] {
        Fire("AccountFetchMailCurrent"_id);
        return Calls().starts_with("up \nup \nup \nup \n");
    })) << Calls();
}

TEST_F(DialUp, AbortAllHangsUpOnceTheLastJobHasEnded) {
    net::testing::ScriptedServer silent("SILENCE");
    account->Set(Pop3Port, silent.Port());
    account->Set(DialUpName, "My:ISP");
    account->Set(HangUpAfterCheck, false);
    for (const auto& option : {OwnConnection, UseDialUp}) account->Set(option, true);
    Fire("AccountFetchMailCurrent"_id);
    const auto& jobs = program.Run().GetServices().connections.Jobs();
    ASSERT_TRUE(Soon([&] { return !jobs.empty() && jobs.front()->IsBusy(); }));
    ASSERT_TRUE(Soon([&] { return FindWindow("TConnectMonitor") != nullptr; }));
    WindowHand(*FindWindow("TConnectMonitor")).Click("bAbort");
    EXPECT_TRUE(Soon([&] { return Calls() == "up \ndown\n"; })) << Calls();
}

TEST_F(DialUp, AnExchangeAccountWithAProviderFetchesAndSends) {
    const auto offer = program.Run().GetServices().interfaces.Provide<mapi::TMapiInterface>(provider);
    account->Set(Protocol, static_cast<std::int32_t>(MailProtocol::Exchange));
    account->Set(CombinedDelivery, true);
    provider.Add(provider.inbox, "in");
    FolderTree& folders = program.Run().Store().Folders(*account);
    NewMessage queued = NewMessage::FromBytes("From: ann@x.org\r\nTo: bob@x.org\r\n\r\nout\r\n");
    queued.isOurs = true;
    ASSERT_TRUE(folders.Outbox()->Handle()->OpenBase()->AddMessage(std::move(queued)));

    Fire("AccountFetchMailCurrent"_id);
    const auto count = [](TMailFolder* folder) { return *folder->Handle()->OpenBase()->Count(); };
    EXPECT_TRUE(
        QTest::qWaitFor([&] { return count(folders.Inbox()) == 1 && count(folders.Sent()) == 1; }, 30'000));
}

TEST_F(DialUp, AnExchangeAccountWithoutAProviderPointsToImap) {
    account->Set(Protocol, static_cast<std::int32_t>(MailProtocol::Exchange));
    QString told;
    WhenOpen([&](QWidget& box) {
        for (const QLabel* label : box.findChildren<QLabel*>()) told += label->text();
        box.close();
    });
    Fire("AccountFetchMailCurrent"_id);
    EXPECT_TRUE(Soon([&] { return told.contains("IMAP"); }));
}

}
}
