// Works with the folders of any IMAP server, without the program's windows.

#include <cstdio>
#include <iostream>

#include "core/Log.h"
#include "message/charsets/ImapNames.h"
#include "support/ImapEngine.h"
#include "support/MessageFacts.h"
#include "support/PeakMemory.h"
#include "support/SessionOptions.h"

using namespace mailer;
using namespace mailer::imap;

namespace {

constexpr const char* kHelp =
    "imap_session --key-file FILE --data FOLDER [OPTION VALUE]... COMMAND\n"
    "\n"
    "Commands, for the one account of the data folder, which is made when it is missing:\n"
    "  sync MAILBOX                     brings the local copy up to date and prints the seconds it took\n"
    "  list MAILBOX                     prints a line of JSON for each message of the local copy\n"
    "  read MAILBOX UID                 prints the bytes of a message, which is fetched if necessary\n"
    "  move MAILBOX FIRST:LAST TARGET   moves the messages with these UIDs\n"
    "\n"
    "A mailbox is named in UTF-8, with the server's separator. The exit status is 0 when everything went "
    "well.\n"
    "\n";

using Clock = std::chrono::steady_clock;

// Returns the exit status for failure, so that main can return the call itself. For notices the
// result is dropped.
int Complain(const std::string& what) {
    std::fprintf(stderr, "imap_session: %s\n", what.c_str());
    return 1;
}

// Asks the server for a folder that the tree lacks, whether it is subscribed or not.
Result<TMailFolder*> FindFolder(ImapEngine& engine, const std::string& name) {
    // The tree and the server's listing are searched by the encoded name, so the UTF-8 name must
    // be converted first: "Entwürfe" becomes "Entw&APw-rfe".
    const std::string rawName = ImapUTF7Encode(name);
    // A folder that is already in the tree costs no listing of the server's folders.
    if (TMailFolder* known = FindImapFolder(engine.Tree(), rawName)) return known;
    const TreeTask task = MakeListFoldersTask("");
    if (auto listed = engine.Run(task); !listed) return listed.error();
    // Marked before the merge, which gets its knowledge of the folders from this listing. The |=
    // leaves the flags of the others as they are.
    for (ServerFolder& folder : task->listing->folders) folder.isSubscribed |= folder.rawName == rawName;
    if (auto merged = MergeImapHierarchy(engine.Tree(), *task->listing); !merged) return merged.error();
    engine.service->Update();
    // The search is repeated because the merge may have added the folder. If it is still absent,
    // the server did not list it.
    if (TMailFolder* found = FindImapFolder(engine.Tree(), rawName)) return found;
    return Error("the server has no mailbox " + name);
}

Status Sync(ImapEngine& engine, TMailFolder& folder) {
    const auto start = Clock::now();
    const auto seconds = [&] { return std::chrono::duration<double>(Clock::now() - start).count(); };
    // Zero stands for "no rows yet" and is what gets printed when the listing adds nothing, as for
    // an unchanged folder.
    double firstRows = 0;
    // Notes the time of the first change that adds messages to this folder and passes over later
    // ones. The callback refers to the locals above, so the watcher is declared after them and
    // goes away before they do.
    const EventWatcher watcher = engine.store.Changes().Watch([&](const FolderChange& change) {
        if (firstRows == 0 && change.folder == folder.Number() && !change.messages.added.empty())
            firstRows = seconds();
    });
    if (auto listed = engine.Sync(folder); !listed) return listed;
    // imap_listing reads the seconds from this line, right after the first " in ", so a change to
    // the wording must be made there too.
    std::printf("%d messages in %.3f s, first rows after %.3f s, at most %.0f MB\n", folder.GetCounts().total,
                seconds(), firstRows, PeakMegabytes());
    return {};
}

// Shows what the local copy holds and does not bring it up to date first. The rows are gathered in
// a map, so they come out by rising UID whatever the order of the walk, and those found before a
// failure are still printed.
Status List(TMailFolder& folder) {
    std::map<Uid, std::string> lines;
    const Status walked = folder.Handle()->OpenBase()->ForEach({}, [&](const MessageRow& row) {
        const MessageRecord& record = row.Record();
        lines[record.imapUid] =
            "{\"uid\":" + std::to_string(record.imapUid) + ",\"size\":" + std::to_string(record.size) +
            ",\"read\":" + (record.Unread() ? "false" : "true") +
            ",\"flagged\":" + (record.Is(MessageFlag::Flagged) ? "true" : "false") +
            ",\"subject\":" + bench::JsonText(row.Display(MessageField::RawSubject)) +
            ",\"messageId\":" + bench::JsonText(row.Text(MessageField::MessageId)) + "}\n";
        return true;
    });
    for (const auto& [uid, line] : lines) std::cout << line;
    return walked;
}

// Takes "7" or "7:9" and returns the store's own numbers for the messages whose UIDs lie in that
// range, both ends included. A reversed range such as "9:7" matches nothing and ends in the error
// for a missing message.
Result<std::vector<MessageNumber>> FindMessages(ImapEngine& engine, TMailFolder& folder,
                                                std::string_view range) {
    // CutToken removes the first number from range, so the second must be read after it. For "7:9"
    // it leaves "9"; for "7" nothing is left, and the last UID equals the first.
    const auto first = ParseInteger<Uid>(CutToken(range, ':')),
               last = range.empty() ? first : ParseInteger<Uid>(range);
    if (!first || !last) return Error("UIDs are numbers");
    // Brings the local copy up to date, so that messages new on the server can be found. A badly
    // written range has been refused by then and costs no listing.
    if (auto listed = engine.Sync(folder); !listed) return listed.error();
    std::vector<MessageNumber> numbers;
    const Status walked = folder.Handle()->OpenBase()->ForEach({}, [&](const MessageRow& row) {
        if (row.Record().imapUid >= *first && row.Record().imapUid <= *last)
            numbers.push_back(row.Record().number);
        return true;
    });
    if (!walked) return walked.error();
    if (numbers.empty()) return Error("there is no such message");
    return numbers;
}

Status Read(ImapEngine& engine, TMailFolder& folder, const std::string& uid) {
    const auto numbers = FindMessages(engine, folder, uid);
    if (!numbers) return numbers.error();
    // The fetch comes before FindBody, which looks in the local store. The base is opened anew
    // afterwards.
    engine.OnWorker([&, handle = folder.Handle()] { return handle->FetchBodies(*numbers); });
    const auto body = folder.Handle()->OpenBase()->FindBody(numbers->front());
    if (!body) return body.error();
    // Printing in blocks keeps a large message from being held in memory whole. One of 2.5 MiB is
    // read as 1, 1 and 0.5 MiB, where std::min shortens the last block to what remains.
    constexpr std::uint64_t kBlock = 1 << 20;
    for (std::uint64_t at = 0; at < body->size; at += kBlock) {
        const auto bytes = body->file->ReadExactly(body->offset + at, std::min(kBlock, body->size - at));
        if (!bytes) return bytes.error();
        std::cout << *bytes;
    }
    return {};
}

Status Move(ImapEngine& engine, TMailFolder& folder, const std::string& range,
            const std::string& targetName) {
    // The target is looked up before the messages, so a wrong name ends the command before
    // anything is listed or moved.
    const auto target = FindFolder(engine, targetName);
    if (!target) return target.error();
    const auto numbers = FindMessages(engine, folder, range);
    if (!numbers) return numbers.error();
    const ActionResult result = engine.Run(
        engine.actions.CreateMsgCopyAction(folder, **target, *numbers, {.move = true, .force = true}));
    std::printf("moved %zu\n", result.done.size());
    // The listing first sends the flags of the originals.
    const Status sent = engine.Sync(folder);
    // A problem of the move itself goes before one of the listing, whose status counts only when
    // all the messages were moved. The number above is printed in either case.
    return result.AllDone() ? sent : Error(result.FirstProblem());
}

Status Run(ImapEngine& engine, const std::vector<std::string>& words) {
    // The lengths include the command itself: "move INBOX 3:7 Archive" has 4 words. The exact
    // match is what makes the later accesses up to words[3] valid.
    const std::map<std::string, std::size_t> kLengths{{"sync", 2}, {"list", 2}, {"read", 3}, {"move", 4}};
    const std::string& command = words.front();
    if (!kLengths.contains(command) || kLengths.at(command) != words.size())
        return Error("--help lists the commands");
    const auto folder = FindFolder(engine, words[1]);
    if (!folder) return folder.error();
    if (command == "sync") return Sync(engine, **folder);
    if (command == "list") return List(**folder);
    return command == "read" ? Read(engine, **folder, words[2]) : Move(engine, **folder, words[2], words[3]);
}

}

int main(int argc, char** argv) {
    SessionOptions options(argc, argv);
    // Asked first, so that the help can be had without the options that Problem insists on.
    if (options.values.contains("--help")) {
        std::printf("%s%s", kHelp, SessionOptions::kHelp);
        return 0;
    }
    // Has to come before the key is dereferenced below.
    if (const char* problem = options.Problem()) return Complain(problem);
    crypto::EncipheredFiles files(options.key);
    const crypto::SecretBox secrets(*options.key);
    platform::RequestQueue main;
    const StoreContext context{options.values["--data"], files, secrets, platform::SystemClock(), main};
    try {
        ImapEngine engine(context, options.values["--authority"]);
        using namespace AccountProperty;
        options.ApplyTo(*engine.account, {MailServer, ReceiveConnection, ImapPort, ImapTlsPort});
        engine.account->Set(ImapUpdateSubscription, false);
        const Status done = Run(engine, options.words);
        // Notices are printed even after success and leave the exit status alone, which depends on
        // the command's own result.
        for (const std::string& notice : TakeNotices()) Complain(notice);
        return done ? 0 : Complain(done.error().text);
    } catch (const std::exception& exception) {
        // Errors that arrive as exceptions, from opening the engine or from the command, get the
        // same message form and exit status as the others.
        return Complain(exception.what());
    }
}
