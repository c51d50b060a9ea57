#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <set>

#include "store/actions/FolderJobs.h"
#include "store/actions/FolderMaintenance.h"
#include "store/actions/MailActions.h"
#include "support/TestContext.h"

namespace mailer {
namespace {

// A store with one account, whose main thread is the test's own.
struct Office {
    explicit Office(TestContext& test)
        : store(test.context),
          tags(test.files, test.folder.Path()),
          executor(test.mainQueue),
          actions(store, tags, executor) {
        EXPECT_TRUE(store.Load());
        if (store.Accounts().All().empty()) {
            EXPECT_TRUE(store.AddAccount("Ann"));
        }
        account = store.Accounts().All().front();
        inbox = store.FindFolder("\\\\Ann\\Inbox");
        trash = store.FindFolder("\\\\Ann\\Trash");
    }

    std::vector<MessageNumber> Fill(TMailFolder& folder, int count) {
        const auto action = std::make_shared<StoreAction>(folder.Handle());
        for (int i = 0; i < count; ++i)
            action->messages.push_back(NewMessage::FromBytes(
                "Date: Tue, 1 Nov 2005 10:11:12 +0000\r\nSubject: " + std::to_string(i) +
                "\r\nMessage-ID: <" + std::to_string(i) + "@x.org>\r\n\r\nText " + std::to_string(i) +
                "\r\n"));
        actions.Run(action)->Wait();
        EXPECT_EQ(action->Result().FirstProblem(), "");
        return action->Result().copies;
    }
    const ActionResult& Do(const MailActions::Action& action) {
        actions.Run(action)->Wait();
        return action->Result();
    }
    static std::multiset<std::string> Subjects(TMailFolder& folder) {
        std::multiset<std::string> subjects;
        EXPECT_TRUE(folder.Handle()->OpenBase()->ForEach({}, [&](const MessageRow& row) {
            subjects.insert(std::string(row.Text(MessageField::RawSubject)));
            return true;
        }));
        return subjects;
    }

    MailStore store;
    TTagManager tags;
    TaskExecutor executor;
    MailActions actions;
    Ref<TUser> account;
    TMailFolder *inbox, *trash;
};

TEST(MailActions, DeletingMovesToTheTrashAndSaysWhatHappenedToEach) {
    TestContext test;
    Office office(test);
    auto numbers = office.Fill(*office.inbox, 3);
    numbers.push_back(999);
    const auto action = office.actions.CreateMsgDeleteAction(*office.inbox, numbers);
    ASSERT_TRUE(action);
    const ActionResult& result = office.Do(*action);
    EXPECT_EQ(result.done.size(), 3u);
    EXPECT_EQ(result.copies.size(), 3u);
    ASSERT_EQ(result.refused.size(), 1u);
    EXPECT_EQ(result.refused[0].number, 999);
    EXPECT_TRUE(Office::Subjects(*office.inbox).empty());
    EXPECT_EQ(Office::Subjects(*office.trash).size(), 3u);

    // Deleted in the trash, they are marked, and parked ones stay.
    MessageValues park;
    park.setFlags = MessageFlag::Parked;
    office.Do(office.actions.SetValues(*office.trash, {result.copies.data(), 1}, park));
    const ActionResult& gone = office.Do(*office.actions.CreateMsgDeleteAction(*office.trash, result.copies));
    EXPECT_EQ(gone.done.size(), 2u);
    EXPECT_EQ(gone.refused.size(), 1u);
    EXPECT_EQ(Office::Subjects(*office.trash).size(), 1u);
}

TEST(MailActions, TagsAreAddedToWhatEachMessageHas) {
    TestContext test;
    Office office(test);
    const auto numbers = office.Fill(*office.inbox, 2);
    using Change = MailActions::TagChange;
    office.Do(office.actions.ChangeTags(*office.inbox, {numbers.data(), 1}, Change::Add, "old"));
    office.Do(office.actions.ChangeTags(*office.inbox, numbers, Change::Add, "\"to do\""));
    const auto tagsOf = [&](MessageNumber number) {
        return std::string(
            (*office.inbox->Handle()->OpenBase()->GetMessage(number))->Get(MessageField::Tags));
    };
    EXPECT_EQ(tagsOf(numbers[0]), "old; \"to do\"");
    office.Do(office.actions.ChangeTags(*office.inbox, numbers, Change::Remove, "OLD"));
    EXPECT_EQ(tagsOf(numbers[0]), tagsOf(numbers[1]));
    office.Do(office.actions.ChangeTags(*office.inbox, numbers, Change::RemoveAll));
    EXPECT_EQ(tagsOf(numbers[1]), "");
}

TEST(MailActions, StoringThatFailsKeepsTheSourceFile) {
    TestContext test;
    Office office(test);
    const auto file = test.folder / "draft.eml";
    for (const bool works : {false, true}) {
        std::ofstream(file) << "Subject: x\r\n\r\n";
        const auto action = std::make_shared<StoreAction>(office.inbox->Handle());
        action->messages.push_back(NewMessage::FromBytes(works ? "Subject: x\r\n\r\n" : ""));
        action->sourceFiles.push_back(file);
        office.actions.Run(action)->Wait();
        EXPECT_EQ(action->Result().whole.has_value(), !works);
        EXPECT_EQ(std::filesystem::exists(file), !works);
    }
}

TEST(MailActions, NamesFindTheFirstRegistrationForTheFoldersKindAndAliasesFollow) {
    TestContext test;
    Office office(test);
    int made = 0;
    const auto factory = [&](int which) {
        return [&, which](std::string_view name, TMailFolder& folder) -> MailActions::Action {
            made = which;
            return std::make_shared<SetValuesAction>(std::string(name), folder.Handle());
        };
    };
    office.actions.RegisterMailAction("load", 0, factory(1));
    office.actions.RegisterMailAction("load", 0, factory(2));
    EXPECT_TRUE(office.inbox->CreateAction("Reply.ALL"));
    EXPECT_EQ(made, 1);
    EXPECT_FALSE(office.inbox->CreateAction("no.such.action"));
    const MessageRef messages[] = {
        {office.trash->Number(), 1}, {office.inbox->Number(), 1}, {office.trash->Number(), 2}, {12345, 1}};
    const auto actions = office.actions.CreateFolderActionsForMessages("flag", messages);
    ASSERT_EQ(actions.size(), 2u);
    EXPECT_EQ(actions[0]->MessageCount(), 2u);
}

TEST(FolderJobs, ReportWhatReallyHappened) {
    TestContext test;
    Office office(test);
    FolderJobs jobs(office.store, office.actions);
    const auto run = [&](const char* name, TMailFolder* folder, const FolderJobSettings& settings = {}) {
        const auto actions = jobs.CreateFolderActions(name, {folder}, false, settings);
        EXPECT_EQ(actions.size(), 1u) << name;
        FolderJobResult result;
        jobs.Run(actions, [&](const FolderJobResult& all) { result = all; })->Wait();
        test.mainQueue.Drain();
        return result;
    };
    office.Fill(*office.inbox, 3);
    office.Fill(*office.inbox, 2); // the same two again
    EXPECT_EQ(run("undupe", office.inbox).removed, 2u);
    const auto found = run("search.replied", office.inbox, {.messageId = "<1@x.org>"});
    ASSERT_TRUE(found.found);
    EXPECT_EQ(found.found->folder, office.inbox->Number());
    run("mark.all.read", office.inbox);
    EXPECT_EQ(office.inbox->Handle()->GetCounts(), (FolderCounts{3, 0}));

    // Parked messages stay where they are, and only what is gone for good makes room.
    const auto numbers = FindMessagesToEmpty(*office.inbox->Handle());
    MessageValues park;
    park.setFlags = MessageFlag::Parked;
    office.Do(office.actions.SetValues(*office.inbox, {numbers->data(), 1}, park));
    EXPECT_EQ(run("empty", office.inbox).removed, 2u);
    EXPECT_EQ(office.inbox->Handle()->GetCounts().total, 1);
    const auto emptied = run("empty.compress", office.trash);
    EXPECT_EQ(emptied.removed, 4u); // the duplicates too
    EXPECT_GT(emptied.bytesGained, 0);
    EXPECT_EQ(run("check.integrity", office.inbox).problems, 0u);
    EXPECT_TRUE(jobs.CreateFolderActions("no.such.job", {}, true).empty());
}

TEST(MailActions, AMoveEndedByForceLosesNothing) {
    TestContext test;
    constexpr int kMessages = 300;
    {
        Office office(test);
        office.Fill(*office.inbox, kMessages);
        office.store.Close();
    }
    for (int round = 0; round < 12; ++round) {
        const pid_t child = ::fork();
        ASSERT_GE(child, 0);
        if (child == 0) {
            // To and fro, until the parent ends it.
            Office office(test);
            for (TMailFolder *from = office.inbox, *to = office.trash;; std::swap(from, to)) {
                std::vector<MessageNumber> numbers;
                (void)static_cast<bool>(from->Handle()->OpenBase()->ForEach({}, [&](const MessageRow& row) {
                    numbers.push_back(row.Record().number);
                    return true;
                }));
                CopyOptions move;
                move.move = true;
                office.Do(office.actions.CreateMsgCopyAction(*from, *to, numbers, move));
            }
        }
        ::usleep(static_cast<useconds_t>(20'000 + round * 7'001));
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        Office office(test);
        std::set<std::string> found;
        for (TMailFolder* folder : {office.inbox, office.trash})
            for (const std::string& subject : Office::Subjects(*folder)) found.insert(subject);
        ASSERT_EQ(found.size(), static_cast<std::size_t>(kMessages)) << "round " << round;
    }
}

}
}
