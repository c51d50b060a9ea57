#include <gtest/gtest.h>

#include <fstream>
#include <mutex>

#include "core/Log.h"
#include "core/Texts.h"
#include "crypto/Hash.h"
#include "message/rfc822/HeaderDate.h"
#include "message/text/Url.h"
#include "net/TextNames.h"
#include "net/transfer/DispatchRound.h"
#include "net/transfer/LargeMessage.h"
#include "net/transfer/MailRounds.h"
#include "net/transfer/OutboxFiler.h"
#include "net/transfer/SendNotes.h"
#include "net/transfer/TextNames.h"
#include "store/accounts/NtlmTrust.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/ServerLists.h"
#include "store/actions/StandardActions.h"
#include "store/config/Settings.h"
#include "store/outbox/Outgoing.h"
#include "store/outbox/SecondDelivery.h"
#include "support/CrashFiles.h"
#include "support/TestOffice.h"

namespace mailer {
namespace {

using Subjects = std::multiset<std::string>;

const std::string kLogin = "S: +OK ready\nC: CAPA\nS: -ERR\nC: USER ann\nS: +OK\nC: PASS secret\nS: +OK\n";
std::string Listing(const std::string& uidls, int count) {
    std::string sizes;
    for (int i = 1; i <= count; ++i) sizes += "S: " + std::to_string(i) + " 21\n";
    return "C: STAT\nS: +OK " + std::to_string(count) + " 60\nC: LIST\nS: +OK\n" + sizes +
           "S: .\nC: UIDL\nS: +OK\n" + uidls + "S: .\n";
}
std::string Message(int number) {
    const std::string n = std::to_string(number);
    return "C: RETR " + n + "\nS: +OK\nS: Subject: m" + n + "\nS:\nS: text\nS: .\n";
}

// Answers a command with a message whose size is the same for all subjects of two characters.
std::string Answer(const std::string& command, const std::string& subject, const std::string& body = "text") {
    return "C: " + command + "\nS: +OK\nS: Subject: " + subject + "\nS:\nS: " + body + "\nS: .\n";
}
const std::string kQuit = "C: QUIT\nS: +OK\n";
// Each check compares the first and the last message that is known by a short id, and every other one before
// it is deleted.
std::string Header(int number) {
    const std::string n = std::to_string(number);
    return Answer("TOP " + n + " 0", "m" + n);
}
std::string Deletion(int number) {
    return Header(number) + "C: DELE " + std::to_string(number) + "\nS: +OK\n";
}

class AccountLog {
public:
    std::size_t Count(std::string_view text) {
        const std::lock_guard lock(mutex_);
        return static_cast<std::size_t>(std::ranges::count_if(
            lines_, [&](const std::string& line) { return line.find(text) != line.npos; }));
    }

private:
    std::mutex mutex_; // Guards lines_.
    std::vector<std::string> lines_;
    EventWatcher watcher_ = WatchEvents({}, [this](const TLogEvent& event) {
        const std::lock_guard lock(mutex_);
        lines_.push_back(event.text);
    });
};

TEST(Pop3Job, FetchesWhatIsNewAndDeletesOnlyWhatIsSafe) {
    TestContext test;
    Office office(test);
    const std::string both = Listing("S: 1 a\nS: 2 b\n", 2);
    EXPECT_EQ(office.Fetch(kLogin + both + Message(1) + Message(2) + "C: QUIT\nS: +OK\n"), "");
    EXPECT_EQ(office.Inbox(), (Subjects{"m1", "m2"}));
    EXPECT_EQ(office.account->Get(AccountProperty::LastCompleteCheck), GetToday(test.clock));

    // The next check finds one more. From now on the account wants deleted there what it fetches.
    office.account->Set(AccountProperty::DeleteFromServer, true);
    EXPECT_EQ(office.Fetch(kLogin + Listing("S: 1 a\nS: 2 b\nS: 3 c\n", 3) + Header(1) + Header(2) +
                           Message(3) + "C: DELE 3\nS: +OK\nC: QUIT\nS: +OK\n"),
              "");
    EXPECT_EQ(office.Inbox(), (Subjects{"m1", "m2", "m3"}));
    EXPECT_TRUE(office.account->DeleteFromServer().All().empty());
}

// Otherwise, the rules would take this mail for old if nobody had checked for weeks.
TEST(Pop3Job, MailThatAwaitsItsRulesHasNotBeenThereBefore) {
    struct Rules final : ArrivalHook {
        explicit Rules(bool canRun) : canRun(canRun) {}
        void AfterStore(std::span<ArrivedMessage> messages) override {
            for (ArrivedMessage& message : messages) message.postponed = !canRun;
        }
        const bool canRun;
    };
    TestContext test;
    ActionRegistry actions;
    bool canRun = false;
    actions.Arrivals().Register(ArrivalStage::Filters,
                                [&](TUser&, std::stop_token) { return std::make_unique<Rules>(canRun); });
    Office office(test, actions);
    const std::string one = kLogin + Listing("S: 1 a\n", 1);
    EXPECT_EQ(office.Fetch(one + Message(1) + kQuit), "");
    EXPECT_EQ(office.account->Get(AccountProperty::LastCompleteCheck), 0);
    canRun = true;
    EXPECT_EQ(office.Fetch(one + Header(1) + kQuit), "");
    EXPECT_EQ(office.account->Get(AccountProperty::LastCompleteCheck), GetToday(test.clock));
}

// Gmail hands out much mail in portions, the oldest first. Rules pass on all that is new since the last
// check, but nothing that was there before the account.
TEST(Pop3Job, OnlyInANewAccountTheNextPortionHasBeenThereBefore) {
    TestContext test;
    Office office(test);
    const std::int64_t today = GetToday(test.clock);
    const auto fetchPortion = [&](const std::string& id) {
        const std::string message =
            "C: RETR 1\nS: +OK\nS: Received: by x.org; Mon, 20 Apr 2026 12:00:00 +0000\nS:\nS: "
            "text\nS: .\n";
        EXPECT_EQ(office.Fetch(kLogin + Listing("S: 1 " + id + "\n", 1) + message + kQuit), "");
        return office.account->Get(AccountProperty::LastCompleteCheck);
    };
    EXPECT_EQ(fetchPortion("a"), today);
    office.account->Set(AccountProperty::LastCompleteCheck, today - 21);
    EXPECT_EQ(fetchPortion("b"), today - 14);
}

TEST(Pop3Job, ABrokenConnectionLeavesNoHalfMessageAndNothingIsFetchedTwice) {
    TestContext test;
    Office office(test);
    const std::string both = Listing("S: 1 a\nS: 2 b\n", 2);
    office.Fetch(kLogin + both + Message(1) + "C: RETR 2\nS: +OK\nS: Subject: m2\nCUT\n");
    EXPECT_EQ(office.Inbox(), Subjects{"m1"});
    EXPECT_EQ(office.Fetch(kLogin + both + Header(1) + Message(2) + "C: QUIT\nS: +OK\n"), "");
    EXPECT_EQ(office.Inbox(), (Subjects{"m1", "m2"}));

    // A run that was ended between storing and remembering: the messages are fetched and recognised.
    EXPECT_TRUE(office.account->Retrieved().Keep([](const std::string&) { return false; }));
    EXPECT_EQ(office.Fetch(kLogin + both + Message(1) + Message(2) + "C: QUIT\nS: +OK\n"), "");
    EXPECT_EQ(office.Inbox(), (Subjects{"m1", "m2"}));

    // One that was ended while it stored: a text is there, and nothing that was noted about it.
    FolderBase inbox = office.store.Folders(*office.account).Inbox()->Handle()->OpenBase();
    ASSERT_TRUE(inbox->AddMessage(NewMessage::FromBytes("Subject: m3\r\n\r\ntext\r\n")));
    const std::string four = Listing("S: 1 a\nS: 2 b\nS: 3 c\nS: 4 d\n", 4);
    const std::string again = "C: RETR 4\nS: +OK\nS: Subject: m3\nS:\nS: text\nS: .\n"; // it was sent twice
    EXPECT_EQ(office.Fetch(kLogin + four + Header(1) + Header(2) + Message(3) + again + "C: QUIT\nS: +OK\n"),
              "");
    EXPECT_EQ(office.Inbox(), (Subjects{"m1", "m2", "m3", "m3"}));
}

TEST(Pop3Job, RecognisesOldMailThatIsFetchedAgain) {
    TestContext test;
    Office office(test);
    const std::string check = kLogin + Listing("S: 1 a\nS: 2 b\n", 2) + Message(1) + Message(2) + kQuit;
    EXPECT_EQ(office.Fetch(check), "");
    FolderBase inbox = office.store.Folders(*office.account).Inbox()->Handle()->OpenBase();
    std::vector<NewMessage> later(5000, NewMessage::FromBytes("Subject: later\r\n\r\ntext\r\n"));
    ASSERT_TRUE(inbox->AddMessages(std::move(later)));
    EXPECT_TRUE(office.account->Retrieved().Keep([](const std::string&) { return false; }));
    EXPECT_EQ(office.Fetch(check), "");
    EXPECT_EQ(inbox->Count().ValueOr(0), 5002);
}

// Plays the user of the dispatcher. `choices` has one hexadecimal digit of flags for each message.
void Choose(Office& office, std::string choices, int viewed = 0) {
    office.context.dispatch = [choices, viewed](std::shared_ptr<DispatchRound> round) {
        EXPECT_EQ(round->entries.size(), choices.size());
        if (viewed) round->RequestMessage(viewed);
        for (std::size_t i = 0; i < std::min(choices.size(), round->entries.size()); ++i)
            round->entries[i].message.flags =
                static_cast<std::uint16_t>(std::stoi(choices.substr(i, 1), nullptr, 16));
        round->StartTransfer();
    };
}

TEST(Pop3Job, DoesWhatTheDispatchersUserChose) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::AutoDispatch, true);
    std::vector<MessageNumber> opened;
    office.context.open = [&](std::uint32_t, MessageNumber number) { opened.push_back(number); };

    // Receive and open; mark as read; leave for later; delete. A request that is under way is served first.
    Choose(office, "B105", 3);
    EXPECT_EQ(office.Fetch(kLogin + Listing("S: 1 a\nS: 2 b\nS: 3 c\nS: 4 d\n", 4) + Header(1) + Header(2) +
                           Header(3) + Header(4) + Message(3) + Message(1) + "C: DELE 4\nS: +OK\n" + kQuit),
              "");
    EXPECT_EQ(office.Inbox(), Subjects{"m1"});
    EXPECT_EQ(opened.size(), 1u);

    // Only the message that was left is offered again. Cancelling changes nothing.
    const std::string three = kLogin + Listing("S: 1 a\nS: 2 b\nS: 3 c\n", 3);
    office.context.dispatch = [](std::shared_ptr<DispatchRound> round) { round->Cancel(); };
    EXPECT_EQ(office.Fetch(three + Header(1) + Header(2) + Header(3) + kQuit), "");
    EXPECT_EQ(office.error, "");

    // Among all messages, the user withdraws a pending deletion and makes one count as new again.
    office.account->Set(AccountProperty::DispatchAll, true);
    ASSERT_TRUE(office.account->DeleteFromServer().Add({"a"}));
    Choose(office, "101");
    EXPECT_EQ(office.Fetch(three + Header(1) + Header(2) + Header(3) + kQuit), "");
    office.account->Set(AccountProperty::AutoDispatch, false);
    EXPECT_EQ(office.Fetch(three + Header(1) + Header(3) + Message(2) + kQuit), "");

    // The age deletes only what has been received.
    office.account->Set(AccountProperty::LeaveForDays, true);
    office.account->Set(AccountProperty::LeaveDays, 14);
    test.clock.Advance(std::chrono::days(15));
    EXPECT_EQ(office.Fetch(three + Header(1) + Header(2) + Header(3) +
                           "C: DELE 1\nS: +OK\nC: DELE 2\nS: +OK\n" + kQuit),
              "");
}

// Otherwise, deleting the new copy would count as deleting the message, and a restore would not fetch it.
TEST(Pop3Job, CountsFiledMailThatIsFetchedOnceMoreAsAnotherCopy) {
    const std::string one = kLogin + Listing("S: 1 a\n", 1), header = Header(1);
    for (const bool receives : {true, false}) {
        TestContext test;
        Office office(test);
        office.Fetch(one + Message(1) + kQuit);
        FolderBase inbox = office.store.Folders(*office.account).Inbox()->Handle()->OpenBase();
        const MessageNumber number = 1;
        ASSERT_TRUE(inbox->DeleteMessages({&number, 1}, true)); // It is in another folder now.
        office.account->Set(AccountProperty::AutoDispatch, true);
        office.account->Set(AccountProperty::DispatchAll, true);
        Choose(office, receives ? "3" : "0");
        EXPECT_EQ(office.Fetch(one + header + (receives ? Message(1) : "") + kQuit), "");
        office.account->Set(AccountProperty::AutoDispatch, false);
        EXPECT_EQ(office.Fetch(one + (receives ? Header(1) : Message(1)) + kQuit), "");
        EXPECT_EQ(office.Inbox(), Subjects{"m1"});
        CountCopies(*office.account, {"a"}, -1);
        for (const ReceivedEntry& entry : ParseReceivedLines(office.account->Retrieved().Text().ValueOr("")))
            EXPECT_EQ(entry.copies, 1) << receives;
        CountCopies(*office.account, {"a"}, -1);
        EXPECT_EQ(ParseReceivedLines(office.account->Retrieved().Text().ValueOr("")).at(0).copies, 0);
    }
}

// After a restore, the history lacks a message whose other copy was kept and is lost.
TEST(Pop3Job, AfterARestoreADeletedCopyHidesNoMessageThatIsWanted) {
    const std::string one = kLogin + Listing("S: 1 a\n", 1);
    for (const bool isChosen : {true, false}) {
        TestContext test;
        Office office(test);
        office.Fetch(one + Message(1) + kQuit);
        const Ref<FolderHandle> inbox = office.store.Folders(*office.account).Inbox()->Handle();
        const MessageNumber number = 1;
        const auto deletion =
            office.context.actions.SetValues(inbox, {&number, 1}, {.setFlags = MessageFlag::Deleted});
        ASSERT_TRUE(deletion && deletion->ExecuteAndWait().AllDone());
        office.account->Set(AccountProperty::ExpectsRepeatedMail, true);
        office.account->Set(AccountProperty::AutoDispatch, isChosen);
        office.account->Set(AccountProperty::DispatchAll, true);
        Choose(office, "3");
        ASSERT_TRUE(office.account->Retrieved().Keep([&](const std::string&) { return isChosen; }));
        const std::string header = isChosen ? Header(1) : "";
        EXPECT_EQ(office.Fetch(one + header + Message(1) + kQuit), "");
        EXPECT_EQ(office.Inbox(), Subjects{"m1"});
    }
}

// The user may have made an account by hand before restoring the real one, and delete it afterwards.
TEST(Pop3Job, AfterARestoreAnotherAccountsOwnCopyHidesNoMessage) {
    for (const char* serverId : {"a", ""}) { // fetched there, or moved there by the user
        TestContext test;
        Office office(test);
        const auto other = office.store.AddAccount("Other");
        ASSERT_TRUE(other);
        NewMessage copy = NewMessage::FromBytes("Subject: m1\r\n\r\ntext\r\n");
        copy.serverId = serverId;
        ASSERT_TRUE(office.store.Folders(**other).Inbox()->Handle()->OpenBase()->AddMessage(copy));
        office.account->Set(AccountProperty::ExpectsRepeatedMail, true);
        EXPECT_EQ(office.Fetch(kLogin + Listing("S: 1 a\n", 1) + Message(1) + kQuit), "");
        EXPECT_EQ(office.Inbox(), *serverId ? Subjects{"m1"} : Subjects{});
    }
}

// Once this account has deleted the message on the server, the IMAP account has lost it, too.
TEST(Pop3Job, AfterARestoreAnImapAccountOfTheSameMailboxHidesNoMessage) {
    TestContext test;
    Office office(test);
    const auto other = office.store.AddAccount("Other");
    ASSERT_TRUE(other);
    (*other)->Set(AccountProperty::Protocol, static_cast<int>(MailProtocol::Imap));
    ASSERT_TRUE(office.store.Folders(**other).Inbox()->Handle()->OpenBase()->AddMessage(
        NewMessage::FromBytes("Subject: m1\r\n\r\ntext\r\n")));
    office.account->Set(AccountProperty::ExpectsRepeatedMail, true);
    EXPECT_EQ(office.Fetch(kLogin + Listing("S: 1 a\n", 1) + Message(1) + kQuit), "");
    EXPECT_EQ(office.Inbox(), Subjects{"m1"});
}

TEST(Pop3Job, TheDispatchersUserOverridesAnUnconfirmedDeletion) {
    const std::string one = kLogin + Listing("S: 1 a\n", 1);
    for (const bool receives : {false, true}) {
        TestContext test;
        Office office(test);
        office.account->Set(AccountProperty::DeleteFromServer, true);
        office.Fetch(one + Message(1) + "C: DELE 1\nS: +OK\nC: QUIT\nCUT\n");
        office.account->Set(AccountProperty::AutoDispatch, true);
        Choose(office, receives ? "3" : "1");
        EXPECT_EQ(office.Fetch(one + Header(1) + (receives ? Message(1) : "") + kQuit), "");
        office.account->Set(AccountProperty::AutoDispatch, false);
        EXPECT_EQ(office.Fetch(one + Header(1) + kQuit), "");
        EXPECT_EQ(office.Inbox(), Subjects{"m1"});
    }
}

TEST(Pop3Job, ADeletionRequestedWhileTheDispatcherIsOpenIsKept) {
    TestContext test;
    Office office(test);
    office.Fetch(kLogin + Listing("S: 1 a\n", 1) + Message(1) + kQuit);
    office.account->Set(AccountProperty::AutoDispatch, true);
    office.context.dispatch = [&](std::shared_ptr<DispatchRound> round) {
        EXPECT_TRUE(office.account->DeleteFromServer().Add({"a"}));
        round->StartTransfer();
    };
    EXPECT_EQ(
        office.Fetch(kLogin + Listing("S: 1 a\nS: 2 b\n", 2) + Header(1) + Header(2) + Message(2) + kQuit),
        "");
    EXPECT_EQ(office.account->DeleteFromServer().All(), std::vector<std::string>{"a"});
}

// If a check followed by itself, it would fetch everything, and delete it on the server, while the user is
// still choosing.
TEST(Pop3Job, NoCheckFollowsWhenTheUserLosesTheConnection) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::PeriodicCheck, true);
    office.account->Set(AccountProperty::CheckPeriod, 600);
    MailRounds rounds(office.store, office.checkers, office.transfer, office.prompts, test.clock);
    office.context.checked = [&](std::uint32_t account, CheckEnd end) {
        test.mainQueue.Post([&rounds, account, end] { rounds.NoteChecked(account, end); });
    };
    bool isShown = false;
    office.context.dispatch = [&](auto&&) { isShown = true; };
    const auto isCheckDueSoon = [&](const std::string& answers, const std::function<void()>& begin) {
        net::testing::ScriptedServer server(kLogin + Listing("S: 1 a\n", 1) + answers + "CLOSE");
        office.account->Set(AccountProperty::Pop3Port, server.Port());
        begin();
        test.mainQueue.Drain();
        office.Finish();
        EXPECT_EQ(server.Problem(), "");
        return *rounds.NextDue() - test.clock.Steady() < std::chrono::hours(1);
    };
    TProtocolHandler& handler = *office.checkers.GetMailChecker(*office.account);
    for (const std::function<void()>& choose :
         {std::function<void()>([&] { handler.DispatchOnServer(true); }),
          std::function<void()>([&] { handler.DispatchOnServer(false); }),
          std::function<void()>([&] { handler.FetchByUrl("pop://ann@127.0.0.1/a"); })}) {
        EXPECT_TRUE(isCheckDueSoon("C: RETR 1\n", [&] { handler.CheckMail(false); }));
        isShown = false;
        EXPECT_FALSE(isCheckDueSoon(Header(1), choose));
        EXPECT_TRUE(isShown);
    }
}

TEST(Pop3Job, ACheckThatIsDueWhileTheUserChoosesIsLeftOut) {
    TestContext test;
    Office office(test);
    std::atomic<bool> isShown = false;
    office.context.dispatch = [&](auto&&) { isShown = true; };
    net::testing::ScriptedServer server(kLogin + Listing("S: 1 a\n", 1) + Header(1) + "SILENCE");
    office.account->Set(AccountProperty::Pop3Port, server.Port());
    office.checkers.GetMailChecker(*office.account)->DispatchOnServer(true);
    EXPECT_TRUE(WaitUntil([&] { return test.mainQueue.Drain(), isShown.load(); }));
    for (const bool isAsked : {false, true}) {
        EXPECT_TRUE(office.checkers.CheckMail(*office.account, isAsked));
        test.mainQueue.Drain();
        EXPECT_EQ(office.centre.Jobs().size(), isAsked ? 2u : 1u);
    }
    office.centre.DisconnectAll(DisconnectKind::Abort);
    office.Finish();
}

TEST(Pop3Job, ACheckThatWaitsForTheUsersChoiceEndsIfTheConnectionDoes) {
    for (const bool isLost : {true, false}) {
        TestContext test;
        Office office(test);
        std::shared_ptr<DispatchRound> round;
        office.context.dispatch = [&](const std::shared_ptr<DispatchRound>& shown) {
            test.mainQueue.Post([&round, shown] { round = shown; });
        };
        const std::string listing = kLogin + Listing("S: 1 a\n", 1);
        net::testing::ScriptedServer server(std::vector{
            listing + Header(1) + (isLost ? "C: RETR 1\nCLOSE" : kQuit), listing + Message(1) + kQuit});
        office.account->Set(AccountProperty::Pop3Port, server.Port());
        office.checkers.GetMailChecker(*office.account)->DispatchOnServer(true);
        ASSERT_TRUE(WaitUntil([&] { return test.mainQueue.Drain(), round; }));
        EXPECT_TRUE(office.checkers.CheckMail(*office.account, true));
        test.mainQueue.Drain();
        const auto check = office.centre.Jobs().back();
        isLost ? round->RequestMessage(1) : round->Cancel();
        office.Finish();
        EXPECT_EQ(office.Inbox().size(), isLost ? 0u : 1u);
        EXPECT_EQ(check->GetStatus().error.empty(), !isLost);
    }
}

TEST(Pop3Job, CachesAPasswordThatIsNotStored) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::AskPassword, true);
    office.account->Set(AccountProperty::CachePassword, true);
    office.account->Set(AccountProperty::PasswordCacheTime, 600'000);
    int questions = 0;
    office.context.askLogin = [&](const auto&...) {
        ++questions;
        return LoginAnswer{{"ann", "secret"}};
    };
    for (const auto& [hours, expected] : {std::pair(0, 1), std::pair(0, 1), std::pair(10'000, 2)}) {
        // The steady clock stands still while the machine sleeps.
        test.clock.Set(test.clock.Now() + std::chrono::hours(hours));
        EXPECT_EQ(office.Fetch(kLogin + "C: STAT\nS: +OK 0 0\n" + kQuit), "");
        EXPECT_EQ(questions, expected);
    }
}

TEST(Pop3Job, RemembersWhatTheServerDoesNotDelete) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::DeleteFromServer, true);
    ASSERT_TRUE(office.account->DeleteFromServer().Add({"long gone"}));
    const std::string one = kLogin + Listing("S: 1 a\n", 1);
    EXPECT_EQ(office.Fetch(one + Message(1) + "C: DELE 1\nS: -ERR not now\nC: QUIT\nS: +OK\n"), "");
    EXPECT_EQ(office.account->DeleteFromServer().All(), std::vector<std::string>{"a"});
    EXPECT_EQ(office.Fetch(one + Deletion(1) + kQuit), "");
    EXPECT_TRUE(office.account->DeleteFromServer().All().empty());
}

TEST(Pop3Job, AMailboxThatWasEmptyForACheckIsNotFetchedAgain) {
    TestContext test;
    Office office(test);
    const std::string both = kLogin + Listing("S: 1 b\nS: 2 0000000a5f3c2b1d\n", 2);
    EXPECT_EQ(office.Fetch(both + Message(1) + Message(2) + kQuit), "");
    EXPECT_EQ(office.Fetch(kLogin + "C: STAT\nS: +OK 0 0\n" + kQuit), "");
    EXPECT_EQ(office.Fetch(both + Answer("RETR 1", "n1") + kQuit), "") << "only a short id may be used again";
    EXPECT_EQ(office.Inbox(), (Subjects{"m1", "m2", "n1"}));
}

TEST(Pop3Job, AWrongClockDeletesNoOldMessagesOnTheServer) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::LeaveForDays, true);
    office.account->Set(AccountProperty::LeaveDays, 14);
    const std::string one = kLogin + Listing("S: 1 a\n", 1);
    EXPECT_EQ(office.Fetch(one + Message(1) + kQuit), "");
    test.clock.Advance(std::chrono::days(3650));
    EXPECT_EQ(office.Fetch(one + Header(1) + kQuit), "");
    test.clock.Advance(-std::chrono::days(3650 - 13));
    EXPECT_EQ(office.Fetch(one + Header(1) + kQuit), "");
    test.clock.Advance(std::chrono::days(2));
    EXPECT_EQ(office.Fetch(one + Deletion(1) + kQuit), "");
}

TEST(Pop3Job, AnotherProviderGetsAHistoryOfItsOwn) {
    TestContext test;
    Office office(test);
    const std::string one = kLogin + Listing("S: 1 a\n", 1);
    EXPECT_EQ(office.Fetch(one + Message(1) + kQuit), "");
    ASSERT_TRUE(office.account->DeleteFromServer().Add({"a"}));
    office.account->Set(AccountProperty::MailServer, "localhost");
    test.clock.Advance(std::chrono::hours(1));
    EXPECT_EQ(office.Fetch(one + Answer("RETR 1", "n1") + kQuit), "");
    EXPECT_EQ(office.Inbox(), (Subjects{"m1", "n1"}));

    // Deleting the old provider's message must not delete the new one's.
    office.account->Set(AccountProperty::DeleteTrashFromServer, true);
    const Ref<FolderHandle> inbox = office.store.Folders(*office.account).Inbox()->Handle();
    const MessageNumber old = *inbox->OpenBase()->NumberAt(0);
    ActionRegistry().SetValues(inbox, {&old, 1}, {.setFlags = MessageFlag::Deleted})->ExecuteAndWait();
    EXPECT_TRUE(office.account->DeleteFromServer().All().empty());
}

// Some servers number their mail alike, so equal ids alone prove nothing.
TEST(Pop3Job, AMailboxIsKnownUnderANewNameByAMessageThatIsHere) {
    const std::string both = "S: 1 0000000a5f3c2b1d\nS: 2 0000000b5f3c2b1d\n";
    const std::string comparison =
        "C: STAT\nS: +OK 2 60\nC: UIDL\nS: +OK\n" + both + "S: .\n" + "C: TOP 1 0\nS: +OK\nS: ";
    const std::string same = comparison + "Subject: m1\nS: Status: RO\nS:\nS: .\n",
                      other = comparison + "Subject: n1\nS:\nS: .\n";
    const struct {
        const char *server, *user;
        std::string proof;
        bool isSame;
    } cases[] = {
        {"localhost", "ann", same, true},       {"127.0.0.1", "ann@x.org", same, true},
        {"localhost", "ann@x.org", same, true}, {"localhost", "ann", other, false},
        {"127.0.0.1", "bob", "", false},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(std::string(each.user) + " at " + each.server);
        TestContext test;
        Office office(test);
        EXPECT_EQ(office.Fetch(kLogin + Listing(both, 2) + Message(1) + Message(2) + kQuit), "");
        // The second message has left the account.
        const Ref<FolderHandle> inbox = office.store.Folders(*office.account).Inbox()->Handle();
        const MessageNumber second = *inbox->OpenBase()->NumberAt(1);
        ASSERT_TRUE(inbox->OpenBase()->DeleteMessages({&second, 1}, true));
        ASSERT_TRUE(inbox->OpenBase()->Compress());
        office.account->Set(AccountProperty::MailServer, each.server);
        office.account->SetUserName(each.user);
        test.clock.Advance(std::chrono::hours(1));
        const std::string login = ReplaceAll(kLogin, "USER ann", std::string("USER ") + each.user);
        const std::string fetched = each.isSame ? "" : Answer("RETR 1", "n1") + Answer("RETR 2", "n2");
        EXPECT_EQ(office.Fetch(login + each.proof + Listing(both, 2) + fetched + kQuit), "");
        EXPECT_EQ(office.Inbox(), each.isSame ? Subjects{"m1"} : (Subjects{"m1", "n1", "n2"}));
    }
}

TEST(Pop3Job, IsNotMisledByWhatAServerSaysOfItsMessages) {
    TestContext test;
    Office office(test);
    const std::string both = Listing("S: 1 a\nS: 2 b\n", 2);
    EXPECT_EQ(office.Fetch(kLogin + both + Message(1) + Message(2) + "C: QUIT\nS: +OK\n"), "");
    // Answers without sense make it forget nothing.
    EXPECT_EQ(office.Fetch(kLogin + "C: STAT\nS: +OK\nC: QUIT\nCLOSE\n"), "");
    EXPECT_EQ(office.error, "") << "there was nothing that a goodbye would have had to confirm";
    EXPECT_EQ(
        office.Fetch(kLogin +
                     "C: STAT\nS: +OK 2 60\nC: LIST\nS: +OK\nS: .\nC: UIDL\nS: +OK\nS: .\nC: QUIT\nS: +OK\n"),
        "");
    EXPECT_EQ(office.Fetch(kLogin + both + Header(1) + Header(2) + "C: QUIT\nS: +OK\n"), "");
    // The id of a message that has gone comes again with another message.
    EXPECT_EQ(office.Fetch(kLogin + "C: STAT\nS: +OK 0 0\nC: QUIT\nS: +OK\n"), "");
    EXPECT_EQ(office.Fetch(kLogin + "C: STAT\nS: +OK 1 9\nC: LIST\nS: +OK\nS: 1 9\nS: .\nC: UIDL\nS: +OK\nS: "
                                    "1 a\nS: .\nC: RETR 1\nS: +OK\nS: Subject: new\nS: .\nC: QUIT\nS: +OK\n"),
              "");
    EXPECT_EQ(office.Inbox(), (Subjects{"m1", "m2", "new"}));
    // Neither this server nor the user's own message has an id.
    ASSERT_TRUE(office.store.Folders(*office.account)
                    .Inbox()
                    ->Handle()
                    ->OpenBase()
                    ->AddMessage(NewMessage::FromBytes("Subject: mine\r\n\r\n")));
    EXPECT_EQ(
        office.Fetch(kLogin +
                     "C: STAT\nS: +OK 1 17\nC: LIST\nS: +OK\nS: 1 17\nS: .\nC: UIDL\nS: -ERR\n"
                     "C: TOP 1 *\nS: -ERR\nC: RETR 1\nS: +OK\nS: Subject: last\nS: .\nC: QUIT\nS: +OK\n"),
        "");
    EXPECT_EQ(office.Inbox().count("last"), 1u);
}

TEST(Pop3Job, FetchesANewMessageWithTheIdAndSizeOfADeletedOne) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::DeleteFromServer, true);
    for (const char* subject : {"m1", "m2"})
        EXPECT_EQ(office.Fetch(kLogin + Listing("S: 1 a\n", 1) + Answer("RETR 1", subject) +
                               "C: DELE 1\nS: +OK\n" + kQuit),
                  "");
    EXPECT_EQ(office.Inbox(), (Subjects{"m1", "m2"}));
    EXPECT_TRUE(office.account->Retrieved().All().empty());
}

TEST(Pop3Job, ComparesAMessageWhoseDeletionWasNotConfirmed) {
    const std::string one = kLogin + Listing("S: 1 a\n", 1), deletion = "C: DELE 1\nS: +OK\n";
    for (const bool deletesLater : {false, true})
        for (const std::string subject : {"m1", "m2"}) {
            TestContext test;
            Office office(test);
            office.account->Set(AccountProperty::DeleteFromServer, !deletesLater);
            if (deletesLater) {
                office.Fetch(one + Message(1) + kQuit);
                ASSERT_TRUE(office.account->DeleteFromServer().Add({"a"}));
            }
            office.Fetch(one + (deletesLater ? Deletion(1) : Message(1) + deletion) + "C: QUIT\nCUT\n");
            Subjects expected{"m1"};
            if (!deletesLater) { // The digest recognises a message that has left the Inbox.
                FolderBase inbox = office.store.Folders(*office.account).Inbox()->Handle()->OpenBase();
                const MessageNumber number = *inbox->NumberAt(0);
                ASSERT_TRUE(office.context.actions
                                .SetValues(office.store.Folders(*office.account).Inbox()->Handle(),
                                           {&number, 1}, {.setFlags = MessageFlag::Deleted})
                                ->ExecuteAndWait()
                                .AllDone());
                expected = office.Inbox();
            }
            const bool isNew = subject == "m2", stays = isNew && deletesLater;
            EXPECT_EQ(office.Fetch(one + Answer("RETR 1", subject) + (stays ? "" : deletion) + kQuit), "");
            if (isNew) expected.insert(subject);
            EXPECT_EQ(office.Inbox(), expected);
            EXPECT_TRUE(office.account->DeleteFromServer().All().empty());
            EXPECT_EQ(office.account->Retrieved().All().size(), stays ? 2u : 0u);
        }
}

// Servers that keep the mailbox in one file add such a field once the message was fetched.
TEST(Pop3Job, MailThatTheServerHasMarkedAsReadInsteadOfDeletingItIsNotStoredAgain) {
    std::string large; // Only the beginning of the text is compared.
    for (int i = 0; i < 1200; ++i) large += std::string(900, 'x') + std::to_string(i) + "\nS: ";
    for (const std::string id : {"a", "0000000a5f3c2b1d"})
        for (const std::string& body : {std::string("text"), large + "end"}) {
            TestContext test;
            Office office(test);
            office.account->Set(AccountProperty::DeleteFromServer, true);
            const std::string one = kLogin + Listing("S: 1 " + id + "\n", 1),
                              deletion = "C: DELE 1\nS: +OK\n", message = Answer("RETR 1", "m1", body);
            office.Fetch(one + message + deletion + "C: QUIT\nCUT\n");
            const std::string marked = ReplaceAll(message, "S: Subject", "S: Status: RO\nS: Subject");
            EXPECT_EQ(office.Fetch(one + marked + deletion + kQuit), "");
            EXPECT_EQ(office.Inbox(), Subjects{"m1"});
        }
}

// The user may have fetched it by the link in its notice. Without the time of a delivery, a new message may
// have the same header, and an id that is made of it.
TEST(Pop3Job, ALargeMessageThatWasFetchedGetsNoNoticeAfterALostQuit) {
    for (const bool isDelivered : {true, false}) {
        TestContext test;
        Office office(test);
        office.account->Set(AccountProperty::DeleteFromServer, true);
        office.account->Set(AccountProperty::SizeLimit, 1);
        const std::string one = kLogin +
                                ReplaceAll(Listing("S: 1 0000000a5f3c2b1d\n", 1), "S: 1 21", "S: 1 9000"),
                          deletion = "C: DELE 1\nS: +OK\n";
        const std::string received =
            isDelivered ? "S: Received: by x.org; Tue, 29 Dec 2026 10:00:00 +0000\n" : "";
        const auto answer = [&](const std::string& command, const std::string& body) {
            return ReplaceAll(Answer(command, "m1", body), "S: Subject", received + "S: Subject");
        };
        office.Fetch(one + answer("RETR 1", "text") + deletion + "C: QUIT\nCUT\n");
        office.account->Set(AccountProperty::LimitMessageSize, true);
        EXPECT_EQ(office.Fetch(one + answer("TOP 1 0", "") + (isDelivered ? deletion : "") + kQuit), "");
        EXPECT_EQ(office.Inbox().size(), isDelivered ? 1u : 2u);
    }
}

TEST(Pop3Job, ALinkFetchesADeletedMessageAgainAfterALostQuit) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::DeleteFromServer, true);
    const std::string id = "0000000a5f3c2b1d",
                      message = kLogin + Listing("S: 1 " + id + "\n", 1) + Message(1) + "C: DELE 1\nS: +OK\n";
    office.Fetch(message + "C: QUIT\nCUT\n");
    FolderBase inbox = office.store.Folders(*office.account).Inbox()->Handle()->OpenBase();
    const MessageNumber old = *inbox->NumberAt(0);
    ASSERT_TRUE(inbox->DeleteMessages({&old, 1}, true));
    TURLPOPProtocol link;
    link.user = office.account->GetUserName();
    link.host = office.account->Get(AccountProperty::MailServer);
    link.message = id;
    net::testing::ScriptedServer server(message + kQuit);
    office.account->Set(AccountProperty::Pop3Port, server.Port());
    office.checkers.GetMailChecker(*office.account)->FetchByUrl(link.GetURL());
    test.mainQueue.Drain();
    office.Finish();
    EXPECT_EQ(server.Problem(), "");
    EXPECT_EQ(office.Inbox(), Subjects{"m1"});
}

// Programs that write into the mailbox themselves may add no date.
TEST(Pop3Job, ANewMessageWithTheHeaderOfADeletedOneArrivesAfterALostQuit) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::DeleteFromServer, true);
    const std::string one = kLogin + Listing("S: 1 a\n", 1), deletion = "C: DELE 1\nS: +OK\n";
    office.Fetch(one + Answer("RETR 1", "alert", "disk 1") + deletion + "C: QUIT\nCUT\n");
    EXPECT_EQ(office.Fetch(one + Answer("RETR 1", "alert", "disk 2") + deletion + kQuit), "");
    EXPECT_EQ(office.Inbox(), (Subjects{"alert", "alert"}));
}

// It recorded a digest of the whole text, or one without that of the header at its end.
TEST(Pop3Job, DeletedMailStaysAwayIfAnEarlierVersionHasDeletedItOnTheServer) {
    const auto digest = [](const std::string& text) {
        return crypto::LowerHex(crypto::Hash(crypto::HashKind::Sha256, text));
    };
    const std::string header = "Subject: m1", text = "\r\n\r\ntext\r\n";
    for (const std::string& recorded : {digest(header + text), "t" + digest(net::MakeUidl(header) + text)}) {
        TestContext test;
        Office office(test);
        office.account->Set(AccountProperty::DeleteFromServer, true);
        ASSERT_TRUE(
            office.account->DeleteFromServer().Add({net::RetrievalHistory::UnconfirmedLine("a", recorded)}));
        EXPECT_EQ(office.Fetch(kLogin + Listing("S: 1 a\n", 1) + Message(1) + "C: DELE 1\nS: +OK\n" + kQuit),
                  "");
        EXPECT_EQ(office.Inbox(), Subjects{});
    }
}

TEST(Pop3Job, OldMailWhoseDeletionWasNotConfirmedIsNotStoredAgain) {
    for (const std::string id : {"a", "0000000a5f3c2b1d"})
        for (const bool isFiled : {false, true}) {
            TestContext test;
            Office office(test);
            office.account->Set(AccountProperty::LeaveForDays, true);
            office.account->Set(AccountProperty::LeaveDays, 14);
            const std::string one = kLogin + Listing("S: 1 " + id + "\n", 1),
                              deletion = "C: DELE 1\nS: +OK\n";
            EXPECT_EQ(office.Fetch(one + Message(1) + kQuit), "");
            const Ref<FolderHandle> inbox = office.store.Folders(*office.account).Inbox()->Handle();
            TMailFolder& work = **office.store.MakeFolder("Work", *office.account);
            const MessageNumber number = *inbox->OpenBase()->NumberAt(0);
            const ActionRegistry& actions = office.context.actions;
            const auto done =
                isFiled ? actions.CreateMsgCopyAction(inbox, work.Handle(), {&number, 1}, {.move = true})
                        : actions.SetValues(inbox, {&number, 1}, {.setFlags = MessageFlag::Deleted});
            EXPECT_TRUE(done->ExecuteAndWait().AllDone());
            EXPECT_TRUE(inbox->OpenBase()->Compress());
            test.clock.Advance(std::chrono::days(15));
            // Only the text tells whether a short id belongs to another message now.
            const bool isShort = id == "a";
            office.Fetch(one + (isShort ? Deletion(1) : deletion) + "C: QUIT\nCUT\n");
            const std::string comparison = isShort ? Message(1) : "";
            EXPECT_EQ(office.Fetch(one + comparison + deletion + kQuit), "");
            EXPECT_EQ(office.Inbox(), Subjects{});
            EXPECT_EQ(office.Subjects(&work), isFiled ? Subjects{"m1"} : Subjects{});
            EXPECT_TRUE(office.account->DeleteFromServer().All().empty());
        }
}

TEST(Pop3Job, AServerThatRefusesUidlOnceDoesNotSendEverythingAgain) {
    TestContext test;
    Office office(test);
    const std::string login = ReplaceAll(kLogin, "C: CAPA\nS: -ERR\n", "C: CAPA\nS: +OK\nS: UIDL\nS: .\n");
    const std::string one = login + Listing("S: 1 a\n", 1);
    EXPECT_EQ(office.Fetch(one + Message(1) + kQuit), "");
    office.Fetch(login + "C: STAT\nS: +OK 1 60\nC: LIST\nS: +OK\nS: 1 21\nS: .\nC: UIDL\nS: -ERR busy\n");
    EXPECT_NE(office.error, "");
    EXPECT_EQ(office.Fetch(one + Header(1) + kQuit), "");
    EXPECT_EQ(office.Inbox(), Subjects{"m1"});
}

TEST(Pop3Job, MailThatTheUserHasUndeletedStaysOnTheServer) {
    for (const bool isLate : {false, true}) {
        SCOPED_TRACE(isLate);
        TestContext test;
        Office office(test);
        office.account->Set(AccountProperty::DeleteTrashFromServer, true);
        const std::string one = kLogin + Listing("S: 1 a\n", 1);
        EXPECT_EQ(office.Fetch(one + Message(1) + kQuit), "");
        const Ref<FolderHandle> inbox = office.store.Folders(*office.account).Inbox()->Handle();
        const MessageNumber number = *inbox->OpenBase()->NumberAt(0);
        const auto change = [&](const MessageValues& values) {
            EXPECT_TRUE(
                office.context.actions.SetValues(inbox, {&number, 1}, values)->ExecuteAndWait().AllDone());
        };
        change({.setFlags = MessageFlag::Deleted});
        if (!isLate) change({.clearFlags = MessageFlag::Deleted});
        {
            const EventWatcher watcher = WatchEvents({}, [&](const TLogEvent& event) {
                if (isLate && event.text.find("in the mailbox") != std::string::npos)
                    change({.clearFlags = MessageFlag::Deleted});
            });
            EXPECT_EQ(office.Fetch(one + Header(1) + kQuit), "");
        }
        change({.setFlags = MessageFlag::Deleted});
        EXPECT_EQ(office.Fetch(one + Deletion(1) + kQuit), "");
    }
}

TEST(Pop3Job, ADeletionRequestedForAnOldMessageSparesTheNewOneWithItsId) {
    TestContext test;
    Office office(test);
    ASSERT_TRUE(office.account->DeleteFromServer().Add({"a"}));
    const std::string one = kLogin + Listing("S: 1 a\n", 1);
    EXPECT_EQ(office.Fetch(one + Message(1) + kQuit), "");
    EXPECT_EQ(office.Fetch(one + Header(1) + kQuit), "");
    EXPECT_EQ(office.Inbox(), Subjects{"m1"});
}

// Another computer has cleaned the mailbox meanwhile.
TEST(Pop3Job, NewMailWithTheIdOfAnOldMessageIsFetchedBeforeItIsDeleted) {
    const std::string text =
        "S: +OK\nS: Received: by x.org; Tue, 12 May 2026 10:00:00 +0000\nS: Subject: m2\nS:\nS: text\nS: .\n";
    for (const bool isRequested : {false, true}) {
        TestContext test;
        Office office(test);
        office.account->Set(AccountProperty::LeaveForDays, true);
        office.account->Set(AccountProperty::LeaveDays, isRequested ? 30 : 14);
        const std::string one = kLogin + Listing("S: 1 a\n", 1);
        EXPECT_EQ(office.Fetch(one + Message(1) + kQuit), "");
        test.clock.Advance(std::chrono::days(15));
        if (isRequested) {
            ASSERT_TRUE(office.account->DeleteFromServer().Add({"a"}));
        }
        EXPECT_EQ(office.Fetch(one + "C: TOP 1 0\n" + text + "C: RETR 1\n" + text + kQuit), "");
        EXPECT_EQ(office.Inbox(), (Subjects{"m1", "m2"}));
    }
}

// The user has emptied the mailbox with a phone, on the day on which the old message was fetched.
TEST(Pop3Job, NewMailOfTheSameDayIsFetchedAlthoughItHasTheNumberOfAnOldMessage) {
    for (const std::string id : {"a", "1"}) {
        TestContext test;
        Office office(test);
        office.account->Set(AccountProperty::LeaveForDays, id == "a");
        office.account->Set(AccountProperty::LeaveDays, 14);
        const std::string one = kLogin + Listing("S: 1 " + id + "\n", 1);
        EXPECT_EQ(office.Fetch(one + Message(1) + kQuit), "");
        const std::string text = "S: +OK\nS: Received: by x.org; " + FormatRFCDate(test.clock.NowSeconds()) +
                                 "\nS: Subject: m2\nS:\nS: text\nS: .\n";
        test.clock.Advance(std::chrono::days(id == "a" ? 15 : 1));
        EXPECT_EQ(office.Fetch(one + "C: TOP 1 0\n" + text + "C: RETR 1\n" + text + kQuit), "");
        EXPECT_EQ(office.Inbox(), (Subjects{"m1", "m2"}));
        EXPECT_EQ(office.Fetch(one + "C: TOP 1 0\n" + text + kQuit), "");
        EXPECT_EQ(office.Inbox(), (Subjects{"m1", "m2"}));
    }
}

// The same, but the old message was deleted here.
TEST(Pop3Job, NewMailOfTheSameDayIsFetchedAlthoughTheOldMessageIsInTheTrash) {
    for (const std::string id : {"a", "1"}) {
        SCOPED_TRACE(id);
        TestContext test;
        Office office(test);
        office.account->Set(AccountProperty::LeaveForDays, id == "a");
        office.account->Set(AccountProperty::LeaveDays, 14);
        const std::string one = kLogin + Listing("S: 1 " + id + "\n", 1);
        EXPECT_EQ(office.Fetch(one + Message(1) + kQuit), "");
        const Ref<FolderHandle> inbox = office.store.Folders(*office.account).Inbox()->Handle();
        const MessageNumber old = *inbox->OpenBase()->NumberAt(0);
        ActionRegistry().SetValues(inbox, {&old, 1}, {.setFlags = MessageFlag::Deleted})->ExecuteAndWait();
        const std::string text = "S: +OK\nS: Received: by x.org; " + FormatRFCDate(test.clock.NowSeconds()) +
                                 "\nS: Subject: m2\nS:\nS: text\nS: .\n";
        test.clock.Advance(std::chrono::days(id == "a" ? 15 : 1));
        EXPECT_EQ(office.Fetch(one + "C: TOP 1 0\n" + text + "C: RETR 1\n" + text + kQuit), "");
        EXPECT_EQ(office.Inbox().count("m2"), 1u);
    }
}

// A restored list has no notes of headers. The first message shows that the mailbox was emptied.
TEST(Pop3Job, NewMailOfTheSameDayIsFetchedAfterARestoreAlthoughTheOldMessageWasDeleted) {
    TestContext test;
    Office office(test);
    const std::string both = kLogin + Listing("S: 1 1\nS: 2 2\n", 2);
    EXPECT_EQ(office.Fetch(both + Message(1) + Message(2) + kQuit), "");
    ASSERT_TRUE(
        office.account->Retrieved().Keep([](const std::string& line) { return !ParseHeaderNote(line); }));
    office.account->Set(AccountProperty::ExpectsRepeatedMail, true);
    office.account->Set(AccountProperty::HasCompleteList, false);
    const Ref<FolderHandle> inbox = office.store.Folders(*office.account).Inbox()->Handle();
    const MessageNumber old = *inbox->OpenBase()->NumberAt(1);
    ActionRegistry().SetValues(inbox, {&old, 1}, {.setFlags = MessageFlag::Deleted})->ExecuteAndWait();
    EXPECT_TRUE(inbox->OpenBase()->Compress());
    const auto answer = [&](const std::string& command, const std::string& subject) {
        return "C: " + command + "\nS: +OK\nS: Received: by x.org; " +
               FormatRFCDate(test.clock.NowSeconds()) + "\nS: Subject: " + subject + "\nS:\nS: text\nS: .\n";
    };
    EXPECT_EQ(office.Fetch(both + answer("TOP 1 0", "n1") + answer("TOP 2 0", "n2") + answer("RETR 1", "n1") +
                           answer("RETR 2", "n2") + kQuit),
              "");
    EXPECT_EQ(office.Inbox(), (Subjects{"m1", "n1", "n2"}));
}

// Nothing here but the list still tells what the old message was.
TEST(Pop3Job, NewMailIsFetchedWhateverHasBecomeOfTheOldMessageWithItsId) {
    enum class Old { Deleted, OfEarlierVersion, Filed, Large, Refused };
    for (const Old old : {Old::Deleted, Old::OfEarlierVersion, Old::Filed, Old::Large, Old::Refused}) {
        SCOPED_TRACE(static_cast<int>(old));
        TestContext test;
        Office office(test);
        office.account->Set(AccountProperty::LeaveForDays, true);
        office.account->Set(AccountProperty::LeaveDays, 14);
        office.account->Set(AccountProperty::PreviewLines, 0);
        office.account->Set(AccountProperty::SizeLimit, 1);
        office.account->Set(AccountProperty::LimitMessageSize, old == Old::Large);
        office.account->Set(AccountProperty::AutoDispatch, old == Old::Refused);
        Choose(office, "1");
        const std::string one = kLogin + Listing("S: 1 1\n", 1), header = Header(1);
        const std::string large = ReplaceAll(one, "S: 1 21\n", "S: 1 9000\n");
        EXPECT_EQ(office.Fetch(old == Old::Large     ? large + header + kQuit
                               : old == Old::Refused ? one + header + kQuit
                                                     : one + Message(1) + kQuit),
                  "");
        const Ref<FolderHandle> inbox = office.store.Folders(*office.account).Inbox()->Handle();
        const ActionRegistry& actions = office.context.actions;
        if (old == Old::OfEarlierVersion) { // It had no notes.
            ASSERT_TRUE(office.account->Retrieved().Keep(
                [](const std::string& line) { return !ParseHeaderNote(line); }));
            EXPECT_EQ(office.Fetch(one + header + kQuit), "");
        }
        if (old != Old::Large && old != Old::Refused) {
            TMailFolder& shared = **office.store.MakeFolder("\\\\\\Shared", *office.account);
            const MessageNumber number = *inbox->OpenBase()->NumberAt(0);
            const auto done =
                old == Old::Filed
                    ? actions.CreateMsgCopyAction(inbox, shared.Handle(), {&number, 1}, {.move = true})
                    : actions.SetValues(inbox, {&number, 1}, {.setFlags = MessageFlag::Deleted});
            EXPECT_TRUE(done->ExecuteAndWait().AllDone());
            EXPECT_TRUE(inbox->OpenBase()->Compress());
        }
        office.account->Set(AccountProperty::AutoDispatch, false);
        // Another device has emptied the mailbox.
        EXPECT_EQ(office.Fetch(one + Answer("TOP 1 0", "m2") + Answer("RETR 1", "m2") + kQuit), "");
        EXPECT_EQ(office.Inbox().count("m2"), 1u);
        EXPECT_EQ(office.Fetch(one + Answer("TOP 1 0", "m2") + kQuit), "");
        test.clock.Advance(std::chrono::days(15));
        EXPECT_EQ(office.Fetch(one + Answer("TOP 1 0", "m2") + "C: DELE 1\nS: +OK\n" + kQuit), "");
        EXPECT_TRUE(office.account->Retrieved().All().empty());
    }
}

TEST(Pop3Job, AnOldMessageLeavesTheServerAlthoughItsHeaderThereVaries) {
    const std::string same = "S: Date: Tue, 12 May 2026 10:00:00 +0000\nS: From: ann@x.org\nS: Subject: m1\n";
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::LeaveForDays, true);
    office.account->Set(AccountProperty::LeaveDays, 14);
    const std::string one = kLogin + Listing("S: 1 a\n", 1);
    EXPECT_EQ(office.Fetch(one + "C: RETR 1\nS: +OK\nS: X-Sent: 1\n" + same + "S:\nS: text\nS: .\n" + kQuit),
              "");
    test.clock.Advance(std::chrono::days(15));
    EXPECT_EQ(office.Fetch(one + "C: TOP 1 0\nS: +OK\nS: X-Sent: 2\n" + same +
                           "S:\nS: .\nC: DELE 1\nS: +OK\n" + kQuit),
              "");
}

// The message itself then shows whether it is the known one.
TEST(Pop3Job, AServerThatShowsNoHeadersLosesNoNewMail) {
    for (const std::string top : {"S: -ERR\n", "S: +OK\nS: .\n", "S: +OK\nS:\nS: .\n"})
        for (const bool isOther : {false, true}) {
            SCOPED_TRACE(top + (isOther ? "other" : "same"));
            TestContext test;
            Office office(test);
            office.account->Set(AccountProperty::LeaveForDays, true);
            office.account->Set(AccountProperty::LeaveDays, 14);
            const std::string one = kLogin + Listing("S: 1 1\n", 1), shown = "C: TOP 1 0\n" + top;
            EXPECT_EQ(office.Fetch(one + Message(1) + kQuit), "");
            EXPECT_EQ(office.Fetch(one + shown + kQuit), "");
            const Ref<FolderHandle> inbox = office.store.Folders(*office.account).Inbox()->Handle();
            const MessageNumber old = *inbox->OpenBase()->NumberAt(0);
            ActionRegistry()
                .SetValues(inbox, {&old, 1}, {.setFlags = MessageFlag::Deleted})
                ->ExecuteAndWait();
            EXPECT_TRUE(inbox->OpenBase()->Compress());
            test.clock.Advance(std::chrono::days(15));
            EXPECT_EQ(office.Fetch(one + shown + Answer("RETR 1", isOther ? "m2" : "m1") +
                                   (isOther ? "" : "C: DELE 1\nS: +OK\n") + kQuit),
                      "");
            EXPECT_EQ(office.Inbox(), isOther ? Subjects{"m2"} : Subjects{});
            if (isOther) {
                EXPECT_EQ(office.Fetch(one + shown + kQuit), "");
            }
            EXPECT_TRUE(office.account->DeleteFromServer().All().empty());
        }
}

// The list has no note of what came from another computer.
TEST(Pop3Job, AServerThatShowsNoHeadersLosesNoNewMailAfterASynchronisation) {
    for (const bool isOther : {false, true}) {
        SCOPED_TRACE(isOther);
        TestContext test;
        Office office(test);
        office.account->Set(AccountProperty::LeaveForDays, true);
        office.account->Set(AccountProperty::LeaveDays, 14);
        const std::string one = kLogin + Listing("S: 1 1\n", 1), shown = "C: TOP 1 0\nS: -ERR\n";
        EXPECT_EQ(office.Fetch(one + Message(1) + kQuit), "");
        ASSERT_TRUE(
            office.account->Retrieved().Keep([](const std::string& line) { return !ParseHeaderNote(line); }));
        EXPECT_EQ(office.Fetch(one + shown + kQuit), "");
        test.clock.Advance(std::chrono::days(15));
        EXPECT_EQ(office.Fetch(one + shown + Answer("RETR 1", isOther ? "m2" : "m1") +
                               (isOther ? "" : "C: DELE 1\nS: +OK\n") + kQuit),
                  "");
        EXPECT_EQ(office.Inbox(), isOther ? (Subjects{"m1", "m2"}) : Subjects{"m1"});
        EXPECT_TRUE(office.account->DeleteFromServer().All().empty());
    }
}

// Nothing here shows whether the message is the old one. In doubt, it is fetched once more.
TEST(Pop3Job, AServerThatShowsNoHeadersLosesNoNewMailAfterTheOldMessageWasDeleted) {
    for (const bool isRequested : {false, true}) {
        SCOPED_TRACE(isRequested);
        TestContext test;
        Office office(test);
        office.account->Set(AccountProperty::LeaveForDays, true);
        office.account->Set(AccountProperty::LeaveDays, isRequested ? 30 : 14);
        const std::string one = kLogin + Listing("S: 1 1\n", 1), shown = "C: TOP 1 0\nS: -ERR\n";
        ASSERT_TRUE(office.account->Retrieved().Add(
            {net::RetrievalHistory::LineOf({.day = GetToday(test.clock), .uidl = "1", .copies = 0})}));
        test.clock.Advance(std::chrono::days(15));
        if (isRequested) {
            ASSERT_TRUE(office.account->DeleteFromServer().Add({"1"}));
        }
        EXPECT_EQ(office.Fetch(one + shown + Message(1) + kQuit), "");
        EXPECT_EQ(office.Inbox(), Subjects{"m1"});
        EXPECT_TRUE(office.account->DeleteFromServer().All().empty());
        // It then has a note, and leaves the server in the end.
        EXPECT_EQ(office.Fetch(one + shown + kQuit), "");
        test.clock.Advance(std::chrono::days(31));
        EXPECT_EQ(office.Fetch(one + shown + Message(1) + "C: DELE 1\nS: +OK\n" + kQuit), "");
        EXPECT_EQ(office.Inbox(), Subjects{"m1"});
    }
}

TEST(Pop3Job, DeletingAnOldMessageSparesTheNewOneThatGotItsIdOnTheSameDay) {
    for (const bool isLarge : {false, true}) { // Then only a notice of the old message is here.
        SCOPED_TRACE(isLarge);
        TestContext test;
        Office office(test);
        office.account->Set(AccountProperty::DeleteTrashFromServer, true);
        office.account->Set(AccountProperty::LimitMessageSize, true);
        office.account->Set(AccountProperty::SizeLimit, 1);
        office.account->Set(AccountProperty::PreviewLines, 0);
        const std::string one = kLogin + Listing("S: 1 1\n", 1);
        EXPECT_EQ(office.Fetch(
                      (isLarge ? ReplaceAll(one, "S: 1 21\n", "S: 1 9000\n") + Header(1) : one + Message(1)) +
                      kQuit),
                  "");
        EXPECT_EQ(office.Fetch(one + Answer("TOP 1 0", "m2") + Answer("RETR 1", "m2") + kQuit), "");
        const Ref<FolderHandle> inbox = office.store.Folders(*office.account).Inbox()->Handle();
        const std::array numbers{*inbox->OpenBase()->NumberAt(0), *inbox->OpenBase()->NumberAt(1)};
        for (const bool isNew : {false, true}) {
            const MessageNumber number = numbers[isNew];
            ActionRegistry()
                .SetValues(inbox, {&number, 1}, {.setFlags = MessageFlag::Deleted})
                ->ExecuteAndWait();
            EXPECT_EQ(office.account->DeleteFromServer().All().size(), isNew);
            EXPECT_EQ(ParseReceivedLines(*office.account->Retrieved().Text()).at(0).copies, !isNew);
        }
    }
}

// The user has deleted the first message with a phone, and the server uses the position in the mailbox as the
// id.
TEST(Pop3Job, RenumberedMailIsNotStoredAgain) {
    for (const char* folder : {"Work", "\\\\\\Shared"})
        for (const bool isInterrupted : {false, true}) {
            SCOPED_TRACE(std::string(folder) + (isInterrupted ? " interrupted" : ""));
            TestContext test;
            Office office(test);
            EXPECT_EQ(office.Fetch(kLogin + Listing("S: 1 1\nS: 2 2\nS: 3 3\nS: 4 4\n", 4) + Message(1) +
                                   Message(2) + Message(3) + Message(4) + kQuit),
                      "");
            const Ref<FolderHandle> inbox = office.store.Folders(*office.account).Inbox()->Handle();
            TMailFolder& work = **office.store.MakeFolder(folder, *office.account);
            const MessageNumber filed = *inbox->OpenBase()->NumberAt(2),
                                deleted = *inbox->OpenBase()->NumberAt(3);
            const ActionRegistry& actions = office.context.actions;
            EXPECT_TRUE(actions.CreateMsgCopyAction(inbox, work.Handle(), {&filed, 1}, {.move = true})
                            ->ExecuteAndWait()
                            .AllDone());
            EXPECT_TRUE(inbox->OpenBase()->Compress());
            EXPECT_TRUE(actions.SetValues(inbox, {&deleted, 1}, {.setFlags = MessageFlag::Deleted})
                            ->ExecuteAndWait()
                            .AllDone());
            const std::string three = kLogin + Listing("S: 1 1\nS: 2 2\nS: 3 3\n", 3);
            const std::string headers =
                Answer("TOP 1 0", "m2") + Answer("TOP 3 0", "m4") + Answer("TOP 2 0", "m3");
            const std::string rest = Answer("RETR 2", "m3") + Answer("RETR 3", "m4") + kQuit;
            const std::string begun = three + headers + Answer("RETR 1", "m2");
            if (isInterrupted) {
                office.Fetch(begun + "C: RETR 2\nCUT\n");
                EXPECT_EQ(office.Fetch(three + Answer("TOP 1 0", "m2") + rest), "");
            } else {
                EXPECT_EQ(office.Fetch(begun + rest), "");
            }
            // After an interruption, the copy in the common folder could be that of another account.
            const bool isDoubtful = isInterrupted && &work.Tree() != &office.store.Folders(*office.account);
            EXPECT_EQ(office.Inbox(), isDoubtful ? (Subjects{"m1", "m2", "m3"}) : (Subjects{"m1", "m2"}));
            EXPECT_EQ(office.Subjects(&work), Subjects{"m3"});
        }
}

// It was sent to two accounts of one server, and the other one's rule has filed it.
TEST(Pop3Job, RenumberingHidesNoNewMailThatAnotherAccountHasGotToo) {
    for (const bool isDeleted : {false, true}) {
        SCOPED_TRACE(isDeleted);
        TestContext test;
        Office office(test);
        EXPECT_EQ(office.Fetch(kLogin + Listing("S: 1 1\nS: 2 2\n", 2) + Message(1) + Message(2) + kQuit),
                  "");
        auto shared = (*office.store.MakeFolder("\\\\\\Shared", *office.account))->Handle()->OpenBase();
        const auto filed = shared->AddMessage(NewMessage::FromBytes("Subject: m3\r\n\r\ntext\r\n"));
        ASSERT_TRUE(filed);
        if (isDeleted) {
            ASSERT_TRUE(shared->DeleteMessages({&*filed, 1}, true));
        }
        EXPECT_EQ(
            office.Fetch(kLogin + Listing("S: 1 1\nS: 2 2\n", 2) + Answer("TOP 1 0", "m2") +
                         Answer("TOP 2 0", "m3") + Answer("RETR 1", "m2") + Answer("RETR 2", "m3") + kQuit),
            "");
        EXPECT_EQ(office.Inbox(), (Subjects{"m1", "m2", "m3"}));
    }
}

// Such a message must not be fetched at each check.
TEST(Pop3Job, AHeaderThatTheServerVariesCostsAtMostOneTransfer) {
    const auto text = [](const char* command, const char* subject) {
        return std::string("C: ") + command + " 1\nS: +OK\nS: Subject: " + subject + "\nS:\nS: .\n";
    };
    for (const bool isDeleted : {false, true}) {
        TestContext test;
        Office office(test);
        const std::string one = kLogin + Listing("S: 1 a\n", 1);
        EXPECT_EQ(office.Fetch(one + text("RETR", "m1") + kQuit), "");
        const Ref<FolderHandle> inbox = office.store.Folders(*office.account).Inbox()->Handle();
        const MessageNumber number = *inbox->OpenBase()->NumberAt(0);
        if (isDeleted)
            ActionRegistry()
                .SetValues(inbox, {&number, 1}, {.setFlags = MessageFlag::Deleted})
                ->ExecuteAndWait();
        const Subjects before = office.Inbox();
        EXPECT_EQ(office.Fetch(one + ReplaceAll(text("TOP", "[x] m1"), "TOP 1", "TOP 1 0") +
                               text("RETR", "m1") + kQuit),
                  "");
        EXPECT_EQ(office.Inbox(), before);
        for (const char* subject : {"m1", "[y] m1", "[z] m1"})
            EXPECT_EQ(office.Fetch(one + ReplaceAll(text("TOP", subject), "TOP 1", "TOP 1 0") + kQuit), "");
    }
}

// Some servers count the messages in the mailbox.
TEST(Pop3Job, MessagesThatGetOtherNumbersAreNotStoredTwice) {
    TestContext test;
    Office office(test);
    EXPECT_EQ(office.Fetch(kLogin + Listing("S: 1 1\nS: 2 2\nS: 3 3\n", 3) + Message(1) + Message(2) +
                           Message(3) + kQuit),
              "");
    const std::string two =
        kLogin + Listing("S: 1 1\nS: 2 2\n", 2) + Answer("TOP 1 0", "m2") + Answer("TOP 2 0", "m3");
    EXPECT_EQ(office.Fetch(two + Answer("RETR 1", "m2") + Answer("RETR 2", "m3") + kQuit), "");
    EXPECT_EQ(office.Fetch(two + kQuit), "");
    EXPECT_EQ(office.Inbox(), (Subjects{"m1", "m2", "m3"}));
}

// Without UIDL and TOP there is nothing to make an id of.
TEST(Pop3Job, MailThatStaysOnAServerWithoutIdsIsStoredOnce) {
    const std::string begin = kLogin + ReplaceAll(Listing("", 1), "C: UIDL\nS: +OK\nS: .\n",
                                                  "C: UIDL\nS: -ERR\nC: TOP 1 1\nS: -ERR\n");
    for (const bool isLeft : {true, false}) {
        TestContext test;
        Office office(test);
        office.account->Set(AccountProperty::DeleteFromServer, !isLeft);
        int reports = 0;
        office.context.received = [&](const auto&) { ++reports; };
        const std::string check =
            begin + Answer("RETR 1", "alert") + (isLeft ? "" : "C: DELE 1\nS: +OK\n") + kQuit;
        for (int i = 0; i < 2; ++i) EXPECT_EQ(office.Fetch(check), "");
        // A message that was deleted there cannot be the same.
        EXPECT_EQ(office.Inbox(), isLeft ? Subjects{"alert"} : (Subjects{"alert", "alert"}));
        EXPECT_EQ(reports, isLeft ? 1 : 2);
    }
}

// Each alert of a monitoring service has the same text. A phone has emptied the mailbox, and the server never
// uses a number again.
TEST(Pop3Job, ANewMessageWithTheTextOfAnOlderOneArrives) {
    for (const bool isDeleted : {false, true}) {
        SCOPED_TRACE(isDeleted);
        TestContext test;
        Office office(test);
        EXPECT_EQ(office.Fetch(kLogin + Listing("S: 1 7\n", 1) + Answer("RETR 1", "alert") + kQuit), "");
        const Ref<FolderHandle> inbox = office.store.Folders(*office.account).Inbox()->Handle();
        if (isDeleted) {
            const MessageNumber old = *inbox->OpenBase()->NumberAt(0);
            ASSERT_TRUE(inbox->OpenBase()->DeleteMessages({&old, 1}, true));
        }
        EXPECT_EQ(office.Fetch(kLogin + Listing("S: 1 8\n", 1) + Answer("RETR 1", "alert") + kQuit), "");
        EXPECT_EQ(office.Inbox(), isDeleted ? Subjects{"alert"} : (Subjects{"alert", "alert"}));
    }
}

// The limit of days stays in the settings, but no longer applies.
TEST(Pop3Job, OldMailCostsNothingOnceTheAccountDeletesWhatItFetches) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::LeaveForDays, true);
    office.account->Set(AccountProperty::LeaveDays, 14);
    const std::string three = kLogin + Listing("S: 1 a\nS: 2 b\nS: 3 c\n", 3);
    EXPECT_EQ(office.Fetch(three + Message(1) + Message(2) + Message(3) + kQuit), "");
    office.account->Set(AccountProperty::DeleteFromServer, true);
    test.clock.Advance(std::chrono::days(16));
    EXPECT_EQ(office.Fetch(three + Header(1) + Header(3) + kQuit), "");
}

TEST(Pop3Job, TellsApartMessagesThatShareAnId) {
    TestContext test;
    Office office(test);
    const std::string one = kLogin + Listing("S: 1 a\n", 1);
    const std::string three = kLogin + Listing("S: 1 a\nS: 2 a\nS: 3 a\n", 3) + Answer("TOP 1 *", "m1") +
                              Answer("TOP 2 *", "m2") + Answer("TOP 3 *", "m2");
    EXPECT_EQ(office.Fetch(one + Message(1) + kQuit), "");
    office.Fetch(three + Message(1) + Message(2) + "C: RETR 3\nCUT\n");
    EXPECT_EQ(office.Fetch(three + Answer("RETR 3", "m2", "more") + kQuit), "");
    EXPECT_EQ(office.Fetch(one + Answer("TOP 1 *", "m2") + kQuit), "") << "the last one left is still known";
    EXPECT_EQ(office.Inbox(), (Subjects{"m1", "m2", "m2"}));
}

TEST(Pop3Job, DeletesWhatWasStoredEvenIfTheHistoryWasNeverWritten) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::DeleteFromServer, true);
    // The pending deletions cannot be written, as if the program had been killed at that point.
    const auto pending = office.account->GetFile(DataFiles::AccountDeleteList);
    EXPECT_TRUE(office.account->DeleteFromServer().All().empty());
    std::filesystem::create_directory(pending);
    const std::string start = kLogin + Listing("S: 1 a\n", 1) + Message(1);
    EXPECT_EQ(office.Fetch(start + kQuit), "");
    std::filesystem::remove(pending);
    EXPECT_EQ(office.Fetch(start + "C: DELE 1\nS: +OK\n" + kQuit), "");
    EXPECT_EQ(office.Inbox(), Subjects{"m1"});
}

TEST(Pop3Job, StoresATypedPasswordOnlyAfterTheServerHasAcceptedIt) {
    TestContext test;
    Office office(test);
    std::vector<std::string> typed;
    office.context.askLogin = [&](const auto&...) -> std::optional<LoginAnswer> {
        if (typed.empty()) return std::nullopt;
        const LoginAnswer answer{{"ann", typed.front()}, true};
        typed.erase(typed.begin());
        return answer;
    };
    const std::string greeting = "S: +OK ready\nC: CAPA\nS: -ERR\n";
    const auto login = [](const std::string& password, const std::string& reply) {
        return "C: USER ann\nS: +OK\nC: PASS " + password + "\n" + reply;
    };
    const std::string refused = login("secret", "S: -ERR no\n"),
                      done = "S: +OK\nC: STAT\nS: +OK 0 0\n" + kQuit;

    typed = {"a sentence"};
    EXPECT_EQ(office.Fetch(greeting + refused + login("a sentence", "S: -ERR no\n")), "");
    EXPECT_EQ(office.account->GetPassword(), "secret");
    // The next check tries the stored one by itself.
    CachedLogins& logins = *office.context.cachedLogins;
    EXPECT_FALSE(logins.WasCancelled(*office.account, LogCategory::Fetch));

    // The connection breaks before the server has answered, so the next one tries it without a question.
    typed = {"new"};
    office.Fetch(greeting + refused + login("new", "CLOSE"));
    EXPECT_EQ(office.account->GetPassword(), "secret");
    logins.NoteCancelled(*office.account, LogCategory::Send, true);
    EXPECT_EQ(office.Fetch(greeting + login("new", done)), "");
    EXPECT_FALSE(logins.WasCancelled(*office.account, LogCategory::Send));
    EXPECT_EQ(office.account->GetPassword(), "new");
    EXPECT_FALSE(office.account->Get(AccountProperty::NewPasswordPending));
}

TEST(Pop3Job, AsksForThePasswordAndUsesTopWhenToldTo) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::AskPassword, true);
    office.account->SetPassword("stale");
    office.context.pop3ForceTop = true;
    const auto wasCancelled = [&] {
        return office.context.cachedLogins->WasCancelled(*office.account, LogCategory::Fetch);
    };
    office.context.askLogin = [](const auto&...) { return std::optional<LoginAnswer>(); };
    office.Fetch("S: +OK ready\nC: CAPA\nS: -ERR\n");
    EXPECT_TRUE(wasCancelled());
    office.context.askLogin = [](const LoginQuestion& question) {
        return LoginAnswer{{question.known.user, "secret"}, true};
    };
    EXPECT_EQ(office.Fetch(kLogin + Listing("S: 1 a\n", 1) + Answer("TOP 1 22", "m1") + kQuit), "");
    EXPECT_EQ(office.Inbox(), Subjects{"m1"});
    EXPECT_FALSE(wasCancelled());
    EXPECT_NE(office.account->GetPassword(), "secret");
    EXPECT_EQ(office.account->Get(AccountProperty::LastServerMessage), 1);
}

TEST(Pop3Job, AsksForTheSizesInALargeMailboxOnlyIfSomethingIsNew) {
    TestContext test;
    Office office(test);
    std::vector<std::string> lines;
    std::string ids = "C: UIDL\nS: +OK\n";
    for (int i = 1; i <= 1000; ++i) {
        lines.push_back(net::RetrievalHistory::LineOf({GetToday(test.clock), std::to_string(i)}));
        ids += "S: " + std::to_string(i) + " " + std::to_string(i) + "\n";
    }
    ASSERT_TRUE(office.account->Retrieved().Add(lines));
    const std::string ends = Header(1) + Header(1000);
    EXPECT_EQ(office.Fetch(kLogin + "C: STAT\nS: +OK 1000 1\n" + ids + "S: .\n" + ends + kQuit), "");
    std::string backwards; // It is longer than one block of the connection.
    for (int i = 1000; i >= 1; --i)
        backwards += "S: " + std::to_string(i) + std::string(100, ' ') + std::to_string(i) + "\n";
    EXPECT_EQ(office.Fetch(kLogin + "C: STAT\nS: +OK 1000 1\nC: UIDL\nS: +OK\n" + backwards + "S: .\n" +
                           ends + kQuit),
              "");
    office.context.pop3ForceTop = true; // The command then shows the size.
    EXPECT_EQ(office.Fetch(kLogin + "C: STAT\nS: +OK 1001 1\n" + ids + "S: 1001 new\nS: .\n" + ends +
                           "C: LIST\nS: +OK\nS: 1001 21\nS: .\n" + Answer("TOP 1001 22", "m1") + kQuit),
              "");
    EXPECT_EQ(office.Inbox(), Subjects{"m1"});
}

TEST(Pop3Job, AnEndlessMessageEndsTheCheck) {
    TestContext test;
    Office office(test);
    const std::string some = "S- " + std::string(7 << 20, 'x') + "\n";
    std::string script = kLogin + Listing("S: 1 a\n", 1) + "C: RETR 1\nS: +OK\n";
    for (int i = 0; i < 5; ++i) script += some;
    office.Fetch(script + "SILENCE");
    EXPECT_EQ(office.error, GetLng(NamedText::NetAnswerTooLong));
}

TEST(Pop3Job, ALargeMessageLeavesANoticeThatLeadsToIt) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::LimitMessageSize, true);
    office.account->Set(AccountProperty::SizeLimit, 1);
    office.account->Set(AccountProperty::PreviewLines, 0);
    const std::string listing =
        kLogin +
        "C: STAT\nS: +OK 1 9000\nC: LIST\nS: +OK\nS: 1 9000\nS: .\nC: UIDL\nS: +OK\nS: 1 a/b\nS: .\n";
    EXPECT_EQ(office.Fetch(listing + "C: TOP 1 0\nS: +OK\nS: Subject: huge\nS:\nS: .\nC: QUIT\nS: +OK\n"),
              "");
    EXPECT_EQ(office.Inbox(), Subjects{"[LARGE MESSAGE] huge (Large message arrived to your address)"});
    FolderBase inbox = office.store.Folders(*office.account).Inbox()->Handle()->OpenBase();
    const auto body = inbox->FindBody(*inbox->NumberAt(0));
    ASSERT_TRUE(body);
    const std::string text = *body->Bytes();
    const std::size_t link = text.find("pop://");
    ASSERT_NE(link, text.npos) << text;
    for (const bool goesWithNotice : {false, true}) {
        office.account->Set(AccountProperty::DeleteTrashFromServer, goesWithNotice);
        const std::string notice =
            LargeMessage{1, "a/b", false, ""}.MakeNotice(*office.account, test.clock.NowSeconds());
        EXPECT_EQ(notice.find("If you delete this notice for good") != notice.npos, goesWithNotice) << notice;
    }

    // Its age counts only once it has been fetched.
    office.account->Set(AccountProperty::LeaveForDays, true);
    office.account->Set(AccountProperty::LeaveDays, 14);
    test.clock.Advance(std::chrono::days(15));
    const std::string header = Answer("TOP 1 0", "huge");
    EXPECT_EQ(office.Fetch(listing + header + "C: QUIT\nS: +OK\n"), "");

    const std::string url = text.substr(link, text.find("\r\n", link) - link);
    net::testing::ScriptedServer server(listing + header +
                                        "C: RETR 1\nS: +OK\nS: Subject: huge\nS: .\nC: QUIT\nS: +OK\n");
    office.account->Set(AccountProperty::Pop3Port, server.Port());
    office.checkers.GetMailChecker(*office.account)->FetchByUrl(url);
    test.mainQueue.Drain();
    office.Finish();
    EXPECT_EQ(server.Problem(), "");
    EXPECT_EQ(office.Inbox().count("huge"), 1u);
    test.clock.Advance(std::chrono::days(15));
    EXPECT_EQ(office.Fetch(listing + header + "C: DELE 1\nS: +OK\n" + kQuit), "");
}

TEST(Pop3Job, SendsNoPasswordUnprotectedUnlessTheUserWantsThat) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::PlainLoginAllowed, false);
    const struct {
        net::LoginMethod method;
        bool isEarlierAccount, isRefused;
    } cases[] = {
        {net::LoginMethod::Password, true, true},
        {net::LoginMethod::CramMd5, false, false},
        {net::LoginMethod::Ntlm, false, true},
        {net::LoginMethod::Ntlm, true, false},
    };
    for (const auto& c : cases) {
        office.account->Set(AccountProperty::AuthMethod, int(c.method));
        office.account->Set(AccountProperty::NtlmTrusted, c.isEarlierAccount);
        EXPECT_TRUE(
            office.checkers.CheckMail(*office.account, true)); // there is no server that it could reach
        test.mainQueue.Drain();
        ASSERT_FALSE(office.centre.Jobs().empty());
        const auto job = office.centre.Jobs().back();
        office.Finish();
        EXPECT_EQ(job->GetStatus().error == GetLng(NamedText::NetPlainLoginRefused), c.isRefused)
            << int(c.method);
    }
}

TEST(Pop3Job, FollowsTheConnectionSettings) {
    TestContext test;
    Settings settings;
    Office office(test);
    office.context.network = {.settings = &settings, .secrets = &test.context.secrets};
    // The greeting of SOCKS 5, the login "me" with "pw", and the request for "pop.test".
    net::testing::ScriptedServer proxy(
        "C- 3\nS- \x05\x02\nC- 7\nS- \x01\\0\nC- 15\nS- \x05\\0\\0\x03\x01x\\0\\0\n" + kLogin +
        Listing("S: 1 a\n", 1) + Message(1) + "C: QUIT\nS: +OK\n");
    settings.Set<"SOCKS Proxy Enabled">(true);
    settings.Set<"SOCKS Proxy Host">("127.0.0.1");
    settings.Set<"SOCKS Proxy Port">(proxy.Port());
    settings.Set<"SOCKS Proxy Version">(5);
    settings.Set<"SOCKS Proxy Authentication">(true);
    settings.Set<"SOCKS Proxy Username">("me");
    settings.SetSecret<"SOCKS Proxy Password">(test.context.secrets, "pw");
    settings.Set<"MaxConnectionsPerSecond">(3);
    office.account->Set(AccountProperty::MailServer, "pop.test");
    office.account->Set(AccountProperty::Timeout, 0);
    ASSERT_TRUE(office.checkers.CheckMail(*office.account, true));
    office.Finish();
    ASSERT_EQ(office.Inbox(), Subjects{"m1"});
    EXPECT_EQ(proxy.Problem(), "");

    office.account->Set(AccountProperty::Timeout, 7);
    const auto options = MakeConnectionOptions(office.context.network, {"x", 1, &*office.account}, {});
    EXPECT_EQ(options.silence, std::chrono::seconds(7));
    EXPECT_EQ(options.maxPerSecond, 3);
}

const std::string kHello = "S: 220 ready\nC: EHLO *\nS: 250 ok\n";
std::string Delivery(const std::string& answer) {
    return "C: MAIL FROM:<ann@x.org>*\nS: 250 ok\nC: RCPT TO:<bob@x.org>*\nS: 250 ok\nC: DATA\nS: 354 go\nC: "
           "*\nC: *\nC: *\nC:\nC: text\nC: .\n" +
           answer;
}
const std::string kMail = "From: ann@x.org\r\nTo: bob@x.org\r\nSubject: out\r\n\r\ntext\r\n";

TEST(SmtpJob, WhatIsDeliveredMovesToSentAndWhatIsRefusedStaysQueued) {
    TestContext test;
    Office office(test);
    FolderTree& tree = office.store.Folders(*office.account);
    office.Queue(kMail);
    EXPECT_EQ(office.Send(kHello + Delivery("S: 250 taken\nC: QUIT\nS: 221 bye\n")), "");
    EXPECT_TRUE(office.Subjects(tree.Outbox()).empty());
    EXPECT_EQ(office.Subjects(tree.Sent()), Subjects{"out"});

    office.Queue(kMail);
    office.Send(kHello +
                "C: MAIL FROM:<ann@x.org>*\nS: 250 ok\nC: RCPT TO:<bob@x.org>*\nS: 550 no such user\nC: "
                "RSET\nS: 250 ok\nC: QUIT\nS: 221 bye\n");
    EXPECT_EQ(office.Subjects(tree.Outbox()), Subjects{"out"});
    EXPECT_EQ(MailTransfer::CountQueued(office.store, *office.account), 1u);
}

// In an Outbox on a server, it does not count as written by this program.
TEST(SmtpJob, WhatAnotherComputerHasRedirectedGoesOnlyToItsNewRecipients) {
    TestContext test;
    Office office(test);
    const FolderTree& tree = office.store.Folders(*office.account);
    ASSERT_TRUE(tree.Outbox()->Handle()->OpenBase()->AddMessage(
        NewMessage::FromBytes("Resent-To: bob@x.org\r\nFrom: ann@x.org\r\nTo: first@y.org\r\n\r\ntext\r\n")));
    EXPECT_EQ(office.Send(kHello + Delivery("S: 250 taken\nC: QUIT\nS: 221 bye\n")), "");
}

TEST(SmtpJob, OnlyWhatTheUserReleasesOrSendsAgainGetsANewDate) {
    TestContext test;
    Office office(test);
    const FolderTree& tree = office.store.Folders(*office.account);
    const Ref<FolderHandle> outbox = tree.Outbox()->Handle(), sent = tree.Sent()->Handle();
    const ActionRegistry& actions = office.context.actions;
    const auto store = [&](std::uint64_t flags) {
        NewMessage message = NewMessage::FromBytes("Date: 1 Nov 1994 10:11 GMT\r\n" + kMail);
        message.isOurs = true;
        message.extendedFlags = flags;
        return *outbox->OpenBase()->AddMessage(message);
    };
    const auto release = [&](MessageNumber number) {
        EXPECT_TRUE(actions.Release(outbox, {&number, 1})->ExecuteAndWait().AllDone());
    };
    const auto send = [&](const std::string& date) {
        std::string script = kHello + Delivery("S: 250 taken\nC: QUIT\nS: 221 bye\n");
        return office.Send(script.replace(script.find("C: *"), 4, "C: Date: " + date + "*\nC: *"));
    };
    const std::string old = "1 Nov 1994 ", today = FormatRFCDate(test.clock.NowSeconds()).substr(0, 16);
    store(0); // The network was away when it was written.
    EXPECT_EQ(send(old), "");
    release(store(0));
    EXPECT_EQ(send(today), "");
    release(store(ExtendedFlag::MayHaveArrived));
    EXPECT_EQ(send(old), "");
    // The connection broke when it was sent again.
    release(store(ExtendedFlag::MayHaveArrived | ExtendedFlag::NeedsNewDate));
    EXPECT_EQ(send(today), "");

    const MessageNumber first = sent->OpenBase()->NumberAt(0).ValueOr(0);
    const auto again = actions.CreateMsgCopyAction(sent, outbox, {&first, 1}, {.move = true});
    again->mayQueue = true;
    EXPECT_TRUE(again->ExecuteAndWait().AllDone());
    EXPECT_EQ(send(today), "");
    EXPECT_TRUE(sent->OpenBase()->ForEach({}, [](const MessageRow& row) {
        EXPECT_EQ(row.Record().extendedFlags, 0u);
        return true;
    }));
}

TEST(SmtpJob, TakesOnlyWhatNoEditorHoldsAndKeepsItInTheOutbox) {
    using Holder = OutgoingClaim::Holder;
    TestContext test;
    Office office(test);
    const Ref<FolderHandle> outbox = office.store.Folders(*office.account).Outbox()->Handle();
    office.Queue(kMail);
    office.Queue(kMail);
    const OutgoingClaim open = OutgoingClaim::Take(*outbox, 1, Holder::Editor);
    net::testing::ScriptedServer server(kHello + "C: MAIL FROM:<ann@x.org>*\nSILENCE\n");
    office.account->Set(AccountProperty::SmtpPort, server.Port());
    ASSERT_TRUE(office.transfer.Send(*office.account));
    test.mainQueue.Drain();
    ASSERT_TRUE(WaitUntil([&] { return OutgoingClaim::IsHeldBy(Holder::Sending, *outbox, 2); }));
    const MessageNumber taken = 2;
    const auto move = office.context.actions.CreateMsgCopyAction(
        outbox, office.store.Folders(*office.account).Sent()->Handle(), {&taken, 1},
        {.move = true, .force = true});
    EXPECT_EQ(move->ExecuteAndWait().refused.size(), 1u);
    office.centre.Disconnect(*office.centre.Jobs().front(), DisconnectKind::Abort);
    office.Finish();
    EXPECT_TRUE(OutgoingClaim::Take(*outbox, taken, Holder::Editor));
    EXPECT_EQ(office.Subjects(office.store.Folders(*office.account).Outbox()).size(), 2u);
}

TEST(MailJobs, NameEachFailureAndLogItOnce) {
    const std::string mail = "C: MAIL FROM:*\n", rcpt = mail + "S: 250\nC: RCPT TO:*\n",
                      bye = "C: QUIT\nS: 221\n";
    const struct {
        bool sends, startTls;
        std::string script;
        const char* shown;
    } cases[] = {
        {false, true, "S: +OK\nC: STLS\nS: -ERR why", "refused to encrypt"},
        {false, false, "S: +OK\nC: CAPA\nS: -ERR\nC: USER ann\nS: +OK\nC: PASS *\nS: -ERR why",
         "refused the user name or the password"},
        {false, false, kLogin + Listing("S: 1 a\n", 1) + "C: RETR 1\nS: -ERR why\n" + kQuit,
         "Server reports error"},
        {true, true, kHello + "C: STARTTLS\nS: 454 why", "refused to encrypt"},
        {true, false, "S: 421 why", "not ready"},
        {true, false, kHello + mail + "S: 530 why\n" + bye, "Server reports error"},
        {true, false, kHello + rcpt + "S: 554 why\n" + bye, "has not been sent"},
        {true, false, "S: 220\nC: EHLO *\nS: 250 AUTH PLAIN\nC: AUTH PLAIN\nS: 535 why\n",
         "refused the user name or the password"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.script);
        TestContext test;
        Office office(test);
        AccountLog log;
        office.Queue(kMail);
        office.account->Set(AccountProperty::SmtpAuth, c.script.find("AUTH") != c.script.npos);
        office.account->Set(c.sends ? AccountProperty::SendConnection : AccountProperty::ReceiveConnection,
                            c.startTls ? 1 : 0);
        EXPECT_EQ(c.sends ? office.Send(c.script) : office.Fetch(c.script), "");
        EXPECT_NE(office.error.find(c.shown), std::string::npos) << office.error;
        EXPECT_NE(office.error.find("why"), std::string::npos) << office.error;
        EXPECT_EQ(log.Count("why"), 1u);
        EXPECT_EQ(log.Count("broken"), 0u);
        EXPECT_EQ(MailTransfer::CountQueued(office.store, *office.account), 1u);
    }
}

// An account may have other passwords for sending than for its mailbox.
TEST(MailJobs, TheUserIsToldWhichServerWantsAPassword) {
    TestContext test;
    Office office(test);
    office.account->SetPassword("");
    office.account->Set(AccountProperty::SmtpHost, "localhost");
    office.account->Set(AccountProperty::SmtpAuth, true);
    office.account->Set(AccountProperty::SmtpOwnLogin, true);
    std::vector<std::string> asked;
    office.context.askLogin = [&](const LoginQuestion& question) {
        asked.push_back(question.task + ": " + question.server);
        return std::optional<LoginAnswer>();
    };
    office.Queue(kMail);
    office.Fetch("S: +OK ready\nC: CAPA\nS: -ERR\n");
    office.Send("S: 220\nC: EHLO *\nS: 250 AUTH PLAIN\n");
    EXPECT_EQ(asked, (std::vector<std::string>{"Ann - check mail: 127.0.0.1",
                                               "Ann - send all queued messages: localhost"}));
}

TEST(SmtpJob, DeclaresEightBitTextOnlyWhereThereIsSome) {
    TestContext test;
    Office office(test);
    office.Queue(kMail);
    office.Queue("From: ann@x.org\r\nTo: bob@x.org\r\n\r\nGrüße\r\n");
    EXPECT_EQ(
        office.Send("S: 220\nC: EHLO *\nS: 250 8BITMIME\nC: MAIL FROM:<ann@x.org>\nS: 530\nC: RSET\nS: 250\n"
                    "C: MAIL FROM:<ann@x.org> BODY=8BITMIME\nS: 530\nC: QUIT\nS: 221\n"),
        "");
}

TEST(SmtpJob, KnowsForEachMessageWhyItWasNotSent) {
    TestContext test;
    Office office(test);
    for (int i = 0; i < 5; ++i) office.Queue(kMail);
    const std::string mail = "C: MAIL FROM:<ann@x.org>*\nS: 250\nC: RCPT TO:<bob@x.org>*\n",
                      reset = "C: RSET\nS: 250\n";
    net::testing::ScriptedServer server(kHello + mail + "S: 550 nobody\n" + reset +
                                        Delivery("S: 250 taken\n") + mail + "S: 451 later\n" + reset +
                                        Delivery("CUT\n"));
    office.account->Set(AccountProperty::SmtpPort, server.Port());
    ASSERT_TRUE(office.transfer.Send(*office.account));
    test.mainQueue.Drain();
    const auto job = std::dynamic_pointer_cast<SmtpJob>(office.centre.Jobs().front());
    office.Finish();
    EXPECT_EQ(server.Problem(), "");

    const struct {
        const char* reason;
        std::vector<std::string> refused;
        bool mayHaveArrived;
    } expected[] = {
        {"nobody", {"bob@x.org"}, false}, {}, {"later", {}, false}, {"", {}, true}, {"", {}, false}};
    for (MessageNumber number = 1; number <= 5; ++number) {
        const auto& [reason, refused, mayHaveArrived] = expected[number - 1];
        const auto failure = job->FindFailure(number, "");
        ASSERT_EQ(bool(failure), number != 2) << number;
        if (!failure) continue;
        EXPECT_NE(failure->reason.find(reason), std::string::npos) << failure->reason;
        EXPECT_FALSE(failure->reason.empty()) << number;
        EXPECT_EQ(failure->refused, refused) << number;
        EXPECT_EQ(failure->mayHaveArrived, mayHaveArrived) << number;
    }
    EXPECT_FALSE(job->FindFailure(6, "the job's error"));
}

TEST(SmtpJob, TellsWhatMayBeSentAgainUnasked) {
    using Unsent = std::map<MessageNumber, bool>;
    const std::string mail = "C: MAIL FROM:<ann@x.org>*\nS: 250\nC: RCPT TO:<bob@x.org>*\n",
                      login =
                          "S: 220\nC: EHLO *\nS: 250 AUTH PLAIN\nC: AUTH PLAIN\nS: 334\nC: *\nS: 535 wrong\n",
                      rest = "C: RSET\nS: 250\n" + Delivery("S: 250 taken\n") + kQuit;
    const struct {
        const char* what;
        std::string script;
        Unsent expected;
        std::string next = {}; // The script for the second connection.
    } cases[] = {{"no server", "", {{1, true}, {2, true}}},
                 {"not ready", "S: 421 later\n", {{1, true}, {2, true}}},
                 {"a break before the text",
                  kHello + mail + "CUT\n",
                  {{1, true}},
                  kHello + Delivery("S: 250 taken\n") + kQuit},
                 {"a break after it", kHello + Delivery("CUT\n"), {{2, true}}},
                 {"busy", kHello + mail + "S: 451 greylisted\n" + rest, {{1, true}}},
                 {"too much at once",
                  kHello + mail + "S: 421 slow down\nCLOSE\n",
                  {{1, true}, {2, true}},
                  "S: 421 slow down\nCLOSE\n"},
                 {"refused", kHello + mail + "S: 550 nobody\n" + rest, {{1, false}}},
                 {"refused before its end",
                  kHello + mail + "S: 250\nC: DATA\nS: 354\nC- 1000\nS: 552 too large\nCLOSE\n",
                  {{1, false}},
                  kHello + Delivery("S: 250 taken\n") + kQuit},
                 {"a wrong password", login + mail + "S: 554 denied\n", {{1, false}, {2, false}}}};
    for (const auto& c : cases) {
        TestContext test;
        Office office(test);
        Unsent unsent;
        office.context.notSent = [&](const Ref<FolderHandle>&, const std::vector<UnsentMessage>& messages) {
            for (const UnsentMessage& message : messages) unsent[message.number] = message.mayRetry;
            return true;
        };
        office.account->Set(AccountProperty::SmtpAuth, c.script.starts_with(login));
        // More than the system's buffers hold.
        const std::string filler(c.script.find("too large") == std::string::npos ? 0 : 20'000'000, 'x');
        office.Queue(kMail + filler);
        office.Queue(kMail);
        if (c.script.empty()) {
            office.account->Set(AccountProperty::SmtpPort, 1);
            ASSERT_TRUE(office.transfer.Send(*office.account));
            test.mainQueue.Drain();
            office.Finish();
        } else {
            c.next.empty() ? office.Send(c.script) : office.Send({c.script, c.next});
        }
        EXPECT_EQ(unsent, c.expected) << c.what;
    }
}

TEST(SmtpJob, AMessageAtWhichTheServerHangsUpHoldsUpNoOther) {
    TestContext test;
    Office office(test);
    std::map<MessageNumber, bool> unsent;
    office.context.notSent = [&](const Ref<FolderHandle>&, const std::vector<UnsentMessage>& messages) {
        for (const UnsentMessage& message : messages) unsent[message.number] = message.mayRetry;
        return true;
    };
    for (int i = 0; i < 5; ++i) office.Queue(kMail);
    const std::string hangUp = "C: MAIL FROM:<ann@x.org>*\nS: 421 not this one\nCLOSE\n";
    // After the second one in a row, the fifth message is not tried.
    EXPECT_EQ(office.Send({kHello + hangUp, kHello + Delivery("S: 250 taken\n") + hangUp, kHello + hangUp}),
              "");
    EXPECT_EQ(unsent, (std::map<MessageNumber, bool>{{1, true}, {3, true}, {4, true}, {5, true}}));
    // The next attempt begins with it.
    unsent.clear();
    EXPECT_EQ(office.Send({kHello + Delivery("S: 250 taken\n") + hangUp, kHello + hangUp}), "");
    EXPECT_EQ(unsent, (std::map<MessageNumber, bool>{{1, true}, {3, true}, {4, true}}));
}

TEST(SmtpJob, WhatIsRequestedWhileAJobWaitsSharesItsConnection) {
    TestContext test;
    Office office(test);
    for (int i = 0; i < 4; ++i) office.Queue(kMail);
    net::testing::ScriptedServer server(kHello + Delivery("S: 250 taken\n") + Delivery("S: 250 taken\n") +
                                        kQuit);
    office.account->Set(AccountProperty::SmtpPort, server.Port());
    office.centre.SetGate([](const auto&) { return false; });
    for (const MessageNumber number : {1, 3}) ASSERT_TRUE(office.transfer.Send(*office.account, {number}));
    test.mainQueue.Drain();
    office.centre.SetGate({});
    office.Finish();
    EXPECT_EQ(server.Problem(), "");
    EXPECT_EQ(MailTransfer::CountQueued(office.store, *office.account), 2u);
}

TEST(SmtpJob, AsksOnlyOnceForALoginThatTheAccountDoesNotStore) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::AskPassword, true);
    office.account->Set(AccountProperty::SmtpAuth, true);
    std::atomic<int> asked = 0;
    office.context.askLogin = [&](const LoginQuestion& question) {
        ++asked;
        return LoginAnswer{{question.known.user, "typed"}};
    };
    office.Queue(kMail);
    office.Queue(kMail);
    const std::string login =
        "S: 220\nC: EHLO *\nS: 250 AUTH PLAIN\nC: AUTH PLAIN\nS: 334\nC: *\nS: 235 welcome\n";
    EXPECT_EQ(office.Send({login + "C: MAIL FROM:<ann@x.org>*\nS: 421 not this one\nCLOSE\n",
                           login + Delivery("S: 250 taken\n") + kQuit}),
              "");
    EXPECT_EQ(asked, 1);
}

TEST(SmtpJob, WhatTheEndOfTheProgramInterruptsIsSentAtTheNextStart) {
    using Unsent = std::map<MessageNumber, bool>;
    const struct {
        const char* what;
        bool isCancelled, hasBegun;
        Unsent atTheEnd, atTheStart;
    } cases[] = {{"exit", false, true, {{1, true}, {2, true}}, {{1, true}, {2, true}, {3, true}}},
                 {"exit before the job ran", false, false, {}, {{1, true}, {2, true}, {3, true}}},
                 {"cancel", true, true, {{1, false}, {2, false}, {3, false}}, {}},
                 {"cancel before the job ran", true, false, {{1, false}, {2, false}, {3, false}}, {}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        TestContext test;
        std::mutex mutex;
        Unsent unsent;
        const auto note = [&](const Ref<FolderHandle>&, const std::vector<UnsentMessage>& messages) {
            const std::lock_guard lock(mutex);
            for (const UnsentMessage& message : messages) unsent[message.number] = message.mayRetry;
            return true;
        };
        {
            Office office(test);
            office.context.notSent = [&](const auto& outbox, const auto& messages) {
                return note(outbox, messages) && c.isCancelled; // The program no longer notes anything.
            };
            for (int i = 0; i < 4; ++i) office.Queue(kMail); // The last one waits for the user.
            net::testing::ScriptedServer server(kHello + "C: MAIL FROM:<ann@x.org>*\nSILENCE\n");
            office.account->Set(AccountProperty::SmtpPort, server.Port());
            const std::uint32_t outbox = office.store.Folders(*office.account).Outbox()->Number();
            if (!c.hasBegun) office.centre.SetGate([](const auto&) { return false; });
            ASSERT_TRUE(office.transfer.Send(*office.account, {1, 2}));
            ASSERT_TRUE(office.transfer.Send(*office.account, {3}));
            test.mainQueue.Drain();
            ASSERT_TRUE(!c.hasBegun || WaitUntil([&] {
                return OutgoingClaim::IsHeldBy(OutgoingClaim::Holder::Sending,
                                               *office.store.FindHandle(outbox), 1);
            }));
            for (const ConnectionCentre::Job& job : std::vector(office.centre.Jobs()))
                if (c.isCancelled) dynamic_cast<MailJob&>(*job).NoteCancelled();
            office.centre.Shutdown();
            EXPECT_EQ(unsent, c.atTheEnd);
        }
        unsent.clear();
        Office office(test);
        office.context.notSent = note;
        for (int i = 0; i < 2; ++i) { // The second time, nothing is left to be noted.
            office.transfer.SettleEarlierRun(*office.account);
            test.mainQueue.Drain();
            office.Finish();
            EXPECT_EQ(unsent, i == 0 ? c.atTheStart : Unsent());
            unsent.clear();
        }
    }
}

TEST(SmtpJob, TheCopyInSentNamesTheMembersOfAList) {
    TestContext test;
    Office office(test);
    office.context.expandList = [](const TUser&, std::string_view) {
        return std::vector<std::string>{"bob@x.org", "\"Lee, Ann\" <ann@y.org>"};
    };
    office.Queue("From: ann@x.org\r\nTo: Friends <LIST>\r\nSubject: out\r\n\r\ntext\r\n");
    EXPECT_EQ(office.Send(kHello + "C: MAIL FROM:<ann@x.org>*\nS: 250\nC: RCPT TO:<bob@x.org>*\nS: 250\n"
                                   "C: RCPT TO:<ann@y.org>*\nS: 250\nC: DATA\nS: 354\nC: *\nC: *\nC: *\n"
                                   "C:\nC: text\nC: .\nS: 250 taken\nC: QUIT\nS: 221\n"),
              "");
    FolderBase sent = office.store.Folders(*office.account).Sent()->Handle()->OpenBase();
    const auto copy = sent->GetMessage(*sent->NumberAt(0));
    ASSERT_TRUE(copy);
    EXPECT_EQ((*copy)->Get(MessageField::RecipientAddresses), "LIST, bob@x.org, ann@y.org");
    EXPECT_EQ((*copy)->Get(MessageField::RawRecipientNames), "Friends, bob@x.org, \"Lee, Ann\"");
    const auto original = office.store.Folders(*office.account).Outbox()->Handle()->OpenBase()->GetMessage(1);
    ASSERT_TRUE(original);
    EXPECT_TRUE(MayHaveArrived((*original)->record));
    EXPECT_EQ((*copy)->Memo(), "");
    EXPECT_FALSE(MayHaveArrived((*copy)->record));
}

TEST(SmtpJob, AnImapAccountThatNeedsAPop3LoginMakesItAtThePop3Port) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::Protocol, static_cast<std::int32_t>(MailProtocol::Imap));
    office.account->Set(AccountProperty::PopBeforeSmtp, true);
    net::testing::ScriptedServer pop(kLogin + "C: STAT\nS: +OK 0 0\n" + kQuit);
    office.account->Set(AccountProperty::Pop3Port, pop.Port());
    office.Queue(kMail);
    EXPECT_EQ(office.Send(kHello + Delivery("S: 250 taken\nC: QUIT\nS: 221 bye\n")), "");
    EXPECT_EQ(pop.Problem(), "");
    EXPECT_EQ(MailTransfer::CountQueued(office.store, *office.account), 0u);
}

TEST(SmtpJob, TriesAgainIfTheServerForThePop3LoginIsAway) {
    for (const bool isAway : {true, false}) {
        TestContext test;
        Office office(test);
        std::map<MessageNumber, bool> unsent;
        office.context.notSent = [&](const Ref<FolderHandle>&, const std::vector<UnsentMessage>& messages) {
            for (const UnsentMessage& message : messages) unsent[message.number] = message.mayRetry;
            return true;
        };
        office.account->Set(AccountProperty::PopBeforeSmtp, true);
        net::testing::ScriptedServer pop(
            "S: +OK\nC: CAPA\nS: -ERR\nC: USER ann\nS: +OK\nC: PASS secret\nS: -ERR wrong\n");
        office.account->Set(AccountProperty::Pop3Port, isAway ? 1 : pop.Port());
        office.Queue(kMail);
        ASSERT_TRUE(office.transfer.Send(*office.account));
        test.mainQueue.Drain();
        office.Finish();
        EXPECT_EQ(unsent, (std::map<MessageNumber, bool>{{1, isAway}}));
    }
}

TEST(SendNotes, OldOnesAreRecognisedOnlyWordForWord) {
    const std::string user = "Call Bob\nAlready delivered to the office.\nThis message was sent already.";
    EXPECT_EQ(GetSendNotes(user), "");
    EXPECT_EQ(WithoutSendNotes(user), user);
    const std::string old =
        "Already delivered to bob@x.org, ann@y.org.\nThe connection broke before the server confirmed the "
        "message. It may have reached bob@x.org. To send it again, choose \"Release for sending\".\nThe "
        "message "
        "is sent in parts, and some recipients have received only 1 of 3. Unpark the message to send them "
        "all "
        "parts again.";
    EXPECT_EQ(GetSendNotes(user + "\n" + old), old);
    EXPECT_EQ(WithoutSendNotes(user + "\n" + old), user);
    const std::string both = user + "\n" + MakeSendNote("%s hat es.\nNeu") + "\n" + MakeSendNote("2");
    EXPECT_EQ(GetSendNotes(both), "%s hat es.\nNeu\n2");
    EXPECT_EQ(WithoutSendNotes(both), user);
}

TEST(SmtpJob, SaysWhenAMessageIsHeldBack) {
    TestContext test;
    Office office(test);
    office.Queue("From: ann@x.org\r\nSubject: to nobody\r\n\r\n");
    office.Queue(kMail);
    EXPECT_EQ(office.Send(kHello + Delivery("S: 250 taken\nC: QUIT\nS: 221 bye\n")), "");
    EXPECT_NE(office.error.find("is not properly addressed"), std::string::npos) << office.error;
}

TEST(SmtpJob, SendsNothingThatIsStillToBeSignedOrEncrypted) {
    TestContext test;
    Office office(test);
    const std::string copy = "X-Jox-Decrypted: OpenPGP\r\n" + kMail;
    for (const std::string& message : {kMail, copy, "Content-Type: application/pkcs7-mime\r\n" + copy})
        office.Queue(message);
    const Ref<FolderHandle> outbox = office.store.Folders(*office.account).Outbox()->Handle();
    const MessageNumber draft = 1;
    ASSERT_TRUE(
        outbox->OpenBase()->Change({&draft, 1}, {.setExtendedFlags = ExtendedFlag::AwaitsProtection}));
    const std::string delivery = Delivery("S: 250 taken\nC: QUIT\nS: 221 bye\n");
    EXPECT_EQ(office.Send(kHello + ReplaceAll(delivery, "C:\n", "C: *\nC: *\nC:\n")), "");
    for (const MessageNumber number : {1, 2})
        EXPECT_EQ(GetOutgoingState(*outbox->OpenBase()->GetRecord(number)), OutgoingState::Draft);
}

TEST(SmtpJob, AConnectionThatDiesBeforeTheTextLeavesTheMessageWaiting) {
    TestContext test;
    Office office(test);
    office.Queue(kMail);
    office.Send(kHello + "C: MAIL FROM:<ann@x.org>*\nCUT\n");
    EXPECT_EQ(MailTransfer::CountQueued(office.store, *office.account), 1u);
    // After the whole text went out, only a person can know: it is not sent again by itself.
    TakeNotices();
    office.Send(kHello + Delivery("CUT\n"));
    EXPECT_EQ(MailTransfer::CountQueued(office.store, *office.account), 0u);
    EXPECT_EQ(office.Subjects(office.store.Folders(*office.account).Outbox()).size(), 1u);
    EXPECT_EQ(TakeNotices().size(), 1u);
}

TEST(SmtpJob, WhatIsNotTheMessagesFaultLeavesItWaiting) {
    TestContext test;
    Office office(test);
    office.Queue(kMail);
    const std::string mail = "C: MAIL FROM:<ann@x.org>*\nS: 250 ok\nC: RCPT TO:<bob@x.org>*\n";
    EXPECT_EQ(office.Send(kHello + mail + "S: 451 greylisted\nC: QUIT\nS: 221 bye\n"), "");
    EXPECT_EQ(MailTransfer::CountQueued(office.store, *office.account), 1u);

    office.account->Set(AccountProperty::SmtpAuth, true);
    office.account->Set(AccountProperty::PlainLoginAllowed, false);
    EXPECT_EQ(
        office.Send("S: 220 ready\nC: EHLO *\nS: 250 AUTH PLAIN\n" + mail + "S: 554 relay access denied\n"),
        "");
    EXPECT_EQ(MailTransfer::CountQueued(office.store, *office.account), 1u);
}

TEST(SmtpJob, AMessageThatCouldNotBeFiledIsFiledLaterAndNotSentAgain) {
    TestContext test;
    Office office(test);
    const FolderTree& tree = office.store.Folders(*office.account);
    // With a file in its place, the Sent folder can take nothing, as if it were on a server that is away.
    const std::filesystem::path sent = tree.Sent()->Handle()->BaseFile().parent_path();
    std::filesystem::remove_all(sent);
    std::ofstream(sent) << "in the way";
    office.Queue(kMail);
    // A note of the program in any language must not take the user's with it.
    ReplaceTexts({}, {{"SendNoteServed", "%s has it."}, {"SendNoteNotFiled", "%s"}});
    ASSERT_TRUE(tree.Outbox()->Handle()->OpenBase()->Change({{1}}, {.memo = "Call Bob"}));
    TakeNotices();
    EXPECT_EQ(office.Send(kHello + Delivery("S: 250 taken\nC: QUIT\nS: 221 bye\n")), "");
    EXPECT_EQ(TakeNotices().size(), 1u);
    const Subjects mail = office.Subjects(tree.Outbox());
    const auto memo = [](TMailFolder* folder) {
        return (*folder->Handle()->OpenBase()->GetMessage(1))->Memo();
    };
    EXPECT_NE(memo(tree.Outbox()), "Call Bob");
    EXPECT_EQ(mail.size(), 1u);
    EXPECT_EQ(MailTransfer::CountQueued(office.store, *office.account), 0u);
    EXPECT_TRUE(office.transfer.FileSent(*office.account));
    office.Finish();
    EXPECT_EQ(office.Subjects(tree.Outbox()), mail) << "it waits on";

    std::filesystem::remove(sent);
    EXPECT_TRUE(office.transfer.FileSent(*office.account));
    test.mainQueue.Drain();
    office.Finish();
    EXPECT_EQ(office.Subjects(tree.Outbox()), Subjects());
    EXPECT_EQ(office.Subjects(tree.Sent()), mail);
    const auto filed = tree.Sent()->Handle()->OpenBase()->GetMessage(1);
    ASSERT_TRUE(filed);
    EXPECT_EQ(memo(tree.Sent()), "Call Bob");
    EXPECT_FALSE(MayHaveArrived((*filed)->record));
    EXPECT_FALSE(office.transfer.FileSent(*office.account));
    ReplaceTexts({}, {});
}

TEST(SmtpJob, AMessageThatIsSentOnceMoreStaysIfThatFails) {
    TestContext test;
    Office office(test);
    const FolderTree& tree = office.store.Folders(*office.account);
    NewMessage message = NewMessage::FromBytes(kMail);
    message.isOurs = true;
    message.extendedFlags =
        ExtendedFlag::MayHaveArrived | ExtendedFlag::AwaitsFiling; // As of a copy from another folder.
    ASSERT_TRUE(tree.Outbox()->Handle()->OpenBase()->AddMessage(message));
    office.Send(kHello + Delivery("CUT\n"));
    EXPECT_EQ(office.Subjects(tree.Outbox()), Subjects{"out"});
    EXPECT_EQ(office.Subjects(tree.Sent()), Subjects());
    EXPECT_FALSE(office.transfer.FileSent(*office.account));
}

TEST(SmtpJob, ASlowSentFolderGetsAllMessages) {
    // After each message, the time is over.
    struct SlowMove final : TMsgCopyAction {
        using TMsgCopyAction::TMsgCopyAction;
        std::size_t GroupSize() const override { return 1; }
        Status Process(std::span<const MessageNumber> numbers, ActionResult& result) override {
            Cancel();
            return TMsgCopyAction::Process(numbers, result);
        }
    };
    TestContext test;
    ActionRegistry actions;
    actions.RegisterCopyKind({.priority = 1,
                              .accepts = [](const FolderHandle&, const FolderHandle&) { return true; },
                              .make =
                                  [&](const auto& source, const auto& target, const CopyOptions& options) {
                                      const auto move = std::make_shared<SlowMove>(source, target, actions);
                                      move->options = options;
                                      return move;
                                  }});
    Office office(test, actions);
    const FolderTree& tree = office.store.Folders(*office.account);
    for (int i = 0; i < 3; ++i) office.Queue(kMail);
    const std::string delivery = Delivery("S: 250 taken\n");
    EXPECT_EQ(office.Send(kHello + delivery + delivery + delivery + "C: QUIT\nS: 221 bye\n"), "");
    EXPECT_EQ(office.error, "");
    EXPECT_EQ(office.Subjects(tree.Outbox()), Subjects());
    EXPECT_EQ(office.Subjects(tree.Sent()).size(), 3u);
}

// With `holdsBack`, the user makes drafts of the messages before the next job can look at them.
void LeaveCrashedRun(Office& office, bool holdsBack) {
    using State = SendingJournal::State;
    FolderTree& tree = office.store.Folders(*office.account);
    const auto mail = [](const std::string& name) {
        return "From: ann@x.org\r\nTo: bob@x.org\r\nSubject: " + name + "\r\nMessage-ID: <" + name +
               "@x.org>\r\n\r\ntext\r\n";
    };
    for (const char* name : {"taken", "copied", "leaving"}) office.Queue(mail(name));
    ASSERT_TRUE(tree.Sent()->Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(mail("copied"))));
    SendingJournal journal(office.test.files, office.account->GetFile(DataFiles::AccountSendingJournal));
    ASSERT_TRUE(journal.Open());
    int position = 0;
    for (const State state : {State::Taken, State::Taken, State::Leaving}) {
        const MessageNumber number = *tree.Outbox()->Handle()->OpenBase()->NumberAt(position++);
        ASSERT_TRUE(journal.Note(number, State::Leaving));
        ASSERT_TRUE(journal.Note(number, state));
        const MessageValues held{.setFlags = holdsBack ? MessageFlag::Parked : 0};
        ASSERT_TRUE(tree.Outbox()->Handle()->OpenBase()->Change({&number, 1}, held));
    }
}

TEST(SmtpJob, WhatARunThatWasEndedHasSentIsFiledOnceAndNotSentAgain) {
    for (const bool holdsBack : {false, true}) {
        TestContext test;
        Office office(test);
        FolderTree& tree = office.store.Folders(*office.account);
        LeaveCrashedRun(office, holdsBack);
        office.transfer.SettleEarlierRun(*office.account);
        test.mainQueue.Drain();
        office.Finish();
        EXPECT_EQ(office.Subjects(tree.Sent()), (Subjects{"taken", "copied"}));
        EXPECT_EQ(office.Subjects(tree.Outbox()), Subjects{"leaving"});
        EXPECT_EQ(MailTransfer::CountQueued(office.store, *office.account), 0u); // only a person can know

        FolderBase outbox = tree.Outbox()->Handle()->OpenBase();
        const MessageNumber leaving = *outbox->FindByMessageID("<leaving@x.org>");
        EXPECT_TRUE(MayHaveArrived((*outbox->GetMessage(leaving))->record));
        EXPECT_TRUE(office.context.actions.Release(tree.Outbox()->Handle(), {&leaving, 1})
                        ->ExecuteAndWait()
                        .AllDone());
        office.Send(kHello + "C: MAIL FROM:*\nS: 451 later\nC: QUIT\nS: 221\n");
        EXPECT_EQ(MailTransfer::CountQueued(office.store, *office.account), 1u) << "it is not parked again";
    }
}

TEST(OutboxFiler, WhatIsLeavingIsKnownAfterAPowerCut) {
    TestContext test;
    Office office(test);
    FolderTree& tree = office.store.Folders(*office.account);
    SendingJournal journal(test.files, office.account->GetFile(DataFiles::AccountSendingJournal));
    ASSERT_TRUE(journal.Open()); // Only this makes a new file.
    CrashFiles files(test.key, UINT64_MAX);
    const TransferContext context{.clock = test.clock, .files = files, .actions = office.context.actions};
    OutboxFiler filer(context, *office.account, tree.Outbox()->Handle(), tree.Sent()->Handle(),
                      [](LogLevel, const std::string&, LogMark) {}, {});
    ASSERT_TRUE(filer.Open());
    std::mt19937 random(1);
    for (MessageNumber number = 1; number <= 8; ++number) {
        files.GiveRoom(UINT64_MAX);
        ASSERT_TRUE(filer.NoteLeaving(number));
        files.CutPower(random);
    }
    ASSERT_TRUE(journal.Open());
    EXPECT_EQ(journal.Left().size(), 8u);
}

}
}
