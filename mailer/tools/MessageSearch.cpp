#include "tools/MessageSearch.h"

#include <algorithm>
#include <future>
#include <thread>

#include "core/CountText.h"
#include "core/Texts.h"
#include "filters/sources/MsgMsgSource.h"
#include "store/folders/MailStore.h"
#include "store/msgbase/StoppableReads.h"
#include "tools/TextNames.h"

namespace mailer::tools {

using namespace msglist;

namespace {

constexpr int kMessagesPerThread = 1000, kBlockSize = 128;
constexpr std::chrono::milliseconds kReportInterval{100};

void SortByKey(Entries& entries) {
    std::ranges::sort(entries, {}, [](const auto& entry) { return entry->Key(); });
}

}

// The workers' side of a search.
class TMsgFinderHolder::Run {
public:
    Run(const TFindMsgParams& params, const filters::SourceContext& context, ServerSearch searchServer)
        : query_(params), context_(context), searchServer_(std::move(searchServer)) {}

    std::function<void()> report; // asks the main thread to call Take

    void Search(const std::vector<Ref<FolderHandle>>& folders, std::stop_token stop) {
        for (const Ref<FolderHandle>& folder : folders) {
            if (stop.stop_requested()) return;
            withoutText_ = onlyByServer_ = 0;
            if (const Status searched = SearchFolder(folder, stop); !searched && !stop.stop_requested())
                AddProblem(
                    FormatText(NamedText::SearchFolderFailed, folder->DisplayName(), searched.error().text));
            else if (withoutText_ > 0)
                AddProblem(FormatText(NamedText::SearchTextsMissing, folder->DisplayName(),
                                      FormatCount(static_cast<std::uint64_t>(withoutText_))));
            if (onlyByServer_ > 0)
                AddProblem(FormatText(NamedText::SearchOnlyByServer, folder->DisplayName(),
                                      FormatCount(static_cast<std::uint64_t>(onlyByServer_))));
            const std::lock_guard lock(mutex_);
            if (unanswered_)
                problems_.push_back(
                    FormatText(NamedText::SearchFolderFailed, folder->DisplayName(), unanswered_->text));
            unanswered_.reset();
        }
    }

    Entries Take(State& state) {
        const std::lock_guard lock(mutex_);
        state.step = step_;
        state.total = total_;
        state.position = position_;
        state.problems = problems_;
        return std::exchange(found_, {});
    }

private:
    void AddProblem(std::string line) {
        const std::lock_guard lock(mutex_);
        problems_.push_back(std::move(line));
    }

    void SetStep(std::string line) {
        const std::lock_guard lock(mutex_);
        step_ = std::move(line);
    }

    void ReportIfDue() {
        const auto now = context_.clock->Steady();
        std::unique_lock lock(mutex_);
        if (now < nextReport_) return;
        nextReport_ = now + kReportInterval;
        lock.unlock();
        report();
    }

    Status SearchFolder(const Ref<FolderHandle>& folder, std::stop_token stop) {
        const std::string step = FormatText(Text::SearchingTheFolder, folder->DisplayName());
        total_ = position_ = 0;
        SetStep(step);
        ReportIfDue();
        ServerHits hits;
        if (folder->IsServerFolder() && searchServer_) {
            const auto announce = [this](std::string line) {
                SetStep(std::move(line));
                report();
            };
            // Without the server, what is stored is still searched.
            if (auto asked = searchServer_(*folder, query_, announce, stop))
                hits = std::move(*asked);
            else if (!stop.stop_requested())
                AddProblem(
                    FormatText(NamedText::SearchServerFailed, folder->DisplayName(), asked.error().text));
        }
        SetStep(step);
        if (hits.candidates) std::ranges::sort(*hits.candidates);
        const auto count = folder->OpenBase()->Count();
        if (!count) return count.error();
        total_ = *count;

        // The threads share the messages by their numbers, which a compaction does not change.
        const int threads =
            std::clamp(*count / kMessagesPerThread, 1, std::max<int>(1, std::thread::hardware_concurrency()));
        const auto searchShare = [&](int share) {
            return Walk(folder, hits, stop,
                        [=](MessageNumber number) { return number / kBlockSize % threads == share; });
        };
        std::vector<std::future<Status>> others;
        for (int share = 1; share < threads; ++share)
            others.push_back(std::async(std::launch::async, searchShare, share));
        Status result = searchShare(0);
        for (auto& other : others)
            if (Status searched = other.get(); !searched) result = std::move(searched);
        return result;
    }

    Status Walk(const Ref<FolderHandle>& folder, const ServerHits& hits, std::stop_token stop,
                const std::function<bool(MessageNumber)>& isOwn) {
        filters::TMsgMsgSource source(context_, {.addressesFromIndex = !query_.HasCondition(),
                                                 .decodeSecureParts = query_.DecodesSecureParts()});
        const bool needsText = query_.GetNeededParts() & filters::ConditionFlag::Content;
        const auto lacksText = [&](const MessageRecord& record) {
            const bool needsAll = !hits.isExact || hits.searchesSource;
            return needsText && record.Is(needsAll ? MessageFlag::Incomplete
                                                   : MessageFlag::NoBody | MessageFlag::HeaderOnly);
        };
        const auto accept = [&](const MessageRecord& record) {
            return isOwn(record.number) && query_.TestAttributes(record, folder->IsServerFolder());
        };
        const StoppableReads stoppable(stop);
        int tested = 0;
        return folder->OpenBase()->ForEach({.accept = accept}, [&](const MessageRow& row) {
            source.SetRow(folder, row);
            // A server also searches the source of HTML parts, and may know other rules of spelling, so what
            // is stored here is tested here.
            const bool isTextHere = !lacksText(row.Record());
            const bool isCandidate =
                !hits.candidates || std::ranges::binary_search(*hits.candidates, row.Record().number);
            const bool isDecidedByServer = !isTextHere && (hits.isExact || !isCandidate);
            const bool matches =
                (hits.isExact && isCandidate && !needsText) ||
                query_.TestText(source, isDecidedByServer ? std::optional(isCandidate) : std::nullopt);
            if (auto why = source.TakeUnanswered(matches)) {
                const std::lock_guard lock(mutex_);
                unanswered_ = std::move(why);
            } else if (matches) {
                Ref<const ListEntry> entry = ListEntry::From(folder->FolderNumber(), row);
                const std::lock_guard lock(mutex_);
                found_.push_back(std::move(entry));
            }
            // This includes hits, because a missing text "does not contain" anything.
            if (!isDecidedByServer && (source.HasReadFailed() || !isTextHere)) ++withoutText_;
            if (isDecidedByServer && isCandidate) ++onlyByServer_;
            if (++tested % 16 == 0) {
                if (row.Position() > position_) position_ = row.Position();
                ReportIfDue();
            }
            return !stop.stop_requested();
        });
    }

    const MessageQuery query_;
    const filters::SourceContext& context_;
    const ServerSearch searchServer_;
    std::atomic<int> total_ = 0, position_ = 0, withoutText_ = 0, onlyByServer_ = 0;
    std::mutex mutex_; // Guards the members below.
    std::string step_;
    Entries found_;
    std::vector<std::string> problems_;
    std::optional<Error> unanswered_; // Why the present folder's messages could not be tested.
    platform::SteadyTime nextReport_{};
};

void TMsgFinderHolder::Start(const TFindMsgParams& params, std::vector<Ref<FolderHandle>> folders,
                             const filters::SourceContext& context, ServerSearch searchServer) {
    state_.isRunning = true;
    const auto run = std::make_shared<Run>(params, context, std::move(searchServer));
    const auto take = [holder = weak_from_this()](Run& found, bool isLast) {
        const auto self = std::static_pointer_cast<TMsgFinderHolder>(holder.lock());
        if (!self || !self->state_.isRunning) return;
        self->state_.isRunning = !isLast;
        self->TakeFound(found);
    };
    run->report = [take, weakRun = std::weak_ptr(run), &queue = registry_.Store().Context().mainQueue] {
        queue.Post([take, weakRun] {
            if (const auto alive = weakRun.lock()) take(*alive, false);
        });
    };
    registry_.StartFillThread(
        [run, folders = std::move(folders), own = stop_](std::stop_token closing) mutable {
            const std::stop_callback forward(closing, [&] { own.request_stop(); });
            run->Search(folders, own.get_token());
        },
        [run, take] { take(*run, true); });
}

void TMsgFinderHolder::TakeFound(Run& run) {
    Entries found = run.Take(state_);
    SortByKey(found);
    state_.found += found.size();
    state_.wasStopped = stop_.stop_requested();
    for (const auto& entry : found) state_.foundFolders.insert(entry->Folder());
    if (!found.empty()) Update(found, {});
    ReadChanged();
    if (!state_.isRunning) NotifyLoadState();
    if (onStateChanged) onStateChanged();
}

void TMsgFinderHolder::Refresh() {
    for (const auto& entry : GetEntries()) changed_.insert(entry->Key());
    ReadChanged();
}

void TMsgFinderHolder::ProcessChange(const FolderChange& change) {
    const bool reshapes = change.folder == 0 || change.subfolders;
    if (reshapes || change.messages.everything) changed_.insert(deleted_.begin(), deleted_.end());
    if (reshapes || change.messages.everything)
        for (const auto& entry : GetEntries())
            if ((change.messages.everything && entry->Folder() == change.folder) ||
                !registry_.Store().FindFolderByNumber(entry->Folder()))
                changed_.insert(entry->Key());
    const MessageBaseChange& messages = change.messages; // An undeletion adds a message.
    for (const auto* numbers : {&messages.added, &messages.changed, &messages.removed})
        for (const MessageNumber number : *numbers) changed_.insert(KeyOf(change.folder, number));
    ReadChanged();
}

void TMsgFinderHolder::ReadChanged() {
    if (isReading_) return;
    struct Read {
        std::vector<MessageKey> keys, gone, deleted;
        Entries entries;
    };
    const auto read = std::make_shared<Read>();
    std::erase_if(changed_, [&](MessageKey key) {
        const bool isFound = Find(key) || deleted_.contains(key);
        if (isFound) read->keys.push_back(key);
        return isFound || !state_.isRunning;
    });
    if (read->keys.empty()) return;
    isReading_ = true;
    registry_.StartFillThread(
        [read, &store = registry_.Store()](std::stop_token stop) {
            for (const MessageKey key : read->keys) {
                if (stop.stop_requested()) return;
                const Ref<FolderHandle> folder = store.FindHandle(FolderOf(key));
                const auto message =
                    folder ? folder->OpenBase()->GetMessage(NumberOf(key)) : Error(ErrorKind::NotFound, {});
                if (message && (*message)->record.Live())
                    read->entries.push_back(ListEntry::From(**message));
                else if (message || message.error().kind == ErrorKind::NotFound)
                    read->gone.push_back(key);
                if (message && !(*message)->record.Live()) read->deleted.push_back(key);
            }
        },
        [read, holder = weak_from_this()] {
            const auto self = std::static_pointer_cast<TMsgFinderHolder>(holder.lock());
            if (!self) return;
            self->isReading_ = false;
            for (const MessageKey key : read->keys) self->deleted_.erase(key);
            self->deleted_.insert(read->deleted.begin(), read->deleted.end());
            self->Update(read->entries, read->gone);
            self->ReadChanged();
        });
}

}
