// Fetches and sends many messages, and prints how long that takes beside mpop and smtp-source on the same
// servers:
//   TMPDIR=/dev/shm XDG_RUNTIME_DIR=/dev/shm mail_conversations [PATH-OF-SMTP-SOURCE]
// Below 1.0 is faster; in memory the disk does not count, though mpop's own syncs do not either. smtp-source
// comes with Postfix, which can't be installed beside Exim; unpacked it serves.

#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <string>

#include "core/platform/File.h"
#include "core/platform/Process.h"
#include "net/transfer/MailTransfer.h"
#include "support/TestContext.h"
#include "support/net/MailServers.h"

using namespace mailer;
using namespace mailer::net;
using net::testing::MailServers;

namespace {

// Uses the steady clock, so a change of the system time during a run can't distort the result.
// Whatever the work returns is dropped; failures must be handled inside it.
template <class Work>
double Seconds(Work work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Takes a copy, so sorting leaves the caller's rounds in their order. The list must not be empty.
// With 31 values it gives the one at index 15; with an even count, say 4, it gives index 2, the
// upper of the two in the middle.
double Median(std::vector<double> values) {
    std::ranges::sort(values);
    return values[values.size() / 2];
}

// Ends the whole benchmark at the first failure, since the time of a failed run would say nothing.
void Check(const Status& status) {
    if (status) return;
    std::printf("%s\n", status.error().text.c_str());
    std::exit(1);
}

// Sends as the program does: through a job, from an enciphered store.
class Client {
public:
    // The store must be loaded before the account is added, and account_ is set before any
    // property goes through it.
    explicit Client(const MailServers& servers)
        : store_(test_.context), centre_(test_.mainQueue, platform::SystemClock()), checkers_(prompts_) {
        Check(store_.Load());
        const auto made = store_.AddAccount("Ann");
        Check(made);
        account_ = *made;
        account_->Set(AccountProperty::SmtpHost, MailServers::kHost);
        account_->Set(AccountProperty::SendConnection, 0);
        account_->Set(AccountProperty::PlainLoginAllowed, true);
        account_->Set(AccountProperty::SmtpPort, servers.GetPorts().smtp);
        account_->SetUserName(MailServers::kUser);
        account_->SetPassword(MailServers::kPassword);
    }

    // Puts all copies into the Outbox with one call. It is separate from Send() so that filling
    // the Outbox can stay outside the measured time.
    void Queue(const std::string& text, int count) {
        Check(store_.Folders(*account_).Outbox()->Handle()->OpenBase()->AddMessages(
            std::vector(static_cast<std::size_t>(count), NewMessage::FromBytes(text))));
    }
    void Send() { Finish(transfer_.Send(*account_)); }

private:
    // Accepts any result type that has an error(). The name hides the function outside the class,
    // so the call needs its "::" to reach the one that prints and exits.
    static void Check(const auto& result) {
        if (!result) ::Check(result.error());
    }
    // Turns the asynchronous job into a blocking call: this thread drains the main queue itself
    // until the job has ended. When begun is false the loop is skipped, job stays null and the run
    // ends with "no job was started".
    void Finish(bool begun) {
        std::shared_ptr<TMailConnectionCentreTask> job;
        while (begun && (!job || !job->HasEnded())) {
            test_.mainQueue.Drain();
            // Only the first job seen is kept. Holding it here lets its state be read after the
            // loop, whatever the centre does with its list.
            if (!job && !centre_.Jobs().empty()) job = centre_.Jobs().front();
            std::this_thread::sleep_for(std::chrono::microseconds(200));
        }
        if (!job || job->State() != JobState::Finished)
            ::Check(Error(job ? job->GetStatus().error : "no job was started"));
        // Takes what was put into the queue after the loop's last drain, so that it counts in this
        // round's time and doesn't spill into the next.
        test_.mainQueue.Drain();
    }

    // The order of the members matters: each is built from those above it, and they are destroyed
    // in reverse. The store and the centre need test_, and transfer_ needs the four members before
    // it.
    TestContext test_;
    MailStore store_;
    ConnectionCentre centre_;
    UserPrompts prompts_;
    MailCheckers checkers_;
    const TransferContext context_{platform::SystemClock(), test_.files, test_.context.dataFolder};
    MailTransfer transfer_{context_, store_, centre_, checkers_};
    Ref<TUser> account_;
};

// Can run repeatedly in the same folder: existing directories are no error, and the box and the
// uidls file stay. That is what makes a later run find nothing new.
void RunMpop(const MailServers& servers, const std::filesystem::path& folder) {
    for (const char* name : {"box", "box/new", "box/cur", "box/tmp"})
        std::filesystem::create_directory(folder / name);
    const std::filesystem::path settings = folder / "mpoprc";
    // The stream is a temporary that closes at the end of the statement, so the settings are
    // complete on disk before mpop starts.
    std::ofstream(settings) << "account a\nhost " << MailServers::kHost << "\nport "
                            << servers.GetPorts().pop3 << "\nuser " << MailServers::kUser << "\npassword \""
                            << MailServers::kPassword
                            << "\"\nauth user\ntls off\nkeep on\nreceived_header off\nuidls_file "
                            << folder.string() << "/uidls\ndelivery maildir " << folder.string() << "/box\n";
    std::filesystem::permissions(settings, std::filesystem::perms(0600));
    platform::ProcessOptions options;
    options.limit = std::chrono::minutes(10);
    const auto result = platform::RunProcess("/usr/bin/mpop", {"-Q", "-C", settings.string(), "a"}, options);
    // Two kinds of failure end here: the process gave no result, or it ended with another exit
    // code than 0. The first has an error text, the second what the program wrote as errors.
    if (!result || result->exitCode != 0) Check(Error(result ? result->errors : result.error().text));
}

// Runs mail_session, which is built beside this program: a whole process with an enciphered store.
void RunOwnProcess(const MailServers& servers, const std::filesystem::path& folder) {
    // Goes by the path of the running program, so the current directory doesn't matter.
    const auto program = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "mail_session";
    // The key is the same in each run, so the data folder of one round can be opened again in the
    // next.
    std::ofstream(folder / "key") << std::string(32, 'k');
    std::ofstream(folder / "password") << MailServers::kPassword;
    platform::ProcessOptions options;
    options.limit = std::chrono::minutes(10);
    const auto result = platform::RunProcess(
        program.string(),
        {"--key-file", (folder / "key").string(), "--data", (folder / "data").string(), "--host",
         MailServers::kHost, "--port", std::to_string(servers.GetPorts().pop3), "--security", "plain",
         "--user", MailServers::kUser, "--password-file", (folder / "password").string(), "fetch"},
        options);
    if (!result || result->exitCode != 0) Check(Error(result ? result->errors : result.error().text));
}

struct Cost {
    double elapsed = 0, processor = 0; // Seconds.
};

template <class Work>
Cost CostOfProcess(Work work) {
    // RUSAGE_CHILDREN counts only children that have ended and been waited for, so one still
    // running adds nothing. User and system time are added: 1.7 s and 0.6 s give 1 + 1.3 = 2.3 s.
    const auto childTime = [] {
        rusage usage{};
        ::getrusage(RUSAGE_CHILDREN, &usage);
        return static_cast<double>(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
               static_cast<double>(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e6;
    };
    // The children's time is read before the work starts, as declarators are evaluated from left
    // to right; the difference is what this work used.
    const double before = childTime(), elapsed = Seconds(work);
    return {elapsed, childTime() - before};
}

// The two programs run in turns, and the median of the rounds counts.
void CompareChecks(const MailServers& servers, const std::filesystem::path& folder, int rounds,
                   const std::string& what) {
    std::vector<double> times, ratios, processorRatios;
    for (int round = 0; round < rounds; ++round) {
        const Cost ours = CostOfProcess([&] { RunOwnProcess(servers, folder); });
        const Cost theirs = CostOfProcess([&] { RunMpop(servers, folder); });
        times.push_back(ours.elapsed);
        // The ratio is taken within a round, so a slow spell of the machine tends to hit both
        // sides: 0.2 s against 0.4 s gives 0.5.
        ratios.push_back(ours.elapsed / theirs.elapsed);
        processorRatios.push_back(ours.processor / theirs.processor);
    }
    std::printf("%s: %.3f s, %.2f of mpop's time, %.2f of its processor time\n", what.c_str(), Median(times),
                Median(ratios), Median(processorRatios));
}

void CompareFetching(std::size_t count, std::size_t size) {
    MailServers servers;
    for (std::size_t i = 0; i < count; ++i)
        servers.Deliver("Subject: " + std::to_string(i) + "\r\n\r\n" + std::string(size, 'x') + "\r\n");
    // The warm-up has a folder of its own, so that the other one is still empty and the first
    // comparison really fetches everything.
    const auto warmUp = platform::PrivateFolder::Make("velora-bench"),
               folder = platform::PrivateFolder::Make("velora-bench");
    RunOwnProcess(servers, warmUp->Path()); // The server writes its index.
    // One round only, because the messages are new just once; the rounds after it use the same
    // folder and so measure a check without new mail.
    CompareChecks(servers, folder->Path(), 1, std::to_string(count) + " new messages");
    CompareChecks(servers, folder->Path(), 31, "nothing new among " + std::to_string(count));
}

// In turns, since the server slows down with what it has stored already; the median of the rounds counts.
void CompareSending(const char* smtpSource, int count) {
    MailServers servers;
    const std::string text =
        "From: ann@mail.test\r\nTo: sink@mail.test\r\nSubject: x\r\n\r\n" + std::string(2000, 'x') + "\r\n";
    Client client(servers);
    platform::ProcessOptions limits;
    limits.limit = std::chrono::minutes(10);
    // Queueing happens before the clock starts; only the sending is timed.
    const auto send = [&] {
        client.Queue(text, count);
        return Seconds([&] { client.Send(); });
    };
    const auto sendTheirs = [&] {
        return Seconds([&] {
            const auto result = platform::RunProcess(
                smtpSource,
                {"-d", "-s", "1", "-m", std::to_string(count), "-l", std::to_string(text.size()), "-f",
                 "ann@mail.test", "-t", "sink@mail.test",
                 "127.0.0.1:" + std::to_string(servers.GetPorts().smtp)},
                limits);
            if (!result || result->exitCode != 0) Check(Error(result ? result->errors : result.error().text));
        });
    };
    std::vector<double> ratios;
    double ours = 0;
    for (int round = 0; round < 5; ++round) {
        const double theirsBefore = sendTheirs();
        ours = send();
        // Our run lies between two of theirs and is compared with their mean, which evens out a
        // steady slowdown: 0.99 s between 1.0 s and 1.2 s gives 1.98 / 2.2 = 0.9.
        ratios.push_back(2 * ours / (theirsBefore + sendTheirs()));
    }
    // The seconds are those of the last round, while the ratio is the median of all five.
    std::printf("%d messages sent: %.2f s, %.2f of smtp-source's time\n", count, ours, Median(ratios));
}

}

int main(int count, char** arguments) {
    CompareFetching(5'000, 4'000);
    CompareFetching(20'000, 100);
    if (count > 1) CompareSending(arguments[1], 500);
}
