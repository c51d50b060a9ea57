// backup_import backup DIRECTORY [PASSWORD]   backs up 50,000 messages in 200 folders and restores them twice
// backup_import mbox DIRECTORY FILE           imports a Unix mailbox
// backup_import PROCESSOR DIRECTORY PLACE     imports another program's store; 0 is Thunderbird, 7 Outlook
//
// DIRECTORY must be empty. The backup is compared with `gzip -1` over the same message texts. Only
// the compression runs in parallel, so the CPU time of the job's own thread limits the speed on an idle
// machine.

#include <sys/resource.h>

#include <cstdio>
#include <fstream>
#include <random>
#include <thread>

#include "addrbook/AddressBooks.h"
#include "backup/BackupThread.h"
#include "backup/RestoreThread.h"
#include "backup/import/Processors.h"
#include "backup/import/UnixMailbox.h"
#include "core/Texts.h"
#include "core/platform/Memory.h"
#include "crypto/EncipheredFile.h"
#include "crypto/Hash.h"
#include "message/rfc822/Message.h"
#include "support/PeakMemory.h"

using namespace mailer;
using namespace mailer::backup;
namespace fs = std::filesystem;

namespace {

// A complete store with address books in a folder of its own and under a random key of its own, so
// that the backed-up one and the restored one can exist side by side in one process.
struct System {
    explicit System(const fs::path& folder)
        : context{folder, files, secrets, platform::SystemClock(), queue} {
        (void)store.Load();
    }

    // Starts the job and serves the request queue on the calling thread until the job reports its
    // result. The job is a local object, so this must not return before that report.
    template <class Job, class Request>
    void Run(Request request) {
        Job job({store, books, prompts, {}}, std::move(request));
        std::stop_source done;
        job.Start([&](const JobResult& result) {
            std::printf("%s%s", result.error ? result.error->text.c_str() : "",
                        Join(result.problems, "\n").c_str());
            done.request_stop();
        });
        queue.Serve(done.get_token());
    }

    // Returns a digest of the ids, flags and tags of all messages.
    std::string Digest() {
        // The rows are hashed one after another, each with the path of its folder, so a message
        // that moved to another folder or came in another order changes the digest. A folder
        // without messages adds nothing to it.
        crypto::Hasher hasher(crypto::HashKind::Md5);
        for (const TMailFolder* folder : store.Folders(*store.Accounts().FindUser("Ann")).All())
            (void)folder->Handle()->OpenBase()->ForEach({}, [&](const MessageRow& row) {
                hasher.Update(folder->GetPath() + row.Message()->GetFlagLine() +
                              row.Message()->GetIdentityKey());
                hasher.Update(row.Text(MessageField::Tags));
                return true;
            });
        return HexOfBytes(hasher.Finish());
    }

    // The order of these members matters, as they are initialised from top to bottom: the key goes
    // into files and secrets, these and the queue into the context, and the context into the store
    // and the books.
    std::shared_ptr<const crypto::MasterKey> key = crypto::MasterKey::Random();
    crypto::EncipheredFiles files{key};
    crypto::SecretBox secrets{*key};
    platform::RequestQueue queue;
    StoreContext context;
    MailStore store{context};
    addrbook::AddressBooks books{files, context.dataFolder, context.clock};
    UserPrompts prompts;
};

void Measure(const char* what, double megabytes, const std::function<void()>& work) {
    // Adds user and system time of all threads and of child processes that have been waited for.
    // The children are needed for gzip, which runs through std::system.
    const auto cpu = [] {
        rusage own, children;
        getrusage(RUSAGE_SELF, &own);
        getrusage(RUSAGE_CHILDREN, &children);
        double sum = 0;
        for (const timeval& time : {own.ru_utime, own.ru_stime, children.ru_utime, children.ru_stime})
            sum += double(time.tv_sec) + double(time.tv_usec) / 1e6;
        return sum;
    };
    const double before = cpu();
    const auto start = std::chrono::steady_clock::now();
    work();
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    // With 12 CPU seconds for 600 MB this prints 20 ms per MB. The peak comes from Linux in kB and
    // belongs to this process alone. It never falls, so a later line can show the peak of an
    // earlier step.
    std::printf("%-16s %6.1f s  %6.1f ms CPU per MB  %6.0f MB/s  peak so far %ld MB\n", what, seconds,
                (cpu() - before) * 1000 / megabytes, megabytes / seconds, usage.ru_maxrss / 1024);
}

// Returns the most CPU seconds that any one thread of a job has used by the time of the stop.
double WatchJobThread(std::stop_token stop) {
    // Looks at the threads every 20 ms, because the figures of a thread vanish from /proc when it
    // ends. What it uses after the last look is missed.
    double most = 0;
    for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(20)))
        for (const auto& task : fs::directory_iterator("/proc/self/task")) {
            // A thread may end between the listing and the reading. The name then stays empty or
            // the time 0, and neither changes the maximum.
            std::string name;
            double nanoseconds = 0;
            std::ifstream(task.path() / "comm") >> name;
            // The first number in schedstat is the time the thread has spent on a processor, in
            // nanoseconds.
            std::ifstream(task.path() / "schedstat") >> nanoseconds;
            if (name == "backup") most = std::max(most, nanoseconds / 1e9);
        }
    return most;
}

void BackUpAndRestore(const fs::path& directory, System& old, TUser& ann, const std::string& password) {
    // The fixed seed repeats the words and flags in each run. The attachments below come from
    // another source and differ.
    std::mt19937 random(1);
    std::vector<std::string> words(5000);
    for (std::string& word : words)
        for (int count = 2 + random() % 8; count > 0; --count) word += char('a' + random() % 26);
    // Collects the same texts that go into the store. Its length is the size all speeds refer to,
    // and gzip later compresses it.
    std::ofstream all(directory / "texts");
    for (int folder = 0; folder < 200; ++folder) {
        std::vector<NewMessage> batch;
        for (int i = 0; i < 250; ++i) {
            std::string text =
                FormatPattern("From: a%d@x.org\r\nMessage-ID: <%d.%d@x>\r\n\r\n", {i, folder, i});
            // The upper bound of the index is random as well, which favours words near the start
            // of the list and gives the compressors more repetition than an even choice. Each
            // twelfth word ends a line.
            for (int word = 1; word < 900; ++word)
                text += words[random() % (1 + random() % 5000)] + (word % 12 ? " " : "\r\n");
            // Every tenth message carries random bytes, 5,000 messages in all. Compression can win
            // back little more than what the Base64 form added.
            if (i % 10 == 0) text += EncodeTransfer(TransferEncoding::Base64, crypto::RandomBytes(30'000));
            all << text;
            batch.push_back(NewMessage::FromBytes(text));
            batch.back().flags = random() & (MessageFlag::Read | MessageFlag::Flagged);
            batch.back().tags = i % 7 ? "" : "work";
        }
        (void)(*old.store.MakeFolder("Folder " + std::to_string(folder), ann))
            ->Handle()
            ->OpenBase()
            ->AddMessages(batch);
    }
    const double megabytes = double(all.flush().tellp()) / 1e6;
    const fs::path file = directory / "all.kvk";
    double serial = 0;
    Measure("backup", megabytes, [&] {
        // Leaving this block stops and joins the watcher, so serial is set before Measure returns
        // and can be read below without a lock.
        const std::jthread watcher([&](std::stop_token stop) { serial = WatchJobThread(stop); });
        old.Run<TBackupThread>(BackupRequest{.target = file, .accounts = {Ref(&ann)}, .password = password});
    });
    // If the busiest job thread used 2 s for 600 MB, this prints 3.3 ms per MB and a limit of 300
    // MB/s, however many threads compress.
    std::printf("of that, %.1f ms per MB on the job's thread: at most %.0f MB/s\n", serial * 1000 / megabytes,
                megabytes / serial);
    std::printf("%.0f MB of mail in an archive of %.0f MB\n", megabytes, double(fs::file_size(file)) / 1e6);
    std::printf("MB in memory after further backups:");
    // Repeats the same backup in the same process. Figures that keep rising would mean that memory
    // stays behind after each job.
    for (int i = 0; i < 5; ++i) {
        old.Run<TBackupThread>(BackupRequest{.target = file, .accounts = {Ref(&ann)}, .password = password});
        std::printf(" %.0f", ResidentMegabytes());
    }
    std::printf("\n");
    // The gzip command names its file without a folder. The other paths are not affected, as main
    // has made the directory absolute.
    fs::current_path(directory);
    Measure("gzip -1", megabytes, [] { std::ignore = std::system("gzip -1 texts"); });

    // This store starts empty and has another key, so an equal digest can only come from what the
    // archive holds.
    System fresh(directory / "fresh");
    const RestoreRequest request{
        .archives = {*Archive::Open(file, ArchiveKind::Backup, [&] { return password; })},
        .accounts = {"Ann"},
        .isOwn = true};
    // The second round restores into a store that already has all the messages. The digest stays
    // equal only if none is added twice or changed.
    for (const char* what : {"restore", "second restore"}) {
        Measure(what, megabytes, [&] { fresh.Run<TRestoreThread>(request); });
        std::printf("%s\n", fresh.Digest() == old.Digest() ? "equal" : "DIFFERENT");
    }
}

// Imports the subfolders first, then the folder itself. Paths grow by a backslash and a name, such
// as \Inbox\Work when the first path is empty. A source without an import function only groups its
// children and gets no figures.
void Import(System& system, TUser& ann, const TImportFolder& source, const std::string& path,
            ImportReport& report) {
    for (const TImportFolder& child : source.children)
        Import(system, ann, child, path + "\\" + child.name, report);
    if (!source.import) return;
    FolderBase base = (*system.store.MakeFolder(path, ann))->Handle()->OpenBase();
    (void)ImportSink(ActionRegistry::Local(), base.folder, path, report).Run(source.import);
    // Counts in the stored messages and not in the source, so the figures show what has arrived.
    // Parts with another disposition, such as inline, are not counted as attachments.
    int attachments = 0, html = 0;
    (void)base->ForEach({}, [&](const MessageRow& row) {
        const TRFCMessage message = ParseRFCMessage(*base->FindBody(row.Record().number)->Bytes());
        for (std::size_t i = 0; i < message.GetPartCount(); ++i) {
            attachments += message.GetPart(i).ContentDisposition().Value() == "attachment";
            html += message.GetPart(i).MediaType() == "text/html";
        }
        return true;
    });
    const MessageCounters counters = *base->GetCounters();
    std::printf("%s: %d messages, %d unread, %d flagged, %d attachments, %d HTML parts\n", path.c_str(),
                counters.live, counters.unread, counters.flagged, attachments, html);
}

}

int main(int argc, char** argv) {
    if (argc < 3) return 2;
    platform::LimitFreedMemory(); // as the program does
    const std::string_view mode = argv[1];
    const std::string last = argc > 3 ? argv[3] : "";
    const fs::path directory = fs::absolute(argv[2]);
    System system(directory / "old");
    TUser& ann = **system.store.AddAccount("Ann");
    ImportReport report;
    if (mode == "backup") {
        BackUpAndRestore(directory, system, ann, last);
        return 0;
    }
    if (mode == "mbox") {
        ImportSink sink(ActionRegistry::Local(), system.store.Folders(ann).Inbox()->Handle(), last, report);
        Measure("mbox", double(fs::file_size(last)) / 1e6, [&] {
            (void)sink.Run([&](ImportSink& each) { return ImportUnixMailbox(last, false, each); });
        });
    } else {
        FoundMailboxes found;
        // The remainder keeps any number inside the list. An argument that is not a number counts
        // as 0.
        ImportProcessors()[std::size_t(std::atoi(argv[1])) % ImportProcessors().size()].read(last, found);
        // The root has neither a name nor an import function. It serves only to hand all found
        // folders to the recursion as children.
        Import(system, ann, {.name = {}, .children = found.folders}, {}, report);
        for (const TMyMsOutlook& store : found.outlookStores)
            for (const auto& contact : store.ReadContacts())
                std::printf("contact %s\n", contact.GetNameAndAddress().c_str());
    }
    std::printf("%s\n", report.ToText().c_str());
}
