#include "addrbook/AddressBooks.h"

#include <gtest/gtest.h>

#include "addrbook/history/MailHistory.h"
#include "net/ui/MailService.h"
#include "store/config/Settings.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "support/WaitUntil.h"
#include "support/net/BusyJobs.h"
#include "support/net/ScriptedServer.h"

namespace mailer {
namespace {

TEST(AddressBooksInTheProgram, ExpandListsAndCollectCorrespondents) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    Services& services = program.Run().GetServices();
    auto& books = *services.interfaces.Find<addrbook::AddressBooks>();
    auto& history = *services.interfaces.Find<addrbook::TMailHistory>();
    MailRounds& rounds = services.interfaces.Find<MailService>()->Rounds();
    ASSERT_TRUE(services.store.AddAccount("Ann"));
    const Ref<TUser> account = services.store.Accounts().All().front();

    // Only the message to the known list reaches the server.
    net::testing::ScriptedServer smtp(
        "S: 220 ready\nC: EHLO *\nS: 250 ok\nC: MAIL FROM:<ann@x.org>*\nS: 250 ok\nC: RCPT "
        "TO:<bob@x.org>*\nS: 250 ok\n"
        "C: RCPT TO:<noreply@x.org>*\nS: 250 ok\nC: DATA\nS: 354 go\nC: From: *\nC: To: Bob <bob@x.org>, "
        "noreply@x.org\n"
        "C:\nC: text\nC: .\nS: 250 ok\nC: QUIT\nS: 221 bye\n");
    net::testing::ScriptedServer pop3(
        "S: +OK\nC: CAPA\nS: -ERR\nC: USER ann\nS: +OK\nC: PASS secret\nS: +OK\nC: STAT\nS: +OK 1 60\nC: "
        "LIST\nS: +OK\n"
        "S: 1 60\nS: .\nC: UIDL\nS: +OK\nS: 1 a\nS: .\nC: RETR 1\nS: +OK\nS: From: Carl <carl@x.org>\nS:\nS: "
        "text\nS: .\n"
        "C: QUIT\nS: +OK\n");
    using namespace AccountProperty;
    for (const auto& host : {MailServer, SmtpHost}) account->Set(host, "127.0.0.1");
    for (const auto& security : {ReceiveConnection, SendConnection}) account->Set(security, 0);
    account->Set(SmtpPort, smtp.Port());
    account->Set(Pop3Port, pop3.Port());
    account->Set(PlainLoginAllowed, true);
    account->Set(NewPasswordPending, false);
    account->SetUserName("ann");
    account->SetPassword("secret");

    for (const char* member : {"Bob <bob@x.org>", "noreply@x.org"})
        ASSERT_TRUE(books.AddAddressToBook(nullptr, member, "Friends"));
    ASSERT_TRUE(history.WriteDoNotTrack(">noreply"));
    services.settings.Set<"AddressHistoryTrackIn">(true);
    services.settings.Set<"AddressHistoryTrackOut">(true);
    for (const std::string to : {"Nobody <list>, dora@x.org", "friends <list>"}) {
        NewMessage queued = NewMessage::FromBytes("From: ann@x.org\r\nTo: " + to + "\r\n\r\ntext\r\n");
        queued.isOurs = true;
        ASSERT_TRUE(services.store.Folders(*account).Outbox()->Handle()->OpenBase()->AddMessage(queued));
    }
    rounds.Send(*account);
    rounds.Check(*account);
    ASSERT_TRUE(WaitUntil([&] {
        QCoreApplication::processEvents();
        return !HasBusyJobs(services.connections) && history.GetItems()->size() >= 2;
    }));
    EXPECT_EQ(smtp.Problem(), "");
    EXPECT_EQ(MailTransfer::CountQueued(services.store, *account), 1u);
    EXPECT_EQ(history.GetItems()->size(), 2u);
    const auto bob = history.Find("bob@x.org").ValueOr({}), carl = history.Find("carl@x.org").ValueOr({});
    EXPECT_TRUE(bob.name == "Bob" && bob.lastTo && !bob.lastFrom);
    EXPECT_TRUE(carl.name == "Carl" && carl.lastFrom && !carl.lastTo);
}

TEST(AddressBooksInTheProgram, OfferToRecoverADamagedBook) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    Services& services = program.Run().GetServices();
    const addrbook::BookPtr book = services.interfaces.Find<addrbook::AddressBooks>()->DefaultBook();
    ASSERT_TRUE(book->AddItem({"Ann", "ann@x.org"}));
    ASSERT_TRUE((*services.files.Open(book->FileName(), platform::OpenMode::Write))->WriteAt(0, "damage"));
    EXPECT_FALSE(book->AddItem({"Bob", "bob@x.org"}));

    // Enter accepts the offer, and then closes the report.
    bool isReported = false;
    WhenOpen([&](QWidget& question) {
        WhenOpen([&](QWidget& report) {
            isReported = true;
            QTest::keyClick(&report, Qt::Key_Return);
        });
        QTest::keyClick(&question, Qt::Key_Return);
    });
    ASSERT_TRUE(WaitUntil([&] { return QCoreApplication::processEvents(), isReported; }));
    EXPECT_TRUE(book->AddItem({"Bob", "bob@x.org"}));
    EXPECT_EQ(book->Contents()->Contacts().size(), 2u);
}

}
}
