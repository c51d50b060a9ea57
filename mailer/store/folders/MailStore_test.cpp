#include <gtest/gtest.h>

#include <fstream>

#include "core/Log.h"
#include "store/folders/AccountChoice.h"
#include "store/folders/AccountOrder.h"
#include "support/CrashFiles.h"
#include "support/TestStore.h"

namespace mailer {
namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;

struct StoreFiles : TestStore {
    static void AddMessage(TMailFolder& folder, const std::string& header = "Subject: x") {
        ASSERT_TRUE(folder.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(header + "\r\n\r\n")));
    }
    static int CountMessages(const TMailFolder& folder) { return *folder.Handle()->OpenBase()->Count(); }
};

TEST_F(StoreFiles, MessagesFollowTheirFolderToAnotherDirectory) {
    TMailFolder &folder = Folder("Box"), &other = Folder("Other");
    AddMessage(folder);
    AddMessage(other);
    const fs::path home = folder.Handle()->BaseFile(), elsewhere = test.folder / "elsewhere";
    FolderBase stale = folder.Handle()->OpenBase();
    folder.Set(FolderProperty::BaseFolder, PathMacros(test.context.dataFolder).Compact(elsewhere));
    store.Save();
    EXPECT_EQ(folder.Handle()->BaseFile().parent_path(), elsewhere);
    EXPECT_EQ(CountMessages(folder), 1);
    EXPECT_GT(folder.Get(FolderProperty::BaseKilobytes), 0);
    EXPECT_FALSE(stale->AddMessage(NewMessage::FromBytes("Subject: late\r\n\r\n")));
    EXPECT_FALSE(fs::exists(home.parent_path()));

    EXPECT_FALSE(Folders().MoveBaseTo(other, elsewhere));
    EXPECT_EQ(other.Get(FolderProperty::BaseFolder), "");
    AddMessage(other);
    EXPECT_EQ(CountMessages(other), 2);

    std::ofstream(elsewhere / "letter.txt") << "not ours";
    ASSERT_TRUE(Folders().MoveBaseTo(folder, {}));
    EXPECT_EQ(folder.Handle()->BaseFile(), home);
    EXPECT_EQ(CountMessages(folder), 1);
    EXPECT_TRUE(fs::exists(elsewhere / "letter.txt"));
}

TEST_F(StoreFiles, DeletingAnAccountAtAChosenPlaceLeavesOnlyTheUsersOwnFiles) {
    const fs::path home = test.folder / "chosen", elsewhere = test.folder / "elsewhere";
    const Ref<TUser> bob = *store.AddAccount("Bob", MailProtocol::Pop3, home);
    AddMessage(*store.Folders(*bob).Inbox());
    AddMessage(*store.Folders(*bob).Sent());
    ASSERT_TRUE(store.Folders(*bob).MoveBaseTo(*store.Folders(*bob).Sent(), elsewhere));
    std::ofstream(home / "letter.txt") << "not ours";
    ASSERT_TRUE(store.RemoveAccount(*bob, AccountList::Files::Delete));
    EXPECT_EQ(std::vector<fs::path>(fs::directory_iterator(home), {}), std::vector{home / "letter.txt"});
    EXPECT_FALSE(fs::exists(elsewhere));
}

// The program dies at one point after another.
TEST(StoredFolders, TheTreeOfAnOlderProgramIsTakenOverWhole) {
    const auto record = [](char tag, const std::string& payload) {
        return std::string{2, tag, 2, char(payload.size())} + payload;
    };
    const std::string one("\1\0\0\0", 4), end = "\2\xFF";
    const std::string tree = "\2\4" + record(0, "SENT") + end + record(0, "Inbox") + record(24, one) +
                             record(0, "Old") + record(18, "a@x.org") + record(38, "mine") + end + end +
                             record(0, "Sent Mail") + end + record(0, "Last") + end;
    bool isDone = false;
    for (std::uint64_t sectors = 1; !isDone; sectors += 5) {
        SCOPED_TRACE(sectors);
        ASSERT_LT(sectors, 1000u);
        TestContext test;
        const fs::path home = test.context.dataFolder / "Bob";
        fs::create_directories(home);
        std::ofstream(home / "ACCOUNT.FLX") << tree;
        std::ofstream(home / "ACCOUNT.CFG") << std::string("\x38\0\0\0\x08\0\0\0\x04\0\0\0mine", 16);
        const auto run = [&](StoredFiles& files, const std::function<void(MailStore&)>& work) {
            MailStore store({test.context.dataFolder, files, test.secrets, test.clock, test.mainQueue});
            ASSERT_TRUE(store.Load());
            work(store);
        };
        CrashFiles failing(test.key, UINT64_MAX);
        run(failing, [&](MailStore& store) {
            failing.GiveRoom(sectors * CrashFiles::kSector);
            isDone = store.AddAccount("Bob", MailProtocol::Pop3, home) &&
                     failing.Replace(test.folder / "probe", "x");
        });
        run(test.files, [&](MailStore& store) {
            if (store.Accounts().All().empty()) {
                ASSERT_TRUE(store.AddAccount("Bob", MailProtocol::Pop3, home));
            }
            TUser& bob = *store.Accounts().All()[0];
            EXPECT_EQ(bob.Get(AccountProperty::SaveTemplate), "mine");
            const FolderTree& folders = store.Folders(bob);
            const TMailFolder* old = folders.FindByPath("Inbox\\Old");
            ASSERT_TRUE(old && folders.FindByPath("Last") && folders.Trash());
            EXPECT_EQ(old->Get(FolderProperty::FromAddress), "a@x.org");
            EXPECT_EQ(old->Get(FolderProperty::SaveTemplate), ""); // follows the account's
            EXPECT_EQ(folders.Root().Subfolders().size(), 5u); // also the Outbox and the Trash, but one Sent
        });
    }
    TakeNotices();
}

TEST_F(StoreFiles, DeletedFoldersOfAnOlderProgramStayAway) {
    const fs::path home = test.folder / "old";
    fs::create_directory(home);
    std::ofstream(home / "ACCOUNT.FLX") << "\2\1\2\0\2\3Old\2\xFF"s;
    const Ref<TUser> bob = *store.AddAccount("Bob", MailProtocol::Pop3, home);
    TMailFolder* old = store.Folders(*bob).FindByPath("Old");
    ASSERT_TRUE(old);
    ASSERT_TRUE(store.Folders(*bob).Remove(*old));
    for (const auto& entry : std::vector<fs::path>(fs::directory_iterator(home), {}))
        if (entry.string().find('~') != std::string::npos) fs::remove(entry); // the copies of the tree
    ASSERT_TRUE(store.RemoveAccount(*bob, AccountList::Files::Keep));
    EXPECT_FALSE(store.Folders(**store.AddAccount("Bob", MailProtocol::Pop3, home)).FindByPath("Old"));
}

TEST_F(StoreFiles, AMissingDirectoryIsNamedAndNothingIsCreated) {
    const fs::path elsewhere = test.folder / "disk" / "box", away = test.folder / "away";
    TMailFolder& folder = Folder("Box");
    AddMessage(folder);
    ASSERT_TRUE(Folders().MoveBaseTo(folder, elsewhere));
    ASSERT_TRUE(Folders().MoveBaseTo(Folder("Empty"), test.folder / "disk" / "empty"));
    store.Close();
    fs::rename(test.folder / "disk", away);
    for (const bool isMountPoint : {false, true}) {
        if (isMountPoint) fs::create_directories(elsewhere);
        MailStore later(test.context);
        ASSERT_TRUE(later.Load());
        const TMailFolder& box = *later.FindFolder("\\\\Ann\\Box");
        FolderBase base = box.Handle()->OpenBase();
        for (const auto& problem :
             {base->AddMessage(NewMessage::FromBytes("Subject: y\r\n\r\n")).error(), base->Count().error()})
            EXPECT_NE(problem.text.find(elsewhere.string()), std::string::npos) << problem.text;
        EXPECT_FALSE(box.Handle()->Recount());
        EXPECT_EQ(box.GetCounts().total, 1);
        // A folder that never had messages may make its directory.
        if (isMountPoint) AddMessage(*later.FindFolder("\\\\Ann\\Empty"));
        later.Close();
        EXPECT_TRUE(!fs::exists(elsewhere) || fs::is_empty(elsewhere));
        fs::remove_all(test.folder / "disk");
        if (!isMountPoint) continue;
        fs::rename(away, test.folder / "disk");
    }
    MailStore again(test.context);
    ASSERT_TRUE(again.Load());
    EXPECT_EQ(CountMessages(*again.FindFolder("\\\\Ann\\Box")), 1);
    TakeNotices();
}

TEST_F(StoreFiles, NothingIsStoredWhereTheDiskOfAnAccountIsMissing) {
    const fs::path home = test.folder / "disk", away = test.folder / "away";
    TMailFolder &folder = Folder("Box"), &empty = Folder("Empty");
    AddMessage(folder);
    ASSERT_TRUE(store.MoveAccount(*ann, home));
    for (const bool isMountPoint : {true, false}) {
        fs::rename(home, away);
        if (isMountPoint) {
            fs::create_directory(home);
            std::ofstream(home / "ACCOUNT.LOG") << "x";
        }
        for (const TMailFolder* each : {&folder, &empty}) {
            const auto added =
                each->Handle()->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: y\r\n\r\n"));
            EXPECT_NE(added.error().text.find(home.string()), std::string::npos) << added.error().text;
        }
        ann->Set(AccountProperty::FromName, isMountPoint ? "A" : "B");
        EXPECT_FALSE(ann->SaveSettings());
        folder.Set(FolderProperty::Charset, isMountPoint ? "a" : "b");
        EXPECT_FALSE(Folders().Save());
        if (isMountPoint) {
            AccountList later(test.context);
            ASSERT_TRUE(later.Load());
            EXPECT_EQ(later.All()[0]->GetAvailability(), TUser::Availability::FolderMissing);
            EXPECT_TRUE(fs::remove(home / "ACCOUNT.LOG"));
        }
        EXPECT_EQ(fs::remove(home), isMountPoint);
        fs::rename(away, home);
    }
    EXPECT_TRUE(ann->SaveSettings());
    AddMessage(folder);
    EXPECT_EQ(CountMessages(folder), 2);
    TakeNotices();
}

// The server's messages would all seem to be new, and the list of the known ones would be overwritten.
TEST_F(StoreFiles, AListOnAMissingDiskIsNotEmpty) {
    const fs::path home = ann->GetHomeDir(), away = test.folder / "away";
    const auto path = [&] { return home / "LIST"; };
    ASSERT_TRUE(IdList(test.context.files, path).Add({"known"}));
    IdList list(test.context.files, path);
    fs::rename(home, away);
    fs::create_directory(home);
    EXPECT_FALSE(list.Text());
    EXPECT_FALSE(list.Add({"new"}));
    EXPECT_TRUE(fs::remove(home));
    fs::rename(away, home);
    EXPECT_EQ(*list.Text(), "known\n");
}

TEST_F(StoreFiles, DeletingATwinSparesTheMessagesOfTheOther) {
    const fs::path elsewhere = test.folder / "elsewhere", twin = test.context.dataFolder / "Twin";
    TMailFolder& folder = Folder("Box");
    AddMessage(folder);
    ASSERT_TRUE(Folders().MoveBaseTo(folder, elsewhere));
    store.Close();
    fs::copy(ann->GetHomeDir(), twin, fs::copy_options::recursive);
    {
        // Earlier versions listed such copies.
        TUser copy(test.context, TUser::Role::Account, twin);
        copy.LoadSettings();
        copy.Set(AccountProperty::AccountId, 5);
        copy.Set(AccountProperty::Name, "Twin");
        ASSERT_TRUE(copy.SaveSettings());
    }
    MailStore later(test.context);
    ASSERT_TRUE(later.Load());
    const Ref<TUser> second = later.Accounts().FindUser("Twin");
    ASSERT_TRUE(second);
    FolderTree& tree = later.Folders(*second);
    ASSERT_TRUE(tree.Remove(*tree.FindByPath("Box")));
    ASSERT_TRUE(later.RemoveAccount(*second, AccountList::Files::Delete));
    EXPECT_FALSE(fs::exists(twin));
    EXPECT_EQ(CountMessages(*later.FindFolder("\\\\Ann\\Box")), 1);
}

TEST_F(StoreFiles, AChangeAsksForSavingAndSavingAsksForNothing) {
    int requests = 0;
    test.mainQueue.Drain();
    store.SetChangeCallback([&] { ++requests; });
    ann->Set(AccountProperty::FromName, "Ann");
    test.mainQueue.Drain();
    Folders().Inbox()->Set(FolderProperty::Memo, "memo");
    test.mainQueue.Drain();
    AddMessage(*Folders().Inbox());
    store.Save();
    test.mainQueue.Drain();
    EXPECT_EQ(requests, 2);
}

TEST_F(StoreFiles, WhatAnotherProgramChangedIsReloaded) {
    Folder("Mine");
    store.Save();
    EXPECT_FALSE(store.ReloadIfChanged(*ann));
    {
        MailStore other(test.context);
        ASSERT_TRUE(other.Load());
        TUser& same = *other.Accounts().All().front();
        ASSERT_TRUE(other.MakeFolder("Theirs", same));
        same.Set(AccountProperty::FromName, "Changed");
        other.Close();
    }
    const fs::path settings = ann->GetFile(DataFiles::AccountSettings);
    fs::last_write_time(settings, fs::last_write_time(settings) + std::chrono::seconds(5));
    EXPECT_TRUE(store.ReloadIfChanged(*ann));
    EXPECT_TRUE(Folders().FindByPath("Theirs") && Folders().FindByPath("Mine"));
    EXPECT_EQ(ann->Get(AccountProperty::FromName), "Changed");
}

TEST_F(StoreFiles, TemplatesOfAHiddenAccountAreNotUsedByOthers) {
    const Ref<TUser> bob = *store.AddAccount("Bob");
    auto shared = std::make_unique<TQTemplate>();
    shared->Set(TQTemplate::kHandle, "hello");
    shared->Set(TQTemplate::kText, "From Bob");
    shared->Set(TQTemplate::kShared, true);
    ASSERT_TRUE(store.QuickTemplates(*bob).Add(std::move(shared)));
    EXPECT_EQ(store.FindQuickTemplate(*ann, "hello"), "From Bob");
    bob->SetHidden(true);
    EXPECT_FALSE(store.FindQuickTemplate(*ann, "hello"));
}

TEST_F(StoreFiles, WhoeverLogsOnWithLimitedRightsHasAnOrderOfTheirOwn) {
    const auto order = [](const MailStore& each) {
        std::string names;
        for (const MailStore::TopEntry& entry : each.GetOrder())
            if (const auto* account = std::get_if<Ref<TUser>>(&entry)) names += (*account)->GetName() + " ";
        return names;
    };
    const Ref<TUser> bob = *store.AddAccount("Bob"), carl = *store.AddAccount("Carl");
    ASSERT_TRUE(RestoreOrder(store, {"\\\\Carl", "\\\\Ann", "\\\\Bob"}));
    const std::string common = order(store);
    carl->SetHidden(true);
    ASSERT_TRUE(RestoreOrder(store, {"\\\\Bob", "\\\\Ann", "\\\\Carl"}));
    EXPECT_EQ(order(store), "Bob Ann Carl ");
    store.Save();

    MailStore next(test.context);
    ASSERT_TRUE(next.Load());
    ASSERT_TRUE(LoadOwnOrder(next));
    EXPECT_EQ(order(next), common);
    next.Accounts().FindUser("Carl")->SetHidden(true);
    ASSERT_TRUE(LoadOwnOrder(next));
    EXPECT_EQ(order(next), order(store));
    next.Close();
}

TEST_F(StoreFiles, ARenamedAccountKeepsItsPlace) {
    const Ref<TUser> bob = *store.AddAccount("Bob");
    ASSERT_TRUE(RestoreOrder(store, {"\\\\Bob", "\\\\Ann"}));
    ASSERT_TRUE(store.RenameAccount(*bob, "Carl"));
    store.Save();

    MailStore next(test.context);
    ASSERT_TRUE(next.Load());
    EXPECT_EQ(std::get<Ref<TUser>>(next.GetOrder().at(0))->GetName(), "Carl");
    next.Close();
}

TEST_F(StoreFiles, TheAccountOfAMessageIsClearOnlyIfThereIsNoOther) {
    struct {
        const char *header, *account;
        bool isClear, isOurs = false;
    } const cases[] = {
        {"From: x@x\r\nTo: z@x, BOB@x", "Bob", true},
        {"From: x@x\r\nTo: list@y", "Ann", false}, // the default account
        {"From: x@x\r\nTo: alias@work", "Bob", false},
        {"From: ann@x\r\nTo: list@x", "Bob", false},
        {"From: ann@x\r\nTo: ann@x, bob@x", "Bob", false},
        {"From: bob@x\r\nTo: ann@x", "Bob", true, true},
        {"From: alias@x\r\nTo: ann@x", "Ann", false, true},
        // Ann has redirected it, perhaps to Bob.
        {"Received: by x\r\nResent-From: ann@x\r\nFrom: x@x\r\nTo: ann@x", "Ann", false},
    };
    ann->Set(AccountProperty::FromAddress, "ann@x");
    FolderBase inbox = Folders().Inbox()->Handle()->OpenBase();
    const auto guess = [&](const char* header, bool isOurs) {
        NewMessage message = NewMessage::FromBytes(std::string(header) + "\r\n\r\n");
        message.isOurs = isOurs;
        return GuessAccount(store.Accounts(), *inbox.folder,
                            **inbox->GetMessage(*inbox->AddMessage(message)));
    };
    EXPECT_TRUE(guess("From: ann@x\r\nTo: list@x", false).isClear) << "There is only one.";
    const Ref<TUser> bob = *store.AddAccount("Bob");
    bob->Set(AccountProperty::FromAddress, "bob@work");
    bob->Set(AccountProperty::ReplyAddress, "bob@x");
    store.SetDefaultAccount(*ann);
    for (const auto& each : cases) {
        const GuessedAccount guessed = guess(each.header, each.isOurs);
        EXPECT_EQ(guessed.account->GetName(), each.account) << each.header;
        EXPECT_EQ(guessed.isClear, each.isClear) << each.header;
    }
}

TEST_F(StoreFiles, MailInACommonFolderKeepsTheAccountThatHasReceivedIt) {
    const Ref<TUser> bob = *store.AddAccount("Bob"), carl = *store.AddAccount("Carl");
    ann->Set(AccountProperty::FromAddress, "ann@x");
    carl->Set(AccountProperty::FromAddress, "carl@x");
    const Ref<FolderHandle> common = (*store.MakeFolder("Common", store.Root()))->Handle(),
                            ofAnn = Folders().Inbox()->Handle(),
                            ofBob = store.Folders(*bob).Inbox()->Handle();
    const auto move = [](const Ref<FolderHandle>& from, MessageNumber number, const Ref<FolderHandle>& to) {
        FolderBase source = from->OpenBase();
        return to->OpenBase()->CopyMessagesFrom(source.base, {&number, 1}, {.move = true})->front();
    };
    const auto guess = [&](MessageNumber number) {
        return GuessAccount(store.Accounts(), *common, **common->OpenBase()->GetMessage(number));
    };
    NewMessage message = NewMessage::FromBytes("From: carl@x\r\nTo: ann@x\r\n\r\n");
    MessageNumber number = move(ofBob, *ofBob->OpenBase()->AddMessage(message), common);
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(guess(number).account, bob) << round;
        EXPECT_TRUE(guess(number).isClear) << round;
        // Bob has received it, wherever it has been since.
        number = move(ofAnn, move(common, number, ofAnn), common);
    }
    message.isOurs = true;
    EXPECT_EQ(guess(move(ofBob, *ofBob->OpenBase()->AddMessage(message), common)).account, carl);

    ASSERT_TRUE(store.RenameAccount(*bob, "Robert"));
    EXPECT_EQ(guess(number).account, bob);
    ASSERT_TRUE(store.RemoveAccount(*bob, AccountList::Files::Delete));
    EXPECT_EQ(guess(number).account, ann);
}

}
}
