// One mailbox that two computers fetch by POP3 and clean up after 14 days. Whatever is backed up, restored or
// synchronised: each message must be on a computer or still on the server, unless the user has deleted it.

#include <gmock/gmock.h>

#include <sys/wait.h>
#include <unistd.h>

#include <random>

#include "backup/BackupThread.h"
#include "backup/RestoreThread.h"
#include "backup/WorkFolder.h"
#include "message/rfc822/HeaderDate.h"
#include "net/transfer/MailTransfer.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/SentByRules.h"
#include "store/accounts/ServerLists.h"
#include "store/actions/StandardActions.h"
#include "support/TestContext.h"
#include "support/TestRules.h"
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

// They answer and forward each message, and file those with "filed" in the subject in a common folder.
constexpr const char* kRules =
    "beginFilter\nName: answer\nFilter: \nIsActive\nIsContinue\nReply template "
    "Thanks\nIsSendQueue\nendFilter\n"
    "beginFilter\nName: forward\nFilter: \nIsActive\nIsContinue\nForward template t address f@x.org\n"
    "IsSendQueue\nendFilter\n"
    "beginFilter\nName: file\nFilter: 0`2`0`filed\nIsActive\nMoveMessage folder \\\\\\Shared\nendFilter\n";

std::string TextOf(const std::string& name, std::chrono::sys_seconds arrived = {}) {
    return "Received: by x.org; " + FormatRFCDate(arrived) + "\r\nFrom: " + name +
           "@x.org\r\nDate: Tue, 1 Nov 2005 10:11:12 +0000\r\nSubject: " + name + "\r\nMessage-ID: <" + name +
           "@x.org>\r\n\r\nThe text of " + name + "\r\n";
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
        if (run_) run_->store.Close();
        run_.reset();
        FinishInterruptedWork(test.context.dataFolder);
        Start();
    }
    // Begins with an empty data folder, like a new computer.
    void Replace() {
        run_.reset();
        for (const auto& entry : fs::directory_iterator(test.context.dataFolder))
            fs::remove_all(entry.path());
        Start();
    }
    // What a synchronisation has created must be told its server.
    void Configure() {
        MailStore& store = run_->store;
        if (!store.Accounts().FindUser("Ann")) return;
        TUser& ann = Ann();
        UseServers(ann, servers_);
        ann.Set(AccountProperty::MailServer, host);
        ann.Set(AccountProperty::FromAddress, "ann@x.org");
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
    void UseRules() {
        filters::TestRules& rules = run_->rules;
        EXPECT_TRUE(rules.offices.SetFilterList(Ann(), filters::RuleSetKind::Incoming, rules.Parse(kRules)));
    }
    // Returns the subjects of what the rules have put into the Outbox, and empties it.
    std::multiset<std::string> TakeSent() {
        std::multiset<std::string> subjects;
        std::vector<MessageNumber> numbers;
        FolderBase outbox = run_->store.Folders(Ann()).Outbox()->Handle()->OpenBase();
        EXPECT_TRUE(outbox->ForEach({}, [&](const MessageRow& row) {
            subjects.insert(row.Display(MessageField::RawSubject));
            numbers.push_back(row.Record().number);
            return true;
        }));
        EXPECT_TRUE(outbox->DeleteMessages(numbers, true));
        EXPECT_TRUE(outbox->Compress());
        return subjects;
    }
    MailStore& Store() { return run_->store; }
    TUser& Ann() { return *run_->store.Accounts().FindUser("Ann"); }
    Ref<FolderHandle> Folder(const std::string& path) {
        return (*run_->store.MakeFolder(path, Ann()))->Handle();
    }

    void Check(Pop3Job::Task task = {}) {
        EXPECT_TRUE(run_->transfer.CheckPop3(Ann(), std::move(task)));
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
        Job job({run_->store, run_->rules.books, run_->prompts, {}}, std::move(request));
        std::optional<JobResult> result;
        job.Start([&](JobResult done) { result = std::move(done); });
        EXPECT_TRUE(WaitUntil([&] { return test.mainQueue.Drain(), result.has_value(); }));
        EXPECT_FALSE(result && result->error) << result->error->text;
        return result.value_or(JobResult());
    }

    TestContext test;
    std::string host = MailServers::kHost;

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
              store(place),
              isLoaded(bool(store.Load())),
              rules(store, store.Root()),
              context{.clock = test.clock,
                      .files = files,
                      .dataFolder = place.dataFolder,
                      .actions = rules.actions,
                      .rules = &rules.runner},
              centre(test.mainQueue, test.clock),
              checkers(prompts),
              transfer(context, store, centre, checkers) {
            EXPECT_TRUE(isLoaded);
        }
        ~Run() { rules.runner.StopThreads(); }
        const StoreContext place;
        MailStore store;
        const bool isLoaded;
        filters::TestRules rules;
        TransferContext context;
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
        servers.emplace(ids);
        a.emplace(*servers);
        b.emplace(*servers);
        a->AddAccount("Ann");
        for (const char* name : {"m1", "p2", "c3"}) Deliver(name);
        a->Check();
        a->Move("p2", kInbox, kProjects);
        a->Move("c3", kInbox, kShared);
    }
    void Deliver(const std::string& name) {
        servers->Deliver(TextOf(name, a->test.clock.NowSeconds()));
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
        check(computer);
        computer.test.clock.Advance(std::chrono::days(15));
        check(computer);
        const auto mail = computer.Mail();
        const Names onServer = OnServer();
        for (const std::string& name : delivered) {
            if (deleted.contains(name)) continue; // It may come back from an archive, beside the Trash.
            if (missing[&computer].contains(name)) continue;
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
        Synchronise({&*a, &*b}, what, accounts, paths);
    }
    void Synchronise(const std::array<Computer*, 2>& sides, unsigned what,
                     const std::vector<std::string>& accounts, const std::vector<std::string>& paths) {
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

    void WalkAtRandom();

    MailServers::Ids ids = MailServers::Ids::Unique;
    TestFolder disk;
    std::optional<MailServers> servers;
    std::optional<Computer> a, b;
    Names delivered, deleted;
    Names copied;                             // by the user, into a second folder
    std::map<const Computer*, Names> missing; // What had left the server when the computer was new.
    std::function<void(Computer&)> check = [](Computer& computer) { computer.Check(); };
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

// An earlier version noted no deletions, so a message that no archived folder has may have been deleted.
TEST_F(TwoComputers, MailThatAnEarlierVersionFiledElsewhereIsFetched) {
    a->Ann().Set(AccountProperty::LastUnmarkedDay, GetToday(a->test.clock));
    b->Restore({.archives = {a->BackUp(disk / "x", {.options = kMail}, kOnlyAnn)}});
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

TEST_F(TwoComputers, WhatWasDeletedBetweenTwoBackupsStaysDeleted) {
    const Archive x = a->BackUp(disk / "x", {});
    a->Move("p2", kProjects, kTrash);
    const Archive y = a->BackUp(disk / "y", {.base = x});
    b->Restore({.archives = {x, y}});
    b->Check();
    EXPECT_EQ(b->PlaceOf("p2"), kTrash);
    EXPECT_EQ(b->Mail().size(), 3u);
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

// What the rules send for one message.
std::multiset<std::string> SentFor(const std::string& name) { return {"Re: " + name, "Fwd: " + name}; }

TEST_F(TwoComputers, WhatARuleHasSentIsNotSentAgain) {
    const Archive before = a->BackUp(disk / "before", {});
    a->UseRules();
    Deliver("filed");
    a->Check();
    EXPECT_EQ(a->TakeSent(), SentFor("filed"));
    EXPECT_EQ(a->PlaceOf("filed"), kShared);
    a->Delete("filed", kShared);
    const Archive after = a->BackUp(disk / "after", {});
    const auto expect = [&](Computer& computer, const char* place) {
        computer.Check();
        EXPECT_EQ(computer.PlaceOf("filed"), place);
        EXPECT_EQ(computer.TakeSent(), (std::multiset<std::string>{}));
    };
    {
        SCOPED_TRACE("synchronise");
        Synchronise(kMail, kOnlyAnn);
        expect(*a, "");
    }
    {
        SCOPED_TRACE("restore address books");
        a->Restore({.archives = {before}, .options = Option::Books});
        expect(*a, "");
    }
    {
        SCOPED_TRACE("restore folders");
        a->Restore({.archives = {before}, .options = Option::Folders});
        expect(*a, kShared);
    }
    {
        SCOPED_TRACE("a new computer");
        b.emplace(*servers);
        b->Restore({.archives = {after}});
        expect(*b, kShared);
    }
    // Earlier versions did not note what rules had sent.
    SCOPED_TRACE("without notes");
    const std::int64_t today = GetToday(a->test.clock);
    EXPECT_TRUE(a->Ann().Retrieved().Keep([&](auto& line) { return !IsNoteOfSentMail(line, today); }));
    a->Delete("filed", kShared);
    const Archive old = a->BackUp(disk / "old", {});
    b.emplace(*servers);
    b->Restore({.archives = {old}});
    expect(*b, kShared);
    a->Restore({.archives = {old}, .options = Option::Folders});
    expect(*a, kShared);
}

TEST_F(TwoComputers, NotesOfCommonFoldersTravel) {
    const auto mayForward = [](Computer& computer, const char* message) {
        SentByRules rules(computer.Store().Root(), message);
        return *rules.Note(SentByRules::Kind::Forward, {"f@x.org"}, false) ==
               std::vector{SentByRules::Decision::Send};
    };
    EXPECT_TRUE(mayForward(*a, "1"));
    b->Restore({.archives = {a->BackUp(disk / "x", {})}});
    EXPECT_FALSE(mayForward(*b, "1"));
    EXPECT_TRUE(mayForward(*a, "2"));
    Synchronise(kMail, a->AllAccounts());
    EXPECT_FALSE(mayForward(*b, "2"));
}

TEST_F(TwoComputers, MailInACommonFolderLeavesTheServer) {
    for (int week = 0; week < 3; ++week) {
        Synchronise(kMail, kOnlyAnn);
        a->Check();
        EXPECT_EQ(a->Mail().size(), 3u);
        a->test.clock.Advance(std::chrono::days(7));
    }
    a->Check();
    EXPECT_EQ(OnServer(), Names{});
}

TEST_F(TwoComputers, ANewServerNameBringsNothingBack) {
    a->UseRules();
    a->Delete("m1", kInbox);
    const Archive before = a->BackUp(disk / "x", {});
    const std::multimap<std::string, std::string> mail = a->Mail();
    for (const char* host : {"127.0.0.1", "localhost", "127.0.0.1"}) {
        a->host = host;
        a->Configure();
        a->Check();
        EXPECT_EQ(a->Mail(), mail) << host;
    }
    EXPECT_EQ(a->TakeSent(), (std::multiset<std::string>{}));
    // The archive has the old name.
    Deliver("m4");
    a->Check();
    EXPECT_EQ(a->TakeSent(), SentFor("m4"));
    a->Delete("m4", kInbox);
    for (const char* host : {"127.0.0.1", "localhost"}) {
        a->host = host;
        a->Restore({.archives = {before}, .options = Option::Accounts});
        a->Check();
        EXPECT_EQ(a->Mail(), mail) << host;
    }
}

TEST_F(TwoComputers, ANewServerWithoutKnownMailHasNewMail) {
    a->Move("p2", kProjects, kShared);
    a->Move("m1", kInbox, kShared);
    a->host = "127.0.0.1";
    a->Configure();
    a->Check();
    EXPECT_EQ(a->Mail().size(), 6u) << "nothing proves that this is the same mailbox";
}

TEST_F(TwoComputers, TheNoticeOfALargeMessageIsNotTheMessage) {
    a->Ann().Set(AccountProperty::LimitMessageSize, true);
    a->Ann().Set(AccountProperty::SizeLimit, 1);
    servers->Deliver(TextOf("large") + std::string(5000, 'x') + "\r\n");
    a->Check();
    EXPECT_EQ(a->PlaceOf("large"), "");
    for (const ReceivedEntry& entry : ParseReceivedLines(*a->Ann().Retrieved().Text()))
        if (entry.day == 0) a->Check({.urlUidl = entry.uidl});
    a->Move("large", kInbox, kShared);
    b->Restore({.archives = {a->BackUp(disk / "x", {})}, .accounts = kOnlyAnn});
    b->Ann().Set(AccountProperty::LimitMessageSize, false);
    b->Check();
    EXPECT_EQ(b->PlaceOf("large"), kInbox);
}

TEST_F(TwoComputers, TheNoticeOfAnotherComputerKeepsNoMessageAway) {
    a->Ann().Set(AccountProperty::LimitMessageSize, true);
    a->Ann().Set(AccountProperty::SizeLimit, 1);
    servers->Deliver(TextOf("large") + std::string(5000, 'x') + "\r\n");
    a->Check();
    Synchronise(kMail, kOnlyAnn);
    b->Check();
    EXPECT_EQ(b->PlaceOf("large"), kInbox);
}

TEST_F(TwoComputers, ADeletionIsKnownToANewComputerWhateverAnOldOneHas) {
    b->Restore({.archives = {a->BackUp(disk / "x", {})}}); // The laptop.
    b->Move("m1", kInbox, kShared);
    for (const char* each : {"m1", "p2"}) a->Delete(each, a->PlaceOf(each));
    const Archive later = a->BackUp(disk / "y", {});
    for (const bool isNew : {false, true}) {
        if (isNew) {
            a.emplace(*servers);
            a->Restore({.archives = {later}});
        }
        Synchronise(kMail, kOnlyAnn);
        a->Check();
        EXPECT_EQ(a->PlaceOf("m1") + a->PlaceOf("p2"), "");
        EXPECT_EQ(b->PlaceOf("m1") + b->PlaceOf("p2"), std::string(kShared) + kProjects);
    }
    // The user changes the deletion on the laptop.
    b->Move("p2", kProjects, kTrash);
    b->Move("p2", kTrash, kInbox);
    Synchronise(kMail, kOnlyAnn);
    EXPECT_EQ(a->PlaceOf("p2"), kInbox);
}

TEST_F(TwoComputers, ASynchronisationFindsWhatADestroyedFolderHasLost) {
    b->AddAccount("Ann");
    a->Delete("m1", kInbox);
    for (const char* name : {"m4", "m5"}) Deliver(name);
    a->Check();
    const fs::path base = a->Folder(kInbox)->BaseFile();
    a->Restart();
    fs::remove_all(base.parent_path());
    a->Restart();
    Deliver("m6"); // It creates new files.
    a->Check();
    EXPECT_EQ(a->PlaceOf("m4"), "");
    Synchronise(kMail, kOnlyAnn);
    a->Check();
    for (const char* name : {"m4", "m5", "m6"}) EXPECT_EQ(a->PlaceOf(name), kInbox);
    EXPECT_EQ(a->PlaceOf("m1"), "");
    const std::size_t count = a->Mail().size();
    Synchronise(kMail, kOnlyAnn);
    a->Check();
    EXPECT_EQ(a->Mail().size(), count) << "the files are lost only once";
}

// Until the restore has cleaned the list, its ids are those of another mailbox and must not hide new mail.
TEST_F(TwoComputers, AnInterruptedRestoreOfSettingsHidesNoMail) {
    b->host = "127.0.0.1";
    b->AddAccount("Ann");
    b->Check();
    const Archive archive = b->BackUp(disk / "x", {.options = Option::Accounts}, kOnlyAnn);
    const std::string line = LineOf({.day = GetToday(a->test.clock), .uidl = "7"});
    bool isCleaned = false;
    for (int writes = 0; !isCleaned && writes < 100; ++writes) {
        Computer computer(*servers);
        computer.AddAccount("Ann");
        computer.Check();
        ASSERT_TRUE(computer.Ann().Retrieved().Add({line}));
        computer.host = b->host;
        computer.RestoreAndDie({.archives = {archive}}, writes);
        isCleaned = !computer.Ann().Retrieved().Contains(line);
        EXPECT_TRUE(isCleaned || HasNewServer(computer.Ann())) << writes;
    }
    EXPECT_TRUE(isCleaned);
}

// What a random walk knows about a computer.
struct Walker {
    Computer& computer;
    const char* name;
    Names deleted{}; // Here, by the user.
    // These were in a common folder or another account, where their deletion is not noted, or the program was
    // killed while it changed their folders. They may come back at the first check after a restore.
    Names unsure{};
    bool isRestored = true;
    Names sent{}; // By rules, here or on a computer from which the notes came.

    // Returns the messages outside the Trash.
    Names Kept() {
        Names kept;
        for (const auto& [subject, place] : computer.Mail())
            if (!place.starts_with(kTrash) && !place.starts_with(kOtherTrash)) kept.insert(subject);
        return kept;
    }
    void Check() {
        const Names before = Kept();
        std::erase_if(deleted, [&](const std::string& subject) {
            return before.contains(subject) || (isRestored && unsure.contains(subject));
        });
        isRestored = false;
        computer.Check();
        for (const std::string& subject : Kept())
            EXPECT_FALSE(deleted.contains(subject)) << subject << " has come back on " << name;
        for (const std::string& subject : computer.TakeSent())
            EXPECT_TRUE(sent.insert(subject).second) << subject << " was sent again on " << name;
    }
};

// TWO_COMPUTERS_SEED and TWO_COMPUTERS_STEPS make it another or a longer walk.
void TwoComputers::WalkAtRandom() {
    const auto setting = [](const char* name, unsigned standard) {
        const char* const value = std::getenv(name);
        return value ? static_cast<unsigned>(std::atoi(value)) : standard;
    };
    std::mt19937 random(setting("TWO_COMPUTERS_SEED", 1));
    const auto any = [&](std::size_t count) { return random() % count; };
    const std::vector<std::string> folders{kInbox, kProjects, kShared, kOther};
    struct Stored {
        fs::path file;
        Names sent;
    };
    std::vector<Stored> archives;
    std::string history;
    const auto open = [](const fs::path& file) {
        return *Archive::Open(file, ArchiveKind::Backup, [] { return "pw"; });
    };
    // Chooses what is restored or synchronised.
    const auto chooseAccounts = [&](Computer& side) {
        return any(2) ? side.AllAccounts() : std::vector<std::string>{"Ann"};
    };
    const auto choosePaths = [&] {
        return any(2) ? std::vector<std::string>() : std::vector{folders[any(2)]};
    };

    a->AddAccount("Bob");
    a->UseRules();
    a->BackUp(disk / "0", {});
    archives.push_back({disk / "0", {}});
    Computer third(*servers);
    std::array<Walker, 3> walkers{{{*a, "A"}, {*b, "B"}, {third, "C"}}};
    for (Computer* each : {&*b, &third}) each->Restore({.archives = {open(disk / "0")}});
    check = [&](Computer& computer) {
        std::ranges::find(walkers, &computer, [](Walker& each) { return &each.computer; })->Check();
    };
    for (unsigned step = 1; step <= setting("TWO_COMPUTERS_STEPS", 60) && !HasFailure(); ++step) {
        Walker& walker = walkers[any(3)];
        Computer& side = walker.computer;
        const std::string name = walker.name;
        const auto mail = side.Mail();
        for (const auto& [subject, place] : mail)
            if (!place.starts_with("\\\\Ann\\")) walker.unsure.insert(subject);
        const auto chosen = mail.empty() ? mail.end() : std::next(mail.begin(), any(mail.size()));
        const bool canMove =
            chosen != mail.end() && chosen->second != kTrash && chosen->second != kOtherTrash;
        // Notes that the user deletes so many copies of a message, which may have more on this computer.
        const auto noteDeletion = [&](const std::string& subject, std::ptrdiff_t copies) {
            const auto [first, last] = mail.equal_range(subject);
            if (std::ranges::count_if(std::ranges::subrange(first, last), [](const auto& each) {
                    return !each.second.starts_with(kTrash) && !each.second.starts_with(kOtherTrash);
                }) > copies)
                return;
            deleted.insert(subject);
            walker.deleted.insert(subject);
        };
        SCOPED_TRACE(history);
        switch (any(15)) {
            case 14:
                history += "phone ";
                for (Walker& each : walkers) each.Check();
                for (const fs::path& file : servers->GetMailFiles()) fs::remove(file);
                break;
            case 13: {
                history += "away" + name + " ";
                for (Walker& each : walkers)
                    if (&each != &walker) each.Check();
                for (Walker& each : walkers) each.computer.test.clock.Advance(std::chrono::days(15));
                for (Walker& each : walkers)
                    if (&each != &walker) each.Check();
                Names& gone = missing[&side];
                for (const std::string& subject : delivered)
                    if (!mail.contains(subject)) gone.insert(subject);
                for (const std::string& subject : OnServer()) gone.erase(subject);
                break;
            }
            case 12: {
                history += "new" + name;
                side.Replace();
                Names& gone = missing[&side];
                gone = delivered;
                for (const std::string& subject : OnServer()) gone.erase(subject);
                walker.deleted.clear();
                walker.unsure = delivered;
                walker.sent.clear();
                walker.isRestored = true;
                if (any(2)) {
                    history += "Account";
                    side.AddAccount("Ann");
                    if (any(2)) history += "Check", walker.Check();
                }
                history += "From" + std::to_string(archives.size()) + ":";
                RestoreRequest request;
                for (const Stored& each : archives)
                    if (&each == &archives.front() || any(2)) {
                        history += std::to_string(&each - archives.data()) + ",";
                        request.archives.push_back(open(each.file));
                        walker.sent.insert(each.sent.begin(), each.sent.end());
                    }
                history += " ";
                side.Restore(std::move(request));
                break;
            }
            case 11:
                // Under a new name, all mail with short ids is new.
                if (ids == MailServers::Ids::Numbers) break;
                history += "rename" + name + " ";
                Deliver("n" + std::to_string(step)); // It proves that this is the same mailbox.
                walker.Check();
                side.host = side.host == "localhost" ? "127.0.0.1" : "localhost";
                side.Configure();
                walker.Check();
                break;
            case 9: {
                const std::string& target = folders[any(2)];
                if (!canMove || chosen->second == target) break;
                history += "copy" + name + ":" + chosen->first + " ";
                copied.insert(chosen->first);
                side.Move(chosen->first, chosen->second, target, true);
                break;
            }
            case 10: {
                const bool throughTrash = any(2), dies = any(2);
                history += (dies ? "deleteFolderAndDie" : "deleteFolder") + name + " ";
                for (const auto& each : mail)
                    if (each.second == kProjects) {
                        noteDeletion(each.first, std::ranges::count(mail, each));
                        if (dies) walker.unsure.insert(each.first);
                    }
                side.DeleteFolder(kProjects, throughTrash, dies);
                break;
            }
            case 0:
                history += "deliver ";
                Deliver((any(3) ? "r" : "filed") + std::to_string(step));
                break;
            case 1:
                history += "check" + name + " ";
                walker.Check();
                break;
            case 2: {
                const std::string& target = folders[any(folders.size())];
                if (!canMove || chosen->second == target) break;
                history += "move" + name + ":" + chosen->first + " ";
                // Two accounts may have received the same message, so a synchronisation leaves it in both.
                if (target == kOther || chosen->second == kOther) copied.insert(chosen->first);
                side.Move(chosen->first, chosen->second, target);
                break;
            }
            case 3:
                if (!canMove) break;
                history += "delete" + name + ":" + chosen->first + " ";
                noteDeletion(chosen->first, 1);
                any(2) ? side.Delete(chosen->first, chosen->second)
                       : side.Move(chosen->first, chosen->second,
                                   chosen->second.starts_with("\\\\Bob") ? kOtherTrash : kTrash);
                break;
            case 4: {
                const bool isUpdate = any(2);
                history += (isUpdate ? "update" : "backup") + name + " ";
                BackupRequest request;
                if (isUpdate) request.base = open(archives.back().file);
                archives.push_back({disk / std::to_string(step), walker.sent});
                side.BackUp(archives.back().file, std::move(request), chooseAccounts(side), choosePaths());
                break;
            }
            case 5:
            case 6: {
                RestoreRequest request{.accounts = chooseAccounts(side)};
                Names sent;
                for (const Stored& each : archives)
                    if (any(2)) {
                        request.archives.push_back(open(each.file));
                        sent.insert(each.sent.begin(), each.sent.end());
                    }
                if (request.archives.empty()) break;
                if (any(2)) request.folders = std::set{FolderKey("Ann", any(2) ? "Inbox" : "Projects")};
                if (any(3)) {
                    history += "restore" + name + " ";
                    side.Restore(std::move(request));
                    walker.sent.insert(sent.begin(), sent.end());
                } else {
                    history += "kill" + name + " ";
                    side.RestoreAndDie(std::move(request), int(any(60)));
                    for (const auto& [subject, place] : side.Mail()) walker.unsure.insert(subject);
                }
                walker.isRestored = true;
                break;
            }
            case 7: {
                Walker& other = walkers[(std::size_t(&walker - walkers.data()) + 1 + any(2)) % 3];
                history += "synchronise" + name + other.name + " ";
                // Without the lists, short ids do not show that synchronised mail was deleted here since.
                const bool takesLists = any(2) || ids == MailServers::Ids::Numbers;
                const unsigned what = takesLists ? kMail : unsigned(Option::Folders);
                Synchronise({&side, &other.computer}, what, chooseAccounts(side), choosePaths());
                if (what != kMail) break;
                walker.sent.insert(other.sent.begin(), other.sent.end());
                other.sent = walker.sent;
                break;
            }
            default:
                history += "wait ";
                for (Walker& each : walkers) each.Check();
                for (Walker& each : walkers) each.computer.test.clock.Advance(std::chrono::days(15));
                for (Walker& each : walkers) {
                    SCOPED_TRACE(history + "on " + each.name);
                    ExpectNothingLost(each.computer);
                }
        }
    }
}

TEST_F(TwoComputers, NoWayLosesDoublesSendsAgainOrBringsBackMail) { WalkAtRandom(); }

// The server numbers its messages, and begins again with 1 when the mailbox is empty.
struct NumberedMail : TwoComputers {
    NumberedMail() { ids = MailServers::Ids::Numbers; }
};

TEST_F(NumberedMail, NoWayLosesDoublesSendsAgainOrBringsBackMail) { WalkAtRandom(); }

TEST_F(NumberedMail, NewMailIsFetchedWhateverHadItsNumber) {
    a->Delete("m1", kInbox);
    const Archive before = a->BackUp(disk / "x", {});
    b->Restore({.archives = {before}});
    b->Check();
    // Meanwhile, the second computer is off.
    for (Computer* each : {&*a, &*b}) each->test.clock.Advance(std::chrono::days(15));
    a->Check();
    ASSERT_EQ(OnServer(), Names{});
    a->Check();
    for (const char* name : {"m4", "m5", "m6"}) Deliver(name);
    const auto expectAll = [&](Computer& computer) {
        computer.Check();
        for (const char* name : {"m4", "m5", "m6"}) EXPECT_EQ(computer.PlaceOf(name), kInbox);
    };
    {
        SCOPED_TRACE("after synchronising with an old list");
        Synchronise(kMail, kOnlyAnn, {kProjects});
        expectAll(*a);
    }
    {
        SCOPED_TRACE("with an old list");
        expectAll(*b);
    }
    {
        SCOPED_TRACE("on a new computer");
        b->Replace();
        b->Restore({.archives = {before}});
        expectAll(*b);
    }
}

TEST_F(NumberedMail, DeletingOldMailSparesTheNewOneWithItsNumber) {
    a->Ann().Set(AccountProperty::DeleteTrashFromServer, true);
    a->Move("p2", kProjects, kInbox);
    a->Move("m1", kInbox, kProjects);
    a->test.clock.Advance(std::chrono::days(15));
    a->Check();
    ASSERT_EQ(OnServer(), Names{});
    Deliver("m4");
    Deliver("m5");
    a->Check();
    a->Delete("p2", kInbox);
    a->DeleteFolder(kProjects, false, false);
    a->Check();
    EXPECT_EQ(OnServer(), (Names{"m4", "m5"}));
    b->Restore({.archives = {a->BackUp(disk / "x", {.options = Option::Accounts})}});
    b->Check();
    for (const char* name : {"m4", "m5"}) EXPECT_EQ(b->PlaceOf(name), kInbox);
}

}
}
