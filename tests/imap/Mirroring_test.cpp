#include <atomic>
#include <filesystem>
#include <fstream>
#include <future>
#include <latch>

#include "ImapFixture.h"
#include "core/AccountEvents.h"
#include "filters/conditions/Condition.h"
#include "imap/folders/ServerSearch.h"
#include "imap/folders/TextNames.h"
#include "store/msgbase/StoppableReads.h"
#include "support/net/ScriptedServer.h"

namespace mailer::imap {

INSTANTIATE_TEST_SUITE_P(Servers, Imap, ::testing::Values("dovecot", "cyrus"),
                         [](const auto& each) { return each.param; });

namespace {

TEST_P(Imap, LogsInWithStartTlsAndCramMd5) {
    Other("add('INBOX', 'a')");
    Account().Set(AccountProperty::ReceiveConnection, 1);
    Account().Set(AccountProperty::AuthMethod, 2);
    Account().SetPassword("wrong");
    const Status refused = engine->Sync(Inbox());
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().kind, ErrorKind::WrongKey);
    Account().SetPassword(ImapServer::kPassword);
    EXPECT_EQ(Synced(Inbox()), "a:");
    EXPECT_THAT(link->Sent(), ::testing::Not(HasSubstr("AUTHENTICATE")));
}

TEST_P(Imap, AHostileServerEndsTheSessionWithAReason) {
    const std::pair<std::string, const char*> cases[] = {
        {"* 1 FETCH " + std::string(100'000, '('), "cannot be read"},
        {"* 1 FETCH (BODY[] {4294967296}", "more data than"},
        {"* OK " + std::string(ResponseReader::kMaxBytes, 'x'), "too long"},
    };
    for (const auto& [answer, reason] : cases) {
        net::testing::ScriptedServer hostile(
            "S: * PREAUTH\nC: 00001 CAPABILITY\nS: 00001 OK\nC: 00002 *\nS: " + answer + "\nSILENCE");
        Account().Set(AccountProperty::ImapPort, hostile.Port());
        EXPECT_THAT(Synced(Inbox()), HasSubstr(reason));
        EXPECT_TRUE(Eventually([&] { return !engine->service->IsConnected(Account()); }));
    }
}

TEST_P(Imap, FollowsAnotherClientWithoutBeingAsked) {
    Other("add('INBOX', 'a', 'b', 'c', 'd')");
    ASSERT_EQ(Synced(Inbox()), "a: b: c: d:");
    Other(R"(
store('INBOX', 'b', '+FLAGS', '(\\Deleted)')
imap.expunge()
store('INBOX', 'c', '+FLAGS', '(\\Flagged \\Seen)')
add('INBOX', 'e'))");
    EXPECT_TRUE(Eventually([&] { return Local(Inbox()) == "a: c:FS d: e:"; })) << Local(Inbox());
    EXPECT_TRUE(Eventually([&] { return Inbox().GetCounts() == FolderCounts{4, 3}; }));
}

TEST_P(Imap, WithoutIdleAllFoldersAreRefreshedUntilTheSessionTimesOut) {
    using namespace AccountProperty;
    Account().Set(ImapNoIdle, true);
    Account().Set(ImapRefreshCountersOnConnect, true);
    Account().Set(ImapRefreshInterval, 1);
    Account().Set(ImapRefreshUnit, 0);
    TMailFolder& box = Mailbox("Box");
    ASSERT_TRUE(engine->Sync(Inbox()));
    Other("add('Box', 'a'); add('INBOX', 'b')");
    EXPECT_TRUE(Eventually([&] { return Local(box) == "a:" && Local(Inbox()) == "b:"; }));
    Account().Set(ImapIdleTime, 2);
    Account().Set(ImapAutoDisconnect, true);
    EXPECT_TRUE(Eventually([&] { return !engine->service->IsConnected(Account()); }));
    EXPECT_THAT(link->Sent(), ::testing::AllOf(HasSubstr("LOGOUT"), Not(HasSubstr("IDLE"))));
}

TEST_P(Imap, CatchesUpAfterARestartAndKeepsFetchedTexts) {
    Other("add('INBOX', 'a', 'b', 'c')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    const auto kept = Find(Inbox(), "c");
    ASSERT_TRUE(engine->OnWorker([&, &inbox = Inbox()] { return inbox.Handle()->FetchBodies(kept); }));
    engine.reset();
    Other(R"(
store('INBOX', 'a', '+FLAGS', '(\\Deleted)')
imap.expunge()
store('INBOX', 'b', '+FLAGS', '(\\Answered)')
add('INBOX', 'd'))");
    Start();
    EXPECT_EQ(Synced(Inbox()), "b:A c: d:");
    EXPECT_EQ(*Inbox().Handle()->OpenBase()->FindBody(kept[0])->Bytes(),
              Other("print(text('c').decode(), end='')"));
}

// Or the list would not show "No messages".
TEST_P(Imap, AnEmptyFolderCountsAsListedAlthoughTheMainThreadWasBusy) {
    using Listing = TImapGetFolderContentsTask;
    ASSERT_TRUE(engine->Sync(Inbox()));
    TMailFolder& box = Mailbox("Box");
    if (box.Get(ImapProperty::UidNext) != 0) GTEST_SKIP() << "The account has just listed it by itself.";
    bool isListed = false;
    const EventWatcher watcher = engine->store.Changes().Watch([&](const FolderChange& change) {
        if (change.folder == box.Number() && change.loading) isListed = box.Get(ImapProperty::UidNext) != 0;
    });
    const ImapService::Place place = engine->service->Locate(*box.Handle());
    const auto task = std::make_shared<Listing>(*place.account, place.mirror, Listing::Reason::Opened);
    std::atomic<bool> hasEnded = false;
    task->onDone = [&](const Status&) { hasEnded = true; };
    place.account->Add(task, ImapService::Trigger::Asked);
    ASSERT_TRUE(WaitUntil([&] { return hasEnded.load(); }));
    EXPECT_TRUE(Eventually([&] { return isListed; }));
}

TEST_P(Imap, AListingThatIsCutGoesOnAndLeavesNoGap) {
    Other("add('INBOX', *['m%03d' % i for i in range(300)])");
    link->CutWhenServerSends("<m050@");
    EXPECT_EQ(Synced(Inbox()), OnServer("INBOX"));
    EXPECT_EQ(link->Cuts(), 1);
}

// The summary of `b` is nested without end. The link makes that of `c` unreadable.
TEST_P(Imap, AnOddMessageHoldsUpNoOther) {
    Other(R"(
level = b'Content-Type: multipart/mixed; boundary=b%d\r\n\r\n--b%d\r\n'
bomb = b'Subject: b\r\n' + b''.join(level % (i, i) for i in range(400)) + b'\r\nHello\r\n'
add('INBOX', 'a')
ok(imap.append('INBOX', None, None, bomb))
ok(imap.append('INBOX', None, None, text('c').replace(b'Bob', b'Eve')))
add('INBOX', 'd'))");
    link->Garble("(\"Eve\"");
    EXPECT_EQ(Synced(Inbox()), "a: b: d:");
    EXPECT_THAT(TakeNotices(), ::testing::ElementsAre(HasSubstr("cannot read a message")));
}

class ImapMaildir : public Imap {};
INSTANTIATE_TEST_SUITE_P(Servers, ImapMaildir, ::testing::Values("dovecot"));

// Dovecot hangs up when it cannot open a message's file.
TEST_P(ImapMaildir, AMessageThatTheServerCannotReadHoldsUpNoOther) {
    const auto file = [&](const std::string& name) {
        return server->Maildir() / "cur" / ("1700000000." + name + ":2,");
    };
    for (const std::string name : {"a", "b", "c", "d", "e", "f", "g"})
        std::ofstream(file(name)) << "Subject: " + name + "\r\n\r\nHello\r\n";
    net::testing::GiveToServerAccount(server->Maildir());
    std::filesystem::permissions(file("b"), std::filesystem::perms::none);
    EXPECT_EQ(Synced(Inbox()), "a: c: d: e: f: g:");
    EXPECT_THAT(TakeNotices(), ::testing::ElementsAre(HasSubstr("cannot read a message")));
    EXPECT_TRUE(Eventually([&] { return Inbox().Get(ImapProperty::LastFilteredUid) == 1; }));

    for (const std::string name : {"c", "e", "g"})
        std::filesystem::permissions(file(name), std::filesystem::perms::none);
    EXPECT_EQ(Move(Inbox(), *engine->Tree().Trash()).failed.size(), 3u);
    EXPECT_EQ(Local(*engine->Tree().Trash()), "a: d: f:");

    std::filesystem::permissions(file("b"), std::filesystem::perms::owner_read);
    engine->service->RequestFolderContents(*Inbox().Handle(), true);
    EXPECT_TRUE(Eventually([&] { return Local(Inbox()) == "a:D b: c: d:D e: f:D g:"; })) << Local(Inbox());
}

TEST_P(ImapMaildir, MessagesThatTheServerLeavesOutAreReported) {
    Other("add('INBOX', 'a', 'b', 'c')");
    link->Garble("FETCH (UID 2 ");
    EXPECT_EQ(Synced(Inbox()), "a: c:");
    EXPECT_THAT(TakeNotices(), ::testing::ElementsAre(HasSubstr("1 message")));
    link->Garble("no such word");
    engine->service->RequestFolderContents(*Inbox().Handle(), true);
    EXPECT_TRUE(Eventually([&] { return Local(Inbox()) == "a: b: c:"; })) << Local(Inbox());
}

TEST_P(ImapMaildir, ATypedPasswordIsTriedOnANewConnectionIfTheServerHasHungUp) {
    const std::string greeting = "S: * OK [CAPABILITY IMAP4rev1]\nC: 00001 LOGIN ";
    net::testing::ScriptedServer hasty(
        {greeting + "*\nS: 00001 NO wrong\nCLOSE",
         greeting + "\"ann\" \"right\"\nS: 00001 OK [CAPABILITY IMAP4rev1]\nSILENCE"});
    Account().Set(AccountProperty::ImapPort, hasty.Port());
    engine->transfer.askLogin = [](const LoginQuestion& question) {
        return LoginAnswer{{question.known.user, "right"}, true};
    };
    engine->service->RequestFolderContents(*Inbox().Handle(), true);
    const auto session = engine->service->FindAccount(Account())->GetSession();
    EXPECT_TRUE(Eventually([&] { return session->State() == JobState::Transferring; }));
    EXPECT_EQ(Account().GetPassword(), "right");
    EXPECT_FALSE(session->IsOutdated()); // Storing the password does not end the session.
    engine.reset();
    EXPECT_EQ(hasty.Problem(), "");
}

TEST_P(ImapMaildir, AServerThatBlocksUsAfterAWrongPasswordIsLeftAlone) {
    const std::string refusal = "S: * OK [CAPABILITY IMAP4rev1]\nC: 00001 LOGIN *\nS: 00001 NO wrong\nCLOSE";
    net::testing::ScriptedServer blocking({refusal, "CLOSE"});
    Account().Set(AccountProperty::ImapPort, blocking.Port());
    engine->transfer.askLogin = [](const LoginQuestion& question) {
        return LoginAnswer{{question.known.user, "right"}};
    };
    engine->service->RequestFolderContents(*Inbox().Handle(), true);
    const auto account = engine->service->FindAccount(Account());
    ASSERT_TRUE(account->GetSession());
    EXPECT_TRUE(Eventually([&] { return !account->GetSession(); }));
    engine.reset();
    EXPECT_EQ(blocking.Problem(), "");
}

// The refusal does not say that the password is wrong, so the program goes on trying the stored one.
TEST_P(ImapMaildir, APasswordThatTheUserCorrectsIsUsedAtOnceAndTheOldOneReachesNoOtherServer) {
    const std::string login = "S: * OK [CAPABILITY IMAP4rev1]\nC: 00001 LOGIN \"ann\" ",
                      accepted = login + "\"new\"\nS: 00001 OK [CAPABILITY IMAP4rev1]\nSILENCE",
                      refusal = login + "\"old\"\nS: 00001 NO LOGIN failed.";
    ASSERT_TRUE(engine->Sync(Inbox())); // A new account would not try again.
    for (const bool changesServer : {false, true}) {
        Start();
        net::testing::ScriptedServer first(changesServer ? std::vector{refusal}
                                                         : std::vector{refusal, accepted}),
            second(accepted);
        Account().SetUserName("ann");
        Account().SetPassword("old");
        Account().Set(AccountProperty::NewPasswordPending, false);
        Account().Set(AccountProperty::ImapPort, first.Port());
        std::atomic<bool> isCorrected = false;
        const EventWatcher watcher = WatchEvents({}, [&](const TLogEvent& event) {
            if (event.text.find("LOGIN failed") == event.text.npos || isCorrected.exchange(true)) return;
            Account().SetPassword("new");
            if (changesServer) Account().Set(AccountProperty::ImapPort, second.Port());
        });
        engine->service->RequestFolderContents(*Inbox().Handle(), false);
        // Nothing else tells the service of the change.
        EXPECT_TRUE(Eventually([&] { return engine->service->FindAccount(Account())->IsConnected(); }));
        engine.reset();
        EXPECT_EQ(first.Problem(), "");
        EXPECT_EQ(changesServer ? second.Problem() : "", "");
    }
}

// A server that cannot reach its user database refuses the right password too.
TEST_P(ImapMaildir, ALoginThatHasWorkedIsTriedAgainAfterRefusals) {
    const std::string login = "S: * OK [CAPABILITY IMAP4rev1]\nC: 00001 LOGIN *\nS: 00001 ",
                      accepted = login + "OK [CAPABILITY IMAP4rev1] ";
    net::testing::ScriptedServer moody({accepted + "hello\nCLOSE", login + "NO no users",
                                        login + "NO no users", accepted + "back\nSILENCE"});
    Account().Set(AccountProperty::ImapPort, moody.Port());
    std::atomic<int> refused = 0, returned = 0;
    const EventWatcher watcher = WatchEvents({}, [&](const TLogEvent& event) {
        refused += event.level == LogLevel::Warning && event.text.find("no users") != event.text.npos;
        returned += event.text.find("back") != event.text.npos;
    });
    engine->service->RequestFolderContents(*Inbox().Handle(), true);
    EXPECT_TRUE(Eventually([&] { return returned == 1; }));
    EXPECT_EQ(refused, 2);
    engine.reset();
    EXPECT_EQ(moody.Problem(), "");
}

TEST_P(Imap, ARefusedSummaryLeavesTheRestOfTheListingToGoOn) {
    Other("add('INBOX', 'a')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    GoOffline();
    link->Garble("ENVELOPE");
    Other("add('INBOX', 'b'); store('INBOX', 'a', '+FLAGS', '(\\\\Flagged)')");
    EXPECT_FALSE(engine->Sync(Inbox()));
    EXPECT_EQ(Local(Inbox()), "a:F");
    EXPECT_EQ(engine->service->Locate(*Inbox().Handle()).mirror->GetState().lastFiltered, 1u);
}

TEST_P(Imap, EditingTheServerReplacesTheSession) {
    ASSERT_TRUE(engine->Sync(Inbox()));
    net::testing::FaultyLink other(server->Port());
    Account().Set(AccountProperty::ImapPort, other.Port());
    engine->service->Update();
    EXPECT_TRUE(Eventually([&] { return other.Sent().find("SELECT") != std::string::npos; }));
    EXPECT_THAT(link->Sent(), HasSubstr("LOGOUT"));
}

TEST_P(Imap, AServerWithANewNameIsRecognisedByItsMessages) {
    TMailFolder& box = Mailbox("Box");
    Other("add('Box', 'a', 'b')");
    ASSERT_TRUE(engine->Sync(box));
    GoOffline();
    Set(box, "a", {.setFlags = MessageFlag::Deleted});
    const auto before = Find(box, "b");
    Account().Set(AccountProperty::MailServer, "localhost");
    EXPECT_EQ(Synced(box), "a:D b:");
    EXPECT_EQ(OnServer("Box"), "a:D b:");
    EXPECT_EQ(Find(box, "b"), before);
    EXPECT_THAT(TakeNotices(), ::testing::IsEmpty());
}

TEST_P(Imap, RepliedRulesRunOnceTheServerHasTheFlag) {
    Other("add('INBOX', 'a', 'b')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    std::atomic<std::size_t> filtered = 0;
    engine->actions.SetRepliedHandler([&](const auto&, const auto& numbers) { filtered += numbers.size(); });
    GoOffline();
    ASSERT_TRUE(Set(Inbox(), "b", {.setFlags = MessageFlag::Replied}).AllDone()); // By hand.
    const auto reply = engine->actions.CreateStoreAction(engine->Tree().Trash()->Handle());
    reply->messages.push_back(NewMessage::FromBytes("Subject: Re: a\r\n\r\n"));
    reply->origin = {
        engine->actions.Tracker()->Track({Inbox().Handle()->FolderNumber(), Find(Inbox(), "a").front()}),
        MessageFlag::Replied};
    ASSERT_TRUE(engine->Run(reply).AllDone());
    ASSERT_TRUE(Eventually([&] { return Local(Inbox()) == "a:A b:A"; }));
    EXPECT_EQ(filtered, 0u);
    EXPECT_EQ(Synced(Inbox()), "a:A b:A");
    EXPECT_TRUE(Eventually([&] { return filtered == 1; }));
    engine.reset();
}

TEST_P(Imap, AReplyMarksAMessageThatAnotherProgramHasMoved) {
    TMailFolder& box = Mailbox("Box");
    Other("add('INBOX', 'a')");
    ASSERT_EQ(Synced(Inbox()), "a:");
    ASSERT_EQ(Synced(box), "");
    const TrackedMessage original =
        engine->actions.Tracker()->Track({Inbox().Number(), Find(Inbox(), "a").front()});
    Other(
        "imap.select('INBOX'); ok(imap.copy('1', 'Box')); store('INBOX', 'a', '+FLAGS', '(\\\\Deleted)'); "
        "ok(imap.expunge())");
    ASSERT_EQ(Synced(Inbox()), "");
    // A reply, a memo and a tag wait for the same answer.
    int done = 0;
    for (const MessageValues& values :
         {MessageValues{.setFlags = MessageFlag::Replied}, {.memo = "note"}, {.tags = "work"}})
        engine->actions.ChangeTracked(original, values, [&](const Status& status) { done += bool(status); });
    ASSERT_TRUE(Eventually([&] { return done == 3; }));
    const Ref<TMailMessage> moved = *box.Handle()->OpenBase()->GetMessage(Find(box, "a").front());
    EXPECT_EQ(moved->Memo(), "note");
    EXPECT_EQ(moved->Get(MessageField::Tags), "work");
    EXPECT_TRUE(Eventually([&] { return OnServer("Box") == "a:A"; }));
}

TEST_P(Imap, RefusedCommandsChangeNothingHere) {
    Other("add('INBOX', 'a', 'b'); add('INBOX', 'c', flags='(\\\\Deleted)')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    GoOffline();
    link->Garble("SEARCH");
    EXPECT_FALSE(engine->Sync(Inbox()));
    EXPECT_EQ(Local(Inbox()), "a: b: c:D");

    link->Garble("EXPUNGE");
    EXPECT_EQ(engine->Run(FolderJob::kCompress, Inbox()).problems, 1u);
    EXPECT_EQ(Local(Inbox()), "a: b: c:D");

    link->Garble("STORE");
    Set(Inbox(), "a", {.setFlags = MessageFlag::Flagged});
    EXPECT_EQ(Synced(Inbox()), "a: b: c:D");
    EXPECT_THAT(TakeNotices(), ::testing::ElementsAre(HasSubstr("did not accept")));

    link->Garble("BODY.PEEK");
    EXPECT_TRUE(Move(Inbox(), *engine->Tree().Trash()).done.empty());
    EXPECT_EQ(OnServer("INBOX"), "a: b: c:D");

    // Servers accept a deletion in a read-only mailbox, and ignore it. The link spoils the list of permanent
    // flags, which both servers write in their own order.
    GoOffline();
    link->Garble(GetParam() == std::string_view("cyrus") ? "Deleted \\Seen \\*"
                                                         : "Deleted \\Seen \\Draft \\*");
    Set(Inbox(), "a", {.setFlags = MessageFlag::Deleted | MessageFlag::Read});
    EXPECT_EQ(Synced(Inbox()), "a:S b: c:D");
    EXPECT_EQ(OnServer("INBOX"), "a:S b: c:D");
    EXPECT_THAT(TakeNotices(), ::testing::ElementsAre(HasSubstr("may not change")));
}

TEST_P(Imap, AStartWithoutNetworkConnectsLater) {
    Other("add('INBOX', 'a')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    Start();
    Other("add('INBOX', 'b')");
    Account().Set(AccountProperty::ImapPort, net::testing::FreePort());
    EXPECT_FALSE(engine->Sync(Inbox()));
    Account().Set(AccountProperty::ImapPort, link->Port());
    EXPECT_TRUE(Eventually([&] { return Local(Inbox()) == "a: b:"; }));
}

TEST_P(Imap, NoticesADeadLinkAfterSleep) {
    ASSERT_TRUE(engine->Sync(Inbox()));
    ASSERT_TRUE(Eventually([&] { return link->Last().starts_with("+ idling"); }));
    link->Freeze();
    Other("add('INBOX', 'a')");
    test.clock.Set(test.clock.Now() + 8h);
    EXPECT_TRUE(Eventually([&] { return Local(Inbox()) == "a:"; }));
}

TEST_P(Imap, KeepsReconnectingWhileSomethingElseAnswers) {
    ASSERT_TRUE(engine->Sync(Inbox()));
    link->Garble("* OK [CAPABILITY");
    link->CutWhenClientSends("NOOP");
    EXPECT_THAT(Synced(Inbox()), HasSubstr("cannot be read"));
    link->Garble("no such word");
    Other("add('INBOX', 'a')");
    EXPECT_TRUE(Eventually([&] { return Local(Inbox()) == "a:"; }));
}

TEST_P(Imap, ChangesMadeOfflineSurviveARestart) {
    Other("add('INBOX', 'a', 'b', flags='(\\\\Seen)'); add('INBOX', 'c')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    GoOffline();
    EXPECT_TRUE(
        Set(Inbox(), "a", {.setFlags = MessageFlag::Flagged, .clearFlags = MessageFlag::Read}).AllDone());
    EXPECT_TRUE(Set(Inbox(), "c", {.colour = 3}).AllDone());
    EXPECT_TRUE(Set(Inbox(), "c", {.colour = 10}).AllDone());
    EXPECT_EQ(OnServer("INBOX"), "a:S b:S c:");
    Start();
    link->CutWhenClientSends("-FLAGS (");
    EXPECT_EQ(Synced(Inbox()), "a:F b:S c:C");
    EXPECT_EQ(OnServer("INBOX"), "a:F b:S c:C");
    EXPECT_THAT(Other("imap.select('INBOX'); print(imap.fetch('3', 'FLAGS'))"), HasSubstr("CG0000000A"));
}

TEST_P(Imap, ColoursStayHereIfTheServerKeepsNoKeywords) {
    link->Garble("\\*)"); // The sign in the list of permanent flags that new keywords are kept.
    Other("add('INBOX', 'a')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    EXPECT_TRUE(Set(Inbox(), "a", {.colour = 5}).AllDone());
    Other("store('INBOX', 'a', '+FLAGS', '(\\\\Flagged)')");
    EXPECT_TRUE(Eventually([&] { return Local(Inbox()) == "a:CF"; })) << Local(Inbox());
    EXPECT_EQ(OnServer("INBOX"), "a:F");
}

TEST_P(Imap, ChangesNeverReachAReplacedMailbox) {
    TMailFolder& box = Mailbox("Box");
    Other("add('Box', 'a', 'b')");
    ASSERT_TRUE(engine->Sync(box));
    GoOffline();
    EXPECT_TRUE(Set(box, "a", {.setFlags = MessageFlag::Deleted}).AllDone());
    EXPECT_TRUE(Set(box, "b", {.memo = "Call Bob"}).AllDone());
    const auto move = engine->actions.CreateMsgCopyAction(box, Inbox(), Find(box, "b"), {.move = true});
    Other("ok(imap.delete('Box')); create('Box'); add('Box', 'x', 'y', 'z')");
    EXPECT_TRUE(engine->Run(move).done.empty());
    EXPECT_EQ(Synced(box), "x: y: z:");
    EXPECT_EQ(OnServer("Box"), "x: y: z:");
    EXPECT_EQ(OnServer("INBOX"), "");
    EXPECT_THAT(TakeNotices(), ::testing::ElementsAre(HasSubstr("was replaced")));

    // The user's notes find a message that comes back.
    GoOffline();
    Other("ok(imap.delete('Box')); create('Box'); add('Box', 'c', 'b')");
    EXPECT_EQ(Synced(box), "b: c:");
    EXPECT_EQ((*box.Handle()->OpenBase()->GetMessage(Find(box, "b").front()))->Memo(), "Call Bob");
}

TEST_P(Imap, FetchesTheTextFirstAndAnAttachmentWhenItIsOpened) {
    Other(R"(
from email.message import EmailMessage
from email.policy import SMTP
mail = EmailMessage(SMTP)
mail['Subject'] = 'a'
mail.set_content('The text')
mail.add_attachment(b'0123456789' * 5000, maintype='application', subtype='pdf', filename='big.pdf')
ok(imap.append('INBOX', None, None, bytes(mail))))");
    ASSERT_TRUE(engine->Sync(Inbox()));
    const MessageNumber number = Find(Inbox()).front();
    EXPECT_TRUE(Inbox().Handle()->OpenBase()->GetRecord(number)->HasAttachments());
    const TMsgContentLoader loader({}, {.remote = engine->service->GetRemoteParts()});
    const auto content =
        engine->OnWorker([&, &inbox = Inbox()] { return loader.LoadFromFolder(*inbox.Handle(), number); });
    ASSERT_TRUE(content) << content.error().text;
    EXPECT_THAT(*(*content)->Parts().front()->ReadText(), HasSubstr("The text"));
    EXPECT_FALSE(Inbox().Handle()->OpenBase()->GetRecord(number)->Complete());
    const std::string attached =
        engine->OnWorker([&] { return (*content)->Parts().back()->ReadText().ValueOr({}); });
    EXPECT_EQ(attached.size(), 50'000u);
    EXPECT_TRUE(attached.ends_with("0123456789"));
    EXPECT_EQ(OnServer("INBOX"), "a:");
}

TEST_P(Imap, OfflineAHeaderAloneIsNoEmptyMessage) {
    incomingRuleFlags = filters::ConditionFlag::HeaderBlock;
    ASSERT_TRUE(engine->Sync(Inbox()));
    Other("add('INBOX', 'a')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    const MessageNumber number = Find(Inbox()).front();
    ASSERT_TRUE(Eventually(
        [&] { return Inbox().Handle()->OpenBase()->GetRecord(number)->Is(MessageFlag::HeaderOnly); }));
    GoOffline();
    const TMsgContentLoader loader({}, {.remote = engine->service->GetRemoteParts()});
    EXPECT_FALSE(
        engine->OnWorker([&, &inbox = Inbox()] { return loader.LoadFromFolder(*inbox.Handle(), number); }));
}

TEST_P(Imap, AMessageThatIsNothingButAFileIsFetchedWhenItIsOpened) {
    Other(R"(
from email.message import EmailMessage
from email.policy import SMTP
mail = EmailMessage(SMTP)
mail['Subject'] = 'scan'
mail.set_content(b'0123456789' * 50000, maintype='application', subtype='pdf')
ok(imap.append('INBOX', None, None, bytes(mail))))");
    ASSERT_TRUE(engine->Sync(Inbox()));
    const MessageNumber number = Find(Inbox()).front();
    const TMsgContentLoader loader({}, {.remote = engine->service->GetRemoteParts()});
    const auto content =
        engine->OnWorker([&, &inbox = Inbox()] { return loader.LoadFromFolder(*inbox.Handle(), number); });
    ASSERT_TRUE(content) << content.error().text;
    const MessageRecord record = *Inbox().Handle()->OpenBase()->GetRecord(number);
    EXPECT_TRUE(record.Is(MessageFlag::SomeParts) && record.HasAttachments());
    ASSERT_EQ((*content)->Parts().size(), 1u);
    EXPECT_GT((*content)->Parts().front()->GetSize().bytes, 490'000u);
    EXPECT_THAT((*content)->GetHeaderLines(TMsgContent::HeaderLines::All),
                testing::AllOf(HasSubstr("Subject: scan"), testing::Not(HasSubstr("X-IMAP"))));
    EXPECT_THAT(link->Sent(), testing::Not(HasSubstr("BODY.PEEK[]")));
    const auto file = engine->OnWorker([&] { return (*content)->Parts().front()->ReadText(); });
    ASSERT_TRUE(file) << file.error().text;
    EXPECT_EQ(file->size(), 500'000u);
    // What needs the whole message still gets it.
    ASSERT_TRUE(engine->OnWorker([&, &inbox = Inbox()] { return inbox.Handle()->FetchBodies({{number}}); }));
    EXPECT_TRUE(Inbox().Handle()->OpenBase()->GetRecord(number)->Complete());
}

TEST_P(Imap, MessagesThatTheUserHasPassedAreNotFetched) {
    Other("for name in 'abcde': add('INBOX', name)");
    ASSERT_TRUE(engine->Sync(Inbox()));
    const auto parts = engine->service->GetRemoteParts();
    std::atomic<bool> hasGoneOn = false;
    const auto choose = [&](const std::string& subject, bool isPassed) {
        return std::async(std::launch::async, [&, isPassed, number = Find(Inbox(), subject).front()] {
            const StoppableReads stoppable([&, isPassed] { return isPassed && hasGoneOn; });
            return parts->FetchText(*Inbox().Handle(), number);
        });
    };
    const auto isComplete = [&](const char* subject) {
        return Inbox().Handle()->OpenBase()->GetRecord(Find(Inbox(), subject).front())->Complete();
    };
    const auto account = engine->service->Locate(*Inbox().Handle()).account;
    const auto countQueued = [&] { return account->GetSession()->GetSnapshot().queued.size(); };
    link->HoldWhenServerSends("BODY[]");
    auto begun = choose("a", true);
    ASSERT_TRUE(Eventually([&] { return link->IsHolding(); }));
    const std::size_t before = countQueued();
    auto passed = choose("b", true), shared = choose("c", true);
    ASSERT_TRUE(Eventually([&] { return countQueued() == before + 2; }));
    auto answered = choose("c", false), last = choose("d", false); // The user replies to one of them.
    ASSERT_TRUE(Eventually([&] { return countQueued() == before + 3; }));
    hasGoneOn = true;
    EXPECT_TRUE(Eventually([&] { return passed.wait_for(0s) == std::future_status::ready; }));
    link->Release();
    EXPECT_FALSE(passed.get());
    for (auto* text : {&begun, &shared, &answered, &last}) EXPECT_TRUE(text->get());
    EXPECT_FALSE(isComplete("b"));
    for (const char* subject : {"a", "c", "d"}) EXPECT_TRUE(isComplete(subject)) << subject;

    GoOffline();
    EXPECT_FALSE(choose("b", true).get());
    ASSERT_TRUE(engine->Sync(Inbox()));
    EXPECT_TRUE(FetchText(Inbox(), Find(Inbox(), "e").front())); // What was to be fetched later comes first.
    EXPECT_FALSE(isComplete("b"));
}

// On a distant server, the comparison takes seconds. New mail is announced after it, so it cannot wait for
// ever.
TEST_P(Imap, ATextWaitsForTheComparisonOfFlagsOnlyIfThatIsLate) {
    Other("add('INBOX', 'a', 'b')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    const auto account = engine->service->Locate(*Inbox().Handle()).account;
    const auto countQueued = [&] { return account->GetSession()->GetSnapshot().queued.size(); };
    const std::vector<MessageNumber> numbers = Find(Inbox());
    for (const bool isLate : {false, true}) {
        const std::size_t before = link->Sent().size();
        link->HoldWhenServerSends("* SEARCH");
        auto text = std::async(std::launch::async, [&, inbox = Inbox().Handle(), number = numbers[isLate]] {
            EXPECT_TRUE(WaitUntil([&] { return link->IsHolding(); }));
            if (isLate) test.clock.Advance(1min);
            const std::size_t earlier = countQueued();
            auto fetched = std::async(std::launch::async, [&] {
                return engine->service->GetRemoteParts()->FetchText(*inbox, number);
            });
            EXPECT_TRUE(WaitUntil([&] { return countQueued() > earlier; }));
            link->Release();
            return fetched.get();
        });
        EXPECT_TRUE(engine->Sync(Inbox()));
        ASSERT_TRUE(Eventually([&] { return text.wait_for(0s) == std::future_status::ready; }));
        EXPECT_TRUE(text.get());
        const std::string sent = link->Sent().substr(before);
        EXPECT_EQ(sent.find("UID SEARCH 1:* DRAFT") < sent.find("BODY.PEEK["), isLate) << sent;
    }
}

TEST_P(Imap, NewMailIsAnnouncedThoughATextHasInterruptedTheComparisonOfFlags) {
    TMailFolder& box = Mailbox("Box");
    Other("add('Box', 'a')");
    ASSERT_TRUE(engine->Sync(box));
    ASSERT_TRUE(engine->Sync(Inbox()));
    std::atomic<int> announced = 0;
    engine->transfer.received = [&](const auto& folders) {
        for (const auto& [folder, count] : folders) announced += count;
    };
    Other("add('Box', 'b')");
    const auto [account, mirror] = engine->service->Locate(*box.Handle());
    const auto countQueued = [&] { return account->GetSession()->GetSnapshot().queued.size(); };
    link->HoldWhenServerSends("* SEARCH");
    using Listing = TImapGetFolderContentsTask;
    account->Add(std::make_shared<Listing>(*account, mirror, Listing::Reason::Flags));
    ASSERT_TRUE(Eventually([&] { return link->IsHolding(); }));
    const std::size_t before = countQueued();
    auto text = std::async(std::launch::async, [&, folder = box.Handle(), number = Find(box).front()] {
        return engine->service->GetRemoteParts()->FetchText(*folder, number);
    });
    ASSERT_TRUE(Eventually([&] { return countQueued() > before; }));
    link->Release();
    EXPECT_TRUE(Eventually([&] { return announced == 1; }));
    EXPECT_TRUE(text.get());
}

TEST_P(Imap, ATextPassesTheNextChangeOfFlags) {
    Other("add('INBOX', 'a')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    const auto account = engine->service->Locate(*Inbox().Handle()).account;
    const auto countQueued = [&] { return account->GetSession()->GetSnapshot().queued.size(); };
    link->HoldWhenServerSends("\\Seen");
    ASSERT_TRUE(Set(Inbox(), "a", {.setFlags = MessageFlag::Read}).AllDone());
    ASSERT_TRUE(Eventually([&] { return link->IsHolding(); }));
    ASSERT_TRUE(Set(Inbox(), "a", {.setFlags = MessageFlag::Flagged}).AllDone());
    const std::size_t before = countQueued();
    auto text = std::async(std::launch::async, [&, inbox = Inbox().Handle(), number = Find(Inbox()).front()] {
        return engine->service->GetRemoteParts()->FetchText(*inbox, number);
    });
    ASSERT_TRUE(Eventually([&] { return countQueued() > before; }));
    link->Release();
    EXPECT_TRUE(Eventually([&] { return OnServer("INBOX") == "a:FS"; }));
    EXPECT_TRUE(text.get());
    const std::string sent = link->Sent();
    EXPECT_LT(sent.find("BODY.PEEK["), sent.find("+FLAGS (\\Flagged)")) << sent;
}

TEST_P(Imap, AnAttachmentArrivesInPiecesBetweenOtherWork) {
    Other(R"(
from email.message import EmailMessage
from email.policy import SMTP
mail = EmailMessage(SMTP)
mail['Subject'] = 'a'
mail.set_content('The text')
mail.add_attachment(b'0123456789' * 50000, maintype='application', subtype='pdf', filename='big.pdf')
ok(imap.append('INBOX', None, None, bytes(mail)))
add('INBOX', 'b'))");
    ASSERT_TRUE(engine->Sync(Inbox()));
    const auto parts = engine->service->GetRemoteParts();
    const MessageNumber number = Find(Inbox(), "a").front();
    const auto load = [&, &inbox = Inbox()] {
        return TMsgContentLoader({}, {.remote = parts}).LoadFromFolder(*inbox.Handle(), number);
    };
    auto content = engine->OnWorker(load);
    ASSERT_TRUE(content) << content.error().text;
    const auto read = [&] { return (*content)->Parts().back()->ReadText(); };

    link->HoldWhenServerSends("[2]<0>");
    auto whole = std::async(std::launch::async, read);
    ASSERT_TRUE(Eventually([&] { return link->IsHolding(); }));
    const auto countQueued = [&] {
        const auto account = engine->service->Locate(*Inbox().Handle()).account;
        return account->GetSession()->GetSnapshot().queued.size();
    };
    const std::size_t before = countQueued(); // An earlier task may still be waiting.
    auto text = std::async(std::launch::async, [&, &inbox = Inbox()] {
        return parts->FetchText(*inbox.Handle(), Find(inbox, "b").front());
    });
    ASSERT_TRUE(Eventually([&] { return countQueued() > before; }));
    // The line breaks in the second piece.
    link->CutWhenServerSends("[2]<32768>");
    link->Release();
    EXPECT_TRUE(Eventually([&] { return text.wait_for(0s) == std::future_status::ready; }));
    EXPECT_TRUE(Eventually([&] { return whole.wait_for(0s) == std::future_status::ready; }));
    EXPECT_EQ(whole.get().ValueOr({}).size(), 500'000u);
    EXPECT_EQ(read().ValueOr({}).size(), 500'000u); // It is kept.
    const std::string sent = link->Sent();
    EXPECT_LT(sent.find("BODY.PEEK[]"), sent.find("[2]<32768."));
    EXPECT_EQ(sent.find("[2]<0."), sent.rfind("[2]<0."));
    EXPECT_EQ(link->Cuts(), 1);

    content = load();
    link->HoldWhenServerSends("[2]<0>");
    std::atomic<bool> isCancelled = false;
    auto cancelled = std::async(std::launch::async, [&] {
        const StoppableReads stoppable([&] { return isCancelled.load(); });
        return read();
    });
    ASSERT_TRUE(Eventually([&] { return link->IsHolding(); }));
    isCancelled = true;
    EXPECT_TRUE(Eventually([&] { return cancelled.wait_for(0s) == std::future_status::ready; }));
    EXPECT_FALSE(cancelled.get());
    link->Release();
}

TEST_P(Imap, ALargeMessageArrivesOverALineThatBreaksAgainAndAgain) {
    Other("add('INBOX', 'a', body='0123456789\\r\\n' * 300_000)");
    ASSERT_EQ(Synced(Inbox()), "a:");
    link->CutAfter(200'000);
    const Status fetched = FetchText(Inbox(), Find(Inbox()).front());
    EXPECT_TRUE(fetched) << fetched.error().text;
    EXPECT_GT(link->Cuts(), 10);
    link->CutAfter(0);
}

TEST_P(Imap, ACheckDownloadsWhatTheSettingsAskFor) {
    Other("add('INBOX', 'a'); add('INBOX', 'b', flags='(\\\\Seen)')");
    Account().Set(ImapProperty::DownloadUnread, static_cast<int>(DownloadKind::Whole));
    Account().Set(ImapProperty::DownloadOnUserCheck, true);
    engine->service->Update();
    ASSERT_TRUE(engine->checkers.CheckMail(Account(), true));
    const auto isComplete = [&](const char* subject) {
        const auto found = Find(Inbox(), subject);
        return !found.empty() && Inbox().Handle()->OpenBase()->GetRecord(found[0])->Complete();
    };
    EXPECT_TRUE(Eventually([&] { return isComplete("a"); }));
    EXPECT_FALSE(isComplete("b"));
}

TEST_P(Imap, EachNewMessageMeetsTheRulesOnceWithItsText) {
    struct Rule final : ArrivalHook {
        std::function<void(ArrivedMessage&)> apply;
        void AfterStore(std::span<ArrivedMessage> messages) override {
            std::ranges::for_each(messages, apply);
        }
    };
    std::atomic<int> runs = 0;
    const auto start = [&] {
        Start();
        const auto apply = [&, target =
                                   FindImapFolder(engine->Tree(), "Box")->Handle()](ArrivedMessage& message) {
            if (message.folder->OpenBase()->FindBody(message.number)->Bytes()->find("urgent") !=
                std::string::npos)
                engine->actions
                    .CreateMsgCopyAction(message.folder, target, {{message.number}}, {.move = true})
                    ->ExecuteAndWait();
            ++runs;
        };
        engine->actions.Arrivals().Register(ArrivalStage::Filters, [apply](TUser&, std::stop_token) {
            auto rule = std::make_unique<Rule>();
            rule->apply = apply;
            return rule;
        });
        ASSERT_TRUE(engine->Sync(Inbox()));
    };
    const auto hasFiltered = [&](std::int64_t uid) {
        return Eventually([&] { return Inbox().Get(ImapProperty::LastFilteredUid) == uid; });
    };
    Mailbox("Box");
    engine.reset();
    incomingRuleFlags = filters::ConditionFlag::Content;
    Other("add('INBOX', 'a'); imap.append('INBOX', None, None, text('b', 'urgent'))");
    start();
    ASSERT_TRUE(hasFiltered(2));
    start();
    Other("add('INBOX', 'c')");
    ASSERT_TRUE(hasFiltered(3));
    EXPECT_EQ(runs, 3);
    EXPECT_EQ(OnServer("INBOX"), "a: c:");
    EXPECT_EQ(OnServer("Box"), "b:");
    engine.reset();
}

// A rule may ask an address book that is missing for the moment.
TEST_P(Imap, MailThatAwaitsItsRulesMeetsThemAgainAtTheNextCheck) {
    incomingRuleFlags = 0;
    Start();
    struct Book {
        std::atomic<bool> isMissing = true;
        std::atomic<int> missed = 0, found = 0;
    } book;
    struct Rule final : ArrivalHook {
        explicit Rule(Book& itsBook) : book(itsBook) {}
        void AfterStore(std::span<ArrivedMessage> messages) override {
            for (ArrivedMessage& message : messages) {
                message.postponed = book.isMissing;
                ++(message.postponed ? book.missed : book.found);
            }
        }
        Book& book;
    };
    engine->actions.Arrivals().Register(
        ArrivalStage::Filters, [&book](TUser&, std::stop_token) { return std::make_unique<Rule>(book); });
    ASSERT_TRUE(engine->Sync(Inbox()));
    Other("add('INBOX', 'a')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    // Another listing may have tried it again.
    ASSERT_TRUE(Eventually([&] { return book.missed > 0 && IsResting(*engine->centre.Jobs().front()); }));
    book.isMissing = false;
    ASSERT_TRUE(engine->checkers.CheckMail(Account(), true));
    EXPECT_TRUE(Eventually([&] { return Inbox().Get(ImapProperty::LastFilteredUid) == 1; }));
    EXPECT_EQ(book.found, 1);
    engine.reset();
}

// Moves new messages to the target as a rule does, after calling `before`. With `inTwoSteps`, the rule copies
// and then deletes them.
void MoveNewMessages(ImapEngine& engine, const TMailFolder& target, const std::function<void()>& before,
                     bool inTwoSteps = false) {
    struct Rule final : ArrivalHook {
        std::function<void(std::span<ArrivedMessage>)> apply;
        void AfterStore(std::span<ArrivedMessage> messages) override { apply(messages); }
    };
    const auto apply = [=, &engine, handle = target.Handle()](std::span<ArrivedMessage> messages) {
        before();
        if (messages.empty()) return; // They were deleted meanwhile.
        std::vector<MessageNumber> numbers;
        for (const ArrivedMessage& message : messages) numbers.push_back(message.number);
        const Ref<FolderHandle>& folder = messages.front().folder;
        const auto copy = engine.actions.CreateMsgCopyAction(folder, handle, numbers, {.move = !inTwoSteps});
        EXPECT_EQ(copy->ExecuteAndWait().FirstProblem(), "");
        if (!inTwoSteps) return;
        const auto deletion = engine.actions.SetValues(folder, numbers, {.setFlags = MessageFlag::Deleted});
        EXPECT_EQ(deletion->ExecuteAndWait().FirstProblem(), "");
    };
    engine.actions.Arrivals().Register(ArrivalStage::Filters, [apply](TUser&, std::stop_token) {
        auto rule = std::make_unique<Rule>();
        rule->apply = apply;
        return rule;
    });
}

// The exit waits for every session that does not rest.
TEST_P(Imap, SessionsRestOnlyWhenTheRulesAreDone) {
    incomingRuleFlags = 0;
    Start();
    std::latch mayGoOn(1);
    MoveNewMessages(*engine, Mailbox("Box"), [&] { mayGoOn.wait(); });
    ASSERT_TRUE(engine->Sync(Inbox()));
    Other("add('INBOX', 'a')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    const auto& session = engine->centre.Jobs().front();
    EXPECT_TRUE(Eventually([&] { return session->GetStatus().text == GetLng(NamedText::ImapFilterFolder); }));
    EXPECT_FALSE(IsResting(*session));
    mayGoOn.count_down();
    EXPECT_TRUE(Eventually([&] { return IsResting(*session) && Local(Inbox()).empty(); }));
}

TEST_P(Imap, TwoComputersWithTheSameRuleMoveEachMessageOnce) {
    incomingRuleFlags = 0;
    Start();
    TMailFolder& box = Mailbox("Box");
    Other("add('Box', 'old')");
    ASSERT_EQ(Synced(box), "old:");
    // The other computer has just copied three messages, and marks the originals as deleted a moment later.
    // Two of them are expunged at once, one together with its copy. Others that arrive there meanwhile are
    // only alike: a second delivery, one of a program that sets no id, and reports that a program uploads
    // with the same header each time.
    std::future<std::string> marked;
    MoveNewMessages(*engine, box, [&] {
        Other(R"(
ok(imap.select('INBOX'))
ok(imap.copy('2,7:8', 'Box'))
ok(imap.append('Box', None, date, text('c').replace(b'From: Bob', b'From: Rob')))
ok(imap.append('Box', None, date, no_id('two')))
ok(imap.append('Box', None, date, text('e', 'Tuesday')))
ok(imap.append('Box', None, date.replace('12:', '13:'), text('f', 'Sunday'))))");
        marked = std::async(std::launch::async, [&] {
            return Other(R"(
while int(imap.select('Box')[1][0]) < 9: pass
copy, _ = ok(imap.uid('SEARCH', 'SUBJECT', 'h'))[0].decode().split()
ok(imap.uid('STORE', copy, '+FLAGS', '\\Deleted'))
ok(imap.expunge())
delete('INBOX', 'h')
delete('INBOX', 'g')
mark('INBOX', 'b', '\\Deleted'))");
        });
    });
    ASSERT_TRUE(engine->Sync(Inbox()));
    GoOffline();
    link->Garble("MOVE");
    Other(R"(
add('INBOX', 'a', 'b')
ok(imap.append('INBOX', None, date, text('c')))
ok(imap.append('INBOX', None, date, no_id('one')))
ok(imap.append('INBOX', None, date, text('e', 'Monday')))
ok(imap.append('INBOX', None, date, text('f', 'Monday')))
add('INBOX', 'g', 'h'))");
    ASSERT_TRUE(engine->Sync(Inbox()));
    EXPECT_TRUE(Eventually([&] { return Inbox().Get(ImapProperty::LastFilteredUid) == 8; }));
    EXPECT_EQ(marked.get(), "");
    // The original of a copy that has given way is left to the other computer.
    EXPECT_TRUE(Eventually([&] { return OnServer("INBOX") == "b:D"; })) << OnServer("INBOX");
    EXPECT_EQ(OnServer("Box"), "a: b: b:D c: c: d: d: e: e: f: f: g: g:D h: old:");
    EXPECT_EQ(Synced(box), "a: b: b:D c: c: d: d: e: e: f: f: g: g:D h: old:");
    engine.reset();
}

// Two such commands at the same moment can both find the message.
TEST_P(Imap, TwoComputersWhoseServerMovesMessagesMoveEachOnce) {
    incomingRuleFlags = 0;
    Start();
    TMailFolder& box = Mailbox("Box");
    std::future<void> other;
    MoveNewMessages(*engine, box, [&] {
        link->HoldWhenServerSends("* STATUS");
        other = std::async(std::launch::async, [&] {
            EXPECT_TRUE(WaitUntil([&] { return link->IsHolding(); }));
            Other("ok(imap.select('INBOX')); ok(imap.copy('1', 'Box'))");
            link->Release();
        });
    });
    ASSERT_TRUE(engine->Sync(Inbox()));
    Other("add('INBOX', 'a')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    EXPECT_TRUE(Eventually([&] { return Inbox().Get(ImapProperty::LastFilteredUid) == 1; }));
    other.get();
    EXPECT_EQ(OnServer("INBOX"), "");
    EXPECT_EQ(OnServer("Box"), "a: a:D");
    engine.reset();
}

// The server's own filter has put the messages there. Another program moves them to the Inbox by copying and
// deleting, and in between, the rules here bring them back.
TEST_P(Imap, ARuleKeepsItsCopyWhileAnotherProgramTakesTheFirstOneAway) {
    for (const std::string name : {"Moved", "Copied", "InTwoSteps"}) {
        SCOPED_TRACE(name);
        incomingRuleFlags = 0;
        Start();
        TMailFolder& box = Mailbox(name);
        ASSERT_TRUE(engine->Sync(Inbox()));
        const std::int64_t filtered = Inbox().Get(ImapProperty::LastFilteredUid);
        Other("add('" + name + "', '" + name + "1')");
        ASSERT_EQ(Synced(box), name + "1:");
        GoOffline();
        if (name == "Copied") link->Garble("MOVE");
        Other("add('" + name + "', '" + name + "2')"); // This computer has never seen it there.
        MoveNewMessages(*engine, box, [] {}, name == "InTwoSteps");
        Other("ok(imap.select('" + name + "')); ok(imap.copy('1:2', 'INBOX'))");
        EXPECT_TRUE(engine->Sync(Inbox()));
        EXPECT_TRUE(Eventually([&] { return Inbox().Get(ImapProperty::LastFilteredUid) == filtered + 2; }));
        EXPECT_TRUE(Eventually([&] {
            return OnServer("INBOX") == (name == "InTwoSteps" ? name + "1:D " + name + "2:D" : "");
        })) << OnServer("INBOX");
        Other("ok(imap.select('" + name +
              "')); ok(imap.store('1:2', '+FLAGS', '(\\\\Deleted)')); ok(imap.expunge())");
        EXPECT_EQ(OnServer(name), name + "1: " + name + "2:");
        Other("ok(imap.select('INBOX')); ok(imap.expunge())");
        engine.reset();
    }
}

TEST_P(Imap, AMoveByARuleWaitsUntilTheServerIsBack) {
    incomingRuleFlags = 0;
    Start();
    TMailFolder& box = Mailbox("Box");
    std::atomic<bool> isAway = false;
    MoveNewMessages(*engine, box, [&] {
        link->Garble("* OK [CAPABILITY");
        link->CutWhenClientSends("UID MOVE");
        isAway = true;
    });
    ASSERT_TRUE(engine->Sync(Inbox()));
    Other("add('INBOX', 'a')");
    ASSERT_TRUE(Eventually([&] { return isAway && link->Cuts() == 1; }));
    EXPECT_FALSE(engine->Sync(Inbox())) << "other tasks are given up";
    EXPECT_TRUE(Set(Inbox(), "a", {.setFlags = MessageFlag::Flagged}).AllDone()) << "the user goes on";
    EXPECT_EQ(Local(Inbox()), "a:F");
    link->Garble("no such word");
    EXPECT_TRUE(Eventually([&] { return Inbox().Get(ImapProperty::LastFilteredUid) == 1; }));
    EXPECT_TRUE(Eventually([&] { return OnServer("INBOX").empty(); })) << OnServer("INBOX");
    EXPECT_EQ(OnServer("Box"), "a:F");
    engine.reset();
}

// The rules may wait for days, for example for an address book.
TEST_P(Imap, AMoveByTheUserFailsWhileTheServerIsAwayAlsoBeforeTheRulesHaveRun) {
    incomingRuleFlags = 0;
    Start();
    struct Rule final : ArrivalHook {
        void AfterStore(std::span<ArrivedMessage> messages) override {
            for (ArrivedMessage& message : messages) message.postponed = true;
        }
    };
    engine->actions.Arrivals().Register(ArrivalStage::Filters,
                                        [](TUser&, std::stop_token) { return std::make_unique<Rule>(); });
    TMailFolder& box = Mailbox("Box");
    ASSERT_TRUE(engine->Sync(Inbox()));
    Other("add('INBOX', 'a')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    link->Garble("* OK [CAPABILITY");
    link->CutWhenClientSends("UID MOVE");
    const auto move = engine->actions.CreateMsgCopyAction(Inbox(), box, Find(Inbox(), "a"), {.move = true});
    move->askUser = [](const std::string&) { return false; };
    EXPECT_EQ(engine->Run(move).failed.size(), 1u);
    EXPECT_EQ(Local(Inbox()), "a:");
}

TEST_P(Imap, ASearchStopsWhileTheLineHangs) {
    Other("add('INBOX', 'a')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    const auto place = engine->service->Locate(*Inbox().Handle());
    link->HoldWhenServerSends("* SEARCH");
    std::stop_source stop;
    auto search = std::async(std::launch::async, [&] {
        return PrepareFolderSearch(
            *place.account, place.mirror, {.text = "BODY a"}, filters::ConditionFlag::Content,
            [](std::string) {}, stop.get_token());
    });
    ASSERT_TRUE(Eventually([&] { return link->IsHolding(); }));
    stop.request_stop();
    EXPECT_TRUE(Eventually([&] { return search.wait_for(0s) == std::future_status::ready; }));
    EXPECT_FALSE(search.get());
    link->Release();
}

TEST_P(Imap, TheServerSearchesForTextThatIsNotAscii) {
    Other(R"(
add('INBOX', 'a')
imap.append('INBOX', None, None, b'Content-Type: text/plain; charset=utf-8\r\n' + text('b', 'Grüße')))");
    ASSERT_TRUE(engine->Sync(Inbox()));
    const auto place = engine->service->Locate(*Inbox().Handle());
    const auto condition = filters::TMsgComplexFilter::Parse("{0\r\n0`4`0`Grüße\r\n}");
    std::vector<std::string> steps;
    const auto plan = engine->OnWorker([&] {
        return PrepareFolderSearch(*place.account, place.mirror, condition.GetSearchText({}),
                                   condition.GetFlags(), [&](std::string step) { steps.push_back(step); },
                                   {});
    });
    ASSERT_TRUE(plan) << plan.error().text;
    EXPECT_EQ(steps.size(), 2) << "it searches, and fetches the few texts that it found";
    EXPECT_EQ(plan->candidates, Find(Inbox(), "b"));
}

}
}
