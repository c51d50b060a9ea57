#include "store/actions/FolderJobs.h"

#include <algorithm>
#include <utility>

#include "core/LocalTime.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "store/actions/MeantMessages.h"
#include "store/actions/TextNames.h"

namespace mailer {

namespace {

// Passes on the progress of a message action, but keeps the job's own title and line.
class StepUpdater final : public TTaskUpdater {
public:
    explicit StepUpdater(Ref<TTaskUpdater> job) : job_(std::move(job)) {}
    void Notify(Progress what, std::int64_t value) override { job_->Notify(what, value); }
    bool CheckStop() override { return job_->CheckStop(); }

private:
    const Ref<TTaskUpdater> job_;
};

}

void TMailFolderAction::AddFolder(const TMailFolder& folder, Step step) {
    places_.push_back({folder.Handle(), folder.GetDisplayName(), std::move(step), {}});
}

void TMailFolderAction::Announce(TextId title, TextId line) const {
    if (!GetUpdater()) return;
    GetUpdater()->NotifyText(Progress::Title, GetLng(title));
    GetUpdater()->NotifyText(Progress::Text, FormatText(line, FolderName()));
}

bool TMailFolderAction::MustStop() {
    result.stopped = result.stopped || stop_.stop_requested() || ShouldStop();
    return result.stopped;
}

void TMailFolderAction::AddGain(std::uint64_t bytes) {
    constexpr double kMegabyte = 1 << 20;
    const double megabytes = static_cast<double>(bytes) / kMegabyte;
    result.bytesGained += static_cast<std::int64_t>(bytes);
    // Two decimals cannot show a small gain.
    result.report.push_back(
        megabytes < 0.01 ? FormatText(NamedText::FolderCompressedALittle, FolderName(), FormatByteSize(bytes))
                         : FormatText(Text::FolderCompressedMBytesOf, FolderName(), megabytes));
}

Result<std::size_t> TMailFolderAction::RunAction(TMailMessageAction& action) {
    if (GetUpdater()) action.SetUpdater(MakeRef<StepUpdater>(GetUpdater()));
    const ActionResult& outcome = action.ExecuteAndWait(stop_.get_token());
    if (outcome.whole && outcome.done.empty()) return *outcome.whole;
    result.stopped |= outcome.stopped;
    if (!outcome.stopped && !outcome.AllDone()) {
        result.problems += outcome.failed.size() + outcome.refused.size();
        result.report.push_back(FolderName() + ": " + outcome.FirstProblem());
    }
    return outcome.done.size();
}

void TMailFolderAction::OnQueued() {
    for (Place& place : places_) {
        if (const auto prepare = std::exchange(place.step.prepare, nullptr)) place.step = prepare();
        if (!place.step.changes.empty()) place.turn = FolderTurn(place.step.changes);
    }
}

Status TMailFolderAction::RunStep(Place& place) {
    if (!place.turn.Wait(stop_.get_token(), [this] { return MustStop(); }) || place.folder->IsRemoved())
        return {};
    try {
        // Even a step without a turn must not queue, because its job may hold turns for its later steps.
        const FolderTurn::Inside inside;
        return place.step.run(*this, *place.folder);
    } catch (const std::exception& e) {
        LogError("FolderJobs", place.name, &e);
        return Error(e.what());
    }
}

void TMailFolderAction::Execute() {
    for (Place& place : places_) {
        if (MustStop()) break;
        current_ = &place;
        const Status done = RunStep(place);
        place.turn.Release();
        if (!done && done.error().kind == ErrorKind::Cancelled) {
            result.stopped = true;
        } else if (!done) {
            ++result.problems;
            result.report.push_back(place.name + ": " + done.error().text);
        }
        ++finished_;
        if (GetUpdater()) GetUpdater()->Notify(Progress::FolderDone, 1);
    }
    OnRunEnded();
}

bool TMailFolderAction::Cancel() {
    stop_.request_stop();
    return true;
}

void TMailFolderAction::OnRunEnded() {
    result.stopped |= finished_ < places_.size() || stop_.stop_requested();
    for (Place& place : places_) place.turn.Release();
}

MessageNumber GetLastMeant(const FolderJobSettings& settings, const FolderHandle& folder) {
    if (!settings.newest.valid()) return kAllMessages;
    const auto& newest = settings.newest.get();
    const auto found = newest.find(folder.FolderNumber());
    return found == newest.end() ? 0 : found->second;
}

FolderJobs::FolderJobs(MailStore& store, MailActions& actions) : store_(store), actions_(actions) {
    RegisterLocalJobs();
}

void FolderJobs::RegisterFolderAction(std::string_view name, Kind kind) {
    registry_[std::string(name)].push_back(std::move(kind));
}

std::optional<FolderJobs::Kind> FolderJobs::FindBuiltInKind(std::string_view name) const {
    const auto kinds = registry_.find(name);
    return kinds == registry_.end() ? std::nullopt : std::optional(kinds->second.front());
}

Result<std::vector<FolderJobs::Action>> FolderJobs::CreateFolderActions(
    std::string_view name, const std::vector<TMailFolder*>& folders, bool subfolders,
    const FolderJobSettings& settings) {
    const auto kinds = registry_.find(name);
    if (kinds == registry_.end())
        return Error(ErrorKind::NotFound, FormatText(NamedText::UnknownFolderJob, name));

    std::vector<TMailFolder*> chosen;
    const auto collect = [&](TMailFolder& folder, bool below, const auto& self) -> void {
        // A virtual folder lists the messages of other folders, so it takes part only if it is named itself.
        if (!folder.IsRoot() && (!folder.IsVirtual() || (!below && std::ranges::count(folders, &folder) > 0)))
            chosen.push_back(&folder);
        if (below || folder.IsRoot())
            for (TMailFolder* subfolder : folder.Subfolders()) self(*subfolder, below, self);
    };
    for (TMailFolder* folder : folders) collect(*folder, subfolders, collect);
    if (folders.empty()) {
        std::vector<Ref<TUser>> accounts = store_.Accounts().All();
        accounts.insert(accounts.begin(), Ref<TUser>(&store_.Root()));
        for (const Ref<TUser>& account : accounts)
            if (account->IsAccessible()) collect(store_.Folders(*account).Root(), true, collect);
    }

    std::vector<Action> actions;
    std::map<const Kind*, Action> byKind;
    for (TMailFolder* folder : chosen) {
        const Kind* best = nullptr;
        int bestSuitability = -1;
        for (const Kind& kind : kinds->second)
            if (const int suitability = kind.suitability(*folder); suitability > bestSuitability) {
                bestSuitability = suitability;
                best = &kind;
            }
        if (!best) continue;
        Action& action = byKind[best];
        if (!action) action = actions.emplace_back(std::make_shared<TMailFolderAction>(settings));
        action->AddFolder(*folder, best->prepare(*folder, settings));
    }
    return actions;
}

NewestMessages FolderJobs::NoteNewest(const TMailFolder& folder, bool subfolders) {
    std::vector<std::pair<Ref<FolderHandle>, std::int32_t>> shown;
    const auto collect = [&](const TMailFolder& each, const auto& self) -> void {
        if (each.HasMessageBase()) shown.emplace_back(each.Handle(), each.GetCounts().total);
        if (subfolders || each.IsRoot())
            for (const TMailFolder* below : each.Subfolders()) self(*below, self);
    };
    collect(folder, collect);
    const auto noted = std::make_shared<std::promise<std::map<std::uint32_t, MessageNumber>>>();
    NewestMessages newest = noted->get_future().share();
    // After the program has begun to end, the future reports a broken promise, and the job fails.
    threads_.Start("newest messages", [noted, shown = std::move(shown)](std::stop_token stop) mutable {
        std::map<std::uint32_t, MessageNumber> numbers;
        for (const auto& [handle, total] : std::exchange(shown, {})) {
            if (stop.stop_requested()) break;
            FolderBase base = handle->OpenBase();
            const int count = base->Count().ValueOr(0);
            if (handle->IsServerFolder() && base->GetCounters().ValueOr({}).live < total)
                numbers[handle->FolderNumber()] = kAllMessages;
            else if (count > 0)
                numbers[handle->FolderNumber()] = base->NumberAt(count - 1).ValueOr(0);
        }
        noted->set_value(std::move(numbers));
    });
    return newest;
}

std::shared_ptr<TaskRun> FolderJobs::Run(std::vector<Action> actions,
                                         std::function<void(const FolderJobResult&)> done,
                                         Ref<TTaskUpdater> updater) {
    std::int64_t folders = 0;
    for (const Action& action : actions) folders += static_cast<std::int64_t>(action->FolderCount());
    if (updater) updater->Notify(Progress::FolderCount, folders);
    TaskExecutor::Tasks tasks(actions.begin(), actions.end());
    return actions_.Executor().Execute(
        std::move(tasks), std::move(updater), [actions = std::move(actions), done = std::move(done)] {
            if (!done) return;
            FolderJobResult all;
            for (const Action& action : actions) {
                const FolderJobResult& one = action->result;
                all.report.insert(all.report.end(), one.report.begin(), one.report.end());
                all.bytesGained += one.bytesGained;
                all.removed += one.removed;
                all.duplicates += one.duplicates;
                all.recovered += one.recovered;
                all.problems += one.problems;
                all.stopped |= one.stopped;
                if (!all.found) all.found = one.found;
            }
            done(all);
        });
}

}
