#include "filters/run/RuleRunner.h"

#include <algorithm>
#include <future>
#include <optional>

#include "core/DataFiles.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "filters/conditions/ConditionKinds.h"
#include "filters/run/RunContext.h"
#include "filters/run/TextNames.h"
#include "filters/sources/MemContentMsgSource.h"
#include "filters/sources/MsgMsgSource.h"
#include "store/actions/ActionRegistry.h"
#include "store/msgbase/MessageTexts.h"
#include "store/outbox/Outgoing.h"

namespace mailer::filters {

namespace {

using net::TPopMsgRecord;

constexpr DataFile kWaitingFile{"RULES.WTM", "RULES.ETM"};

// Returns what follows the caller's own text in the log line about a filtered message.
std::string FormatFilterReport(const ArrivedMessage& message, const std::string& link) {
    std::string report;
    if (!message.log.empty())
        report = " (" + FormatText(Text::ProcessedBy, '"' + Join(message.log, "\", \"") + '"') +
                 (message.deleted ? GetLng(Text::Deleted) : "") + ")";
    return message.deleted ? report : report + ", URL: " + link;
}

std::string DescribeMessage(const TMailMessage& message) {
    return FormatText(Text::MessageFromSubjectSizeBytes, message.Get(MessageField::SenderAddress),
                      DecodeStored(message.Get(MessageField::RawSubject), message.GetCharsetKey()),
                      message.record.size);
}

Result<TMsgComplexFilter> ConditionWithListFile(const TMessageFilter& rule, const PathMacros& macros) {
    if (!rule.useListFile || rule.listFile.empty()) return rule.GetCondition();
    const Result<std::string> bytes = PlainFiles().Read(macros.Expand(rule.listFile));
    if (!bytes) return Error(GetLng(Text::CannotLoadSignalStringsFrom) + " " + bytes.error().text);
    const std::string text = DefaultCharset().Decode(*bytes);
    std::vector<std::string> lines;
    for (const std::string_view line : SplitLines(text))
        if (!Trim(line).empty()) lines.emplace_back(line);
    return rule.GetCondition().Transform([&](const TBasicMsgFilter& condition) {
        return TBasicMsgFilter(condition.Kind().type, condition.Fields(), lines);
    });
}

void Decide(TPopMsgRecord& record, const TMessageFilter& rule) {
    const bool ignores =
        rule.download == DownloadDecision::Ignore || rule.download == DownloadDecision::IgnoreAndRead;
    record.filterName = rule.name;
    record.Set(TPopMsgRecord::FilterMatched);
    record.Set(TPopMsgRecord::Retrieve, false);
    record.Set(TPopMsgRecord::Delete, !ignores);
    if (ignores) record.Set(TPopMsgRecord::InHistory, false);
    if (rule.download == DownloadDecision::Ignore) record.Set(TPopMsgRecord::Present, false);
}

}

// Filters messages of one folder one after another, and commits their changes together.
class RuleRunner::Series {
public:
    Series(RuleRunner& runner, const Ref<FolderHandle>& folder, const Request& request, std::stop_token stop)
        : runner_(runner),
          onCallerStop_(std::move(stop), RequestStop{stop_}),
          onRunnerStop_(runner.stopping_.get_token(), RequestStop{stop_}),
          context_(runner.services_, runner.offices_, runner.programs_, folder, stop_.get_token(),
                   request.ruleAccount),
          base_(folder->OpenBase()),
          request_(request),
          isForNewMail_(request.ruleUid.empty() && (request.mode & ~RunMode::Manual) == 0 &&
                        std::ranges::count(request.kinds, RuleSetKind::Incoming) > 0) {
        context_.onUntested = std::bind_front(&RuleRunner::ReportUntested, &runner);
        context_.repeatsCancelledRuns = request.mode == 0 && request.ruleUid.empty() &&
                                        std::ranges::count(request.kinds, RuleSetKind::Outgoing) == 0;
    }

    void SetOnLongWait(std::function<void()> callback) { context_.onLongWait = std::move(callback); }

    // The outcome is complete after Finish.
    void Filter(ArrivedMessage& outcome) {
        outcome.postponed = !context_.Rules() || context_.stop.stop_requested();
        if (outcome.postponed) return;
        outcome.postponed = outcome.hasBegun = MayStartAgain() && runner_.IsInProgress(outcome);
        if (outcome.postponed) return;
        Result<Ref<TMailMessage>> stored = base_->GetMessage(outcome.number);
        if (!stored || !(*stored)->record.Live()) return;
        auto message = std::make_unique<TBaseMsgSource>(
            context_.services, outcome.folder, std::move(*stored), context_.Rules()->folderPath,
            TBaseMsgSource::Purpose{isForNewMail_, outcome.isRetry, outcome.isRequested,
                                    context_.repeatsCancelledRuns ? context_.stop : std::stop_token(),
                                    context_.Rules()->trash});
        current_ = message.get();
        try {
            Run(*message, outcome);
        } catch (const std::exception& e) {
            LogError("AdvFlt", "FilterMessage", &e);
            message->Fail(e.what());
        }
        if (outcome.postponed) return;
        // After a crash, such a message is not offered again, or not all of its actions are repeated. So its
        // changes do not wait.
        if (message->WasCommitted() || message->HasBegunActions()) message->Commit();
        message->ReleaseTexts();
        done_.emplace_back(std::move(message), &outcome);
        if (done_.size() == kCommitTogether) Finish();
    }

    // Returns whether the message whose rule is waiting awaits the rules until this run is over.
    bool CurrentAwaitsRules() const {
        return MayStartAgain() && current_->Message().record.Is(MessageFlag::AwaitsRules);
    }
    // Makes the message whose rule is waiting count as done, because the session may end before the rule.
    void CommitCurrent() { current_->Commit(); }
    // Moves the message whose rule is waiting out of the series' folder. Returns false if it has to stay.
    bool MoveCurrentTo(const Ref<FolderHandle>& folder) {
        if (!current_->Destination() && !current_->TestState(MessageState::Parked)) {
            current_->MoveTo(folder, MessageFlag::Read);
            current_->Commit();
        }
        return static_cast<bool>(current_->Destination());
    }
    const TBaseMsgSource& Current() const { return *current_; }
    // Returns what has failed for this message, complete after Finish.
    std::string FailuresOf(const ArrivedMessage& outcome) const {
        const auto found = failures_.find(&outcome);
        return found == failures_.end() ? std::string() : found->second;
    }

    void Finish() {
        std::vector<TBaseMsgSource*> messages;
        for (const auto& [message, outcome] : done_) messages.push_back(message.get());
        TBaseMsgSource::Commit(messages);
        for (const auto& [message, outcome] : done_) {
            // Only the changes to the message are left.
            outcome->postponed = outcome->hasBegun = message->WasInterrupted();
            if (outcome->postponed) {
                message->Postpone();
                continue;
            }
            outcome->deleted |= message->IsDeleted();
            outcome->movedTo = message->Destination();
            outcome->report = FormatFilterReport(*outcome, context_.LinkOf(*message));
            if (!message->Failures().empty()) failures_[outcome] = Join(message->Failures(), "\n");
        }
        done_.clear();
    }

private:
    static constexpr std::size_t kCommitTogether = 5000;

    bool MayStartAgain() const { return isForNewMail_ && context_.repeatsCancelledRuns; }

    void Run(TBaseMsgSource& message, ArrivedMessage& outcome) {
        RulePlugins* plugins = context_.services.plugins;
        const bool notifies = plugins && request_.ruleUid.empty() && plugins->HasListeners();
        RulePlugins::Event event{outcome.folder, outcome.number, request_.kinds, request_.mode};
        event.skipped = notifies && !plugins->BeforeFiltering(event);

        RuleRun run(context_, message, request_.mode);
        if (event.skipped) {
            const auto record = base_->GetRecord(outcome.number);
            outcome.deleted = record && !record->Live();
        } else if (request_.ruleUid.empty()) {
            run.RunSets(request_.kinds);
        } else {
            run.RunRule(request_.ruleUid);
        }
        // A run that has changed nothing yet can start again from the beginning. New mail whose text a server
        // did not hand out, or whose rules ask a missing address book, is filtered with the next check.
        const bool lacksText = message.LacksText() && request_.mode == 0 &&
                               std::ranges::count(request_.kinds, RuleSetKind::Incoming) > 0;
        // What fails after a stop may have failed because the main thread did not answer.
        const bool isCutOff =
            run.WasCancelled() || (context_.stop.stop_requested() && !message.Failures().empty());
        const bool awaitsAnswer = run.AwaitsAnswer() && request_.mode == 0;
        outcome.postponed = (isCutOff || lacksText || awaitsAnswer) && !message.WasCommitted() &&
                            (context_.repeatsCancelledRuns || !message.HasSentMail());
        if (outcome.postponed && context_.stop.stop_requested()) message.Postpone();
        if (outcome.postponed) return;
        // The user has filtered the message again before the address book was back.
        if (run.AwaitsAnswer()) message.KeepAwaitingRules();
        if (run.WasCancelled() && context_.stop.stop_requested())
            message.Fail(GetLng(NamedText::RulesInterrupted));
        message.EndRules();
        outcome.log.insert(outcome.log.end(), run.Log().begin(), run.Log().end());
        if (!notifies) return;
        message.Commit();
        event.folder = message.Folder();
        event.number = message.Number();
        event.stopped = run.WasStoppedByRule();
        event.deleted = outcome.deleted || message.IsDeleted();
        plugins->AfterFiltering(event);
    }

    struct RequestStop {
        std::stop_source& source;
        void operator()() const { source.request_stop(); }
    };

    RuleRunner& runner_;
    std::stop_source stop_;
    std::stop_callback<RequestStop> onCallerStop_, onRunnerStop_;
    RunContext context_;
    FolderBase base_;
    const Request& request_;
    const bool isForNewMail_;           // The rules for new mail run, and not only some of them.
    TBaseMsgSource* current_ = nullptr; // valid while Filter runs
    std::vector<std::pair<std::unique_ptr<TBaseMsgSource>, ArrivedMessage*>> done_;
    std::map<const ArrivedMessage*, std::string> failures_;
};

class RuleRunner::Hook final : public ArrivalHook {
public:
    Hook(RuleRunner& runner, std::stop_token stop) : runner_(runner), stop_(std::move(stop)) {}
    void AfterStore(std::span<ArrivedMessage> messages) override {
        runner_.FilterWithoutLongWaits(messages, {{RuleSetKind::Incoming}}, nullptr, stop_);
    }

private:
    RuleRunner& runner_;
    const std::stop_token stop_;
};

RuleRunner::RuleRunner(SortingOffices& offices, const RuleServices& services)
    : offices_(offices),
      services_(services),
      waiting_(offices.Store().Context().files,
               offices.Store().Context().dataFolder /
                   kWaitingFile.Name(offices.Store().Context().files.Enciphered())) {}

void RuleRunner::Register(ActionRegistry& actions) {
    actions.Arrivals().Register(ArrivalStage::Filters, [this](TUser&, std::stop_token stop) {
        return std::make_unique<Hook>(*this, std::move(stop));
    });
    actions.SetRepliedHandler(
        [this](const Ref<FolderHandle>& folder, std::span<const MessageNumber> numbers) {
            Start(folder, numbers, {{RuleSetKind::Replied}});
        });
}

std::vector<std::string> RuleRunner::FilterMessages(std::span<ArrivedMessage> messages,
                                                    const Request& request, std::stop_token stop) {
    std::map<std::uint32_t, Series> byFolder;
    std::vector<const Series*> seriesOf;
    for (ArrivedMessage& message : messages) {
        Series& series =
            byFolder.try_emplace(message.folder->FolderNumber(), *this, message.folder, request, stop)
                .first->second;
        series.Filter(message);
        seriesOf.push_back(&series);
    }
    for (auto& [number, series] : byFolder) series.Finish();
    std::vector<std::string> failures;
    for (std::size_t i = 0; i < messages.size(); ++i)
        failures.push_back(seriesOf[i]->FailuresOf(messages[i]));
    return failures;
}

void RuleRunner::Start(const Ref<FolderHandle>& folder, std::span<const MessageNumber> numbers,
                       Request request) {
    std::vector<ArrivedMessage> messages;
    for (const MessageNumber number : numbers)
        messages.push_back({.folder = folder, .number = number, .isRetry = request.isRetry});
    const auto store = [this, folder, request](std::span<const ArrivedMessage> cutOff) {
        // A rule that the user starts by hand can be started again.
        if (request.mode != 0 || !request.ruleUid.empty()) return;
        for (const ArrivedMessage& message : cutOff)
            for (const RuleSetKind kind : request.kinds)
                if (message.postponed)
                    waiting_.Add(*folder, {&message.number, 1}, static_cast<std::uint32_t>(kind));
    };
    if (threads_.Start("rules", [this, messages, request, store](std::stop_token stop) mutable {
            FilterWithoutLongWaits(messages, request, nullptr, stop);
            store(messages);
        }))
        return;
    for (ArrivedMessage& message : messages) message.postponed = true;
    store(messages);
}

void RuleRunner::Resume(const std::function<Ref<FolderHandle>(const std::filesystem::path&)>& findFolder) {
    for (const WaitingMessages::Entry& entry : waiting_.Take())
        if (const Ref<FolderHandle> folder = findFolder(entry.baseFile))
            Start(folder, {&entry.number, 1},
                  {.kinds = {static_cast<RuleSetKind>(entry.work)}, .isRetry = true});
}

void RuleRunner::ReportUntested(const TMessageFilter& rule, const std::string& text) {
    std::unique_lock lock(mutex_);
    const bool isNew = untested_.insert(rule.uid).second;
    lock.unlock();
    if (isNew) TellUser(text);
}

bool RuleRunner::IsInProgress(const ArrivedMessage& message) {
    const std::lock_guard lock(mutex_);
    return inProgress_.contains({message.folder->FolderNumber(), message.number});
}

void RuleRunner::FilterSent(std::span<ArrivedMessage> messages, const Ref<FolderHandle>& sent,
                            std::stop_token stop) {
    FilterWithoutLongWaits(messages, {{RuleSetKind::Outgoing}}, sent, std::move(stop));
}

void RuleRunner::FilterWithoutLongWaits(std::span<ArrivedMessage> messages, const Request& request,
                                        const Ref<FolderHandle>& waitingFolder, std::stop_token stop) {
    while (!messages.empty()) {
        const auto otherFolder = std::ranges::find_if(messages, [&](const ArrivedMessage& message) {
            return message.folder != messages.front().folder;
        });
        std::vector<ArrivedMessage> outcomes =
            FilterUntilLongWait({messages.begin(), otherFolder}, request, waitingFolder, stop);
        std::ranges::move(outcomes, messages.begin());
        messages = messages.subspan(outcomes.size());
    }
}

// Filters messages of one folder on another thread. If a rule has to wait long for a program, that thread
// keeps only the present message, and the outcomes up to that one are returned. If `waitingFolder` is set,
// the message is moved there first.
std::vector<ArrivedMessage> RuleRunner::FilterUntilLongWait(std::span<const ArrivedMessage> given,
                                                            const Request& request,
                                                            const Ref<FolderHandle>& waitingFolder,
                                                            std::stop_token sessionStop) {
    const auto handOver = std::make_shared<std::promise<std::vector<ArrivedMessage>>>();
    auto outcomes = handOver->get_future();
    std::vector<ArrivedMessage> messages(given.begin(), given.end());
    auto work = [this, handOver, messages, request, waitingFolder, sessionStop]() mutable {
        // The rules may move what the sending job still holds.
        std::optional<SettlesOutgoing> settles;
        if (waitingFolder) settles.emplace();
        Series series(*this, messages.front().folder, request, sessionStop);
        std::size_t count = 0;
        bool isAlone = false;
        std::string lateLine;
        series.SetOnLongWait([&] {
            const bool awaitsRules = series.CurrentAwaitsRules();
            if (!awaitsRules) series.CommitCurrent();
            if (isAlone || longWaits_ >= kMaxLongWaits) return;
            if (waitingFolder && !series.MoveCurrentTo(waitingFolder)) return;
            const TBaseMsgSource& waiting = series.Current();
            messages[count - 1].movedTo = waiting.Destination();
            lateLine = DescribeMessage(waiting.Message());
            isAlone = true;
            ++longWaits_;
            series.Finish();
            std::vector<ArrivedMessage> done(messages.begin(),
                                             messages.begin() + static_cast<std::ptrdiff_t>(count));
            if (awaitsRules) {
                const std::lock_guard lock(mutex_);
                inProgress_.emplace(done.back().folder->FolderNumber(), done.back().number);
                done.back().postponed = done.back().hasBegun = true;
            }
            handOver->set_value(std::move(done));
        });
        while (count < messages.size() && !isAlone) {
            ArrivedMessage& message = messages[count++];
            // An earlier hook may have disposed of it.
            if (!message.deleted && !message.movedTo) series.Filter(message);
        }
        series.Finish();
        if (!isAlone) return handOver->set_value(std::move(messages));
        --longWaits_;
        const ArrivedMessage& late = messages[count - 1];
        if (late.postponed) {
            const std::lock_guard lock(mutex_);
            inProgress_.erase({late.folder->FolderNumber(), late.number});
            return;
        }
        LogForRules(late.folder->Account(), LogLevel::Information, std::string(Trim(lateLine)) + late.report);
    };
    if (threads_.Start("rules", [work = std::move(work), handOver](std::stop_token) mutable {
            try {
                work();
            } catch (...) { // The session must not wait for ever.
                handOver->set_exception(std::current_exception());
            }
        }))
        return outcomes.get();
    for (ArrivedMessage& message : messages) message.postponed = true;
    return messages;
}

Status RuleRunner::ApplySelectiveDownload(const Ref<FolderHandle>& inbox, net::TPopMsgList& list,
                                          const std::function<Status()>& readHeaders, std::stop_token stop) {
    const RunContext context(services_, offices_, programs_, inbox, stop);
    if (!context.Rules()) return Error(ErrorKind::Cancelled, {});
    std::vector<std::pair<RuleRef, TMsgComplexFilter>> rules;
    context.Rules()->ForEachRule(
        RuleSetKind::SelectiveDownload, [&](const TMsgFilterList& set, std::size_t index) {
            const RuleRef& rule = set.GetEntries()[index].rule;
            // What a rule deletes here is gone for good, so one that must not run by itself does not.
            if (!rule->isActive || rule->isManual || (rule->isHotkey && rule->isHotkeyOnly)) return true;
            auto condition = ConditionWithListFile(*rule, PathMacros(services_.conditions.dataFolder));
            if (condition)
                rules.emplace_back(rule, std::move(*condition));
            else
                LogForRules(inbox->Account(), LogLevel::Error,
                            FormatText(NamedText::RuleDownloadFailed, rule->name, condition.error().text));
            return true;
        });
    if (rules.empty()) return {};
    if (Status read = readHeaders(); !read) return read;

    std::string reported;
    for (TPopMsgRecord& record : list.records) {
        // Nothing is decided about a message whose header the server has not given.
        if (!record.Has(TPopMsgRecord::Retrieve) || record.Has(TPopMsgRecord::FilterMatched) ||
            !record.Has(TPopMsgRecord::HeaderPresent) || record.isHeaderRefused || stop.stop_requested())
            continue;
        TMemContentMsgSource source(services_.conditions, record.header, record.size);
        std::optional<Error> unanswered;
        const auto match = std::ranges::find_if(rules, [&](const auto& rule) {
            const bool matched = rule.second.Match(source);
            unanswered = source.TakeUnanswered(matched);
            return matched || unanswered;
        });
        if (match == rules.end()) continue;
        if (!unanswered)
            Decide(record, *match->first);
        else if (const std::string line =
                     FormatText(NamedText::RuleDownloadFailed, match->first->name, unanswered->text);
                 std::exchange(reported, line) != line) { // once for a series of messages
            LogForRules(inbox->Account(), LogLevel::Error, line);
            ReportUntested(*match->first, line);
        }
    }
    return {};
}

Result<std::size_t> RuleRunner::FindFirstMatch(std::span<const std::string> conditions,
                                               const Ref<FolderHandle>& folder, MessageNumber number) {
    const auto message = folder->OpenBase()->GetMessage(number);
    if (!message) return conditions.size();
    TMsgMsgSource source(services_.conditions);
    source.SetMessage(folder, *message);
    for (std::size_t i = 0; i < conditions.size(); ++i) {
        const bool matched = TMsgComplexFilter::Parse(conditions[i]).Match(source);
        if (std::optional<Error> why = source.TakeUnanswered(matched)) return std::move(*why);
        if (matched) return i;
    }
    return conditions.size();
}

void RuleRunner::StopThreads() {
    RequestStop();
    threads_.Stop();
    programs_.Stop();
    waiting_.Save();
}

}
