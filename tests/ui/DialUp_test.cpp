#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QLabel>

#include "net/dialup/TestNmcli.h"
#include "settings/account/UserDialog.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "support/net/MailServers.h"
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
        account->Set(MailServer, "localhost");
        account->Set(ReceiveConnection, 0);
        account->Set(PlainLoginAllowed, true);
        account->SetUserName(MailServers::kUser);
        account->SetPassword(MailServers::kPassword);
        program.Run().Begin();
        program.Run().GetSelection().SelectFolder(program.Run().Store().Folders(*account).Inbox());
    }
    void TearDown() override { qputenv("PATH", path); }
    void Fire(NameId command) { program.Window().Commands().FindProperty(command)->Fire(); }
    std::string Calls() { return PlainFiles().Read(tools / "calls").ValueOr({}); }

    const QByteArray path = qgetenv("PATH");
    const TestFolder home, tools;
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

TEST_F(DialUp, AnExchangeAccountWithoutAProviderPointsToImap) {
    account->Set(Protocol, static_cast<std::int32_t>(MailProtocol::Exchange));
    QString told;
    WhenOpen([&](QWidget& box) {
        for (const QLabel* label : box.findChildren<QLabel*>()) told += label->text();
        box.close();
    });
    Fire("AccountFetchMailCurrent"_id);
    EXPECT_TRUE(QTest::qWaitFor([&] { return told.contains("IMAP"); }));
}

}
}
