// Fetches and sends mail with any server, without the program's windows.

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>

#include "core/Ascii.h"
#include "crypto/EncipheredFile.h"
#include "net/transfer/MailTransfer.h"

using namespace mailer;

namespace {

constexpr const char* kHelp =
    "mail_session --key-file FILE --data FOLDER [OPTION VALUE]... COMMAND\n"
    "\n"
    "Commands, for the one account of the data folder, which is made when it is missing:\n"
    "  fetch       gets what is new on the POP3 server into the Inbox\n"
    "  queue       puts message files into the Outbox; their names come from standard input, one a line\n"
    "  send        sends what waits in the Outbox\n"
    "  status      prints how many messages stand in Inbox, Outbox and Sent\n"
    "\n"
    "Options:\n"
    "  --key-file FILE        the 32 bytes of the master key\n"
    "  --data FOLDER          the data folder\n"
    "  --host NAME            the server (localhost)\n"
    "  --port N               its port (that of the protocol and security)\n"
    "  --security KIND        tls (usual), starttls or plain\n"
    "  --authority FILE       trusted authorities, PEM, in place of the system's\n"
    "  --user NAME            the log-in; without it nothing is sent that needs one\n"
    "  --password-file FILE   the first line is the password\n"
    "  --delete yes|no        delete what was fetched on the server (no)\n"
    "\n"
    "Prints what the account log says on standard error, and at the end one line with what was done and the\n"
    "seconds it took. The exit status is 0 when everything went well.\n";

std::string FirstLine(const std::string& file) {
    std::ifstream in(file);
    std::string line;
    std::getline(in, line);
    return line;
}

int Complain(const std::string& what) {
    std::fprintf(stderr, "mail_session: %s\n", what.c_str());
    return 2;
}

std::size_t Count(TMailFolder* folder) {
    const auto counters = folder->Handle()->OpenBase()->GetCounters();
    return counters ? static_cast<std::size_t>(counters->live) : 0;
}

}

int main(int argc, char** argv) {
    std::map<std::string, std::string, std::less<>> options{
        {"--host", "localhost"}, {"--security", "tls"}, {"--delete", "no"}};
    std::string command;
    for (int i = 1; i < argc; ++i) {
        if (std::strcmp(argv[i], "--help") == 0) {
            std::fputs(kHelp, stdout);
            return 0;
        }
        if (std::strncmp(argv[i], "--", 2) != 0)
            command = argv[i];
        else if (i + 1 < argc)
            options[argv[i]] = argv[i + 1], ++i;
    }
    std::ifstream keyFile(options["--key-file"], std::ios::binary);
    const auto key = crypto::MasterKey::FromBytes(std::string(std::istreambuf_iterator<char>(keyFile), {}));
    if (!key) return Complain("--key-file must name a file of 32 bytes; --help says the rest");
    if (options["--data"].empty() || command.empty())
        return Complain("a data folder and a command are needed; --help says the rest");

    crypto::EncipheredFiles files(key);
    const crypto::SecretBox secrets(*key);
    platform::RequestQueue main;
    const StoreContext storeContext{options["--data"], files, secrets, platform::SystemClock(), main};
    MailStore store(storeContext);
    if (auto loaded = store.Load(); !loaded) return Complain(loaded.error().text);
    if (store.Accounts().All().empty())
        if (auto made = store.AddAccount("Account"); !made) return Complain(made.error().text);
    const Ref<TUser> account = store.Accounts().All().front();

    static const std::map<std::string, std::int32_t, std::less<>> kSecurity{
        {"plain", 0}, {"starttls", 1}, {"tls", 2}};
    const auto security = kSecurity.find(options["--security"]);
    if (security == kSecurity.end()) return Complain("--security is tls, starttls or plain");
    std::int32_t port = 0;
    const std::string& portText = options["--port"];
    std::from_chars(portText.data(), portText.data() + portText.size(), port);
    const bool sends = command == "send";
    account->Set(sends ? AccountProperty::SmtpHost : AccountProperty::MailServer, options["--host"]);
    account->Set(sends ? AccountProperty::SendConnection : AccountProperty::ReceiveConnection,
                 security->second);
    const bool tls = security->second == 2;
    if (port != 0)
        account->Set(sends ? (tls ? AccountProperty::SmtpTlsPort : AccountProperty::SmtpPort)
                           : (tls ? AccountProperty::Pop3TlsPort : AccountProperty::Pop3Port),
                     port);
    account->Set(AccountProperty::PlainLoginAllowed, security->second == 0); // who says "plain" means it
    account->Set(AccountProperty::SmtpAuth, !options["--user"].empty());
    account->Set(AccountProperty::DeleteFromServer, options["--delete"] == "yes");
    account->SetUserName(options["--user"]);
    if (!options["--password-file"].empty()) account->SetPassword(FirstLine(options["--password-file"]));

    const TransferContext context{
        platform::SystemClock(), files, options["--data"], {.authorityFile = options["--authority"]}};
    ConnectionCentre centre(main, platform::SystemClock());
    UserPrompts prompts;
    MailCheckers checkers(prompts);
    MailTransfer transfer(context, store, centre, checkers);
    const EventWatcher log = WatchEvents({}, [](const TLogEvent& event) {
        if (event.level != LogLevel::Information)
            std::fprintf(stderr, "%s%s\n", std::string(CategoryPrefix(event.category)).c_str(),
                         event.text.c_str());
    });
    FolderTree& folders = store.Folders(*account);

    if (command == "queue") {
        std::vector<NewMessage> messages;
        for (std::string line; std::getline(std::cin, line);) {
            std::ifstream in(line, std::ios::binary);
            if (!in) return Complain("cannot read " + line);
            messages.push_back(NewMessage::FromBytes(std::string(std::istreambuf_iterator<char>(in), {})));
        }
        if (auto queued = folders.Outbox()->Handle()->OpenBase()->AddMessages(messages); !queued)
            return Complain(queued.error().text);
        std::printf("queued %zu\n", messages.size());
        store.Close();
        return 0;
    }
    if (command == "status") {
        std::printf("Inbox %zu, Outbox %zu, Sent %zu\n", Count(folders.Inbox()), Count(folders.Outbox()),
                    Count(folders.Sent()));
        store.Close();
        return 0;
    }
    if (command != "fetch" && !sends) return Complain("no such command: " + command);

    const auto start = std::chrono::steady_clock::now();
    std::shared_ptr<TMailConnectionCentreTask> job;
    const bool begun = sends ? transfer.Send(*account) : transfer.CheckPop3(*account);
    std::stop_source ended;
    centre.SetWatcher([&] {
        if (!job && !centre.Jobs().empty()) job = centre.Jobs().front();
        if (centre.Jobs().empty() || job->HasEnded()) ended.request_stop();
    });
    if (begun) main.Serve(ended.get_token());
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    const int done = !job    ? 0
                     : sends ? dynamic_cast<SmtpJob&>(*job).SentCount()
                             : dynamic_cast<Pop3Job&>(*job).StoredCount();
    std::printf("%s %d in %.3f s\n", sends ? "sent" : "fetched", done, seconds);
    const bool well = !job || job->State() == JobState::Finished;
    if (!well) std::fprintf(stderr, "%s\n", job->GetStatus().error.c_str());
    centre.Shutdown();
    store.Close();
    return well ? 0 : 1;
}
