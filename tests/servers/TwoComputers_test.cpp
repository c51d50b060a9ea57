// One mailbox that two computers fetch by POP3 and clean up after 14 days. Whatever is backed up, restored or
// synchronised: each message must be on a computer or still on the server, unless the user has deleted it.

#include <gmock/gmock.h>

#include <sys/wait.h>
#include <unistd.h>

#include <random>

#include "addrbook/AddressBooks.h"
#include "backup/BackupThread.h"
#include "backup/RestoreThread.h"
#include "backup/WorkFolder.h"
#include "net/transfer/MailTransfer.h"
#include "store/actions/StandardActions.h"
#include "support/TestContext.h"
#include "support/UseServers.h"
#include "support/WaitUntil.h"
#include "support/net/BusyJobs.h"

namespace mailer {
namespace {

namespace fs = std::filesystem;
using namespace backup;
using net::testing::MailServers;
using testing::Contains;
using testing::Not;
using Names = std::set<std::string>;

constexpr const char *kInbox = "\\\\Ann\\Inbox", *kProjects = "\\\\Ann\\Projects", *kTrash = "\\\\Ann\\Trash",
                     *kShared = "\\\\\\Shared", *kOther = "\\\\Bob\\Inbox", *kOtherTrash = "\\\\Bob\\Trash";

struct Agreeing : UserPrompts {
    Answer Ask(const Prompt&, bool&) override { return Answer::Yes; }
};

std::string TextOf(const std::string& name) {
    return "From: Eve <eve@x.org>\r\nDate: Tue, 1 Nov 2005 10:11:12 +0000\r\nSubject: " + name +
           "\r\nMessage-ID: <" + name + "@x.org>\r\n\r\nThe text of " + name + "\r\n";
}

// Ends the process like a kill.
struct MortalFiles : StoredFiles {
    MortalFiles(StoredFiles& mortal, int writes) : files(mortal), left(writes) {}
    StoredFiles& files;
    std::atomic<int> left;

    bool Enciphered() const override { return files.Enciphered(); }
    Result<std::unique_ptr<ByteFile>> Open(const fs::path& path, platform::OpenMode mode) override {
        if (mode != platform::OpenMode::Read && left-- == 0) ::_exit(1);
        return files.Open(path, mode);
    }
};

class Computer {
public:
    explicit Computer(const MailServers& servers) : servers_(servers) {
        all_.insert(this);
        Start();
    }
    ~Computer() { all_.erase(this); }

    void Start() {
        run_.emplace(test, test.files);
        Configure();
    }
    void Restart() {
        run_.reset();
        FinishInterruptedWork(test.context.dataFolder);
        Start();
    }
    // What a synchronisation has created must be told its server.
    void Configure() {
        MailStore& store = run_->store;
        if (!store.Accounts().FindUser("Ann")) return;
        TUser& ann = Ann();
        UseServers(ann, servers_);
        ann.Set(AccountProperty::LeaveForDays, true);
        ann.Set(AccountProperty::LeaveDays, 14);
        ann.Set(AccountProperty::NewPasswordPending, false);
        EXPECT_TRUE(ann.SaveSettings());
    }
    void AddAccount(const char* name) {
        if (!run_->store.Accounts().FindUser(name)) {
            ASSERT_TRUE(run_->store.AddAccount(name));
        }
        Configure();
    }
    MailStore& Store() { return run_->store; }
    TUser& Ann() { return *run_->store.Accounts().FindUser("Ann"); }
    Ref<FolderHandle> Folder(const std::string& path) {
        return (*run_->store.MakeFolder(path, Ann()))->Handle();
    }

    void Check() {
        EXPECT_TRUE(run_->transfer.CheckPop3(Ann()));
        test.mainQueue.Drain();
        const auto job = run_->centre.Jobs().front();
        EXPECT_TRUE(WaitUntil([&] {
            test.mainQueue.Drain();
            test.clock.Advance(std::chrono::milliseconds(HasBusyJobs(run_->centre) ? 1 : 5000));
            run_->centre.Update();
            return run_->centre.Jobs().empty();
        }));
        EXPECT_EQ(job->GetStatus().error, "");
    }

    // Returns the messages with their folders, without deleted ones.
    std::multimap<std::string, std::string> Mail() {
        std::multimap<std::string, std::string> mail;
        std::vector<Ref<TUser>> users = run_->store.Accounts().All();
        users.emplace_back(&run_->store.Root());
        for (const Ref<TUser>& user : users)
            for (const TMailFolder* folder : run_->store.Folders(*user).All())
                if (folder->HasMessageBase())
                    (void)folder->Handle()->OpenBase()->ForEach({}, [&](const MessageRow& row) {
                        mail.emplace(row.Display(MessageField::RawSubject), folder->GetPath());
                        return true;
                    });
        return mail;
    }
    std::string PlaceOf(const std::string& name) {
        const auto mail = Mail();
        const auto found = mail.find(name);
        return found == mail.end() ? "" : found->second;
    }

    void Move(const std::string& name, const std::string& from, const std::string& to, bool copies = false) {
        const Ref<FolderHandle> source = Folder(from);
        const MessageNumber number = Find(*source, name);
        const auto action =
            actions_.CreateMsgCopyAction(source, Folder(to), {&number, 1}, {.move = !copies, .force = true});
        EXPECT_TRUE(action->ExecuteAndWait().AllDone());
    }
    void Delete(const std::string& name, const std::string& from) {
        const Ref<FolderHandle> source = Folder(from);
        const MessageNumber number = Find(*source, name);
        EXPECT_TRUE(actions_.SetValues(source, {&number, 1}, {.setFlags = MessageFlag::Deleted})
                        ->ExecuteAndWait()
                        .AllDone());
        EXPECT_TRUE(source->OpenBase()->Compress());
    }

    // Deletes a folder with its mail, perhaps by way of the Trash, and perhaps kills the program then.
    void DeleteFolder(const std::string& path, bool throughTrash, bool dies) {
        RunInProcess([&] {
            Start();
            TMailFolder* folder = *run_->store.MakeFolder(path, Ann());
            FolderTree& tree = folder->Tree();
            if (throughTrash) folder = *tree.Move(*folder, **tree.Ensure(StandardFolder::Trash));
            EXPECT_TRUE(tree.Remove(*folder));
            if (!dies) run_.reset();
        });
        RunInProcess([&] { // The next start finishes the work.
            Start();
            run_.reset();
        });
        Start();
    }

    static MessageNumber Find(FolderHandle& folder, const std::string& name) {
        return (*folder.OpenBase()->FindMessage("<" + name + "@x.org>", 0))->record.number;
    }

    // Without paths, all folders of the accounts are taken.
    Archive BackUp(const fs::path& file, BackupRequest request, std::vector<std::string> accounts = {},
                   const std::vector<std::string>& paths = {}) {
        if (accounts.empty()) accounts = AllAccounts();
        for (const std::string& name : accounts)
            request.accounts.emplace_back(run_->store.Accounts().FindUser(name));
        if (!paths.empty()) {
            request.folders.emplace();
            for (const std::string& path : paths) request.folders->Add(**run_->store.MakeFolder(path, Ann()));
        }
        request.target = file;
        const ArchiveKind kind = request.kind;
        if (kind == ArchiveKind::Backup) request.password = "pw";
        test.clock.Advance(std::chrono::seconds(1));
        Do<TBackupThread>(std::move(request));
        return *Archive::Open(file, kind, [] { return "pw"; });
    }
    void Restore(RestoreRequest request) {
        if (request.accounts.empty()) request.accounts = ArchivedAccounts(request.archives);
        Do<TRestoreThread>(std::move(request));
        Configure();
    }
    // Restores in a process that is killed before it opens so many files for writing.
    void RestoreAndDie(RestoreRequest request, int writes) {
        RunInProcess([&] {
            MortalFiles files(test.files, writes);
            run_.emplace(test, files);
            Restore(std::move(request));
        });
        Restart();
    }
    std::vector<std::string> AllAccounts() const {
        std::vector<std::string> names{run_->store.Root().GetKey()};
        for (const Ref<TUser>& account : run_->store.Accounts().All()) names.push_back(account->GetKey());
        return names;
    }

    template <class Job, class Request>
    JobResult Do(Request request) {
        Job job({run_->store, run_->books, run_->prompts, {}}, std::move(request));
        std::optional<JobResult> result;
        job.Start([&](JobResult done) { result = std::move(done); });
        EXPECT_TRUE(WaitUntil([&] { return test.mainQueue.Drain(), result.has_value(); }));
        EXPECT_FALSE(result && result->error) << result->error->text;
        return result.value_or(JobResult());
    }

    TestContext test;

private:
    // Threads that this process has started would be missing in the other one, with the locks that they hold.
    // So all computers are off meanwhile.
    template <class Work>
    void RunInProcess(Work work) {
        for (Computer* each : all_) each->run_.reset();
        const pid_t child = ::fork();
        if (child == 0) {
            work();
            ::_exit(testing::Test::HasFailure());
        }
        int status = 0;
        ::waitpid(child, &status, 0);
        for (Computer* each : all_)
            if (each != this) each->Start();
    }

    struct Run {
        Run(TestContext& test, StoredFiles& files)
            : place{test.context.dataFolder, files, test.secrets, test.clock, test.mainQueue},
              context{.clock = test.clock, .files = files, .dataFolder = place.dataFolder},
              store(place),
              books(files, place.dataFolder, test.clock),
              centre(test.mainQueue, test.clock),
              checkers(prompts),
              transfer(context, store, centre, checkers) {
            EXPECT_TRUE(store.Load());
        }
        const StoreContext place;
        TransferContext context;
        MailStore store;
        addrbook::AddressBooks books;
        ConnectionCentre centre;
        Agreeing prompts;
        MailCheckers checkers;
        MailTransfer transfer;
    };
    static inline std::set<Computer*> all_;
    const MailServers& servers_;
    ActionRegistry actions_;
    std::optional<Run> run_;
};

struct TwoComputers : testing::Test {
    void SetUp() override {
        MAILER_NEEDS_MAIL_SERVERS();
        servers.emplace();
        a.emplace(*servers);
        b.emplace(*servers);
        a->AddAccount("Ann");
        for (const char* name : {"m1", "p2", "c3"}) Deliver(name);
        a->Check();
        a->Move("p2", kInbox, kProjects);
        a->Move("c3", kInbox, kShared);
    }
    void Deliver(const std::string& name) {
        servers->Deliver(TextOf(name));
        delivered.insert(name);
    }
    Names OnServer() const {
        Names names;
        for (const fs::path& file : servers->GetMailFiles()) {
            const std::string text = *PlainFiles().Read(file);
            const std::size_t start = text.find("Subject: ") + 9;
            names.insert(text.substr(start, text.find_first_of("\r\n", start) - start));
        }
        return names;
    }
    // Lets 15 days pass. Afterwards nothing may be lost, nor be there twice.
    void ExpectNothingLost(Computer& computer) {
        computer.Check();
        computer.test.clock.Advance(std::chrono::days(15));
        computer.Check();
        const auto mail = computer.Mail();
        const Names onServer = OnServer();
        for (const std::string& name : delivered) {
            if (deleted.contains(name)) continue; // It may come back from an archive, beside the Trash.
            const auto [first, last] = mail.equal_range(name);
            const auto count =
                std::ranges::count_if(std::ranges::subrange(first, last), [&](const auto& each) {
                    // One copy may have been deleted.
                    return !copied.contains(name) || !each.second.starts_with(kTrash);
                });
            EXPECT_TRUE(count == 1 || (count == 0 && onServer.contains(name)) ||
                        (count > 1 && copied.contains(name)))
                << name << " is there " << count << " times";
        }
    }
    // `what` and `paths` are what both sides choose.
    void Synchronise(unsigned what, const std::vector<std::string>& accounts,
                     const std::vector<std::string>& paths = {}) {
        Computer* const sides[] = {&*a, &*b};
        const auto present = [&](Computer& side) {
            std::vector<std::string> names;
            for (const std::string& name : side.AllAccounts())
                if (std::ranges::count(accounts, name)) names.push_back(name);
            return names;
        };
        const auto file = [&](int side, const char* step) {
            return disk / ("sync" + std::to_string(side) + step);
        };
        std::vector<Archive> lists, exports;
        for (int i : {0, 1})
            lists.push_back(sides[i]->BackUp(file(i, "1"), {.options = what, .kind = ArchiveKind::SyncStep1},
                                             present(*sides[i]), paths));
        for (int i : {0, 1})
            exports.push_back(sides[i]->BackUp(
                file(i, "2"), {.options = what, .kind = ArchiveKind::SyncStep2, .base = lists[1 - i]},
                present(*sides[i]), paths));
        for (int i : {0, 1})
            sides[i]->Restore({.archives = {exports[1 - i]}, .options = what, .isSync = true});
    }

    TestFolder disk;
    std::optional<MailServers> servers;
    std::optional<Computer> a, b;
    Names delivered, deleted;
    Names copied; // by the user, into a second folder
};

const std::vector<std::string> kOnlyAnn{"Ann"};
constexpr unsigned kMail = Option::Accounts | Option::Folders;

TEST_F(TwoComputers, ABackupOfTheAccountAloneBringsTheRestFromTheServer) {
    b->Restore({.archives = {a->BackUp(disk / "x", {.options = kMail}, kOnlyAnn)}});
    b->Check();
    EXPECT_EQ(b->PlaceOf("c3"), kInbox);
    EXPECT_EQ(b->PlaceOf("p2"), kProjects);
    ExpectNothingLost(*b);
}

TEST_F(TwoComputers, ARestoreInPartBringsTheRestFromTheServer) {
    const Archive whole = a->BackUp(disk / "x", {});
    b->Restore({.archives = {whole}, .accounts = kOnlyAnn, .folders = std::set{FolderKey("Ann", "Inbox")}});
    b->Check();
    EXPECT_EQ(b->PlaceOf("m1") + b->PlaceOf("p2") + b->PlaceOf("c3"), std::string(kInbox) + kInbox + kInbox);
    ExpectNothingLost(*b);
}

TEST_F(TwoComputers, ASynchronisationInPartBringsTheRestFromTheServerOnce) {
    for (const bool onlyInbox : {false, true, false}) {
        Synchronise(kMail, kOnlyAnn,
                    onlyInbox ? std::vector<std::string>{kInbox} : std::vector<std::string>());
        for (Computer* each : {&*a, &*b}) each->Check();
        EXPECT_EQ(a->Mail().size(), 3u);
        EXPECT_EQ(b->Mail().size(), 3u);
    }
    ExpectNothingLost(*b);
    ExpectNothingLost(*a);
}

TEST_F(TwoComputers, MailThatARuleHasMovedToAnotherAccountIsFetched) {
    a->AddAccount("Bob");
    a->Move("m1", kInbox, kOther);
    Synchronise(kMail, kOnlyAnn);
    b->Check();
    EXPECT_EQ(b->PlaceOf("m1"), kInbox);
    ExpectNothingLost(*b);
}

TEST_F(TwoComputers, WhatCouldNotBeReadIsFetched) {
    const fs::path base = a->Folder(kProjects)->BaseFile();
    a->Restart();
    std::ofstream(base, std::ios::trunc) << std::string(5000, 'x');
    fs::remove(NewIndexFileName(base));
    b->Restore({.archives = {a->BackUp(disk / "x", {.options = kMail}, kOnlyAnn)}});
    b->Check();
    EXPECT_NE(b->PlaceOf("p2"), "");
    ExpectNothingLost(*b);
}

TEST_F(TwoComputers, AFolderOnAMissingDiskIsUnknownHereAndMissingElsewhere) {
    const fs::path stick = disk / "stick", drawer = disk / "drawer";
    TMailFolder& projects = **a->Store().MakeFolder(kProjects, a->Ann());
    ASSERT_TRUE(projects.Tree().MoveBaseTo(projects, stick / "mail"));
    a->Restart();
    fs::rename(stick, drawer);
    a->Restart();
    const Archive x = a->BackUp(disk / "x", {.options = kMail}, kOnlyAnn);
    b->Restore({.archives = {x}});
    a->Restore({.archives = {x}});
    for (Computer* each : {&*a, &*b}) each->Check();
    EXPECT_EQ(a->PlaceOf("p2"), "");
    EXPECT_EQ(b->PlaceOf("p2"), kInbox);
    a->Restart();
    fs::rename(drawer, stick);
    a->Restart();
    ExpectNothingLost(*a);
    ExpectNothingLost(*b);
}

TEST_F(TwoComputers, AGapInAChainOfUpdatesIsFilledFromTheServer) {
    const Archive x = a->BackUp(disk / "x", {});
    Deliver("m4");
    a->Check();
    const Archive y = a->BackUp(disk / "y", {.base = x});
    Deliver("m5");
    a->Check();
    const Archive z = a->BackUp(disk / "z", {.base = y});
    b->Restore({.archives = {x, z}});
    EXPECT_EQ(b->PlaceOf("m4"), "");
    b->Check();
    EXPECT_EQ(b->PlaceOf("m4"), kInbox);
    EXPECT_EQ(b->PlaceOf("m5"), kInbox);
    ExpectNothingLost(*b);
}

TEST_F(TwoComputers, AnAccountThatWasBackedUpLaterWithoutFoldersClaimsNoMail) {
    const Archive x = a->BackUp(disk / "x", {});
    Deliver("m4");
    a->Check();
    const Archive later = a->BackUp(disk / "later", {.options = Option::Accounts});
    b->Restore({.archives = {x, later}});
    b->Check();
    EXPECT_EQ(b->PlaceOf("m4"), kInbox);
    ExpectNothingLost(*b);
}

TEST_F(TwoComputers, AnUpdateThatIsRestoredAfterACheckDoublesNothing) {
    const Archive x = a->BackUp(disk / "x", {});
    Deliver("m4");
    a->Check();
    a->Move("m4", kInbox, kProjects);
    const Archive y = a->BackUp(disk / "y", {.base = x});
    b->Restore({.archives = {x}});
    b->Check();
    b->Move("m4", kInbox, kProjects);
    b->Restore({.archives = {y}});
    b->Check();
    EXPECT_EQ(b->Mail().size(), 4u);
    ExpectNothingLost(*b);
}

TEST_F(TwoComputers, DeletedMailStaysDeleted) {
    a->Delete("m1", kInbox);
    a->Move("p2", kProjects, kTrash);
    deleted = {"m1", "p2"};
    b->Restore({.archives = {a->BackUp(disk / "x", {})}});
    b->Check();
    EXPECT_EQ(b->PlaceOf("m1"), "");
    EXPECT_EQ(b->PlaceOf("p2"), kTrash);
    ExpectNothingLost(*b);
}

TEST_F(TwoComputers, ACopyOfDeletedMailCounts) {
    a->Move("m1", kInbox, kProjects, true);
    a->Delete("m1", kInbox);
    b->Restore({.archives = {a->BackUp(disk / "x", {})},
                .accounts = kOnlyAnn,
                .folders = std::set{FolderKey("Ann", "Inbox")}});
    b->Check();
    EXPECT_EQ(b->PlaceOf("m1"), kInbox);
    ExpectNothingLost(*b);
}

TEST_F(TwoComputers, ADeletedCopyInAnotherAccountHidesNoMail) {
    for (Computer* each : {&*a, &*b}) each->AddAccount("Bob");
    a->Move("m1", kInbox, kOther, true);
    a->Move("m1", kOther, kOtherTrash);
    b->Restore({.archives = {a->BackUp(disk / "x", {})},
                .accounts = {"Ann", "Bob"},
                .folders = std::set{FolderKey("Bob", "Trash")}});
    b->Check();
    EXPECT_EQ(b->Mail(), (std::multimap<std::string, std::string>{
                             {"c3", kInbox}, {"m1", kInbox}, {"m1", kOtherTrash}, {"p2", kInbox}}));
}

TEST_F(TwoComputers, ACopyInASecondFolderIsRestoredToo) {
    const Archive x = a->BackUp(disk / "x", {});
    a->Move("m1", kInbox, kProjects, true);
    const Archive y = a->BackUp(disk / "y", {.base = x});
    b->Restore({.archives = {x}});
    b->Restore({.archives = {y}});
    EXPECT_EQ(b->Mail().count("m1"), 2u);
    a.emplace(*servers);
    a->Restore({.archives = {x, y}});
    EXPECT_EQ(a->Mail().count("m1"), 2u);
}

TEST_F(TwoComputers, WhatIsTakenOutOfTheTrashOnOneComputerComesBackOnTheOther) {
    for (const bool isSync : {true, false}) {
        const std::string name = isSync ? "m1" : "p2";
        b.emplace(*servers);
        b->AddAccount("Ann");
        const auto bring = [&](const char* file) {
            if (isSync) return Synchronise(kMail, kOnlyAnn, {kInbox});
            b->Restore({.archives = {a->BackUp(disk / file, {})},
                        .accounts = kOnlyAnn,
                        .folders = std::set{FolderKey("Ann", "Inbox")}});
        };
        a->Move(name, isSync ? kInbox : kProjects, kTrash);
        bring("x");
        b->Check();
        EXPECT_EQ(b->PlaceOf(name), "");
        a->Move(name, kTrash, kProjects);
        bring("y");
        b->Check();
        EXPECT_EQ(b->PlaceOf(name), kInbox);
    }
}

TEST_F(TwoComputers, WhatADamagedFolderHasLostComesFromTheServer) {
    const Archive x = a->BackUp(disk / "x", {});
    for (const char* name : {"m4", "m5"}) Deliver(name);
    a->Check();
    a->Delete("m5", kInbox);
    deleted = {"m5"};
    const fs::path base = a->Folder(kInbox)->BaseFile().parent_path();
    a->Restart();
    fs::remove_all(base);
    a->Restart();
    a->Restore({.archives = {x}});
    a->Check();
    EXPECT_EQ(a->PlaceOf("m4"), kInbox);
    EXPECT_EQ(a->PlaceOf("m5"), "");
    EXPECT_EQ(a->Mail().size(), 4u);
    ExpectNothingLost(*a);
}

TEST_F(TwoComputers, ALargeMessageStaysOnTheServerUntilItIsFetched) {
    a->Ann().Set(AccountProperty::LimitMessageSize, true);
    a->Ann().Set(AccountProperty::SizeLimit, 1);
    servers->Deliver(TextOf("large") + std::string(5000, 'x') + "\r\n");
    a->Check();
    b->Restore({.archives = {a->BackUp(disk / "x", {})}});
    for (Computer* each : {&*a, &*b}) {
        each->Check();
        each->test.clock.Advance(std::chrono::days(15));
        each->Check();
        EXPECT_TRUE(OnServer().contains("large"));
    }
}

// TWO_COMPUTERS_SEED and TWO_COMPUTERS_STEPS make it another or a longer walk.
TEST_F(TwoComputers, NoWayLosesOrDoublesMail) {
    const auto setting = [](const char* name, unsigned standard) {
        const char* const value = std::getenv(name);
        return value ? static_cast<unsigned>(std::atoi(value)) : standard;
    };
    std::mt19937 random(setting("TWO_COMPUTERS_SEED", 1));
    const auto any = [&](std::size_t count) { return random() % count; };
    const std::vector<std::string> folders{kInbox, kProjects, kShared};
    std::vector<fs::path> archives;
    std::string history;
    const auto openSome = [&] {
        std::vector<Archive> some;
        for (const fs::path& file : archives)
            if (any(2)) some.push_back(*Archive::Open(file, ArchiveKind::Backup, [] { return "pw"; }));
        return some;
    };
    // Chooses what is restored or synchronised.
    const auto chooseAccounts = [&](Computer& side) {
        return any(2) ? side.AllAccounts() : std::vector<std::string>{"Ann"};
    };
    const auto choosePaths = [&] {
        return any(2) ? std::vector<std::string>() : std::vector{folders[any(2)]};
    };

    b->Restore({.archives = {a->BackUp(disk / "0", {})}});
    archives.push_back(disk / "0");
    for (unsigned step = 1; step <= setting("TWO_COMPUTERS_STEPS", 60) && !HasFailure(); ++step) {
        Computer& side = any(2) ? *a : *b;
        const std::string name = &side == &*a ? "A" : "B";
        const auto mail = side.Mail();
        const auto chosen = mail.empty() ? mail.end() : std::next(mail.begin(), any(mail.size()));
        // Notes that the user deletes one message, which may have another copy on this computer.
        const auto noteDeletion = [&](const std::string& subject) {
            const auto [first, last] = mail.equal_range(subject);
            if (std::ranges::count_if(std::ranges::subrange(first, last),
                                      [](const auto& each) { return !each.second.starts_with(kTrash); }) <= 1)
                deleted.insert(subject);
        };
        switch (any(11)) {
            case 9: {
                const std::string& target = folders[any(2)];
                if (chosen == mail.end() || chosen->second == target || chosen->second == kTrash) break;
                history += "copy" + name + ":" + chosen->first + " ";
                copied.insert(chosen->first);
                side.Move(chosen->first, chosen->second, target, true);
                break;
            }
            case 10: {
                history += "deleteFolder" + name + " ";
                for (const auto& [subject, place] : mail)
                    if (place == kProjects) noteDeletion(subject);
                side.DeleteFolder(kProjects, any(2), any(2));
                break;
            }
            case 0:
                history += "deliver ";
                Deliver("r" + std::to_string(step));
                break;
            case 1:
                history += "check" + name + " ";
                side.Check();
                break;
            case 2: {
                const std::string& target = folders[any(folders.size())];
                if (chosen == mail.end() || chosen->second == target || chosen->second == kTrash) break;
                history += "move" + name + ":" + chosen->first + " ";
                side.Move(chosen->first, chosen->second, target);
                break;
            }
            case 3:
                if (chosen == mail.end() || chosen->second == kTrash) break;
                history += "delete" + name + ":" + chosen->first + " ";
                noteDeletion(chosen->first);
                any(2) ? side.Delete(chosen->first, chosen->second)
                       : side.Move(chosen->first, chosen->second, kTrash);
                break;
            case 4: {
                const bool isUpdate = any(2);
                history += (isUpdate ? "update" : "backup") + name + " ";
                BackupRequest request;
                if (isUpdate)
                    request.base = *Archive::Open(archives.back(), ArchiveKind::Backup, [] { return "pw"; });
                archives.push_back(disk / std::to_string(step));
                side.BackUp(archives.back(), std::move(request), chooseAccounts(side), choosePaths());
                break;
            }
            case 5:
            case 6: {
                RestoreRequest request{.archives = openSome(), .accounts = chooseAccounts(side)};
                if (request.archives.empty()) break;
                if (any(2)) request.folders = std::set{FolderKey("Ann", any(2) ? "Inbox" : "Projects")};
                if (any(3)) {
                    history += "restore" + name + " ";
                    side.Restore(std::move(request));
                } else {
                    history += "kill" + name + " ";
                    side.RestoreAndDie(std::move(request), int(any(60)));
                }
                break;
            }
            case 7:
                history += "synchronise ";
                Synchronise(any(2) ? kMail : unsigned(Option::Folders), chooseAccounts(side), choosePaths());
                break;
            default:
                history += "wait ";
                for (Computer* each : {&*a, &*b}) each->Check();
                for (Computer* each : {&*a, &*b}) each->test.clock.Advance(std::chrono::days(15));
                for (Computer* each : {&*a, &*b}) {
                    SCOPED_TRACE(history + (each == &*a ? "on A" : "on B"));
                    ExpectNothingLost(*each);
                }
        }
    }
}
}
}
