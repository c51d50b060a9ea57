#include <gtest/gtest.h>

#include "core/Log.h"
#include "message/rfc822/HeaderDate.h"
#include "store/actions/FolderJobs.h"
#include "store/folders/PurgeGuard.h"
#include "store/msgbase/FilingTimes.h"
#include "support/TestStore.h"

namespace mailer {
namespace {

using Numbers = std::vector<MessageNumber>;

struct FolderMaintenance : TestStore {
    MessageNumber Store(TMailFolder& folder, const NewMessage& message, std::chrono::sys_seconds filed) {
        const MessageNumber number = *folder.Handle()->OpenBase()->AddMessage(message);
        const std::pair<MessageNumber, std::uint32_t> time(number, ToStoredSeconds(filed));
        EXPECT_TRUE(SetFilingTimes(test.files, folder.Handle()->BaseFile(), nullptr, {&time, 1}));
        return number;
    }
};

TEST_F(FolderMaintenance, CountingDuplicatesCreatesNoTrash) {
    FolderTree& common = store.Folders(store.Root());
    store.Root().Set(AccountProperty::AltDeletePurge, false);
    TMailFolder* work = *common.Add(common.Root(), "Work");
    TTagManager tags(test.files, test.context.dataFolder);
    TaskExecutor executor(test.mainQueue);
    MailActions actions(store, tags, executor);
    FolderJobs jobs(store, actions);
    for (const bool onlyCounts : {true, false}) {
        EXPECT_TRUE(jobs.CreateFolderActions(FolderJob::kUndupe, {work}, false, {.onlyCounts = onlyCounts}));
        EXPECT_EQ(common.Trash() == nullptr, onlyCounts);
    }
}

TEST_F(FolderMaintenance, TheServerDeletesOnlyWhatIsNoLongerHere) {
    ann->Set(AccountProperty::DeleteTrashFromServer, true);
    // The first large message has been fetched whole, and of the second one only the notice is here.
    ASSERT_TRUE(ann->Retrieved().Add(
        {"         20450 m1", "             0 m2", "         20450 m2", "             0 m3"}));
    TTagManager tags(test.files, test.context.dataFolder);
    TaskExecutor executor(test.mainQueue);
    MailActions actions(store, tags, executor);
    FolderJobs jobs(store, actions);
    const auto receive = [&](TMailFolder& folder, const std::string& serverId) {
        // Without a date of their own, two equal messages could get different ones.
        NewMessage message = NewMessage::FromBytes("Date: Mon, 1 Jun 2026 12:00:00 +0000\r\nMessage-ID: <" +
                                                   serverId + "@x>\r\n\r\nx\r\n");
        message.serverId = serverId;
        return *folder.Handle()->OpenBase()->AddMessage(message);
    };
    TMailFolder &inbox = *Folders().Inbox(), &trash = *Folders().Trash();
    receive(inbox, "m1");
    receive(inbox, "m1");
    const auto undupe = jobs.CreateFolderActions(FolderJob::kUndupe, {&inbox}, false);
    jobs.Run(*undupe)->Wait();
    EXPECT_EQ(inbox.Handle()->OpenBase()->GetCounters()->live, 1);
    EXPECT_EQ(ann->DeleteFromServer().All(), std::vector<std::string>());

    const auto change = [&](TMailFolder& folder, MessageNumber number, const MessageValues& values) {
        actions.Run(actions.SetValues(folder, {&number, 1}, values))->Wait();
        return ann->DeleteFromServer().All();
    };
    const MessageValues destroy{.setFlags = MessageFlag::Deleted}, undo{.clearFlags = MessageFlag::Deleted};
    const std::vector<std::string> none, last{"m3"};
    EXPECT_EQ(change(trash, receive(trash, "m2 notice"), destroy), none);
    const MessageNumber notice = receive(trash, "m3 notice");
    EXPECT_EQ(change(trash, notice, destroy), last);
    EXPECT_EQ(change(trash, notice, undo), none);
    EXPECT_EQ(change(trash, notice, destroy), last);
    // The user drags it out of the Trash.
    actions.Run(actions.CreateMsgCopyAction(trash, inbox, {&notice, 1}, {.move = true, .values = undo}))
        ->Wait();
    EXPECT_EQ(ann->DeleteFromServer().All(), none);

    // This wants only received mail deleted, not a message that was never fetched.
    ann->Set(AccountProperty::DeleteFromServer, true);
    const MessageNumber another = receive(trash, "m3 notice"), whole = receive(trash, "m4");
    EXPECT_EQ(change(trash, another, destroy), last);
    EXPECT_EQ(change(trash, another, undo), none);
    EXPECT_EQ(change(trash, whole, destroy), std::vector<std::string>{"m4"});
    EXPECT_EQ(change(trash, whole, undo), std::vector<std::string>{"m4"});
}

TEST_F(FolderMaintenance, PurgingSparesWhatItMust) {
    TMailFolder& folder = *Folders().Inbox();
    const auto now = test.clock.NowSeconds();
    int uid = 100; // A server folder is listed newest first.
    const auto file = [&](int daysAgo, std::uint32_t flags, std::optional<int> filedDaysAgo = {}) {
        NewMessage message = NewMessage::FromBytes("Subject: x\r\n\r\nx\r\n");
        message.serverId = std::to_string(uid--);
        message.flags = flags;
        message.received = now - std::chrono::days(daysAgo);
        return Store(folder, message, now - std::chrono::days(filedDaysAgo.value_or(daysAgo)));
    };
    const MessageNumber parked = file(90, MessageFlag::Read | MessageFlag::Parked), unread = file(80, 0),
                        old = file(70, MessageFlag::Read), recent = file(3, MessageFlag::Read),
                        last = file(1, MessageFlag::Read);
    const struct {
        PurgeLimits limits;
        Numbers purged;
    } cases[] = {
        {{}, {}},
        {{.keepDays = 30}, {old}},
        {{.keepDays = 30, .unreadToo = true}, {unread, old}},
        {{.keepMessages = 3}, {}}, // The two oldest are spared, and no newer one goes instead.
        {{.keepMessages = 1}, {old, recent}},
        {{.keepDays = 30, .keepMessages = 1}, {old, recent}},
        {{.keepDays = 0, .keepMessages = 0, .unreadToo = true}, {}},
    };
    FolderBase base = folder.Handle()->OpenBase();
    for (const auto& c : cases)
        EXPECT_EQ(*SelectForPurge(base.base, c.limits, now), c.purged)
            << c.limits.keepDays.value_or(-1) << " " << c.limits.keepMessages.value_or(-1);
    (void)parked, (void)last;

    // Old mail that has come into the folder lately.
    const MessageNumber restored = file(60, MessageFlag::Read, 1), moved = file(25, MessageFlag::Read, 6);
    const struct {
        PurgeLimits limits;
        int daysLater;
        Numbers purged;
    } later[] = {
        {{.keepMessages = 2}, 0, {old}},
        {{.keepMessages = 2, .order = PurgeOrder::ByArrival}, 0, {old, recent, last}},
        {{.keepMessages = 5, .order = PurgeOrder::ByArrival, .isOnServer = true}, 0, {restored, moved}},
        {{.keepDays = 20}, 0, {old, moved}},
        {{.keepDays = 20, .order = PurgeOrder::ByArrival}, 0, {old}},
        {{.keepDays = 20}, 20, {old, recent, last, restored, moved}},
        {{.keepDays = 20, .order = PurgeOrder::ByArrival}, 15, {old, moved}},
    };
    for (const auto& c : later)
        EXPECT_EQ(*SelectForPurge(base.base, c.limits, now + std::chrono::days(c.daysLater)), c.purged)
            << &c - later;
}

TEST_F(FolderMaintenance, OnlyTheUserPurgesMostOfAFolderWithNewLimits) {
    TMailFolder& folder = *Folders().Inbox();
    TMailFolder& trash = *Folders().Trash();
    const auto receive = [&](int count, std::chrono::days ago = {}, TMailFolder* target = nullptr) {
        NewMessage message = NewMessage::FromBytes("Subject: x\r\n\r\nx\r\n");
        message.flags = MessageFlag::Read;
        message.received = test.clock.NowSeconds() - ago;
        for (int i = 0; i < count; ++i) Store(target ? *target : folder, message, test.clock.NowSeconds());
    };
    receive(20);
    folder.Set(FolderProperty::KeepMessages, true); // with a limit of 0
    TTagManager tags(test.files, test.context.dataFolder);
    TaskExecutor executor(test.mainQueue);
    MailActions actions(store, tags, executor);
    FolderJobs jobs(store, actions);
    std::string question;
    const auto purge = [&](bool byUser, TMailFolder* purged = nullptr) {
        FolderJobSettings settings{.deleteHow = MailActions::DeleteHow::MarkOnly};
        if (byUser)
            settings.confirmPurge = [&](const std::string&, std::size_t purged, std::size_t all) {
                question = std::to_string(purged) + " of " + std::to_string(all);
                return true;
            };
        std::size_t removed = 0;
        const auto run = jobs.Run(
            *jobs.CreateFolderActions(FolderJob::kPurge, {purged ? purged : &folder}, false, settings),
            [&](const FolderJobResult& result) { removed = result.removed; });
        run->Wait();
        test.mainQueue.Drain();
        return removed;
    };
    EXPECT_EQ(purge(false), 0u);

    folder.Set(FolderProperty::KeepDays, true);
    folder.Set(FolderProperty::MaxDays, 365);
    test.clock.Advance(std::chrono::days(3650)); // The computer's clock is wrong.
    EXPECT_EQ(purge(false), 0u);
    TakeNotices();
    ReportNotPurged(*ann);
    EXPECT_EQ(TakeNotices().size(), 1u);
    EXPECT_EQ(purge(true), 20u);
    EXPECT_EQ(question, "20 of 20");

    // The user has been away.
    receive(20);
    test.clock.Advance(std::chrono::days(400));
    EXPECT_EQ(purge(false), 20u);
    receive(20);
    folder.Set(FolderProperty::MaxDays, 36);
    test.clock.Advance(std::chrono::days(40));
    EXPECT_EQ(purge(false), 0u);
    EXPECT_EQ(purge(true), 20u);

    // More new mail than the folder keeps is no surprise, but an import is.
    folder.Set(FolderProperty::MaxMessages, 5);
    receive(5);
    EXPECT_EQ(purge(false), 0u);
    receive(30);
    EXPECT_EQ(purge(false), 30u);
    test.clock.Advance(std::chrono::days(1));
    receive(30, std::chrono::days(300));
    EXPECT_EQ(purge(false), 0u);

    // It is one as well when it has been in the folder for as long as new mail is kept, whether the folder
    // had limits before or not.
    folder.Set(FolderProperty::KeepMessages, false);
    for (const bool areKnown : {false, true}) {
        if (areKnown) receive(30, std::chrono::days(300));
        EXPECT_EQ(purge(false), 0u);
        EXPECT_EQ(purge(true), 0u);
        test.clock.Advance(std::chrono::days(37));
        EXPECT_EQ(purge(false), 0u) << areKnown;
        EXPECT_GE(purge(true), 30u) << areKnown;
    }

    // What the user has deleted may go, even if the program has not been closed since.
    trash.Set(FolderProperty::KeepDays, true);
    trash.Set(FolderProperty::MaxDays, 30);
    EXPECT_EQ(purge(false, &trash), 0u);
    receive(20, std::chrono::days(300), &trash);
    test.clock.Advance(std::chrono::days(31));
    EXPECT_EQ(purge(false, &trash), 20u);

    // Too much deleted mail stays for some days, because it may have been a mistake.
    trash.Set(FolderProperty::KeepDays, false);
    trash.Set(FolderProperty::KeepMessages, true);
    trash.Set(FolderProperty::MaxMessages, 5);
    EXPECT_EQ(purge(false, &trash), 0u);
    receive(20, std::chrono::days(300), &trash);
    EXPECT_EQ(purge(false, &trash), 0u);
    test.clock.Advance(std::chrono::days(4));
    EXPECT_EQ(purge(false, &trash), 15u);

    // Below the Trash, the days count from the deletion as well.
    TMailFolder& below = **Folders().Add(trash, "Old");
    below.Set(FolderProperty::KeepDays, true);
    below.Set(FolderProperty::MaxDays, 30);
    EXPECT_EQ(purge(false, &below), 0u);
    receive(20, std::chrono::days(300), &below);
    EXPECT_EQ(purge(false, &below), 0u);
    test.clock.Advance(std::chrono::days(31));
    EXPECT_EQ(purge(false, &below), 20u);
    receive(20, std::chrono::days(300), &below);
    test.clock.Advance(std::chrono::days(31));
    below.Set(FolderProperty::WhenDeleted, std::int64_t{0}); // Older versions did not note it.
    EXPECT_EQ(purge(false, &below), 0u);
    test.clock.Advance(std::chrono::days(31));
    EXPECT_EQ(purge(false, &below), 20u);

    // An import that is held back does not go because its folder has just been deleted, or was for a while.
    for (const bool byAge : {false, true}) {
        TMailFolder* projects = *Folders().Add(Folders().Root(), byAge ? "Old projects" : "Projects");
        projects->Set(byAge ? FolderProperty::KeepDays : FolderProperty::KeepMessages, true);
        projects->Set(byAge ? FolderProperty::MaxDays : FolderProperty::MaxMessages, 5);
        EXPECT_EQ(purge(false, projects), 0u);
        receive(20, std::chrono::days(300), projects);
        projects = *Folders().Move(*projects, trash);
        EXPECT_EQ(purge(false, projects), 0u) << byAge;
        projects = *Folders().Move(*projects, Folders().Root());
        test.clock.Advance(std::chrono::days(6));
        EXPECT_EQ(purge(false, projects), 0u) << byAge;
        projects = *Folders().Move(*projects, trash);
        test.clock.Advance(std::chrono::days(2));
        EXPECT_EQ(purge(false, projects), 0u) << byAge;
        test.clock.Advance(std::chrono::days(4));
        EXPECT_EQ(purge(false, projects), byAge ? 20u : 15u) << byAge;
    }

    // A few messages never surprise, but the user has just brought them back with their folder.
    TMailFolder* few = *Folders().Add(Folders().Root(), "Few");
    few->Set(FolderProperty::KeepDays, true);
    few->Set(FolderProperty::MaxDays, 5);
    receive(5, std::chrono::days(300), few);
    few = *Folders().Move(*few, trash);
    test.clock.Advance(std::chrono::days(6));
    few = *Folders().Move(*few, Folders().Root());
    EXPECT_EQ(purge(false, few), 0u);
    test.clock.Advance(std::chrono::days(6));
    EXPECT_EQ(purge(false, few), 5u);
    // Server folders can be missing for a moment. That must not keep their mail for ever.
    receive(5, {}, few);
    for (int i = 0; i < 4; ++i) {
        test.clock.Advance(std::chrono::days(2));
        NoteReturn(*few);
    }
    EXPECT_EQ(purge(false, few), 5u);

    // Nor may it stay because the user has then been away. But what was too old when the folder came back
    // stays: it may have been brought back for that. So does an import into an empty folder.
    enum class Event { Missing, MissingForAMoment, Deleted, Import };
    const struct {
        Event event;
        int before, after; // in days
        std::size_t purged;
    } absences[] = {{Event::Missing, 1, 8, 20},
                    {Event::Missing, 8, 0, 0},
                    {Event::MissingForAMoment, 8, 0, 20},
                    {Event::Deleted, 1, 8, 20},
                    {Event::Import, 1, 8, 0}};
    for (const auto& c : absences) {
        TMailFolder* lists = *Folders().Add(Folders().Root(), "Lists " + std::to_string(&c - absences));
        lists->Set(FolderProperty::KeepDays, true);
        lists->Set(FolderProperty::MaxDays, 7);
        EXPECT_EQ(purge(false, lists), 0u);
        receive(20, std::chrono::days(c.event == Event::Import), lists);
        if (c.event != Event::Import) {
            EXPECT_EQ(purge(false, lists), 0u);
        }
        test.clock.Advance(std::chrono::days(c.before));
        if (c.event == Event::Missing) NoteReturn(*lists);
        if (c.event == Event::MissingForAMoment)
            NoteReturn(*lists, test.clock.NowSeconds() - std::chrono::hours(1));
        if (c.event == Event::Deleted)
            lists = *Folders().Move(**Folders().Move(*lists, trash), Folders().Root());
        test.clock.Advance(std::chrono::days(c.after));
        EXPECT_EQ(purge(false, lists), c.purged) << &c - absences;
    }

    // New mail is no surprise either if the folder is missing at the first look in the morning.
    TMailFolder* alerts = *Folders().Add(Folders().Root(), "Alerts");
    alerts->Set(FolderProperty::KeepMessages, true);
    alerts->Set(FolderProperty::MaxMessages, 5);
    EXPECT_EQ(purge(false, alerts), 0u);
    receive(25, {}, alerts);
    test.clock.Advance(std::chrono::hours(12));
    NoteReturn(*alerts);
    EXPECT_EQ(purge(false, alerts), 20u);

    // An import does not go because the user has chosen another Trash since.
    TMailFolder* projects = *Folders().Add(Folders().Root(), "Import");
    projects->Set(FolderProperty::KeepDays, true);
    projects->Set(FolderProperty::MaxDays, 5);
    EXPECT_EQ(purge(false, projects), 0u);
    receive(20, std::chrono::days(300), projects);
    test.clock.Advance(std::chrono::days(6));
    projects = *Folders().Move(*projects, trash);
    EXPECT_EQ(purge(false, projects), 0u);
    trash.Set(FolderProperty::Name, "Old Trash");
    ASSERT_TRUE(trash.Save());
    test.clock.Advance(std::chrono::days(6));
    EXPECT_EQ(purge(false, projects), 0u);
}

TEST_F(FolderMaintenance, MailThatArrivesDuringTheQuestionIsLeftAlone) {
    TMailFolder& folder = *Folders().Inbox();
    TTagManager tags(test.files, test.context.dataFolder);
    TaskExecutor executor(test.mainQueue);
    MailActions actions(store, tags, executor);
    FolderJobs jobs(store, actions);
    const auto receive = [&] {
        return *folder.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: x\r\n\r\nx\r\n"));
    };
    const MessageNumber known = receive();
    const NewestMessages newest = jobs.NoteNewest(folder, false);
    newest.wait();
    const MessageNumber late = receive();
    for (const std::string_view job : {FolderJob::kMarkAllRead, FolderJob::kEmpty}) {
        jobs.Run(*jobs.CreateFolderActions(job, {&folder}, false, {.newest = newest}))->Wait();
        const auto isDone = [&](MessageNumber number) {
            const auto record = folder.Handle()->OpenBase()->GetRecord(number);
            return !record || !record->Live() || (job == FolderJob::kMarkAllRead && !record->Unread());
        };
        EXPECT_TRUE(isDone(known)) << job;
        EXPECT_FALSE(isDone(late)) << job;
    }
}

TEST_F(FolderMaintenance, AWrongClockIsNotTrustedAtTheNextExitEither) {
    using namespace std::chrono_literals;
    const std::chrono::days tenYears(3650), day(1);
    const struct {
        std::chrono::seconds passed;
        bool isFarAhead;
    } exits[] = {{0h, false},     {day, false},       {tenYears, true}, {1h, true},
                 {2 * day, true}, {-tenYears, false}, {day, false},     {70 * day, true},
                 {day, true},     {3 * day, false},   {day, false}};
    for (const auto& exit : exits) {
        test.clock.Advance(exit.passed);
        EXPECT_EQ(IsClockFarAhead(store), exit.isFarAhead) << &exit - exits;
        NoteEndOfRun(store);
    }
}

TEST_F(FolderMaintenance, OnlyEqualMessagesAreDuplicates) {
    struct Mail {
        const char* id;
        const char* to;
        const char* body;
        std::uint32_t flags;
        const char* serverId = "";
        const char* subject = "s";
    };
    const std::uint32_t kRead = MessageFlag::Read, kParked = MessageFlag::Parked;
    const struct {
        const char* what;
        std::vector<Mail> mails;
        DuplicateRules rules;
        std::vector<int> duplicates; // places in the folder
    } cases[] = {
        {"one id",
         {{"<1@x>", "a@x", "one", 0}, {"<1@x>", "a@x", "one", 0}, {"<2@x>", "a@x", "one", 0}},
         {},
         {1}},
        {"an id used again",
         {{"<1@x>", "a@x", "one", 0}, {"<1@x>", "a@x", "two", 0}, {"<1@x>", "a@x", "two", 0}},
         {},
         {2}},
        {"no text, other subject",
         {{"<1@x>", "a@x", "", 0, "", "Yes"},
          {"<1@x>", "a@x", "", 0, "", "No"},
          {"<1@x>", "a@x", "", 0, "", "yes"}},
         {},
         {2}},
        {"no id, other text", {{"", "a@x", "one", 0}, {"", "a@x", "two", 0}, {"", "a@x", "one", 0}}, {}, {2}},
        {"the read one stays", {{"<1@x>", "a@x", "one", 0}, {"<1@x>", "a@x", "one", kRead}}, {}, {0}},
        {"parked ones stay",
         {{"<1@x>", "a@x", "one", kParked}, {"<1@x>", "a@x", "one", kParked}, {"<1@x>", "a@x", "one", kRead}},
         {},
         {2}},
        {"to others",
         {{"<1@x>", "a@x", "one", 0}, {"<2@x>", "b@x", "one", 0}},
         {.ignoreMessageId = true},
         {}},
        {"to whomever",
         {{"<1@x>", "a@x", "one", 0}, {"<2@x>", "b@x", "one", 0}},
         DuplicateRules::FromCommandLine(std::vector<std::string>{"/dedupIgnoreToMsgId"}),
         {1}},
        {"the server has one of them once",
         {{"<1@x>", "a@x", "one", 0, "7"},
          {"<1@x>", "a@x", "one", 0, "7"},
          {"<1@x>", "a@x", "one", 0},
          {"<1@x>", "a@x", "one", 0, "8"}},
         {.onServer = true},
         {3}},
    };
    for (const auto& c : cases) {
        TMailFolder& folder = Folder(c.what);
        Numbers numbers, expected;
        for (const Mail& mail : c.mails) {
            NewMessage message = NewMessage::FromBytes(
                "From: z@x\r\nDate: Tue, 5 May 2026 10:00:00 +0000\r\nSubject: " + std::string(mail.subject) +
                "\r\nTo: " + mail.to + (*mail.id ? "\r\nMessage-ID: " : "") + mail.id + "\r\n\r\n" +
                mail.body);
            message.flags = mail.flags;
            message.serverId = mail.serverId;
            numbers.push_back(*folder.Handle()->OpenBase()->AddMessage(message));
        }
        for (const int place : c.duplicates) expected.push_back(numbers[static_cast<std::size_t>(place)]);
        FolderBase base = folder.Handle()->OpenBase();
        EXPECT_EQ(*SelectDuplicates(base.base, c.rules), expected) << c.what;
    }
}

}
}
