// Mail that a listing shows for the first time, although it is not new.

#include <ctime>

#include "ImapFixture.h"

namespace mailer::imap {

namespace {

class ImapOldMail : public Imap {
protected:
    void SetUp() override {
        Imap::SetUp();
        incomingRuleFlags = 0;
        rulesApplyEverywhere = true;
        Restart();
    }
    void TearDown() override { engine.reset(); }

    void Restart() {
        Start();
        struct Rule final : ArrivalHook {
            explicit Rule(ImapOldMail& owner) : test(owner) {}
            void AfterStore(std::span<ArrivedMessage> messages) override {
                const std::lock_guard lock(test.mutex);
                for (const ArrivedMessage& message : messages)
                    test.filtered.emplace_back((*message.folder->OpenBase()->GetMessage(message.number))
                                                   ->Get(MessageField::RawSubject));
            }
            ImapOldMail& test;
        };
        engine->actions.Arrivals().Register(
            ArrivalStage::Filters, [this](TUser&, std::stop_token) { return std::make_unique<Rule>(*this); });
        engine->transfer.received = [this](const auto& folders) {
            const std::lock_guard lock(mutex);
            for (const auto& [folder, count] : folders) announced += count;
        };
    }
    // Returns the subjects of the messages that have met the rules so far, after those of the Inbox have.
    std::string Filtered() {
        EXPECT_TRUE(engine->Sync(Inbox()));
        EXPECT_TRUE(Eventually([&] {
            for (TMailFolder* folder : engine->Tree().All())
                if (folder->IsImap())
                    for (const MessageNumber number : Find(*folder))
                        if (folder->Handle()->OpenBase()->GetRecord(number)->Is(MessageFlag::AwaitsRules))
                            return false;
            return true;
        }));
        const std::lock_guard lock(mutex);
        return Join(filtered, " ");
    }
    // Returns the memo, the tags and the priority of the only message of this folder with this subject.
    static std::string NotesIn(const TMailFolder& folder, std::string_view subject = {}) {
        const auto numbers = Find(folder, subject);
        if (numbers.size() != 1) return std::to_string(numbers.size()) + " messages";
        const auto message = *folder.Handle()->OpenBase()->GetMessage(numbers.front());
        return message->Memo() + "/" + std::string(message->Get(MessageField::Tags)) + "/" +
               std::to_string(message->record.priority);
    }

    std::mutex mutex; // Guards the next two.
    std::vector<std::string> filtered;
    int announced = 0;
};
INSTANTIATE_TEST_SUITE_P(Servers, ImapOldMail, ::testing::Values("dovecot", "cyrus"),
                         [](const auto& each) { return each.param; });

TEST_P(ImapOldMail, MeetsNoRulesWhereverAnotherProgramPutsIt) {
    // Subscribing to a folder is no arrival.
    Other("create('Old'); add('Old', 'o1', 'o2', flags='(\\\\Answered)')");
    EXPECT_EQ(Synced(Mailbox("Box")), "");
    EXPECT_EQ(Synced(*FindImapFolder(engine->Tree(), "Old")), "o1:A o2:A");
    EXPECT_EQ(Filtered(), "");

    Other("add('INBOX', 'a')");
    EXPECT_EQ(Filtered(), "a");
    ASSERT_TRUE(Set(Inbox(), "a", {.priority = 2, .tags = "Work", .memo = "Call Bob"}).AllDone());
    const int before = announced;

    Other(
        "ok(imap.select('INBOX')); ok(imap.copy('1', 'Box')); store('INBOX', 'a', '+FLAGS', "
        "'(\\\\Deleted)'); "
        "ok(imap.expunge())");
    TMailFolder& box = *FindImapFolder(engine->Tree(), "Box");
    EXPECT_EQ(Synced(box), "a:");
    EXPECT_EQ(Filtered(), "a");
    EXPECT_EQ(NotesIn(box), "Call Bob/Work/2");

    // What the message bases no longer know is not new either.
    ASSERT_EQ(engine->Run(FolderJob::kCompress, Inbox()).problems, 0u);
    Other("ok(imap.rename('Box', 'Box2')); ok(imap.subscribe('Box2'))");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    TMailFolder& renamed = *FindImapFolder(engine->Tree(), "Box2");
    EXPECT_EQ(Synced(renamed), "a:");
    EXPECT_EQ(NotesIn(renamed), "Call Bob/Work/2");

    Restart();
    Other("ok(imap.select('Box2')); ok(imap.copy('1', 'INBOX'))");
    EXPECT_EQ(Filtered(), "a");
    EXPECT_EQ(announced, before);

    // The server may file new mail anywhere.
    Other("add('Box2', 'n')");
    EXPECT_EQ(Synced(*FindImapFolder(engine->Tree(), "Box2")), "a: n:");
    EXPECT_EQ(Filtered(), "a n");
}

TEST_P(ImapOldMail, MeetsNoRulesWhenAnotherProgramUploadsIt) {
    test.clock.Set(std::chrono::sys_seconds(std::chrono::seconds(std::time(nullptr) + 3600)));
    const auto upload = [this](const std::string& mailbox, const std::string& subject, int days) {
        const std::string date = std::to_string(std::time(nullptr) - 86400 * days);
        Other("ok(imap.append('" + mailbox + "', None, imaplib.Time2Internaldate(" + date + "), text('" +
              subject + "')))");
    };
    TMailFolder& box = Mailbox("Box");
    upload("INBOX", "a", 30);
    EXPECT_EQ(Filtered(), "a");
    // While the program was off, new mail may have waited for long.
    upload("INBOX", "b", 20);
    upload("INBOX", "c", 0);
    EXPECT_EQ(Filtered(), "a b c");
    upload("INBOX", "late", 3);
    upload("INBOX", "old", 400);
    EXPECT_EQ(Filtered(), "a b c late");
    // An import makes new folders and fills them slowly.
    EXPECT_EQ(Synced(box), "");
    for (const int days : {900, 700}) {
        upload("Box", "o" + std::to_string(days), days);
        EXPECT_TRUE(engine->Sync(box));
    }
    EXPECT_EQ(Filtered(), "a b c late");

    Restart();
    upload("INBOX", "older", 500);
    upload("INBOX", "d", 0);
    EXPECT_EQ(Filtered(), "a b c late d");
}

TEST_P(ImapOldMail, ChangesFollowAMessageThatAnotherProgramIsMoving) {
    TMailFolder& box = Mailbox("Box");
    TMailFolder& last = Mailbox("Last");
    Other("add('INBOX', 'a')");
    EXPECT_EQ(Filtered(), "a");
    ASSERT_TRUE(Set(Inbox(), "a", {.tags = "Old"}).AllDone());
    ASSERT_EQ(Synced(box), "");
    ASSERT_EQ(Synced(last), "");
    const auto move = [&](const std::string& from, const std::string& to) {
        GoOffline();
        Other("ok(imap.select('" + from + "')); ok(imap.copy('1', '" + to + "')); store('" + from +
              "', 'a', '+FLAGS', '(\\\\Deleted)'); ok(imap.expunge())");
    };

    // The new folder is listed first. The user changes the message before the old one is.
    move("INBOX", "Last");
    Other("add('Last', 'n')");
    std::string listed;
    engine->transfer.received = [&](const auto&) {
        const std::lock_guard lock(mutex);
        if (!listed.empty()) return;
        listed = Local(Inbox()) + " " + Local(last);
        EXPECT_TRUE(
            engine->service->Locate(*Inbox().Handle())
                .mirror->Change(
                    Find(Inbox()),
                    {.setFlags = MessageFlag::Flagged, .priority = 2, .tags = "Work", .memo = "Call Bob"}));
    };
    EXPECT_TRUE(engine->Sync(last));
    EXPECT_EQ(Synced(Inbox()), "");
    EXPECT_EQ(listed, "a: a: n:");
    EXPECT_TRUE(Eventually([&] { return OnServer("Last") == "a:F n:"; })) << OnServer("Last");
    EXPECT_EQ(Synced(last), "a:F n:");
    EXPECT_EQ(NotesIn(last, "a"), "Call Bob/Work/2");

    // The old folder is listed first.
    move("Last", "Box");
    ASSERT_TRUE(Set(last, "a", {.clearFlags = MessageFlag::Flagged, .memo = "Call Eve"}).AllDone());
    EXPECT_EQ(Synced(last), "n:");
    EXPECT_TRUE(engine->Sync(box));
    EXPECT_EQ(NotesIn(box), "Call Eve/Work/2");
    EXPECT_TRUE(Eventually([&] { return OnServer("Box") == "a:"; })) << OnServer("Box");

    // A copy that was there before the move is another message.
    Other("ok(imap.select('Box')); ok(imap.copy('1', 'Last'))");
    EXPECT_EQ(Synced(last), "a: n:");
    EXPECT_EQ(Synced(box), "a:");
    move("Box", "INBOX");
    // The latest memo counts, and the times of changes are stored in seconds.
    ASSERT_TRUE(Eventually([copied = std::time(nullptr)] { return std::time(nullptr) > copied; }));
    ASSERT_TRUE(Set(box, "a", {.setFlags = MessageFlag::Flagged, .memo = "Call Joe"}).AllDone());
    EXPECT_EQ(Synced(box), "");
    EXPECT_EQ(Synced(last), "a: n:");
    EXPECT_EQ(NotesIn(last, "a"), "Call Eve/Work/2");
    EXPECT_EQ(Synced(Inbox()), "a:F");
    EXPECT_EQ(NotesIn(Inbox()), "Call Joe/Work/2");
    EXPECT_TRUE(Eventually([&] { return OnServer("INBOX") == "a:F"; })) << OnServer("INBOX");
}

TEST_P(ImapOldMail, ChangesFollowAFolderThatAnotherProgramRenames) {
    TMailFolder& box = Mailbox("Box");
    Other("add('Box', 'a', 'b')");
    ASSERT_EQ(Synced(box), "a: b:");
    GoOffline();
    ASSERT_TRUE(Set(box, "a", {.setFlags = MessageFlag::Flagged | MessageFlag::Read}).AllDone());
    Other("ok(imap.rename('Box', 'Box2')); ok(imap.subscribe('Box2'))");
    EXPECT_FALSE(engine->Sync(box));
    ASSERT_TRUE(Eventually([&] { return FindImapFolder(engine->Tree(), "Box2") != nullptr; }));
    EXPECT_EQ(Synced(*FindImapFolder(engine->Tree(), "Box2")), "a:FS b:");
    EXPECT_TRUE(Eventually([&] { return OnServer("Box2") == "a:FS b:"; }));
}

TEST_P(ImapOldMail, AReplacedMailboxIsNotNewAfterAKill) {
    Other("add('INBOX', 'x'); create('Box')");
    TMailFolder& box = Mailbox("Box2");
    Other("add('Box2', 'a', 'b')");
    ASSERT_EQ(Synced(box), "a: b:");
    const std::string before = Filtered(); // Mail that came into a folder after its first listing is new.
    GoOffline();
    // The copies have other dates, as after a move to another server.
    Other(
        "ok(imap.delete('Box2')); create('Box2'); "
        "[ok(imap.append('Box2', None, imaplib.Time2Internaldate(1500000000 + i), text(s))) "
        "for i, s in enumerate('ab')]");
    link->CutWhenServerSends("ENVELOPE");
    Restart();
    EXPECT_EQ(Synced(*FindImapFolder(engine->Tree(), "Box2")), "a: b:");
    EXPECT_EQ(Filtered(), before);
}

TEST_P(ImapOldMail, IsNotNewAfterAMoveThatLeavesNoTimesOfArrival) {
    ASSERT_EQ(Synced(Mailbox("Box")), "");
    Other("add('Box', 'a', 'b')");
    ASSERT_EQ(Synced(*FindImapFolder(engine->Tree(), "Box")), "a: b:");
    const std::string before = Filtered();
    GoOffline();
    // What had been deleted may come back from a backup.
    const std::string now = std::to_string(std::time(nullptr) + 60);
    const auto upload = [&](const std::string& subjects) {
        Other("[ok(imap.append('Box', None, imaplib.Time2Internaldate(" + now + "), text(s))) for s in '" +
              subjects + "']");
    };
    Other("ok(imap.delete('Box')); create('Box')");
    upload("abc");
    TMailFolder& box = *FindImapFolder(engine->Tree(), "Box");
    EXPECT_EQ(Synced(box), "a: b: c:");
    EXPECT_EQ(Filtered(), before);

    // New mail can have an old date. Without the local copies, the UIDs still tell what is new.
    GoOffline();
    engine->Run(kClearCacheJob, box);
    upload("d");
    EXPECT_EQ(Synced(box), "a: b: c: d:");
    EXPECT_EQ(Filtered(), before + " d");
}

TEST_P(ImapOldMail, IsNotAnnouncedIfItsFolderIsOpenedDuringTheFirstListing) {
    using Listing = TImapGetFolderContentsTask;
    ASSERT_EQ(Synced(Inbox()), "");
    Other("create('Box'); add('Box', *(f'm{i}' for i in range(150)))");
    link->HoldWhenServerSends("m149");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_TRUE(Eventually([&] { return link->IsHolding(); }));
    const TMailFolder& box = *FindImapFolder(engine->Tree(), "Box");
    const ImapService::Place place = engine->service->Locate(*box.Handle());
    place.account->Add(std::make_shared<Listing>(*place.account, place.mirror, Listing::Reason::Opened),
                       ImapService::Trigger::Asked);
    link->Release();
    EXPECT_TRUE(Eventually([&] { return Find(box).size() == 150; }));
    Other("add('INBOX', 'n')");
    const auto count = [this] {
        const std::lock_guard lock(mutex);
        return announced;
    };
    EXPECT_TRUE(Eventually([&] { return count() > 0; }));
    EXPECT_EQ(count(), 1);
}

}
}
