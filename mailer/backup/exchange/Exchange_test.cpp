/*
 * Runs the real receive and send jobs in a ConnectionCentre, between an account in a test store
 * and a mail server held in memory. The tests switch failures of the server on and off between
 * runs, then compare the local folders with the server's. Run, Receive and Send return the job's
 * error text, so an empty string stands for success. Server, account and folders keep their state
 * within a test, so the steps build on each other and cannot be reordered.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "backup/exchange/ExchangeJobs.h"
#include "backup/exchange/TestProvider.h"
#include "core/StoredFiles.h"
#include "core/Unicode.h"
#include "store/accounts/ServerLists.h"
#include "support/TestStore.h"
#include "support/WaitUntil.h"

namespace mailer::exchange {
namespace {

using mapi::Prop;
using testing::ElementsAre;
using testing::HasSubstr;

struct Exchange : TestStore {
    void SetUp() override {
        TestStore::SetUp();
        ann->Set(AccountProperty::MailServer, "server");
        ann->Set(AccountProperty::DeleteFromServer, false);
        ann->SetUserName("ann");
    }
    // These return the job's error.
    std::string Run(const ConnectionCentre::Job& job) {
        ConnectionCentre centre(test.context.mainQueue, test.context.clock);
        centre.Add(job);
        // Drains the main queue on this thread in every round of waiting, as nothing else here
        // runs what the job posts to it; only then is the job asked whether it has ended.
        EXPECT_TRUE(WaitUntil([&] { return test.context.mainQueue.Drain(), job->HasEnded(); }));
        return job->GetStatus().error;
    }
    std::string Receive() { return Run(CreateReceiveTask(context, ann, &server, store)); }
    std::string Send() {
        // The empty list at the end selects all queued messages.
        return Run(CreateSendTask(context, ann, &server,
                                  {Folders().Outbox()->Handle(), Folders().Sent()->Handle(), {}}, {}));
    }

    void Queue(const std::string& header) {
        NewMessage message = NewMessage::FromBytes("From: ann@x.org\r\n" + header + "\r\n\r\ntext\r\n");
        message.isOurs = true;
        ASSERT_TRUE(Folders().Outbox()->Handle()->OpenBase()->AddMessage(std::move(message)));
    }
    static std::vector<std::string> Subjects(TMailFolder* folder, std::uint32_t without = 0) {
        std::vector<MessageNumber> numbers;
        FolderBase base = folder->Handle()->OpenBase();
        // Messages marked as deleted are left out in every case; `without` adds further flags,
        // such as Parked, to leave out only those still queued.
        EXPECT_TRUE(base->ForEach({.exclude = MessageFlag::Deleted | without}, [&](const MessageRow& row) {
            return numbers.push_back(row.Record().number), true;
        }));
        std::vector<std::string> subjects;
        for (const MessageNumber number : numbers)
            subjects.emplace_back((*base->GetMessage(number))->Subject());
        return subjects;
    }

    MemoryProvider server;
    TransferContext context{.clock = test.context.clock, .files = test.context.files};
};

TEST_F(Exchange, MailIsReceivedOnceIntoMatchingFolders) {
    server.Add(server.inbox, "one");
    server.Add(server.outbox, "leaving");
    server.Add(server.AddFolder(&server.AddFolder(&server.root, "Work"), "a\\b"), "two");
    server.Add(server.AddFolder(&server.root, "People", "ipf.contact.x"), "card");
    server.AddFolder(&server.root, "Empty");
    ann->Set(AccountProperty::ExchangeLog, true);
    // The first check receives the mail and the second must skip it. The server keeps its copy,
    // since SetUp turns deletion off, so only the stored ids prevent a repetition.
    for (int check = 0; check < 2; ++check) EXPECT_EQ(Receive(), "");

    EXPECT_THAT(Subjects(Folders().Inbox()), ElementsAre("one"));
    // A backslash separates the levels of a local path, so the one inside the server's folder name
    // has become an underscore.
    EXPECT_THAT(Subjects(Folders().FindByPath("Work\\a_b")), ElementsAre("two"));
    EXPECT_THAT(Subjects(Folders().Outbox(), MessageFlag::Parked), ElementsAre());
    EXPECT_FALSE(Folders().FindByPath("People") || Folders().FindByPath("Empty"));
    EXPECT_EQ(server.inbox.messages.size(), 1u);
    EXPECT_THAT(server.profiles, ElementsAre("Exchange-ann@server"));
    EXPECT_THAT(Utf8OfUtf16Bytes(*PlainFiles().Read(ann->GetHomeDir() / "account_exchange.log"), false),
                HasSubstr("Skipped 1 messages in the folder \"Eingang\""));
}

// The record keys that an account has after a restore may be missing, or name messages that are not here.
TEST_F(Exchange, AfterARestoreOnlyWhatIsNeitherHereNorDeletedIsReceived) {
    for (const char* subject : {"kept", "deleted", "lost"}) server.Add(server.inbox, subject);
    EXPECT_EQ(Receive(), "");
    const Ref<FolderHandle> inbox = Folders().Inbox()->Handle();
    // Positions 1 and 2 are the second and third message received. One is only marked as deleted
    // and keeps its place in the folder, while the other is removed altogether below.
    const MessageNumber deleted = *inbox->OpenBase()->NumberAt(1), lost = *inbox->OpenBase()->NumberAt(2);
    EXPECT_TRUE(context.actions.SetValues(inbox, {&deleted, 1}, {.setFlags = MessageFlag::Deleted})
                    ->ExecuteAndWait()
                    .AllDone());
    // Copied before the message is deleted, because the id is needed afterwards to find its line
    // in Retrieved().
    const std::string lostId((*inbox->OpenBase()->GetMessage(lost))->Get(MessageField::ServerId));
    ASSERT_TRUE(inbox->OpenBase()->DeleteMessages({&lost, 1}, true));
    // The first round still has the record keys, the second has none. In the second, "lost" is
    // back in the folder but its line is dropped again, so its presence there must be enough to
    // keep it from arriving twice.
    for (const bool hasKeys : {true, false}) {
        if (!hasKeys) {
            ASSERT_TRUE(StoreKnownIds(*ann, {}));
        }
        ASSERT_TRUE(ann->Retrieved().Keep([&](const std::string& line) { return !line.ends_with(lostId); }));
        ann->Set(AccountProperty::ExpectsRepeatedMail, true);
        EXPECT_EQ(Receive(), "");
        EXPECT_THAT(Subjects(Folders().Inbox()), ElementsAre("kept", "lost"));
        // The receive job clears the mark itself, which is why each round sets it anew.
        EXPECT_FALSE(ann->Get(AccountProperty::ExpectsRepeatedMail));
    }
}

TEST_F(Exchange, AMessageWithAFailingPieceStaysOnTheServer) {
    ann->Set(AccountProperty::DeleteFromServer, true);
    server.Add(server.inbox, "good");
    auto& broken = server.Add(server.inbox, "broken");
    broken.failing = Prop::RecipientType;
    EXPECT_THAT(Receive(), HasSubstr("stays on the server"));
    EXPECT_THAT(Subjects(Folders().Inbox()), ElementsAre("good"));
    // The good message was received and deleted from the server; the one left is the broken one,
    // of which no part was stored locally.
    EXPECT_EQ(server.inbox.messages.size(), 1u);

    broken.failing.reset();
    EXPECT_EQ(Receive(), "");
    EXPECT_THAT(Subjects(Folders().Inbox()), ElementsAre("good", "broken"));
    // Once the messages are gone from the server, their record keys are not kept either.
    EXPECT_TRUE(server.inbox.messages.empty() && LoadKnownIds(*ann)->recordKeys.empty());
}

TEST_F(Exchange, ShortTablesAndPartialDeletionsAreRepeatedInSmallerSteps) {
    ann->Set(AccountProperty::DeleteFromServer, true);
    for (int i = 0; i < 10; ++i) server.Add(server.inbox, "m");
    server.inbox.batchLimit = 2;
    // The job reports the short table as an error and still goes on: all ten messages arrive and
    // are deleted from the server.
    EXPECT_THAT(Receive(), HasSubstr("returned only 0 messages while there are 10"));
    EXPECT_EQ(Subjects(Folders().Inbox()).size(), 10u);
    EXPECT_TRUE(server.inbox.messages.empty());
}

TEST_F(Exchange, MailIsSentOnceAndNotReceivedBack) {
    Queue("To: bob@x.org\r\nBcc: cy@x.org\r\nSubject: out");
    // The two failures strike at different points, first while the recipients are handed over and
    // then at the submission itself. Neither may leave a copy on the server or park the message
    // locally, so that the next Send finds it still queued.
    server.failing = Prop::RecipientType;
    EXPECT_THAT(Send(), HasSubstr("could not be handed"));
    server.failing.reset();
    server.refusesSubmission = true;
    EXPECT_THAT(Send(), HasSubstr("Cannot SubmitMessage memory HResult=80040115"));
    EXPECT_THAT(Subjects(Folders().Outbox(), MessageFlag::Parked), ElementsAre("out"));
    EXPECT_TRUE(server.outbox.messages.empty() && server.sent.messages.empty());

    server.refusesSubmission = false;
    // C++ leaves open which operand of + runs first, so the second round makes sure that a Receive
    // follows the sending. It also shows that nothing is sent twice and that the server's sent
    // copy does not come back as a second one.
    for (int round = 0; round < 2; ++round) EXPECT_EQ(Send() + Receive(), "");
    ASSERT_EQ(server.sent.messages.size(), 1u);
    const mapi::Rows& recipients = server.sent.messages.begin()->second->recipients;
    ASSERT_EQ(recipients.size(), 2u);
    // The Bcc recipient must reach the server as a recipient of its own kind, after the one from
    // To.
    EXPECT_EQ(recipients[1].Number(Prop::RecipientType), mapi::kBcc);
    EXPECT_THAT(Subjects(Folders().Outbox()), ElementsAre());
    EXPECT_THAT(Subjects(Folders().Sent()), ElementsAre("out"));
}

TEST_F(Exchange, WhatFoundNoServerMayBeSentAgainUnasked) {
    std::map<MessageNumber, bool> unsent;
    context.notSent = [&](const Ref<FolderHandle>&, const std::vector<UnsentMessage>& messages) {
        // A later run overwrites the entry of the same message. The expected values go true,
        // false, true, so an entry left over from the step before cannot pass.
        for (const UnsentMessage& message : messages) unsent[message.number] = message.mayRetry;
        return true;
    };
    Queue("To: bob@x.org\r\nSubject: out");
    server.configuration = mapi::MakeError(mapi::kNetworkError);
    EXPECT_NE(Send(), "");
    EXPECT_THAT(unsent, ElementsAre(std::pair(1, true)));
    // The logon is refused by a server that was reached, so repeating it unasked is not offered,
    // unlike after a network error.
    server.configuration = mapi::MakeError(mapi::kLogonFailed);
    EXPECT_NE(Send(), "");
    EXPECT_THAT(unsent, ElementsAre(std::pair(1, false)));
    server.configuration = {};
    // Here the logon succeeds and only the submission fails, and the message may still be retried.
    server.refusesSubmission = true;
    EXPECT_NE(Send(), "");
    EXPECT_THAT(unsent, ElementsAre(std::pair(1, true)));
}

TEST_F(Exchange, ARedirectedMessageDoesNotGoToItsOriginalRecipients) {
    NewMessage message = NewMessage::FromBytes(
        "Resent-From: ann@x.org\r\nResent-To: cy@x.org\r\nFrom: dan@x.org\r\nTo: all@x.org\r\n\r\ntext\r\n");
    message.isOurs = true;
    ASSERT_TRUE(Folders().Outbox()->Handle()->OpenBase()->AddMessage(std::move(message)));
    // The job fails and names the address from To instead of submitting the message, although
    // Resent-To names someone else.
    EXPECT_THAT(Send(), HasSubstr("all@x.org"));
    EXPECT_TRUE(server.sent.messages.empty());
}

TEST_F(Exchange, FailuresToConnectAreExplainedAndLeaveNoProfile) {
    server.configuration = mapi::MakeError(mapi::kNetworkError);
    EXPECT_THAT(Receive(), HasSubstr("\"server\" is not accessible"));
    ann->Set(AccountProperty::ExchangeProfile, "missing");
    EXPECT_THAT(Receive(), HasSubstr("Error logging into MAPI"));
    // No profile remains after either failure, whether the job was to set one up or was given the
    // name of a missing one.
    EXPECT_THAT(server.profiles, ElementsAre());
    // A null provider ends the job before any session is opened, with the text of UnavailableText.
    EXPECT_THAT(Run(CreateReceiveTask(context, ann, nullptr, store)), HasSubstr("IMAP"));
}

}
}
