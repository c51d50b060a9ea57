#include "filters/run/RunContext.h"

#include <algorithm>

#include "core/Texts.h"
#include "filters/run/ActionRun.h"
#include "filters/run/TextNames.h"
#include "message/text/Url.h"
#include "store/folders/ExpectedPath.h"

namespace mailer::filters {

namespace {

// Deeper sub-rules do not run.
constexpr int kMaxSubRuleDepth = 100;

bool MayRun(const TMessageFilter& rule, unsigned mode) {
    if (!rule.isActive) return false;
    if (mode & RunMode::Hotkey) return rule.isHotkey;
    if (rule.isHotkey && rule.isHotkeyOnly) return false;
    return rule.isManual ? (mode & RunMode::Manual) != 0 : !(mode & RunMode::OnlyManual);
}

// Whether a rule that has matched keeps the later ones from running. One that was begun and left empty does
// not: it matches all mail, so no later rule would ever run.
bool IsLastToRun(const TMsgFilterList& set, std::size_t index) {
    const TMessageFilter& rule = *set.GetEntries()[index].rule;
    const bool isForAllMail =
        rule.GetCondition().Members().empty() && !(rule.folderFlags & TMessageFilter::OnlyListedFolders);
    const bool doesNothing = rule.actions.empty() && set.GetSubtreeEnd(index) == index + 1;
    return !rule.isContinue && !(isForAllMail && doesNothing);
}

}

RunContext::RunContext(const RuleServices& itsServices, SortingOffices& offices,
                       ExternalPrograms& itsPrograms, Ref<FolderHandle> folder, std::stop_token itsStop,
                       Ref<TUser> ruleAccount)
    : services(itsServices),
      programs(itsPrograms),
      stop(std::move(itsStop)),
      offices_(offices),
      mainQueue_(offices.Store().Context().mainQueue),
      folder_(std::move(folder)),
      ruleAccount_(std::move(ruleAccount)) {
    const auto takeSnapshot = [&offices, ruleAccount = ruleAccount_, number = folder_->FolderNumber()] {
        const TMailFolder* found = offices.Store().FindFolderByNumber(number);
        return found ? offices.GetSnapshot(*found, ruleAccount.get()) : nullptr;
    };
    rules_ = mainQueue_.Call(takeSnapshot, stop).value_or(nullptr);
}

RunContext::RunContext(const RunContext& parent, Ref<FolderHandle> folder, const TMessageFilter& rule)
    : RunContext(parent.services, parent.offices_, parent.programs, std::move(folder), parent.stop) {
    onLongWait = parent.onLongWait;
    onUntested = parent.onUntested;
    chain_ = parent.chain_;
    chain_.push_back(rule.uid);
}

Result<RunContext::FoundFolder> RunContext::FindFolder(const std::string& path, bool create) {
    if (const auto known = folders_.find(path); known != folders_.end() && !known->second.handle->IsRemoved())
        return known->second;
    Result<std::string> made = path;
    if (create && services.makeServerFolder) made = services.makeServerFolder(folder_->Account(), path, stop);
    if (!made) return made.error();
    const auto find = [&store = offices_.Store(), owner = folder_, path = *made,
                       create]() -> Result<FoundFolder> {
        const Error notFound(ErrorKind::NotFound, FormatText(NamedText::RuleFolderNotFound, path));
        if (owner->IsRemoved() || Trim(path).empty()) return notFound;
        TMailFolder* folder = store.Folders(owner->Account()).FindFolder(path);
        if (!folder && create) {
            folder = store.MakeFolder(path, owner->Account()).ValueOr(nullptr);
            if (!folder) return Error(FormatText(Text::CouldNotCreateTheFolder, path));
        }
        if (!folder || folder->IsRoot() || folder->IsVirtual()) return notFound;
        return FoundFolder{folder->Handle(), folder->GetPath(),
                           folder->GetStandardFolder() == StandardFolder::Outbox};
    };
    std::optional<Result<FoundFolder>> found = mainQueue_.Call(find, stop);
    if (!found) return Error(ErrorKind::Cancelled, {});
    if (*found) folders_[path] = **found;
    return std::move(*found);
}

Result<const SentByRules::MailIds*> RunContext::FindOutgoingMail() {
    if (outgoing_) return &*outgoing_;
    const auto findOutboxes = [&store = offices_.Store()] {
        std::vector<Ref<FolderHandle>> outboxes;
        for (const Ref<TUser>& account : store.Accounts().All())
            if (const TMailFolder* outbox =
                    account->IsAvailable() ? store.Folders(*account).Outbox() : nullptr)
                outboxes.push_back(outbox->Handle());
        return outboxes;
    };
    const auto outboxes = mainQueue_.Call(findOutboxes, stop);
    if (!outboxes) return Error(ErrorKind::Cancelled, {});
    SentByRules::MailIds ids;
    for (const Ref<FolderHandle>& outbox : *outboxes) {
        FolderBase base = outbox->OpenBase();
        std::vector<MessageNumber> numbers;
        // What has been sent leaves a deleted message. A mail that reached a server just before a crash is
        // only a draft there, which never leaves.
        const Status read = base->ForEach(RowSelection::All(), [&](const MessageRow& row) {
            const MessageRecord& record = row.Record();
            if (outbox->IsServerFolder() && record.Live() && record.Is(MessageFlag::Parked) &&
                !record.Is(MessageFlag::Delayed))
                return true;
            ids.emplace(row.Text(MessageField::MessageId));
            numbers.push_back(row.Record().number);
            return true;
        });
        if (!read) return read.error();
        // A redirected message keeps its Message-ID. Its first fields have the new one.
        constexpr std::string_view kRedirected = "Resent-";
        for (const MessageNumber number : numbers) {
            const auto body = base->FindBody(number, TUnixMsgBase::Need::Unverified);
            if (!body || body->file->ReadExactly(body->offset, kRedirected.size()).ValueOr({}) != kRedirected)
                continue;
            const auto size = std::min<std::uint64_t>(body->size, HeaderBlock::kMaxSize);
            const auto raw = body->file->ReadExactly(body->offset, static_cast<std::size_t>(size));
            HeaderBlock header;
            if (!raw) return raw.error();
            header.Read(*raw);
            ids.emplace(Trim(header.Fields().Value("Resent-Message-ID")));
        }
    }
    return &outgoing_.emplace(std::move(ids));
}

std::string RunContext::PathOf(const Ref<FolderHandle>& folder) const {
    if (folder != folder_)
        for (const auto& [asked, found] : folders_)
            if (found.handle == folder) return found.path;
    return rules_->folderPath;
}

std::string RunContext::LinkOf(const TBaseMsgSource& message) const {
    std::string_view id = message.Message().Get(MessageField::MessageId);
    if (id.starts_with('<') && id.ends_with('>')) id = id.substr(1, id.size() - 2);
    TURLMsgID link;
    link.messageId = id;
    link.folder = PathOf(message.Folder());
    link.number = message.Number();
    return link.GetURL();
}

std::string RunContext::DescribeRule(const RuleRef& rule) const {
    const auto describe = [&store = offices_.Store(), &services = services, rule] {
        ActionNames names{services.conditions, [&](std::string_view path) {
                              const TMailFolder* folder = store.FindFolder(path);
                              return folder ? folder->GetDisplayPath() : ExpectedDisplayPath(path);
                          }};
        if (services.scheduler)
            names.getReminderCaption = [&](std::int32_t i) {
                return services.scheduler->GetReminderCaption(i);
            };
        std::vector<std::string> descriptions;
        for (const TFilterAction& action : rule->actions)
            descriptions.push_back(GetDescription(action, names));
        return Join(descriptions, ", ");
    };
    return GetLng(Text::ProcessedByLog) + " " + rule->name + ". " + GetLng(Text::ActionsPerformed) + " " +
           mainQueue_.Call(describe, stop).value_or("");
}

RuleRun::RuleRun(RunContext& context, TBaseMsgSource& message, unsigned mode)
    : context_(context),
      message_(message),
      mode_(mode),
      cause_(mode & RunMode::Manual ? RunCause::Refiltering : RunCause::Other) {}

void RuleRun::RunSets(std::span<const RuleSetKind> kinds) {
    const RuleSnapshot& rules = *context_.Rules();
    for (const RuleSetKind kind : kinds) {
        // When the user filters again, each set that suits the message runs, until it has left its folder.
        if (mode_ & RunMode::Manual) {
            if (message_.Destination() || message_.IsDeleted()) break;
            if (kind == RuleSetKind::Read && !message_.TestState(MessageState::Read)) continue;
            if (kind == RuleSetKind::Replied && !message_.TestState(MessageState::Replied)) continue;
            isStopped_ = false;
        }
        rules.ForEachRule(kind, [&](const TMsgFilterList& set, std::size_t index) {
            if (isStopped_ || isAborted_) return false;
            isInSharedSet_ = &set == &rules.SetsOf(kind).shared;
            cause_ = CauseOf(kind);
            isForNewMail_ = kind == RuleSetKind::Incoming && (mode_ & ~RunMode::Manual) == 0;
            isStopped_ = RunFilterRule(set, index, mode_, 0) && IsLastToRun(set, index);
            return true;
        });
    }
}

void RuleRun::RunRule(std::string_view uid) {
    for (const auto& [shared, own] : context_.Rules()->sets)
        for (const TMsgFilterList* set : {&own, &shared})
            if (const auto index = set->IndexOfUID(uid)) {
                RunFilterRule(*set, *index, mode_, 0);
                return;
            }
}

void RuleRun::Abort(const Error& error) {
    isAborted_ = true;
    isCancelled_ = error.kind == ErrorKind::Cancelled;
    if (!isCancelled_) message_.Fail(error.text);
}

RunCause RuleRun::CauseOf(RuleSetKind set) const {
    if (mode_ & RunMode::Manual) return RunCause::Refiltering;
    return mode_ != 0                     ? RunCause::Other
           : set == RuleSetKind::Incoming ? RunCause::Arrival
           : set == RuleSetKind::Read     ? RunCause::Reading
                                          : RunCause::Other;
}

bool RuleRun::Matches(const TMessageFilter& rule) {
    const RuleSnapshot& rules = *context_.Rules();
    if (matchedShared_.contains(&rule) || rules.excluded.contains(&rule) ||
        (cause_ == RunCause::Arrival && rules.notForNewMail.contains(&rule)))
        return false;
    const bool matched = rule.GetCondition().Match(message_);
    // An unreadable text would satisfy every "does not contain".
    if (message_.HasReadFailed()) Abort(Error(GetLng(NamedText::RuleUnreadableMessage)));
    const std::optional<Error> why = message_.TakeUnanswered(matched);
    if (why && !isAborted_) OnUnanswered(rule, *why);
    return matched && !isAborted_ && !why;
}

void RuleRun::OnUnanswered(const TMessageFilter& rule, const Error& why) {
    // A later rule may delete what this one would have saved, so none of them runs, unless they run anyway.
    isAborted_ = !rule.isContinue;
    awaitsAnswer_ =
        isAborted_ && !hasActed_ && isForNewMail_ && message_.Message().record.Is(MessageFlag::AwaitsRules);
    const std::string text = FormatText(awaitsAnswer_ ? NamedText::RuleAwaitsAnswer
                                        : isAborted_  ? NamedText::RuleUnanswered
                                                      : NamedText::RulePassedOver,
                                        rule.name, why.text);
    if (mode_ == 0) context_.onUntested(rule, text);
    // A message that awaits its rules is offered again and again.
    message_.Fail(text, !message_.IsRetry(), true);
}

bool RuleRun::RunFilterRule(const TMsgFilterList& set, std::size_t index, unsigned mode, int depth) {
    const RuleRef& rule = set.GetEntries()[index].rule;
    if (!rule || !MayRun(*rule, mode) || rule->GetCondition().GetUnreadLine()) return false;
    if (std::ranges::find(context_.Chain(), rule->uid) != context_.Chain().end()) return false;

    const bool matched = ((mode & RunMode::Hotkey) && !rule->isCheckRule) || Matches(*rule);
    ++rule->counters->tested;
    if (!matched) return false;
    ++rule->counters->matched;
    if (isInSharedSet_) matchedShared_.insert(rule.get());

    hasActed_ |= !rule->actions.empty();
    log_.push_back(mode & RunMode::TestOnly ? context_.DescribeRule(rule) : rule->name);
    if (!(mode & RunMode::TestOnly))
        if (const Status done = ActionRun(context_, message_, *rule, cause_).Execute(*rule); !done)
            Abort(done.error());
    if (depth < kMaxSubRuleDepth) RunSubRules(set, index, mode & ~RunMode::Hotkey, depth + 1);
    return true;
}

void RuleRun::RunSubRules(const TMsgFilterList& set, std::size_t parent, unsigned mode, int depth) {
    RuleCounters& counters = *set.GetEntries()[parent].rule->counters;
    for (std::size_t i = parent + 1, end = set.GetSubtreeEnd(parent); i < end && !isAborted_;
         i = set.GetSubtreeEnd(i)) {
        ++counters.subRulesTested;
        if (!RunFilterRule(set, i, mode, depth)) continue;
        ++counters.subRulesMatched;
        if (IsLastToRun(set, i)) return;
    }
}

}
