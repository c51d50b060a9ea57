#include "imap/folders/FolderMaintenance.h"

#include <algorithm>

#include "core/Texts.h"
#include "imap/folders/FlagTasks.h"
#include "imap/folders/ImapService.h"
#include "imap/folders/ListingTasks.h"
#include "imap/folders/TextNames.h"
#include "net/Wait.h"
#include "store/actions/MeantMessages.h"

namespace mailer::imap {

namespace {

using Job = TMailFolderAction;
using Place = ImapService::Place;
using Trigger = ImapService::Trigger;
using Listing = TImapGetFolderContentsTask;

constexpr int kImapSuitability = 100;

Status Run(Job& job, const Place& place, const Task& task) {
    bool isAway = false;
    const auto isSkipped = [&] { return isAway = job.settings.skipsAway && place.account->IsUnreachable(); };
    if (isSkipped()) return net::ClosedError();
    const Status done =
        place.account->Run(task, Trigger::Selected, [&] { return job.MustStop() || isSkipped(); });
    // A cancelled task would end the job, which still has the folders of other accounts to work on.
    return !done && isAway ? net::ClosedError() : done;
}

// `description` says what the folder is listed for.
Status List(Job& job, const Place& place, TextId description) {
    return Run(
        job, place,
        std::make_shared<Listing>(*place.account, place.mirror, Listing::Reason::Maintenance, description));
}

// Shown while a folder waits for its account's session.
void AnnounceQueue(Job& job) {
    if (!job.GetUpdater()) return;
    const std::size_t count = job.QueuedCount();
    job.GetUpdater()->NotifyText(Progress::Title, GetLng(NamedText::ImapProcessingFolders));
    job.GetUpdater()->NotifyText(Progress::Text, count == 1
                                                     ? GetLng(NamedText::ImapOneFolderInQueue)
                                                     : FormatText(NamedText::ImapFoldersInQueue, count));
}

struct Announcement {
    TextId title, line;
};

// Sends the pending changes, and then does work that may concern every message of the mailbox.
Status RunOnAll(Job& job, const Place& place, TImapCmdTask::Traits traits, TImapCmdTask::State state,
                const SimpleMirrorTask::Work& work, Announcement announcement) {
    return Run(job, place,
               std::make_shared<SimpleMirrorTask>(
                   traits, *place.account, place.mirror, state, [&](TImapThread& connection) {
                       job.Announce(announcement.title, announcement.line);
                       Status done = SendPendingChanges(connection, *place.account, place.mirror);
                       if (done) done = Accepted(connection.Execute(TImapRfcCommand("NOOP")));
                       return !done || connection.MessageCount() == 0 ? done : work(connection);
                   }));
}

Result<std::uint64_t> DeletedBytesOnServer(FolderHandle& folder) {
    std::uint64_t size = 0;
    const Status walked =
        folder.OpenBase()->ForEach({.exclude = MessageFlag::GoneFromServer}, [&](const MessageRow& row) {
            if (!row.Record().Live()) size += row.Record().size;
            return true;
        });
    return walked ? Result<std::uint64_t>(size) : walked.error();
}

SimpleMirrorTask::Work Sends(std::string command) {
    return [command = std::move(command)](TImapThread& connection) {
        return Accepted(connection.Execute(TImapRfcCommand(command)));
    };
}

// Compacts the folder, with `expunge` on the server.
Status Compress(Job& job, const Place& place, const SimpleMirrorTask::Work& expunge) {
    FolderHandle& folder = *place.mirror->Folder();
    if (auto listed = List(job, place, Text::CompressAFolder); !listed) return listed;
    const auto before = DeletedBytesOnServer(folder);
    Status done = RunOnAll(job, place, {Text::CompressAFolder, 3}, TImapCmdTask::State::Expunging, expunge,
                           {Text::CompactingFolders, Text::CompactingTheFolder});
    if (done) done = List(job, place, Text::CompressAFolder);
    if (!done) return done;
    const auto after = DeletedBytesOnServer(folder);
    if (const auto saved = folder.OpenBase()->Compress(job.GetUpdater().get()); !saved) return saved.error();
    if (const auto entries = place.mirror->ReadEntries(); !entries) return entries.error();
    const std::uint64_t freed = before && after && *before > *after ? *before - *after : 0;
    if (freed != 0)
        job.AddGain(freed);
    else
        job.result.report.push_back(FormatText(Text::FolderDoesNotNeedTo, job.FolderName()));
    return {};
}

Status Compress(Job& job, const Place& place) { return Compress(job, place, Sends("EXPUNGE")); }

// The user was told that the messages of the Trash are deleted for good, so they must leave the server. What
// has arrived since stays, even if another program has marked it as deleted.
Status ExpungeTrash(Job& job, const Place& place) {
    const MessageNumber last = GetLastMeant(job.settings, *place.mirror->Folder());
    std::vector<Uid> uids;
    const Status walked = place.mirror->Folder()->OpenBase()->ForEach(
        {.require = MessageFlag::Deleted, .exclude = MessageFlag::GoneFromServer},
        [&](const MessageRow& row) {
            if (row.Record().number <= last) uids.push_back(row.Record().imapUid);
            return true;
        });
    if (!walked || uids.empty()) return walked;
    return Compress(job, place, [&](TImapThread& connection) {
        const auto expunged = connection.Expunge(uids);
        if (!expunged) return Status(expunged.error());
        return *expunged ? Status()
                         : Error(ErrorKind::Refused,
                                 FormatText(NamedText::ImapTrashNotExpunged, place.mirror->DisplayName()));
    });
}

// Returns the last message to mark, "*" for all, or an empty text if there is none.
Result<std::string> LastToMark(const Job& job, const Place& place) {
    const MessageNumber last = GetLastMeant(job.settings, *place.mirror->Folder());
    if (last == kAllMessages || place.mirror->GetState().uidNext == 0) return std::string("*");
    const auto entries = place.mirror->ReadEntries();
    if (!entries) return entries.error();
    Uid highest = 0;
    for (const TImapFolderWatcher::Entry& entry : *entries)
        if (entry.number <= last) highest = std::max(highest, entry.uid);
    return highest == 0 ? std::string() : std::to_string(highest);
}

// Also marks the messages that the local copy does not have yet, except those that have arrived since the
// user was asked.
Status MarkAllRead(Job& job, const Place& place) {
    const Result<std::string> last = LastToMark(job, place);
    if (!last || last->empty()) return last ? Status() : last.error();
    const Status marked = RunOnAll(job, place, {Text::MarkAllMessagesAsRead, 63}, TImapCmdTask::State::Flags,
                                   Sends("UID STORE 1:" + *last + " +FLAGS (\\Seen)"),
                                   {Text::MarkingMessages, Text::MarkingMessagesAsReadIn});
    if (marked) place.account->OnOutOfStep(place.mirror);
    return marked;
}

// Needs no connection.
Status ClearCache(Job& job, const Place& place) {
    job.Announce(Text::CompactingFolders, Text::CompactingTheFolder);
    if (auto dropped = place.mirror->DropCopies(); !dropped) return dropped;
    const auto saved = place.mirror->Folder()->OpenBase()->Compress(job.GetUpdater().get());
    if (!saved) return saved.error();
    job.result.bytesGained += static_cast<std::int64_t>(*saved);
    const auto entries = place.mirror->ReadEntries();
    return entries ? Status() : entries.error();
}

struct Recipe {
    std::string_view name;
    TextId description;
    std::string_view localJob;          // Runs on the freshly listed folder; may be empty.
    Status (*then)(Job&, const Place&); // May be null.
};
constexpr Recipe kRecipes[] = {
    {FolderJob::kCompress, Text::CompressAFolder, {}, Compress},
    {FolderJob::kMarkAllRead, Text::MarkAllMessagesAsRead, {}, MarkAllRead},
    {FolderJob::kPurge, NamedText::ImapPurgeFolder, FolderJob::kPurge, nullptr},
    {FolderJob::kPurgeCompress, NamedText::ImapPurgeFolder, FolderJob::kPurge, Compress},
    {FolderJob::kEmpty, Text::EmptyingFolder, FolderJob::kEmpty, nullptr},
    {FolderJob::kEmptyCompress, Text::EmptyingFolder, FolderJob::kEmpty, Compress},
    {FolderJob::kUndupe, NamedText::ImapDeleteDuplicates, FolderJob::kUndupe, nullptr},
    {kClearCacheJob, Text::CompactingFolders, {}, ClearCache},
};

bool EmptiesTrash(const Recipe& recipe, const TMailFolder& folder) {
    const TMailFolder* trash = folder.Tree().Trash();
    return recipe.localJob == FolderJob::kEmpty && trash && folder.IsSelfOrBelow(*trash);
}

Status Follow(const Recipe& recipe, const Job::Step& local, Job& job, const Place& place) {
    if (!place || (place.mirror->GetState().presence != Mailbox::Presence::Selectable &&
                   !place.mirror->IsListedAgain()))
        return {};
    AnnounceQueue(job);
    if (local.run) {
        const std::size_t problems = job.result.problems;
        Status done = List(job, place, recipe.description);
        if (done) done = local.run(job, *place.mirror->Folder());
        if (!done || job.result.problems != problems || job.MustStop()) return done;
    }
    return recipe.then ? recipe.then(job, place) : Status();
}

// The user may delete the folder with all that is found, so this includes what has just arrived on the
// server. Without a connection, the local copy is all that is known.
Status ScanFilter(const Job::Step& local, Job& job, FolderHandle& folder, const Place& place) {
    if (place && place.mirror->GetState().presence == Mailbox::Presence::Selectable)
        (void)List(job, place, NamedText::ImapUpdateCounters);
    return local.run(job, folder);
}

}

void RegisterFolderMaintenance(const ImapService& service, FolderJobs& jobs) {
    for (const Recipe& recipe : kRecipes) {
        const auto local = recipe.localJob.empty() ? std::nullopt : jobs.FindBuiltInKind(recipe.localJob);
        const auto prepare = [&service, &recipe, local](TMailFolder& folder,
                                                        const FolderJobSettings& settings) {
            const Job::Step step =
                local ? local->prepare(folder, settings) : Job::Step{{}, {folder.Number()}};
            Recipe used = recipe;
            if (EmptiesTrash(recipe, folder)) used.then = ExpungeTrash;
            return Job::Step{[&service, used, step](Job& job, FolderHandle& handle) {
                                 return Follow(used, step, job, service.Locate(handle));
                             },
                             step.changes};
        };
        jobs.RegisterFolderAction(
            recipe.name,
            {[](const TMailFolder& folder) { return folder.IsImap() ? kImapSuitability : -1; }, prepare});
    }
    const auto scan = jobs.FindBuiltInKind(FolderJob::kScanFilter);
    jobs.RegisterFolderAction(
        FolderJob::kScanFilter,
        {[](const TMailFolder& folder) { return folder.IsImap() ? kImapSuitability : -1; },
         [&service, scan](TMailFolder& folder, const FolderJobSettings& settings) {
             return Job::Step{
                 [&service, local = scan->prepare(folder, settings)](Job& job, FolderHandle& handle) {
                     return ScanFilter(local, job, handle, service.Locate(handle));
                 }};
         }});
}

}
