/*
 * Checks the services around the mail store: folder lists and links, maintenance, headers, mail
 * checks, history, external programs and sounds. The tests that need a store share a fixture that
 * loads one and adds an account; the others build their own values. Changes to folders travel
 * through a queue that the test has to drain itself before it looks at the outcome. Where another
 * thread does the work, the test waits for it before comparing.
 */
#include <gtest/gtest.h>

#include "core/Log.h"
#include "store/accounts/TestContext.h"
#include "store/services/AccountChoice.h"
#include "store/services/ExternalProcess.h"
#include "store/services/FolderIdList.h"
#include "store/services/FolderLinks.h"
#include "store/services/FolderMaintenance.h"
#include "store/services/HeaderMaker.h"
#include "store/services/LetterGroups.h"
#include "store/services/MailCheckers.h"
#include "store/services/Reminders.h"
#include "store/services/SmimeCapabilities.h"
#include "store/services/Sounds.h"
#include "store/services/ViewHistory.h"

namespace mailer {
namespace {

using Strings = std::vector<std::string>;
using Numbers = std::vector<MessageNumber>;

// The store is built from test.context, so test has to stay declared before it: members are made
// in this order and destroyed in the reverse one. The account can only be added once Load has
// succeeded.
struct Services : testing::Test {
    TestContext test;
    MailStore store{test.context};
    Ref<TUser> ann;
    void SetUp() override {
        ASSERT_TRUE(store.Load());
        ann = *store.AddAccount("Ann");
    }
    FolderTree& Folders() { return store.Folders(*ann); }
    TMailFolder& Folder(std::string_view path) { return **store.MakeFolder(path, *ann); }
};

// The first path holds a comma, a slash and a colon, so the written list has to survive such
// characters within a path. Adding that folder twice must leave one entry, hence the size of 2.
TEST_F(Services, FolderListsFindFoldersAgain) {
    TMailFolder& odd = Folder("a,b/c:d\\Below");
    TMailFolder& plain = Folder("Plain");
    TFolderIDList list;
    list.Add(odd);
    list.Add(plain);
    list.Add(odd);
    const std::string text = list.GetText(store);
    EXPECT_EQ(TFolderIDList(store, text).GetFolders(store).size(), 2u);
    EXPECT_EQ(TFolderIDList(store, text).GetText(store), text);

    // By its path when the ids belong to a folder that is gone.
    ASSERT_TRUE(Folders().Remove(odd));
    EXPECT_EQ(TFolderIDList(store, text).GetFolders(store), std::vector{&plain});
    // A new folder at the old path is found through the same text as before.
    TMailFolder& again = Folder("a,b/c:d\\Below");
    EXPECT_EQ(TFolderIDList(store, text).GetFolders(store).size(), 2u);

    // The parent alone does not contain the folder below it until includeSubfolders is set; the
    // list of folders then gives the parent first.
    TFolderIDList above;
    above.Add(*again.Parent());
    EXPECT_FALSE(above.Contains(again));
    above.includeSubfolders = true;
    EXPECT_TRUE(above.Contains(again));
    EXPECT_EQ(above.GetFoldersAndBelow(store), (std::vector{again.Parent(), &again}));
    // Text that holds no usable entry must give an empty list rather than a failure.
    for (const char* nonsense : {"", ",", "x:y:z", "0:5", "-1:-2:\\\\Ann\\Plain", ":::,,/"})
        EXPECT_TRUE(TFolderIDList(store, nonsense).empty()) << nonsense;
}

TEST_F(Services, PurgingSparesWhatItMust) {
    TMailFolder& folder = *Folders().Inbox();
    const auto now = test.clock.NowSeconds();
    // Files a message that arrived the given number of days before now and returns its number. The
    // calls below run from the oldest to the newest, which is also the order of the expected
    // results.
    const auto file = [&](int daysAgo, std::uint32_t flags) {
        NewMessage message = NewMessage::FromBytes("Subject: x\r\n\r\nx\r\n");
        message.flags = flags;
        message.received = now - std::chrono::days(daysAgo);
        return *folder.Handle()->OpenBase()->AddMessage(message);
    };
    const MessageNumber parked = file(90, MessageFlag::Read | MessageFlag::Parked), unread = file(80, 0),
                        old = file(70, MessageFlag::Read), recent = file(3, MessageFlag::Read),
                        last = file(1, MessageFlag::Read);
    // With 30 days only the read message of 70 days goes, since the older two are parked and
    // unread. Keeping 3 of the 5 takes the first two that may go, old and recent. Keeping 0 still
    // leaves the parked one, and the unread one too unless unreadToo is set.
    const struct {
        PurgeLimits limits;
        Numbers purged;
    } cases[] = {
        {{}, {}},
        {{.keepDays = 30}, {old}},
        {{.keepDays = 30, .unreadToo = true}, {unread, old}},
        {{.keepMessages = 3}, {old, recent}},
        {{.keepDays = 30, .keepMessages = 0}, {old, recent, last}},
        {{.keepMessages = 0, .unreadToo = true}, {unread, old, recent, last}},
    };
    // A limit that isn't set shows as -1 in the message of a failure.
    for (const auto& c : cases)
        EXPECT_EQ(*FindMessagesToPurge(*folder.Handle(), c.limits, now), c.purged)
            << c.limits.keepDays.value_or(-1) << " " << c.limits.keepMessages.value_or(-1);
    EXPECT_EQ(*FindMessagesToEmpty(*folder.Handle()), (Numbers{unread, old, recent, last}));
    EXPECT_EQ(*FindUnreadMessages(*folder.Handle()), Numbers{unread});
    // One message is unread, so there is work to do, and an action that can't start must be
    // reported as an error rather than as a count.
    EXPECT_EQ(MarkAllRead(folder).error().kind, ErrorKind::Refused); // nobody serves the action
    (void)parked;
}

// Sender, date and subject are the same in all mails, so only the id, the recipient, the text and
// the flags decide. Each case gets a folder of its own, named after it, and lists the places of
// the expected duplicates counted from 0. Without an id, the first and third mail match by their
// text while the second stays. Two parked mails both stay, and the read one after them is the
// duplicate.
TEST_F(Services, OnlyEqualMessagesAreDuplicates) {
    struct Mail {
        const char* id;
        const char* to;
        const char* body;
        std::uint32_t flags;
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
         {.ignoreRecipients = true},
         {1}},
    };
    for (const auto& c : cases) {
        TMailFolder& folder = Folder(c.what);
        Numbers numbers, expected;
        for (const Mail& mail : c.mails) {
            // An empty id leaves the whole Message-ID field out instead of writing it without a
            // value.
            NewMessage message = NewMessage::FromBytes(
                "From: z@x\r\nDate: Tue, 5 May 2026 10:00:00 +0000\r\nSubject: s\r\nTo: " +
                std::string(mail.to) + (*mail.id ? "\r\nMessage-ID: " : "") + mail.id + "\r\n\r\n" +
                mail.body);
            message.flags = mail.flags;
            numbers.push_back(*folder.Handle()->OpenBase()->AddMessage(message));
        }
        // Turns places into the numbers that the folder gave its messages, so the test needs no
        // assumption about how these are assigned.
        for (const int place : c.duplicates) expected.push_back(numbers[static_cast<std::size_t>(place)]);
        EXPECT_EQ(*FindDuplicates(*folder.Handle(), c.rules), expected) << c.what;
    }
}

TEST_F(Services, CrowdedLettersAreDivided) {
    TMailFolder& names = Folder("Names");
    // Flattens the groups into lines of name and count, each group followed by its parts.
    const auto picture = [&] {
        Strings lines;
        for (const FolderGroup& group : GroupByLetters(names.Subfolders())) {
            lines.push_back(group.name + " " + std::to_string(group.folders.size()));
            for (const FolderGroup& part : group.parts)
                lines.push_back(part.name + " " + std::to_string(part.folders.size()));
        }
        return lines;
    };
    // Makes 101 names under A. They divide into 50 and 51, as a single one left over joins the
    // part before it, and the letter itself then holds 0. A name that begins with a digit goes to
    // Other.
    for (int i = 100; i < 201; ++i) Folder("Names\\ann" + std::to_string(i) + " x");
    Folder("Names\\Zoe");
    Folder("Names\\7up");
    EXPECT_EQ(picture(), (Strings{"A 0", "ann100 - ann149 50", "ann150 - ann200 51", "Z 1", "Other 1"}));
    Folder("Names\\ann201");
    EXPECT_EQ(picture()[3], "ann200 - ann201 2");
}

TEST_F(Services, AccountsWithoutAServerAreNotChecked) {
    struct Handler : TProtocolHandler {
        using TProtocolHandler::TProtocolHandler;
        bool CheckMail(bool) override { return true; }
        void DispatchOnServer(bool) override {}
    };
    // Counts the questions and answers each with Ok, so the test can tell whether the user was
    // bothered.
    struct : UserPrompts {
        int asked = 0;
        Answer Ask(const Prompt&, bool&) override { return ++asked, Answer::Ok; }
    } prompts;
    MailCheckers checkers(prompts);
    EXPECT_FALSE(checkers.CheckMail(*ann, true));
    // Both protocols get a handler, so the outcome does not depend on which of them the new
    // account uses.
    for (const MailProtocol protocol : {MailProtocol::Pop3, MailProtocol::Imap})
        checkers.Register(protocol, [](Ref<TUser> account) { return std::make_unique<Handler>(account); });
    EXPECT_FALSE(checkers.CheckMail(*ann, true));
    // The two refused checks together asked just once.
    EXPECT_EQ(prompts.asked, 1);
    ann->Set(AccountProperty::MailServer, "pop.example.org");
    EXPECT_TRUE(checkers.CheckMail(*ann, true));
    // A running backup holds the check back although handler and server are both there.
    ann->SetBackupRunning(true);
    EXPECT_FALSE(checkers.CheckMail(*ann, true));
}

// Line breaks within the organization and the subject must not begin fields of their own. The
// empty address for the confirmation stands for the account's own, and the last of the two
// references becomes In-Reply-To.
TEST_F(Services, HeadersHoldNoForeignLines) {
    ann->Set(AccountProperty::FromAddress, "ann@example.org");
    TMsgHeaderMaker maker(*ann, test.clock);
    maker.AddOriginator({.from = "Ann <ann@example.org>", .organization = "Büro\r\nBcc: eve@example.org"});
    const std::string id = maker.AddMessageID();
    EXPECT_EQ(maker.AddMessageID(), id);
    maker.AddRecipients(
        {.to = "Bob <bob@example.org>", .subject = "Hi\nX-Evil: 1", .references = "<1@x> <2@x>"});
    maker.AddConfirmationRequests("", false, true);
    const std::string header = maker.Take();
    // The domain of the id comes from the account's From address set above.
    EXPECT_TRUE(id.ends_with("@example.org>")) << id;
    for (const char* line :
         {"\r\nFrom: Ann <ann@example.org>\r\n", "\r\nTo: Bob <bob@example.org>\r\n",
          "\r\nIn-Reply-To: <2@x>\r\n", "\r\nDisposition-Notification-To: ann@example.org\r\n"})
        EXPECT_NE(header.find(line), std::string::npos) << line << header;
    // Looking for a bare line feed before the name finds a field after either kind of line end.
    for (const char* line : {"\nBcc:", "\nX-Evil:"})
        EXPECT_EQ(header.find(line), std::string::npos) << header;
}

TEST_F(Services, DependentFoldersLoadAgainWhenTheirSourceWasWrittenAnew) {
    const std::uint32_t source = Folder("Source").Number(), view = Folder("View").Number(),
                        other = Folder("Other").Number();
    FolderLinks links(store);
    links.Link(source, view);
    // Gives the other folder the links that the view has, so both now depend on the source.
    links.CopyLinks(other, view);
    EXPECT_EQ(links.GetDependents(source), (std::vector{view, other}));
    ASSERT_TRUE(Folders().Remove(Folder("Other")));
    // The removal has to be worked off before the watcher starts, or its changes could mix with
    // those expected below.
    test.mainQueue.Drain();
    std::vector<std::uint32_t> again;
    const auto watcher = store.Changes().Watch([&](const FolderChange& change) {
        if (change.messages.everything) again.push_back(change.folder);
    });
    store.Changes().Tell({.folder = source, .messages = {.everything = true}});
    // Handling one change can queue another, so this goes on until a round finds nothing to do.
    // The view follows its source, and the removed folder must not appear.
    while (test.mainQueue.Drain() != 0) {
    }
    EXPECT_EQ(again, (std::vector{source, view}));
}

TEST(ViewHistory, MovesAndForgetsTheOldest) {
    TMsgViewHistory history;
    const auto view = [&](MessageNumber number) {
        history.AddViewed(TMailMessage(1, {.number = number}, {}));
    };
    // Adds one more than the history holds, so number 1 drops out and 2 becomes the oldest.
    for (MessageNumber number = 1; number <= 101; ++number) view(number);
    EXPECT_EQ(history.Messages().size(), 100u);
    EXPECT_FALSE(history.CanMove(1));
    // Two steps back from 101.
    EXPECT_EQ(history.Move(-2)->record.number, 99);
    view(99); // the same again: the way forward stays
    EXPECT_TRUE(history.CanMove(2));
    // Number 50 is in the history already and must not take a second place: the size stays at 100,
    // and 2 is still the oldest. A move far beyond the start ends there.
    view(50);
    EXPECT_EQ(history.Messages().size(), 100u);
    EXPECT_EQ(history.Move(-1000)->record.number, 2);
}

TEST(ExternalProcess, LeavesNoFileBehind) {
    std::filesystem::path file;
    {
        auto folder = *platform::PrivateFolder::Make("external");
        // The path has to be taken before the folder is moved into the object.
        file = folder.Path() / "message.txt";
        std::ofstream(file) << "text";
        // The file's path follows the arguments, and the shell makes the first word after the
        // command its $0. The command thus appends a line to the file, and "text" becomes
        // "textmore" with a line end.
        TExternalProc editor("/bin/sh", {"-c", "echo more >> \"$0\""}, std::move(folder), file);
        while (!editor.HasEnded()) std::this_thread::yield();
        std::ifstream changed(file);
        EXPECT_EQ(std::string(std::istreambuf_iterator<char>(changed), {}), "textmore\n");
    }
    // The object went out of scope above and took the private folder with it, not just the file.
    EXPECT_FALSE(std::filesystem::exists(file.parent_path()));
}

TEST(Sounds, UnimportantOnesGiveWay) {
    const TestFolder folder;
    // The files may be empty, but they must exist, because a sound without a file is dropped
    // before it reaches the player.
    for (const char* name : {"One", "Two", "Three"})
        std::ofstream(folder / (std::string(name) + ".wav")) << "";
    std::mutex mutex; // guards what was played
    std::condition_variable changed;
    Strings played;
    bool finish = false;
    {
        // The player blocks until finish is set, which keeps the first sound playing while the
        // others are asked for.
        EventSounds sounds(folder.Path(), [&](const std::filesystem::path& file, std::stop_token) {
            std::unique_lock lock(mutex);
            played.push_back(file.stem());
            changed.notify_all();
            changed.wait(lock, [&] { return finish; });
        });
        sounds.Play("One");
        std::unique_lock lock(mutex);
        // Without this wait the first sound might still be queued when the next ones come.
        changed.wait(lock, [&] { return played.size() == 1; });
        // Dropped, as another sound is playing. The next name is refused because it is no plain
        // file name, and only the last one is queued.
        sounds.Play("Two");
        sounds.Play("../Three", EventSounds::Importance::MustPlay);
        sounds.Play("Three", EventSounds::Importance::MustPlay);
        finish = true;
        changed.notify_all();
        // The lock is released before the sounds are destroyed, being declared after them, so the
        // player can still take the mutex to finish.
        changed.wait(lock, [&] { return played.size() == 2; });
    }
    EXPECT_EQ(played, (Strings{"One", "Three"}));
}

// An empty range allows any time, and the last minute belongs to the range: 17:30 is inside, 17:31
// is not.
TEST(Sounds, TimeRangesReachOverMidnight) {
    const struct {
        const char* range;
        int hour, minute;
        bool inside;
    } cases[] = {{"", 3, 0, true},
                 {"08:00-17:30", 17, 30, true},
                 {"08:00-17:30", 17, 31, false},
                 {"22:30-06:15", 23, 0, true},
                 {"22:30-06:15", 6, 15, true},
                 {"22:30-06:15", 12, 0, false}};
    for (const auto& c : cases)
        EXPECT_EQ(IsInTimeRange(c.range, std::chrono::minutes(c.hour * 60 + c.minute)), c.inside)
            << c.range << c.hour;
}

TEST(SmimeCapabilities, AListCutAnywhereGivesItsWholeEntries) {
    // A field of 300 bytes has a length that does not fit into one byte, and the second entry has
    // an empty field.
    const std::vector<TSCEmailCrAPI> list{{"ann@example.org", 3, std::string(300, 'k'), "x"},
                                          {"bob@example.org", 0, "", "y"}};
    const std::string bytes = PackSmimeCapabilities(list);
    EXPECT_EQ(UnpackSmimeCapabilities(bytes), list);
    for (std::size_t size = 0; size < bytes.size(); ++size) {
        const auto read = UnpackSmimeCapabilities(std::string_view(bytes).substr(0, size));
        // Must hold before the comparison, which would otherwise read past the end of the list.
        ASSERT_LE(read.size(), list.size());
        EXPECT_TRUE(std::equal(read.begin(), read.end(), list.begin())) << size;
    }
}

// Compares the order of the default reminders as well as their wording.
TEST(Reminders, SayWhenInPlainWords) {
    Strings captions;
    for (const TMessageReminder& reminder : DefaultReminders()) captions.push_back(reminder.GetCaption());
    EXPECT_EQ(captions, (Strings{"Tomorrow", "Next week", "Next month", "Next week, reminding every 1 days",
                                 "Next month, reminding every 1 weeks"}));
}

}
}
