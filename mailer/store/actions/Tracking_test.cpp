/*
 * Checks that a message noted by Track(), or stored as a link, is found again after moves, renames
 * and a restart, and that no similar message is taken in its place. Engine puts a store, its
 * executor and its MailActions on the data of a TestContext; its helpers add, move and look up
 * messages. A second Engine on the same TestContext acts as the next start, so the first one
 * closes its store and goes out of scope before.
 */
#include <gtest/gtest.h>

#include <map>

#include "message/rfc822/AngleBrackets.h"
#include "store/actions/MailActions.h"
#include "store/tracking/ServerMoves.h"
#include "support/TestContext.h"
#include "support/WaitUntil.h"

namespace mailer {
namespace {

// Reports itself as IMAP, which makes its handle count as a server folder. The class has to be
// registered with the store's creator before a folder of kind 77 is added.
struct ServerFolder final : TMailFolder {
    ServerFolder() : TMailFolder(77) {}
    int GetActionKind() const override { return ActionKind::kImap; }
};

// Runs a store whose messages are moved by real actions. A second one on the same data is the next start.
struct Engine {
    // The accounts are looked up before they are added, so that a second Engine on the same data
    // does not make them twice. If the first run has renamed Ann to Anna, the next one adds a new,
    // empty Ann beside her.
    explicit Engine(TestContext& test)
        : test_(test),
          store(test.context),
          tags(test.files, test.folder.Path()),
          executor(test.mainQueue),
          actions(store, tags, executor) {
        test.mainQueue.Drain(); // This thread is the main one.
        EXPECT_TRUE(store.Load());
        for (const char* name : {"Ann", "Bob"})
            EXPECT_TRUE(store.Accounts().FindUser(name) || store.AddAccount(name));
    }

    TMailFolder& Folder(std::string_view path) {
        return **store.MakeFolder(path, *store.Accounts().All().front());
    }
    MessageRef Add(std::string_view path, const std::string& header, bool isOurs = false) {
        NewMessage message = NewMessage::FromBytes(header + "\r\n\r\nText\r\n");
        message.isOurs = isOurs;
        TMailFolder& folder = Folder(path);
        return {folder.Number(), *folder.Handle()->OpenBase()->AddMessage(message)};
    }
    // Returns the place of the copy. By default this is a move, after which the old place holds a
    // deleted message. If nothing was copied, at() throws and ends the test.
    MessageRef Transfer(MessageRef message, std::string_view path, CopyOptions options = {.move = true}) {
        const Ref<FolderHandle> target = Folder(path).Handle();
        const auto action = actions.CreateMsgCopyAction(store.FindHandle(message.folder), target,
                                                        {&message.number, 1}, options);
        const ActionResult& result = action->ExecuteAndWait();
        EXPECT_TRUE(result.AllDone()) << result.FirstProblem();
        return {target->FolderNumber(), result.copies.at(0)};
    }
    void Compact(std::string_view path) { EXPECT_TRUE(Folder(path).Handle()->OpenBase()->Compress()); }
    // Turns a failure into an empty MessageRef, whose folder number is 0, so a test can compare
    // with MessageRef() to say that nothing may be found.
    MessageRef Find(const TrackedMessage& message) {
        const auto found = actions.Tracker()->Find(message);
        return found ? found->Place() : MessageRef();
    }
    // Returns the link that a reminder or draft stores.
    std::string LinkOf(MessageRef place) {
        const Ref<TMailMessage> message =
            *store.FindHandle(place.folder)->OpenBase()->GetMessage(place.number);
        TURLMsgID link;
        link.messageId = WithoutBrackets(message->Get(MessageField::MessageId));
        link.folder = store.FindFolderByNumber(place.folder)->GetPath();
        link.number = place.number;
        link.subject = message->Subject();
        link.date = TimeOf(message->record.date);
        return link.GetURL();
    }
    MessageRef Find(const std::string& link) {
        const auto url = ParseURL(link);
        return Find(TrackedMessage::FromLink(dynamic_cast<const TURLMsgID&>(*url)));
    }

    TestContext& test_;
    MailStore store;
    TTagManager tags;
    TaskExecutor executor;
    MailActions actions;
};

constexpr const char* kMessage =
    "From: Eve <eve@x.org>\r\nDate: Tue, 1 Nov 2005 10:11:12 +0000\r\nMessage-ID: <1@x.org>\r\nSubject: one";
// The same message without its ID, which leaves the tracker only the other properties to go by.
constexpr const char* kWithoutId =
    "From: Eve <eve@x.org>\r\nDate: Tue, 1 Nov 2005 10:11:12 +0000\r\nSubject: one";

// The message goes from Inbox to Friends and Club. Then Club becomes Team, Ann becomes Anna, and
// Team goes below Bob's Inbox; at last the message moves to Anna's Sub. After the restart the link
// has to lead there, though it still names Ann's Inbox.
TEST(MessageTracker, FollowsMovesAndRenamesWithinARunAndAfterARestart) {
    for (const char* header : {kMessage, kWithoutId}) {
        TestContext test;
        std::string link;
        {
            Engine run(test);
            const MessageRef first = run.Add("\\\\Ann\\Inbox", header);
            const TrackedMessage tracked = run.actions.Tracker()->Track(first);
            link = run.LinkOf(first);
            EXPECT_EQ(run.Find(link), first);

            MessageRef now = run.Transfer(first, "\\\\Ann\\Friends");
            // This one has the same identity, but the moves are known.
            const MessageRef twin = run.Add("\\\\Ann\\Inbox", header);
            now = run.Transfer(now, "\\\\Ann\\Club");
            // Compressing both folders takes away what the moved original left in them, so the
            // tracker has to rely on the moves it has noted.
            run.Compact("\\\\Ann\\Friends");
            run.Compact("\\\\Ann\\Inbox");
            EXPECT_EQ(run.actions.Tracker()->Follow(first), now);
            EXPECT_EQ(run.Find(tracked), now);

            ASSERT_TRUE(run.Folder("\\\\Ann\\Club").Tree().Rename(run.Folder("\\\\Ann\\Club"), "Team"));
            ASSERT_TRUE(run.store.RenameAccount(*run.store.Accounts().FindUser("Ann"), "Anna"));
            TMailFolder& team = run.Folder("\\\\Anna\\Team");
            ASSERT_TRUE(team.Tree().Move(team, run.Folder("\\\\Bob\\Inbox")));
            // The folder keeps its number through both renames and the move to another account, so
            // `now` is still the right place.
            EXPECT_EQ(run.actions.Tracker()->Follow(first), now);
            EXPECT_EQ(run.Find(tracked), now);

            run.Transfer(now, "\\\\Anna\\Sub");
            // Without the twin, the next run has one message left with this identity.
            ASSERT_TRUE(run.Folder("\\\\Anna\\Inbox").Handle()->OpenBase()->DeleteMessages({{twin.number}}));
            run.store.Close();
        }
        Engine run(test);
        const MessageRef found = run.Find(link);
        ASSERT_TRUE(run.store.FindHandle(found.folder)) << header;
        EXPECT_EQ(run.store.FindFolderByNumber(found.folder)->GetPath(), "\\\\Anna\\Sub");
    }
}

// One of the two others shares the Message-ID of the deleted message but not its date and subject,
// the other its date but not its subject, and has no ID. Neither may be taken for it, whether the
// search starts from the tracked message or from the link.
TEST(MessageTracker, NeverTakesADeletedOrAnotherMessage) {
    TestContext test;
    Engine run(test);
    const MessageRef wanted = run.Add("\\\\Ann\\Inbox", kMessage);
    const TrackedMessage tracked = run.actions.Tracker()->Track(wanted);
    const auto link = ParseURL(run.LinkOf(wanted));
    run.Add("\\\\Ann\\Inbox",
            "Date: Wed, 2 Nov 2005 10:11:13 +0000\r\nMessage-ID: <1@x.org>\r\nSubject: other, same id");
    run.Add("\\\\Ann\\Inbox", "Date: Tue, 1 Nov 2005 10:11:12 +0000\r\nSubject: same date");
    FolderBase inbox = run.Folder("\\\\Ann\\Inbox").Handle()->OpenBase();
    ASSERT_TRUE(inbox->DeleteMessages({{wanted.number}}));
    for (const TrackedMessage& each :
         {tracked, TrackedMessage::FromLink(dynamic_cast<const TURLMsgID&>(*link))}) {
        const auto found = run.actions.Tracker()->Find(each);
        ASSERT_FALSE(found);
        EXPECT_EQ(found.error().kind, ErrorKind::NotFound);
        EXPECT_NE(found.error().text.find("one"), std::string::npos);
    }

    // Of several copies, the account's own received one is the message.
    run.Add("\\\\Bob\\Inbox", kMessage);
    // Each of the first three copies has something against it: the one above is in another
    // account, this one is the user's own, and the next is in the trash. The right one comes last,
    // so taking the first match would fail the test.
    run.Add("\\\\Ann\\Sent", kMessage, true);
    run.Add("\\\\Ann\\Trash", kMessage);
    const MessageRef best = run.Add("\\\\Ann\\Friends", kMessage);
    EXPECT_EQ(run.Find(tracked), best);
}

// Both accounts have the same message. Once Ann's is deleted, Bob's must not be taken for it. If
// Ann's was moved to Bob's Club before, it has to be found there, although that is his account
// too.
TEST(MessageTracker, WhatAMailingListSentToAnotherAccountIsAnotherMessage) {
    for (const bool isMoved : {false, true}) {
        TestContext test;
        std::string link;
        {
            Engine run(test);
            const MessageRef first = run.Add("\\\\Ann\\Inbox", kMessage),
                             other = run.Add("\\\\Bob\\Inbox", kMessage);
            ASSERT_TRUE(run.Folder("\\\\Bob\\Inbox")
                            .Handle()
                            ->OpenBase()
                            ->Change({{other.number}}, {.serverId = "7"}));
            const TrackedMessage tracked = run.actions.Tracker()->Track(first);
            link = run.LinkOf(first);
            const MessageRef moved = isMoved ? run.Transfer(first, "\\\\Bob\\Club") : MessageRef();
            ASSERT_TRUE(run.Folder("\\\\Ann\\Inbox").Handle()->OpenBase()->DeleteMessages({{first.number}}));
            EXPECT_EQ(run.Find(tracked), moved);
            EXPECT_EQ(run.Find(link), moved);
            run.store.Close();
        }
        Engine run(test);
        EXPECT_EQ(run.Find(link).folder, isMoved ? run.Folder("\\\\Bob\\Club").Number() : 0);
    }
}

// One server delivers both copies in the same second, and with the same size.
TEST(MessageTracker, WhatAServerDeliveredToAnotherAccountIsAnotherMessage) {
    TestContext test;
    Engine run(test);
    run.store.Creator().RegisterFolderClass(77, [] { return std::make_unique<ServerFolder>(); });
    std::vector<MessageRef> copies;
    for (const char* account : {"\\\\Ann\\Inbox", "\\\\Bob\\Inbox"}) {
        TMailFolder& inbox = run.Folder(account);
        TMailFolder& remote = **inbox.Tree().Add(inbox, "Remote", 77);
        ASSERT_TRUE(remote.Handle()->IsServerFolder());
        NewMessage message = NewMessage::FromBytes(std::string(kMessage) + "\r\n\r\nText\r\n");
        // Equal for both, which leaves the folder and its account as the only difference between
        // the copies.
        message.received = TimeOf(1'000'000'000);
        copies.push_back({remote.Number(), *remote.Handle()->OpenBase()->AddMessage(message)});
    }
    const TrackedMessage tracked = run.actions.Tracker()->Track(copies[0]);
    ASSERT_TRUE(run.store.FindHandle(copies[0].folder)->OpenBase()->DeleteMessages({{copies[0].number}}));
    EXPECT_EQ(run.Find(tracked), MessageRef());
}

// Another program has moved the message into a folder that was not yet listed.
TEST(MessageTracker, AsksTheServerBeforeItTakesAnotherCopy) {
    // The first round starts from the tracked message, with a copy in Sent that the search could
    // wrongly settle for. The second has only the link, as a later run would, and a compressed
    // folder.
    for (const bool isNextRun : {false, true}) {
        TestContext test;
        Engine run(test);
        run.store.Creator().RegisterFolderClass(77, [] { return std::make_unique<ServerFolder>(); });
        TMailFolder& inbox = run.Folder("\\\\Ann\\Inbox");
        std::map<std::string, TMailFolder*> folders;
        for (const char* name : {"Box", "Archive", "Sent"})
            folders[name] = *inbox.Tree().Add(inbox, name, 77);
        const auto add = [&](const char* name, const std::string& text) {
            const Ref<FolderHandle> folder = folders[name]->Handle();
            const NewMessage message = NewMessage::FromBytes(kMessage + ("\r\n\r\n" + text));
            return MessageRef{folder->FolderNumber(), *folder->OpenBase()->AddMessage(message)};
        };
        const MessageRef received = add("Box", "As it was received");
        // To oneself.
        if (!isNextRun) add("Sent", "Text");
        const TrackedMessage tracked = run.actions.Tracker()->Track(received);
        const std::string link = run.LinkOf(received);
        FolderBase box = folders["Box"]->Handle()->OpenBase();
        ASSERT_TRUE(box->DeleteMessages({{received.number}}));
        // Then only the path in the link leads to the server.
        if (isNextRun) {
            ASSERT_TRUE(box->Compress());
        }
        MessageRef moved;
        // Takes the place of asking the server: the copy in Archive appears only when the tracker
        // calls this. So `moved` stays empty without a call, and `found` matches it only if the
        // search goes on afterwards.
        SetServerMoves([&](const TUser& account, const FolderHandle*, std::stop_token) {
            EXPECT_EQ(account.GetName(), "Ann");
            moved = add("Archive", "As it was received");
            return Status();
        });
        const MessageRef found = isNextRun ? run.Find(link) : run.Find(tracked);
        // The function refers to local variables, so it must be gone before they are.
        SetServerMoves({});
        EXPECT_NE(moved, MessageRef());
        EXPECT_EQ(found, moved);
    }
}

// Another program moves the message, and then the user moves it on.
TEST(MessageTracker, FollowsMovesAfterAnUnknownOne) {
    TestContext test;
    Engine run(test);
    const MessageRef first = run.Add("\\\\Ann\\Inbox", kMessage);
    const TrackedMessage tracked = run.actions.Tracker()->Track(first);
    // Deleting the message and adding an equal one leaves no note of a move, as when another
    // program did it. The step to Bob's Club is a known move again.
    ASSERT_TRUE(run.Folder("\\\\Ann\\Inbox").Handle()->OpenBase()->DeleteMessages({{first.number}}));
    const MessageRef moved = run.Add("\\\\Ann\\Friends", kMessage);
    EXPECT_EQ(run.Find(tracked), run.Transfer(moved, "\\\\Bob\\Club"));
}

// The first change is requested while the move is pending, and has to end up at the copy in Club.
// The second comes after that copy was deleted, and has to fail.
TEST(MessageTracker, ChangesReachAMessageThatIsBeingMoved) {
    TestContext test;
    Engine run(test);
    const MessageRef first = run.Add("\\\\Ann\\Inbox", kMessage);
    const TrackedMessage tracked = run.actions.Tracker()->Track(first);
    // The move is requested first, so it is carried out before the change gets its turn.
    const auto move = run.actions.CreateMsgCopyAction(
        run.Folder("\\\\Ann\\Inbox"), run.Folder("\\\\Ann\\Club"), {&first.number, 1}, {.move = true});
    move->OnQueued();
    std::optional<Status> outcome;
    const auto set = [&](MessageValues values) {
        // Forgets the last outcome, or wait() would return at once with it.
        outcome.reset();
        run.actions.ChangeTracked(tracked, std::move(values), [&](const Status& done) { outcome = done; });
    };
    const auto wait = [&] {
        return WaitUntil([&] {
            test.mainQueue.Drain();
            return outcome.has_value();
        });
    };
    set({.setFlags = MessageFlag::Replied, .memo = "kept"});
    ASSERT_TRUE(move->ExecuteAndWait().AllDone());
    ASSERT_TRUE(wait());
    EXPECT_TRUE(*outcome);
    FolderBase club = run.Folder("\\\\Ann\\Club").Handle()->OpenBase();
    const auto moved = club->GetMessage(move->Result().copies[0]);
    EXPECT_EQ((*moved)->Memo(), "kept");
    EXPECT_TRUE((*moved)->record.Is(MessageFlag::Replied));

    ASSERT_TRUE(club->DeleteMessages(move->Result().copies));
    set({.memo = "lost"});
    ASSERT_TRUE(wait());
    ASSERT_FALSE(*outcome);
    EXPECT_EQ(outcome->error().kind, ErrorKind::NotFound);
    // A deleted message can still be read here, which shows that the failed change has not touched
    // it.
    EXPECT_EQ((*club->GetMessage(move->Result().copies[0]))->Memo(), "kept");
}

}
}
