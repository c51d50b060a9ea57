/*
 * Takes one account through the conditions of CheckMail in turn: no handler, no server, everything
 * present, and a running backup. The stub handler always reports a started check, so a false
 * result comes from MailCheckers itself.
 */
#include <gtest/gtest.h>

#include "net/transfer/MailCheckers.h"
#include "support/TestStore.h"

namespace mailer {
namespace {

using Checkers = TestStore;

TEST_F(Checkers, AccountsWithoutAServerAreNotChecked) {
    struct Handler : TProtocolHandler {
        using TProtocolHandler::TProtocolHandler;
        bool CheckMail(bool) override { return true; }
        void DispatchOnServer(bool) override {}
    };
    struct : UserPrompts {
        int asked = 0;
        Answer Ask(const Prompt&, bool&) override { return ++asked, Answer::Ok; }
    } prompts;
    MailCheckers checkers(prompts);
    EXPECT_FALSE(checkers.CheckMail(*ann, true));
    for (const MailProtocol protocol : {MailProtocol::Pop3, MailProtocol::Imap})
        checkers.Register(protocol, [](Ref<TUser> account) { return std::make_unique<Handler>(account); });
    EXPECT_FALSE(checkers.CheckMail(*ann, true));
    // One prompt after two failed checks shows that the missing handler was not reported to the
    // user.
    EXPECT_EQ(prompts.asked, 1);
    ann->Set(AccountProperty::MailServer, "pop.example.org");
    EXPECT_TRUE(checkers.CheckMail(*ann, true));
    ann->SetBackupRunning(true);
    EXPECT_FALSE(checkers.CheckMail(*ann, true));
}

}
}
