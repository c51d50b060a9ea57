// Fetches and sends mail with any server, without the program's windows.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <iostream>
#include <iterator>

#include "core/Ascii.h"
#include "crypto/EncipheredFile.h"
#include "net/transfer/MailTransfer.h"
#include "support/SessionOptions.h"

using namespace mailer;

namespace {

// The help is in two pieces because the text of the shared options is printed between them.
constexpr const char* kHelp =
    "mail_session --key-file FILE --data FOLDER [OPTION VALUE]... COMMAND\n"
    "\n"
    "Commands, for the one account of the data folder, which is made when it is missing:\n"
    "  fetch       gets what is new on the POP3 server into the Inbox\n"
    "  queue       puts message files into the Outbox; their names come from standard input, one a line\n"
    "  send        sends what waits in the Outbox\n"
    "  status      prints how many messages stand in Inbox, Outbox and Sent\n"
    "\n";
constexpr const char* kMoreHelp =
    "  --delete yes|no        delete what was fetched on the server (no)\n"
    "\n"
    "Prints what the account log says on standard error, and at the end one line with what was done and the\n"
    "seconds it took. The exit status is 0 when everything went well.\n";

// Gives the exit status 2 for a command that could not be carried out, apart from the 1 of a job
// that ran and failed.
int Complain(const std::string& what) {
    std::fprintf(stderr, "mail_session: %s\n", what.c_str());
    return 2;
}

// Gives 0 also when the counters can't be had, so a 0 doesn't prove that the folder is empty.
std::size_t Count(TMailFolder* folder) {
    const auto counters = folder->Handle()->OpenBase()->GetCounters();
    return counters ? static_cast<std::size_t>(counters->live) : 0;
}

}

int main(int argc, char** argv) {
    SessionOptions given(argc, argv);
    auto& options = given.values;
    if (options.contains("--help")) {
        std::printf("%s%s%s", kHelp, SessionOptions::kHelp, kMoreHelp);
        return 0;
    }
    // Must come before the command and the key are used: front() needs at least one word, and the
    // key is dereferenced below.
    if (const char* problem = given.Problem()) return Complain(problem);
    const std::string command = given.words.front();
    const auto key = given.key;

    crypto::EncipheredFiles files(key);
    const crypto::SecretBox secrets(*key);
    platform::RequestQueue main;
    const StoreContext storeContext{options["--data"], files, secrets, platform::SystemClock(), main};
    MailStore store(storeContext);
    if (auto loaded = store.Load(); !loaded) return Complain(loaded.error().text);
    // The account is made on the first run only; later runs with the same data folder find it and
    // take the first one.
    if (store.Accounts().All().empty())
        if (auto made = store.AddAccount("Account"); !made) return Complain(made.error().text);
    const Ref<TUser> account = store.Accounts().All().front();

    using namespace AccountProperty;
    const bool sends = command == "send";
    // The command decides which set of properties takes the server options, so one run sets up
    // either the sending or the receiving server, not both.
    given.ApplyTo(*account,
                  sends ? SessionOptions::Server{SmtpHost, SendConnection, SmtpPort, SmtpTlsPort}
                        : SessionOptions::Server{MailServer, ReceiveConnection, Pop3Port, Pop3TlsPort});
    // Without a user name, sending goes ahead without a login.
    account->Set(SmtpAuth, !options["--user"].empty());
    // Only the exact word "yes" turns deleting on.
    account->Set(DeleteFromServer, options["--delete"] == "yes");

    const TransferContext context{
        platform::SystemClock(), files, options["--data"], {.authorityFile = options["--authority"]}};
    ConnectionCentre centre(main, platform::SystemClock());
    UserPrompts prompts;
    MailCheckers checkers(prompts);
    MailTransfer transfer(context, store, centre, checkers);
    // Events of the level Information are left out, so standard error shows only the others.
    const EventWatcher log = WatchEvents({}, [](const TLogEvent& event) {
        if (event.level != LogLevel::Information)
            std::fprintf(stderr, "%s%s\n", std::string(CategoryPrefix(event.category)).c_str(),
                         event.text.c_str());
    });
    FolderTree& folders = store.Folders(*account);

    if (command == "queue") {
        // All files are read before any is stored: one unreadable name ends the command with
        // nothing added to the Outbox.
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
    // The commands "queue" and "status" have returned by now, so below this line it is "send" or
    // else "fetch".
    if (command != "fetch" && !sends) return Complain("no such command: " + command);

    // The number fetched is found by difference: 10 messages before and 13 after give 3. The count
    // must therefore be taken before the job starts.
    const std::size_t before = Count(folders.Inbox());
    const auto start = std::chrono::steady_clock::now();
    std::shared_ptr<TMailConnectionCentreTask> job;
    const bool begun = sends ? transfer.Send(*account) : transfer.CheckPop3(*account);
    std::stop_source ended;
    // Ends the serving of the main queue once the job has ended or the list is empty. The order of
    // the two tests matters: job is dereferenced only when the list has an entry, and then the
    // line before has set it.
    centre.SetWatcher([&] {
        if (!job && !centre.Jobs().empty()) job = centre.Jobs().front();
        if (centre.Jobs().empty() || job->HasEnded()) ended.request_stop();
    });
    // When nothing was begun there is no job to wait for, and serving would have nothing to stop
    // it. The job stays null, which is reported as 0 messages and counts as success.
    if (begun) main.Serve(ended.get_token());
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    // Sending asks the job itself, as the Inbox says nothing about it. The cast to a reference
    // throws if the job is of another type.
    const std::size_t done = !job    ? 0
                             : sends ? static_cast<std::size_t>(dynamic_cast<SmtpJob&>(*job).SentCount())
                                     : Count(folders.Inbox()) - before;
    std::printf("%s %zu in %.3f s\n", sends ? "sent" : "fetched", done, seconds);
    const bool well = !job || job->State() == JobState::Finished;
    if (!well) std::fprintf(stderr, "%s\n", job->GetStatus().error.c_str());
    // The connections are shut down first, while the store that the transfer works on is still
    // open.
    centre.Shutdown();
    store.Close();
    return well ? 0 : 1;
}
