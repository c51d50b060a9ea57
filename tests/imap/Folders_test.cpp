#include "ImapFixture.h"
#include "message/charsets/ImapNames.h"
#include "store/outbox/SecondDelivery.h"
#include "support/TestStore.h"

namespace mailer::imap {
namespace {

bool Store(ImapEngine& engine, const TMailFolder& folder, const std::string& subject, bool mayQueue = false) {
    const auto action = engine.actions.CreateStoreAction(folder.Handle());
    action->messages = {NewMessage::FromBytes("Message-ID: <" + subject +
                                              "@mail.test>\r\nSubject: " + subject + "\r\n\r\nText")};
    action->mayQueue = mayQueue;
    return engine.Run(action).AllDone();
}

const char kSubscribed[] = "print(b'\\n'.join(sorted(filter(None, ok(imap.lsub())))).decode())";

TEST_P(Imap, FoldersWithOddNamesAreCreatedRenamedAndDeleted) {
    // Cyrus allows no double quotes in names.
    const std::string odd = server->Separator() == "/" ? "Say \"hi\"" : "Say (hi)";
    const std::string top = "Entw&APw-rfe &- Co", below = top + server->Separator() + odd;
    ASSERT_TRUE(engine->Run(MakeCreateFolderTask("", {"Entwürfe & Co"})));
    ASSERT_TRUE(engine->Run(MakeCreateFolderTask("", {odd, top})));
    const TreeTask again = MakeCreateFolderTask("", {"Entwürfe & Co"});
    const Status refused = engine->Run(again);
    ASSERT_FALSE(refused);
    EXPECT_THAT(refused.error().text, ::testing::EndsWith(again->refusal));
    EXPECT_EQ(refused.error().detail, "") << "a message shows both";
    EXPECT_TRUE(engine->Run(MakeCreateFolderTask("", {.name = "Entwürfe & Co", .mayExist = true})));
    TMailFolder* folder = engine->Tree().FindByPath("Entwürfe & Co\\" + odd);
    ASSERT_TRUE(folder);
    Other("box = imap._quote('" + below +
          "'); add(box, 'a', 'b'); store(box, 'a', '+FLAGS', '(\\\\Deleted)')");
    EXPECT_EQ(Synced(*folder), "a:D b:");

    // The selected mailbox is left without expunging, also on a server without UNSELECT.
    GoOffline();
    link->Garble("UNSELECT");
    ASSERT_TRUE(engine->Sync(*folder));
    link->CutWhenServerSends(" OK Rename");
    ASSERT_TRUE(engine->Run(MakeRenameFolderTask("", top, ImapUTF7Encode("Ärger"))));
    EXPECT_EQ(engine->Tree().FindByPath("Ärger\\" + odd), folder);
    EXPECT_EQ(Synced(*folder), "a:D b:");
    EXPECT_THAT(Other(kSubscribed),
                ::testing::AllOf(HasSubstr("&AMQ-rger" + server->Separator()), Not(HasSubstr("Entw"))));

    const auto deleted =
        engine->Await<Status>([&](auto done) { engine->service->DeleteFolder(*folder->Parent(), done); });
    EXPECT_TRUE(deleted) << deleted.error().text;
    EXPECT_FALSE(engine->Tree().FindByPath("Ärger"));
    EXPECT_THAT(Other("print(imap.list(), imap.lsub())"), Not(HasSubstr("rger")));
}

TEST_P(Imap, AFolderThatLeavesTheServerKeepsItsMessages) {
    TMailFolder& box = Mailbox("Box");
    Other("add('Box', 'a')");
    ASSERT_TRUE(engine->Sync(box));
    GoOffline();
    Other("ok(imap.delete('Box'))");
    EXPECT_THAT(Synced(box), HasSubstr("not on the server"));
    const TreeTask listing = MakeListFoldersTask("");
    ASSERT_TRUE(engine->Run(listing));
    EXPECT_EQ(GetPresence(box), imap::Mailbox::Presence::Missing);
    EXPECT_EQ(Local(box), "a:");
    EXPECT_THAT(FindObsoleteFolders(engine->Tree(), *listing->listing), ::testing::ElementsAre(&box));
}

// Another program may delete the folders in which this one keeps drafts and sent mail. It creates them again.
TEST_P(Imap, MailOfAStandardFolderStaysWhenTheServerLosesTheFolder) {
    using namespace AccountProperty;
    const std::pair<const Property<bool>&, const Property<std::string>&> roles[] = {
        {ImapServerOutbox, ImapOutboxPath}, {ImapServerSent, ImapSentPath}, {ImapServerTrash, ImapTrashPath}};
    const std::string names[] = {"Queue", "Done", "Bin"};
    for (std::size_t i = 0; i < 3; ++i) {
        Account().Set(roles[i].first, true);
        Account().Set(roles[i].second, names[i]);
    }
    engine->service->Update();
    FolderTree& tree = engine->Tree();
    const auto store = [&](const std::string& subject) {
        for (const TMailFolder* folder : {tree.Outbox(), tree.Sent(), tree.Trash()}) {
            const auto action = engine->actions.CreateStoreAction(folder->Handle());
            action->messages = {NewMessage::FromBytes(
                "From: ann@mail.test\r\nTo: sink@mail.test\r\nMessage-ID: <" + subject +
                std::to_string(folder->Number()) + "@test>\r\nSubject: " + subject + "\r\n\r\n" + subject)};
            action->mayQueue = true;
            const ActionResult result = engine->Run(action);
            EXPECT_TRUE(result.AllDone()) << result.FirstProblem();
        }
    };
    store("old");
    // Many servers keep the name of a folder that has others below it. Cyrus does not delete it.
    if (std::string_view(GetParam()) != "cyrus") Mailbox("Done" + server->Separator() + "2025");
    for (const std::string& name : names) {
        ASSERT_EQ(OnServer(name), "old:");
        Other("ok(imap.delete('" + name + "'))");
    }
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    GoOffline(); // For some seconds, Dovecot refuses such a folder to connections that had it open.
    TakeNotices();
    store("new");
    for (const std::string& name : names) EXPECT_EQ(Synced(*FindImapFolder(tree, name)), "new:");
    EXPECT_THAT(TakeNotices(),
                ::testing::UnorderedElementsAre(
                    ::testing::AllOf(HasSubstr("Outbox\" had disappeared"), HasSubstr("Outbox.1")),
                    ::testing::AllOf(HasSubstr("Outbox.1"), HasSubstr("1 message")),
                    ::testing::AllOf(HasSubstr("Sent Mail\" had disappeared"), HasSubstr("Sent.1"))));
    for (const std::string name : {"Outbox.1", "Sent.1"}) {
        const TMailFolder* kept = tree.FindByPath(name);
        ASSERT_TRUE(kept);
        EXPECT_EQ(Local(*kept), "old:");
        EXPECT_EQ(kept->GetCounts().total, 1);
        EXPECT_THAT(FetchText(*kept, Find(*kept).front()).error().text, HasSubstr("not stored here"));
    }
    EXPECT_FALSE(tree.FindByPath("Trash.1")) << "what was there had been deleted";
}

// Another program has deleted both, and nobody has noticed.
TEST_P(Imap, MailOfAFolderStaysWhenTheOutboxBelowItIsMadeAgain) {
    const std::string queue = "Mine" + server->Separator() + "Queue";
    const TMailFolder& mine = Mailbox("Mine");
    Other("add('Mine', 'old')");
    ASSERT_EQ(Synced(mine), "old:");
    Mailbox(queue);
    Account().Set(AccountProperty::ImapServerOutbox, true);
    Account().Set(AccountProperty::ImapOutboxPath, queue);
    engine->service->Update();
    GoOffline();
    Other("ok(imap.delete('" + queue + "')); ok(imap.delete('Mine'))");
    EXPECT_TRUE(Store(*engine, *engine->Tree().Outbox(), "a"));
    EXPECT_EQ(OnServer(queue), "a:D");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    (void)Synced(mine);
    EXPECT_TRUE(std::ranges::any_of(engine->Tree().All(),
                                    [](const TMailFolder* each) { return Local(*each) == "old:"; }));
}

TEST_P(Imap, OldMailStaysWhenTheUserCreatesALostSentFolderAgain) {
    Account().Set(AccountProperty::ImapServerSent, true);
    Account().Set(AccountProperty::ImapSentPath, "Done");
    engine->service->Update();
    const auto store = [&](const std::string& subject) {
        EXPECT_TRUE(Store(*engine, *engine->Tree().Sent(), subject));
    };
    store("old"); // The folder has not been listed yet.
    GoOffline();
    Other("ok(imap.delete('Done'))");
    ASSERT_TRUE(engine->Run(MakeCreateFolderTask("", {"Done"})));
    store("new");
    EXPECT_EQ(OnServer("Done"), "new:");
    const TMailFolder* kept = engine->Tree().FindByPath("Done_1");
    ASSERT_TRUE(kept);
    EXPECT_EQ(Local(*kept), "old:");
}

// Another program has just deleted or renamed a folder. Nobody has noticed, and a new one brings back its
// name.
TEST_P(Imap, ANewFolderLeavesTheMailOfALostOneAlone) {
    const std::string below = server->Separator() + "New";
    const FolderTree& tree = engine->Tree();
    const struct {
        std::string lost, how, created, kept;
    } cases[] = {
        {"Dropped", "imap.delete('Dropped')", "Dropped" + below, "Dropped_1"},
        {"Renamed", "imap.rename('Renamed', 'Other')", "Renamed", "Other"},
        {"Moved", "imap.rename('Moved', 'Elsewhere')", "Moved" + below, "Elsewhere"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.lost);
        const std::string mail = each.lost + ":";
        const TMailFolder& lost = Mailbox(each.lost);
        Other("add('" + each.lost + "', '" + each.lost + "')");
        ASSERT_EQ(Synced(lost), mail);
        GoOffline();
        Other("ok(" + each.how + ")");
        ASSERT_TRUE(engine->Run(MakeCreateFolderTask("", {each.created})));
        EXPECT_EQ(FindImapFolder(tree, each.kept), &lost);
        EXPECT_EQ(lost.GetName(), each.kept);
        const TMailFolder* made = FindImapFolder(tree, each.created);
        ASSERT_TRUE(made);
        EXPECT_EQ(Synced(*made), "");
        ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
        EXPECT_EQ(Local(lost), mail);
    }
}

TEST_P(Imap, MailOfALostFolderStaysHoweverTheUserSpellsTheInboxAboveIt) {
    const std::string below = server->Separator() + "Lost";
    const TMailFolder& lost = Mailbox("INBOX" + below);
    Other("add('INBOX" + below + "', 'old')");
    ASSERT_EQ(Synced(lost), "old:");
    GoOffline();
    Other("ok(imap.delete('INBOX" + below + "'))");
    // Cyrus creates the folder, but lists it only with capitals.
    (void)engine->Run(MakeCreateFolderTask("", {"Inbox" + below}));
    ASSERT_EQ(OnServer("INBOX" + below), "");
    if (const TMailFolder* made = FindImapFolder(engine->Tree(), "INBOX" + below)) {
        EXPECT_EQ(Synced(*made), "");
    }
    EXPECT_EQ(Local(lost), "old:");
}

// Its mail may be only here. Another program makes a mailbox of its name, or one below it.
TEST_P(Imap, MailOfAMissingFolderStaysWhenTheServerGetsAnotherOfItsName) {
    const FolderTree& tree = engine->Tree();
    const auto lose = [&](const std::string& name) -> const TMailFolder& {
        const TMailFolder& lost = Mailbox(name);
        Other("add('" + name + "', 'old'); add('" + name + "', 'read', flags='(\\\\Seen)')");
        EXPECT_EQ(Synced(lost), "old: read:S");
        GoOffline();
        Other("ok(imap.delete('" + name + "'))");
        EXPECT_TRUE(engine->Run(MakeListFoldersTask("")));
        EXPECT_EQ(GetPresence(lost), imap::Mailbox::Presence::Missing);
        TakeNotices();
        return lost;
    };
    const TMailFolder& same = lose("Same");
    Other("create('Same'); add('Same', 'new'); add('Same', 'old')");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    EXPECT_EQ(Synced(same), "new: old:");
    EXPECT_EQ(same.GetCounts(), (FolderCounts{2, 2}));
    const TMailFolder* kept = tree.FindByPath("Same.1");
    ASSERT_TRUE(kept);
    EXPECT_EQ(Local(*kept), "read:S") << "the server has the other one again";
    EXPECT_THAT(TakeNotices(), ::testing::ElementsAre(HasSubstr("Same.1")));

    const TMailFolder& above = lose("Above");
    Mailbox("Above" + server->Separator() + "New");
    (void)Synced(above);
    kept = tree.FindByPath("Above.1"); // Some servers make the one above, too.
    EXPECT_EQ(Local(kept ? *kept : above), "old: read:S");

    // The new mailbox has gone again before it was listed.
    const TMailFolder& twice = lose("Twice");
    ASSERT_TRUE(engine->service->Locate(*twice.Handle()).mirror->Forget());
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    EXPECT_TRUE(Eventually([&] {
        kept = tree.FindByPath("Twice.1");
        return kept && Local(*kept) == "old: read:S";
    }));
}

// After a server has been restored or moved, its messages have new UIDs, and some have no Message-ID.
TEST_P(Imap, AMissingFolderThatComesBackWithItsMailLeavesNoCopies) {
    TMailFolder& box = Mailbox("Box");
    const std::string fill = "add('Box', 'a'); ok(imap.append('Box', None, None, no_id('Hello')))";
    Other(fill);
    ASSERT_EQ(Synced(box), "a: d:");
    GoOffline();
    Other("ok(imap.delete('Box'))");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(GetPresence(box), imap::Mailbox::Presence::Missing);
    TakeNotices();
    Other("create('Box'); " + fill);
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    EXPECT_EQ(Synced(box), "a: d:");
    EXPECT_EQ(engine->Tree().FindByPath("Box.1"), nullptr);
    EXPECT_THAT(TakeNotices(), ::testing::IsEmpty());
}

TEST_P(Imap, MailOfAMissingFolderIsKeptByTheNextStartIfTheProgramEndsWhileTheNewOneIsListed) {
    TMailFolder& box = Mailbox("Box");
    Other("add('Box', 'old')");
    ASSERT_EQ(Synced(box), "old:");
    GoOffline();
    Other("ok(imap.delete('Box'))");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    Other("create('Box'); add('Box', 'new')");
    engine->service->RequestFolderContents(*box.Handle(), true);
    const Mirror mirror = engine->service->Locate(*box.Handle()).mirror;
    ASSERT_TRUE(WaitUntil([&] { return Local(box) == "new:"; }));
    // The main thread, which makes the folder for the old mail, serves no requests any more.
    engine->store.Context().mainQueue.Close();
    ASSERT_TRUE(WaitUntil([&] { return mirror->GetState().uidNext != 0; }));
    Start();
    const TMailFolder* again = FindImapFolder(engine->Tree(), "Box");
    ASSERT_TRUE(again);
    EXPECT_EQ(Synced(*again), "new:");
    const TMailFolder* kept = engine->Tree().FindByPath("Box.1");
    ASSERT_TRUE(kept);
    EXPECT_EQ(Local(*kept), "old:");
}

TEST_P(Imap, MailOfALostFolderStaysIfTheProgramEndsWhileItIsCreatedAgain) {
    Mailbox("Lost");
    Other("add('Lost', 'old')");
    ASSERT_EQ(Synced(*engine->Tree().FindByPath("Lost")), "old:");
    GoOffline();
    Other("ok(imap.delete('Lost'))");
    link->HoldWhenServerSends("Children) \"" + server->Separator() + "\" Lost");
    engine->service->Run(Account(), MakeCreateFolderTask("", {"Lost"}));
    ASSERT_TRUE(Eventually([&] { return link->IsHolding(); }));
    ASSERT_EQ(OnServer("Lost"), "") << "it exists by now";
    engine.reset();
    link->Release();
    Start();
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    const TMailFolder *made = engine->Tree().FindByPath("Lost"), *kept = engine->Tree().FindByPath("Lost_1");
    ASSERT_TRUE(made && kept);
    EXPECT_EQ(Synced(*made), "");
    EXPECT_EQ(Local(*kept), "old:");
}

// A phone or another computer may make the folder again before this program needs it.
TEST_P(Imap, MailOfAReplacedOutboxStaysUnlessTheServerHasIt) {
    Account().Set(AccountProperty::ImapServerOutbox, true);
    Account().Set(AccountProperty::ImapOutboxPath, "Queue");
    engine->service->Update();
    const auto store = [&](const std::string& subject) {
        EXPECT_TRUE(Store(*engine, *engine->Tree().Outbox(), subject, subject != "draft"));
    };
    for (const char* subject : {"removed", "draft", "queued", "restored", "sent"}) store(subject);
    GoOffline();
    TakeNotices();
    // Older versions left a draft parked when it had gone from the server.
    const Ref<FolderHandle>& queue = engine->Tree().Outbox()->Handle();
    const MessageNumber removed = Find(*engine->Tree().Outbox()).front();
    ASSERT_TRUE(queue->OpenBase()->Change(
        {&removed, 1},
        {.setFlags = MessageFlag::Deleted | MessageFlag::GoneFromServer | MessageFlag::Parked}));
    // Another computer has sent one of them, and only marked it as deleted.
    Other(
        "ok(imap.delete('Queue')); create('Queue'); add('Queue', 'restored'); "
        "add('Queue', 'sent', flags='(\\\\Deleted)')");
    // The program is killed before it has listed the new mailbox.
    ASSERT_TRUE(engine->service->Locate(*engine->Tree().Outbox()->Handle()).mirror->NoteValidity(1));
    Start();
    engine->Run(kClearCacheJob, *engine->Tree().Outbox());
    EXPECT_EQ(Synced(*engine->Tree().Outbox()), "restored: sent:D");
    const TMailFolder* kept = engine->Tree().FindByPath("Outbox.1");
    ASSERT_TRUE(kept);
    EXPECT_EQ(Local(*kept), "draft: queued:");
    for (const MessageNumber number : Find(*kept))
        EXPECT_TRUE(MayHaveArrived(*kept->Handle()->OpenBase()->GetRecord(number)))
            << "another computer may have sent it";
    EXPECT_THAT(TakeNotices(),
                ::testing::ElementsAre(HasSubstr("3 messages waited"),
                                       ::testing::AllOf(HasSubstr("2 messages"), HasSubstr("Outbox.1"),
                                                        Not(HasSubstr("Not sent yet")))));

    // When the account gets another server, the user decides what happens to the old mail. Nobody asks about
    // it when the user name only gets a domain.
    const auto replace = [&] {
        store("draft");
        GoOffline();
        Other("ok(imap.delete('Queue')); create('Queue')");
    };
    // The cache may be cleared at each exit, even if nobody has noticed that the mailbox is another one.
    replace();
    engine->Run(kClearCacheJob, *engine->Tree().Outbox());
    EXPECT_EQ(Synced(*engine->Tree().Outbox()), "");
    kept = engine->Tree().FindByPath("Outbox.2");
    ASSERT_TRUE(kept);
    EXPECT_EQ(Local(*kept), "draft: restored:");

    replace();
    Account().Set(AccountProperty::MailServer, "localhost");
    EXPECT_EQ(Synced(*engine->Tree().Outbox()), "");
    EXPECT_FALSE(engine->Tree().FindByPath("Outbox.3"));
    if (GetParam() == std::string_view("cyrus")) return; // This one wants no domain.
    replace();
    Account().SetUserName(std::string(ImapServer::kUser) + "@mail.test");
    EXPECT_EQ(Synced(*engine->Tree().Outbox()), "");
    kept = engine->Tree().FindByPath("Outbox.3");
    ASSERT_TRUE(kept);
    EXPECT_EQ(Local(*kept), "draft:");
}

// The window with the server's folders can list a part of the tree. This tells nothing about the folders
// above.
TEST_P(Imap, ListingAPartOfTheTreeLeavesTheFoldersAboveAlone) {
    Account().Set(AccountProperty::ImapServerSent, true);
    Account().Set(AccountProperty::ImapSentPath, "Done");
    engine->service->Update();
    const std::string separator = server->Separator();
    for (const std::string name : {"INBOX", "Done"}) {
        if (name == "Done") Mailbox(name);
        Mailbox(name + separator + "2025");
        TMailFolder& folder = *FindImapFolder(engine->Tree(), name);
        Other("add('" + name + "', 'a')");
        ASSERT_EQ(Synced(folder), "a:");
        ASSERT_TRUE(engine->Run(MakeListFoldersTask(name + separator)));
        EXPECT_EQ(GetPresence(folder), imap::Mailbox::Presence::Selectable) << name;
        Other("add('" + name + "', 'b')");
        EXPECT_EQ(Synced(folder), "a: b:");
        EXPECT_EQ(folder.GetCounts(), (FolderCounts{2, 2})) << name;
    }
}

// Somebody may delete a folder with this program or with a phone, and bring it back with either.
TEST_P(Imap, OldMailOfADeletedFolderStaysWhenTheFolderComesBack) {
    const auto goToDay = [this](int day) {
        test.clock.Set(platform::SystemClock().Now() + std::chrono::days(day));
    };
    const auto purge = [this](const std::string& name) {
        EXPECT_EQ(engine->Run(FolderJob::kPurge, *FindImapFolder(engine->Tree(), name)).problems, 0u);
        return OnServer(name);
    };
    const auto move = [this](const std::string& from, const std::string& to, bool byPhone) {
        if (byPhone) Other("ok(imap.rename('" + from + "', '" + to + "')); ok(imap.subscribe('" + to + "'))");
        return engine->Run(byPhone ? MakeListFoldersTask("") : MakeRenameFolderTask("", from, to));
    };
    const std::string all = "a:S b:S c:S d:S e:S f:S g:S h:S i:S j:S k:S l:S";
    const auto fill = [](const std::string& name) {
        return "add('" + name + "', *'abcdefghijkl', flags='(\\\\Seen)')";
    };
    const auto make = [&](const std::string& name) -> TMailFolder& {
        goToDay(0);
        TMailFolder& box = Mailbox(name);
        box.Set(FolderProperty::KeepDays, true);
        box.Set(FolderProperty::MaxDays, 30);
        Other(fill(name));
        EXPECT_EQ(purge(name), all);
        return box;
    };
    Mailbox("Trash");
    for (const std::string name : {"00", "01", "10", "11"}) {
        SCOPED_TRACE(name);
        make(name);
        goToDay(20);
        const std::string deleted = "Trash" + server->Separator() + name;
        ASSERT_TRUE(move(name, deleted, name[0] == '1'));
        goToDay(40);
        EXPECT_EQ(purge(deleted), all);
        ASSERT_TRUE(move(deleted, name, name[1] == '1'));
        EXPECT_EQ(purge(name), all);
        EXPECT_EQ(
            std::ranges::count(engine->Tree().All(), name,
                               [](const TMailFolder* each) { return each->Get(FolderProperty::ImapName); }),
            1);
    }

    // A folder that is missing only for a moment is purged as usual. But if nobody has looked for a while, it
    // may have been deleted for that long.
    for (const bool wasSeen : {true, false}) {
        SCOPED_TRACE(wasSeen);
        const std::string name = wasSeen ? "Seen" : "Unseen", deleted = "Trash" + server->Separator() + name;
        const TMailFolder& box = make(name);
        GoOffline();
        goToDay(40);
        if (wasSeen) {
            EXPECT_EQ(Synced(box), all);
        }
        ASSERT_TRUE(move(name, deleted, true));
        EXPECT_EQ(GetPresence(box), imap::Mailbox::Presence::Missing);
        ASSERT_TRUE(move(deleted, name, true));
        EXPECT_EQ(purge(name), wasSeen ? ReplaceAll(all, ":", ":D") : all);
    }

    // Another program may also make the folder again, and fill it with old mail. The purge may be the first
    // to list it. If there are others below it, many servers keep the name of a deleted folder.
    enum class Noticed { WhenDeleted, WhenFilled, ByPurge };
    for (const Noticed noticed : {Noticed::WhenDeleted, Noticed::WhenFilled, Noticed::ByPurge}) {
        const std::string name = "Again" + std::to_string(static_cast<int>(noticed));
        SCOPED_TRACE(name);
        const TMailFolder& box = make(name);
        // Cyrus would refuse the deletion.
        if (noticed == Noticed::WhenDeleted && std::string_view(GetParam()) != "cyrus")
            Mailbox(name + server->Separator() + "Below");
        GoOffline();
        goToDay(20);
        Other("ok(imap.delete('" + name + "'))");
        if (noticed == Noticed::WhenDeleted) {
            ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
            EXPECT_NE(Synced(box), all);
            GoOffline();
        }
        goToDay(40);
        Other("create('" + name + "'); " + fill(name));
        if (noticed == Noticed::ByPurge)
            Account().Set(AccountProperty::ImapConnectMode, 2);
        else
            EXPECT_EQ(Synced(box), all);
        EXPECT_EQ(purge(name), all);
    }
}

// Another program has deleted a folder, and another mailbox gets its name. They must never be mixed up.
TEST_P(Imap, AMissingFolderLeavesItsNameToAnother) {
    const std::string separator = server->Separator();
    FolderTree& tree = engine->Tree();
    const auto make = [&](const std::string& name, const std::string& mail) -> TMailFolder& {
        for (const std::string& each : {name, name + separator + "Below"}) {
            TMailFolder& folder = Mailbox(each);
            Other("add('" + each + "', '" + mail + "')");
            EXPECT_EQ(Synced(folder), mail + ":");
        }
        return *FindImapFolder(tree, name);
    };
    Mailbox("Trash");
    for (const std::string how : {"Rename", "TakeFromTrash", "TakeNamesake", "PhoneRenames", "Create",
                                  "CreateUnnoticed", "RuleCreatesUnnoticed"}) {
        SCOPED_TRACE(how);
        const std::string otherName = (how.starts_with("Take") ? "Trash" + separator : "") + how +
                                      (how == "TakeNamesake" ? "" : "Other");
        TMailFolder &lost = make(how, how), &other = make(otherName, how + "Other");
        Inbox().Set(FolderProperty::DeleteFolderPath, lost.GetPath());
        GoOffline();
        Other("ok(imap.delete('" + how + separator + "Below')); ok(imap.delete('" + how + "'))");
        if (!how.ends_with("Unnoticed")) {
            ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
            ASSERT_EQ(GetPresence(lost), imap::Mailbox::Presence::Missing);
        }
        const bool isNew = how.find("Create") != how.npos;
        if (how == "PhoneRenames") {
            GoOffline();
            Other("ok(imap.rename('" + otherName + "', '" + how + "')); ok(imap.subscribe('" + how + "'))");
            ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
        } else if (how.starts_with("Rule")) {
            ASSERT_TRUE(engine->OnWorker(
                [&] { return engine->service->EnsureFolderForPath(Account(), how + "\\New", {}); }));
        } else {
            ASSERT_TRUE(engine->Run(isNew ? MakeCreateFolderTask("", {how})
                                          : MakeRenameFolderTask("", otherName, how)));
        }
        const TMailFolder* holder = FindImapFolder(tree, how);
        ASSERT_TRUE(isNew ? holder && holder != &lost : holder == &other);
        EXPECT_EQ(holder->GetName(), how);
        EXPECT_EQ(GetPresence(lost), imap::Mailbox::Presence::Missing);
        EXPECT_EQ(Local(lost), how + ":");
        EXPECT_EQ(Local(*lost.Subfolders().front()), how + ":");
        // The user may have made the folder again because a setting or a rule names it.
        EXPECT_EQ(tree.FindFolder(Inbox().Get(FolderProperty::DeleteFolderPath)), isNew ? holder : &lost);
        EXPECT_TRUE(engine->Await<Status>([&](auto done) { engine->service->DeleteFolder(lost, done); }));
        EXPECT_EQ(Synced(*holder), isNew ? "" : how + "Other:");
    }
}

// Many folders only group others. Then the mail of those shows which folder the user takes out of the Trash.
TEST_P(Imap, AFolderWithoutMailComesBackFromTheTrash) {
    const std::string separator = server->Separator(), deleted = "Trash" + separator + "Group";
    FolderTree& tree = engine->Tree();
    Mailbox("Trash");
    const TMailFolder &group = Mailbox("Group"), &gone = Mailbox("Group" + separator + "Gone"),
                      &below = Mailbox("Group" + separator + "Below");
    const auto fill = [&](const std::string& name, const std::string& mail) {
        Other("add('" + name + "', '" + mail + "')");
        EXPECT_EQ(Synced(*FindImapFolder(tree, name)), mail + ":");
    };
    fill("Group" + separator + "Gone", "a");
    fill("Group" + separator + "Below", "b");
    GoOffline();
    Other("ok(imap.delete('Group" + separator + "Gone')); ok(imap.rename('Group', '" + deleted + "'))");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(GetPresence(group), imap::Mailbox::Presence::Missing);
    link->CutWhenClientSends("UID SEARCH"); // The messages are compared again.
    ASSERT_TRUE(engine->Run(MakeRenameFolderTask("", deleted, "Group")));
    EXPECT_EQ(link->Cuts(), 1);
    EXPECT_EQ(FindImapFolder(tree, "Group"), &group);
    EXPECT_EQ(GetPresence(group), imap::Mailbox::Presence::Selectable);
    EXPECT_EQ(Synced(below), "b:");
    EXPECT_EQ(Local(gone), "a:");

    Mailbox(deleted);
    Mailbox(deleted + separator + "Below");
    fill(deleted + separator + "Below", "c");
    GoOffline();
    Other("ok(imap.delete('Group" + separator + "Below')); ok(imap.delete('Group'))");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_TRUE(engine->Run(MakeRenameFolderTask("", deleted, "Group")));
    EXPECT_EQ(Synced(*FindImapFolder(tree, "Group" + separator + "Below")), "c:");
    EXPECT_EQ(Local(below), "b:");

    const TMailFolder& lost = Mailbox("Box");
    fill("Box", "d");
    Mailbox("Trash" + separator + "Box" + separator + "Below");
    GoOffline();
    Other("ok(imap.delete('Box'))");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_TRUE(engine->Run(MakeRenameFolderTask("", "Trash" + separator + "Box", "Box")));
    (void)Synced(lost);
    EXPECT_EQ(Local(lost), "d:");
}

TEST_P(Imap, ServerFoldersNeverDisplaceLocalOnes) {
    TMailFolder& local = **engine->Tree().Add(engine->Tree().Root(), "Box");
    TMailFolder& trash = *engine->Tree().Trash();
    ASSERT_TRUE(trash.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: old\r\n\r\n")));
    EXPECT_EQ(Mailbox("Box").GetName(), "Box");
    EXPECT_EQ(local.GetName(), "Box.1");
    EXPECT_EQ(Mailbox("Trash").GetName(), "Trash.1");
    EXPECT_EQ(engine->Tree().Trash(), &trash);

    // The user may choose the server's folder instead, and is asked only once.
    const TreeTask listing = MakeListFoldersTask("");
    ASSERT_TRUE(engine->Run(listing));
    const auto offers = TakeServerFolderOffers(engine->Tree(), *listing->listing);
    EXPECT_TRUE(TakeServerFolderOffers(engine->Tree(), *listing->listing).empty());
    ASSERT_EQ(offers.size(), 1u);
    ASSERT_TRUE(AcceptServerFolders(engine->Tree(), offers));
    EXPECT_EQ(engine->Tree().Trash(), FindImapFolder(engine->Tree(), "Trash"));
    EXPECT_EQ(Local(trash), "old:");
}

TEST_P(Imap, ANewAccountUsesTheServersSentAndTrash) {
    const auto topNames = [this] {
        std::vector<std::string> names;
        for (const TMailFolder* folder : engine->Tree().Root().Subfolders())
            names.push_back(folder->GetName());
        return names;
    };
    const auto one = ::testing::UnorderedElementsAre("Inbox", "Outbox", "Sent", "Trash");
    // Without special uses, the usual names decide.
    const TMailFolder& sent = Mailbox("Sent"); // lists the folders first
    EXPECT_EQ(&sent, engine->Tree().Sent());
    EXPECT_THAT(topNames(), one);
    // The user's choice is final.
    Account().Set(AccountProperty::ImapServerSent, false);
    engine->service->Update();
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    EXPECT_FALSE(engine->Tree().Sent()->IsImap());

    // That holds without a path, too. Dovecot's configuration has the uses of these two.
    Account().Set(AccountProperty::ImapSentPath, "");
    Other(
        "canUse = b'CREATE-SPECIAL-USE' in ok(imap.capability())[0]\n"
        "for name, use in ('Gesendete Objekte', 'Sent'), ('Papierkorb', 'Trash'):\n"
        "    use = [f'(USE (\\\\{use}))'] if canUse else []\n"
        "    ok(imap._simple_command('CREATE', f'\"{name}\"', *use))");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    EXPECT_FALSE(engine->Tree().Sent()->IsImap());
    EXPECT_EQ(engine->Tree().Trash()->Get(FolderProperty::ImapName), "Papierkorb");
}

TEST_P(Imap, ANewServerGetsSentAndDeletedMailWhereItKeepsThem) {
    const auto file = [this](StandardFolder kind, const std::string& subject) {
        const auto store = engine->actions.CreateStoreAction(engine->Tree().Standard(kind)->Handle());
        store->messages = {
            NewMessage::FromBytes("Subject: " + subject + "\r\nMessage-ID: <" + subject + "@x>\r\n\r\n.")};
        EXPECT_EQ(engine->Run(store).FirstProblem(), "");
    };
    const auto moveTo = [this](const std::string& host, const std::string& changes) {
        GoOffline();
        Other(changes);
        Start(); // Nothing is known but what was stored.
        Account().Set(AccountProperty::MailServer, host);
    };
    const TMailFolder& sent = Mailbox("Sent");
    ASSERT_EQ(&sent, engine->Tree().Sent());
    file(StandardFolder::Sent, "old");
    EXPECT_EQ(Synced(sent), "old:");
    Account().Set(AccountProperty::ImapServerTrash, true);
    Account().Set(AccountProperty::ImapTrashPath, "Bin"); // The user has chosen this one.

    // Dovecot's configuration has the uses of the new folders.
    moveTo("localhost",
           "ok(imap.delete('Sent'))\n"
           "canUse = b'CREATE-SPECIAL-USE' in ok(imap.capability())[0]\n"
           "for name, use in ('Gesendete Objekte', 'Sent'), ('Papierkorb', 'Trash'):\n"
           "    use = [f'(USE (\\\\{use}))'] if canUse else []\n"
           "    ok(imap._simple_command('CREATE', f'\"{name}\"', *use))");
    file(StandardFolder::Sent, "a"); // This cannot wait until the folders are listed.
    file(StandardFolder::Trash, "b");
    EXPECT_EQ(OnServer("\"Gesendete Objekte\""), "a:");
    EXPECT_EQ(OnServer("Bin"), "b:");
    EXPECT_EQ(OnServer("Sent"), "(no such mailbox)");
    EXPECT_EQ(Synced(*engine->Tree().Sent()), "a:");
    const TMailFolder* kept = engine->Tree().FindByPath("Sent.1");
    ASSERT_TRUE(kept);
    EXPECT_EQ(Local(*kept), "old:") << "it may be only here";

    // The same server under another name.
    moveTo("127.0.0.1", "create('Sent')");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    file(StandardFolder::Sent, "c");
    EXPECT_EQ(Synced(*engine->Tree().Sent()), "a: c:");
    EXPECT_EQ(OnServer("\"Gesendete Objekte\""), "a: c:");
}

// The provider has moved it to another machine. Dovecot's configuration has the use of the new folder.
TEST_P(Imap, SentMailFollowsAServerThatCallsItsFoldersOtherwise) {
    const TMailFolder& sent = Mailbox("Sent");
    ASSERT_EQ(&sent, engine->Tree().Sent());
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    GoOffline();
    Other(
        "ok(imap.delete('Sent'))\n"
        "use = ['(USE (\\\\Sent))'] if b'CREATE-SPECIAL-USE' in ok(imap.capability())[0] else []\n"
        "ok(imap._simple_command('CREATE', '\"Gesendete Objekte\"', *use))");
    const auto store = engine->actions.CreateStoreAction(engine->Tree().Sent()->Handle());
    store->messages = {NewMessage::FromBytes("Subject: a\r\n\r\n.")};
    EXPECT_EQ(engine->Run(store).FirstProblem(), "");
    EXPECT_EQ(OnServer("\"Gesendete Objekte\""), "a:");
    EXPECT_EQ(OnServer("Sent"), "(no such mailbox)");
}

// An account from a synchronisation comes with its folders, but without its settings.
TEST_P(Imap, AnAccountThatAwaitsItsServerKeepsItsSentFolder) {
    const TMailFolder& sent = Mailbox("Sent");
    ASSERT_EQ(&sent, engine->Tree().Sent());
    TDataContainer settings = Account().GetSettings();
    const std::string host = settings.Get(AccountProperty::MailServer);
    for (const std::uint32_t id : {AccountProperty::MailServer.number, AccountProperty::ImapServerSent.number,
                                   AccountProperty::ImapSentPath.number, 1454u})
        settings.Remove(id);
    Account().SetSettings(settings);
    engine->service->Update();
    EXPECT_EQ(&sent, engine->Tree().Sent());
    Account().Set(AccountProperty::MailServer, host);
    engine->service->Update();
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    EXPECT_EQ(engine->Tree().Sent(), FindImapFolder(engine->Tree(), "Sent"));
    EXPECT_EQ(engine->Tree().FindByPath("Sent.1"), nullptr);
}

TEST_P(Imap, APathForARuleIsCreatedOnTheServer) {
    for (const char* path : {"\\\\ann\\Lists\\Work", "Lists\\Work\\Old", "Trash\\Local"})
        EXPECT_TRUE(
            engine->OnWorker([&] { return engine->service->EnsureFolderForPath(Account(), path, {}); }));
    const TMailFolder* made = engine->Tree().FindByPath("Lists\\Work\\Old");
    ASSERT_TRUE(made && made->IsImap());
    EXPECT_EQ(Synced(*made), "");
    EXPECT_THAT(Other("print(imap.list())"), Not(HasSubstr("Local")));
}

class ImapOtherNames : public Imap {
protected:
    void SetUp() override {
        MAILER_NEEDS_SERVER(GetParam());
        server.emplace(GetParam(), true);
        authorityFile = server->AuthorityFile();
        Connect(server->Port());
    }
};
INSTANTIATE_TEST_SUITE_P(Servers, ImapOtherNames, ::testing::Values("dovecot", "cyrus"));

TEST_P(ImapOtherNames, APathWithDotsIsCreatedWithoutThem) {
    const std::string separator = server->Separator();
    const std::string prefix = GetParam() == std::string_view("cyrus") ? "INBOX." : "";
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    for (int round = 0; round < 2; ++round)
        for (const char* path : {"pop.mail.test", "Lists\\bob@mail.test\\2.1"}) {
            const Result<std::string> made =
                engine->OnWorker([&] { return engine->service->EnsureFolderForPath(Account(), path, {}); });
            ASSERT_TRUE(made) << made.error().text;
            const TMailFolder* folder = engine->store.FindFolder(*made);
            ASSERT_TRUE(folder) << *made;
            const std::string expected = ReplaceAll(ReplaceAll(path, ".", "_"), "\\", separator);
            EXPECT_EQ(folder->Get(FolderProperty::ImapName), prefix + expected);
            EXPECT_EQ(Synced(*folder), "");
        }
    // An empty level is refused whatever is replaced.
    const Status refused =
        engine->Run(MakeCreateFolderBranchTask({"Lists", "a" + separator + separator + "b"}));
    ASSERT_FALSE(refused);
    EXPECT_THAT(refused.error().text, HasSubstr("Server reply: "));
}

TEST_P(ImapOtherNames, NewFoldersGoWhereTheServerKeepsThem) {
    if (GetParam() == std::string_view("dovecot")) return;
    const TreeTask task = MakeCreateFolderTask("", {"Größe"});
    ASSERT_TRUE(engine->Run(task));
    EXPECT_EQ(task->created, "INBOX.Gr&APYA3w-e");
    EXPECT_TRUE(engine->Run(MakeCreateFolderTask("", {.name = "INBOX.Größe", .mayExist = true})));
    for (int round = 0; round < 2; ++round) {
        const Result<std::string> path = engine->OnWorker(
            [&] { return engine->service->EnsureFolderForPath(Account(), "Lists\\Work", {}); });
        ASSERT_TRUE(path) << path.error().text;
        const TMailFolder* made = engine->store.FindFolder(*path);
        ASSERT_TRUE(made) << *path;
        EXPECT_EQ(made->Get(FolderProperty::ImapName), "INBOX.Lists.Work");
    }
}

// Where mailboxes are directories of their own, one can be deleted without those below it.
TEST_P(ImapOtherNames, ARenamedFolderLeavesTheSubfoldersOfADeletedOneAlone) {
    if (GetParam() == std::string_view("cyrus")) return; // It refuses to delete such a folder.
    const auto make = [this](const std::string& name) -> TMailFolder& {
        TMailFolder& folder = Mailbox(name);
        Other("add('" + name + "', '" + name + "')");
        EXPECT_EQ(Synced(folder), name + ":");
        return folder;
    };
    Mailbox("Trash");
    for (const std::string otherName : {"Other", "Trash/Twin"}) {
        SCOPED_TRACE(otherName);
        const std::string name = otherName == "Other" ? "Box" : "Twin", belowName = name + "/Below";
        TMailFolder &other = make(otherName), &below = make("Older"), &lost = make(name);
        ASSERT_TRUE(engine->Run(MakeRenameFolderTask("", "Older", belowName)));
        GoOffline();
        Other("ok(imap.delete('" + name + "'))");
        ASSERT_TRUE(engine->Run(MakeRenameFolderTask("", otherName, name)));
        EXPECT_EQ(Synced(*FindImapFolder(engine->Tree(), name)), otherName + ":");
        EXPECT_EQ(Local(lost), name + ":");
        EXPECT_TRUE(engine->Await<Status>([&](auto done) { engine->service->DeleteFolder(lost, done); }));
        EXPECT_EQ(FindImapFolder(engine->Tree(), name), &other);
        EXPECT_EQ(Synced(other), otherName + ":");
        EXPECT_EQ(below.Parent(), &other);
        EXPECT_EQ(Synced(below), "Older:");
    }
}

TEST_P(Imap, AFolderWithSubfoldersThatIsDeletedLeavesNoGhosts) {
    if (GetParam() == std::string_view("cyrus")) return; // It refuses to delete such a folder.
    const std::string separator = server->Separator();
    std::vector<TMailFolder*> folders;
    for (const std::string name : {"One", "Two"}) {
        folders.push_back(&Mailbox(name));
        TMailFolder& below = Mailbox(name + separator + "Below");
        Other("add('" + name + "', 'a'); add('" + name + separator + "Below', 'b')");
        ASSERT_EQ(Synced(*folders.back()), "a:");
        ASSERT_EQ(Synced(below), "b:");
    }
    GoOffline();
    for (TMailFolder* folder : folders) Set(*folder, "a", {.setFlags = MessageFlag::Flagged});
    const auto isEmpty = [&](const TMailFolder& folder) {
        return Eventually([&] {
            return Local(folder).empty() && folder.GetCounts() == FolderCounts() &&
                   !engine->service->Locate(*folder.Handle()).mirror->FirstPending();
        });
    };
    const Status deleted = engine->Run(MakeDeleteFolderTask("", "One"));
    ASSERT_TRUE(deleted) << deleted.error().text << deleted.error().detail;
    EXPECT_TRUE(isEmpty(*folders[0]));
    Other("ok(imap.delete('Two'))");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    EXPECT_TRUE(isEmpty(*folders[1])) << Other("print(imap.list())");
    EXPECT_EQ(Synced(*folders[0]->Subfolders().front()), "b:");
}

TEST_P(Imap, AMailboxThatIsMadeAgainIsFoundByTheNextCheck) {
    TMailFolder& box = Mailbox("Box");
    Other("add('Box', 'a')");
    ASSERT_EQ(Synced(box), "a:");
    Other("ok(imap.delete('Box'))");
    EXPECT_THAT(Synced(box), HasSubstr("not on the server"));
    Other("create('Box'); add('Box', 'b')");
    ASSERT_TRUE(engine->checkers.CheckMail(Account(), true));
    EXPECT_TRUE(Eventually([&] { return Local(box) == "b:"; })) << Local(box);
    EXPECT_TRUE(Eventually([&] { return GetPresence(box) == imap::Mailbox::Presence::Selectable; }));
}

TEST_P(Imap, AMailboxThatIsMadeAgainIsFoundWhileTheServerCannotListFolders) {
    TMailFolder& box = Mailbox("Box");
    Other("add('Box', 'old')");
    ASSERT_EQ(Synced(box), "old:");
    GoOffline();
    Other("ok(imap.delete('Box'))");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(GetPresence(box), imap::Mailbox::Presence::Missing);
    link->Garble("LSUB");
    link->Forge(" BAD ", " NO [UNAVAILABLE] ");
    Other("create('Box'); add('Box', 'a')");
    ASSERT_TRUE(engine->checkers.CheckMail(Account(), true));
    EXPECT_TRUE(Eventually([&] {
        engine->checkers.CheckMail(Account(), false);
        return Local(box) == "a:";
    })) << Local(box);
}

struct NewAccount : TestStore {};

TEST_F(NewAccount, AFolderThatGivesWayToTheServersKeepsTheMessageThatArrivesMeanwhile) {
    for (int number = 1; number <= 20; ++number) {
        FolderTree& tree =
            store.Folders(**store.AddAccount("Bob " + std::to_string(number), MailProtocol::Imap));
        bool isStored = false;
        std::jthread arrival([&, inbox = tree.Inbox()->Handle()] {
            isStored = bool(inbox->OpenBase()->AddMessages(std::vector{NewMessage::FromBytes("\r\n\r\n.")}));
        });
        ASSERT_TRUE(RebuildImapStandardFolders(tree));
        arrival.join();
        EXPECT_EQ(isStored, bool(tree.FindByPath("Inbox.1")));
    }
}

}
}
