#include "store/actions/FolderJobs.h"

#include <algorithm>

#include "core/Pcre.h"
#include "core/Texts.h"
#include "store/actions/FolderMaintenance.h"

namespace mailer {

namespace {

using Place = TMailFolderAction::Place;

Status Scan(TMailFolderAction&, Place& place) { return place.folder->Recount(); }

Status Compress(TMailFolderAction& job, Place& place) {
    job.Say(FormatText(Text::CompactingTheFolder, place.name));
    const auto saved = place.folder->OpenBase()->Compress(job.GetUpdater().get());
    if (!saved) return saved.error();
    job.result.bytesGained += static_cast<std::int64_t>(*saved);
    job.result.report.push_back(*saved == 0 ? FormatText(Text::FolderDoesNotNeedTo, place.name)
                                            : FormatText(Text::FolderCompressedMBytesOf, place.name,
                                                         static_cast<double>(*saved) / (1 << 20)));
    return {};
}

// After messages went, a folder is compacted only when all of them did.
Status CompressQuietly(TMailFolderAction& job, Place& place) {
    const std::size_t lines = job.result.report.size();
    const std::int64_t before = job.result.bytesGained;
    const Status done = Compress(job, place);
    if (done && job.result.bytesGained == before) job.result.report.resize(lines);
    return done;
}

Status Purge(TMailFolderAction& job, Place& place) {
    job.Say(FormatText(Text::PurgingTheFolder, place.name));
    const auto numbers =
        FindMessagesToPurge(*place.folder, place.limits,
                            std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now()));
    if (!numbers) return numbers.error();
    const std::size_t before = job.result.removed;
    if (auto removed = job.Remove(place, *numbers); !removed) return removed;
    const std::size_t gone = job.result.removed - before;
    job.result.report.push_back(gone == 0 ? FormatText(Text::NothingToPurgeIn, place.name)
                                          : FormatText(Text::MessagesPurgedIn, gone, place.name));
    return {};
}

Status Empty(TMailFolderAction& job, Place& place) {
    job.Say(FormatText(Text::RemovingMessagesFrom, place.name));
    const auto numbers = FindMessagesToEmpty(*place.folder);
    return numbers ? job.Remove(place, *numbers) : Status(numbers.error());
}

template <TMailFolderAction::Work First>
Status ThenCompress(TMailFolderAction& job, Place& place) {
    const std::size_t problems = job.result.problems;
    const Status done = First(job, place);
    return done && job.result.problems == problems ? CompressQuietly(job, place) : done;
}

Status Undupe(TMailFolderAction& job, Place& place) {
    job.Say(FormatText(Text::RemovingDuplicatesFrom, place.name));
    const auto numbers = FindDuplicates(*place.folder, {}, job.GetUpdater().get());
    if (!numbers) return numbers.error();
    const std::size_t before = job.result.removed;
    if (auto removed = job.Remove(place, *numbers); !removed) return removed;
    const std::size_t gone = job.result.removed - before;
    job.result.report.push_back(numbers->empty() ? FormatText(Text::NoDuplicatesFoundIn, place.name)
                                                 : FormatText(Text::DuplicatesFoundIn, place.name, gone));
    return {};
}

Status MarkRead(TMailFolderAction& job, Place& place) {
    job.Say(FormatText(Text::MarkingMessagesAsReadIn, place.name));
    const auto numbers = FindUnreadMessages(*place.folder);
    if (!numbers) return numbers.error();
    MessageValues values;
    values.setFlags = MessageFlag::Read;
    const auto changed = place.folder->OpenBase()->Change(*numbers, values);
    return changed ? Status() : Status(changed.error());
}

Status ScanFilter(TMailFolderAction& job, Place& place) {
    if (!job.settings.visit) return {};
    return place.folder->OpenBase()->ForEach({}, [&](const MessageRow& row) {
        job.result.stopped |= !job.settings.visit(*place.folder, row);
        return !job.result.stopped;
    });
}

Status ScanEmail(TMailFolderAction& job, Place& place) {
    job.Say(FormatText(Text::SearchingFolderStatus, place.name));
    std::string pattern = "\\b";
    for (const char c : job.settings.address) {
        if (std::string_view("*+.[\\](){}^$|?").find(c) != std::string_view::npos) pattern += '\\';
        pattern += c;
    }
    TPcre address(pattern + "\\b", TPcre::Caseless | TPcre::Utf8);
    return place.folder->OpenBase()->ForEach({}, [&](const MessageRow& row) {
        const auto holds = [&](MessageField field) { return address.Match(row.Text(field)) > 0; };
        const bool found = (job.settings.inSenders &&
                            (holds(MessageField::SenderAddress) || holds(MessageField::ReplyToAddress))) ||
                           (job.settings.inRecipients && holds(MessageField::RecipientAddresses));
        if (found && job.settings.visit) job.result.stopped |= !job.settings.visit(*place.folder, row);
        return !job.result.stopped;
    });
}

std::string_view Bare(std::string_view id) {
    id = Trim(id);
    return id.size() > 1 && id.front() == '<' && id.back() == '>' ? id.substr(1, id.size() - 2) : id;
}

// The reply to a message: it names that message, or, when it names none, refers to it last.
Status SearchReply(TMailFolderAction& job, Place& place) {
    if (job.result.found) return {};
    job.Say(FormatText(Text::SearchingFolderStatus, place.name));
    return place.folder->OpenBase()->ForEach({}, [&](const MessageRow& row) {
        std::string_view id = Trim(row.Text(MessageField::InReplyTo));
        if (id.empty()) {
            id = Trim(row.Text(MessageField::References));
            id = id.substr(id.find_last_of(" \t\r\n<") + 1);
            if (id.ends_with('>')) id.remove_suffix(1);
        }
        if (!EqualNoCase(Bare(id), Bare(job.settings.messageId))) return true;
        job.result.found = MessageRef{place.folder->FolderNumber(), row.Record().number};
        return false;
    });
}

Status SearchReplied(TMailFolderAction& job, Place& place) {
    if (job.result.found) return {};
    job.Say(FormatText(Text::SearchingFolderStatus, place.name));
    const auto number = place.folder->OpenBase()->FindByMessageID(job.settings.messageId);
    if (!number) return number.error();
    if (*number != 0) job.result.found = MessageRef{place.folder->FolderNumber(), *number};
    return {};
}

Status CheckIntegrity(TMailFolderAction& job, Place& place) {
    const auto checked = place.folder->OpenBase()->Check(job.GetUpdater().get());
    if (!checked) return checked.error();
    if (checked->Whole()) {
        job.result.report.push_back(FormatText(Text::FolderCheckedNoProblemsDetected, place.name));
        return {};
    }
    job.result.problems += checked->damaged.size();
    const auto repaired = place.folder->OpenBase()->Repair(job.GetUpdater().get());
    if (!repaired) return repaired.error();
    job.result.report.push_back(
        FormatText(Text::FolderCheckedBrokenMessagesReported, place.name, checked->damaged.size(),
                   repaired->messages) +
        "\n     " +
        FormatText(Text::OldMessageBaseIsRenamed,
                   place.folder->BaseFile().replace_extension("BCK").filename().string()));
    return {};
}

constexpr struct {
    const char* name;
    TMailFolderAction::Work work;
} kLocalJobs[] = {
    {"scan", Scan},
    {"scan.email", ScanEmail},
    {"scan.filter", ScanFilter},
    {"compress", Compress},
    {"purge", Purge},
    {"purge.compress", ThenCompress<Purge>},
    {"undupe", Undupe},
    {"empty", Empty},
    {"empty.compress", ThenCompress<Empty>},
    {"mark.all.read", MarkRead},
    {"search.reply", SearchReply},
    {"search.replied", SearchReplied},
    {"check.integrity", CheckIntegrity},
};

}

void TMailFolderAction::Say(const std::string& line) const {
    if (GetUpdater()) GetUpdater()->NotifyText(Progress::Text, line);
}

Status TMailFolderAction::Remove(Place& place, const std::vector<MessageNumber>& numbers) {
    if (numbers.empty()) return {};
    if (!place.remove) return Error(ErrorKind::NotFound, place.noRemove);
    place.remove->AddMessages(numbers);
    place.remove->SetUpdater(GetUpdater());
    place.remove->Execute();
    const ActionResult& gone = place.remove->Result();
    result.removed += gone.done.size();
    result.stopped |= gone.stopped;
    if (gone.AllDone()) return {};
    result.problems += gone.failed.size() + gone.refused.size();
    if (gone.whole) return *gone.whole;
    if (!gone.failed.empty()) result.report.push_back(place.name + ": " + gone.FirstProblem());
    return {};
}

void TMailFolderAction::Execute() {
    if (GetUpdater()) GetUpdater()->Notify(Progress::Maximum, static_cast<std::int64_t>(places_.size()));
    for (Place& place : places_) {
        if (result.stopped || (result.stopped = ShouldStop())) break;
        if (!place.folder->GetRemovalToken().stop_requested())
            if (auto done = work_(*this, place); !done) {
                ++result.problems;
                result.report.push_back(place.name + ": " + done.error().text);
            }
        if (GetUpdater()) GetUpdater()->Notify(Progress::Advance, 1);
    }
}

FolderJobs::FolderJobs(MailStore& store, MailActions& actions) : store_(store), actions_(actions) {
    const Suitability local = [](const TMailFolder& folder) { return folder.HasMessageBase() ? 10 : -1; };
    for (const auto& job : kLocalJobs) RegisterFolderAction(job.name, local, job.work);
}

void FolderJobs::RegisterFolderAction(std::string_view name, Suitability suitability,
                                      TMailFolderAction::Work work) {
    registry_[std::string(name)].push_back({std::move(suitability), work});
}

void FolderJobs::AddFolder(TMailFolder& folder, const std::vector<Registration>& kinds, std::string_view name,
                           bool subfolders, const FolderJobSettings& settings,
                           std::vector<std::pair<TMailFolderAction::Work, Action>>& actions) {
    int best = -1;
    TMailFolderAction::Work work = nullptr;
    if (!folder.IsRoot())
        for (const Registration& kind : kinds)
            if (const int suits = kind.suitability(folder); suits > best) {
                best = suits;
                work = kind.work;
            }
    if (work) {
        auto action = std::find_if(actions.begin(), actions.end(),
                                   [&](const auto& made) { return made.first == work; });
        if (action == actions.end())
            action = actions.emplace(actions.end(), work,
                                     std::make_shared<TMailFolderAction>(std::string(name), work, settings));
        TMailFolderAction::Place place{
            folder.Handle(), folder.GetDisplayName(), folder.GetPurgeLimits(), nullptr, {}};
        const bool alternative = StartsWithNoCase(name, "purge") && folder.PurgesByAlternative();
        auto remove = actions_.CreateMsgDeleteAction(
            folder, {}, alternative ? MailActions::DeleteHow::Alternative : settings.deleteHow);
        if (remove)
            place.remove = std::move(*remove);
        else
            place.noRemove = remove.error().text;
        action->second->AddFolder(std::move(place));
    }
    if (subfolders || folder.IsRoot())
        for (TMailFolder* below : folder.Subfolders())
            AddFolder(*below, kinds, name, subfolders, settings, actions);
}

std::vector<FolderJobs::Action> FolderJobs::CreateFolderActions(std::string_view name,
                                                                const std::vector<TMailFolder*>& folders,
                                                                bool subfolders,
                                                                const FolderJobSettings& settings) {
    std::vector<std::pair<TMailFolderAction::Work, Action>> made;
    const auto kinds = registry_.find(name);
    if (kinds == registry_.end()) return {};
    for (TMailFolder* folder : folders) AddFolder(*folder, kinds->second, name, subfolders, settings, made);
    if (folders.empty()) {
        std::vector<Ref<TUser>> accounts = store_.Accounts().All();
        accounts.insert(accounts.begin(), Ref<TUser>(&store_.Root()));
        for (const Ref<TUser>& account : accounts)
            if (account->IsAccessible())
                AddFolder(store_.Folders(*account).Root(), kinds->second, name, true, settings, made);
    }
    std::vector<Action> actions;
    for (auto& [work, action] : made) actions.push_back(std::move(action));
    return actions;
}

std::shared_ptr<TaskRun> FolderJobs::Run(std::vector<Action> actions,
                                         std::function<void(const FolderJobResult&)> done,
                                         Ref<TTaskUpdater> updater) {
    TaskExecutor::Tasks tasks(actions.begin(), actions.end());
    return actions_.Executor().Execute(
        std::move(tasks), std::move(updater), [actions = std::move(actions), done = std::move(done)] {
            if (!done) return;
            FolderJobResult all;
            for (const Action& action : actions) {
                const FolderJobResult& one = action->Result();
                all.report.insert(all.report.end(), one.report.begin(), one.report.end());
                all.bytesGained += one.bytesGained;
                all.removed += one.removed;
                all.problems += one.problems;
                all.stopped |= one.stopped;
                if (!all.found) all.found = one.found;
            }
            done(all);
        });
}

}
