#pragma once

// For tests alone.

#include <gtest/gtest.h>

#include <set>

#include "net/transfer/MailTransfer.h"
#include "support/TestContext.h"
#include "support/WaitUntil.h"
#include "support/net/BusyJobs.h"
#include "support/net/ScriptedServer.h"

namespace mailer {

// A store with one account, and the jobs of its network, all on the test's own thread.
struct Office {
    explicit Office(TestContext& testContext, const ActionRegistry& actions = ActionRegistry::Local())
        : test(testContext),
          context{.clock = test.clock,
                  .files = test.files,
                  .dataFolder = test.context.dataFolder,
                  .actions = actions} {
        EXPECT_TRUE(store.Load());
        if (store.Accounts().All().empty()) {
            const auto made = store.AddAccount("Ann");
            EXPECT_TRUE(made);
        }
        account = store.Accounts().All().front();
        // The scripted servers speak in the clear, which the account has to want.
        account->Set(AccountProperty::MailServer, "127.0.0.1");
        account->Set(AccountProperty::SmtpHost, "127.0.0.1");
        account->Set(AccountProperty::ReceiveConnection, 0);
        account->Set(AccountProperty::SendConnection, 0);
        account->Set(AccountProperty::PlainLoginAllowed, true);
        account->Set(AccountProperty::NewPasswordPending, false);
        account->SetUserName("ann");
        account->SetPassword("secret");
    }

    void Finish() {
        EXPECT_TRUE(WaitUntil([&] {
            test.mainQueue.Drain();
            // Slowly while a job runs, because what it has achieved, such as a login, expires.
            test.clock.Advance(std::chrono::milliseconds(HasBusyJobs(centre) ? 50 : 5000));
            centre.Update();
            return centre.Jobs().empty();
        }));
        test.mainQueue.Drain(); // The last job may have posted something since.
    }
    // What came of one check with a server that plays this.
    std::string Fetch(const std::string& script) {
        net::testing::ScriptedServer server(script);
        account->Set(AccountProperty::Pop3Port, server.Port());
        EXPECT_TRUE(checkers.CheckMail(*account, true));
        test.mainQueue.Drain();
        const auto job = centre.Jobs().front();
        Finish();
        error = job->GetStatus().error;
        return server.Problem();
    }
    std::string Send(const std::string& script) { return Send(std::vector{script}); }
    // With a script for each connection.
    std::string Send(std::vector<std::string> scripts) {
        net::testing::ScriptedServer server(std::move(scripts));
        account->Set(AccountProperty::SmtpPort, server.Port());
        EXPECT_TRUE(transfer.Send(*account));
        test.mainQueue.Drain();
        const auto job = centre.Jobs().front();
        Finish();
        error = job->GetStatus().error;
        return server.Problem();
    }
    void Queue(const std::string& message) {
        NewMessage queued = NewMessage::FromBytes(message);
        queued.isOurs = true;
        queued.withoutLocalFiles = false;
        EXPECT_TRUE(store.Folders(*account).Outbox()->Handle()->OpenBase()->AddMessage(queued));
    }
    std::multiset<std::string> Subjects(TMailFolder* folder) const {
        std::multiset<std::string> subjects;
        EXPECT_TRUE(folder->Handle()->OpenBase()->ForEach({}, [&](const MessageRow& row) {
            subjects.insert(std::string(row.Text(MessageField::RawSubject)));
            return true;
        }));
        return subjects;
    }
    std::multiset<std::string> Inbox() const { return Subjects(store.Folders(*account).Inbox()); }

    TestContext& test;
    TransferContext context;
    MailStore store{test.context};
    ConnectionCentre centre{test.mainQueue, test.clock};
    UserPrompts prompts;
    MailCheckers checkers{prompts};
    MailTransfer transfer{context, store, centre, checkers};
    Ref<TUser> account;
    std::string error; // of the last job
};

}
