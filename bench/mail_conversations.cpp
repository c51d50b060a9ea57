// Fetches and sends many messages, and prints how long that takes beside mpop and smtp-source on the same
// servers:
//   TMPDIR=/dev/shm XDG_RUNTIME_DIR=/dev/shm mail_conversations [PATH-OF-SMTP-SOURCE]
// Below 1.0 is faster; in memory the disk does not count. smtp-source comes with Postfix, which can't be
// installed beside Exim; unpacked it serves.

#include <chrono>
#include <cstdio>
#include <deque>
#include <fstream>
#include <string>

#include "net/pop3/Pop3Session.h"
#include "net/smtp/SmtpSession.h"
#include "net/testing/MailServers.h"
#include "platform/File.h"
#include "platform/Process.h"

using namespace mailer;
using namespace mailer::net;
using testing::MailServers;

namespace {

template <class Work>
double Seconds(Work work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void Check(const Status& status) {
    if (status) return;
    std::printf("%s\n", status.error().text.c_str());
    std::exit(1);
}

// Each message in a file of its own, as mpop keeps them.
class Files final : public Pop3Receiver {
public:
    explicit Files(std::filesystem::path folder) : folder_(std::move(folder)) {}
    Result<OutputStream*> Begin(const Request& request) override {
        auto file =
            platform::File::Open(folder_ / std::to_string(request.number), platform::OpenMode::Create);
        if (!file) return file.error();
        file_ = std::move(*file);
        output_ = std::make_unique<FileOutput>(*file_);
        return output_.get();
    }
    Status Complete(const Request&) override {
        const Status written = output_->Finish();
        return written ? file_->Sync() : written;
    }

private:
    std::filesystem::path folder_;
    std::unique_ptr<platform::File> file_;
    std::unique_ptr<FileOutput> output_;
};

std::size_t Fetch(const MailServers& servers, RetrievalHistory& history,
                  const std::filesystem::path& folder) {
    Pop3Options options;
    options.connection.host = MailServers::kHost;
    options.connection.port = servers.GetPorts().pop3;
    options.login = {MailServers::kUser, MailServers::kPassword};
    TPopSession session(options);
    Check(session.Open());
    TPopMsgList list;
    Check(session.ReadList(list));
    list.ApplyHistory(history, {20000});
    std::vector<Pop3Receiver::Request> requests;
    for (std::size_t i = 0; i < list.records.size(); ++i) {
        if (!list.records[i].Has(TPopMsgRecord::Retrieve)) continue;
        requests.push_back({static_cast<int>(i + 1), {}, list.records[i].size});
        history.known.push_back(list.records[i].HistoryEntry(20000));
    }
    Files files(folder);
    Check(session.Retrieve(requests, files));
    Check(session.Quit());
    return requests.size();
}

void RunMpop(const MailServers& servers, const std::filesystem::path& folder) {
    for (const char* name : {"box", "box/new", "box/cur", "box/tmp"})
        std::filesystem::create_directory(folder / name);
    const std::filesystem::path settings = folder / "mpoprc";
    std::ofstream(settings) << "account a\nhost " << MailServers::kHost << "\nport "
                            << servers.GetPorts().pop3 << "\nuser " << MailServers::kUser << "\npassword \""
                            << MailServers::kPassword
                            << "\"\nauth user\ntls off\nkeep on\nreceived_header off\nuidls_file "
                            << folder.string() << "/uidls\ndelivery maildir " << folder.string() << "/box\n";
    std::filesystem::permissions(settings, std::filesystem::perms(0600));
    platform::ProcessOptions options;
    options.limit = std::chrono::minutes(10);
    const auto result = platform::RunProcess("/usr/bin/mpop", {"-Q", "-C", settings.string(), "a"}, options);
    if (!result || result->exitCode != 0) Check(Error(result ? result->errors : result.error().text));
}

void CompareFetching(std::size_t count, std::size_t size) {
    MailServers servers;
    for (std::size_t i = 0; i < count; ++i)
        servers.Deliver("Subject: " + std::to_string(i) + "\r\n\r\n" + std::string(size, 'x') + "\r\n");
    auto folder = platform::PrivateFolder::Make("velora-bench");
    std::filesystem::create_directory(folder->Path() / "ours");
    RetrievalHistory warmUp;
    Fetch(servers, warmUp, folder->Path() / "ours"); // the server writes its index

    RetrievalHistory history;
    const double ours = Seconds([&] { Fetch(servers, history, folder->Path() / "ours"); });
    const double theirs = Seconds([&] { RunMpop(servers, folder->Path()); });
    std::printf("%zu new messages: %.2f s, %.2f of mpop's time\n", count, ours, ours / theirs);
    const double oursKnown = Seconds([&] { Fetch(servers, history, folder->Path() / "ours"); });
    const double theirsKnown = Seconds([&] { RunMpop(servers, folder->Path()); });
    std::printf("%zu known messages: %.3f s, %.2f of mpop's time\n", count, oursKnown,
                oursKnown / theirsKnown);
}

void CompareSending(const char* smtpSource, int count) {
    MailServers servers;
    SmtpOptions options;
    options.connection.host = MailServers::kHost;
    options.connection.port = servers.GetPorts().smtp;
    const std::string text = "Subject: x\r\n\r\n" + std::string(2000, 'x') + "\r\n";
    const double ours = Seconds([&] {
        TSmtpSession session(options);
        Check(session.Open());
        for (int i = 0; i < count; ++i) {
            SmtpMessage message{"ann@mail.test", {"sink@mail.test"}, text.size()};
            message.open = [&] {
                return Result<std::unique_ptr<InputStream>>(std::make_unique<StringInput>(text));
            };
            const SmtpReport report = session.Send(message);
            if (!report.IsDelivered()) Check(*report.problem);
        }
        Check(session.Quit());
    });
    platform::ProcessOptions limits;
    limits.limit = std::chrono::minutes(10);
    const double theirs = Seconds([&] {
        const auto result = platform::RunProcess(
            smtpSource,
            {"-d", "-s", "1", "-m", std::to_string(count), "-l", std::to_string(text.size()), "-f",
             "ann@mail.test", "-t", "sink@mail.test", "127.0.0.1:" + std::to_string(servers.GetPorts().smtp)},
            limits);
        if (!result || result->exitCode != 0) Check(Error(result ? result->errors : result.error().text));
    });
    std::printf("%d messages sent: %.2f s, %.2f of smtp-source's time\n", count, ours, ours / theirs);
}

}

int main(int count, char** arguments) {
    CompareFetching(5'000, 4'000);
    CompareFetching(20'000, 100);
    if (count > 1) CompareSending(arguments[1], 500);
}
