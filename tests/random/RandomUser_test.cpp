// The program under the hands of a user who does anything. A parent process judges: it sees a crash, a pause
// of the main thread and memory that grows without end, and compares all mail afterwards.
//
// For a long run, with a sanitizer if possible and as an ordinary user, so that the browser shows HTML mail:
//
//     RANDOM_USER_SECONDS=3600 [RANDOM_USER_SEED=1000] [RANDOM_USER_MESSAGES=12000] build/debug/tests_random
//
// Outside of such a run, or while the machine is busy, a pause is only what the main thread spends computing.
// It may otherwise wait for a process that waits for the processor, such as the browser engine's.

#include "RandomUser.h"

#include <execinfo.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include <csignal>
#include <deque>
#include <fstream>
#include <map>
#include <sstream>
#include <thread>

#include "store/folders/MailStore.h"
#include "support/MakeStore.h"

#if defined(__SANITIZE_ADDRESS__)
// The program's own crash report would replace the sanitizer's. The browser engine's objects have destructors
// that the sanitizer takes for the wrong ones.
extern "C" const char* __asan_default_options() {
    // The value 2 keeps the sanitizer's handlers in place even when the program installs its own.
    return "handle_segv=2:handle_abort=2:handle_sigbus=2:handle_sigfpe=2:handle_sigill=2:"
           "new_delete_type_mismatch=0:detect_leaks=0";
}
#endif

namespace mailer {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::seconds;

// The variable is also the switch between the two roles of this binary: where it is set, the test
// body becomes the random user's process instead of the judge. The password must be the same for
// making the store, running the program and reading the mail.
constexpr char kHomeVariable[] = "RANDOM_USER_HOME", kPassword[] = "correct horse";
// Session puts the pipe's writing end at this number in the child, and UseProgram writes its steps
// there.
constexpr int kReportDescriptor = 9;
#if defined(__SANITIZE_ADDRESS__)
// Multiplies the judge's limits for time and memory. UseProgram also takes the value 1 to mean
// that no sanitizer handles crashes.
constexpr int kSlower = 4;
#else
constexpr int kSlower = 1;
#endif

// Text that is not a number counts as 0, not as `other`, which applies only when the variable is
// unset.
int NumberOf(const char* variable, int other) {
    const char* text = std::getenv(variable);
    return text ? std::atoi(text) : other;
}

// ---- The mail

// Large folders are loaded and sorted in other ways than small ones.
const int kMessages = NumberOf("RANDOM_USER_MESSAGES", 60);

// The bytes must depend on the number alone: FillStore stores them, and Check makes them again to
// compare. The seconds run from 10 to 59, so they have two digits; mail 60 gets 20. Mails 1, 6, 11
// and so on answer the one before them.
std::string MakeMail(int number) {
    const std::string n = std::to_string(number);
    std::string header = "From: Bob " + n + " <bob" + n + "@x.test>\r\nTo: ann@x.test\r\nSubject: Letter " +
                         n + "\r\nMessage-ID: <" + n +
                         "@x.test>\r\nDate: Tue, 5 May 2026 10:00:" + std::to_string(10 + number % 50) +
                         " +0000\r\nMIME-Version: 1.0\r\n";
    if (number % 5 == 1) header += "In-Reply-To: <" + std::to_string(number - 1) + "@x.test>\r\n";
    switch (number % 4) {
        case 0:
            return header + "\r\nHello,\r\n\r\n> quoted\r\n>> twice https://x.test/a\r\n-- \r\nBob\r\n";
        case 1:
            return header +
                   "Content-Type: text/html\r\n\r\n<table border><tr><td rowspan=3>a<td>b<tr><td>c<tr><td>d"
                   "</table><img src='https://x.test/a.png'><img src='cid:none'><p>text<blockquote>q"
                   "</blockquote>\r\n";
        case 2:
            return header +
                   "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\ntext\r\n--b\r\n"
                   "Content-Type: text/csv; name=table.csv\r\n\r\na,b\r\n--b--\r\n";
        default:
            return header +
                   "Content-Type: multipart/alternative; boundary=b\r\n\r\n--b\r\n\r\ntext\r\n--b\r\n"
                   "Content-Type: text/html\r\n\r\n<b>text</b>\r\n--b--\r\n";
    }
}

// Lets no command delete mail for good: Shift+Del moves it to the Trash like Del, and what is deleted there
// goes back to `inbox`.
Status ProtectMail(FolderTree& folders, TUser& account, const TMailFolder& inbox) {
    constexpr auto kToTrash = static_cast<std::int32_t>(DeleteMode::ToTrash),
                   kToFolder = static_cast<std::int32_t>(DeleteMode::ToFolder);
    account.Set(AccountProperty::AltDeleteMode, kToTrash);
    const auto trash = folders.Ensure(StandardFolder::Trash);
    if (!trash) return trash.error();
    (*trash)->Set(FolderProperty::OwnDeletion, true);
    for (const auto& mode : {FolderProperty::DeleteMode, FolderProperty::AltDeleteMode})
        (*trash)->Set(mode, kToFolder);
    for (const auto& path : {FolderProperty::DeleteFolderPath, FolderProperty::AltDeleteFolderPath})
        (*trash)->Set(path, inbox.GetPath());
    // The program reads these settings from disk in another process, so success means that both
    // the folder and the account were saved. The first failure is returned.
    const Status saved = (*trash)->Save();
    return saved ? account.SaveSettings() : saved;
}

Status FillStore(MailStore& store, bool isProtected) {
    const auto account = store.AddAccount("Ann");
    if (!account) return account.error();
    TUser& ann = **account;
    ann.Set(AccountProperty::FromAddress, "ann@x.test");
    // Nothing listens there.
    for (const auto& host : {AccountProperty::MailServer, AccountProperty::SmtpHost})
        ann.Set(host, "127.0.0.1");
    for (const auto& port : {AccountProperty::Pop3Port, AccountProperty::SmtpPort}) ann.Set(port, 1);
    std::vector<NewMessage> messages;
    for (int i = 0; i < kMessages; ++i) messages.push_back(NewMessage::FromBytes(MakeMail(i)));
    const TMailFolder& inbox = *store.Folders(ann).Inbox();
    const auto added = inbox.Handle()->OpenBase()->AddMessages(messages);
    if (!added) return added.error();
    // Ann and the root account each have folders of their own, so each Trash must be set up. Both
    // send their mail back to Ann's inbox.
    if (isProtected)
        for (TUser* each : {&ann, &store.Root()})
            if (Status done = ProtectMail(store.Folders(*each), *each, inbox); !done) return done;
    return ann.SaveSettings();
}

// Returns the bytes of all stored messages. Those that are marked as deleted count as lost.
Result<std::multiset<std::string>> ReadAllMail(const std::filesystem::path& folder) {
    // Opens the store in the judge's own process, so it is called only after the program's process
    // has ended.
    const auto key = crypto::PasswordToken(folder).Open(kPassword);
    if (!key) return key.error();
    crypto::EncipheredFiles files(*key);
    const crypto::SecretBox secrets(**key);
    platform::RequestQueue mainQueue;
    MailStore store(StoreContext{folder, files, secrets, platform::SystemClock(), mainQueue});
    if (Status loaded = store.Load(); !loaded) return loaded.error();
    // A multiset, because the user may have copied messages. Check only asks whether each original
    // is still there.
    std::multiset<std::string> mail;
    std::vector<Ref<TUser>> accounts = store.Accounts().All();
    accounts.insert(accounts.begin(), Ref(&store.Root()));
    for (const Ref<TUser>& account : accounts)
        for (TMailFolder* place : store.Folders(*account).All()) {
            if (!place->HasMessageBase()) continue;
            const auto walked = place->Handle()->OpenBase()->ForEach({}, [&](const MessageRow& row) {
                // A message whose body cannot be found or read is left out here without an error,
                // and then shows up in Check as missing. Only a failed walk makes the whole result
                // an error.
                if (const auto body = row.FindBody(true))
                    if (auto bytes = body->Bytes()) mail.insert(std::move(*bytes));
                return true;
            });
            if (!walked) return walked.error();
        }
    store.Close();
    return mail;
}

// ---- The process with the random user

std::string Encode(const Visit& visit) {
    // UseProgram reads the fields back in this order, so both must change together. Tables with
    // seed 2, 250 steps and no deletion becomes "1 2 250 0".
    std::ostringstream text;
    text << static_cast<int>(visit.start) << ' ' << visit.seed << ' ' << visit.steps << ' ' << visit.deletes;
    return text.str();
}

// A sanitizer does this better.
void PrintStackAndEnd(int signal) {
    void* frames[64];
    ::backtrace_symbols_fd(frames, ::backtrace(frames, 64), 2);
    // Restoring the default action and raising the signal again ends the process by that same
    // signal, so Judge reports a crash and not an exit code. The stack has by then gone to
    // descriptor 2, the errors file that Check prints.
    std::signal(signal, SIG_DFL);
    std::raise(signal);
}

int UseProgram(const std::filesystem::path& home) {
    // Session sets this variable together with the one for the home folder; it must be there.
    std::istringstream text(std::getenv("RANDOM_USER_VISIT"));
    Visit visit;
    int start = 0;
    text >> start >> visit.seed >> visit.steps >> visit.deletes;
    visit.start = static_cast<Visit::Start>(start);
    std::filesystem::current_path(home);
    qputenv("HOME", home.c_str());
    qputenv("PATH", "/nonexistent"); // No other program is started.
    qputenv("QT_LOGGING_RULES", "*.warning=false");
    // Must come before a file dialog is opened. HandleDialog works on Qt's own dialog, and a
    // native one would not take the keys sent to its widget.
    QCoreApplication::setAttribute(Qt::AA_DontUseNativeDialogs);
    Program program(home, kPassword);
    if (!program.Started()) return 1;
    // In place of the program's own report, which goes to the data folder.
    if (kSlower == 1)
        for (const int signal : {SIGSEGV, SIGABRT, SIGBUS}) std::signal(signal, PrintStackAndEnd);
    program.Run().Begin();
    RandomUser user(program, visit, home, [step = 0](const std::string& what) mutable {
        // The line goes out with a plain write(), without a buffer, so the last steps still reach
        // the judge after a crash. The number counts reports, not steps: pauses and repeated
        // presses have lines of their own.
        const std::string line = std::to_string(++step) + " " + what + "\n";
        [[maybe_unused]] const auto written = ::write(kReportDescriptor, line.data(), line.size());
    });
    user.Run();
    return 0;
}

// ---- The judge

struct Times {
    std::chrono::nanoseconds computing{}, waitingForProcessor{};
};

Times TimesOfMainThread(pid_t process) {
    const std::string id = std::to_string(process);
    // The main thread's id equals the process id. The first two fields are nanoseconds spent
    // running and nanoseconds spent ready but waiting for a processor. If the file cannot be read,
    // both stay 0.
    std::ifstream file("/proc/" + id + "/task/" + id + "/schedstat");
    std::int64_t computing = 0, waiting = 0;
    file >> computing >> waiting;
    return {std::chrono::nanoseconds(computing), std::chrono::nanoseconds(waiting)};
}

std::int64_t MegabytesOf(pid_t process) {
    std::ifstream file("/proc/" + std::to_string(process) + "/statm");
    std::int64_t pages = 0;
    // The second field, resident pages, overwrites the first, the total size. With pages of 4096
    // bytes, 256000 pages shifted by 20 bits give 1000 megabytes.
    file >> pages >> pages;
    return pages * ::sysconf(_SC_PAGESIZE) >> 20;
}

// Owns one child process and the reading end of its report pipe. The constructor starts the child,
// Judge watches it until it ends or breaks a limit, and the destructor kills whatever is still
// running. StepCount and LastSteps are meant for after Judge, which does the reading.
class Session {
public:
    // The process is killed after `killAfter` steps, unless that is 0.
    Session(const TestFolder& home, const Visit& visit, bool isStrict, int killAfter)
        : isStrict_(isStrict), killAfter_(killAfter) {
        int ends[2];
        // Both ends close on exec, so the child keeps only the copy made for it at
        // kReportDescriptor. If this fails, process_ stays 0 and Judge says so.
        if (::pipe2(ends, O_CLOEXEC) != 0) return;
        report_ = ends[0];
        ::fcntl(report_, F_SETFL, O_NONBLOCK);
        // The environment holds pointers into these strings, so they must live until posix_spawn
        // has returned.
        const std::vector<std::string> own{kHomeVariable + ("=" + home.Path().string()),
                                           "RANDOM_USER_VISIT=" + Encode(visit)};
        std::vector<char*> environment;
        for (char** each = environ; *each; ++each) environment.push_back(*each);
        for (const std::string& each : own) environment.push_back(const_cast<char*>(each.c_str()));
        environment.push_back(nullptr);
        const std::string program = std::filesystem::read_symlink("/proc/self/exe");
        // The child runs this same binary with one test case, whose body enters UseProgram and
        // never comes back. Index 0 only selects a case: the visit itself comes from the
        // environment, not from the parameter.
        char filter[] = "--gtest_filter=RandomUserTest.KeepsTheProgramAndTheMailWhole/0";
        char* arguments[] = {const_cast<char*>(program.c_str()), filter, nullptr};
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, ends[1], kReportDescriptor);
        posix_spawn_file_actions_addopen(&actions, 1, "/dev/null", O_WRONLY, 0);
        // Opened for appending, because several sessions in one home may write here when the
        // program is started again.
        posix_spawn_file_actions_addopen(&actions, 2, (home / "errors").c_str(),
                                         O_WRONLY | O_CREAT | O_APPEND, 0600);
        if (::posix_spawn(&process_, program.c_str(), &actions, nullptr, arguments, environment.data()) != 0)
            process_ = 0;
        posix_spawn_file_actions_destroy(&actions);
        ::close(ends[1]);
    }
    ~Session() {
        if (process_ > 0 && ::kill(process_, SIGKILL) == 0) ::waitpid(process_, nullptr, 0);
        ::close(report_);
    }

    // Returns what went wrong, or an empty text.
    std::string Judge() {
        if (process_ <= 0) return "the process could not be started";
        Times before;
        Clock::time_point since = Clock::now();
        for (;;) {
            pollfd waiting{report_, POLLIN, 0};
            ::poll(&waiting, 1, 50);
            int status = 0;
            const bool hasNews = ReadSteps();
            if (::waitpid(process_, &status, WNOHANG) == process_) {
                process_ = 0;
                // The child may have written more between the first read and its end, and those
                // last steps matter most in a failure.
                ReadSteps();
                if (WIFSIGNALED(status) && wasKilled_) return "";
                if (WIFSIGNALED(status)) return "crashed with signal " + std::to_string(WTERMSIG(status));
                return WEXITSTATUS(status) == 0 ? ""
                                                : "ended with code " + std::to_string(WEXITSTATUS(status));
            }
            const Times now = TimesOfMainThread(process_);
            if (hasNews) {
                before = now;
                since = Clock::now();
            }
            // count_ may already be past the limit, since one read can bring several lines. The
            // loop then goes on until waitpid sees the end, which counts as no problem.
            if (killAfter_ > 0 && count_ >= killAfter_ && !wasKilled_) {
                wasKilled_ = true;
                ::kill(process_, SIGKILL);
            }
            const auto computed = now.computing - before.computing;
            // Time since the last report, less the time in which the thread was ready but had no
            // processor. After 3 seconds with 1.5 of them in the queue, 1.5 count, which is within
            // the limit of 2.
            const auto blocked =
                Clock::now() - since - (now.waitingForProcessor - before.waitingForProcessor);
            const bool hasBegun = count_ > 0;
            // Until the first report, only the limit of 120 seconds applies, so a slow start is
            // not taken for a pause.
            if ((hasBegun && computed > seconds(2) * kSlower) ||
                (hasBegun && isStrict_ && blocked > seconds(2) * kSlower) ||
                Clock::now() - since > seconds(120) * kSlower)
                return Abort("did not answer");
            if (MegabytesOf(process_) > 1500 * kSlower) return Abort("took too much memory");
        }
    }

    int StepCount() const { return count_; }
    std::string LastSteps() const {
        std::string text;
        for (const std::string& step : steps_) text += step + "\n";
        return text;
    }

private:
    bool ReadSteps() {
        char block[4096];
        bool hasNews = false;
        for (ssize_t got; (got = ::read(report_, block, sizeof block)) > 0;) {
            // A read may end in the middle of a line, and rest_ keeps that part for the next one:
            // "7 pau" and then "se\n" give the single step "7 pause". The pipe does not block, so
            // the loop ends as soon as it is empty.
            rest_.append(block, static_cast<std::size_t>(got));
            for (std::size_t end; (end = rest_.find('\n')) != rest_.npos; rest_.erase(0, end + 1)) {
                steps_.push_back(rest_.substr(0, end));
                if (steps_.size() > 40) steps_.pop_front();
                ++count_;
                hasNews = true;
            }
        }
        return hasNews;
    }

    // The signal goes to the main thread, so that a sanitizer prints what it was doing.
    std::string Abort(std::string reason) {
        ::syscall(SYS_tgkill, process_, process_, SIGABRT);
        // Gives the process up to 600 times 100 milliseconds, one minute, to print its stack and
        // end. If it still exists after that, process_ is kept so that the destructor kills it.
        for (int i = 0; i < 600 && ::waitpid(process_, nullptr, WNOHANG) == 0; ++i) ::poll(nullptr, 0, 100);
        if (::kill(process_, 0) == 0) return reason;
        process_ = 0;
        return reason;
    }

    // Is 0 when there is no child to wait for. It must be cleared once waitpid has returned the
    // child, since the system may give the number to another process.
    pid_t process_ = 0;
    int report_ = -1, count_ = 0;
    const bool isStrict_;
    const int killAfter_;
    bool wasKilled_ = false;
    std::string rest_;
    std::deque<std::string> steps_;
};

// Returns false if anything went wrong. `killAfter` is the step after which the process is killed, or 0.
bool Check(Visit visit, bool isStrict, int killAfter = 0) {
    const TestFolder home;
    std::ofstream(home / "file.txt") << "text";
    const std::filesystem::path data = home / "data/velora/MAIL";
    const Status made =
        MakeStore(data, kPassword, [&](MailStore& store) { return FillStore(store, !visit.deletes); });
    EXPECT_TRUE(made) << made.error().text;
    if (!made) return false;

    // The user may close the program; then it is started again.
    for (int left = visit.steps; left > 0;) {
        // If a visit of 250 steps ends after 90 reports, the next session gets 160 steps and the
        // next seed, so it does not repeat the same way. At least 1 is taken off each time, so the
        // loop ends even if nothing was reported.
        Visit part = visit;
        part.steps = left;
        Session session(home, part, isStrict, killAfter);
        const std::string problem = session.Judge();
        std::ifstream errors(home / "errors");
        const std::string output{std::istreambuf_iterator<char>(errors), {}};
        EXPECT_EQ(problem, "") << "seed " << visit.seed << ", start " << static_cast<int>(visit.start)
                               << ", the last steps were\n"
                               << session.LastSteps() << output;
        if (!problem.empty()) return false;
        left -= std::max(session.StepCount(), 1);
        ++visit.seed;
        // After a kill the mail is compared at once, as the interrupted program left it.
        if (killAfter > 0) break;
    }
    if (visit.deletes) return true;
    const auto mail = ReadAllMail(data);
    EXPECT_TRUE(mail) << mail.error().text;
    int missing = 0;
    // Only absence counts: further copies, or mail the user wrote, are no failure. If reading
    // failed, the loop does not run and the result is false anyway.
    for (int i = 0; mail && i < kMessages; ++i) missing += !mail->contains(MakeMail(i));
    EXPECT_EQ(missing, 0) << "messages changed or vanished with seed " << visit.seed;
    return mail && missing == 0;
}

}

using Start = Visit::Start;

// Gives the tests readable names.
void PrintTo(const Visit& visit, std::ostream* out) { *out << "seed" << visit.seed; }

class RandomUserTest : public testing::TestWithParam<Visit> {};

TEST_P(RandomUserTest, KeepsTheProgramAndTheMailWhole) {
    if (const char* home = std::getenv(kHomeVariable)) {
        const int code = UseProgram(home);
        // _Exit skips destructors of static objects and the rest of the test framework, and it
        // does not flush streams, hence the call before it. Judge reads the code.
        std::fflush(nullptr);
        std::_Exit(code);
    }
    Check(GetParam(), false);
}

// Session's filter needs the entry at index 0, so the list must not become empty.
INSTANTIATE_TEST_SUITE_P(, RandomUserTest,
                         testing::Values(Visit{Start::MainWindow, 1, 250, false},
                                         Visit{Start::Tables, 2, 250, false},
                                         Visit{Start::Guide, 3, 250, true},
                                         Visit{Start::Notes, 4, 250, false},
                                         Visit{Start::ManyMessages, 5, 250, true}));

TEST(RandomUserKilled, KeepsAllMail) {
    // Kills the program after about 30, 60 and 90 reports, with seeds 101 to 103, so it gets no
    // chance to save on the way out.
    for (int i = 1; i <= 3; ++i)
        Check({Start::MainWindow, 100u + static_cast<unsigned>(i), 100, false}, false, 30 * i);
}

TEST(RandomUserLong, FindsNothing) {
    const int limit = NumberOf("RANDOM_USER_SECONDS", 0);
    if (limit == 0) GTEST_SKIP() << "RANDOM_USER_SECONDS sets the length of a long run";
    const auto end = Clock::now() + seconds(limit);
    // The time is checked only between visits, so the last one may run past the end.
    for (int seed = NumberOf("RANDOM_USER_SEED", 1000); Clock::now() < end; ++seed) {
        // The remainders combine all five starts with both values of `deletes`. Seed 1000 starts
        // in the main window, deletes nothing and is not killed. Seed 1001 starts with tables, may
        // delete and, being divisible by 7, is killed after 1201 reports. A new Start value needs
        // a larger divisor here.
        Visit visit{static_cast<Start>(seed % 5), static_cast<unsigned>(seed), 5000, seed % 2 == 1};
        double load = 0;
        // An unknown load counts as busy, so that waiting is not judged strictly without evidence
        // of a free processor.
        const bool isBusy = ::getloadavg(&load, 1) != 1 || load > std::thread::hardware_concurrency();
        const bool isWhole = Check(visit, !isBusy, seed % 7 == 0 ? 200 + seed % 4000 : 0);
        std::printf("seed %d: %s\n", seed, isWhole ? "whole" : "FAILED");
        std::fflush(stdout);
    }
}

}
