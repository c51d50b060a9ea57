/*
 * Runs mail actions and folder jobs on stores kept in a test folder and checks what they report
 * against what the folders then hold. A test builds an Office over a TestContext, fills folders,
 * runs an action, waits for it and compares its ActionResult with the records in the base. Folder
 * jobs need one step more: their report reaches the test through the main queue, which must be
 * drained after the wait. The stored data outlives an Office, so a second one on the same
 * TestContext finds what the first left behind, and the crash tests are built on this.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <set>

#include "message/text/Url.h"
#include "store/accounts/ReceivedList.h"
#include "store/actions/FolderJobs.h"
#include "store/actions/MailActions.h"
#include "store/folders/DeletedBases.h"
#include "store/folders/TemporaryFolder.h"
#include "support/TestContext.h"
#include "support/WaitUntil.h"

namespace mailer {
namespace {

// A store with one account, whose main thread is the test's own.
struct Office {
    // The actions get references to the store, the tags and the executor, so these three must be
    // built before them. Members are built in the order of their declaration, whatever order is
    // written here.
    explicit Office(TestContext& test)
        : store(test.context),
          tags(test.files, test.folder.Path()),
          executor(test.mainQueue),
          actions(store, tags, executor) {
        EXPECT_TRUE(store.Load());
        // A TestContext that was used before already has the account. Adding it again would give
        // the crash tests a second one.
        if (store.Accounts().All().empty()) {
            EXPECT_TRUE(store.AddAccount("Ann"));
        }
        account = store.Accounts().All().front();
        inbox = store.FindFolder("\\\\Ann\\Inbox");
        trash = store.FindFolder("\\\\Ann\\Trash");
    }

    // Stores messages with the subjects "0", "1" and so on, and returns their new numbers in that
    // order. The subject and the Message-ID depend only on the index, so a second call for the
    // same folder makes duplicates on purpose.
    std::vector<MessageNumber> Fill(TMailFolder& folder, int count) {
        const auto action = actions.CreateStoreAction(folder.Handle());
        for (int i = 0; i < count; ++i)
            action->messages.push_back(NewMessage::FromBytes(
                "Date: Tue, 1 Nov 2005 10:11:12 +0000\r\nSubject: " + std::to_string(i) +
                "\r\nMessage-ID: <" + std::to_string(i) + "@x.org>\r\n\r\nText " + std::to_string(i) +
                "\r\n"));
        actions.Run(action)->Wait();
        EXPECT_EQ(action->Result().FirstProblem(), "");
        return action->Result().copies;
    }
    // The reference points into the action. If the action is a temporary, use the result within
    // the same statement or copy it; to keep the reference, keep the action in a variable.
    const ActionResult& Do(const MailActions::Action& action) {
        actions.Run(action)->Wait();
        return action->Result();
    }
    // Lists the messages that are not marked as deleted. A multiset keeps equal subjects apart, so
    // a message that exists twice is noticed.
    static std::multiset<std::string> Subjects(TMailFolder& folder) {
        std::multiset<std::string> subjects;
        EXPECT_TRUE(folder.Handle()->OpenBase()->ForEach({}, [&](const MessageRow& row) {
            subjects.insert(std::string(row.Text(MessageField::RawSubject)));
            return true;
        }));
        return subjects;
    }

    // Keep this order: `actions` refers to the three members above it, and as the last one it is
    // also destroyed first.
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
    // No message has this number. It must come back as refused, since it is no longer there, and
    // not as failed.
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
    // Only the first of the three copies is parked, so the deletion below can do two and must
    // refuse one.
    office.Do(office.actions.SetValues(*office.trash, {result.copies.data(), 1}, park));
    // This result is copied because its action is a temporary that ends with the statement.
    const ActionResult gone = office.Do(*office.actions.CreateMsgDeleteAction(*office.trash, result.copies));
    EXPECT_EQ(gone.done.size(), 2u);
    EXPECT_EQ(gone.refused.size(), 1u);
    EXPECT_EQ(Office::Subjects(*office.trash).size(), 1u);
}

TEST(MailActions, TagsAreAddedToWhatEachMessageHas) {
    TestContext test;
    Office office(test);
    const auto numbers = office.Fill(*office.inbox, 2);
    using Change = MailActions::TagChange;
    // Only the first message gets this tag. The next change goes to both and must extend the list
    // of the first without giving "old" to the second.
    office.Do(office.actions.ChangeTags(*office.inbox, {numbers.data(), 1}, Change::Add, "old"));
    office.Do(office.actions.ChangeTags(*office.inbox, numbers, Change::Add, "\"to do\""));
    // Opens the base anew for each question, so the answer is what was stored and not what an
    // action had in memory.
    const auto tagsOf = [&](MessageNumber number) {
        return std::string(
            (*office.inbox->Handle()->OpenBase()->GetMessage(number))->Get(MessageField::Tags));
    };
    // New tags go to the end after "; ", and a tag with a space keeps its quotation marks.
    EXPECT_EQ(tagsOf(numbers[0]), "old; \"to do\"");
    // The case differs from the stored "old" and the tag must still be found. The second message
    // never had it, so both are left with "to do" alone.
    office.Do(office.actions.ChangeTags(*office.inbox, numbers, Change::Remove, "OLD"));
    EXPECT_EQ(tagsOf(numbers[0]), tagsOf(numbers[1]));
    office.Do(office.actions.ChangeTags(*office.inbox, numbers, Change::RemoveAll));
    EXPECT_EQ(tagsOf(numbers[1]), "");
}

TEST(MailActions, NamesFindTheFirstRegistrationForTheFoldersKind) {
    TestContext test;
    Office office(test);
    int made = 0;
    const auto factory = [&](int which) {
        // `which` is captured by value because the outer lambda has returned long before this one
        // is called. `made` is captured by reference and tells which factory was used.
        return [&, which](std::string_view name, const Ref<FolderHandle>& folder) -> MailActions::Action {
            made = which;
            return std::make_shared<SetValuesAction>(std::string(name), folder);
        };
    };
    // The first registration of this name is for another kind than the Inbox has and must be
    // passed over. Of the two local ones the earlier wins, so `made` becomes 1 and neither 3 nor
    // 2.
    office.actions.RegisterMailAction("new.Action", ActionKind::kImap, factory(3));
    office.actions.RegisterMailAction("new.Action", ActionKind::kLocal, factory(1));
    office.actions.RegisterMailAction("new.Action", ActionKind::kLocal, factory(2));
    // Names are compared without regard to case.
    EXPECT_TRUE(office.actions.CreateMessageAction("NEW.action", office.inbox->Handle()));
    EXPECT_EQ(made, 1);
    EXPECT_FALSE(office.actions.CreateMessageAction("no.such.action", office.inbox->Handle()));
}

TEST(FolderJobs, ReportWhatReallyHappened) {
    TestContext test;
    Office office(test);
    FolderJobs jobs(office.store, office.actions);
    // Runs one job on one folder and returns its report. The callback writes to the local
    // `result`, so the main queue must be drained before the function returns: Wait() covers only
    // the run itself.
    const auto run = [&](const char* name, TMailFolder* folder, const FolderJobSettings& settings = {}) {
        const auto actions = *jobs.CreateFolderActions(name, {folder}, false, settings);
        EXPECT_EQ(actions.size(), 1u) << name;
        FolderJobResult result;
        jobs.Run(actions, [&](const FolderJobResult& all) { result = all; })->Wait();
        test.mainQueue.Drain();
        return result;
    };
    office.Fill(*office.inbox, 3);
    office.Fill(*office.inbox, 2); // the same two again
    // The Inbox holds the subjects 0, 1, 2, 0, 1. Two are surplus, and three messages stay for the
    // steps below.
    EXPECT_EQ(run("undupe", office.inbox).removed, 2u);
    // Searches by Message-ID, here that of the message with the subject "1", and reports the
    // folder as its number.
    const auto found = run("search.replied", office.inbox, {.messageId = "<1@x.org>"});
    ASSERT_TRUE(found.found);
    EXPECT_EQ(found.found->folder, office.inbox->Number());
    run("mark.all.read", office.inbox);
    EXPECT_EQ(office.inbox->Handle()->GetCounts(), (FolderCounts{3, 0}));

    // Parked messages stay where they are, and only what is gone for good makes room.
    const MessageNumber first = 1;
    // In this new folder the first message stored has the number 1, and the removal of duplicates
    // has kept it.
    MessageValues park;
    park.setFlags = MessageFlag::Parked;
    office.Do(office.actions.SetValues(*office.inbox, {&first, 1}, park));
    // Three messages were left and one is parked, so two are removed. They go to the trash, where
    // the next job finds them.
    EXPECT_EQ(run("empty", office.inbox).removed, 2u);
    EXPECT_EQ(office.inbox->Handle()->GetCounts().total, 1);
    const auto emptied = run("empty.compress", office.trash);
    EXPECT_EQ(emptied.removed, 2u); // The alternative deletion only marked the duplicates.
    // Marking messages as deleted frees no space. The gain comes from the compression that this
    // job adds.
    EXPECT_GT(emptied.bytesGained, 0);
    EXPECT_EQ(run("check.integrity", office.inbox).problems, 0u);
    // An unknown job name is an error even when there is no folder to work on.
    EXPECT_FALSE(jobs.CreateFolderActions("no.such.job", {}, true));
}

// Also reads messages that are marked as deleted, for which Live() is false. The number must exist
// in the folder, because the results are used unchecked.
MessageRecord RecordOf(TMailFolder& folder, MessageNumber number) {
    return *folder.Handle()->OpenBase()->GetRecord(number);
}

// An action whose work the test supplies, in groups of two.
struct Scripted final : TMailMessageAction {
    using Work = std::function<Status(Scripted&, std::span<const MessageNumber>, ActionResult&)>;
    Scripted(const Ref<FolderHandle>& folder, Work itsWork)
        : TMailMessageAction("scripted", folder), work(std::move(itsWork)) {}
    // The expected numbers in the test of the result lists depend on this size: six messages are
    // processed as 1 and 2, 3 and 4, 5 and 6.
    std::size_t GroupSize() const override { return 2; }
    // Passes the action itself along, so that the supplied work can cancel it or look at its
    // values.
    Status Process(std::span<const MessageNumber> numbers, ActionResult& result) override {
        return work(*this, numbers, result);
    }
    Work work;
};

TEST(MailActions, ActionsOnAFolderRunInTheOrderOfTheirRequests) {
    TestContext test;
    Office office(test);
    // Four actions are requested for each message without waiting: flag it, unflag it, delete it,
    // delete it again. In another order a flagged message could reach the trash or a change could
    // come too late. The second deletion must find the message gone and not make another copy.
    const auto numbers = office.Fill(*office.inbox, 30);
    std::vector<std::shared_ptr<TaskRun>> runs;
    for (const MessageNumber& number : numbers) {
        // The span points into `numbers`, which is not changed and outlives the runs. That is why
        // the loop variable is a reference.
        const std::span one(&number, 1);
        runs.push_back(office.actions.Run(
            office.actions.SetValues(*office.inbox, one, {.setFlags = MessageFlag::Flagged})));
        runs.push_back(office.actions.Run(
            office.actions.SetValues(*office.inbox, one, {.clearFlags = MessageFlag::Flagged})));
        for (int twice = 0; twice < 2; ++twice)
            runs.push_back(office.actions.Run(*office.actions.CreateMsgDeleteAction(*office.inbox, one)));
    }
    for (const auto& run : runs) run->Wait();
    // The counters show both kinds of mistake: more than 30 live messages would mean copies made
    // twice, and a flagged one would mean that an action overtook another.
    const MessageCounters trash = *office.trash->Handle()->OpenBase()->GetCounters();
    EXPECT_EQ(trash.live, 30);
    EXPECT_EQ(trash.flagged, 0);
}

TEST(MailActions, EveryMessageEndsUpInExactlyOneList) {
    TestContext test;
    Office office(test);
    // In each case something happens to the group that begins with 3. An exception or a full disk
    // ends the action, so only 1 and 2 are done. After an ordinary error the messages of the group
    // are tried singly: 3 fails again, but 4, 5 and 6 succeed, which makes five. A cancelled
    // action still counts the group it was in, which makes four.
    const struct {
        const char* what;
        std::function<Status(Scripted&)> atThird;
        std::size_t done;
    } cases[] = {
        {"exception", [](Scripted&) -> Status { throw std::runtime_error("x"); }, 2},
        {"full disk", [](Scripted&) -> Status { return Error(ErrorKind::NoSpace, "full"); }, 2},
        {"one bad message", [](Scripted&) -> Status { return Error("bad"); }, 5},
        {"cancelled", [](Scripted& action) { return action.Cancel(), Status(); }, 4},
    };
    for (const auto& c : cases) {
        const auto action = std::make_shared<Scripted>(
            office.inbox->Handle(),
            [&](Scripted& self, std::span<const MessageNumber> numbers, ActionResult& result) {
                // The group is reported as done before the trouble starts. When the work then
                // throws or returns an error, this claim must not reach the final result.
                result.done.assign(numbers.begin(), numbers.end());
                return numbers.front() == 3 ? c.atThird(self) : Status();
            });
        // Unsorted and with 1 given twice. The action has to sort the numbers and drop the
        // repetition, or no group would begin with 3 and the sums would not come to six.
        action->AddMessages(std::vector<MessageNumber>{6, 5, 4, 3, 2, 1, 1});
        const ActionResult& result = office.Do(action);
        EXPECT_FALSE(result.AllDone()) << c.what;
        EXPECT_EQ(result.done.size(), c.done) << c.what;
        EXPECT_EQ(result.failed.size(), 6 - c.done) << c.what;
    }
    // After the shutdown an action can no longer run, but waiting for it must still end, and its
    // message must be listed as failed and not be missing.
    office.executor.Shutdown();
    const auto late = office.actions.SetValues(*office.inbox, std::vector<MessageNumber>{1}, {});
    EXPECT_EQ(office.Do(late).failed.size(), 1u);
}

TEST(MailActions, AFolderKindBringsItsOwnActions) {
    struct ServerFolder final : TMailFolder {
        // 77 is the class number under which the folder is registered below. The action kind alone
        // decides which registered actions it gets.
        ServerFolder() : TMailFolder(77) {}
        int GetActionKind() const override { return ActionKind::kImap; }
    };
    TestContext test;
    Office office(test);
    office.store.Creator().RegisterFolderClass(77, [] { return std::make_unique<ServerFolder>(); });
    TMailFolder& folder = **office.inbox->Tree().Add(*office.inbox, "Remote", 77);
    // These counts have nothing to do with the two messages stored next, and storing must not
    // replace them with counts of the local base.
    folder.Handle()->SetCounts({500, 7});
    const auto numbers = office.Fill(folder, 2);
    EXPECT_EQ(folder.GetCounts(), (FolderCounts{500, 7}));

    // SetValues is asked for a colour and a flag together. The colour is handed to the action
    // registered here for this kind of folder, with the wanted value in its `values`.
    office.actions.RegisterMailAction(
        "set.Color", ActionKind::kImap, [&](std::string_view, const Ref<FolderHandle>& handle) {
            return std::make_shared<Scripted>(handle, [&](Scripted& self, auto, ActionResult& result) {
                EXPECT_EQ(self.values.colour, 9);
                // Leaves out the second message and still returns success. What the work does not
                // report as done must end up as failed.
                result.done = {numbers[0]};
                return Status();
            });
        });
    const auto both = office.actions.SetValues(folder, numbers, {.setFlags = MessageFlag::Read, .colour = 9});
    EXPECT_EQ(office.Do(both).done, std::vector{numbers[0]});
    EXPECT_EQ(both->Result().failed.size(), 1u);
    EXPECT_FALSE(RecordOf(folder, numbers[0]).Unread());
    // The flag is set only for messages whose colour was accepted, so the second one stays unread.
    EXPECT_TRUE(RecordOf(folder, numbers[1]).Unread());
}

TEST(MailActions, AMoveRefusesParkedMessagesAndAProhibitedOutbox) {
    TestContext test;
    Office office(test);
    const auto numbers = office.Fill(*office.inbox, 2);
    // Parks the message with the subject "0". The later move must leave it in the Inbox and take
    // only "1".
    office.Do(
        office.actions.SetValues(*office.inbox, {numbers.data(), 1}, {.setFlags = MessageFlag::Parked}));
    office.actions.SetCopyToOutboxProhibited(true);
    const auto copy =
        office.actions.CreateMsgCopyAction(*office.inbox, *office.inbox->Tree().Outbox(), numbers, {});
    // The ban on copying to the outbox refuses both messages, the parked one and the other.
    EXPECT_EQ(office.Do(copy).refused.size(), 2u);
    const auto move =
        office.actions.CreateMsgCopyAction(*office.inbox, *office.trash, numbers, {.move = true});
    EXPECT_EQ(office.Do(move).refused.size(), 1u);
    EXPECT_EQ(Office::Subjects(*office.inbox), std::multiset<std::string>{"0"});
    EXPECT_EQ(Office::Subjects(*office.trash), std::multiset<std::string>{"1"});

    // Its original is now a deleted message, which is copied only to restore it.
    for (const std::uint32_t cleared : {0u, std::uint32_t{MessageFlag::Deleted}})
        office.Do(office.actions.CreateMsgCopyAction(*office.inbox, *office.trash, {&numbers[1], 1},
                                                     {.values = {.clearFlags = cleared}}));
    // The first pass clears nothing and must not copy the deleted message. The second clears the
    // Deleted flag and adds one copy to the one that was moved here.
    EXPECT_EQ(Office::Subjects(*office.trash), (std::multiset<std::string>{"1", "1"}));
}

TEST(MailActions, OnlyAWishToSendQueuesAMessage) {
    TestContext test;
    Office office(test);
    TMailFolder& outbox = *office.inbox->Tree().Outbox();
    // The outbox of a second account, so that copies between outboxes can be tested as well.
    TMailFolder& other = *office.store.Folders(**office.store.AddAccount("Bob")).Outbox();
    const auto stateOf = [](TMailFolder& folder, MessageNumber number) {
        return GetOutgoingState(RecordOf(folder, number));
    };
    // Stored, copied, moved and undeleted messages are drafts, whatever their flags were.
    const MessageNumber stored = office.Fill(outbox, 1).front();
    EXPECT_EQ(stateOf(outbox, stored), OutgoingState::Draft);
    const auto received = office.Fill(*office.inbox, 2);
    const MessageValues postponed{.setFlags = MessageFlag::Parked | MessageFlag::Delayed};
    office.Do(office.actions.SetValues(*office.inbox, {&received[0], 1}, postponed));
    // First copies the two messages and then moves them. One of them is parked, so the move needs
    // `force`. Even `unpark` must not turn the results into messages that are waiting to be sent.
    for (const bool move : {false, true}) {
        const auto copy = office.actions.CreateMsgCopyAction(*office.inbox, outbox, received,
                                                             {.move = move, .force = true, .unpark = true});
        EXPECT_EQ(office.Do(copy).copies.size(), 2u);
        for (const MessageNumber number : copy->Result().copies)
            EXPECT_EQ(stateOf(outbox, number), OutgoingState::Draft);
    }
    // Returns a copy, because the action exists only inside this function.
    const auto set = [&](MessageNumber number, const MessageValues& values) -> ActionResult {
        return office.Do(office.actions.SetValues(outbox, {&number, 1}, values));
    };
    set(stored, {.setFlags = MessageFlag::Deleted, .clearFlags = MessageFlag::Parked});
    set(stored, {.clearFlags = MessageFlag::Deleted | MessageFlag::Parked});
    EXPECT_EQ(stateOf(outbox, stored), OutgoingState::Draft);
    // Taking away the Parked flag would queue the draft, so a request for that alone is refused.
    EXPECT_EQ(set(stored, {.clearFlags = MessageFlag::Parked}).refused.size(), 1u);
    // Together with another change the request succeeds: the colour is set, and the message stays
    // a draft all the same.
    EXPECT_TRUE(set(stored, {.clearFlags = MessageFlag::Parked, .colour = 3}).AllDone());
    EXPECT_EQ(stateOf(outbox, stored), OutgoingState::Draft);

    // Release is the explicit wish to send. After it the message is queued, and an unrelated
    // change such as marking it read does not undo that.
    ASSERT_TRUE(office.Do(office.actions.Release(outbox.Handle(), {&stored, 1})).AllDone());
    EXPECT_EQ(stateOf(outbox, stored), OutgoingState::Queued);
    set(stored, {.setFlags = MessageFlag::Read});
    EXPECT_EQ(stateOf(outbox, stored), OutgoingState::Queued);
    const auto copyToBob = office.actions.CreateMsgCopyAction(outbox, other, {&stored, 1}, {});
    EXPECT_EQ(stateOf(other, office.Do(copyToBob).copies.front()), OutgoingState::Draft);
    const auto resend = office.actions.CreateMsgCopyAction(outbox, other, {&stored, 1}, {});
    // A copy of a queued message becomes a draft unless this is set before the action runs.
    resend->mayQueue = true;
    EXPECT_EQ(stateOf(other, office.Do(resend).copies.front()), OutgoingState::Queued);
}

TEST(MailActions, AMessageThatIsBeingSentStaysAsItIs) {
    using Holder = OutgoingClaim::Holder;
    TestContext test;
    Office office(test);
    TMailFolder& outbox = *office.inbox->Tree().Outbox();
    const MessageNumber number = office.Fill(outbox, 1).front();
    // The claim is exclusive: as long as it is held, nobody else can take the message, whoever
    // asks.
    OutgoingClaim claim = OutgoingClaim::Take(*outbox.Handle(), number, Holder::Sending);
    EXPECT_FALSE(OutgoingClaim::Take(*outbox.Handle(), number, Holder::Editor));
    const auto tryAll = [&] {
        std::size_t refused = 0;
        // The list creates the three actions before the first one runs, so a refusal must come
        // from the state found while running. `force` does not overrule a claim either.
        for (const auto& action :
             {office.actions.SetValues(outbox, {&number, 1}, {.setFlags = MessageFlag::Parked}),
              *office.actions.CreateMsgDeleteAction(outbox, {&number, 1}, MailActions::DeleteHow::MarkOnly,
                                                    true),
              office.actions.CreateMsgCopyAction(outbox, *office.inbox, {&number, 1},
                                                 {.move = true, .force = true})})
            refused += office.Do(action).refused.size();
        return refused;
    };
    EXPECT_EQ(tryAll(), 3u);
    bool isFree = false;
    // The callback must wait for the release and then run at once, as the two checks around
    // Release() show.
    OutgoingClaim::WhenFree(*outbox.Handle(), number, [&] { isFree = true; });
    EXPECT_FALSE(isFree);
    claim.Release();
    EXPECT_TRUE(isFree);
    // The first action parks the message and the second marks it as deleted, both with success.
    // The move then finds a deleted message and refuses it, which is the one refusal.
    EXPECT_EQ(tryAll(), 1u) << "the message can be changed and deleted again";
}

TEST(MailActions, AMoveStopsWhenItsTargetIsDeleted) {
    for (const bool wholeAccount : {true, false}) {
        TestContext test;
        Office office(test);
        const auto numbers = office.Fill(*office.inbox, 3);
        const Ref<TUser> bob = *office.store.AddAccount("Bob");
        TMailFolder& target = **office.store.MakeFolder("Box", *bob);
        // `target` must not be used once the folder is removed. The handle stays usable and shows
        // that the base takes no more messages.
        const Ref<FolderHandle> handle = target.Handle();
        // The action is created while the target still exists and is run only after its deletion.
        // The originals may go only when copies exist, so the three must stay in the Inbox.
        const auto move = office.actions.CreateMsgCopyAction(*office.inbox, target, numbers, {.move = true});
        ASSERT_TRUE(wholeAccount ? office.store.RemoveAccount(*bob, AccountList::Files::Delete)
                                 : target.Tree().Remove(target));
        EXPECT_EQ(office.Do(move).failed.size(), 3u);
        EXPECT_EQ(Office::Subjects(*office.inbox).size(), 3u);
        EXPECT_FALSE(handle->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: x\r\n\r\n")));
        EXPECT_FALSE(std::filesystem::exists(handle->BaseFile().parent_path()));
    }
}

TEST(MailActions, ValuesAreSet) {
    TestContext test;
    Office office(test);
    const auto numbers = office.Fill(*office.inbox, 2);
    office.Do(office.actions.SetValues(*office.inbox, numbers, {.extendedFlags = 0b0110}));
    office.Do(office.actions.SetValues(
        *office.inbox, numbers,
        {.charset = 5, .memo = "m", .setExtendedFlags = 0b1000, .clearExtendedFlags = 0b0010}));
    // The bits 0110 with 1000 set and 0010 cleared give 1100, so the bit that is not mentioned is
    // kept.
    EXPECT_EQ(RecordOf(*office.inbox, numbers[0]).extendedFlags, 0b1100u);
    // Setting a charset also records that it was chosen.
    EXPECT_TRUE(RecordOf(*office.inbox, numbers[0]).Is(MessageFlag::CharsetChosen));

    FolderBase base = office.inbox->Handle()->OpenBase();
    // The parent is given as a message. Its Message-ID, here that of the message with the subject
    // "0", becomes the In-Reply-To of the other one.
    office.Do(
        office.actions.SetParentMessage(base.folder, {&numbers[1], 1}, base->GetMessage(numbers[0])->get()));
    EXPECT_EQ((*base->GetMessage(numbers[1]))->Get(MessageField::InReplyTo), "<0@x.org>");
}

TEST(MailActions, WhatFollowsAStoreHappensOnlyAfterItSucceeded) {
    TestContext test;
    Office office(test);
    const auto numbers = office.Fill(*office.inbox, 2);
    std::atomic<int> replied = 0;
    // The handler may be called from another thread, hence the atomic counter.
    office.actions.SetRepliedHandler([&](auto&, auto those) { replied += static_cast<int>(those.size()); });
    const Ref<FolderHandle> inbox = office.inbox->Handle();
    // In the first round the message is empty and storing fails, so the original must stay
    // unmarked, the old version live and the handler uncalled. The second round stores a message,
    // and the same three things must happen.
    for (const bool works : {false, true}) {
        const auto store = office.actions.CreateStoreAction(inbox);
        store->messages.push_back(NewMessage::FromBytes(works ? "Subject: x\r\n\r\n" : ""));
        // The link names the original by its Message-ID without angle brackets, by its folder and
        // by what was done with it.
        TURLMsgID link;
        link.messageId = "0@x.org";
        link.folder = office.inbox->GetPath();
        link.action = "reply";
        store->origin = office.actions.FindOrigin(link.GetURL());
        store->replaces = {inbox, numbers[1]};
        // The list of messages is empty because their numbers are unknown before the store has
        // run. The follow-up gets the new numbers then.
        store->followUps.push_back(office.actions.SetValues(inbox, {}, {.colour = 3}));
        office.Do(store);
        office.Do(office.actions.SetValues(inbox, {}, {})); // It runs after the follow-ups.
        // The original is searched for, so its mark may come later.
        EXPECT_TRUE(WaitUntil([&] { return replied == static_cast<int>(works); }));
        EXPECT_EQ(RecordOf(*office.inbox, numbers[0]).Is(MessageFlag::Replied), works);
        EXPECT_EQ(RecordOf(*office.inbox, numbers[1]).Live(), !works);
        if (works) {
            EXPECT_EQ(RecordOf(*office.inbox, store->Result().copies[0]).colour, 3);
        }
    }
    // A change that was made to the version that has just been replaced.
    const auto late = office.actions.CreateStoreAction(inbox);
    late->messages.push_back(NewMessage::FromBytes("Subject: y\r\n\r\n"));
    late->replaces = {inbox, numbers[1]};
    // The old version was already deleted by the successful round. With this option the store
    // fails as a whole and adds nothing, so the late change does not bring the message back.
    late->refusesDeleted = true;
    office.Do(late);
    EXPECT_TRUE(late->Result().whole && late->Result().copies.empty());
}

// The servers of two accounts may number their messages alike.
TEST(MailActions, ServerIdsCountOnlyInTheAccountThatFetchedThem) {
    TestContext test;
    Office office(test);
    const Ref<TUser> bob = *office.store.AddAccount("Bob");
    for (const Ref<TUser>& each : {office.account, bob})
        each->Set(AccountProperty::DeleteTrashFromServer, true);
    // Puts a message into the base as if it had been fetched from the server of the account that
    // owns the folder.
    const auto fetch = [&](TMailFolder& folder, const std::string& id) {
        NewMessage message = NewMessage::FromBytes("Subject: " + id + "\r\n\r\n");
        message.serverId = id;
        return *folder.Handle()->OpenBase()->AddMessage(message);
    };
    const auto move = [&](TMailFolder& from, MessageNumber number, TMailFolder& to) {
        return office.Do(office.actions.CreateMsgCopyAction(from, to, {&number, 1}, {.move = true}))
            .copies.at(0);
    };
    // Marks a message as deleted, which for a message fetched by the same account also puts its
    // server id on the list for deletion.
    const auto destroy = [&](TMailFolder& folder, MessageNumber number) {
        EXPECT_TRUE(
            office.Do(office.actions.SetValues(folder, {&number, 1}, {.setFlags = MessageFlag::Deleted}))
                .AllDone());
    };
    TMailFolder& bobsInbox = *office.store.Folders(*bob).Inbox();
    // The id "1" comes from the first account. On Bob's list it could delete a different message
    // on his server.
    destroy(bobsInbox, move(*office.inbox, fetch(*office.inbox, "1"), bobsInbox));
    EXPECT_TRUE(bob->DeleteFromServer().All().empty());

    // The same with a whole folder, and with a message that is moved out of it.
    TMailFolder& club = **office.store.MakeFolder("Club", *office.account);
    // In the new folder these messages get the numbers 1, 2 and 3, which are used below.
    for (const char* id : {"2", "3", "5"}) fetch(club, id);
    // From here on use `moved`, the folder as it exists in the tree of the other account.
    TMailFolder& moved = **club.Tree().Move(club, bobsInbox);
    // Fetched after the folder has changed hands, so this id does belong to Bob, although it lies
    // among messages from the other account.
    const MessageNumber own = fetch(moved, "4");
    destroy(moved, 1);
    destroy(bobsInbox, move(moved, 2, bobsInbox));
    EXPECT_TRUE(bob->DeleteFromServer().All().empty());
    destroy(bobsInbox, move(moved, own, bobsInbox));
    EXPECT_EQ(bob->DeleteFromServer().All(), std::vector<std::string>{"4"});

    // The folder is deleted without its files, and found again.
    FolderTree& bobs = moved.Tree();
    ASSERT_TRUE(bobs.Remove(moved, FolderTree::Files::Keep));
    ASSERT_TRUE(bobs.RestoreLostFolders());
    // Number 3 has the id "5". Its origin must survive the loss and recovery of the folder, so
    // Bob's list still holds only "4".
    destroy(*bobs.FindByPath("Inbox\\Club"), 3);
    EXPECT_EQ(bob->DeleteFromServer().All(), std::vector<std::string>{"4"});
    EXPECT_TRUE(office.account->DeleteFromServer().All().empty());
}

TEST(MailActions, TheListOfReceivedMailTellsWhatTheUserHasDeleted) {
    TestContext test;
    Office office(test);
    ASSERT_TRUE(office.account->Retrieved().Add({"         20450 m1", "         20450 m2"}));
    // Returns the line for m1, or an empty string if there is none. The letter before the id is
    // what changes in this test: d after a deletion, u after it was undone, none at the start.
    const auto line = [&] {
        for (const ReceivedEntry& entry : ParseReceivedLines(*office.account->Retrieved().Text()))
            if (entry.uidl == "m1") return LineOf(entry);
        return std::string();
    };
    // Returns the number in the target folder, since a copied or moved message gets a new one
    // there.
    const auto transfer = [&](TMailFolder& from, MessageNumber number, TMailFolder& to, bool moves) {
        return office.Do(office.actions.CreateMsgCopyAction(from, to, {&number, 1}, {.move = moves}))
            .copies.at(0);
    };
    const auto change = [&](TMailFolder& folder, MessageNumber number, const MessageValues& values) {
        EXPECT_TRUE(office.Do(office.actions.SetValues(folder, {&number, 1}, values)).AllDone());
    };
    const MessageValues destroy{.setFlags = MessageFlag::Deleted}, undo{.clearFlags = MessageFlag::Deleted};
    TMailFolder &inbox = *office.inbox, &club = **office.store.MakeFolder("Club", *office.account),
                &trash = *office.store.Folders(*office.account).Trash(),
                &common = **office.store.MakeFolder("Common", office.store.Root());
    NewMessage message = NewMessage::FromBytes("Subject: m1\r\n\r\n");
    message.serverId = "m1";
    const MessageNumber first = *inbox.Handle()->OpenBase()->AddMessage(message);
    // The message now exists twice in the account, so it counts as deleted only when both are
    // gone.
    const MessageNumber copy = transfer(inbox, first, club, false);
    change(inbox, first, destroy);
    EXPECT_EQ(line(), "         20450 m1") << "the copy is left";
    change(club, copy, destroy);
    EXPECT_EQ(line(), "        20450d m1");
    change(club, copy, undo);
    EXPECT_EQ(line(), "        20450u m1");
    // Moving to the trash already counts as deletion.
    const MessageNumber thrownAway = transfer(club, copy, trash, true);
    EXPECT_EQ(line(), "        20450d m1");
    change(trash, thrownAway, destroy);
    change(trash, thrownAway, undo);
    // Undoing the mark inside the trash does not bring the message back to the user. Only moving
    // it out does, as the next step shows.
    EXPECT_EQ(line(), "        20450d m1");
    const MessageNumber back = transfer(trash, thrownAway, inbox, true);
    EXPECT_EQ(line(), "        20450u m1");
    // This folder belongs to no single account. After the move the entry keeps its last state,
    // whatever happens to the message there.
    change(common, transfer(inbox, back, common, true), destroy);
    EXPECT_EQ(line(), "        20450u m1") << "nobody can tell what became of it outside the account";
}

TEST(MailActions, AFolderIsDeletedWithItsMail) {
    TestContext test;
    Office office(test);
    ASSERT_TRUE(office.account->Retrieved().Add({"         20450 m1"}));
    const auto line = [&] { return LineOf(ParseReceivedLines(*office.account->Retrieved().Text()).back()); };
    TMailFolder &club = **office.store.MakeFolder("Club", *office.account),
                &below = **office.store.MakeFolder("Club\\Below", *office.account);
    NewMessage message = NewMessage::FromBytes("Subject: m1\r\n\r\n");
    message.serverId = "m1";
    const MessageNumber number = *club.Handle()->OpenBase()->AddMessage(message);
    office.Do(office.actions.CreateMsgCopyAction(club, below, {&number, 1}, {}));
    // The letter c appears while a second copy exists and goes away when the folder with that copy
    // is removed.
    EXPECT_EQ(line(), "        20450c m1");
    FolderTree& tree = club.Tree();
    // The files of a removed folder are dealt with later, and the list changes only then. Without
    // the wait the next check could read the old line.
    const auto remove = [&](TMailFolder& folder) {
        ASSERT_TRUE(tree.Remove(folder));
        AwaitDeletedBases();
    };
    remove(below);
    EXPECT_EQ(line(), "         20450 m1");
    ASSERT_TRUE(tree.Move(club, *tree.Trash()));
    EXPECT_EQ(line(), "         20450 m1") << "the folder may be moved out again";
    remove(club);
    EXPECT_EQ(line(), "        20450d m1");
}

TEST(MailActions, ATemporaryFolderTakesMessagesAndLeavesNoFiles) {
    TestContext test;
    Office office(test);
    auto folder = *TTmpMailFolder::Create(office.store, *office.account, "Attached", office.inbox);
    const auto numbers = office.Fill(*folder, 1);
    EXPECT_TRUE(office.Do(office.actions.CreateMsgCopyAction(*folder, *office.inbox, numbers, {})).AllDone());
    // The path and the number are taken now, because after the reset there is no folder left to
    // ask.
    const auto file = folder->Handle()->BaseFile();
    const std::uint32_t number = folder->Number();
    folder.reset();
    EXPECT_FALSE(std::filesystem::exists(file.parent_path()));
    EXPECT_FALSE(office.store.FindFolderByNumber(number));

    TUser& root = office.store.Root();
    folder = *TTmpMailFolder::Create(office.store, root, "Opened file");
    // The root has no trash. A temporary folder there must offer no target for deletions, and none
    // must be created for it.
    EXPECT_EQ(folder->GetDeleteTarget().folder, nullptr);
    EXPECT_EQ(office.store.Folders(root).Trash(), nullptr);

    folder = *TTmpMailFolder::Create(office.store, *office.account, "Attached", office.inbox);
    ASSERT_TRUE(office.store.RemoveAccount(*office.account, AccountList::Files::Delete));
    // The folder is still in use when its account goes. It is taken over by the root's tree, so
    // its owner does not hold a folder without a tree.
    EXPECT_EQ(&folder->Tree(), &office.store.Folders(office.store.Root()));
}

TEST(FolderJobs, AJobOnAFolderWithoutABaseRunsAndCanBeCancelled) {
    struct BaselessFolder final : TMailFolder {
        BaselessFolder() : TMailFolder(77) {}
        bool HasMessageBase() const override { return false; }
    };
    TestContext test;
    Office office(test);
    office.store.Creator().RegisterFolderClass(77, [] { return std::make_unique<BaselessFolder>(); });
    TMailFolder* const baseless = *office.inbox->Tree().Add(*office.inbox, "Baseless", 77);
    office.Fill(*office.inbox, 2);
    FolderJobs jobs(office.store, office.actions);
    std::atomic<bool> running = false;
    const Ref<FolderHandle> inbox = office.inbox->Handle();
    // The first function rates how well the registration fits a folder. Here it turns down folders
    // with a base, so the Inbox keeps the usual job and only the baseless folder gets this step.
    jobs.RegisterFolderAction(
        FolderJob::kMarkAllRead,
        {[](const TMailFolder& folder) { return folder.HasMessageBase() ? -1 : 100; },
         [&](TMailFolder&, const FolderJobSettings&) {
             return TMailFolderAction::Step{[&](TMailFolderAction& job, FolderHandle&) {
                 // The job already holds the Inbox's turn for a later step.
                 EXPECT_TRUE(job.RunAction(*office.actions.SetValues(inbox, std::vector{1}, {.colour = 1})));
                 running = true;
                 // Keeps the step busy until the cancellation arrives, so that the job is stopped
                 // between its two folders.
                 EXPECT_TRUE(WaitUntil([&] { return job.MustStop(); }));
                 return Status();
             }};
         }});
    FolderJobResult result;
    const auto run =
        jobs.Run(*jobs.CreateFolderActions(FolderJob::kMarkAllRead, {baseless, office.inbox}, false),
                 [&](const FolderJobResult& all) { result = all; });
    // Cancelling before the step has begun would test nothing, as the job could end without
    // running it.
    ASSERT_TRUE(WaitUntil([&] { return running.load(); }));
    run->Cancel();
    run->Wait();
    test.mainQueue.Drain();
    EXPECT_TRUE(result.stopped);
    // The Inbox was the second folder. Its step must not have run, so both messages are still
    // unread.
    EXPECT_EQ(office.inbox->GetCounts().unread, 2);
    EXPECT_EQ(office.Fill(*office.inbox, 1).size(), 1u); // The job has given up its turn.
}

TEST(MailActions, AKilledMoveLeavesEachMessageOnce) {
    TestContext test;
    std::multiset<std::string> expected;
    {
        // This Office must be gone before the fork: a child process gets only the thread that
        // forks, so an executor inherited from the parent would have no workers.
        Office office(test);
        office.Fill(*office.inbox, 300);
        expected = Office::Subjects(*office.inbox);
        office.store.Close();
    }
    // The delay before the kill grows from 20 ms in the first round to about 97 ms in the last, so
    // the moves are cut off at different points. Each round goes on with what the previous one
    // left.
    for (int round = 0; round < 12; ++round) {
        const pid_t child = ::fork();
        ASSERT_GE(child, 0);
        if (child == 0) {
            // To and fro, until the parent ends it.
            Office office(test);
            // This loop has no end, so the child never returns into the test framework and runs no
            // other tests.
            for (TMailFolder *from = office.inbox, *to = office.trash;; std::swap(from, to)) {
                // Collected anew on each trip, because messages get other numbers when they are
                // moved.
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
        // Opened only after the child has been waited for, so two processes never use the store at
        // once.
        Office office(test);
        // Must come before the count: a killed move may have stored copies whose originals are
        // still there.
        office.actions.SettleInterruptedMoves();
        std::multiset<std::string> found = Office::Subjects(*office.inbox);
        // The merge keeps equal subjects, so a message in both folders appears twice and one in
        // neither is missing. Both differ from `expected`.
        found.merge(Office::Subjects(*office.trash));
        ASSERT_EQ(found, expected) << "round " << round;
    }
}

TEST(MailActions, AReplacedMessageIsGoneAfterACrash) {
    TestContext test;
    {
        Office office(test);
        const auto numbers = office.Fill(*office.inbox, 3);
        const Ref<FolderHandle> inbox = office.inbox->Handle();
        // Begins a replacement, with the same folder as source and target, and leaves its note
        // behind as a crash would. The new message stored afterwards shows that both old ones were
        // replaced.
        for (const int i : {0, 1}) office.actions.Moves()->Begin(*inbox, *inbox, {&numbers[i], 1}).Keep();
        ASSERT_TRUE(inbox->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: new\r\n\r\n")));
        office.actions.Moves()->Begin(*inbox, *inbox, {&numbers[2], 1}).Keep(); // Nothing was stored.
    }
    const std::filesystem::path elsewhere = test.folder / "Restored from a snapshot";
    // The notes must not depend on where the data lay when they were written, so the folder is
    // moved before it is opened again.
    std::filesystem::rename(test.context.dataFolder, elsewhere);
    // The next Office loads from this path and must therefore be created after the change.
    test.context.dataFolder = elsewhere;
    Office office(test);
    office.actions.SettleInterruptedMoves();
    // "0" and "1" are removed because something was stored after their notes. "2" stays because
    // nothing followed its note, and deleting it would lose the only version.
    EXPECT_EQ(Office::Subjects(*office.inbox), (std::multiset<std::string>{"2", "new"}));
}

}
}
