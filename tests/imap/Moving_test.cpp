#include <fstream>
#include <future>
#include <set>

#include "ImapFixture.h"
#include "backup/import/UnixMailbox.h"
#include "imap/folders/ImapFolder.h"
#include "net/transfer/MailTransfer.h"
#include "store/tracking/ServerMoves.h"
#include "support/net/MailServers.h"

namespace mailer::imap {
namespace {

std::string Text(const std::string& subject, const char* lineEnd = "\r\n") {
    return ReplaceAll("Subject: " + subject + "\nMessage-ID: <" + subject + "@mail.test>\n\nHello\n", "\n",
                      lineEnd);
}

TEST_P(Imap, MovesFiveHundredMessagesOnceWhereverTheLinkIsCut) {
    Other("for i in range(500): add('INBOX', 'm%03d' % i, flags='(\\\\Flagged)' if i % 7 == 0 else None)");
    const std::string all = Synced(Inbox());
    const std::function<void()> cuts[] = {
        [&] { link->CutWhenClientSends("UID MOVE"); },
        [&] { link->CutWhenServerSends("COPYUID"); },
        // The others are for a server that cannot move.
        [&] { link->CutWhenClientSends("UID COPY"); },
        [&] { link->CutWhenServerSends("COPYUID"); },
        [&] { link->CutWhenClientSends("\\Deleted"); },
        [&] { link->CutWhenClientSends("UID EXPUNGE"); },
    };
    TMailFolder* from = &Inbox();
    int round = 0;
    for (const auto& cut : cuts) {
        const std::string name = "Box" + std::to_string(++round);
        TMailFolder& to = Mailbox(name);
        if (round == 3) {
            GoOffline();
            link->Garble("MOVE");
        }
        cut();
        EXPECT_EQ(Move(*from, to).done.size(), 500u) << name;
        EXPECT_EQ(engine->Run(FolderJob::kCompress, *from).problems, 0u);
        EXPECT_EQ(link->Cuts(), round);
        EXPECT_EQ(OnServer(from->Get(FolderProperty::ImapName)), "");
        EXPECT_EQ(OnServer(name), all);
        EXPECT_EQ(Synced(to), all);
        from = &to;
    }
}

TEST_P(Imap, AMoveLeavesOutWhatAnotherClientHasExpunged) {
    TMailFolder& box = Mailbox("Box");
    Other("add('Box', 'a', 'b', 'c')");
    ASSERT_TRUE(engine->Sync(box));
    GoOffline();
    Other("store('Box', 'b', '+FLAGS', '(\\\\Deleted)'); imap.expunge()");
    EXPECT_EQ(Move(box, Inbox()).done.size(), 2u);
    EXPECT_EQ(Synced(Inbox()), "a: c:");
    EXPECT_EQ(Synced(box), "");
}

TEST_P(Imap, CopiesOfDeletedMessagesAreRestored) {
    TMailFolder& box = Mailbox("Box");
    TMailFolder& local = *engine->Tree().Trash();
    Other("add('INBOX', 'a', 'b')");
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    // Deletes the message before it is copied.
    const auto restore = [&](TMailFolder& from, TMailFolder& to, std::string_view subject, bool move) {
        const std::vector<MessageNumber> numbers = Find(from, subject);
        EXPECT_TRUE(Set(from, subject, {.setFlags = MessageFlag::Deleted}).AllDone());
        return engine->Run(engine->actions.CreateMsgCopyAction(
            from, to, numbers, {.move = move, .values = {.clearFlags = MessageFlag::Deleted}}));
    };
    EXPECT_TRUE(restore(Inbox(), box, "a", true).AllDone());
    EXPECT_EQ(Synced(box), "a:");
    EXPECT_TRUE(restore(Inbox(), local, "b", false).AllDone());
    EXPECT_EQ(Local(local), "b:");
    EXPECT_TRUE(restore(local, box, "b", false).AllDone());
    EXPECT_EQ(Synced(box), "a: b:");
    EXPECT_EQ(OnServer("Box"), "a: b:");
    EXPECT_EQ(OnServer("INBOX"), "b:D");
}

TEST_P(Imap, UploadsOnceAlthoughTheAnswerIsLost) {
    TMailFolder& box = Mailbox("Box");
    TMailFolder& local = *engine->Tree().Trash();
    for (const char* subject : {"a", "b", "c"}) {
        NewMessage message = NewMessage::FromBytes(Text(subject, subject[0] == 'b' ? "\n" : "\r\n"));
        message.flags = subject[0] == 'a' ? MessageFlag::Read : 0;
        ASSERT_TRUE(local.Handle()->OpenBase()->AddMessage(message));
    }
    link->CutWhenServerSends("APPENDUID");
    EXPECT_TRUE(Move(local, box, "b").AllDone());
    link->Garble("APPENDUID");
    const ActionResult rest = Move(local, box);
    EXPECT_TRUE(rest.AllDone());
    EXPECT_THAT(rest.copies, ::testing::Each(::testing::Ne(0)));
    EXPECT_EQ(link->Cuts(), 1);
    EXPECT_EQ(OnServer("Box"), "a:S b: c:");
    EXPECT_EQ(Synced(box), "a:S b: c:");
    EXPECT_TRUE(Find(local).empty());
}

TEST_P(Imap, TheNextStartFinishesAKilledUpload) {
    TMailFolder& box = Mailbox("Box");
    const Ref<FolderHandle> local = engine->Tree().Trash()->Handle();
    for (const char* subject : {"a", "b"})
        ASSERT_TRUE(local->OpenBase()->AddMessage(NewMessage::FromBytes(Text(subject))));
    engine->actions.Moves()
        ->Begin({local->BaseFile(), box.Handle()->BaseFile(), Find(*engine->Tree().Trash())})
        .Keep();
    Other(
        "imap.append('Box', None, None, b'Subject: a\\r\\nMessage-ID: "
        "<a@mail.test>\\r\\n\\r\\nHello\\r\\n')");

    Start();
    {
        // The program ends again before it gets round to it.
        const FolderTurn busy({local->FolderNumber()});
        engine->actions.SettleInterruptedMoves();
        engine.reset();
    }
    Start();
    engine->actions.SettleInterruptedMoves();
    EXPECT_TRUE(Eventually([&] { return Local(*engine->Tree().Trash()) == "a:D b:"; }));
    EXPECT_EQ(OnServer("Box"), "a:");
}

TEST_P(Imap, TheNextStartTellsTheServerOfDeletedOriginals) {
    Mailbox("Box");
    TMailFolder& local = *engine->Tree().Trash();
    Other("add('INBOX', 'a', 'b'); add('Box', 'a')");
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    ASSERT_TRUE(local.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(Text("b"))));
    const Ref<FolderHandle> inbox = Inbox().Handle();
    const auto begin = [&](const TMailFolder& target, std::string_view subject) {
        engine->actions.Moves()
            ->Begin({inbox->BaseFile(), target.Handle()->BaseFile(), Find(Inbox(), subject)})
            .Keep();
    };
    begin(*FindImapFolder(engine->Tree(), "Box"), "a");
    begin(local, "b");
    GoOffline();
    ASSERT_TRUE(inbox->OpenBase()->Change(Find(Inbox()), {.setFlags = MessageFlag::Deleted}));

    Start();
    engine->actions.SettleInterruptedMoves();
    EXPECT_TRUE(Eventually([&] { return OnServer("INBOX") == "a:D b:D"; }));
    EXPECT_EQ(Local(*engine->Tree().Trash()), "b:");
}

TEST_P(Imap, WhatCannotBeDeletedStaysUnread) {
    TMailFolder& box = Mailbox("Box");
    Other("add('INBOX', 'a', 'b')");
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    Other("ok(imap.delete('Box'))");
    const ActionResult moved = engine->Run(
        engine->actions.CreateMsgCopyAction(Inbox(), box, Find(Inbox()), {.move = true, .markRead = true}));
    EXPECT_EQ(moved.failed.size(), 2u);
    EXPECT_EQ(Synced(Inbox()), "a: b:");
    EXPECT_EQ(OnServer("INBOX"), "a: b:");
}

TEST_P(Imap, ASentMessageWhoseUploadWasNotConfirmedIsNotFiledTwice) {
    TMailFolder& box = Mailbox("Box");
    TMailFolder& local = *engine->Tree().Trash();
    Other("add('Box', 'old')");
    ASSERT_EQ(Synced(box), "old:");
    GoOffline();
    const auto file = [&](const std::string& subject) {
        NewMessage sent = NewMessage::FromBytes(Other("print(text('" + subject + "').decode(), end='')"));
        sent.flags = MessageFlag::Parked;
        sent.extendedFlags = ExtendedFlag::AwaitsFiling;
        EXPECT_TRUE(local.Handle()->OpenBase()->AddMessage(sent));
        return engine
            ->Run(engine->actions.CreateMsgCopyAction(local, box, Find(local),
                                                      {.move = true, .force = true, .unpark = true}))
            .AllDone();
    };
    Other("add('Box', 'a')");
    EXPECT_TRUE(file("a"));
    EXPECT_TRUE(file("b"));
    GoOffline();
    engine->Run(kClearCacheJob, box); // As if the folder had never been listed.
    Other("add('Box', 'c')");
    EXPECT_TRUE(file("c"));
    EXPECT_EQ(OnServer("Box"), "a: b: c: old:");
    EXPECT_EQ(Synced(box), "a: b: c: old:");
}

TEST_P(Imap, FilingGoesOnAfterAnUploadThatWasNotConfirmed) {
    TMailFolder &box = Mailbox("Box"), &outbox = *engine->Tree().Outbox();
    ASSERT_EQ(Synced(box), "");
    for (const char* subject : {"a", "b"})
        ASSERT_TRUE(outbox.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(Text(subject))));
    const auto file = [&] {
        return engine
            ->Run(engine->actions.CreateMsgCopyAction(outbox, box, Find(outbox),
                                                      {.move = true, .force = true, .unpark = true}))
            .AllDone();
    };
    link->Garble("* OK [CAPABILITY"); // No other connection succeeds.
    link->CutWhenServerSends("APPENDUID");
    EXPECT_FALSE(file());
    GoOffline();
    link->Garble("no such word");
    EXPECT_TRUE(file());
    EXPECT_EQ(OnServer("Box"), "a: b:");
}

TEST_P(Imap, ARepeatedImportUploadsNothingTwice) {
    TMailFolder& folder = Mailbox("Old");
    constexpr std::size_t kCount = 60;
    const std::filesystem::path file = test.context.dataFolder / "box";
    std::ofstream mailbox(file);
    for (std::size_t i = 0; i < kCount; ++i)
        mailbox << "From - Mon Dec 28 23:00:00 2026\nFrom: ann@x.org\nMessage-ID: <" << i
                << "@x.org>\nDate: Tue, 3 Mar 2020 10:15:20 +0000\nSubject: " << i << "\n\ntext\n\n";
    mailbox.close();
    backup::ImportReport report;
    std::set<std::size_t> counts; // that the user sees
    const auto import = [&] {
        report = {};
        counts.clear();
        auto imported = std::async(std::launch::async, [&] {
            backup::ImportSink sink(engine->actions, folder.Handle(), "box", report);
            sink.onProgress = [&](auto, auto) { counts.insert(report.stored.size()); };
            return sink.Run(
                [&](backup::ImportSink&) { return backup::ImportUnixMailbox(file, false, sink); });
        });
        return Eventually([&] { return imported.wait_for(0s) == std::future_status::ready; }) &&
               imported.get();
    };
    for (const std::size_t expected : {kCount, std::size_t(0), kCount}) {
        GoOffline(); // It connects only when the user asks for it.
        EXPECT_TRUE(import());
        EXPECT_EQ(report.stored.size(), expected);
        EXPECT_EQ(report.skipped, kCount - expected);
        EXPECT_GE(counts.size(), expected == 0 ? 1u : 3u);
        ASSERT_TRUE(engine->Sync(folder));
        EXPECT_EQ(Find(folder).size(), kCount);
        // What another program deletes there can be imported again at once.
        if (expected == 0)
            Other("imap.select('Old'); ok(imap.store('1:*', '+FLAGS', '(\\\\Deleted)')); ok(imap.expunge())");
    }
    const auto record = folder.Handle()->OpenBase()->GetRecord(Find(folder).front());
    EXPECT_EQ(TimeOf(record->received),
              std::chrono::sys_days(std::chrono::year(2020) / 3 / 3) + 10h + 15min + 20s);

    // The connection fails for a moment.
    SetServerMoves([](auto&&...) { return Status(Error("away")); });
    EXPECT_FALSE(import());
    EXPECT_EQ(report.stored.size(), 0u);
}

TEST_P(Imap, ARefusedUploadKeepsTheOriginal) {
    TMailFolder& box = Mailbox("Box");
    TMailFolder& local = *engine->Tree().Trash();
    ASSERT_TRUE(local.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(Text("a"))));
    GoOffline();
    Other("ok(imap.delete('Box'))");
    EXPECT_EQ(Move(local, box).failed.size(), 1u);
    EXPECT_EQ(Local(local), "a:");
}

TEST_P(Imap, SentMailOnTheServerIsCreatedAndTheLocalFolderKept) {
    NewMessage old = NewMessage::FromBytes(Text("old"));
    old.isOurs = true;
    ASSERT_TRUE(engine->Tree().Sent()->Handle()->OpenBase()->AddMessage(old));
    Account().Set(AccountProperty::ImapServerSent, true);
    Account().Set(AccountProperty::ImapSentPath, "Gesendet");
    engine->service->Update();
    const auto store = engine->actions.CreateStoreAction(engine->Tree().Sent()->Handle());
    store->messages = {NewMessage::FromBytes(Text("a"))};
    EXPECT_TRUE(engine->Run(store).AllDone());
    EXPECT_EQ(OnServer("Gesendet"), "a:");
    EXPECT_EQ(Local(*engine->Tree().Sent()), "a:");
    TMailFolder &local = *engine->Tree().FindByPath("Sent.1"), &sent = *engine->Tree().Sent();
    EXPECT_EQ(Local(local), "old:");

    // The members of an address list are named only in the index.
    const std::string members = "LIST, bob@x.org";
    EXPECT_TRUE(
        Set(local, "old", {.recipients = MessageValues::Recipients{members, "Friends, Bob"}}).AllDone());
    EXPECT_TRUE(Move(local, sent).AllDone());
    const auto copy = sent.Handle()->OpenBase()->GetMessage(Find(sent, "old").front());
    ASSERT_TRUE(copy);
    EXPECT_EQ((*copy)->Get(MessageField::RecipientAddresses), members);

    // If another program deletes the folder, it is made again for a message that is filed later.
    NewMessage late = NewMessage::FromBytes(Text("late"));
    late.flags = MessageFlag::Parked;
    late.extendedFlags = ExtendedFlag::AwaitsFiling;
    ASSERT_TRUE(local.Handle()->OpenBase()->AddMessage(late));
    GoOffline();
    Other("ok(imap.delete('Gesendet'))");
    const CopyOptions filing{.move = true, .force = true, .unpark = true};
    EXPECT_TRUE(Eventually([&] {
        return engine->Run(engine->actions.CreateMsgCopyAction(local, sent, Find(local, "late"), filing))
            .AllDone();
    }));
    EXPECT_THAT(OnServer("Gesendet"), HasSubstr("late"));
}

TEST_P(Imap, AnOutboxOnTheServerSendsOnlyWhatWasQueuedHere) {
    MAILER_NEEDS_MAIL_SERVERS();
    const net::testing::MailServers smtp;
    using namespace AccountProperty;
    // It was an ordinary folder before.
    const TMailFolder& box = Mailbox("Queue");
    Other("imap.append('Queue', None, None, text('planted').replace(b'To: ann', b'To: sink'))");
    ASSERT_EQ(Synced(box), "planted:");
    // What was sent from the old Outbox does not keep it.
    NewMessage sent = NewMessage::FromBytes(Text("sent"));
    sent.flags = MessageFlag::Deleted;
    ASSERT_TRUE(engine->Tree().Outbox()->Handle()->OpenBase()->AddMessage(sent));
    Account().Set(ImapServerOutbox, true);
    Account().Set(ImapOutboxPath, "Queue");
    Account().Set(ImapServerSent, true);
    Account().Set(ImapSentPath, "Done");
    Account().Set(SmtpHost, "127.0.0.1");
    Account().Set(SendConnection, 0);
    Account().Set(SmtpAuth, false);
    Account().Set(SmtpPort, smtp.GetPorts().smtp);
    engine->service->Update();
    EXPECT_FALSE(engine->Tree().FindByPath("Outbox.1"));
    TMailFolder& outbox = *engine->Tree().Outbox();
    const auto store = [&](const std::string& subject, std::uint32_t flags) {
        const auto action = engine->actions.CreateStoreAction(outbox.Handle());
        action->messages = {
            NewMessage::FromBytes("From: ann@mail.test\r\nTo: sink@mail.test\r\n" + Text(subject))};
        action->messages.front().flags = flags;
        action->mayQueue = true;
        EXPECT_TRUE(engine->Run(action).AllDone());
    };
    const auto stateOf = [&](std::string_view subject) {
        return GetOutgoingState(*outbox.Handle()->OpenBase()->GetRecord(Find(outbox, subject).front()));
    };
    store("draft", MessageFlag::Parked);
    store("queued", 0);
    store("later", MessageFlag::Parked | MessageFlag::Delayed);
    ASSERT_EQ(Synced(outbox), "draft: later: planted: queued:");
    // Another client removes the marks of the drafts, and the local copies are made again.
    for (const std::string subject : {"draft", "later"})
        Other("store('Queue', '" + subject + "', '-FLAGS', '(\\\\Draft)')");
    std::vector<Uid> uids;
    for (const char* subject : {"draft", "planted"})
        uids.push_back(outbox.Handle()->OpenBase()->GetRecord(Find(outbox, subject).front())->imapUid);
    ASSERT_TRUE(engine->service->Locate(*outbox.Handle()).mirror->RemoveMoved(uids));
    for (const bool thoroughly : {false, true}) {
        ASSERT_EQ(Synced(outbox), "draft: later: planted: queued:");
        if (thoroughly) engine->service->RequestFolderContents(*outbox.Handle(), true);
        EXPECT_EQ(stateOf("planted"), OutgoingState::Draft);
        EXPECT_EQ(stateOf("draft"), OutgoingState::Draft);
        EXPECT_EQ(stateOf("later"), OutgoingState::Postponed);
        EXPECT_EQ(stateOf("queued"), OutgoingState::Queued);
    }
    MailTransfer transfer(engine->transfer, engine->store, engine->centre, engine->checkers);
    ASSERT_TRUE(transfer.Send(Account()));
    ASSERT_TRUE(Eventually([&] { return OnServer("Done") == "queued:S"; })) << OnServer("Done");
    ASSERT_TRUE(Eventually([&] { return MailTransfer::CountQueued(engine->store, Account()) == 0; }));
    EXPECT_FALSE(transfer.Send(Account()));

    // The server names the planted message as the one that was just queued.
    const std::string uid =
        std::to_string(outbox.Handle()->OpenBase()->GetRecord(Find(outbox, "planted").front())->imapUid);
    link->Forge("(APPENDUID [0-9]+) [0-9]+", "$1 " + uid);
    store("second", 0);
    link->Forge("", "");
    ASSERT_FALSE(Find(outbox, "planted").empty()) << Local(outbox);
    EXPECT_EQ(stateOf("planted"), OutgoingState::Draft);
    ASSERT_TRUE(transfer.Send(Account()));
    ASSERT_TRUE(Eventually([&] { return OnServer("Done") == "queued:S second:S"; })) << OnServer("Done");

    // What the user sends again needs a new date, wherever it was.
    TMailFolder& local = *engine->Tree().Trash();
    ASSERT_TRUE(local.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(Text("third"))));
    for (TMailFolder* from : {&local, engine->Tree().Sent()}) {
        const MessageNumber sent = Find(*from, from == &local ? "third" : "second").front();
        const auto again = engine->actions.CreateMsgCopyAction(*from, outbox, {&sent, 1}, {});
        again->mayQueue = true;
        const ActionResult& result = engine->Run(again);
        ASSERT_TRUE(result.AllDone());
        const auto record = outbox.Handle()->OpenBase()->GetRecord(result.copies.front());
        EXPECT_NE(record->extendedFlags & ExtendedFlag::NeedsNewDate, 0u) << from->GetDisplayName();
    }

    // A listing is faster than the answer to an upload.
    const auto mirror = engine->service->Locate(*outbox.Handle()).mirror;
    NewMessage own = NewMessage::FromBytes(Text("own"));
    own.serverId = "4000";
    ASSERT_TRUE(mirror->AddMessages({own}));
    own.isOurs = true;
    own.extra = "options";
    const auto added = mirror->AddOwnMessages({own});
    ASSERT_TRUE(added);
    const Ref<TMailMessage> stored = *outbox.Handle()->OpenBase()->GetMessage(added->front());
    EXPECT_EQ(stored->Get(MessageField::Extra), "options");
    EXPECT_FALSE(stored->Get(MessageField::IsOurs).empty());

    // The mailbox cannot be given up while unsent mail is in it.
    TakeNotices();
    Account().Set(ImapServerOutbox, false);
    engine->service->Update();
    EXPECT_EQ(engine->Tree().Outbox(), &outbox);
    EXPECT_TRUE(Account().Get(ImapServerOutbox));
    EXPECT_THAT(TakeNotices(), ::testing::ElementsAre(HasSubstr("stays where it is")));
}

TEST_P(Imap, SeveralConnectionsMoveInACircle) {
    Account().Set(AccountProperty::ImapSeveralConnections, true);
    Account().Set(AccountProperty::ImapConnectionCount, 3);
    std::vector<TMailFolder*> boxes;
    for (const std::string name : {"A", "B", "C", "D"}) {
        boxes.push_back(&Mailbox(name));
        Other("add('" + name + "', *['" + name + "%02d' % i for i in range(20)])");
        ASSERT_TRUE(engine->Sync(*boxes.back()));
    }
    std::vector<std::string> before;
    std::vector<ActionRegistry::Action> moves;
    for (std::size_t i = 0; i < boxes.size(); ++i) {
        before.push_back(Local(*boxes[i]));
        for (const MessageNumber number : Find(*boxes[i]))
            moves.push_back(engine->actions.CreateMsgCopyAction(*boxes[i], *boxes[(i + 1) % 4], {{number}},
                                                                {.move = true}));
    }
    std::size_t moved = 0;
    link->CutWhenServerSends("COPYUID");
    for (const auto& move : moves)
        engine->actions.Run(move, [&](const ActionResult& result) { moved += result.done.size(); });
    for (TMailFolder* box : boxes) engine->service->RequestFolderContents(*box->Handle(), true);
    ASSERT_TRUE(Eventually([&] { return moved == moves.size(); }));
    for (std::size_t i = 0; i < boxes.size(); ++i) {
        TMailFolder& box = *boxes[(i + 1) % 4];
        EXPECT_EQ(engine->Run(FolderJob::kCompress, box).problems, 0u);
        EXPECT_EQ(Local(box), before[i]);
        EXPECT_EQ(OnServer(box.GetName()), before[i]);
    }
}

TEST_P(Imap, MovesBetweenAccounts) {
    const ImapServer second(GetParam());
    const Ref<TUser> bob = AddBob(second.Port());
    Other("add('INBOX', 'a', 'b', flags='(\\\\Flagged)')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    TMailFolder& other = *engine->store.Folders(*bob).Inbox();
    EXPECT_TRUE(Move(Inbox(), other, "a").AllDone());
    EXPECT_EQ(second.Python("show('INBOX')"), "a:F");
    EXPECT_EQ(Synced(Inbox()), "a:DF b:F");
    EXPECT_TRUE(MoveByHand(Inbox(), other, "b").AllDone());
    EXPECT_EQ(second.Python("show('INBOX')"), "a:F b:F");
    EXPECT_TRUE(Eventually([&] { return OnServer("INBOX") == "a:DF"; })) << OnServer("INBOX");
    engine.reset();
}

TEST_P(Imap, AMessageOf200MegabytesComesAndGoesUnchanged) {
    const std::string large = "large = text('a', ''.join('%0998d\\r\\n' % i for i in range(200000)))\n";
    Other(large + "ok(imap.append('INBOX', None, None, large))");
    TMailFolder& box = Mailbox("Box");
    TMailFolder& local = *engine->Tree().Trash();
    ASSERT_TRUE(engine->Sync(Inbox()));
    link->CutWhenServerSends("0012345\r\n");
    EXPECT_TRUE(Move(Inbox(), local).AllDone());
    EXPECT_TRUE(Move(local, box).AllDone());
    EXPECT_EQ(Other(large + "print(body('Box', 1) == large)"), "True\n");
    EXPECT_EQ(OnServer("INBOX"), "a:D");
}

TEST_P(Imap, MaintenanceWorksOnWhatTheServerHas) {
    TMailFolder& box = Mailbox("Box");
    Account().Set(AccountProperty::DeleteMode, static_cast<int>(DeleteMode::MarkOnly));
    Account().Set(AccountProperty::ImapSeveralConnections, true);
    Account().Set(AccountProperty::ImapConnectionCount, 3);
    GoOffline();
    Account().Set(AccountProperty::ImapConnectMode, 2);
    Other("add('Box', 'a', 'b', 'b', 'c', 'd')");
    const auto after = [&](std::string_view job) {
        const FolderJobResult result = engine->Run(job, box);
        EXPECT_EQ(result.problems, 0u) << Join(result.report, "\n");
        const std::string local = Synced(box);
        EXPECT_EQ(OnServer("Box"), local) << job;
        return local;
    };
    EXPECT_EQ(after(FolderJob::kMarkAllRead), "a:S b:S b:S c:S d:S");
    // What arrives while the user is asked stays unread.
    const auto answerLate = [&](std::string_view job, TMailFolder& folder, const std::string& script) {
        const NewestMessages newest = engine->jobs.NoteNewest(folder, false);
        newest.wait();
        Other(script);
        const auto result = engine->Await<FolderJobResult>([&](auto done) {
            engine->jobs.Run(*engine->jobs.CreateFolderActions(job, {&folder}, false, {.newest = newest}),
                             done);
        });
        EXPECT_EQ(result.problems, 0u) << Join(result.report, "\n");
        return Synced(folder);
    };
    EXPECT_EQ(answerLate(FolderJob::kMarkAllRead, box, "add('Box', 'e')"), "a:S b:S b:S c:S d:S e:");
    Other("store('Box', 'e', '+FLAGS', '(\\\\Deleted)')\nok(imap.expunge())");
    // The user is told of all messages before a folder is deleted.
    int found = 0;
    Other("add('Box', 'f')");
    (void)engine->Await<FolderJobResult>([&](auto done) {
        const auto count = [&](FolderHandle&, const MessageRow&) { return ++found > 0; };
        engine->jobs.Run(
            *engine->jobs.CreateFolderActions(FolderJob::kScanFilter, {&box}, false, {.visit = count}), done);
    });
    EXPECT_EQ(found, 6);
    Other("store('Box', 'f', '+FLAGS', '(\\\\Deleted)')\nok(imap.expunge())");
    // A folder that was only counted can be emptied.
    TMailFolder& counted = Mailbox("Counted");
    counted.Handle()->SetCounts({2, 2});
    EXPECT_EQ(answerLate(FolderJob::kEmpty, counted, "add('Counted', 'x', 'y')"), "x:DS y:DS");
    EXPECT_EQ(after(FolderJob::kUndupe), "a:S b:DS b:S c:S d:S");
    box.Set(FolderProperty::KeepMessages, true);
    box.Set(FolderProperty::MaxMessages, 2);
    EXPECT_EQ(after(FolderJob::kPurgeCompress), "c:S d:S");
    EXPECT_EQ(after(FolderJob::kEmptyCompress), "");
}

TEST_P(Imap, TheTrashKeepsOldMailFromItsDeletion) {
    Mailbox("Trash");
    const auto trash = [this]() -> TMailFolder& { return *engine->Tree().Trash(); };
    ASSERT_TRUE(trash().IsImap());
    trash().Set(FolderProperty::KeepDays, true);
    trash().Set(FolderProperty::MaxDays, 30);
    Other("ok(imap.append('INBOX', '(\\\\Seen)', '\"01-Oct-2020 12:00:00 +0000\"', text('a')))");
    ASSERT_EQ(Synced(Inbox()), "a:S");
    ASSERT_TRUE(Move(Inbox(), trash()).AllDone());
    const auto purgeAfter = [&](int days) {
        test.clock.Set(platform::SystemClock().Now() + std::chrono::days(days));
        EXPECT_EQ(engine->Run(FolderJob::kPurge, trash()).problems, 0u);
        return OnServer("Trash");
    };
    EXPECT_EQ(purgeAfter(29), "a:S");
    engine->Run(kClearCacheJob, trash());
    EXPECT_EQ(purgeAfter(29), "a:S");

    // Listing it again does not make it new, even if that happens at each start.
    engine->Run(kClearCacheJob, trash());
    engine.reset();
    {
        MailStore store(*context);
        ASSERT_TRUE(store.Load());
        TMailFolder& stored = *store.Folders(*store.Accounts().All().front()).Trash();
        const std::string drops = stored.Get(ImapProperty::Drops);
        const auto monthAgo = platform::SystemClock().NowSeconds() - std::chrono::days(31);
        stored.Set(ImapProperty::Drops, drops.substr(0, drops.find(':') + 1) +
                                            std::to_string(monthAgo.time_since_epoch().count()));
        ASSERT_TRUE(stored.Save());
        store.Close();
    }
    Start();
    EXPECT_EQ(purgeAfter(0), "a:DS");
}

TEST_P(Imap, MaintenanceReportsHowManyFoldersWait) {
    struct Texts final : TTaskUpdater {
        void NotifyText(Progress, std::string_view text) override { all.emplace_back(text); }
        std::vector<std::string> all;
    };
    TMailFolder& box = Mailbox("Box");
    const auto texts = MakeRef<Texts>();
    const auto result = engine->Await<FolderJobResult>([&](auto done) {
        engine->jobs.Run(*engine->jobs.CreateFolderActions(FolderJob::kCompress, {&Inbox(), &box}, false),
                         done, texts);
    });
    EXPECT_EQ(result.problems, 0u);
    EXPECT_THAT(texts->all, ::testing::IsSupersetOf({"Processing IMAP folders", "2 IMAP folders in the queue",
                                                     "Compacting Folders", "1 IMAP folder in the queue"}));
}

TEST_P(Imap, WhatShouldBeEncryptedIsUploadedOnlyIfTheUserAllowsIt) {
    TMailFolder& box = Mailbox("Box");
    TMailFolder& local = *engine->Tree().Trash();
    const std::string mail = "X-Jox-Decrypted: S/MIME\r\n" + Text("a");
    ASSERT_TRUE(local.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(mail)));
    const auto store = engine->actions.CreateStoreAction(box.Handle()); // As a rule does.
    store->messages.push_back(NewMessage::FromBytes(mail));
    EXPECT_THAT(engine->Run(store).FirstProblem(), HasSubstr("readable"));
    EXPECT_EQ(Move(local, box).failed.size(), 1u);
    EXPECT_EQ(OnServer("Box"), "");
    EXPECT_EQ(Local(local), "a:");

    const auto move = engine->actions.CreateMsgCopyAction(local, box, Find(local), {.move = true});
    std::string asked;
    move->askUser = [&](const std::string& question) { return asked = question, false; };
    const ActionResult& refused = engine->Run(move);
    EXPECT_EQ(refused.failed.size(), 1u);
    EXPECT_EQ(refused.FirstProblem(), ""); // The user knows why.
    EXPECT_THAT(asked, HasSubstr("Box"));
    EXPECT_EQ(OnServer("Box"), "");

    const auto again = engine->actions.CreateMsgCopyAction(local, box, Find(local), {.move = true});
    again->askUser = [](const std::string&) { return true; };
    EXPECT_TRUE(engine->Run(again).AllDone());
    EXPECT_EQ(OnServer("Box"), "a:");

    NewMessage draft = NewMessage::FromBytes(Text("b"));
    draft.extendedFlags = ExtendedFlag::PlainSecret;
    ASSERT_TRUE(local.Handle()->OpenBase()->AddMessage(draft));
    EXPECT_EQ(Move(local, box).failed.size(), 1u);
    EXPECT_EQ(OnServer("Box"), "a:");
}

TEST_P(Imap, APriorityOutlivesTheFirstFetchAndAnUpload) {
    TMailFolder& box = Mailbox("Box");
    const auto priorityIn = [&](const TMailFolder& folder) {
        return folder.Handle()->OpenBase()->GetRecord(Find(folder, "a").back())->priority;
    };
    Other("add('INBOX', 'a')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    ASSERT_TRUE(Set(Inbox(), "a", {.priority = 2}).AllDone());
    ASSERT_TRUE(engine->OnWorker([&inbox = Inbox()] { return inbox.Handle()->FetchBodies(Find(inbox)); }));
    EXPECT_EQ(priorityIn(Inbox()), 2);
    TMailFolder& local = *engine->Tree().Trash();
    ASSERT_TRUE(Move(Inbox(), local).AllDone());
    ASSERT_TRUE(Move(local, box).AllDone());
    EXPECT_EQ(priorityIn(box), 2);
}

TEST_P(Imap, AnUploadedDraftKeepsItsOptions) {
    TMailFolder& box = Mailbox("Box");
    TMailFolder& local = *engine->Tree().Trash();
    NewMessage draft = NewMessage::FromBytes(Text("a"));
    draft.extra = "options";
    ASSERT_TRUE(local.Handle()->OpenBase()->AddMessage(draft));
    ASSERT_TRUE(Move(local, box).AllDone());
    EXPECT_EQ((*box.Handle()->OpenBase()->GetMessage(Find(box, "a").back()))->Get(MessageField::Extra),
              "options");
}

TEST_P(Imap, TheNextStartFinishesAKilledReplacement) {
    Other("add('INBOX', 'a', 'b')");
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    const TImapFolderWatcher::State state = engine->service->Locate(*Inbox().Handle()).mirror->GetState();
    const std::filesystem::path base = Inbox().Handle()->BaseFile();
    for (const char* subject : {"a", "b"})
        engine->actions.Moves()
            ->Begin({base, base, Find(Inbox(), subject), state.uidNext, state.uidValidity})
            .Keep();
    engine.reset();
    Other("ok(imap.append('INBOX', None, None, text('a', 'Without the attachment')))");
    Start();
    engine->actions.SettleInterruptedMoves();
    EXPECT_TRUE(Eventually([&] { return OnServer("INBOX") == "a: a:D b:"; })) << OnServer("INBOX");
}

TEST_P(Imap, AVanishedServerIsNamedWithWhatWaitsForIt) {
    Mailbox("Box");
    Other("add('INBOX', 'a', 'b')");
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    TMailFolder& box = *FindImapFolder(engine->Tree(), "Box");
    const auto move = engine->actions.CreateMsgCopyAction(Inbox(), box, Find(Inbox()), {.move = true});
    link.reset();
    std::optional<std::string> problem;
    engine->actions.Run(move, [&](const ActionResult& result) { problem = result.FirstProblem(); });
    EXPECT_TRUE(Eventually([&] {
        const auto jobs = engine->centre.Jobs();
        return std::ranges::any_of(jobs, [](const auto& job) {
            const std::string error = job->GetStatus().error;
            return error.find("Waiting for the server") != error.npos && error.find("Inbox") != error.npos;
        });
    }));
    ASSERT_TRUE(Eventually([&] { return problem.has_value(); }));
    EXPECT_THAT(*problem, ::testing::AllOf(HasSubstr("2 message"), HasSubstr("Inbox"), HasSubstr("Box")));
    // Here the texts are missing.
    EXPECT_THAT(Move(Inbox(), *engine->Tree().Trash()).FirstProblem(),
                ::testing::AllOf(HasSubstr("2 message"), HasSubstr("Inbox"), HasSubstr("Trash")));
    EXPECT_EQ(Local(Inbox()), "a: b:");
}

}
}
