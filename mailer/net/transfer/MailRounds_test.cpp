#include "net/transfer/MailRounds.h"

#include <gtest/gtest.h>

#include <atomic>

#include "support/TestContext.h"
#include "support/WaitUntil.h"

namespace mailer {
namespace {

using namespace std::chrono_literals;
using namespace AccountProperty;

class MailRoundsTest : public testing::Test {
protected:
    // Notes which accounts are checked; "!" when the user asked for it.
    class Handler final : public TProtocolHandler {
    public:
        Handler(Ref<TUser> account, std::string& log) : TProtocolHandler(std::move(account)), log_(log) {}
        bool CheckMail(bool interactive) override {
            log_ += Account().GetName() + (interactive ? "! " : " ");
            return true;
        }
        void DispatchOnServer(bool) override {}

    private:
        std::string& log_;
    };

    void SetUp() override {
        ASSERT_TRUE(store.Load());
        checkers.Register(MailProtocol::Pop3, [this](Ref<TUser> account) {
            return std::make_unique<Handler>(std::move(account), log);
        });
        for (const char* name : {"Ann", "Bob", "Anton"}) {
            const auto made = store.AddAccount(name);
            ASSERT_TRUE(made);
            (*made)->Set(MailServer, "pop.example.org");
        }
    }
    TUser& Account(const char* name) { return *store.Accounts().FindUser(name); }
    std::string Checked() { return std::exchange(log, {}); }

    TestContext test;
    MailStore store{test.context};
    TransferContext context{.clock = test.clock, .files = test.files};
    ConnectionCentre centre{test.mainQueue, test.clock};
    UserPrompts prompts;
    MailCheckers checkers{prompts};
    MailTransfer transfer{context, store, centre, checkers};
    std::string log;
};

TEST_F(MailRoundsTest, ChecksEachAccountWhenItsPeriodIsOver) {
    Account("Ann").Set(PeriodicCheck, true);
    Account("Ann").Set(CheckPeriod, 5);
    Account("Bob").Set(PeriodicCheck, true);
    Account("Bob").Set(CheckPeriod, -90); // seconds
    Account("Anton").Set(CheckPeriod, 1); // but not by itself
    MailRounds rounds(store, checkers, transfer, prompts, test.clock);
    std::string course;
    for (int i = 0; i < 5; ++i) {
        const auto wait = *rounds.NextDue() - test.clock.Steady();
        test.clock.Set(test.clock.Now() - 1h); // the clock is set back again and again
        test.clock.Advance(std::chrono::ceil<std::chrono::milliseconds>(wait));
        rounds.CheckDue();
        course += std::to_string(std::chrono::round<std::chrono::seconds>(wait).count()) + " " + Checked();
    }
    EXPECT_EQ(course, "90 Bob 90 Bob 90 Bob 30 Ann 60 Bob ");

    test.clock.Set(test.clock.Now() + 8h); // The steady clock has stood still while the machine slept.
    EXPECT_LT(*rounds.NextDue(), test.clock.Steady());
    rounds.CheckDue();
    EXPECT_EQ(Checked(), "Ann Bob ");
}

// An automatic reply, for example, may be made while the scheduled backup runs.
TEST_F(MailRoundsTest, WhatABackupHoldsUpIsSentLater) {
    std::atomic<int> noted = 0;
    context.notSent = [&](const Ref<FolderHandle>&, const std::vector<UnsentMessage>& messages) {
        for (const UnsentMessage& message : messages) noted += message.mayRetry ? message.number : 100;
        return true;
    };
    MailRounds rounds(store, checkers, transfer, prompts, test.clock);
    TUser& ann = Account("Ann");
    ann.SetBackupRunning(true);
    EXPECT_FALSE(rounds.SendQueued(ann)); // The Outbox is empty.
    for (const std::uint32_t flags : {0u, MessageFlag::Parked}) {
        NewMessage message = NewMessage::FromBytes("To: b@x.org\r\n\r\ntext\r\n");
        message.flags = flags;
        ASSERT_TRUE(store.Folders(ann).Outbox()->Handle()->OpenBase()->AddMessage(message));
    }
    EXPECT_TRUE(rounds.SendQueued(ann));
    EXPECT_TRUE(WaitUntil([&] {
        test.mainQueue.Drain();
        return noted != 0;
    }));
    centre.Shutdown();
    EXPECT_EQ(noted, 1); // but not the draft
}

TEST_F(MailRoundsTest, TriesAgainSoonWhatFailedForWantOfANetwork) {
    Account("Ann").Set(PeriodicCheck, true);
    Account("Ann").Set(CheckPeriod, 10);
    Account("Bob").Set(CheckAtStartup, true);
    MailRounds rounds(store, checkers, transfer, prompts, test.clock);
    using enum CheckEnd;
    const auto waitAfter = [&](const char* name, CheckEnd end) {
        rounds.NoteChecked(Account(name).Number(), end);
        const auto due = rounds.NextDue();
        if (!due) return std::string("never");
        const auto wait = *due - test.clock.Steady();
        test.clock.Advance(std::chrono::ceil<std::chrono::milliseconds>(wait));
        rounds.CheckDue();
        return std::to_string(std::chrono::round<std::chrono::minutes>(wait).count()) + " " + Checked();
    };
    std::string course;
    for (const CheckEnd end : {NoServer, NoServer, NoServer, NoServer, NoServer, Done, NoServer})
        course += waitAfter("Ann", end);
    EXPECT_EQ(course, "1 Ann 2 Ann 4 Ann 8 Ann 10 Ann 10 Ann 1 Ann ");
    for (const auto& [end, wait] : {std::pair(Done, "1 Ann "), std::pair(OpenedByUser, "10 Ann ")}) {
        test.clock.Advance(9min);
        EXPECT_EQ(waitAfter("Ann", end), wait);
    }

    Account("Ann").Set(PeriodicCheck, false);
    rounds.CheckAtStart();
    EXPECT_EQ(Checked(), "Bob ");
    EXPECT_EQ(waitAfter("Bob", NoServer), "1 Bob ");
    EXPECT_EQ(waitAfter("Bob", CheckEnd::Done), "never");
    EXPECT_TRUE(rounds.Check(Account("Bob"))); // The user sees that it fails.
    EXPECT_EQ(waitAfter("Bob", NoServer), "never");

    EXPECT_EQ(Checked(), "Bob! ");
    rounds.NoteChecked(Account("Bob").Number(), CheckEnd::Done);
    rounds.CheckAtStart();
    course = Checked();
    for (int i = 0; i < 5; ++i) course += waitAfter("Bob", NoServer);
    EXPECT_EQ(course, "Bob 1 Bob 2 Bob 4 Bob 8 Bob never");
}

TEST_F(MailRoundsTest, ARepetitionSendsOnlyIfThatIsDoneByItselfAnyway) {
    TUser& ann = Account("Ann");
    ann.Set(CheckAtStartup, true);
    ann.Set(CombinedDelivery, true);
    ann.Set(SmtpHost, "smtp.example.org");
    ann.Set(CheckPeriod, 60);
    MailRounds rounds(store, checkers, transfer, prompts, test.clock);
    rounds.CheckAtStart();
    ASSERT_TRUE(store.Folders(ann).Outbox()->Handle()->OpenBase()->AddMessage(
        NewMessage::FromBytes("To: b@x.org\r\n\r\ntext\r\n")));
    for (const bool isPeriodic : {false, true}) {
        ann.Set(PeriodicCheck, isPeriodic);
        rounds.NoteChecked(ann.Number(), CheckEnd::NoServer);
        test.clock.Advance(2min);
        Checked();
        rounds.CheckDue();
        EXPECT_EQ(Checked(), "Ann ");
        EXPECT_EQ(context.sendRequests->List(ann).size(), isPeriodic ? 1u : 0u);
    }
}

TEST_F(MailRoundsTest, LeavesOutWhoWantsThat) {
    MailRounds rounds(store, checkers, transfer, prompts, test.clock);
    EXPECT_FALSE(rounds.NextDue());
    Account("Bob").Set(SkipInCheckAll, true);
    Account("Anton").Set(CheckAtStartup, true);
    rounds.CheckAtStart();
    EXPECT_EQ(Checked(), "Anton ");
    EXPECT_TRUE(rounds.CheckAll());
    EXPECT_EQ(Checked(), "Ann! Anton! ");
    EXPECT_TRUE(rounds.Check(Account("Bob")));
    EXPECT_EQ(Checked(), "Bob! ");
    EXPECT_FALSE(rounds.SendAll()); // nothing waits
}

TEST_F(MailRoundsTest, ChecksNothingByItselfAfterACancelledLogin) {
    Account("Ann").Set(PeriodicCheck, true);
    Account("Ann").Set(CheckPeriod, 5);
    MailRounds rounds(store, checkers, transfer, prompts, test.clock);
    context.cachedLogins->NoteCancelled(Account("Ann"), LogCategory::Fetch, true);
    test.clock.Advance(5min);
    rounds.CheckDue();
    EXPECT_EQ(Checked(), "");
    EXPECT_TRUE(rounds.Check(Account("Ann")));
    EXPECT_EQ(Checked(), "Ann! ");
}

TEST_F(MailRoundsTest, FindsTheAccountsOfACommandLine) {
    Account("Bob").Set(SkipInCheckAll, true);
    ASSERT_TRUE(store.AddAccount("a;b*"));
    const struct {
        const char *names, *found;
    } cases[] = {
        {" ANN ", "Ann "},
        {"*", "Ann Anton a;b* "},
        {"b*;an*", "Bob Ann Anton "},
        {"*n", "Ann Anton "},
        {"*nt*;ann", "Anton Ann "},
        {"'a;b\\*'", "a;b* "},
        {"nobody", ""},
        {"", ""},
    };
    for (const auto& c : cases) {
        std::string found;
        for (const auto& account : FindAccounts(store.Accounts(), c.names)) found += account->GetName() + " ";
        EXPECT_EQ(found, c.found) << c.names;
    }
}

}
}
