// Mail that a phone changes too, on servers that are full or busy.

#include <future>

#include "ImapFixture.h"
#include "filters/conditions/Condition.h"
#include "imap/folders/ContentTasks.h"
#include "imap/folders/MirrorTask.h"
#include "net/transfer/MailTransfer.h"
#include "net/transfer/SendingJournal.h"
#include "store/actions/FolderTurn.h"
#include "store/outbox/Outgoing.h"
#include "store/outbox/SecondDelivery.h"

namespace mailer::imap {
namespace {

class BesideAPhone : public Provider {
protected:
    void SetUp() override {
        Provider::SetUp();
        ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    }

    std::string Name(const std::string& folder) const {
        return (GetParam() == std::string_view("small") ? "INBOX." : "") + folder;
    }
    TMailFolder& Box(const std::string& name) {
        TMailFolder* folder = FindImapFolder(engine->Tree(), Name(name));
        if (!folder) throw std::runtime_error("there is no folder " + name);
        return *folder;
    }
    TMailFolder& Work() { return Box("Work"); }
    std::string AtWork() { return OnServer(Name("Work")); }
};

INSTANTIATE_TEST_SUITE_P(Profiles, BesideAPhone, ::testing::ValuesIn(ProviderServer::kProfiles),
                         [](const auto& test) { return std::string(test.param); });

TEST_P(BesideAPhone, AServerThatIsBusyIsAskedAgain) {
    Other(R"(
add('INBOX', 'a', 'b')
for command in 'SELECT', 'UID SEARCH', 'UID FETCH':
    refuse(command, 'BAD Request is throttled. Suggested Backoff Time: 200 milliseconds')
)");
    engine->service->RequestFolderContents(*Inbox().Handle(), false);
    EXPECT_TRUE(Eventually([&] { return Local(Inbox()) == "a: b:"; })) << Local(Inbox());

    Other("refuse('UID STORE', 'NO [LIMIT] Slow down', 2)");
    EXPECT_TRUE(Set(Inbox(), "a", {.setFlags = MessageFlag::Deleted}).AllDone());
    const std::string left = GetParam() == std::string_view("gmail") ? "b:" : "a:D b:";
    EXPECT_TRUE(Eventually([&] { return OnServer("INBOX") == left; })) << OnServer("INBOX");

    // Without a word of being busy, the refusal is final. The change is undone once the server tells the
    // flags.
    Other(R"(
def refuse_store(self, words, by_uid, store=Session.do_store):
    Session.do_store = store
    refuse('UID FETCH', 'NO Not today')
    return 'NO Not today'
Session.do_store = refuse_store
)");
    EXPECT_TRUE(Set(Inbox(), "b", {.setFlags = MessageFlag::Flagged}).AllDone());
    EXPECT_TRUE(Eventually([&] { return OnServer("INBOX").ends_with("b:F"); })) << OnServer("INBOX");
    EXPECT_THAT(TakeNotices(), ::testing::IsEmpty());
}

TEST_P(BesideAPhone, AMessageIsOnlyReplacedByOneThatTheServerHasStored) {
    Other("add('INBOX', 'a', body='Long text')");
    ASSERT_EQ(Synced(Inbox()), "a:");
    const auto store = engine->actions.CreateStoreAction(Inbox().Handle());
    store->messages = {
        NewMessage::FromBytes("From: bob@mail.test\r\nTo: ann@mail.test\r\nSubject: a\r\nMessage-ID: "
                              "<a@mail.test>\r\n\r\nText\r\n")};
    store->replaces = {Inbox().Handle(), Find(Inbox(), "a").front()};
    const bool foldsCopies = GetParam() == std::string_view("gmail"); // It keeps the first text.
    EXPECT_EQ(engine->Run(store).AllDone(), !foldsCopies);
    const std::string left = foldsCopies ? "a:" : "a: a:D";
    EXPECT_TRUE(Eventually([&] { return OnServer("INBOX") == left; })) << OnServer("INBOX");
    EXPECT_EQ(Synced(Inbox()), left);
}

TEST_P(BesideAPhone, TheNextStartFinishesNoMoveThatHasFailed) {
    Other("add('INBOX', 'a', 'b')");
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    Other("leave()");
    EXPECT_EQ(Move(Inbox(), Work(), "a").failed.size(), 1u);
    // Meanwhile, the phone adds a copy or label.
    Other("copy_entry(find_mailbox('INBOX'), find('INBOX', 'a'), find_mailbox('" + Name("Work") +
          "')); come_back()");
    Start();
    engine->actions.SettleInterruptedMoves();
    EXPECT_TRUE(Set(Inbox(), "b", {.setFlags = MessageFlag::Read}).AllDone()); // This is done afterwards.
    EXPECT_TRUE(Eventually([&] { return OnServer("INBOX").ends_with("b:S"); })) << OnServer("INBOX");
    EXPECT_EQ(OnServer("INBOX"), "a: b:S");
}

TEST_P(BesideAPhone, AnInterruptedMoveSparesTheOriginalOfADeletedCopy) {
    Other("add('INBOX', 'a', 'b')");
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    ASSERT_EQ(Synced(Work()), "");
    const TImapFolderWatcher::State state = engine->service->Locate(*Work().Handle()).mirror->GetState();
    engine->actions.Moves()
        ->Begin({Inbox().Handle()->BaseFile(), Work().Handle()->BaseFile(), Find(Inbox()), state.uidNext,
                 state.uidValidity})
        .Keep();
    Other(
        "for subject in 'a', 'b':\n copy_entry(find_mailbox('INBOX'), find('INBOX', subject), "
        "find_mailbox('" +
        Name("Work") + "'))\nmark('" + Name("Work") + "', 'a', '\\Deleted')");
    Start();
    engine->actions.SettleInterruptedMoves();
    const std::string left = GetParam() == std::string_view("gmail") ? "a:" : "a: b:D";
    EXPECT_TRUE(Eventually([&] { return OnServer("INBOX") == left; })) << OnServer("INBOX");
}

TEST_P(BesideAPhone, ARestoredMessageStaysIfTheConnectionBreaks) {
    if (GetParam() == std::string_view("gmail")) return; // It removes what is marked as deleted at once.
    Other("add('INBOX', 'a')");
    ASSERT_EQ(Synced(Inbox()), "a:");
    const std::vector<MessageNumber> numbers = Find(Inbox());
    Other("mark('INBOX', 'a', '\\\\Deleted')");
    ASSERT_EQ(Synced(Inbox()), "a:D");
    Other("cut('UID MOVE'); cut('UID COPY')");
    EXPECT_TRUE(
        engine
            ->Run(engine->actions.CreateMsgCopyAction(
                Inbox(), Work(), numbers, {.move = true, .values = {.clearFlags = MessageFlag::Deleted}}))
            .AllDone());
    EXPECT_TRUE(Eventually([&] { return AtWork() == "a:"; })) << AtWork();
}

TEST_P(BesideAPhone, ACopyDeletedDuringAnInterruptionSparesTheOriginal) {
    if (GetParam() == std::string_view("gmail")) return; // It removes what is marked as deleted at once.
    Other("add('INBOX', 'a')");
    ASSERT_EQ(Synced(Inbox()), "a:");
    Other(R"(
def copy_and_delete(self, words, by_uid, copy=Session.do_copy):
    answer = copy(self, words, by_uid)
    Session.do_copy = copy
    mark(words[1].decode(), 'a', '\\Deleted')
    return answer
Session.do_copy = copy_and_delete
refuse('UID MOVE', 'NO [NOPERM] Permission denied'); cut('UID COPY')
)");
    EXPECT_TRUE(Move(Inbox(), Work()).AllDone());
    EXPECT_EQ(AtWork(), "a: a:D");
}

TEST_P(BesideAPhone, AnUploadDeletedDuringAnInterruptionSparesTheOriginal) {
    if (GetParam() == std::string_view("gmail")) return; // It removes what is marked as deleted at once.
    const ProviderServer second(GetParam());
    const Ref<TUser> bob = AddBob(second.ImapPort());
    Other("add('INBOX', 'a')");
    ASSERT_EQ(Synced(Inbox()), "a:");
    second.Python(R"(
def append_and_delete(self, words, append=Session.do_append):
    answer = append(self, words)
    Session.do_append = append
    mark(words[0].decode(), 'a', '\\Deleted')
    return answer
Session.do_append = append_and_delete
cut('APPEND')
)");
    EXPECT_TRUE(Move(Inbox(), *engine->store.Folders(*bob).Inbox()).AllDone());
    EXPECT_EQ(second.Python("show('INBOX')"), "a: a:D");
    engine.reset();
}

TEST_P(BesideAPhone, AFullDiskCostsNoFlagsThatAreSetOffline) {
    Other("add('INBOX', 'a', 'b')");
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    Other("leave()");
    const std::filesystem::path notWritable = Inbox().Handle()->BaseFile().parent_path() / "PENDING.EMQ.new";
    std::filesystem::create_directories(notWritable / "x");
    EXPECT_TRUE(Set(Inbox(), "a", {.setFlags = MessageFlag::Flagged}).AllDone());
    EXPECT_EQ(engine
                  ->Run(*engine->actions.CreateMsgDeleteAction(Inbox(), Find(Inbox(), "b"),
                                                               MailActions::DeleteHow::ToTrash))
                  .failed.size(),
              1u);
    std::filesystem::remove_all(notWritable);
    Start();
    Other("come_back()");
    const auto isSent = [&] {
        return Synced(Inbox()).starts_with("a:F b:") && OnServer("INBOX") == Local(Inbox());
    };
    EXPECT_TRUE(Eventually(isSent)) << OnServer("INBOX");
}

TEST_P(BesideAPhone, AWorkingPasswordIsNotAskedForAgain) {
    Other("add('INBOX', 'a')");
    ASSERT_EQ(Synced(Inbox()), "a:");
    Start();
    std::atomic<int> asked = 0;
    engine->transfer.askLogin = [&](const LoginQuestion&) {
        ++asked;
        return std::optional<LoginAnswer>();
    };
    Other(R"(
add('INBOX', 'b')
refuse('LOGIN', 'NO [ALERT] Too many simultaneous connections. (Failure)')
refuse('LOGIN', 'NO LOGIN failed.')
)");
    engine->service->RequestFolderContents(*Inbox().Handle(), false);
    EXPECT_TRUE(Eventually([&] { return Local(Inbox()) == "a: b:"; })) << Local(Inbox());
    EXPECT_EQ(asked, 0);
}

TEST_P(BesideAPhone, AFolderThatTheUserLooksAtStaysFresh) {
    engine->service->Shown().Add(Work().Number());
    ASSERT_EQ(Synced(Work()), "");
    ASSERT_EQ(Synced(Inbox()), "");
    Other("add('" + Name("Work") + "', 'a', 'b')");
    EXPECT_TRUE(Eventually([&] { return Local(Work()) == "a: b:"; }));
    Other("delete('" + Name("Work") + "', 'a')");
    EXPECT_TRUE(Eventually([&] { return Local(Work()) == "b:"; }));
    Other("mark('" + Name("Work") + "', 'b', '\\\\Seen')");
    EXPECT_TRUE(Eventually([&] { return Local(Work()) == "b:S"; }));
}

TEST_P(BesideAPhone, FlagsThatThePhoneChangesBetweenTwoTasksAreSeen) {
    engine->service->Shown().Add(Work().Number());
    Other("add('INBOX', 'a', 'b', 'c'); add('" + Name("Work") + "', 'd', 'e')");
    ASSERT_EQ(Synced(Inbox()), "a: b: c:");
    ASSERT_EQ(Synced(Work()), "d: e:");
    // The next task selects the mailbox again, whose counters are the same as before.
    Other("mark('INBOX', 'b', '\\Seen'); mark('INBOX', 'c', '\\Answered')");
    EXPECT_TRUE(Set(Inbox(), "a", {.setFlags = MessageFlag::Read}).AllDone());
    EXPECT_TRUE(Eventually([&] { return Local(Inbox()) == "a:S b:S c:A"; })) << Local(Inbox());
    Other("mark('" + Name("Work") + "', 'd', '\\Answered')");
    EXPECT_TRUE(Set(Work(), "e", {.setFlags = MessageFlag::Read}).AllDone());
    EXPECT_TRUE(Eventually([&] { return Local(Work()) == "d:A e:S"; })) << Local(Work());

    // While a connection watches the Inbox, few servers tell of such a change elsewhere.
    ASSERT_EQ(Synced(Inbox()), "a:S b:S c:A");
    Other("mark('" + Name("Work") + "', 'd', '\\Flagged')");
    if (GetParam() != std::string_view("gmail")) {
        ASSERT_TRUE(engine->checkers.CheckMail(Account(), true));
    }
    EXPECT_TRUE(Eventually([&] { return Local(Work()) == "d:AF e:S"; })) << Local(Work());

    // It appears by itself too, if some minutes later.
    ASSERT_EQ(Synced(Inbox()), "a:S b:S c:A");
    Other("unmark('" + Name("Work") + "', 'd', '\\Flagged')");
    EXPECT_TRUE(Eventually([&] {
        test.clock.Advance(5min);
        return Local(Work()) == "d:A e:S";
    })) << Local(Work());
}

// Some servers report another size for a message than it has.
TEST_P(BesideAPhone, NotesAndFlagsFollowAMessageThatHasBeenRead) {
    Other("add('INBOX', 'a')");
    ASSERT_EQ(Synced(Inbox()), "a:");
    ASSERT_EQ(Synced(Work()), "");
    ASSERT_TRUE(FetchText(Inbox(), Find(Inbox()).front()));
    ASSERT_TRUE(Set(Inbox(), "a", {.tags = "Work", .memo = "Call Bob"}).AllDone());
    GoOffline();
    Other("move('INBOX', 'a', '" + Name("Work") + "')");
    ASSERT_TRUE(Set(Inbox(), "a", {.setFlags = MessageFlag::Flagged}).AllDone());
    EXPECT_EQ(Synced(Inbox()), "");
    EXPECT_TRUE(engine->Sync(Work()));
    EXPECT_TRUE(Eventually([&] { return AtWork() == "a:F"; })) << AtWork();
    const auto message = *Work().Handle()->OpenBase()->GetMessage(Find(Work()).front());
    EXPECT_EQ(message->Memo() + "/" + std::string(message->Get(MessageField::Tags)), "Call Bob/Work");
}

TEST_P(BesideAPhone, RemovedNotesStayRemovedWhereverTheMessageGoes) {
    Other("add('INBOX', 'a'); create('" + Name("New") + "')");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(Synced(Inbox()), "a:");
    ASSERT_EQ(Synced(Work()), "");
    ASSERT_EQ(Synced(Box("New")), "");
    ASSERT_TRUE(Set(Inbox(), "a", {.priority = 2, .memo = "Call Bob"}).AllDone());
    ASSERT_TRUE(Move(Inbox(), Work()).AllDone());
    // Gmail shows the message in another folder too, with the notes that it had when that was listed.
    TMailFolder* all = FindImapFolder(engine->Tree(), "[Gmail]/Alle Nachrichten");
    if (all) {
        ASSERT_EQ(Synced(*all), "a:");
        ASSERT_TRUE(Set(*all, "a", {.priority = 2, .memo = "Call Bob"}).AllDone());
    }
    ASSERT_TRUE(Set(Work(), "a", {.priority = 0, .memo = ""}).AllDone());
    if (all) Set(*all, "a", {.setFlags = MessageFlag::Read});
    Other("move('" + Name("Work") + "', 'a', '" + Name("New") + "')");
    EXPECT_THAT(Synced(Box("New")), ::testing::StartsWith("a:"));
    const auto message = *Box("New").Handle()->OpenBase()->GetMessage(Find(Box("New")).front());
    EXPECT_EQ(message->Memo(), "");
    EXPECT_EQ(message->record.priority, 0);
}

// Whoever is named in a message to a mailing list gets it twice, often in the same second.
TEST_P(BesideAPhone, NotesFollowNoOtherMessageWithTheSameId) {
    Other(R"(
copies = Message(text('a')), Message(text('b', body='With a footer').replace(b'<b@', b'<a@'))
for copy in copies:
    copy.date = copies[0].date
    add_message(find_mailbox('INBOX'), copy)
)");
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    ASSERT_EQ(Synced(Work()), "");
    ASSERT_TRUE(Set(Inbox(), "a", {.tags = "Work", .memo = "Call Bob"}).AllDone());
    Other("move('INBOX', 'b', '" + Name("Work") + "')");
    EXPECT_EQ(Synced(Work()), "b:");
    const auto message = *Work().Handle()->OpenBase()->GetMessage(Find(Work()).front());
    EXPECT_EQ(message->Memo() + "/" + std::string(message->Get(MessageField::Tags)), "/");
}

TEST_P(BesideAPhone, AnEmptiedTrashIsEmptyOnTheServer) {
    TMailFolder& trash = *engine->Tree().Trash();
    ASSERT_TRUE(trash.IsImap());
    const std::string name = trash.Get(FolderProperty::ImapName);
    Other("add('" + name + "', 'a', 'b')");
    ASSERT_EQ(Synced(trash), "a: b:");
    const NewestMessages newest = engine->jobs.NoteNewest(trash, false);
    newest.wait();
    // The user was not asked about what arrives now.
    Other("add('" + name + "', 'c'); add('" + name + "', 'd', flags=['\\Deleted'])");
    const auto empty = [&](const FolderJobSettings& settings) {
        return engine->Await<FolderJobResult>([&](auto done) {
            engine->jobs.Run(*engine->jobs.CreateFolderActions(FolderJob::kEmpty, {&trash}, false, settings),
                             done);
        });
    };
    const FolderJobResult result = empty({.newest = newest});
    const std::string profile = GetParam();
    const bool keepsAll = profile == "zoho"; // It has no UIDPLUS.
    EXPECT_EQ(result.problems, keepsAll ? 1u : 0u) << Join(result.report, "\n");
    EXPECT_EQ(OnServer(name), keepsAll ? "a:DS b:DS c: d:D" : profile == "gmail" ? "c:" : "c: d:D");
    EXPECT_EQ(empty({.deleteHow = MailActions::DeleteHow::MarkOnly}).problems, 0u); // As at the exit.
    EXPECT_EQ(OnServer(name), "");
    EXPECT_EQ(Synced(trash), "");
}

TEST_P(BesideAPhone, GetMailFollowsTheFoldersOfThePhone) {
    Other("add('" + Name("Work") + "', 'a', 'b')");
    TMailFolder& folder = Work();
    ASSERT_EQ(Synced(folder), "a: b:");
    const FolderTree& tree = engine->Tree();
    const std::size_t count = tree.All().size();
    Other("find_mailbox('" + Name("Work") + "').name = '" + Name("Project") + "'; create('" + Name("New") +
          "')");
    ASSERT_TRUE(engine->checkers.CheckMail(Account(), true));
    EXPECT_TRUE(Eventually([&] { return folder.GetName() == "Project"; })) << folder.GetTitle();
    EXPECT_EQ(tree.All().size(), count + 1);
    EXPECT_EQ(Synced(folder), "a: b:");
    EXPECT_EQ(Synced(Box("New")), "");
    // Where folders are labels, two others have this mail too. Junk does not count.
    Other(
        "junk = next(box.name for box in mailboxes if 'unk' in box.name + box.attributes); add(junk, "
        "'spam')");
    ASSERT_TRUE(engine->checkers.CheckMail(Account(), true));
    const auto listed = [&] {
        return std::ranges::any_of(tree.All(), [](const TMailFolder* each) {
            return each->GetSpecialUse() == SpecialUse::Junk && each->GetCounts().unread == 1;
        });
    };
    EXPECT_TRUE(Eventually(listed));
    EXPECT_TRUE(Eventually([&] { return tree.Root().GetSubfolderCounts().unread == 2; }))
        << tree.Root().GetSubfolderCounts().unread;

    Other("mailboxes.remove(find_mailbox('" + Name("Project") + "'))");
    ASSERT_TRUE(engine->checkers.CheckMail(Account(), true));
    EXPECT_TRUE(Eventually([&] { return GetPresence(folder) == imap::Mailbox::Presence::Missing; }));
    EXPECT_TRUE(Eventually([&] { return tree.Root().GetSubfolderCounts().unread == 0; }));
    EXPECT_EQ(folder.GetCounts().unread, 0);
    Start();
    EXPECT_EQ(engine->Tree().Root().GetSubfolderCounts().unread, 0);
}

TEST_P(BesideAPhone, AFolderThatIsMadeAgainShowsItsOwnMail) {
    const std::string work = "'" + Name("Work") + "'";
    const auto replace = [&](const std::string& old, const std::string& subject) {
        Other("find_mailbox(" + work + ").name = '" + Name(old) + "'; create(" + work + "); add(" + work +
              ", '" + subject + "')\nfor entry in find_mailbox(" + work +
              ").entries: entry.message.date -= 60 * len(mailboxes)");
    };
    Other("add(" + work + ", 'a', 'b')");
    ASSERT_EQ(Synced(Work()), "a: b:");
    Other("leave()"); // Otherwise, a connection may still have the old folder selected.
    replace("Old", "c");
    Other("refuse('UID FETCH', 'NO [LIMIT] Slow down'); come_back()");
    EXPECT_EQ(Synced(Work()), "c:");

    Other("add(" + work + ", 'd')");
    ASSERT_EQ(Synced(Work()), "c: d:");
    Other("leave()");
    EXPECT_TRUE(Set(Work(), "c", {.setFlags = MessageFlag::Deleted}).AllDone());
    replace("Older", "e");
    Other("come_back()");
    EXPECT_EQ(Synced(Work()), "e:");
    EXPECT_EQ(AtWork(), "e:"); // The change was meant for another message.

    Other("leave()");
    replace("Oldest", "f', 'g', 'h");
    Other("come_back()");
    EXPECT_EQ(Synced(Work()), "f: g: h:");
}

// Another folder gets the name of a deleted one. What is below that is still on the server.
TEST_P(BesideAPhone, AFolderBelowADeletedOneStaysInUse) {
    FolderTree& tree = engine->Tree();
    const std::string delimiter = Inbox().Get(ImapProperty::Delimiter);
    Account().Set(AccountProperty::ImapUpdateSubscription, false); // Only this test lists the folders.
    const auto make = [&](const std::string& name) -> TMailFolder& {
        Other("create('" + Name(name) + "'); add('" + Name(name) + "', '" + name + "')");
        EXPECT_TRUE(engine->Run(MakeListFoldersTask("")));
        EXPECT_EQ(Synced(Box(name)), name + ":");
        return Box(name);
    };
    for (const std::string how : {"Rename", "RenameToGroup", "PhoneRenames", "Create"}) {
        SCOPED_TRACE(how);
        const std::string name = Name(how), otherName = Name(how + "Other");
        TMailFolder* const lost = how == "RenameToGroup" ? nullptr : &make(how);
        TMailFolder &other = make(how + "Other"), &below = make(how + delimiter + "Below");
        Inbox().Set(FolderProperty::DeleteFolderPath, below.GetPath());
        GoOffline();
        if (lost) {
            Other("mailboxes.remove(find_mailbox('" + name + "'))");
            EXPECT_THAT(Synced(*lost), HasSubstr("not on the server"));
            GoOffline();
        }
        if (how == "PhoneRenames") Other("find_mailbox('" + otherName + "').name = '" + name + "'");
        ASSERT_TRUE(engine->Run(how == "PhoneRenames" ? MakeListFoldersTask("")
                                : how == "Create"     ? MakeCreateFolderTask("", {name})
                                                      : MakeRenameFolderTask("", otherName, name)));
        const auto all = tree.All();
        ASSERT_EQ(std::ranges::count(
                      all, name, [](const TMailFolder* each) { return each->Get(FolderProperty::ImapName); }),
                  1);
        const TMailFolder& holder = Box(how);
        ASSERT_EQ(&holder == &other, how != "Create");
        if (lost) {
            EXPECT_EQ(Local(*lost), how + ":");
            EXPECT_TRUE(
                engine->Await<Status>([&](auto done) { engine->service->DeleteFolder(*lost, done); }));
        }
        EXPECT_EQ(Synced(holder), how == "Create" ? "" : how + "Other:");
        EXPECT_EQ(&Box(how + delimiter + "Below"), &below);
        EXPECT_EQ(below.Parent(), &holder);
        EXPECT_EQ(tree.FindFolder(Inbox().Get(FolderProperty::DeleteFolderPath)), &below);
        Other("add('" + name + delimiter + "Below', 'new')");
        EXPECT_EQ(Synced(below), how + delimiter + "Below: new:");
    }
}

TEST_P(BesideAPhone, ABusyServerMixesUpNoFolders) {
    using Counting = TImapFoldersCounterStatusTask;
    const std::string work = "'" + Name("Work") + "'", other = "'" + Name("Other") + "'";
    Other("create(" + other + "); add(" + other + ", 'a', 'b'); add(" + work + ", 'c')");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    TMailFolder &lost = Work(), &renamed = Box("Other");
    ASSERT_EQ(Synced(lost), "c:");
    ASSERT_EQ(Synced(renamed), "a: b:");
    Account().Set(AccountProperty::ImapUpdateSubscription, false); // Only this test lists the folders.
    Other("mailboxes.remove(find_mailbox(" + work + "))");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    const ImapService::Place place = engine->service->Locate(*lost.Handle());
    ASSERT_TRUE(Eventually([&] { return place.account->GetSession()->GetSnapshot().queued.empty(); }));
    ASSERT_EQ(Synced(Inbox()), "");
    Other("find_mailbox(" + other + ").name = " + work + "; refuse('LSUB', 'NO [LIMIT] Slow down')");
    const TreeTask listing = MakeUpdateSubscriptionTask();
    engine->service->Run(Account(), listing);
    ASSERT_TRUE(listing->Wait());
    // A check is faster than this thread.
    EXPECT_TRUE(place.account->Run(
        std::make_shared<Counting>(*place.account, place.mirror, Counting::Reason::Asked), {}));
    EXPECT_TRUE(Eventually([&] { return &Work() == &renamed; }));
    EXPECT_EQ(Synced(Work()), "a: b:");
    EXPECT_EQ(Local(lost), "c:");
}

// Another program renames a folder to the name of one that it has deleted before.
TEST_P(BesideAPhone, AMissingFolderKeepsItsMailWhenAnotherGetsItsName) {
    const std::string work = "'" + Name("Work") + "'", other = "'" + Name("Other") + "'";
    Other("create(" + other + "); add(" + other + ", 'a', 'b'); add(" + work +
          ", 'c'); add('INBOX', 'd'); find(" + work + ", 'c').message.date -= 60");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    TMailFolder &lost = Work(), &renamed = Box("Other");
    ASSERT_EQ(Synced(lost), "c:");
    ASSERT_EQ(Synced(renamed), "a: b:");
    ASSERT_EQ(Synced(Inbox()), "d:");
    Other("mailboxes.remove(find_mailbox(" + work + "))");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    Other("find_mailbox(" + other + ").name = " + work + "; refuse('LSUB', 'NO [LIMIT] Slow down', 1000)");
    const ImapService::Place place = engine->service->Locate(*lost.Handle());
    EXPECT_TRUE(
        place.account->Run(std::make_shared<TImapFoldersCounterStatusTask>(
                               *place.account, place.mirror, TImapFoldersCounterStatusTask::Reason::Asked),
                           {}));
    EXPECT_THAT(Synced(lost), HasSubstr("not on the server"));
    EXPECT_EQ(Move(Inbox(), lost, "d").failed.size(), 1u);
    EXPECT_EQ(Local(lost), "c:");
    Other("interruptions.clear()");
    EXPECT_TRUE(Eventually([&] { return &Work() == &renamed; }));
    EXPECT_EQ(Synced(renamed), "a: b:");
    EXPECT_EQ(Local(lost), "c:");
}

TEST_P(BesideAPhone, AMissingFolderKeepsItsMailIfItsNameGoesToAnotherDuringACheck) {
    const std::string work = "'" + Name("Work") + "'", other = "'" + Name("Other") + "'";
    Other("create(" + other + "); add(" + other + ", 'a', 'b'); add(" + work + ", 'c'); find(" + work +
          ", 'c').message.date -= 60");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    TMailFolder &lost = Work(), &renamed = Box("Other");
    ASSERT_EQ(Synced(lost), "c:");
    ASSERT_EQ(Synced(renamed), "a: b:");
    Other("mailboxes.remove(find_mailbox(" + work + "))");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    Other("find_mailbox(" + other + ").name = " + work);
    const TreeTask listing = MakeUpdateSubscriptionTask();
    engine->service->Run(Account(), listing);
    ASSERT_TRUE(listing->Wait());
    // The tree follows while the messages are being compared.
    link->HoldWhenServerSends("ENVELOPE");
    engine->service->RequestFolderContents(*lost.Handle(), false);
    ASSERT_TRUE(WaitUntil([&] { return link->IsHolding(); }));
    EXPECT_TRUE(Eventually([&] { return &Work() == &renamed; }));
    link->Release();
    EXPECT_EQ(Synced(renamed), "a: b:");
    EXPECT_EQ(Local(lost), "c:");
}

// Sent mail cannot wait until the server has listed its folders.
TEST_P(BesideAPhone, MissingSentMailStaysWhenMoreIsStoredInAFolderThatGotItsName) {
    const std::string work = "'" + Name("Work") + "'", other = "'" + Name("Other") + "'";
    Other("create(" + other + "); add(" + other + ", 'a', 'b'); add(" + work + ", 'c'); find(" + work +
          ", 'c').message.date -= 60");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    Account().Set(AccountProperty::ImapServerSent, true);
    Account().Set(AccountProperty::ImapSentPath, Name("Work"));
    engine->service->Update();
    TMailFolder& sent = *engine->Tree().Standard(StandardFolder::Sent);
    ASSERT_EQ(Synced(sent), "c:");
    ASSERT_EQ(Synced(Box("Other")), "a: b:");
    Other("mailboxes.remove(find_mailbox(" + work + "))");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(GetPresence(sent), imap::Mailbox::Presence::Missing);
    Other("find_mailbox(" + other + ").name = " + work + "; refuse('LSUB', 'NO [LIMIT] Slow down', 1000)");
    const auto store = engine->actions.CreateStoreAction(sent.Handle());
    store->messages = {NewMessage::FromBytes("Subject: x\r\nMessage-ID: <x@mail.test>\r\n\r\nText\r\n")};
    EXPECT_EQ(engine->Run(store).FirstProblem(), "");
    EXPECT_EQ(OnServer(Name("Work")), "a: b: x:");
    const auto holdsOld = [&] {
        return std::ranges::any_of(engine->Tree().All(),
                                   [](const TMailFolder* each) { return Local(*each) == "c:"; });
    };
    EXPECT_EQ(Synced(*engine->Tree().Standard(StandardFolder::Sent)), "a: b: x:");
    EXPECT_TRUE(Eventually(holdsOld));
}

TEST_P(BesideAPhone, MissingSentMailStaysWhileTheServerRefusesToOpenTheNewFolder) {
    const std::string work = "'" + Name("Work") + "'";
    Other("add(" + work + ", 'a')");
    Account().Set(AccountProperty::ImapServerSent, true);
    Account().Set(AccountProperty::ImapSentPath, Name("Work"));
    engine->service->Update();
    TMailFolder& sent = *engine->Tree().Standard(StandardFolder::Sent);
    ASSERT_EQ(Synced(sent), "a:");
    Other("mailboxes.remove(find_mailbox(" + work + "))");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(GetPresence(sent), imap::Mailbox::Presence::Missing);
    Other("create(" + work + "); refuse('SELECT', 'NO Not today', 1000)");
    const auto store = [&] {
        const auto action = engine->actions.CreateStoreAction(sent.Handle());
        action->messages = {NewMessage::FromBytes("Subject: x\r\nMessage-ID: <x@mail.test>\r\n\r\nText\r\n")};
        return engine->Run(action);
    };
    EXPECT_FALSE(store().AllDone());
    Other("interruptions.clear()");
    EXPECT_EQ(store().FirstProblem(), "");
    EXPECT_EQ(Synced(sent), "x:");
    EXPECT_TRUE(Eventually([&] {
        return std::ranges::any_of(engine->Tree().All(),
                                   [](const TMailFolder* each) { return Local(*each) == "a:"; });
    }));
}

TEST_P(BesideAPhone, AFolderThatTheServerHidesForAMomentIsBackWhileItIsOnTheScreen) {
    Other("add('" + Name("Work") + "', 'a')");
    for (const TMailFolder* folder : engine->Tree().All())
        if (folder->IsImap()) (void)Synced(*folder);
    ASSERT_EQ(Synced(Work()), "a:"); // A connection has selected it now.
    const auto lists = [&](const std::string& change) {
        Other(change);
        EXPECT_TRUE(engine->Run(MakeListFoldersTask("")));
    };
    lists("Session.hidden = find_mailbox('" + Name("Work") + "'); mailboxes.remove(Session.hidden)");
    EXPECT_EQ(GetPresence(Work()), imap::Mailbox::Presence::Missing);
    lists("mailboxes.append(Session.hidden)");
    EXPECT_TRUE(Eventually([&] { return GetPresence(Work()) == imap::Mailbox::Presence::Selectable; }));
    EXPECT_TRUE(Eventually([&] { return Work().GetCounts() == FolderCounts{1, 1}; }));
}

TEST_P(BesideAPhone, AMissingFolderThatWasOnTheScreenKeepsItsMailWhenOtherMailIsStoredThere) {
    const std::string work = "'" + Name("Work") + "'";
    Other("add(" + work + ", 'a')");
    for (const TMailFolder* folder : engine->Tree().All())
        if (folder->IsImap()) (void)Synced(*folder);
    ASSERT_EQ(Synced(Work()), "a:"); // A connection has selected it now.
    Other("mailboxes.remove(find_mailbox(" + work + "))");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(GetPresence(Work()), imap::Mailbox::Presence::Missing);
    Other("create(" + work + ")");
    const auto store = engine->actions.CreateStoreAction(Work().Handle());
    store->messages = {NewMessage::FromBytes("Subject: b\r\nMessage-ID: <b@mail.test>\r\n\r\nText\r\n")};
    EXPECT_TRUE(engine->Run(store).AllDone());
    EXPECT_EQ(Synced(Work()), "b:");
    const auto folders = engine->Tree().All();
    const auto kept = std::ranges::find_if(folders, [](const TMailFolder* folder) {
        return !folder->IsImap() && folder->GetName().starts_with("Work");
    });
    ASSERT_NE(kept, folders.end());
    EXPECT_EQ(Local(**kept), "a:");
}

// The cache may be cleared at each exit.
TEST_P(BesideAPhone, ClearingTheCacheSparesAMissingFolderUntilItsNewMailboxIsSelected) {
    const std::string work = "'" + Name("Work") + "'";
    Other("add(" + work + ", 'a')");
    ASSERT_EQ(Synced(Work()), "a:");
    Other("mailboxes.remove(find_mailbox(" + work + "))");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(GetPresence(Work()), imap::Mailbox::Presence::Missing);
    Other("create(" + work + "); refuse('SELECT', 'NO Not today', 1000)");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    engine->Run(kClearCacheJob, Work());
    EXPECT_EQ(Local(Work()), "a:");
}

// What it showed is in other folders too.
TEST_P(BesideAPhone, AFolderForFlaggedMailLeavesNoCopiesWhenTheServerMakesItAgain) {
    const std::string name = "'" + Name("Starred") + "'";
    const auto show = [&](const std::string& subject) {
        Other("mailboxes.append(Mailbox(" + name + ", '\\\\Flagged \\\\HasNoChildren')); add(" + name +
              ", '" + subject + "')");
        EXPECT_TRUE(engine->Run(MakeListFoldersTask("")));
        EXPECT_EQ(Synced(Box("Starred")), subject + ":");
    };
    show("a");
    Other("mailboxes.remove(find_mailbox(" + name + "))");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(GetPresence(Box("Starred")), imap::Mailbox::Presence::Missing);
    const std::size_t count = engine->Tree().All().size();
    TakeNotices();
    show("b");
    EXPECT_EQ(engine->Tree().All().size(), count);
    EXPECT_THAT(TakeNotices(), ::testing::IsEmpty());
}

// A server may hide its folders for a while, and the phone goes on using them.
TEST_P(BesideAPhone, WhatHasLeftAHiddenFolderDoesNotComeBack) {
    const std::string work = "'" + Name("Work") + "'";
    Other("for number, box in enumerate(mailboxes): box.validity = 10 + number\nadd(" + work + ", 'a', 'b')");
    ASSERT_EQ(Synced(Inbox()), "");
    ASSERT_EQ(Synced(Work()), "a: b:");
    Other("hidden = find_mailbox(" + work + "); mailboxes.remove(hidden)");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(GetPresence(Work()), imap::Mailbox::Presence::Missing);
    const std::size_t count = engine->Tree().All().size();
    Other("hidden.entries.clear(); mailboxes.append(hidden)");
    EXPECT_EQ(Synced(Work()), "");
    EXPECT_EQ(engine->Tree().All().size(), count);
    EXPECT_THAT(TakeNotices(), ::testing::IsEmpty());
}

TEST_P(BesideAPhone, ARenamedFolderMayGetMailWhileABusyServerRefusesToShowIt) {
    const std::string other = "'" + Name("Other") + "'";
    Other("add('" + Name("Work") + "', 'a')");
    ASSERT_EQ(Synced(Work()), "a:");
    ASSERT_EQ(Synced(Inbox()), "");
    Other("find_mailbox('" + Name("Work") + "').name = " + other + R"(
def refuse_and_add(self, words, by_uid, fetch=Session.do_fetch):
    Session.do_fetch = fetch
    add()" +
          other + R"(, 'b')
    return 'NO [LIMIT] Slow down'
Session.do_fetch = refuse_and_add
)");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    EXPECT_EQ(Synced(Box("Other")), "a: b:");
}

TEST_P(BesideAPhone, AMailboxWithANewUserNameKeepsItsCopiesAndChanges) {
    const std::string work = "'" + Name("Work") + "'";
    Other("add('INBOX', 'a', 'b', 'c'); add(" + work + ", 'd')");
    ASSERT_EQ(Synced(Inbox()), "a: b: c:");
    ASSERT_EQ(Synced(Work()), "d:");
    const auto before = Find(Inbox(), "a"), beforeAtWork = Find(Work());
    GoOffline();
    EXPECT_TRUE(Set(Inbox(), "a", {.setFlags = MessageFlag::Flagged}).AllDone());
    Other("delete('INBOX', 'c'); add('INBOX', 'e')");
    Start(); // The wish survives the end of the program.
    Account().SetUserName(std::string(ImapServer::kUser) + "@mail.test");
    EXPECT_EQ(Synced(Inbox()), "a:F b: e:");
    EXPECT_EQ(OnServer("INBOX"), "a:F b: e:");
    EXPECT_EQ(Find(Inbox(), "a"), before);
    // A message can be filed there before the folder has been listed again.
    EXPECT_TRUE(Move(Inbox(), Work(), "b").AllDone());
    EXPECT_EQ(Synced(Work()), "b: d:");
    EXPECT_EQ(Find(Work(), "d"), beforeAtWork);
    EXPECT_THAT(TakeNotices(), ::testing::IsEmpty());
}

// Many servers number the messages of all their users alike.
TEST_P(BesideAPhone, AnotherUsersMailboxGetsNoChanges) {
    const std::string work = "'" + Name("Work") + "'", user = ImapServer::kUser;
    const struct {
        std::string user, messages, left;
    } cases[] = {
        {user + "@mail.test", "'x', 'y', 'z'", "x: y: z:"}, // The same name at another domain.
        {user + "@mail.test", "'a', 'c', 'd'", "a: c: d:"}, // Only some of the mail was taken along.
        {user + "@mail.test", "", ""},
        {"bob", "'a', 'b', 'c'", "a: b: c:"}, // Both have got the same mail.
    };
    for (const auto& each : cases) {
        const auto fill = [&](const std::string& messages) {
            return "for box in find_mailbox('INBOX'), find_mailbox(" + work +
                   "):\n    box.entries.clear(); box.next = 1\n    for subject in [" + messages +
                   "]:\n        message = Message(text(subject)); message.date -= 3600 * ord(subject)\n"
                   "        add_message(box, message)\n";
        };
        Account().SetUserName(user);
        Other(fill("'a', 'b', 'c'"));
        ASSERT_EQ(Synced(Inbox()), "a: b: c:");
        ASSERT_EQ(Synced(Work()), "a: b: c:");
        GoOffline();
        TakeNotices();
        EXPECT_TRUE(Set(Inbox(), "b", {.setFlags = MessageFlag::Flagged}).AllDone());
        Other(fill(each.messages));
        Account().SetUserName(each.user);
        EXPECT_EQ(Synced(Inbox()), each.left);
        EXPECT_EQ(OnServer("INBOX"), each.left);
        EXPECT_THAT(TakeNotices(), ::testing::ElementsAre(HasSubstr("was replaced")));
        // Nobody has opened this folder, and its counters are the same.
        EXPECT_TRUE(Eventually([&] { return Local(Work()) == each.left; })) << Local(Work());
        GoOffline();
    }
}

TEST_P(BesideAPhone, AServerThatIsReplacedDuringTheLoginGetsTheMailOfNoOther) {
    const ProviderServer next(GetParam());
    Other("add('INBOX', 'a', 'b')");
    next.Python("add('INBOX', 'x', 'y')");
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    GoOffline();
    EXPECT_TRUE(Set(Inbox(), "a", {.setFlags = MessageFlag::Flagged}).AllDone());
    link->HoldWhenServerSends("OK authenticated");
    engine->service->RequestFolderContents(*Inbox().Handle(), true);
    ASSERT_TRUE(Eventually([&] { return link->IsHolding(); }));
    Account().SetUserName(std::string(ImapServer::kUser) + "@mail.test");
    Account().Set(AccountProperty::ImapPort, next.ImapPort());
    link->Release();
    EXPECT_TRUE(Eventually([&] { return Local(Inbox()) == "x: y:"; })) << Local(Inbox());
    EXPECT_EQ(next.Python("show('INBOX')"), "x: y:");
}

// Scanners and other devices may give their mail no Message-ID, or always the same one.
TEST_P(BesideAPhone, AFolderThatIsMadeAgainIsRecognisedWithoutMessageIds) {
    Other(R"(
def scan(name, subject, day, id):
    raw = text(subject).replace(b'<' + subject.encode() + b'@mail.test>', id).replace(b'1 Jun', b'%d Jun' % day)
    message = Message(raw)
    message.date -= 86400 * day
    add_message(find_mailbox(name), message)
)");
    const std::string work = "'" + Name("Work") + "'";
    for (const std::string id : {"b''", "b'<scan@mail.test>'"}) {
        Other("find_mailbox(" + work + ").entries.clear(); scan(" + work + ", 'a', 1, " + id + "); scan(" +
              work + ", 'b', 2, " + id + ")");
        ASSERT_EQ(Synced(Work()), "a: b:");
        Other("leave()");
        EXPECT_TRUE(Set(Work(), "a", {.setFlags = MessageFlag::Deleted}).AllDone());
        Other("mailboxes.remove(find_mailbox(" + work + ")); create(" + work + "); scan(" + work +
              ", 'c', 3, " + id + "); come_back()");
        EXPECT_EQ(Synced(Work()), "c:");
        EXPECT_EQ(AtWork(), "c:");
    }
}

TEST_P(BesideAPhone, AWaitingTextHidesNoReplacedFolder) {
    const std::string work = "'" + Name("Work") + "'";
    Other("add(" + work + ", 'a', 'b')");
    ASSERT_EQ(Synced(Work()), "a: b:");
    Other("leave()");
    EXPECT_TRUE(Set(Work(), "a", {.setFlags = MessageFlag::Deleted}).AllDone());
    const ImapService::Place place = engine->service->Locate(*Work().Handle());
    using Fetching = TImapGetMessageContentTask;
    Other("mailboxes.remove(find_mailbox(" + work + ")); create(" + work + "); add(" + work +
          ", 'c', 'd', 'e')\nfor entry in find_mailbox(" + work + ").entries: entry.message.date -= 86400\n" +
          "come_back()");
    const auto task = std::make_shared<Fetching>(Fetching::ForViewer(), *place.account, place.mirror,
                                                 Find(Work(), "b"), Content::Text);
    place.account->Add(task, ImapService::Trigger::Asked);
    EXPECT_EQ(Synced(Work()), "c: d: e:");
    EXPECT_EQ(AtWork(), "c: d: e:");
}

// The new mailbox has the same UIDVALIDITY. Its other counters can be the same, too, at once or after a
// message was stored there.
TEST_P(BesideAPhone, AReplacedFolderWithTheSameCountersIsRecognised) {
    const std::string work = "'" + Name("Work") + "'";
    const struct {
        std::string added;
        bool isStoredThere;
        std::string left;
    } cases[] = {{"'d', 'e', 'f'", false, "d: e: f:"},
                 {"'d', 'e'", true, "d: e: x:"},
                 {"'d', 'e', 'f'", true, "d: e: f: x:"}};
    for (const auto& each : cases) {
        Other("find_mailbox(" + work + ").entries.clear(); find_mailbox(" + work + ").next = 1; add(" + work +
              ", 'a', 'b', 'c')");
        Other("find_mailbox('INBOX').entries.clear(); add('INBOX', 'x')");
        ASSERT_EQ(Synced(Inbox()), "x:");
        ASSERT_EQ(Synced(Work()), "a: b: c:");
        Other("leave()");
        Other("mailboxes.remove(find_mailbox(" + work + ")); create(" + work + "); add(" + work + ", " +
              each.added + ")\nfor entry in find_mailbox(" + work +
              ").entries: entry.message.date -= 86400\n" + "come_back()");
        if (each.isStoredThere) {
            EXPECT_TRUE(Move(Inbox(), Work()).AllDone());
        }
        EXPECT_EQ(Synced(Work()), each.left);
        EXPECT_EQ(AtWork(), each.left);
    }
}

// The provider has moved it to another machine, where the same UIDs mean other messages.
TEST_P(BesideAPhone, AnInboxWithTheSameCountersIsRecognised) {
    const std::string refill = "find_mailbox('INBOX').entries.clear(); find_mailbox('INBOX').next = 1; ";
    Other(refill + "add('INBOX', 'a', 'b')");
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    Other("leave(); " + refill +
          "add('INBOX', 'c', 'd')\n"
          "for entry in find_mailbox('INBOX').entries: entry.message.date -= 86400\ncome_back()");
    EXPECT_EQ(Synced(Inbox()), "c: d:");
}

// The same messages have other UIDs there, and no times of arrival.
TEST_P(BesideAPhone, AMovedInboxKeepsItsNotesAndMeetsNoRulesAgain) {
    incomingRuleFlags = 0;
    Start();
    std::atomic<int> filtered = 0;
    struct Rule final : ArrivalHook {
        explicit Rule(std::atomic<int>& target) : count(target) {}
        void AfterStore(std::span<ArrivedMessage> messages) override {
            count += static_cast<int>(messages.size());
        }
        std::atomic<int>& count;
    };
    engine->actions.Arrivals().Register(ArrivalStage::Filters, [&filtered](TUser&, std::stop_token) {
        return std::make_unique<Rule>(filtered);
    });
    // All of them have been written today.
    const auto fill = [this](const std::string& subjects, int age) {
        Other("box = find_mailbox('INBOX'); box.entries.clear(); box.next = 1\nfor subject in '" + subjects +
              "':\n"
              " now = email.utils.formatdate().encode()\n"
              " message = Message(text(subject).replace(b'Mon, 1 Jun 2026 12:00:00 +0000', now))\n"
              " message.date -= " +
              std::to_string(age) + "; add_message(box, message)");
    };
    fill("xab", 60);
    ASSERT_EQ(Synced(Inbox()), "a: b: x:");
    EXPECT_TRUE(Eventually([&] { return filtered == 3; }));
    ASSERT_TRUE(Set(Inbox(), "a", {.memo = "Call Bob"}).AllDone());
    Other("leave()");
    fill("abxn", 0);
    Other("come_back()");
    EXPECT_EQ(Synced(Inbox()), "a: b: n: x:");
    EXPECT_TRUE(Eventually([&] { return filtered >= 4; }));
    EXPECT_EQ(filtered, 4);
    EXPECT_EQ((*Inbox().Handle()->OpenBase()->GetMessage(Find(Inbox(), "a").front()))->Memo(), "Call Bob");
}

TEST_P(BesideAPhone, AnUploadNeedsNoOtherFolder) {
    const std::string work = "'" + Name("Work") + "'", old = "'" + Name("Old") + "'";
    Other("create(" + old + "); add(" + old + ", 'o'); add(" + work + ", 'a')");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(Synced(Work()), "a:");
    ASSERT_EQ(Synced(Box("Old")), "o:");
    // The target is compared first, because its counters are new. A server that is too busy for that takes
    // the message nevertheless.
    for (const std::string& change : {"mailboxes.remove(find_mailbox(" + old + "))",
                                      std::string("refuse('SELECT', 'NO [LIMIT] Slow down')")}) {
        Other("add(" + work + ", 'b')\n" + change);
        const auto store = engine->actions.CreateStoreAction(Work().Handle());
        store->messages = {NewMessage::FromBytes("From: ann@mail.test\r\nSubject: c\r\n\r\nText\r\n")};
        const ActionResult stored = engine->Run(store);
        EXPECT_TRUE(stored.AllDone()) << stored.FirstProblem();
    }
    EXPECT_EQ(AtWork(), "a: b: b: c: c:");
}

TEST_P(BesideAPhone, AMessageAtWhichTheServerHangsUpHidesNoFolder) {
    const std::string work = "'" + Name("Work") + "'";
    Other("add(" + work + ", 'a', 'b')");
    ASSERT_EQ(Synced(Work()), "a: b:");
    Other(R"(
def hang_up(self, words, by_uid, fetch=Session.do_fetch):
    chosen = [self.view[index][0].message for index in self.chosen(words[0], by_uid)]
    if b'ENVELOPE' in words[1] and unreadable in chosen:
        raise ConnectionResetError
    return fetch(self, words, by_uid)
Session.do_fetch = hang_up
unreadable = find()" +
          work + ", 'b').message; add(" + work + ", 'c'); leave(); come_back()");
    EXPECT_EQ(Synced(Work()), "a: b: c:");
}

// Dovecot calls it temporary that it cannot read a message.
TEST_P(BesideAPhone, AnInboxWithAMessageThatCannotBeReadGetsNewMail) {
    Other("add('INBOX', 'a')");
    ASSERT_EQ(Synced(Inbox()), "a:");
    Other(R"(
def fetch_some(self, words, by_uid, fetch=Session.do_fetch):
    chosen = [self.view[index][0] for index in self.chosen(words[0], by_uid)]
    if b'ENVELOPE' in words[1] and any(entry.message is damaged for entry in chosen):
        for entry in chosen:
            if entry.message is not damaged:
                fetch(self, [b'%d' % entry.uid, words[1]], True)
        return 'NO [SERVERBUG] Internal error occurred.'
    return fetch(self, words, by_uid)
Session.do_fetch = fetch_some
damaged = find('INBOX', 'a').message; leave(); come_back(); add('INBOX', 'b')
)");
    engine->service->RequestFolderContents(*Inbox().Handle(), false);
    EXPECT_TRUE(Eventually([&] { return Local(Inbox()) == "a: b:"; })) << Local(Inbox());
}

TEST_P(BesideAPhone, ADeletionTakesNoMailOfANewMailbox) {
    const std::string work = "'" + Name("Work") + "'";
    Other("add(" + work + ", 'a', 'b')");
    ASSERT_EQ(Synced(*engine->Tree().Trash()), "");
    ASSERT_EQ(Synced(Work()), "a: b:");
    Other("leave()");
    EXPECT_TRUE(engine
                    ->Run(*engine->actions.CreateMsgDeleteAction(Work(), Find(Work(), "a"),
                                                                 MailActions::DeleteHow::ToTrash))
                    .AllDone());
    // The mailbox is replaced while the Trash is being prepared, which has got mail meanwhile.
    Other(R"(
def replace(self, words, status=Session.do_status):
    if self.box and self.box.name == )" +
          work + R"( and words[0].decode() == profile.trash:
        Session.do_status = status
        mailboxes.remove(self.box)
        create(self.box.name)
        add(self.box.name, 'c', 'd')
        for entry in find_mailbox(self.box.name).entries: entry.message.date -= 86400
        add(profile.trash, 'e')
    return status(self, words)
Session.do_status = replace
come_back()
)");
    EXPECT_TRUE(Eventually([&] { return Local(Work()) == "c: d:"; })) << Local(Work());
    EXPECT_EQ(AtWork(), "c: d:");
}

// Its latest messages have got the UIDs of others.
TEST_P(BesideAPhone, ADeletionTakesNoMailOfAFolderRestoredWithGaps) {
    const std::string work = "'" + Name("Work") + "'";
    Other("add(" + work + ", 'a', 'b', 'c')\nfor entry in find_mailbox(" + work +
          ").entries: entry.message.date -= 86400 * (9 - entry.uid)");
    ASSERT_EQ(Synced(Work()), "a: b: c:");
    Other("leave()");
    EXPECT_TRUE(Set(Work(), "b", {.setFlags = MessageFlag::Deleted}).AllDone());
    Other("box = find_mailbox(" + work + "); box.entries.remove(find(" + work + ", 'b')); add(" + work +
          ", 'd')\nfor uid, entry in enumerate(box.entries, 1): entry.uid = uid\nbox.next = 4; come_back()");
    EXPECT_EQ(Synced(Work()), "a: c: d:");
    EXPECT_EQ(AtWork(), "a: c: d:");
}

// A move to the Trash may have to select that. The server can then be too busy to open the folder again.
TEST_P(BesideAPhone, ADeletionThatTheServerPutsOffLeavesTheOtherMailHere) {
    Other("add('INBOX', 'a', 'b')");
    ASSERT_EQ(Synced(*engine->Tree().Trash()), "");
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    const std::vector<MessageNumber> kept = Find(Inbox(), "b");
    Other("leave()");
    EXPECT_TRUE(engine
                    ->Run(*engine->actions.CreateMsgDeleteAction(Inbox(), Find(Inbox(), "a"),
                                                                 MailActions::DeleteHow::ToTrash))
                    .AllDone());
    Other(R"(
def fill_trash(self, words, status=Session.do_status):
    if self.box is inbox and words[0].decode() == profile.trash:
        add(profile.trash, 't%d' % find_mailbox(profile.trash).next)
    return status(self, words)
def refuse_return(self, words, select=Session.do_select):
    if self.box is not find_mailbox(profile.trash) or find_mailbox(words[0].decode()) is not inbox:
        return select(self, words)
    self.box = None
    return 'NO [LIMIT] Slow down'
inbox = find_mailbox('INBOX')
originals = Session.do_status, Session.do_select
Session.do_status, Session.do_select = fill_trash, refuse_return
add('INBOX', 'c')
come_back()
)");
    EXPECT_TRUE(Eventually([&] { return Local(Inbox()) == "a:DS b: c:"; })) << Local(Inbox());
    EXPECT_EQ(Find(Inbox(), "b"), kept);
    Other("Session.do_status, Session.do_select = originals");
    EXPECT_TRUE(Eventually([&] { return Other("show(profile.trash)").starts_with("a:"); }));
}

TEST_P(BesideAPhone, AllConnectionsLeaveAReplacedMailbox) {
    const std::string work = "'" + Name("Work") + "'";
    Other("add(" + work + ", 'a', 'b', 'c'); add('INBOX', 'x')");
    Account().Set(AccountProperty::ImapSeveralConnections, true);
    Account().Set(AccountProperty::ImapConnectionCount, 2);
    Start();
    ASSERT_EQ(Synced(Inbox()), "x:");
    ASSERT_EQ(Synced(Work()), "a: b: c:");
    // While one connection is busy in the folder, another one opens the Inbox.
    const ImapService::Place place = engine->service->Locate(*Work().Handle());
    std::promise<void> begun, opened;
    const auto busy = std::make_shared<SimpleMirrorTask>(TImapCmdTask::Traits{Text::SetMessageFlagsTitle, 60},
                                                         *place.account, place.mirror,
                                                         TImapCmdTask::State::Flags, [&](TImapThread&) {
                                                             begun.set_value();
                                                             opened.get_future().wait();
                                                             return Status();
                                                         });
    const Status held = engine->Await<Status>([&](auto done) {
        busy->onDone = done;
        place.account->Add(busy, ImapService::Trigger::Asked);
        begun.get_future().wait();
        EXPECT_EQ(Synced(Inbox()), "x:");
        opened.set_value();
    });
    ASSERT_TRUE(held);
    Other("mailboxes.remove(find_mailbox(" + work + ")); create(" + work + "); add(" + work +
          ", 'd', 'e')\nfor entry in find_mailbox(" + work + ").entries: entry.message.date -= 86400");
    EXPECT_TRUE(Move(Inbox(), Work()).AllDone());
    EXPECT_TRUE(Eventually([&] { return Local(Work()) == "d: e: x:"; })) << Local(Work());
}

// Clearing the cache leaves the messages of an Outbox. In a new mailbox, others have their UIDs.
TEST_P(BesideAPhone, UnsentMailOfAReplacedOutboxStaysAfterItsCacheWasCleared) {
    Account().Set(AccountProperty::ImapServerOutbox, true);
    Account().Set(AccountProperty::ImapOutboxPath, Name("Work"));
    engine->service->Update();
    TMailFolder& outbox = *engine->Tree().Outbox();
    const std::string work = "'" + Name("Work") + "'";
    Other("add(" + work + ", 'a', 'b')");
    ASSERT_EQ(Synced(outbox), "a: b:");
    GoOffline();
    engine->Run(kClearCacheJob, outbox);
    Other("mailboxes.remove(find_mailbox(" + work + ")); create(" + work + "); add(" + work +
          ", 'c')\nfor entry in find_mailbox(" + work + ").entries: entry.message.date -= 86400");
    EXPECT_EQ(Synced(outbox), "c:");
    EXPECT_EQ(std::ranges::count_if(
                  engine->Tree().All(),
                  [](const TMailFolder* each) { return !each->IsImap() && Local(*each) == "a: b:"; }),
              1);
}

TEST_P(BesideAPhone, UnsentMailStaysWhenTheUserCreatesALostOutboxAgain) {
    Account().Set(AccountProperty::ImapServerOutbox, true);
    Account().Set(AccountProperty::ImapOutboxPath, Name("Work"));
    engine->service->Update();
    const TMailFolder& outbox = *engine->Tree().Outbox();
    for (const std::string subject : {"a", "b"}) {
        SCOPED_TRACE(subject);
        const std::string mail = subject + ":";
        Other("add('" + Name("Work") + "', '" + subject + "')");
        ASSERT_EQ(Synced(outbox), mail);
        GoOffline();
        Other("mailboxes.remove(find_mailbox('" + Name("Work") + "'))");
        if (subject == "b") Other("cut('CREATE')");
        ASSERT_TRUE(engine->Run(MakeCreateFolderTask("", {Name("Work")})));
        EXPECT_EQ(engine->Tree().Outbox(), &Work());
        EXPECT_EQ(Synced(outbox), "");
        EXPECT_TRUE(std::ranges::any_of(engine->Tree().All(), [&](const TMailFolder* each) {
            return !each->IsImap() && Local(*each) == mail;
        }));
    }
}

// The one above it has mail, too.
TEST_P(BesideAPhone, ALostOutboxStaysWhereItIsWhenTheFolderAboveItReturns) {
    const std::string work = Name("Work"), delimiter = Inbox().Get(ImapProperty::Delimiter),
                      queue = work + delimiter + "Queue";
    Account().Set(AccountProperty::ImapServerOutbox, true);
    Account().Set(AccountProperty::ImapOutboxPath, queue);
    engine->service->Update();
    const TMailFolder& outbox = *engine->Tree().Outbox();
    Other("create('" + queue + "'); add('" + queue + "', 'a'); add('" + work + "', 'w')");
    ASSERT_EQ(Synced(outbox), "a:");
    ASSERT_EQ(Synced(Work()), "w:");
    GoOffline();
    Other("for name in '" + queue + "', '" + work + "': mailboxes.remove(find_mailbox(name))");
    ASSERT_TRUE(engine->Run(MakeCreateFolderTask("", {work + delimiter + "New"})));
    EXPECT_EQ(Account().Get(AccountProperty::ImapOutboxPath), queue);
    EXPECT_EQ(engine->Tree().Outbox(), &outbox);
    EXPECT_EQ(Local(outbox), "a:");
    EXPECT_TRUE(std::ranges::any_of(engine->Tree().All(),
                                    [](const TMailFolder* each) { return Local(*each) == "w:"; }));
}

// The UIDVALIDITY is the same, and the UIDs are as low as those of the last purge.
TEST_P(BesideAPhone, APurgeLeavesTheOldMailOfAReplacedFolder) {
    const std::string work = "'" + Name("Work") + "'";
    const auto purge = [&] {
        EXPECT_EQ(engine->Run(FolderJob::kPurge, Work()).problems, 0u);
        return AtWork();
    };
    Work().Set(FolderProperty::KeepDays, true);
    Work().Set(FolderProperty::MaxDays, 30);
    Other("add(" + work + ", *'abcdefghijklm', flags=['\\\\Seen'])");
    EXPECT_THAT(purge(), HasSubstr("m:S"));
    GoOffline();
    test.clock.Set(platform::SystemClock().Now() + std::chrono::days(40));
    Other("mailboxes.remove(find_mailbox(" + work + ")); create(" + work + "); add(" + work +
          ", *'nopqrstuvwxy', flags=['\\\\Seen'])\nfor entry in find_mailbox(" + work +
          ").entries: entry.message.date -= 86400");
    const std::string all = Synced(Work());
    EXPECT_THAT(all, HasSubstr("y:S"));
    EXPECT_EQ(purge(), all);
}

// Some servers ignore the time of an upload, and also change its Date or add a Message-ID.
TEST_P(BesideAPhone, AFolderOfUploadsThatTheServerRewritesKeepsItsChanges) {
    Other(R"(
def rewrite(self, words, append=Session.do_append):
    if b'Message-ID' in words[-1]:
        words[-1] = words[-1].replace(b'1 Jun', b'2 Jun')
    else:
        words[-1] = b'Message-ID: <new@mail.test>\r\n' + words[-1]
    return append(self, words)
Session.do_append = rewrite
)");
    for (const std::string id : {"", "Message-ID: <a@mail.test>\r\n"}) {
        const auto store = engine->actions.CreateStoreAction(Work().Handle());
        store->messages = {
            NewMessage::FromBytes("From: bob@mail.test\r\nSubject: a\r\nDate: 1 Jun 2026 12:00:00 +0000\r\n" +
                                  id + "\r\nText\r\n")};
        EXPECT_TRUE(engine->Run(store).AllDone());
        ASSERT_EQ(Synced(Work()), "a:");
        Other("leave()");
        EXPECT_TRUE(Set(Work(), "a", {.setFlags = MessageFlag::Flagged}).AllDone());
        Other("add('" + Name("Work") + "', 'b'); come_back()");
        EXPECT_EQ(Synced(Work()), "a:F b:");
        Other("find_mailbox('" + Name("Work") + "').entries.clear()");
        ASSERT_EQ(Synced(Work()), "");
    }
}

TEST_P(BesideAPhone, AServerThatReplacesIdsAndTimesDoublesNoDraft) {
    Account().Set(AccountProperty::ImapServerOutbox, true);
    Account().Set(AccountProperty::ImapOutboxPath, Name("Work"));
    engine->service->Update();
    TMailFolder& outbox = *engine->Tree().Outbox();
    ASSERT_EQ(Synced(outbox), "");
    Other(R"(
def rewrite(self, words, append=Session.do_append):
    words[-1] = words[-1].replace(b'<a@mail.test>', b'<new@mail.test>')
    answer = append(self, words)
    find_mailbox(words[0].decode()).entries[-1].message.date -= 86400
    return answer
Session.do_append = rewrite
)");
    const auto store = engine->actions.CreateStoreAction(outbox.Handle());
    store->messages = {
        NewMessage::FromBytes("From: ann@mail.test\r\nSubject: a\r\nDate: 1 Jun 2026 12:00:00 +0000\r\n"
                              "Message-ID: <a@mail.test>\r\n\r\nText\r\n")};
    EXPECT_TRUE(engine->Run(store).AllDone());
    Other("leave(); come_back()");
    EXPECT_EQ(Synced(outbox), "a:");
    EXPECT_THAT(TakeNotices(), ::testing::IsEmpty());
}

// The server names the first Message-ID of such a header, and the local copy the last one.
TEST_P(BesideAPhone, AFolderOfMailWithTwoMessageIdsKeepsItsChanges) {
    const std::string work = "'" + Name("Work") + "'";
    Other("add(" + work + ", 'a', 'b', headers='Message-ID: <second@mail.test>\\r\\n')");
    ASSERT_EQ(Synced(Work()), "a: b:");
    const ImapService::Place place = engine->service->Locate(*Work().Handle());
    const auto task = std::make_shared<TImapGetMessageContentTask>(
        TImapGetMessageContentTask::ForViewer(), *place.account, place.mirror, Find(Work()), Content::Whole);
    EXPECT_TRUE(engine->Await<Status>([&](auto done) {
        task->onDone = done;
        place.account->Add(task, ImapService::Trigger::Asked);
    }));
    Other("leave()");
    EXPECT_TRUE(Set(Work(), "a", {.setFlags = MessageFlag::Flagged}).AllDone());
    Other("add(" + work + ", 'c'); come_back()");
    EXPECT_EQ(Synced(Work()), "a:F b: c:");
    EXPECT_THAT(TakeNotices(), ::testing::IsEmpty());
}

TEST_P(BesideAPhone, AMessageThatTheServerCannotReadHoldsUpNoChanges) {
    const std::string work = "'" + Name("Work") + "'";
    Other("add(" + work + ", 'a', 'b')");
    ASSERT_EQ(Synced(Work()), "a: b:");
    Other("leave()");
    EXPECT_TRUE(Set(Work(), "a", {.setFlags = MessageFlag::Flagged}).AllDone());
    Other(R"(
def fetch_some(self, words, by_uid, fetch=Session.do_fetch):
    answer = fetch(self, words, by_uid)
    fails = b'ENVELOPE' in words[1] and '1' in words[0].decode().replace(':', ',').split(',')
    return 'NO Some of the requested messages no longer exist' if fails else answer
Session.do_fetch = fetch_some
add()" + work +
          ", 'c'); come_back()");
    EXPECT_EQ(Synced(Work()), "a:F b: c:");
    EXPECT_TRUE(Eventually([&] { return AtWork() == "a:F b: c:"; })) << AtWork();
}

// Dovecot calls it temporary that it cannot read a message. If it is asked again, it may hang up.
TEST_P(BesideAPhone, AMessageThatCannotBeReadHoldsUpNoOtherTexts) {
    struct Rule final : ArrivalHook {
        explicit Rule(std::atomic<std::size_t>& count) : sorted(count) {}
        void AfterStore(std::span<ArrivedMessage> messages) override { sorted += messages.size(); }
        std::atomic<std::size_t>& sorted;
    };
    std::atomic<std::size_t> sorted = 0;
    engine->actions.Arrivals().Register(
        ArrivalStage::Filters, [&](TUser&, std::stop_token) { return std::make_unique<Rule>(sorted); });
    incomingRuleFlags = filters::ConditionFlag::Content;
    ASSERT_EQ(Synced(Inbox()), "");
    Other(R"(
def fetch_some(self, words, by_uid, fetch=Session.do_fetch):
    global refusals, limits
    chosen = [self.view[index][0].message.id for index in self.chosen(words[0], by_uid)]
    if b'BODY.PEEK' in b''.join(words[1]):
        refusals -= 1
        if refusals >= 0 or '<damaged@mail.test>' in chosen:
            return 'NO [SERVERBUG] Internal error occurred.'
        limits -= '<large@mail.test>' in chosen
        if limits >= 0 and '<large@mail.test>' in chosen:
            return 'NO [LIMIT] Slow down'
        torn = {id for id in chosen if 'torn' in id}
        if torn & getattr(self, 'torn', set()):
            raise ConnectionResetError
        if torn:
            self.torn = torn
            return 'NO [SERVERBUG] Internal error occurred.'
    if b'ENVELOPE' in words[1] and '<lost@mail.test>' in chosen:
        for index in self.chosen(words[0], by_uid):
            if self.view[index][0].message.id != '<lost@mail.test>':
                fetch(self, [b'%d' % self.view[index][0].uid, words[1]], True)
        if '<i@mail.test>' in chosen:
            raise ConnectionResetError
        return 'NO [SERVERBUG] Internal error occurred.'
    return fetch(self, words, by_uid)
refusals, limits = 0, 4
Session.do_fetch = fetch_some
add('INBOX', 'damaged')
)");
    ASSERT_EQ(Synced(Inbox()), "damaged:");
    Other("refusals = 6; add('INBOX', 'a', 'b')"); // Now the server is busy, too.
    EXPECT_TRUE(Eventually([&] { return sorted == 2; })) << sorted;
    Other("add('INBOX', 'large')"); // The server sends only others at present.
    EXPECT_TRUE(Eventually([&] { return sorted == 3; })) << sorted;
    Other("add('INBOX', 'g', 'lost', 'h')");
    EXPECT_TRUE(Eventually([&] { return sorted == 5; })) << sorted;
    Other("add('INBOX', 'i')"); // The server sends its summary and hangs up, and then refuses the other one.
    EXPECT_TRUE(Eventually([&] { return sorted == 6; })) << sorted;

    Other("add('" + Name("Work") + "', 'c', 'd', 'damaged', 'e', 'f', 'torn1', 'torn2', 'torn3', 'torn4')");
    ASSERT_EQ(Synced(Work()), "c: d: damaged: e: f: torn1: torn2: torn3: torn4:");
    TMailFolder& local = **engine->Tree().Add(engine->Tree().Root(), "Box");
    EXPECT_EQ(Move(Work(), local).failed.size(), 5u);
    EXPECT_EQ(Local(local), "c: d: e: f:");
    EXPECT_THAT(TakeNotices(), ::testing::Each(HasSubstr("cannot read a message")));
    engine.reset();
}

// Each of them costs connections. The session must not take the server for one that is away.
TEST_P(BesideAPhone, MessagesAtWhichTheServerHangsUpHoldUpNoRules) {
    struct Rule final : ArrivalHook {
        explicit Rule(std::atomic<std::size_t>& count) : sorted(count) {}
        void AfterStore(std::span<ArrivedMessage> messages) override { sorted += messages.size(); }
        std::atomic<std::size_t>& sorted;
    };
    std::atomic<std::size_t> sorted = 0;
    engine->actions.Arrivals().Register(
        ArrivalStage::Filters, [&](TUser&, std::stop_token) { return std::make_unique<Rule>(sorted); });
    incomingRuleFlags = filters::ConditionFlag::Content;
    ASSERT_EQ(Synced(Inbox()), "");
    Other(R"(
def hang_up(self, words, by_uid, fetch=Session.do_fetch):
    chosen = [self.view[index][0].message.id for index in self.chosen(words[0], by_uid)]
    if b'BODY.PEEK' in b''.join(words[1]) and any('torn' in id for id in chosen):
        raise ConnectionResetError
    return fetch(self, words, by_uid)
Session.do_fetch = hang_up
add('INBOX', 'torn1', 'torn2', 'torn3', 'torn4')
)");
    ASSERT_TRUE(Eventually([&] { return !TakeNotices().empty(); }));
    Other("add('INBOX', 'a')");
    EXPECT_TRUE(Eventually([&] { return sorted == 1; })) << sorted;
    // Now it cannot even describe them.
    Other(R"(
def hang_up(self, words, by_uid, fetch=Session.do_fetch):
    chosen = [self.view[index][0].message.id for index in self.chosen(words[0], by_uid)]
    if any('lost' in id for id in chosen):
        raise ConnectionResetError
    return fetch(self, words, by_uid)
Session.do_fetch = hang_up
add('INBOX', *('lost%d' % i for i in range(12)), 'b')
)");
    EXPECT_TRUE(Eventually([&] { return sorted == 2; })) << sorted;
    engine.reset();
}

TEST_P(BesideAPhone, AMessageThatTheServerPutsOffIsReadAndSortedLater) {
    struct Rule final : ArrivalHook {
        explicit Rule(std::atomic<std::size_t>& count) : sorted(count) {}
        void AfterStore(std::span<ArrivedMessage> messages) override { sorted += messages.size(); }
        std::atomic<std::size_t>& sorted;
    };
    std::atomic<std::size_t> sorted = 0;
    engine->actions.Arrivals().Register(
        ArrivalStage::Filters, [&](TUser&, std::stop_token) { return std::make_unique<Rule>(sorted); });
    incomingRuleFlags = filters::ConditionFlag::Content;
    ASSERT_EQ(Synced(Inbox()), "");
    Other(R"(
def put_off(self, words, by_uid, fetch=Session.do_fetch):
    chosen = [self.view[index][0].message.id for index in self.chosen(words[0], by_uid)]
    if b'BODY.PEEK' in b''.join(words[1]) and '<late@mail.test>' in chosen:
        return 'NO Please try again later'
    return fetch(self, words, by_uid)
present, Session.do_fetch = Session.do_fetch, put_off
add('INBOX', 'a', 'late')
)");
    ASSERT_TRUE(Eventually([&] { return sorted == 1; }));
    const MessageNumber late = Find(Inbox(), "late").front();
    EXPECT_FALSE(FetchText(Inbox(), late));
    Other("Session.do_fetch = present");
    test.clock.Advance(10min);
    engine->checkers.CheckMail(Account(), false);
    EXPECT_TRUE(Eventually([&] { return sorted == 2; }));
    EXPECT_TRUE(FetchText(Inbox(), late));
    engine.reset();
}

TEST_P(BesideAPhone, AFolderThatIsBeingMovedMakesNoMessageUnreadable) {
    Other("add('" + Name("Work") + "', 'a', 'b')");
    ASSERT_EQ(Synced(Work()), "a: b:");
    const MessageNumber number = Find(Work(), "a").front();
    FolderBase folder = Work().Handle()->OpenBase();
    folder->BlockWrites(true);
    EXPECT_FALSE(FetchText(Work(), number));
    folder->BlockWrites(false);
    EXPECT_TRUE(FetchText(Work(), number));
    EXPECT_THAT(TakeNotices(), ::testing::IsEmpty());
}

TEST_P(BesideAPhone, AChangeAtWhichTheConnectionBreaksHoldsUpNoNewMail) {
    Other("add('INBOX', 'a'); add('" + Name("Work") + "', 'b', 'c')");
    ASSERT_EQ(Synced(Inbox()), "a:");
    ASSERT_EQ(Synced(Work()), "b: c:");
    Other("leave()");
    EXPECT_TRUE(Set(Work(), "b", {.setFlags = MessageFlag::Flagged}).AllDone());
    EXPECT_TRUE(Set(Work(), "c", {.setFlags = MessageFlag::Read}).AllDone());
    Other(R"(
def hang_up(self, words, by_uid):
    raise ConnectionResetError
store = Session.do_store
Session.do_store = hang_up
add('INBOX', 'd')
come_back()
)");
    EXPECT_TRUE(Eventually([&] { return Local(Inbox()) == "a: d:"; })) << Local(Inbox());
    EXPECT_EQ(Synced(Work()), "b:F c:S");
    // Reading goes on undisturbed.
    Other("log.clear()");
    EXPECT_TRUE(Set(Work(), "b", {.setFlags = MessageFlag::Read}).AllDone());
    EXPECT_EQ(Synced(Work()), "b:FS c:S");
    EXPECT_THAT(Other("print(*log)"), Not(HasSubstr("STORE")));
    // The line may have been bad, so nothing is given up.
    Other("Session.do_store = store");
    test.clock.Advance(5min);
    EXPECT_TRUE(Eventually([&] { return AtWork() == "b:FS c:S"; })) << AtWork();
    EXPECT_THAT(TakeNotices(), ::testing::IsEmpty());
}

// Some servers derive UIDNEXT from the messages that are left.
TEST_P(BesideAPhone, AFolderWhoseLatestMessageIsGoneKeepsItsChanges) {
    Other(R"(
end = b'@mail.test>'
add_message(find_mailbox('INBOX'), Message(text('a').replace(end, end + b' (added by mail.test)')))
add('INBOX', 'b')
)");
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    Other("leave()");
    EXPECT_TRUE(Set(Inbox(), "a", {.setFlags = MessageFlag::Flagged}).AllDone());
    Other("box = find_mailbox('INBOX'); box.entries.pop(); box.next -= 1; come_back()");
    EXPECT_EQ(Synced(Inbox()), "a:F");
    EXPECT_TRUE(Eventually([&] { return OnServer("INBOX") == "a:F"; })) << OnServer("INBOX");
}

TEST_P(BesideAPhone, MessagesCanBeMovedInAFullMailbox) {
    Other("add('INBOX', 'a', 'b'); profile.quota = 0");
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    const ActionResult moved = Move(Inbox(), Work());
    if (GetParam() == std::string_view("icloud")) { // It can only copy.
        EXPECT_THAT(moved.FirstProblem(), ::testing::AllOf(HasSubstr("2 message"), HasSubstr("Work")));
        return;
    }
    EXPECT_TRUE(moved.AllDone()) << moved.FirstProblem();
    EXPECT_EQ(OnServer("INBOX"), "");
    EXPECT_EQ(Synced(Inbox()), "");
    EXPECT_EQ(AtWork(), "a: b:");
    EXPECT_EQ(Synced(Work()), "a: b:");

    // What cannot be uploaded is named, with its place and number.
    TMailFolder& local = *engine->Tree().Outbox();
    for (const char* subject : {"c", "d"})
        ASSERT_TRUE(local.Handle()->OpenBase()->AddMessage(
            NewMessage::FromBytes("Subject: " + std::string(subject) + "\r\n\r\nHello\r\n")));
    EXPECT_THAT(Move(local, Work()).FirstProblem(),
                ::testing::AllOf(HasSubstr("2 message"), HasSubstr("Outbox"), HasSubstr("Work"),
                                 HasSubstr("Quota exceeded")));
    const auto draft = engine->actions.CreateStoreAction(Work().Handle());
    draft->messages = {NewMessage::FromBytes("Subject: e\r\n\r\nHello\r\n")};
    EXPECT_THAT(engine->Run(draft).FirstProblem(),
                ::testing::AllOf(HasSubstr("1 message"), HasSubstr("Work"), HasSubstr("Quota exceeded")));
}

TEST_P(BesideAPhone, AMoveLeavesNothingBehindAndExpungesNothingElse) {
    if (GetParam() == std::string_view("gmail")) return; // It removes what is marked as deleted at once.
    Other("add('INBOX', 'a', 'b'); mark('INBOX', 'b', '\\\\Deleted')");
    ASSERT_EQ(Synced(Inbox()), "a: b:D");
    EXPECT_TRUE(Move(Inbox(), Work(), "a").AllDone());
    EXPECT_EQ(OnServer("INBOX"), "b:D");
    EXPECT_EQ(Local(Inbox()), "b:D");
    EXPECT_EQ(AtWork(), "a:");
    EXPECT_EQ(Synced(Work()), "a:");
}

TEST_P(BesideAPhone, AMoveExpungesNothingInAFolderThatIsReplacedMeanwhile) {
    const std::string work = "'" + Name("Work") + "'";
    Other("add(" + work + ", 'a', 'b')");
    ASSERT_EQ(Synced(Work()), "a: b:");
    ASSERT_EQ(Synced(Inbox()), "");
    // Because of the new mail, a rule's move also looks into the Inbox, and then opens the folder again.
    Other(ReplaceAll(R"(
def copy_and_replace(self, *words, copy=Session.do_copy):
    add('INBOX', 'new')
    answer = copy(self, *words)
    Session.do_copy = copy
    mailboxes.remove(find_mailbox(WORK)); create(WORK); add(WORK, 'x', 'y')
    for entry in find_mailbox(WORK).entries: entry.message.date -= 86400
    return answer
Session.do_copy = copy_and_replace)",
                     "WORK", work));
    ASSERT_TRUE(
        Work().Handle()->OpenBase()->Change(Find(Work(), "a"), {.setFlags = MessageFlag::AwaitsRules}));
    Move(Work(), Inbox(), "a");
    EXPECT_EQ(OnServer("INBOX"), "a: new:");
    EXPECT_EQ(AtWork(), "x: y:");
}

TEST_P(BesideAPhone, AMoveNeedsNoRightToExpunge) {
    Other(
        "add('INBOX', 'a')\n"
        "for command in 'UID MOVE', 'UID EXPUNGE': refuse(command, 'NO [NOPERM] Permission denied')");
    ASSERT_EQ(Synced(Inbox()), "a:");
    EXPECT_TRUE(Move(Inbox(), Work()).AllDone());
    const std::string left = GetParam() == std::string_view("gmail") ? "" : "a:D";
    EXPECT_TRUE(Eventually([&] { return OnServer("INBOX") == left; })) << OnServer("INBOX");
    EXPECT_EQ(AtWork(), "a:");
}

TEST_P(BesideAPhone, AMoveNeedsNoAnswerThatNamesTheCopies) {
    Other("add('INBOX', 'a', 'b', 'c')");
    ASSERT_EQ(Synced(Inbox()), "a: b: c:");
    link->Forge("COPYUID", "NOTHING");
    EXPECT_TRUE(Move(Inbox(), Work(), "a").AllDone());
    link->CutWhenServerSends("NOTHING");
    EXPECT_TRUE(Move(Inbox(), Work(), "b").AllDone());
    EXPECT_EQ(AtWork(), "a: b:");
    EXPECT_EQ(Synced(Work()), "a: b:");
    EXPECT_THAT(Synced(Inbox()), ::testing::EndsWith("c:"));
}

// The provider files what is sent, except the small one.
class SentMail : public BesideAPhone {
protected:
    void SetUp() override {
        BesideAPhone::SetUp();
        using namespace AccountProperty;
        Account().Set(SmtpHost, "127.0.0.1");
        Account().Set(SmtpPort, server->SmtpPort());
        Account().Set(SendConnection, 0);
        Account().Set(SmtpAuth, false);
        engine->transfer.filesSentMail = [](auto, auto) { return true; };
        engine->transfer.serverCopyLimit = 1s;
    }

    TMailFolder& Outbox() { return *engine->Tree().Outbox(); }
    void UseServerOutbox() {
        Account().Set(AccountProperty::ImapServerOutbox, true);
        Account().Set(AccountProperty::ImapOutboxPath, Name("Work"));
        engine->service->Update();
        ASSERT_TRUE(Outbox().Handle()->IsServerFolder());
    }
    ActionResult Store(const std::string& subject, const std::string& headers = "",
                       MessageNumber replaced = 0) {
        const auto store = engine->actions.CreateStoreAction(Outbox().Handle());
        store->messages = {NewMessage::FromBytes(
            "From: ann@mail.test\r\nTo: bob@mail.test\r\nSubject: " + subject + "\r\nMessage-ID: <" +
            subject + "@mail.test>\r\n" + headers + "\r\nHello\r\n")};
        store->mayQueue = true;
        if (replaced != 0) store->replaces = {Outbox().Handle(), replaced};
        return engine->Run(store);
    }
    void Queue(const std::string& subject, const std::string& headers = "") {
        ASSERT_TRUE(Store(subject, headers).AllDone());
    }
    void Send(const std::string& subject, const std::string& headers = "") {
        Queue(subject, headers);
        MailTransfer transfer(engine->transfer, engine->store, engine->centre, engine->checkers);
        const std::size_t otherJobs = engine->centre.Jobs().size();
        ASSERT_TRUE(transfer.Send(Account()));
        ExpectFiled(otherJobs);
    }
    // The job still clears its journal after it has emptied the Outbox.
    void ExpectFiled(std::size_t otherJobs) {
        EXPECT_TRUE(Eventually(
            [&] { return Outbox().GetCounts().total == 0 && engine->centre.Jobs().size() <= otherJobs; }));
    }
    // Removes what has been sent, and compares the counters with those of the server, as each check for mail
    // does.
    void EmptyOutbox() {
        ASSERT_EQ(engine->Run(FolderJob::kCompress, Outbox()).problems, 0u);
        ASSERT_EQ(Synced(Outbox()), "");
        GoOffline();
        using Counting = TImapFoldersCounterStatusTask;
        const ImapService::Place place = engine->service->Locate(*Outbox().Handle());
        const auto task = std::make_shared<Counting>(*place.account, place.mirror, Counting::Reason::Asked);
        EXPECT_TRUE(engine->Await<Status>([&](auto done) {
            task->onDone = done;
            place.account->Add(task, ImapService::Trigger::Asked);
        }));
    }
    // Returns the mail in local folders, which must be drafts, and deletes it.
    std::string TakeKept() {
        std::string kept;
        for (const TMailFolder* each : engine->Tree().All()) {
            if (each->IsImap() || !each->HasMessageBase()) continue;
            kept += Local(*each);
            for (const MessageNumber number : Find(*each))
                EXPECT_EQ(GetOutgoingState(*each->Handle()->OpenBase()->GetRecord(number)),
                          OutgoingState::Draft);
            EXPECT_TRUE(each->Handle()->OpenBase()->DeleteMessages(Find(*each), true));
            EXPECT_TRUE(each->Handle()->OpenBase()->Compress());
        }
        return kept;
    }
    // Queues a message as a run leaves it that has sent it and then crashed.
    void QueueSent(const std::string& subject, const std::string& headers = "") {
        Queue(subject, headers);
        SendingJournal journal(engine->transfer.files, Account().GetFile(DataFiles::AccountSendingJournal));
        ASSERT_TRUE(journal.Open());
        ASSERT_TRUE(journal.Note(Find(Outbox(), subject).back(), SendingJournal::State::Taken));
    }
    void Settle() {
        MailTransfer settling(engine->transfer, engine->store, engine->centre, engine->checkers);
        const std::size_t otherJobs = engine->centre.Jobs().size();
        settling.SettleEarlierRun(Account());
        ExpectFiled(otherJobs);
    }
};

INSTANTIATE_TEST_SUITE_P(Profiles, SentMail, ::testing::ValuesIn(ProviderServer::kProfiles),
                         [](const auto& test) { return std::string(test.param); });

TEST_P(SentMail, IsFiledOnce) {
    Send("a");
    EXPECT_EQ(Other("show(profile.sent)"), "a:S");
    EXPECT_EQ(Synced(*engine->Tree().Sent()), "a:S");

    // A run that crashed has sent this one, and the server's copy was not listed yet.
    QueueSent("c");
    Other("add(profile.sent, 'c', flags=['\\\\Seen'])");
    Settle();
    EXPECT_EQ(Other("show(profile.sent)"), "a:S c:S");

    // The server's copies come late, and other mail is waiting.
    engine->transfer.serverCopyLimit = 12s;
    MailTransfer transfer(engine->transfer, engine->store, engine->centre, engine->checkers);
    Other("profile.files_sent = False; del sent_mail[:]");
    for (const auto& [subject, count] : {std::pair("d", "1"), {"e", "2"}}) {
        Queue(subject);
        ASSERT_TRUE(transfer.Send(Account()));
        EXPECT_TRUE(Eventually([&] { return Other("print(len(sent_mail), end='')") == count; }));
    }
    Other("add(profile.sent, 'd', 'e', flags=['\\\\Seen'])");
    EXPECT_TRUE(Eventually([&] { return Outbox().GetCounts().total == 0; }));
    EXPECT_EQ(Other("show(profile.sent)"), "a:S c:S d:S e:S");

    // The answer to the upload is lost. Sizes may be estimates.
    Other("cut('APPEND')");
    engine->transfer.filesSentMail = {};
    Send("b");
    EXPECT_EQ(Other("show(profile.sent)"), "a:S b:S c:S d:S e:S");
}

TEST_P(SentMail, IsFiledOnceAfterACrashDuringItsMove) {
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox());
    ASSERT_EQ(Synced(*engine->Tree().Sent()), "");
    QueueSent("a");
    const Ref<FolderHandle> sent = engine->Tree().Sent()->Handle();
    const TImapFolderWatcher::State state = engine->service->Locate(*sent).mirror->GetState();
    engine->actions.Moves()
        ->Begin({Outbox().Handle()->BaseFile(), sent->BaseFile(), Find(Outbox()), state.uidNext,
                 state.uidValidity})
        .Keep();
    Other("copy_entry(find_mailbox('" + Name("Work") + "'), find('" + Name("Work") +
          "', 'a'), find_mailbox(profile.sent))");
    Start();
    FolderTurn busy({Outbox().Number()});
    engine->actions.SettleInterruptedMoves();
    MailTransfer settling(engine->transfer, engine->store, engine->centre, engine->checkers);
    const std::size_t otherJobs = engine->centre.Jobs().size();
    settling.SettleEarlierRun(Account());
    // The message must not be claimed before its move is finished.
    const auto isClaimed = [&] {
        queue->Drain();
        return OutgoingClaim::IsHeldBy(OutgoingClaim::Holder::Sending, *Outbox().Handle(),
                                       Find(Outbox()).front());
    };
    EXPECT_FALSE(WaitUntil(isClaimed, 1s));
    busy.Release();
    ExpectFiled(otherJobs + 1); // It has connected.
    EXPECT_EQ(Other("print(len(find_mailbox(profile.sent).entries), end='')"), "1");
}

TEST_P(SentMail, KeepsItsBlindRecipientsInTheOnlyCopy) {
    const std::string blind = "Bcc: eve@mail.test\r\n",
                      countBlind =
                          "print(sum(b'eve@' in e.message.raw for e in find_mailbox(profile.sent).entries), "
                          "end='')";
    const bool foldsCopies = GetParam() == std::string_view("gmail"); // It keeps the first text.
    TMailFolder& sent = *engine->Tree().Sent();
    // Time enough to connect again after each cut. The small provider makes no copies.
    if (GetParam() != std::string_view("small")) engine->transfer.serverCopyLimit = 60s;
    Send("a", blind);
    for (const auto& [subject, command] :
         {std::pair("b", "APPEND"), {"c", "UID STORE"}, {"d", "UID EXPUNGE"}}) {
        Other("cut('" + std::string(command) + "')");
        Send(subject, blind);
        Other("del interruptions[:]");
    }
    const std::string all = Other("show(profile.sent)");
    EXPECT_EQ(all, "a:S b:S c:S d:S");
    EXPECT_EQ(Synced(sent), all);
    EXPECT_EQ(Other(countBlind), foldsCopies ? "0" : "4");
    EXPECT_EQ(Other("print(sum(b'eve@' in each for each in sent_mail), end='')"), "0");
    EXPECT_TRUE(sent.Handle()->OpenBase()->ForEach({}, [](const MessageRow& row) {
        EXPECT_THAT(std::string(row.Text(MessageField::RecipientAddresses)), HasSubstr("eve@mail.test"));
        return true;
    }));
    if (foldsCopies) return;

    // The program was killed when both copies were there, and the phone has flagged the server's.
    QueueSent("e", blind);
    Other(
        "add(profile.sent, 'e', flags=['\\\\Seen', '\\\\Flagged']); "
        "add(profile.sent, 'e', flags=['\\\\Seen'], headers='Bcc: eve@mail.test\\r\\n')");
    Settle();
    EXPECT_EQ(Other("show(profile.sent)"), all + " e:FS");
    // This provider's copy has everything.
    QueueSent("f", blind);
    Other("add(profile.sent, 'f', flags=['\\\\Seen'], headers='Bcc: eve@mail.test\\r\\n'); del log[:]");
    Settle();
    EXPECT_EQ(Other("show(profile.sent)"), all + " e:FS f:S");
    EXPECT_EQ(Other("print(sum('APPEND' in line for line in log), end='')"), "0");
    EXPECT_EQ(Other(countBlind), "6");
}

TEST_P(SentMail, WhatThePhoneTakesFromTheOutboxIsNotSentFromHere) {
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox());
    Queue("a");
    Queue("b");
    ASSERT_EQ(Synced(Outbox()), "a: b:");
    GoOffline(); // There is no news from the server.
    Other("move('" + Name("Work") + "', 'a', profile.sent)");
    MailTransfer transfer(engine->transfer, engine->store, engine->centre, engine->checkers);
    const std::size_t otherJobs = engine->centre.Jobs().size();
    ASSERT_TRUE(transfer.Send(Account()));
    ExpectFiled(otherJobs + 1); // It has connected.
    EXPECT_EQ(Other("print(len(sent_mail), b'Subject: b' in sent_mail[0], end='')"), "1 True");
    EXPECT_EQ(Other("show(profile.sent)"), "a: b:S");

    // The phone deletes the next message while a large one is being sent.
    Queue("c");
    Queue("d");
    engine->transfer.delivered = [this](auto&&...) {
        Other("delete('" + Name("Work") + "', 'd')");
        test.clock.Advance(1min);
    };
    ASSERT_TRUE(transfer.Send(Account()));
    EXPECT_TRUE(Eventually([&] { return Find(Outbox(), "c").empty() && Find(Outbox(), "d").empty(); }));
    EXPECT_EQ(Other("print(len(sent_mail), end='')"), "2");
}

TEST_P(SentMail, LeavesAnOutboxOnAServerWithHabits) {
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox());
    Queue("a");
    GoOffline();
    std::optional<bool> mayRetry;
    engine->transfer.notSent = [&](const auto&, const std::vector<UnsentMessage>& messages) {
        for (const UnsentMessage& each : messages) queue->Post([&, each] { mayRetry = each.mayRetry; });
        return true;
    };
    MailTransfer transfer(engine->transfer, engine->store, engine->centre, engine->checkers);
    const std::string password = Account().GetPassword();
    for (const bool isKnown : {true, false}) {
        if (isKnown) Other("refuse('LOGIN', 'NO [AUTHENTICATIONFAILED] Invalid credentials')");
        Account().SetPassword(isKnown ? password : "");
        mayRetry.reset();
        ASSERT_TRUE(transfer.Send(Account()));
        ASSERT_TRUE(Eventually([&] { return mayRetry.has_value(); }));
        EXPECT_FALSE(*mayRetry) << isKnown; // Each attempt would ask for the password.
    }
    Account().SetPassword(password);

    // It is busy, flags whatever is in its folder for drafts, and cannot read one that the phone has made.
    // The flag can only be taken away until the folder is selected again.
    Other("box = find_mailbox('" + Name("Work") + "')" + R"(
taken = set()
Entry.all_flags = lambda self: self.flags | self.message.flags | (
    {'\\Draft'} if self in box.entries and self not in taken else set())
Entry.change = lambda self, add=(), remove=(), change=Entry.change: (
    taken.add(self) if '\\Draft' in remove else None, change(self, add, remove))
Session.do_select = lambda self, words, select=Session.do_select: (taken.clear(), select(self, words))[1]
)");
    Other("refuse('UID SEARCH', 'NO [LIMIT] Slow down', 3)");
    Other("add('" + Name("Work") + "', 'b'); refuse('UID FETCH', 'NO The message is damaged')");
    ASSERT_TRUE(transfer.Send(Account()));
    EXPECT_TRUE(Eventually([&] {
        return Find(Outbox(), "a").empty() &&
               std::ranges::none_of(engine->centre.Jobs(), [](const ConnectionCentre::Job& job) {
                   return job->Kind() == "smtp" && !job->HasEnded();
               });
    }));
    EXPECT_EQ(Other("print(len(sent_mail), end='')"), "1");
    EXPECT_EQ(Other("show(profile.sent)"), "a:S");
}

TEST_P(SentMail, IsNothingThatAnotherComputerHoldsBack) {
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox());
    MailTransfer transfer(engine->transfer, engine->store, engine->centre, engine->checkers);
    const auto hasEnded = [&] {
        return std::ranges::none_of(engine->centre.Jobs(), [](const ConnectionCentre::Job& job) {
            return job->Kind() == "smtp" && !job->HasEnded();
        });
    };
    for (const char* cut : {"", "UID STORE"}) {
        Queue("a");
        Synced(Outbox());
        Other("mark('" + Name("Work") + "', 'a', '\\\\Draft')");
        if (*cut) Other("cut('" + std::string(cut) + "')");
        ASSERT_TRUE(transfer.Send(Account()));
        EXPECT_TRUE(Eventually(hasEnded));
        EXPECT_EQ(Other("print(len(sent_mail), end='')"), "0") << cut;
        ASSERT_FALSE(Find(Outbox(), "a").empty());
        const auto held = Outbox().Handle()->OpenBase()->GetRecord(Find(Outbox(), "a").back());
        ASSERT_TRUE(held);
        EXPECT_EQ(GetOutgoingState(*held), OutgoingState::Draft) << cut;
        // If the connection broke, the flag comes back with the next one.
        EXPECT_TRUE(Eventually([&] {
            return Other("print('\\\\Draft' in find('" + Name("Work") + "', 'a').all_flags(), end='')") ==
                   "True";
        }));
        Other("delete('" + Name("Work") + "', 'a')");
    }
    Send("b");
}

TEST_P(SentMail, LeavesAlthoughTheServerFailsAfterItsUpload) {
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox());
    ASSERT_EQ(Synced(Outbox()), "");
    // Servers without UIDPLUS are asked for the UID.
    for (const auto& [subject, failure] :
         {std::pair("a", "cut('UID SEARCH')"), {"b", "refuse('UID SEARCH', 'NO [LIMIT] Slow down')"}}) {
        Other("del sent_mail[:]; " + std::string(failure));
        Send(subject);
        EXPECT_EQ(Other("print(len(sent_mail), end='')"), "1") << failure;
    }
}

TEST_P(SentMail, IsNothingThatAReplacedOutboxLacks) {
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox());
    const std::string work = "'" + Name("Work") + "'";
    // The phone may have used the new mailbox already.
    const std::pair<std::string, std::string> cases[] = {{"", "1"}, {"d", "1"}, {"", "last.uid + 1"}};
    for (const auto& [later, uidNext] : cases) {
        SCOPED_TRACE(later + uidNext);
        Send("a");
        EmptyOutbox();
        Queue("b");
        Other("add(" + work + ", 'c', 'x')");
        ASSERT_EQ(Synced(Outbox()), "b: c: x:");
        Other("find_mailbox(" + work + ").entries.pop()");
        ASSERT_EQ(Synced(Outbox()), "b: c:");
        GoOffline();
        Other("last = find_mailbox(" + work + ").entries[-1]; mailboxes.remove(find_mailbox(" + work +
              ")); create(" + work + "); find_mailbox(" + work + ").next = " + uidNext);
        Start();
        if (!later.empty()) Queue(later);
        for (int i = 0; i < 2; ++i) EXPECT_EQ(Synced(Outbox()), later.empty() ? "" : later + ":");
        EXPECT_EQ(TakeKept(), "b: c:");
        Other("find_mailbox(" + work + ").entries.clear()");
    }
}

// Some servers derive UIDNEXT from the messages that are left, so an empty Outbox looks like a new one.
TEST_P(SentMail, IsNotKeptAsADraft) {
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox());
    for (const std::string server :
         {"Mailbox.next = property(lambda self: max([0] + [each.uid for each in self.entries]) + 1, "
          "lambda self, value: None)",
          "del Mailbox.next\nfor box in mailboxes: box.next = 1000"}) {
        SCOPED_TRACE(server);
        Other(server);
        Send("a");
        EmptyOutbox();
        TakeNotices();
        engine->transfer.filesSentMail = {};
        for (const std::string command : {"APPEND", "UID MOVE", "UID STORE"}) {
            SCOPED_TRACE(command);
            Queue("b");
            Other("cut('" + command + "')");
            EXPECT_TRUE(Store("new", "", Find(Outbox(), "b").back()).AllDone());
            Send("c");
            Other("del interruptions[:]");
            EmptyOutbox();
        }
        // The phone sends a draft of this computer.
        Queue("d");
        ASSERT_EQ(Synced(Outbox()), "d:");
        GoOffline();
        Other("move('" + Name("Work") + "', 'd', profile.sent)");
        EXPECT_EQ(Synced(Outbox()), "");
        EXPECT_EQ(TakeKept(), "");
        EXPECT_THAT(TakeNotices(), ::testing::IsEmpty());
    }
}

TEST_P(SentMail, CountsAsQueuedOnlyIfItCanLeave) {
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox());
    ASSERT_EQ(Synced(Outbox()), "");
    const bool tellsUids = GetParam() != std::string_view("zoho"); // The others have UIDPLUS.
    if (!tellsUids) Other("refuse('UID SEARCH', 'NO Not today')");
    const ActionResult queued = Store("a");
    EXPECT_EQ(queued.AllDone(), tellsUids);
    EXPECT_EQ(queued.copies.size(), tellsUids ? 1u : 0u);
    ASSERT_EQ(Synced(Outbox()), "a:");
    const auto record = Outbox().Handle()->OpenBase()->GetRecord(Find(Outbox(), "a").front());
    ASSERT_TRUE(record);
    EXPECT_EQ(GetOutgoingState(*record), tellsUids ? OutgoingState::Queued : OutgoingState::Draft);
}

TEST_P(SentMail, DoesNotLeaveAgainUnaskedForThoseWhoHaveIt) {
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox());
    Queue("a", "Cc: eve@mail.test\r\n");
    Other("refuse('RCPT', '250 ok'); refuse('RCPT', '452 too many'); refuse('RCPT', '550 no such user')");
    MailTransfer transfer(engine->transfer, engine->store, engine->centre, engine->checkers);
    ASSERT_TRUE(transfer.Send(Account()));
    const auto isParked = [&] {
        const auto message = Outbox().Handle()->OpenBase()->GetMessage(Find(Outbox(), "a").back());
        return message && GetOutgoingState((*message)->record) == OutgoingState::Draft &&
               MayHaveArrived((*message)->record) &&
               (*message)->Memo().find("bob@mail.test") != std::string::npos;
    };
    EXPECT_TRUE(Eventually(isParked));
    EXPECT_EQ(Other("print(len(sent_mail), end='')"), "1");
}

TEST_P(SentMail, IsNothingThatThePhoneHasMovedToTheOutbox) {
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox());
    Other("add('INBOX', 'a', flags=['\\\\Draft'])");
    ASSERT_EQ(Synced(Inbox()).front(), 'a');
    GoOffline();
    EXPECT_TRUE(Set(Inbox(), "a", {.clearFlags = MessageFlag::Parked}).AllDone());
    Other("move('INBOX', 'a', '" + Name("Work") + "')");
    // The change follows the message, whichever folder is listed first.
    for (const TMailFolder* folder : {&Outbox(), &Inbox(), &Outbox()}) Synced(*folder);
    const auto moved = Outbox().Handle()->OpenBase()->GetRecord(Find(Outbox(), "a").back());
    ASSERT_TRUE(moved);
    EXPECT_EQ(GetOutgoingState(*moved), OutgoingState::Draft);
}

}
}
