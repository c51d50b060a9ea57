/*
 * Tests whole lives of a mail store on real files: one store loads, changes folders and closes, or
 * is killed, and a second one on the same data folder must show the same tree, counters and
 * messages. Between the two, some tests harm the files or leave a deletion half done. Others stay
 * within one life and check searching, deletion targets, watchers and moves while mail arrives.
 * File puts messages into folders, Picture turns all trees into comparable lines, and TakeNotices
 * shows whether the user was told of a repair. Counters are compared after the main queue was
 * drained wherever other threads took part.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <set>
#include <thread>

#include "core/Log.h"
#include "store/folders/DeletedBases.h"
#include "store/folders/ExpectedPath.h"
#include "store/folders/MailStore.h"
#include "support/TestContext.h"
#include "support/WaitUntil.h"

namespace mailer {

// GoogleTest finds this through the namespace of FolderCounts, so it has to stay outside the
// unnamed namespace below.
void PrintTo(const FolderCounts& counts, std::ostream* out) { *out << counts.total << "/" << counts.unread; }

namespace {

namespace fs = std::filesystem;
using Strings = std::vector<std::string>;

MessageNumber File(TMailFolder& folder, const std::string& subject, std::uint32_t flags = 0) {
    NewMessage message =
        NewMessage::FromBytes("From: ann@example.org\r\nSubject: " + subject + "\r\n\r\nHello\r\n");
    message.flags = flags;
    const auto number = folder.Handle()->OpenBase()->AddMessage(message);
    // A failure is noted but does not end the test, since this function returns a value; the
    // number is then 0.
    EXPECT_TRUE(number) << number.error().text;
    return number ? *number : 0;
}

// Every folder as "path total/unread".
Strings Picture(const MailStore& store) {
    Strings lines;
    for (const auto& account : store.Accounts().All())
        for (const TMailFolder* folder : store.Folders(*account).All()) {
            const FolderCounts counts = folder->GetCounts();
            lines.push_back(folder->GetPath() + " " + std::to_string(counts.total) + "/" +
                            std::to_string(counts.unread));
        }
    return lines;
}

// Waits for the counting that follows a crash.
void UntilCounted(MailStore& store, platform::RequestQueue& queue) {
    // Waits for every folder's handle first and drains the queue afterwards, so that requests
    // which the counting left for the main thread are done before counters are compared.
    for (const auto& account : store.Accounts().All())
        for (const TMailFolder* folder : store.Folders(*account).All())
            EXPECT_TRUE(WaitUntil([&] { return folder->Handle()->CountsKnown(); }));
    queue.Drain();
}

TEST(MailStore, CountsThatCouldNotBeSavedAreTakenAgain) {
    TestContext test;
    {
        MailStore store(test.context);
        ASSERT_TRUE(store.Load() && store.AddAccount("Ann"));
        store.Close();
    }
    {
        MailStore store(test.context);
        ASSERT_TRUE(store.Load());
        const Ref<TUser> ann = store.Accounts().All().front();
        File(*store.Folders(*ann).Inbox(), "new");
        const fs::path tree = ann->GetFile(DataFiles::AccountFolders), away = test.folder / "away";
        // With a directory in place of the file, the counters can't be written at Close, whatever
        // rights the user of the test has. Putting the old file back gives a tree that knows
        // nothing of the message.
        fs::rename(tree, away);
        fs::create_directory(tree);
        store.Close();
        EXPECT_FALSE(TakeNotices().empty());
        fs::remove(tree);
        fs::rename(away, tree);
    }
    MailStore store(test.context);
    ASSERT_TRUE(store.Load());
    UntilCounted(store, test.mainQueue);
    // The stored tree still says 0/0, so 1/1 can only come from counting the base again.
    EXPECT_EQ(store.Folders(*store.Accounts().All().front()).Inbox()->GetCounts(), (FolderCounts{1, 1}));
}

TEST(MailStore, ALifeEndedByForceGoesOn) {
    TestContext test;
    // The store lives in a child process because SIGKILL runs no destructors and no handlers: its
    // files stay just as they were at that moment.
    const pid_t child = fork();
    if (child == 0) {
        MailStore store(test.context);
        bool good = bool(store.Load());
        FolderTree& ann = store.Folders(**store.AddAccount("Ann"));
        FolderTree& bob = store.Folders(**store.AddAccount("Bob", MailProtocol::Imap));
        // Place 0 puts Friends before Inbox, which the expected list below shows.
        TMailFolder& friends = **ann.Add(ann.Root(), "Friends", 0, 0);
        TMailFolder& work = **ann.Add(ann.Root(), "Work");
        TMailFolder& old = **ann.Add(work, "Old");
        TMailFolder& doomed = **ann.Add(*ann.Inbox(), "Doomed");
        File(friends, "one");
        File(friends, "two", MessageFlag::Read);
        File(old, "three");
        File(doomed, "four");
        File(*bob.Inbox(), "five");
        good &= bool(ann.Rename(work, "Büro")) && bool(ann.Move(work, friends)) && bool(ann.Remove(doomed));
        store.Save();
        File(friends, "six"); // its counters are not stored any more
        // Any failed step ends the child with SIGTERM instead, so the parent's check of the signal
        // reports it.
        std::raise(good ? SIGKILL : SIGTERM);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    ASSERT_EQ(WTERMSIG(status), SIGKILL);

    MailStore store(test.context);
    ASSERT_TRUE(store.Load());
    UntilCounted(store, test.mainQueue);
    // Friends holds one, two and six, of which two is read: 3/2, though 2/1 was saved. Old came
    // along with Work, now Büro, and Doomed is gone with its message. Bob uses IMAP and gets only
    // an Inbox.
    const Strings expected{
        "\\\\Ann\\Friends 3/2", "\\\\Ann\\Friends\\Büro 0/0", "\\\\Ann\\Friends\\Büro\\Old 1/1",
        "\\\\Ann\\Inbox 0/0",   "\\\\Ann\\Outbox 0/0",        "\\\\Ann\\Sent 0/0",
        "\\\\Ann\\Trash 0/0",   "\\\\Bob\\Inbox 1/1"};
    EXPECT_EQ(Picture(store), expected);
    // Friends 3/2 and Old 1/1 make 4/3; Bob's message belongs to another tree.
    EXPECT_EQ(store.Folders(*store.Accounts().FindUser("ann")).Root().GetSubfolderCounts(),
              (FolderCounts{4, 3}));
    store.Close();
    EXPECT_EQ(TakeNotices(), Strings());

    // No file is left that no folder and no setting needs.
    std::set<std::string> bases;
    for (const auto& account : store.Accounts().All())
        for (const TMailFolder* folder : store.Folders(*account).All())
            bases.insert(folder->Handle()->BaseFile().parent_path());
    for (const auto& entry : fs::recursive_directory_iterator(test.context.dataFolder)) {
        const std::string name = entry.path().filename();
        EXPECT_FALSE(name.ends_with(".new") || name.ends_with(".inuse")) << entry.path();
        // Directories directly in the data folder belong to accounts. Any deeper one must be the
        // base of a folder, so a directory left behind by Doomed would be found here.
        const bool isBase = entry.is_directory() && entry.path().parent_path() != test.context.dataFolder;
        EXPECT_TRUE(!isBase || bases.contains(entry.path())) << entry.path();
    }
}

TEST(MailStore, AHarmedTreeLosesNoMessage) {
    for (const Damage damage : kAllDamage) {
        SCOPED_TRACE(static_cast<int>(damage));
        TestContext test;
        fs::path tree;
        // One life of the store on a day of its own. Moving the clock on gives each life a dated
        // copy of the tree.
        const auto day = [&](const std::function<void(MailStore&)>& events) {
            MailStore store(test.context);
            EXPECT_TRUE(store.Load());
            events(store);
            store.Close();
            test.clock.Advance(std::chrono::days(1));
        };
        day([&](MailStore& store) {
            FolderTree& ann = store.Folders(**store.AddAccount("Ann"));
            File(**ann.Add(*ann.Inbox(), "Early"), "one");
            tree = ann.Account().GetFile(DataFiles::AccountFolders);
        });
        // The second day's copy was made while loading, before Late existed. When the tree is
        // restored from it, Early is back in its place, but Late has to be found by its message
        // base.
        day([&](MailStore& store) { File(**store.MakeFolder("\\\\Ann\\Late", store.Root()), "two"); });
        Harm(tree, damage);
        // Drops what was reported so far, so that the notices checked next belong to the repair.
        TakeNotices();
        day([&](MailStore& store) {
            UntilCounted(store, test.mainQueue);
            const TMailFolder* early = store.FindFolder("\\\\Ann\\Inbox\\Early");
            // Leaves only this lambda if it fails; the store is still closed and the day still
            // passes.
            ASSERT_TRUE(early);
            EXPECT_EQ(early->GetCounts().total, 1);
            // One message in Early and one in Late, wherever the latter was recovered.
            EXPECT_EQ(store.Folders(early->Account()).Root().GetSubfolderCounts().total, 2);
            EXPECT_FALSE(TakeNotices().empty());
        });
        // The repair must have been stored: both messages are still there, and nothing is left to
        // report.
        day([&](MailStore& store) {
            EXPECT_EQ(store.Folders(*store.Accounts().FindUser("Ann")).Root().GetSubfolderCounts().total, 2);
            EXPECT_TRUE(TakeNotices().empty());
        });
    }
}

TEST(FolderTree, FoldersThatLostTheirPlaceComeBack) {
    const struct {
        const char* what;
        // With 99 the parent does not exist; with 7 and 6 A and B are each below the other; with 6
        // and 6 A is its own parent and still has B.
        std::int32_t parentOfA,
            parentOfB; // storage ids: the root is 1, Inbox 2 ... Trash 5, A 6, B below it 7
    } cases[] = {{"parent gone", 99, 6}, {"circle", 7, 6}, {"below itself", 6, 6}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        TestContext test;
        {
            MailStore store(test.context);
            ASSERT_TRUE(store.Load());
            FolderTree& ann = store.Folders(**store.AddAccount("Ann"));
            TMailFolder& a = **ann.Add(ann.Root(), "A");
            TMailFolder& b = **ann.Add(a, "B");
            // The cases use fixed ids, so a change in how they are given out must stop the test
            // here.
            ASSERT_EQ(a.StorageId(), 6u);
            File(b, "one");
            // Set directly, because the tree's own functions keep parents and lists in step.
            a.Set(FolderProperty::Parent, c.parentOfA);
            b.Set(FolderProperty::Parent, c.parentOfB);
            store.Close();
        }
        MailStore store(test.context);
        ASSERT_TRUE(store.Load());
        const TMailFolder* a = store.FindFolder("\\\\Ann\\Recovered mail\\A");
        ASSERT_TRUE(a);
        // Only B may be left below A. In the last case A was also in its own list and must have
        // been taken out.
        EXPECT_EQ(a->Subfolders().size(), 1u);
        EXPECT_EQ(a->GetSubfolderCounts().total, 1);
        // One notice for the lost folders; their bases are still in use and cause no second one.
        EXPECT_EQ(TakeNotices().size(), 1u);
    }
}

TEST(FolderTree, ADeletionCutShortIsFinishedOrUndone) {
    TestContext test;
    fs::path kept, gone, account;
    {
        MailStore store(test.context);
        ASSERT_TRUE(store.Load());
        // An account whose name ends like a deleted base. Its directory must survive.
        account = (*store.AddAccount("Mail.gone"))->GetHomeDir();
        FolderTree& ann = store.Folders(**store.AddAccount("Ann"));
        File(*ann.Inbox(), "one");
        kept = ann.Inbox()->Handle()->BaseFile().parent_path();
        gone = ann.Account().GetHomeDir() / "0123ABCD.EF0.gone";
        store.Close();
    }
    // Copies before renaming, as both directories come from the Inbox's base. No folder uses the
    // copy's name, so its deletion is to be finished; the Inbox still needs the other one, so that
    // deletion is to be undone.
    fs::copy(kept, gone);
    fs::rename(kept, kept.string() + ".gone");
    MailStore store(test.context);
    ASSERT_TRUE(store.Load());
    // The deletion may go on after Load has returned, so the directories are checked only now.
    AwaitDeletedBases();
    EXPECT_TRUE(fs::exists(kept));
    EXPECT_FALSE(fs::exists(gone));
    EXPECT_TRUE(fs::exists(account));
    EXPECT_EQ(TakeNotices(), Strings());
}

TEST(FolderTree, ADeletionCutShortIsNotedOnce) {
    struct Case {
        const char *suffix, *line;
    };
    // Only the first suffix changes the line that was added below; with the two others it stays
    // the same.
    for (const Case& c : {Case{"-0.gone", "         20450 m1"}, // One of two copies is left.
                          {"-1.gone", "        20450c m1"},     // Message 1 came from another account.
                          {".gone", "        20450c m1"}}) {
        SCOPED_TRACE(c.suffix);
        TestContext test;
        {
            MailStore store(test.context);
            ASSERT_TRUE(store.Load());
            const Ref<TUser> account = *store.AddAccount("Ann");
            ASSERT_TRUE(account->Retrieved().Add({"        20450c m1"}));
            TMailFolder& inbox = *store.Folders(*account).Inbox();
            NewMessage message = NewMessage::FromBytes("Subject: m1\r\n\r\n");
            // The same id as in the retrieved line, which connects the message with it.
            message.serverId = "m1";
            ASSERT_TRUE(inbox.Handle()->OpenBase()->AddMessage(message));
            store.Close();
            // Copied after Close, when the base is complete. The copy holds the same message as
            // the Inbox and stands for a base whose deletion was interrupted.
            fs::copy(inbox.Handle()->BaseFile().parent_path(),
                     account->GetHomeDir() / ("0123ABCD.EF0" + std::string(c.suffix)));
        }
        MailStore store(test.context);
        ASSERT_TRUE(store.Load());
        AwaitDeletedBases();
        EXPECT_EQ(store.Accounts().All().front()->Retrieved().All(), Strings{c.line});
    }
}

TEST(FolderTree, APlaceThatTheUserChoseIsNoLostFolder) {
    TestContext test;
    {
        MailStore store(test.context);
        ASSERT_TRUE(store.Load());
        FolderTree& ann = store.Folders(**store.AddAccount("Ann"));
        TMailFolder& folder = **ann.Add(ann.Root(), "Old");
        File(folder, "one");
        // An account's directory is moved and deleted with the account.
        EXPECT_FALSE(ann.MoveBaseTo(folder, ann.Account().GetHomeDir() / "old"));
        // The closing slash is deliberate: a directory written this way must work as well.
        ASSERT_TRUE(ann.MoveBaseTo(folder, test.context.dataFolder / "old/"));
        store.Close();
    }
    MailStore store(test.context);
    ASSERT_TRUE(store.Load());
    EXPECT_EQ(TakeNotices(), Strings());
    // The chosen place is outside Ann's directory, so the root account is asked too; neither may
    // take it for a lost base.
    for (FolderTree* tree : {&store.Folders(store.Root()), &store.Folders(*store.Accounts().FindUser("Ann"))})
        EXPECT_EQ(*tree->RestoreLostFolders(), 0);
    TMailFolder& folder = *store.FindFolder("\\\\Ann\\Old");
    EXPECT_EQ(folder.Handle()->OpenBase()->GetCounters()->live, 1);

    const std::filesystem::path usual = folder.Account().GetHomeDir() / folder.Get(FolderProperty::BaseName);
    // Naming the usual place outright, again with a closing slash, must count as moving back, so
    // BaseFolder becomes empty.
    EXPECT_TRUE(folder.Tree().MoveBaseTo(folder, usual / ""));
    EXPECT_EQ(folder.Get(FolderProperty::BaseFolder), "");
    EXPECT_EQ(folder.Handle()->OpenBase()->GetCounters()->live, 1);
}

TEST(FolderTree, CountersRiseByDifferenceAndWatchersHearOnce) {
    TestContext test;
    MailStore store(test.context);
    ASSERT_TRUE(store.Load());
    FolderTree& ann = store.Folders(**store.AddAccount("Ann"));
    TMailFolder& below = **ann.Add(*ann.Inbox(), "Below");
    // Gets the changes from making the account and the folder out of the way before watching
    // begins.
    test.mainQueue.Drain();

    std::map<std::uint32_t, int> heard;
    std::size_t added = 0;
    // Declared after the variables that it writes to, so it is destroyed before them.
    const EventWatcher watcher = store.Changes().Watch([&](const FolderChange& change) {
        if (change.counts) ++heard[change.folder];
        added += change.messages.added.size();
    });
    std::thread other([handle = below.Handle()] {
        for (int i = 0; i < 20; ++i)
            EXPECT_TRUE(handle->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: x\r\n\r\nx\r\n")));
    });
    other.join();
    // The main thread ran no requests while the messages came in, so all twenty are handled here
    // at once.
    test.mainQueue.Drain();
    // Twenty messages, but one report of new counters for the folder and for each one above it.
    EXPECT_EQ(heard, (std::map<std::uint32_t, int>{
                         {ann.Root().Number(), 1}, {ann.Inbox()->Number(), 1}, {below.Number(), 1}}));
    EXPECT_EQ(added, 20u);
    EXPECT_EQ(ann.Inbox()->GetSubfolderCounts(), (FolderCounts{20, 20}));

    // A move within the account keeps the object, so below can still be used. Its 20/20 leave
    // Inbox and arrive under Trash, and the root's sum stays the same.
    ASSERT_TRUE(ann.Move(below, *ann.Trash()));
    EXPECT_EQ(ann.Inbox()->GetSubfolderCounts(), FolderCounts{});
    EXPECT_EQ(ann.Root().GetSubfolderCounts(), (FolderCounts{20, 20}));
    // Taken before Remove, since the folder may not be used afterwards. Whoever holds the token
    // learns of the removal.
    const std::stop_token removal = below.Handle()->GetRemovalToken();
    ASSERT_TRUE(ann.Remove(below));
    EXPECT_TRUE(removal.stop_requested());
    EXPECT_EQ(ann.Root().GetSubfolderCounts(), FolderCounts{});
}

TEST(MailStore, FoldersAreFoundByEveryNameThatWasStored) {
    TestContext test;
    MailStore store(test.context);
    ASSERT_TRUE(store.Load());
    const auto account = *store.AddAccount("Ann");
    FolderTree& ann = store.Folders(*account);
    TMailFolder& folder = **store.MakeFolder("Keep\\Deleted", *account);
    // Without escapes this begins with three backslashes: two start a full path, and the third
    // follows an empty account name, which means the root account.
    TMailFolder& shared = **store.MakeFolder("\\\\\\Shared", *account);
    EXPECT_TRUE(shared.Account().IsRoot());
    for (const char* path : {"\\\\ann\\keep\\deleted", "\\\\Ann\\ Keep \\ Deleted"})
        EXPECT_EQ(store.FindFolder(path), &folder) << path;
    // No path, a path that leaves out a level, an unknown account, and a name below a folder that
    // has none.
    for (const char* path : {"", "\\\\Ann\\Deleted", "\\\\Bob\\Keep", "\\\\Ann\\Keep\\Deleted\\x"})
        EXPECT_EQ(store.FindFolder(path), nullptr) << path;
    EXPECT_EQ(store.FindFolder("\\\\\\shared"), &shared);

    // Deletion settings name folders by their paths, links by their ids; both follow every change.
    account->Set(AccountProperty::DeleteMode, static_cast<std::int32_t>(DeleteMode::ToFolder));
    account->Set(AccountProperty::DeleteFolderPath, folder.GetPath());
    const std::string link = folder.GetIdText();
    ASSERT_TRUE(ann.Rename(*folder.Parent(), "Hold"));
    ASSERT_TRUE(store.RenameAccount(*account, "Anna"));
    // The path was stored as Keep\Deleted in Ann, and both parts have been renamed since. It still
    // leads to the folder, so the setting was changed along with the names.
    EXPECT_EQ(ann.Inbox()->GetDeleteTarget().folder, &folder);
    EXPECT_EQ(store.FindFolderByLink(link), &folder);
    // Messages in the target folder itself have nowhere further to go and are only marked.
    EXPECT_EQ(folder.GetDeleteTarget().mode, DeleteMode::MarkOnly);
    ASSERT_TRUE(ann.Remove(folder));
    // With the chosen folder gone, deleting falls back to the Trash, which itself can't be
    // removed.
    EXPECT_EQ(ann.Inbox()->GetDeleteTarget().folder, ann.Trash());
    EXPECT_FALSE(ann.Remove(*ann.Trash()));
}

TEST(MailStore, AFolderIsCalledTheSameBeforeAndAfterItIsMade) {
    TestContext test;
    MailStore store(test.context);
    ASSERT_TRUE(store.Load());
    const auto account = *store.AddAccount("Ann");
    for (const char* path : {"\\\\Ann\\$Known$", "\\\\Ann\\Keep\\Deleted", "\\\\\\Shared"}) {
        // Worked out from the path alone, before the folder exists.
        const std::string expected = ExpectedDisplayPath(path);
        EXPECT_EQ((*store.MakeFolder(path, *account))->GetDisplayPath(), expected) << path;
    }
}

TEST(MailStore, MessagesMoveWithTheirFolderToAnotherAccount) {
    TestContext test;
    Strings before;
    {
        MailStore store(test.context);
        ASSERT_TRUE(store.Load());
        FolderTree& ann = store.Folders(**store.AddAccount("Ann"));
        FolderTree& bob = store.Folders(**store.AddAccount("Bob"));
        TMailFolder& top = **ann.Add(ann.Root(), "Top");
        File(top, "one");
        File(**ann.Add(top, "Below"), "two");
        // Read before the move, because a new object then replaces top.
        const std::uint32_t number = top.Number();
        const auto moved = ann.Move(top, *bob.Inbox());
        ASSERT_TRUE(moved);
        EXPECT_EQ((*moved)->Number(), number);
        EXPECT_EQ(store.FindFolder("\\\\Ann\\Top"), nullptr);
        EXPECT_EQ(bob.Root().GetSubfolderCounts().total, 2);
        EXPECT_EQ(ann.Root().GetSubfolderCounts().total, 0);
        File(**moved, "three");
        before = Picture(store);
        store.Close();
    }
    MailStore store(test.context);
    ASSERT_TRUE(store.Load());
    EXPECT_EQ(Picture(store), before);
    // Makes sure that the two equal pictures really contain the move: one came along with Top and
    // three was added afterwards, both unread.
    EXPECT_TRUE(std::ranges::count(before, "\\\\Bob\\Inbox\\Top 2/2"));
    EXPECT_EQ(TakeNotices(), Strings());
}

TEST(MailStore, MailArrivesWhileAFolderMoves) {
    TestContext test;
    MailStore store(test.context);
    ASSERT_TRUE(store.Load());
    FolderTree& ann = store.Folders(**store.AddAccount("Ann"));
    FolderTree& bob = store.Folders(**store.AddAccount("Bob"));
    TMailFolder* folder = *ann.Add(ann.Root(), "Friends");
    std::atomic<int> stored = 0;
    const auto arrive = [&stored](FolderHandle& handle) {
        // Adds 1 only if the message was stored. Two threads do this, so the count is atomic.
        stored += bool(handle.OpenBase()->AddMessage(NewMessage::FromBytes("Subject: x\r\n\r\n")));
    };
    {
        // The job keeps its first handle through all the moves, so that handle has to lead to
        // wherever the messages are now.
        const std::jthread job([&, handle = folder->Handle()](std::stop_token stop) {
            while (!stop.stop_requested()) arrive(*handle);
        });
        // Ends with Ann, so that the moves of her account below take the folder along.
        for (FolderTree* to : {&bob, &ann, &bob, &ann}) {
            // Twenty from this thread make sure that each move has messages to carry, even if the
            // other thread hardly runs.
            for (int i = 0; i < 20; ++i) arrive(*folder->Handle());
            const auto moved = folder->Tree().Move(*folder, to->Root());
            ASSERT_TRUE(moved) << moved.error().text;
            folder = *moved;
        }
        const fs::path home = ann.Account().GetHomeDir();
        for (const fs::path& place : {test.folder / "elsewhere", home}) {
            ASSERT_TRUE(store.MoveAccount(ann.Account(), place));
            arrive(*folder->Handle());
        }
    }
    // The job was stopped and joined at the end of the block above, so stored is final. The
    // folder's counters and the base itself must both agree with it.
    test.mainQueue.Drain();
    EXPECT_EQ(folder->GetCounts().total, stored);
    EXPECT_EQ(folder->Handle()->OpenBase()->GetCounters()->live, stored);
}

}
}
