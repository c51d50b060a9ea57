// The folder jobs of folders that have a message base.

#include <algorithm>

#include "core/CountText.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "message/rfc822/AngleBrackets.h"
#include "store/actions/MeantMessages.h"
#include "store/actions/TextNames.h"
#include "store/folders/PurgeGuard.h"

namespace mailer {

namespace {

using Job = TMailFolderAction;
using Numbers = std::vector<MessageNumber>;
using DeleteHow = MailActions::DeleteHow;

constexpr int kLocalSuitability = 10;
constexpr std::string_view kIndent = "\n     ";
constexpr std::uint64_t kMuchWaste = 10'000'000; // bytes

// Visits the selected messages until `visit` returns false or the job is stopped.
Status Walk(Job& job, FolderHandle& folder, const RowSelection& selection,
            const std::function<bool(const MessageRow&)>& visit) {
    return folder.OpenBase()->ForEach(selection,
                                      [&](const MessageRow& row) { return !job.MustStop() && visit(row); });
}

Result<Numbers> SelectWithout(Job& job, FolderHandle& folder, std::uint32_t flags) {
    Numbers numbers;
    const MessageNumber last = GetLastMeant(job.settings, folder);
    const Status walked =
        Walk(job, folder, {.exclude = MessageFlag::Deleted | flags}, [&](const MessageRow& row) {
            if (row.Record().number <= last) numbers.push_back(row.Record().number);
            return true;
        });
    if (!walked) return walked.error();
    return numbers;
}

// Runs the action on the messages and returns how many it did. `action` is an error if the folder has none.
Result<std::size_t> Apply(Job& job, const Result<MailActions::Action>& action,
                          const Result<Numbers>& numbers) {
    if (!numbers) return numbers.error();
    if (numbers->empty()) return std::size_t{0};
    if (!action) return action.error();
    (*action)->AddMessages(*numbers);
    return job.RunAction(**action);
}

Result<std::size_t> Remove(Job& job, const Result<MailActions::Action>& action,
                           const Result<Numbers>& numbers) {
    const auto removed = Apply(job, action, numbers);
    if (removed) job.result.removed += *removed;
    return removed;
}

Job::Step ChangingStep(const Result<MailActions::Action>& action,
                       std::function<Status(Job&, FolderHandle&)> run) {
    return {std::move(run), action ? (*action)->FolderNumbers() : std::vector<std::uint32_t>()};
}

Status Compact(Job& job, FolderHandle& folder, bool reportNoGain) {
    job.Announce(Text::CompactingFolders, Text::CompactingTheFolder);
    const auto saved = folder.OpenBase()->Compress(job.GetUpdater().get());
    if (!saved) return saved.error();
    if (*saved != 0)
        job.AddGain(*saved);
    else if (reportNoGain)
        job.result.report.push_back(FormatText(Text::FolderDoesNotNeedTo, job.FolderName()));
    return {};
}

Status Compress(Job& job, FolderHandle& folder) { return Compact(job, folder, true); }

Status CompressIfWasteful(Job& job, FolderHandle& folder) {
    std::uint64_t needed = kMuchWaste;
    const Status walked = Walk(job, folder, {}, [&](const MessageRow& row) {
        needed += 2 * std::uint64_t{row.Record().size};
        return true;
    });
    if (!walked || job.MustStop() || folder.OpenBase()->GetBaseSize() < needed) return walked;
    return Compact(job, folder, false);
}

// The folder is compacted only if the step removed all that it wanted to.
Job::Step ThenCompress(Job::Step step) {
    step.run = [first = std::move(step.run)](Job& job, FolderHandle& folder) -> Status {
        const std::size_t problems = job.result.problems;
        const Status done = first(job, folder);
        if (!done || job.result.problems != problems || job.MustStop()) return done;
        job.ReleaseFolder();
        return Compact(job, folder, false);
    };
    return step;
}

Result<MailActions::Action> CreatePurgeAction(MailActions& actions, TMailFolder& folder) {
    return actions.CreateMsgDeleteAction(
        folder, {}, folder.PurgesByAlternative() ? DeleteHow::Alternative : DeleteHow::AsSet);
}

struct PurgePlan {
    std::vector<MessageNumber> chosen;
    std::size_t all = 0;         // the messages in the folder
    bool isSurprise = false;     // The user may not expect that so much goes.
    bool willBeSurprise = false; // The same, once old mail that has just come here has been here long enough.
    std::uint32_t newest = 1;    // See PurgeNote. An empty folder is known, too.
};

bool IsMost(std::size_t purged, std::size_t all) {
    constexpr std::size_t kFew = 10; // These are soon more than half of a small folder.
    return purged > kFew && purged * 2 > all;
}

// A wrong clock, a mistyped limit or an import takes out most of a folder at once. Only the user can tell
// that from a cleanup. With the limits of the last purge, it is one: the user has been away, or gets much
// mail. Then only messages count that are older than the last purge, but have come here since.
Result<PurgePlan> PlanPurge(FolderHandle& folder, const PurgeLimits& limits, std::chrono::sys_seconds now,
                            const PurgeNote& last) {
    FolderBase base = folder.OpenBase();
    auto chosen = SelectForPurge(base.base, limits, now);
    if (!chosen) return chosen.error();
    PurgePlan plan{.chosen = std::move(*chosen)};
    const bool isKnown = last.limits == LimitsForNote(limits);
    const bool isTrash = limits.order == PurgeOrder::ByArrival;
    const auto isOver = [&](std::chrono::sys_seconds start) {
        return limits.keepDays > 0 && start + std::chrono::days(*limits.keepDays) < now;
    };
    // The user has deleted what is in the Trash. Some days later, it is no surprise if too much of it goes.
    const auto isExpectedInTrash = [&](const MessageRecord& message) {
        constexpr std::chrono::days kTimeToNotice(3);
        const auto deleted = std::max(TimeOf(message.changed), limits.folderMoved);
        return isTrash && (isOver(deleted) || deleted + kTimeToNotice < now);
    };
    // Once a folder has come back, it is not known what was in it. But only mail that was already too old by
    // then is a surprise.
    const auto hasBecomeOld = [&](std::chrono::sys_seconds received) {
        return last.newest == 0 && isOver(received) &&
               received + std::chrono::days(*limits.keepDays) >= last.time;
    };
    std::size_t surprising = 0, later = 0;
    const Status walked = base->ForEach({}, [&](const MessageRow& row) {
        const MessageRecord& message = row.Record();
        const std::uint32_t arrival =
            folder.IsServerFolder() ? message.imapUid : static_cast<std::uint32_t>(message.number);
        plan.newest = std::max(plan.newest, arrival);
        ++plan.all;
        const bool isExpected =
            isKnown && (arrival <= last.newest || TimeOf(message.received) >= last.time ||
                        hasBecomeOld(TimeOf(message.received)) || isExpectedInTrash(message));
        if (isExpected) return true;
        if (std::ranges::binary_search(plan.chosen, message.number))
            ++surprising;
        else
            later += !isTrash && isOver(TimeOf(message.received)) && !message.Is(MessageFlag::Parked) &&
                     (!message.Unread() || limits.unreadToo);
        return true;
    });
    if (!walked) return walked.error();
    plan.isSurprise = IsMost(surprising, plan.all);
    plan.willBeSurprise = IsMost(surprising + later, plan.all);
    return plan;
}

enum class Consent { None, NotNeeded, ByUser };

Consent MayPurge(Job& job, const FolderHandle& folder, const PurgePlan& plan, bool clockIsFarAhead) {
    const std::size_t purged = plan.chosen.size();
    const bool isByUser = static_cast<bool>(job.settings.confirmPurge);
    const bool isDoubtful = isByUser ? IsMost(purged, plan.all) : plan.isSurprise;
    if (purged == 0 || (!isDoubtful && !clockIsFarAhead)) return Consent::NotNeeded;
    if (isByUser)
        return job.settings.confirmPurge(job.FolderName(), purged, plan.all) ? Consent::ByUser
                                                                             : Consent::None;
    const std::string line = FormatText(NamedText::FolderNotPurged, folder.DisplayName(), FormatCount(purged),
                                        FormatCount(plan.all));
    job.result.report.push_back(line);
    if (isDoubtful) NoteNotPurged(folder.Account(), line);
    return Consent::None;
}

// The listing before a purge may find another mailbox in the place of a server folder, and note that.
std::optional<PurgeNote> ReadLastPurge(MailStore& store, const FolderHandle& folder) {
    return store.Context().mainQueue.Call([&store, number = folder.FolderNumber()] {
        const TMailFolder* purged = store.FindFolderByNumber(number);
        return purged ? GetLastPurge(*purged) : PurgeNote();
    });
}

Job::Step Purge(MailActions& actions, TMailFolder& folder, const FolderJobSettings& settings) {
    if (!settings.confirmPurge) NotePlace(folder);
    const auto action = CreatePurgeAction(actions, folder);
    MailStore& store = folder.Store();
    const auto now = store.Context().clock.NowSeconds();
    return ChangingStep(
        action,
        [action, now, &store, limits = folder.GetPurgeLimits(), last = std::optional(GetLastPurge(folder)),
         isFarAhead = IsClockFarAhead(store)](Job& job, FolderHandle& handle) -> Status {
            job.Announce(Text::PurgingFolders, Text::PurgingTheFolder);
            const auto latest = handle.IsServerFolder() ? ReadLastPurge(store, handle) : last;
            if (!latest) return Error(ErrorKind::Cancelled, {});
            const auto plan = PlanPurge(handle, limits, now, *latest);
            if (!plan) return plan.error();
            const Consent consent = MayPurge(job, handle, *plan, isFarAhead);
            if (consent == Consent::None) return {};
            if (consent == Consent::ByUser || !plan->willBeSurprise)
                store.Context().mainQueue.Post([&store, number = handle.FolderNumber(),
                                                note = PurgeNote{LimitsForNote(limits), now, plan->newest}] {
                    if (TMailFolder* purged = store.FindFolderByNumber(number)) NoteLastPurge(*purged, note);
                });
            const auto removed = Remove(job, action, plan->chosen);
            if (!removed) return removed.error();
            if (*removed != 0)
                job.result.report.push_back(
                    FormatText(*removed == 1 ? NamedText::OneMessagePurgedIn : Text::MessagesPurgedIn,
                               FormatCount(*removed), job.FolderName()));
            else if (!job.MustStop())
                job.result.report.push_back(FormatText(Text::NothingToPurgeIn, job.FolderName()));
            return {};
        });
}

Job::Step Empty(MailActions& actions, TMailFolder& folder, DeleteHow how) {
    const auto action = actions.CreateMsgDeleteAction(folder, {}, how);
    return ChangingStep(action, [action](Job& job, FolderHandle& handle) -> Status {
        job.Announce(Text::EmptyingFolder, Text::RemovingMessagesFrom);
        const auto removed = Remove(job, action, SelectWithout(job, handle, MessageFlag::Parked));
        return removed ? Status() : removed.error();
    });
}

Job::Step Undupe(MailActions& actions, TMailFolder& folder, DuplicateRules rules, bool onlyCounts) {
    // Before the user has agreed to remove anything, nothing may create a missing Trash.
    const auto action =
        onlyCounts ? Result<MailActions::Action>(Error({})) : CreatePurgeAction(actions, folder);
    if (auto* marking = action ? dynamic_cast<SetValuesAction*>(action->get()) : nullptr)
        marking->tellsServer = false;
    rules.onServer = folder.Handle()->IsServerFolder();
    return ChangingStep(action, [action, rules](Job& job, FolderHandle& handle) -> Status {
        job.Announce(Text::RemovingDuplicateMessages, Text::RemovingDuplicatesFrom);
        FolderBase base = handle.OpenBase();
        const auto duplicates = SelectDuplicates(base.base, rules, job.GetUpdater().get());
        if (duplicates) job.result.duplicates += duplicates->size();
        if (job.settings.onlyCounts && (!duplicates || !duplicates->empty()))
            return duplicates ? Status() : duplicates.error();
        const auto removed = Remove(job, action, duplicates);
        if (!removed) return removed.error();
        if (!duplicates->empty())
            job.result.report.push_back(
                FormatText(Text::DuplicatesFoundIn, job.FolderName(), FormatCount(*removed)));
        else if (!job.MustStop())
            job.result.report.push_back(FormatText(Text::NoDuplicatesFoundIn, job.FolderName()));
        return {};
    });
}

Job::Step MarkAllRead(MailActions& actions, TMailFolder& folder) {
    Result<MailActions::Action> action = actions.SetValues(folder, {}, {.setFlags = MessageFlag::Read});
    if (!*action)
        action =
            Error(ErrorKind::Invalid, FormatText(NamedText::ActionNotAvailable, folder.GetDisplayPath()));
    return ChangingStep(action, [action](Job& job, FolderHandle& handle) -> Status {
        job.Announce(Text::MarkingMessages, Text::MarkingMessagesAsReadIn);
        const auto marked = Apply(job, action, SelectWithout(job, handle, MessageFlag::Read));
        return marked ? Status() : marked.error();
    });
}

Status ScanFilter(Job& job, FolderHandle& folder) {
    return Walk(job, folder, {}, [&](const MessageRow& row) {
        if (job.settings.visit && !job.settings.visit(folder, row)) job.result.stopped = true;
        return true;
    });
}

// The index holds the last reference as In-Reply-To if a message has no such header.
Status SearchReply(Job& job, FolderHandle& folder) {
    const std::string_view wanted = WithoutBrackets(job.settings.messageId);
    if (job.result.found || wanted.empty()) return {};
    job.Announce(Text::OpeningReply, Text::SearchingFolderStatus);
    return Walk(job, folder, {}, [&](const MessageRow& row) {
        if (!EqualNoCase(WithoutBrackets(row.Text(MessageField::InReplyTo)), wanted)) return true;
        job.result.found = MessageRef{folder.FolderNumber(), row.Record().number};
        return false;
    });
}

Status SearchReplied(Job& job, FolderHandle& folder) {
    if (job.result.found) return {};
    job.Announce(Text::OpeningReply, Text::SearchingFolderStatus);
    const auto number = folder.OpenBase()->FindByMessageID(job.settings.messageId);
    if (!number) return number.error();
    if (*number != 0) job.result.found = MessageRef{folder.FolderNumber(), *number};
    return {};
}

Status CheckIntegrity(Job& job, FolderHandle& folder) {
    job.Announce(NamedText::CheckingIntegrity, Text::ProcessingFolder);
    const auto report = folder.OpenBase()->Repair(job.GetUpdater().get());
    if (!report) return Error(report.error().kind, GetLng(Text::ERROR) + report.error().text);
    if (report->Whole()) {
        job.result.report.push_back(FormatText(Text::FolderCheckedNoProblemsDetected, job.FolderName()));
        return {};
    }
    const auto broken = static_cast<int>(report->damaged.size());
    job.result.problems += static_cast<std::size_t>(std::max(1, broken));
    job.result.recovered += static_cast<std::size_t>(std::max(0, report->messages - broken));
    std::vector<std::string> lines{
        FormatText(Text::FolderCheckedBrokenMessagesReported, job.FolderName(),
                   FormatCount(static_cast<std::uint64_t>(broken)),
                   FormatCount(static_cast<std::uint64_t>(std::max(0, report->messages - broken))))};
    if (broken > 0) lines.push_back(GetLng(NamedText::DamagedMessagesStay));
    if (!report->oldDataFile.empty())
        lines.push_back(FormatText(Text::OldMessageBaseIsRenamed, report->oldDataFile.string()));
    if (!report->partFiles.empty()) lines.push_back(GetLng(Text::UnrecoverablePartsSavedIntoThe));
    for (const auto& file : report->partFiles) lines.push_back(file.string());
    job.result.report.push_back(Join(lines, kIndent));
    return {};
}

Status ConvertIndex(Job& job, FolderHandle& folder) {
    job.Announce(NamedText::ConvertingIndexes, NamedText::ConvertingIndexOf);
    const auto count = folder.OpenBase()->Count(); // Opening a folder converts its index.
    return count ? Status() : Status(count.error());
}

constexpr struct {
    std::string_view name;
    Status (*run)(Job&, FolderHandle&);
} kJobsThatChangeNoMessage[] = {
    {FolderJob::kScanFilter, ScanFilter},
    {FolderJob::kCompress, Compress},
    {FolderJob::kSearchReply, SearchReply},
    {FolderJob::kSearchReplied, SearchReplied},
    {FolderJob::kCheckIntegrity, CheckIntegrity},
    {FolderJob::kConvertIndex, ConvertIndex},
    {FolderJob::kCompressIfWasteful, CompressIfWasteful},
};

}

std::function<bool(const std::string&, std::size_t, std::size_t)> AskBeforePurge(UserPrompts& prompts) {
    return [&prompts](const std::string& folder, std::size_t purged, std::size_t all) {
        return prompts.Ask({.text = FormatText(NamedText::AskPurgeMost, OnOneLine(folder),
                                               FormatCount(purged), FormatCount(all)),
                            .buttons = Buttons::YesNo,
                            .icon = PromptIcon::Warning,
                            .preset = Answer::No}) == Answer::Yes;
    };
}

void FolderJobs::RegisterLocalJobs() {
    using Settings = const FolderJobSettings&;
    const auto add = [this](std::string_view name, auto prepare) {
        RegisterFolderAction(
            name, {[](const TMailFolder& folder) { return folder.HasMessageBase() ? kLocalSuitability : -1; },
                   std::move(prepare)});
    };
    for (const auto& job : kJobsThatChangeNoMessage)
        add(job.name, [run = job.run](TMailFolder&, Settings) { return Job::Step{run}; });
    add(FolderJob::kPurge,
        [this](TMailFolder& folder, Settings settings) { return Purge(actions_, folder, settings); });
    add(FolderJob::kPurgeCompress, [this](TMailFolder& folder, Settings settings) {
        return ThenCompress(Purge(actions_, folder, settings));
    });
    add(FolderJob::kEmpty, [this](TMailFolder& folder, Settings settings) {
        return Empty(actions_, folder, settings.deleteHow);
    });
    add(FolderJob::kEmptyCompress, [this](TMailFolder& folder, Settings settings) {
        return ThenCompress(Empty(actions_, folder, settings.deleteHow));
    });
    add(FolderJob::kUndupe, [this](TMailFolder& folder, Settings settings) {
        return Undupe(actions_, folder, duplicateRules_, settings.onlyCounts);
    });
    add(FolderJob::kMarkAllRead,
        [this](TMailFolder& folder, Settings) { return MarkAllRead(actions_, folder); });
}

}
