// A life of many messages: several windows move, annotate, delete and back them up at once, and the program
// is killed in between. What they should look like is kept apart, in a model that knows nothing of the store.
//
// LIFE_SEED, LIFE_MESSAGES and LIFE_STEPS make it another or a longer one.

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <future>
#include <map>
#include <random>
#include <set>

#include "addrbook/AddressBooks.h"
#include "addrbook/history/MailHistory.h"
#include "backup/BackupThread.h"
#include "backup/ProgramData.h"
#include "backup/RestoreThread.h"
#include "core/Ascii.h"
#include "core/Log.h"
#include "core/platform/ThreadGroup.h"
#include "filters/run/ConditionLookups.h"
#include "filters/run/RuleRunner.h"
#include "filters/run/SortingOffices.h"
#include "store/config/ConfigDB.h"
#include "store/config/Workplace.h"
#include "support/ImapEngine.h"
#include "support/TestContext.h"
#include "support/WaitUntil.h"
#include "support/net/ImapServer.h"
#include "templates/TemplateHelp.h"

namespace mailer {
namespace {

using imap::ImapEngine;
using net::testing::ImapServer;

int Setting(const char* name, int standard) {
    const char* value = std::getenv(name);
    return value ? std::atoi(value) : standard;
}

// Folders of two local accounts, of the root user and of an IMAP account.
const std::vector<std::string> kLocalFolders{R"(\\Eve\Inbox)", R"(\\Eve\Work\Old)", R"(\\Eve\Filed)",
                                             R"(\\Bob\Inbox)", R"(\\Bob\Club)",     R"(\\\Common)"};
// Eve's rule moves messages there.
const std::string kFiled = R"(\\Eve\Filed)";
const std::vector<std::string> kServerFolders{R"(\\Ann\Inbox)", R"(\\Ann\Box)"};

// The text follows from the id alone, so the child can build a message and later check it byte by
// byte. The id is the subject, by which List and CheckArchive recognise a message, and also the
// part of the Message-ID before the @, by which Remembered and MoveOnServer search.
std::string TextOf(const std::string& id) {
    return "From: Eve <eve@x.org>\r\nDate: Tue, 1 Nov 2005 10:11:12 +0000\r\nSubject: " + id +
           "\r\nMessage-ID: <" + id + "@x.org>\r\n\r\nThe text of " + id + "\r\n";
}

// ---- The program under test, in a process of its own

struct Order {
    // The fields stand in the order in which they cross the pipe, separated by tabs and ended by a
    // line break, so none may contain either. The id is empty for backup, compact, list and quit,
    // which concern no single message.
    std::string number, what, id, argument;
};

// Runs in the child. The reader thread takes orders from one pipe and gives each a window thread
// of its own, except quit, which it handles itself. The main thread meanwhile serves the main
// queue, on which the windows depend. A window writes its answer when it is done, so answers can
// come in another order than the orders and are matched by number.
class Life {
public:
    // Has to cope with whatever an earlier child left when it was killed: accounts are added only
    // if they are not found, and the outcome of making folders is ignored, as they may exist
    // already. The test is told "ready" after the stored messages are tracked, and the reader
    // starts last, since an order may use everything set up before.
    Life(TestContext& test, const ImapServer& server, int commands, int answers)
        : test_(test), answers_(answers), engine_(test.context, server.AuthorityFile()) {
        MailStore& store = engine_.store;
        TUser& ann = *engine_.account;
        ann.Set(AccountProperty::MailServer, "127.0.0.1");
        ann.Set(AccountProperty::ImapPort, server.Port());
        ann.Set(AccountProperty::ReceiveConnection, 0);
        ann.Set(AccountProperty::PlainLoginAllowed, true);
        ann.SetUserName(ImapServer::kUser);
        ann.SetPassword(ImapServer::kPassword);
        for (const char* name : {"Eve", "Bob"})
            if (!store.Accounts().FindUser(name)) (void)store.AddAccount(name).ValueOr(nullptr);
        for (const std::string& path : kLocalFolders) (void)store.MakeFolder(path, ann).ValueOr(nullptr);
        (void)engine_.Run(imap::MakeListFoldersTask(""));
        for (const std::string& path : kServerFolders)
            if (const TMailFolder* folder = store.FindFolder(path)) (void)engine_.Sync(*folder);
        // A kill can leave a move between two folders half done. The first synchronisation shows
        // what the server has, the moves are settled on that basis, and the second brings in what
        // the settling changed on the server.
        engine_.actions.SettleInterruptedMoves();
        for (const std::string& path : kServerFolders)
            if (const TMailFolder* folder = store.FindFolder(path)) (void)engine_.Sync(*folder);
        const auto rule = std::make_shared<filters::TMessageFilter>();
        std::string_view text =
            "beginFilter\nName: file\nFilter: \nIsActive\nMoveMessage folder Filed\nendFilter\n";
        ReadRuleText(*rule, text, offices_.TextContext());
        const Status stored =
            offices_.SetFilterList(*store.Accounts().FindUser("Eve"), filters::RuleSetKind::Incoming,
                                   filters::TMsgFilterList({{rule, 0}}));
        if (!stored) LogError("Life", stored.error().text);
        for (const auto& paths : {kLocalFolders, kServerFolders})
            for (const std::string& path : paths) {
                const Ref<FolderHandle> folder = store.FindFolder(path)->Handle();
                (void)folder->OpenBase()->ForEach({}, [&](const MessageRow& row) {
                    // The key is the subject, which is the id. If a message is found in two
                    // places, emplace keeps the first, and local folders come first. No lock is
                    // needed yet, as the reader that starts the windows does not exist.
                    const MessageRef place{folder->FolderNumber(), row.Record().number};
                    seen_.emplace(row.Display(MessageField::RawSubject),
                                  engine_.actions.Tracker()->Track(place));
                    return true;
                });
            }
        Answer("ready", "");
        reader_ = std::jthread([this, commands] { Read(commands); });
    }

    // Blocks the main thread until quit requests the stop. FolderAt and BackUp wait for work done
    // in this queue, so without it the orders that use them would never be answered.
    void Serve() { engine_.store.Context().mainQueue.Serve(ended_.get_token()); }

private:
    void Answer(const std::string& number, const std::string& text) const {
        const std::string line = number + "\t" + ReplaceAll(ReplaceAll(text, "\n", " "), "\r", "") + "\n";
        // Several windows write to the same pipe. One write call for the whole line keeps the
        // lines apart, which POSIX promises up to PIPE_BUF bytes.
        if (::write(answers_, line.data(), line.size()) < 0) ::_exit(1);
    }

    void Read(int commands) {
        std::string line;
        for (char c; ::read(commands, &c, 1) == 1;) {
            if (c != '\n') {
                line += c;
                continue;
            }
            std::string_view rest = line;
            Order order;
            for (std::string* field : {&order.number, &order.what, &order.id, &order.argument})
                *field = CutToken(rest, '\t');
            line.clear();
            if (order.what == "quit") {
                // The windows are stopped first, while the main queue still runs for those that
                // wait on it; the queue ends last.
                windows_.Stop();
                Answer(order.number, "ok");
                ended_.request_stop();
                return;
            }
            windows_.Start("window", [this, order](std::stop_token) {
                const Status done = Carry(order);
                Answer(order.number, done ? "ok" : done.error().text);
            });
        }
        ::_exit(1); // The test has ended early.
    }

    // A window remembers each message since it first saw it.
    TrackedMessage Remembered(const std::string& id) {
        {
            const std::lock_guard lock(mutex_);
            if (const auto found = seen_.find(id); found != seen_.end()) return found->second;
        }
        // Not seen yet: it is looked for by its Message-ID and, if found, tracked from its place;
        // otherwise the Message-ID alone is remembered. The lock is not held during the search, so
        // two windows may get here at once. emplace then keeps the first entry and gives it to
        // both.
        TrackedMessage message{.messageId = id + "@x.org"};
        if (const auto found = engine_.actions.Tracker()->Find(message))
            message = engine_.actions.Tracker()->Track(found->Place());
        const std::lock_guard lock(mutex_);
        return seen_.emplace(id, message).first->second;
    }

    Ref<FolderHandle> FolderAt(const std::string& path) {
        return *engine_.store.Context().mainQueue.Call([&] {
            const TMailFolder* folder = engine_.store.FindFolder(path);
            return folder ? folder->Handle() : nullptr;
        });
    }

    Status Change(const std::string& id, MessageValues values) {
        // The callback refers to this local promise, so the window has to wait here until it has
        // been called.
        std::promise<Status> outcome;
        engine_.actions.ChangeTracked(Remembered(id), std::move(values),
                                      [&](const Status& done) { outcome.set_value(done); });
        return outcome.get_future().get();
    }

    // Carries out one order on its window's thread. The names are compared one after the other,
    // and move, which is not named, ends at the last statement. destroy only sets the Deleted
    // flag, and List leaves such messages out. filter and move first ask the tracker where the
    // message is now, since an earlier order may have moved it.
    Status Carry(const Order& order) {
        if (order.what == "add") {
            const auto store = engine_.actions.CreateStoreAction(FolderAt(order.argument));
            store->messages.push_back(NewMessage::FromBytes(TextOf(order.id)));
            const Status stored = StatusOf(store->ExecuteAndWait());
            if (stored) Remembered(order.id);
            return stored;
        }
        if (order.what == "memo") return Change(order.id, {.memo = order.argument});
        if (order.what == "tags") return Change(order.id, {.tags = order.argument});
        if (order.what == "flag") return Change(order.id, {.setFlags = MessageFlag::Flagged});
        if (order.what == "unflag") return Change(order.id, {.clearFlags = MessageFlag::Flagged});
        if (order.what == "destroy") return Change(order.id, {.setFlags = MessageFlag::Deleted});
        if (order.what == "compact") {
            const auto compacted = FolderAt(order.argument)->OpenBase()->Compress();
            return compacted ? Status() : compacted.error();
        }
        if (order.what == "backup") return BackUp(order.argument);
        if (order.what == "list") return List();
        const auto found = engine_.actions.Tracker()->Find(Remembered(order.id));
        if (!found) return found.error();
        if (order.what == "filter") {
            ArrivedMessage message{.folder = found->folder, .number = found->message->record.number};
            runner_.FilterMessages({&message, 1}, {{filters::RuleSetKind::Incoming}}, {});
            return message.movedTo ? Status() : Error("The rule did not move it: " + Join(message.log, "; "));
        }
        const auto move = engine_.actions.CreateMsgCopyAction(
            found->folder, FolderAt(order.argument), {&found->message->record.number, 1}, {.move = true});
        return StatusOf(move->ExecuteAndWait());
    }

    static Status StatusOf(const ActionResult& result) {
        return result.AllDone() ? Status() : Error(result.FirstProblem());
    }

    Status BackUp(const std::string& file) {
        std::promise<backup::JobResult> outcome;
        std::unique_ptr<backup::TBackupThread> job;
        auto& queue = engine_.store.Context().mainQueue;
        // The job is made and destroyed on the main thread, but the window waits for the result
        // outside the queue. Waiting inside a queued call would block the thread that has to serve
        // it.
        queue.Call([&] {
            std::vector<Ref<TUser>> accounts = engine_.store.Accounts().All();
            accounts.emplace_back(&engine_.store.Root());
            job = std::make_unique<backup::TBackupThread>(
                backup::JobContext{engine_.store, books_, engine_.prompts, {}},
                backup::BackupRequest{
                    .target = file, .options = backup::Option::Folders, .accounts = accounts});
            job->Start([&](backup::JobResult done) { outcome.set_value(std::move(done)); });
        });
        const backup::JobResult result = outcome.get_future().get();
        queue.Call([&] { job.reset(); });
        if (result.error) return *result.error;
        return result.problems.empty() ? Status() : Error(Join(result.problems, "; "));
    }

    // Brings the local copy of a server folder up to date.
    Status Sync(const std::string& path) {
        const imap::ImapService::Place place = engine_.service->Locate(*FolderAt(path));
        using Listing = imap::TImapGetFolderContentsTask;
        return place.account->Run(
            std::make_shared<Listing>(*place.account, place.mirror, Listing::Reason::Opened),
            imap::ImapService::Trigger::Asked);
    }

    Status List() {
        // The server folders are synchronised first, so that moves made outside are known before
        // the rows are read. The first failure ends the order, and its text reaches Compare in
        // place of "ok".
        for (const std::string& path : kServerFolders)
            if (const Status synced = Sync(path); !synced) return synced;
        for (const auto& paths : {kLocalFolders, kServerFolders})
            for (const std::string& path : paths) {
                FolderBase base = FolderAt(path)->OpenBase();
                std::vector<Ref<TMailMessage>> messages;
                const Status walked = base->ForEach(
                    {.exclude = MessageFlag::Deleted | MessageFlag::GoneFromServer},
                    [&](const MessageRow& row) { return messages.push_back(row.Message()), true; });
                if (!walked) return walked;
                for (const auto& message : messages) {
                    const std::string id = message->Subject();
                    bool isWhole = !message->record.Complete(); // Its text is still on the server.
                    // A message marked as complete must have a body with exactly the bytes of
                    // TextOf. If no body is found, isWhole stays false and the row says "another
                    // text".
                    if (const auto body = base->FindBody(message->record.number); body && !isWhole)
                        isWhole = body->Bytes().ValueOr("") == TextOf(id);
                    Answer("message",
                           Join(std::vector<std::string>{id, path, message->Memo(),
                                                         std::string(message->Get(MessageField::Tags)),
                                                         message->record.Is(MessageFlag::Flagged) ? "F" : "",
                                                         isWhole ? "" : "another text"},
                                "\t"));
                }
            }
        return {};
    }

    TestContext& test_;
    const int answers_;
    ImapEngine engine_;
    addrbook::AddressBooks books_{test_.files, test_.context.dataFolder, test_.clock};
    templates::TemplateHelp help_{
        .maker = {test_.clock}, .store = &engine_.store, .actions = &engine_.actions, .books = &books_};
    filters::RuleServices rules_{engine_.actions, engine_.tags, help_,
                                 filters::MakeSourceContext(engine_.store, &books_)};
    filters::SortingOffices offices_{engine_.store};
    filters::RuleRunner runner_{offices_, rules_};
    std::stop_source ended_;
    std::mutex mutex_; // Guards the next member.
    std::map<std::string, TrackedMessage> seen_;
    // These two are declared last, so that the reader and then the windows go before the members
    // that they use.
    platform::ThreadGroup windows_;
    std::jthread reader_;
};

// ---- The model

struct Expected {
    // Several, if the program was killed while it changed the value.
    std::set<std::string> folders, memos, tags, flags;
};

// The test's side of the pipes. Send notes an order in running, TakeAnswer turns it into a certain
// value in the model, and Kill turns unanswered ones into alternatives. Compare checks the child's
// list against the model and reduces each set to what was found. An empty name in folders stands
// for a destroyed message.
struct LifeTest : testing::Test {
    void Launch() {
        int commands[2], answers[2];
        ASSERT_TRUE(::pipe(commands) == 0 && ::pipe(answers) == 0);
        child = ::fork();
        ASSERT_GE(child, 0);
        // Each side closes the pipe ends it does not use. If the child kept the writing end of
        // commands, its reader would never see the end of the pipe after the test has gone.
        if (child == 0) {
            ::close(commands[1]);
            ::close(answers[0]);
            {
                test.mainQueue.Drain();
                Life life(test, server, commands[0], answers[1]);
                life.Serve();
            }
            ::_exit(0);
        }
        ::close(commands[0]);
        ::close(answers[1]);
        to = commands[1];
        from = answers[0];
        ASSERT_EQ(ReadAnswer().front(), "ready");
    }
    // Returns the fields of the next answer, or nothing if the program has ended.
    std::vector<std::string> ReadAnswer() {
        std::string line;
        for (char c; ::read(from, &c, 1) == 1 && c != '\n';) line += c;
        std::vector<std::string> fields;
        for (const std::string_view field : Split(line, '\t')) fields.emplace_back(field);
        if (fields.empty()) fields.emplace_back();
        return fields;
    }
    void Send(const std::string& what, const std::string& id, const std::string& argument) {
        const std::string number = std::to_string(++last),
                          line = number + "\t" + what + "\t" + id + "\t" + argument + "\n";
        running[number] = {number, what, id, argument};
        history[id] += "\n" + number + " " + what + " " + argument;
        // Notes what the archive must contain: messages whose possible folders are all local. A
        // destroyed one has the folder "", which is not in the list, and so is left out.
        if (what == "backup")
            for (const auto& [each, message] : model)
                // Of a message on a server, perhaps only the header is stored here.
                if (std::ranges::all_of(message.folders, [](const std::string& folder) {
                        return std::ranges::count(kLocalFolders, folder) > 0;
                    }))
                    saving[number].insert(each);
        // Covers both orders of events: a destroy sent while archives are being written, and a
        // backup sent while a destroy is still open. In either case the archive may or may not
        // have the message.
        for (const auto& [other, order] : running)
            if (order.what == "destroy")
                for (auto& [backup, ids] : saving) ids.erase(order.id);
        ASSERT_EQ(::write(to, line.data(), line.size()), std::ssize(line));
    }
    // After a fatal failure.
    void TearDown() override {
        if (child > 0) End(true);
    }
    // With kill, the child gets SIGKILL and no chance to tidy up. Without it, this waits until the
    // child ends by itself, so quit must have been sent before. child becomes 0, which keeps
    // TearDown from ending it twice.
    void End(bool kill) {
        if (kill) ::kill(child, SIGKILL);
        ::waitpid(std::exchange(child, 0), nullptr, 0);
        ::close(to);
        ::close(from);
    }

    std::set<std::string>& Part(const Order& order) { return Part(model[order.id], order); }
    // Orders that change the same set of the same message conflict, and the test finds this out by
    // comparing the addresses returned here. add, move, filter and destroy share folders.
    static std::set<std::string>& Part(Expected& message, const Order& order) {
        return order.what == "memo"                             ? message.memos
               : order.what == "tags"                           ? message.tags
               : order.what == "flag" || order.what == "unflag" ? message.flags
                                                                : message.folders;
    }
    static std::string ValueOf(const Order& order) {
        return order.what == "flag"                                ? "F"
               : order.what == "unflag" || order.what == "destroy" ? ""
                                                                   : order.argument;
    }
    // Applies what the program has reported as done.
    void TakeAnswer() {
        const std::vector<std::string> answer = ReadAnswer();
        const auto order = running.extract(answer.front());
        ASSERT_TRUE(order) << answer.front();
        const std::string outcome = answer.size() > 1 ? answer[1] : "";
        ASSERT_EQ(outcome, "ok") << order.mapped().what << " " << order.mapped().id << " "
                                 << order.mapped().argument << history[order.mapped().id];
        history[order.mapped().id] += "\n" + order.key() + " is done";
        if (order.mapped().what == "backup")
            archives.emplace_back(order.mapped().argument, saving.extract(order.key()).mapped());
        if (order.mapped().id.empty()) return;
        // The answer makes the value certain, so it replaces the whole set. The copy in
        // movedOutside gains it as one more possibility, because after a later kill an earlier
        // value may still be the one that is found.
        Part(order.mapped()) = {ValueOf(order.mapped())};
        if (const auto moved = movedOutside.find(order.mapped().id); moved != movedOutside.end())
            Part(moved->second, order.mapped()).insert(ValueOf(order.mapped()));
    }
    void Kill() {
        End(true);
        for (auto& [id, text] : history) text += "\nkilled";
        // An order without an answer may have been carried out or not, so its value joins the old
        // one. With an open move from Eve's Inbox to Bob's Club, both folders are accepted after
        // the restart.
        for (const auto& [number, order] : running)
            if (!order.id.empty()) Part(order).insert(ValueOf(order));
        // What was changed at the old place may not have reached the new one.
        for (const auto& [id, before] : movedOutside) {
            model[id].memos.insert(before.memos.begin(), before.memos.end());
            model[id].tags.insert(before.tags.begin(), before.tags.end());
            model[id].flags = {"", "F"};
        }
        running.clear();
        saving.clear();
    }
    // What a phone does. The program learns of it from the server.
    void MoveOnServer(const std::string& id) {
        // The caller makes sure that the message is certain to be in one server folder and that no
        // order for it is open. If the search finds no undeleted copy there, nothing is printed
        // and the model stays as it is.
        Expected& message = model[id];
        const bool isInInbox = *message.folders.begin() == kServerFolders[0];
        const std::string source = isInInbox ? "INBOX" : "Box", target = isInInbox ? "Box" : "INBOX";
        const std::string moved =
            server.Python("ok(imap.select('" + source + "'))\n" +
                          "uid = ok(imap.uid('SEARCH', 'UNDELETED', 'HEADER', 'Message-ID', '<" + id +
                          "@x.org>'))[0].decode()\n" + "if uid: ok(imap.uid('MOVE', uid, '" + target +
                          "')); print('moved', end='')");
        if (moved != "moved") return; // Its upload has been moved on meanwhile.
        message.folders = {kServerFolders[isInInbox ? 1 : 0]};
        // Stored with the new folder and the present values. On a second move before the next
        // comparison, emplace keeps the first entry, which holds the values since the first move.
        movedOutside.emplace(id, message);
        history[id] += "\nmoved outside to " + target;
    }
    void Finish() {
        while (!running.empty()) ASSERT_NO_FATAL_FAILURE(TakeAnswer());
    }

    // Compares everything, and makes the model certain again.
    void Compare() {
        // No other order may be open, because the loop takes a line either for a row or for the
        // final answer to list. The test finishes the open orders or restarts the child before.
        Send("list", "", "");
        std::map<std::string, int> counts;
        for (;;) {
            const std::vector<std::string> row = ReadAnswer();
            if (row.front() != "message") {
                ASSERT_EQ(row.at(1), "ok");
                break;
            }
            ASSERT_EQ(row.size(), 7u);
            const auto& [id, folder, memo, tags, flags, text] =
                std::tie(row[1], row[2], row[3], row[4], row[5], row[6]);
            ++counts[id];
            Expected& message = model[id];
            SCOPED_TRACE(history[id]);
            EXPECT_TRUE(message.folders.contains(folder)) << id << " is in " << folder;
            EXPECT_TRUE(message.memos.contains(memo)) << id << " in " << folder << " has the memo " << memo;
            EXPECT_TRUE(message.tags.contains(tags)) << id << " in " << folder << " has the tags " << tags;
            EXPECT_TRUE(message.flags.contains(flags))
                << id << " in " << folder << " has the flags " << flags;
            EXPECT_EQ(text, "") << id << " in " << folder;
            // What was found becomes the only possibility, so a doubt left by a kill ends with
            // this comparison. A second row with the same id is checked against the first, and its
            // count of 2 fails below.
            message = {{folder}, {memo}, {tags}, {flags}};
        }
        running.clear();
        movedOutside.clear();
        for (auto& [id, message] : model) {
            // Zero rows are accepted only if a destroy was done or was open at a kill. If the
            // message was listed after all, its set has been reduced to that folder above, and it
            // must be there once.
            const bool mayBeGone = message.folders.contains("");
            SCOPED_TRACE(history[id]);
            EXPECT_TRUE(counts[id] == 1 || (counts[id] == 0 && mayBeGone)) << id << ": " << counts[id];
            if (counts[id] == 0) message.folders = {""};
            history[id] += "\ncompared";
        }
    }

    // Every message that existed all the time while an archive was written must be in it.
    static void CheckArchive(const std::string& file, const std::set<std::string>& ids) {
        // The archive is restored into a fresh store, with the accounts that it holds itself, so
        // the messages counted below come from the file and not from the store under test.
        TestContext fresh;
        MailStore store(fresh.context);
        ASSERT_TRUE(store.Load());
        addrbook::AddressBooks books(fresh.files, fresh.context.dataFolder, fresh.clock);
        UserPrompts prompts;
        const auto archive = backup::Archive::Open(file, backup::ArchiveKind::Backup);
        ASSERT_TRUE(archive);
        backup::TRestoreThread job({store, books, prompts, {}},
                                   {.archives = {*archive},
                                    .options = backup::Option::Folders,
                                    .accounts = backup::ArchivedAccounts({*archive})});
        std::optional<backup::JobResult> result;
        job.Start([&](backup::JobResult done) { result = std::move(done); });
        ASSERT_TRUE(WaitUntil([&] { return fresh.mainQueue.Drain(), result.has_value(); }));
        std::map<std::string, int> counts;
        std::vector<Ref<TUser>> accounts = store.Accounts().All();
        accounts.emplace_back(&store.Root());
        for (const Ref<TUser>& account : accounts)
            for (const TMailFolder* folder : store.Folders(*account).All())
                if (folder->HasMessageBase()) {
                    EXPECT_TRUE(folder->Handle()->OpenBase()->ForEach({}, [&](const MessageRow& row) {
                        return ++counts[row.Display(MessageField::RawSubject)], true;
                    }));
                }
        // It is there twice if its copy and its original were seen during a move.
        for (const std::string& id : ids) EXPECT_GE(counts[id], 1) << id << " in " << file;
    }

    TestContext test;
    ImapServer server{"dovecot"};
    pid_t child = 0;
    int to = -1, from = -1, last = 0;
    std::map<std::string, Order> running;
    std::map<std::string, Expected> model;
    // By the other program since the last comparison, with all their values since. Until then, this one may
    // not know of it.
    std::map<std::string, Expected> movedOutside;
    std::map<std::string, std::string> history;          // For failures.
    std::map<std::string, std::set<std::string>> saving; // What must be in the archives being written.
    std::vector<std::pair<std::string, std::set<std::string>>> archives;
};

// Adds the messages, then takes random steps with a few orders open at a time, comparing now and
// then, and checks the archives at the end. The seed fixes the numbers drawn but not the course of
// the run, since the order of the answers decides which steps are left out.
TEST_F(LifeTest, EveryMessageIsWhereAndWhatItShouldBe) {
    const int messages = Setting("LIFE_MESSAGES", 60), steps = Setting("LIFE_STEPS", 400);
    std::mt19937 random(static_cast<unsigned>(Setting("LIFE_SEED", 1)));
    const auto below = [&](std::size_t limit) { return random() % limit; };
    std::vector<std::string> folders = kLocalFolders;
    folders.insert(folders.end(), kServerFolders.begin(), kServerFolders.end());
    // Has to precede Launch, which lists the server's folders and then looks up Box among them.
    server.Python("create('Box')");
    ASSERT_NO_FATAL_FAILURE(Launch());
    for (int i = 0; i < messages; ++i) {
        const std::string id = "m" + std::to_string(i);
        model[id] = {{}, {""}, {""}, {""}};
        ASSERT_NO_FATAL_FAILURE(Send("add", id, folders[below(folders.size())]));
        if (running.size() > 8) {
            ASSERT_NO_FATAL_FAILURE(TakeAnswer());
        }
    }
    ASSERT_NO_FATAL_FAILURE(Finish());

    constexpr const char* kOrders[] = {"move", "move", "move", "filter", "memo",
                                       "memo", "tags", "flag", "unflag"};
    for (int step = 1; step <= steps; ++step) {
        const std::string id = "m" + std::to_string(below(model.size()));
        const std::string what = below(60) == 0 ? "destroy" : kOrders[below(std::size(kOrders))];
        // The number is left empty, as Send assigns it. The step in a memo or tag, such as memo17,
        // makes each value distinct, so that an old one would be noticed. Life does not read the
        // argument of filter; it tells the model where the rule will put the message.
        const Order order{"", what, id,
                          what == "filter"                   ? kFiled
                          : what == "move"                   ? folders[below(folders.size())]
                          : what == "memo" || what == "tags" ? what + std::to_string(step)
                                                             : ""};
        // Windows may move and annotate a message at once, but the model does not know whose move comes last.
        const bool isBusy = std::ranges::any_of(running, [&](const auto& each) {
            return each.second.id == id &&
                   (&Part(each.second) == &Part(order) || what == "destroy" || each.second.what == "destroy");
        });
        // Leaves out a message that is or may be gone, and a move to where it is or may be
        // already. flag, unflag and destroy have an empty argument, which just asks about the
        // empty folder a second time.
        if (isBusy || model[id].folders.contains("") || model[id].folders.contains(order.argument)) continue;
        // Until the next comparison the program may look for the message at its old place, so it
        // is not moved, filtered or destroyed. Its memo, tags and flag may still change.
        if (movedOutside.contains(id) && &Part(order) == &model[id].folders) continue;
        // Only Eve has a rule. Where a message is being moved to is not certain.
        if (what == "filter" && !model[id].folders.begin()->starts_with(R"(\\Eve\)")) continue;
        ASSERT_NO_FATAL_FAILURE(Send(order.what, order.id, order.argument));
        if (below(25) == 0) {
            const std::string other = "m" + std::to_string(below(model.size()));
            const std::set<std::string>& places = model[other].folders;
            const bool isOnServer =
                places.size() == 1 && std::ranges::count(kServerFolders, *places.begin()) > 0;
            if (isOnServer &&
                std::ranges::none_of(running, [&](const auto& each) { return each.second.id == other; }))
                MoveOnServer(other);
        }
        // Falls on steps 30, 130, 230 and so on, away from the comparisons, so that the archive is
        // written while other orders may run. A step left out above has no backup either.
        if (step % 100 == 30) {
            ASSERT_NO_FATAL_FAILURE(
                Send("backup", "", test.folder / ("life" + std::to_string(step) + ".kvk")));
        }
        if (below(40) == 0) {
            ASSERT_NO_FATAL_FAILURE(Send("compact", "", kLocalFolders[below(kLocalFolders.size())]));
        }
        while (running.size() > 3) ASSERT_NO_FATAL_FAILURE(TakeAnswer());
        if (step % 100 != 0) continue;
        // With 400 steps, 100 and 300 let the open orders finish, while 200 and 400 kill the child
        // with up to three of them open, provided that these steps were not left out above.
        if (step % 200 == 0) {
            Kill();
            ASSERT_NO_FATAL_FAILURE(Launch());
        } else {
            ASSERT_NO_FATAL_FAILURE(Finish());
        }
        ASSERT_NO_FATAL_FAILURE(Compare());
        if (HasFailure()) break;
    }
    ASSERT_NO_FATAL_FAILURE(Finish());
    ASSERT_NO_FATAL_FAILURE(Send("quit", "", ""));
    ASSERT_NO_FATAL_FAILURE(TakeAnswer());
    End(false);
    // Without an archive the loop below would check nothing and pass.
    EXPECT_FALSE(archives.empty());
    for (const auto& [file, ids] : archives) ASSERT_NO_FATAL_FAILURE(CheckArchive(file, ids));
}

}
}
