#include "filters/run/BaseMsgSource.h"

#include <map>
#include <tuple>
#include <utility>

#include "core/Texts.h"
#include "crypto/Hash.h"
#include "filters/run/TextNames.h"
#include "message/content/MsgContent.h"
#include "message/maker/MakerSource.h"
#include "store/actions/ActionRegistry.h"
#include "store/folders/ServerIds.h"
#include "store/msgbase/MessageTexts.h"
#include "templates/makers/OwnMessageHelp.h"

namespace mailer::filters {

namespace {

// The values that rules can change.
auto KeyOf(const MessageValues& v) {
    return std::tuple(v.setFlags, v.clearFlags, v.setExtendedFlags, v.clearExtendedFlags, v.colour,
                      v.priority, v.tags, v.memo);
}

bool IsEmpty(const MessageValues& values) { return KeyOf(values) == KeyOf({}); }

void AddFlags(MessageValues& values, std::uint32_t set, std::uint32_t clear) {
    values.setFlags = (values.setFlags | set) & ~clear;
    values.clearFlags = (values.clearFlags | clear) & ~set;
}

bool MarksDeletedRead(const FolderHandle& folder) {
    return !folder.Account().Get(AccountProperty::KeepDeletedUnread);
}

// A copy that was recovered from the data file after a crash has lost its server id.
bool IsCopyOf(const TMailMessage& copy, TUnixMsgBase& copyBase, const TMailMessage& original,
              TUnixMsgBase& base) {
    const std::string_view id = copy.Get(MessageField::ServerId);
    if (copy.record.received < original.record.received ||
        (!id.empty() && id != original.Get(MessageField::ServerId)))
        return false;
    const auto read = [](TUnixMsgBase& from, const TMailMessage& message) {
        const Result<StoredBody> body = from.FindBody(message.record.number);
        return body ? body->Bytes().ValueOr({}) : std::string();
    };
    const std::string bytes = read(copyBase, copy);
    return !bytes.empty() && bytes == read(base, original);
}

// Returns a text that is the same whenever the message arrives.
std::string ArrivalKeyOf(const TMailMessage& message, const TRFCMessage& content) {
    if (content.Headers().Date() && !message.Get(MessageField::MessageId).empty())
        return message.GetIdentityKey();
    // Programs may send the same text every day. Its header has traces of the delivery.
    crypto::Hasher hasher(crypto::HashKind::Sha256);
    const auto text = content.Raw();
    std::string block(1 << 16, '\0');
    while (const std::size_t size = text->Read(block.data(), block.size()).ValueOr(0))
        hasher.Update(std::string_view(block).substr(0, size));
    return hasher.Finish();
}

}

// The messages of one folder that take the same step.
class TBaseMsgSource::Batch {
public:
    explicit Batch(Step step) : step_(std::move(step)) {}

    void Add(TBaseMsgSource& source) { waiting_[source.Number()] = &source; }

    void Run() {
        const TBaseMsgSource& first = *waiting_.begin()->second;
        const ActionRegistry& actions = first.services_.actions;
        const Ref<FolderHandle> folder = first.folder_;
        if (step_.target) SkipEarlierCopies(*folder);
        if (waiting_.empty()) return;

        std::vector<MessageNumber> numbers;
        for (const auto& [number, source] : waiting_) numbers.push_back(number);
        const ActionRegistry::Action action = CreateAction(actions, folder, numbers);
        if (!action) return FailRest(GetLng(NamedText::RuleActionUnavailable));
        const ActionResult& result = action->ExecuteAndWait();
        wasStopped_ = result.stopped;
        isServerAway_ = IsServerAway(*folder, result);
        if (step_.target && !IsLocalCopy(*folder) && !IsEmpty(step_.values) && !result.copies.empty())
            ChangeCopies(first, result.copies);
        for (std::size_t i = 0; i < result.done.size(); ++i)
            End(result.done[i], nullptr, i < result.copies.size() ? result.copies[i] : 0);
        for (const auto* problems : {&result.refused, &result.failed})
            for (const ActionResult::Problem& problem : *problems) End(problem.number, &problem.reason, 0);
        FailRest(result.FirstProblem());
    }

private:
    // The rules run again when the message's server is back, but not for another one.
    bool IsServerAway(const FolderHandle& source, const ActionResult& result) const {
        return result.whole &&
               (result.whole->kind == ErrorKind::Closed || result.whole->kind == ErrorKind::TimedOut) &&
               source.IsServerFolder() &&
               (!step_.target || !step_.target->IsServerFolder() ||
                &step_.target->Account() == &source.Account());
    }
    bool IsLocalCopy(const FolderHandle& source) const {
        return !source.IsServerFolder() && !step_.target->IsServerFolder();
    }

    ActionRegistry::Action CreateAction(const ActionRegistry& actions, const Ref<FolderHandle>& folder,
                                        std::span<const MessageNumber> numbers) const {
        if (step_.kind == Step::DeleteOnServer) {
            auto action = actions.CreateMessageAction(ActionName::kDeleteFromServer, folder);
            if (action) action->AddMessages(numbers);
            return action;
        }
        if (!step_.target) return actions.SetValues(folder, numbers, step_.values);
        // Whether the message is parked has been decided with the noted changes. But the user may have parked
        // it since, to keep it from being deleted.
        const bool deletes = step_.kind == Step::Delete;
        CopyOptions options{.move = step_.kind != Step::Copy,
                            .force = !deletes || (step_.values.clearFlags & MessageFlag::Parked) != 0,
                            .markRead = deletes && MarksDeletedRead(*folder)};
        if (IsLocalCopy(*folder)) options.values = step_.values;
        return actions.CreateMsgCopyAction(folder, step_.target, numbers, options);
    }

    void ChangeCopies(const TBaseMsgSource& source, std::vector<MessageNumber> copies) const {
        std::erase(copies, 0); // They are not known yet, for example without a connection.
        if (copies.empty()) return;
        const ActionRegistry& actions = source.services_.actions;
        const ActionRegistry::Action change = actions.SetValues(step_.target, copies, step_.values);
        // The exit may drop what has only been started, but a server could take long.
        if (!change || step_.target->IsServerFolder()) return actions.Start(change);
        if (const ActionResult& result = change->ExecuteAndWait(); !result.AllDone())
            LogForRules(source.folder_->Account(), LogLevel::Error, result.FirstProblem());
    }

    void End(MessageNumber number, const std::string* problem, MessageNumber copy) {
        if (auto node = waiting_.extract(number)) {
            // Some servers hang up each time instead of refusing, so this is tried only once more.
            const bool mayPass = wasStopped_ || (isServerAway_ && !node.mapped()->IsRetry());
            node.mapped()->EndStep(step_, problem, copy, mayPass);
        }
    }

    void FailRest(const std::string& problem) {
        while (!waiting_.empty()) End(waiting_.begin()->first, &problem, 0);
    }

    // Finishes the step for messages whose copy an interrupted run has already stored.
    void SkipEarlierCopies(FolderHandle& folder) {
        std::multimap<std::uint32_t, const TMailMessage*> retried; // by size
        for (const auto& [number, source] : waiting_)
            if (source->IsRetry()) retried.emplace(source->GetSize(), &source->Message());
        if (retried.empty()) return;

        FolderBase from = folder.OpenBase(), to = step_.target->OpenBase();
        std::vector<Ref<TMailMessage>> candidates;
        const RowSelection sameSize{
            .accept = [&](const MessageRecord& r) { return retried.contains(r.size); }};
        (void)to->ForEach(sameSize, [&](const MessageRow& row) {
            candidates.push_back(row.Message());
            return true;
        });
        std::vector<std::pair<MessageNumber, MessageNumber>> found; // original and copy
        for (const Ref<TMailMessage>& copy : candidates)
            for (auto [each, end] = retried.equal_range(copy->record.size); each != end; ++each) {
                if (!IsCopyOf(*copy, to.base, *each->second, from.base)) continue;
                found.emplace_back(each->second->record.number, copy->record.number);
                retried.erase(each);
                break;
            }
        std::vector<MessageNumber> originals;
        for (const auto& [original, copy] : found)
            if (step_.kind != Step::Copy) originals.push_back(original);
        const Status deleted = DeleteMoved(folder, originals);
        for (const auto& [original, copy] : found)
            End(original, deleted ? nullptr : &deleted.error().text, copy);
    }

    // Does the second half of an interrupted move.
    Status DeleteMoved(FolderHandle& folder, std::span<const MessageNumber> originals) const {
        if (originals.empty()) return {};
        if (!folder.IsServerFolder()) {
            // An action would also delete the message on its POP3 server.
            const auto deleted = folder.OpenBase()->DeleteMessages(originals, true);
            return deleted ? Status() : deleted.error();
        }
        const auto action = waiting_.begin()->second->services_.actions.CreateMessageAction(
            ActionName::kDeleteFromServer, Ref<FolderHandle>(&folder));
        if (!action) return Error(GetLng(NamedText::RuleActionUnavailable));
        action->AddMessages(originals);
        const ActionResult& result = action->ExecuteAndWait();
        return result.AllDone() ? Status() : Error(result.FirstProblem());
    }

    const Step step_;
    std::map<MessageNumber, TBaseMsgSource*> waiting_;
    bool wasStopped_ = false, isServerAway_ = false;
};

TBaseMsgSource::TBaseMsgSource(const RuleServices& services, Ref<FolderHandle> folder,
                               Ref<TMailMessage> message, std::string folderPath, Purpose purpose)
    : TMsgMsgSource(services.conditions),
      services_(services),
      origin_(folder),
      folderPath_(std::move(folderPath)),
      purpose_(purpose),
      folder_(std::move(folder)),
      message_(std::move(message)) {
    SetMessage(folder_, message_);
    if (purpose_.isRequested) KeepUnlessCopied(); // The user has just asked for it.
}

TBaseMsgSource::~TBaseMsgSource() = default;

const Ref<TMsgContent>& TBaseMsgSource::Content() {
    if (content_ || lacksText_) return content_;
    if (!Record().Complete()) {
        const MessageNumber number = Number();
        if (folder_->FetchBodies({&number, 1})) message_->record.flags &= ~MessageFlag::Incomplete;
        Relocate(folder_, message_);
    }
    lacksText_ = !Record().Complete();
    return content_ = LoadContent(false);
}

void TBaseMsgSource::ReleaseTexts() {
    content_ = nullptr;
    decryptedSignature_.reset();
    SetMessage(folder_, message_);
}

bool TBaseMsgSource::HasNotedValues() const {
    MessageValues values = values_;
    values.clearExtendedFlags = 0;
    return !IsEmpty(values);
}

std::optional<bool> TBaseMsgSource::BeginAction(bool needsPlace) {
    // The flags belong to the run that the message still awaits.
    const bool isForeign = !purpose_.isForNewMail && Record().Is(MessageFlag::AwaitsRules);
    if ((needsPlace && moveTo_) || isForeign || begunActions_ == ExtendedFlag::kMostRuleActions)
        return std::nullopt;
    const std::uint64_t flag = ExtendedFlag::FirstRuleAction << begunActions_;
    // What an interrupted run has begun is not repeated after a commit either.
    const bool wasBegun = IsRetry() && (Record().extendedFlags & flag) != 0;
    if (wasCommitted_ && !wasBegun) return std::nullopt;
    values_.clearExtendedFlags = ExtendedFlag::RunningRules;
    if (wasBegun) return ++begunActions_, true;
    const MessageNumber number = Number();
    // The flag is private to the local base, like MessageFlag::AwaitsRules.
    if (!folder_->OpenBase()->Change({&number, 1}, {.setExtendedFlags = flag})) return std::nullopt;
    ++begunActions_;
    return false;
}

void TBaseMsgSource::TakeBackAction() {
    const MessageNumber number = Number();
    const std::uint64_t flag = ExtendedFlag::FirstRuleAction << --begunActions_;
    (void)folder_->OpenBase()->Change({&number, 1}, {.clearExtendedFlags = flag});
}

bool TBaseMsgSource::MaySendAgain() {
    if (!IsRetry() || wasCommitted_ || sendsAgain_) return true;
    values_.clearExtendedFlags = ExtendedFlag::RunningRules;
    if ((Record().extendedFlags & ExtendedFlag::RuleSendsAgain) != 0) return false;
    const MessageNumber number = Number();
    sendsAgain_ = static_cast<bool>(
        folder_->OpenBase()->Change({&number, 1}, {.setExtendedFlags = ExtendedFlag::RuleSendsAgain}));
    return sendsAgain_;
}

void TBaseMsgSource::Postpone() {
    const MessageNumber number = Number();
    if (sendsAgain_)
        (void)folder_->OpenBase()->Change({&number, 1}, {.clearExtendedFlags = ExtendedFlag::RuleSendsAgain});
}

SentByRules& TBaseMsgSource::SentMail(const SentByRules::MailIds* outgoing, SentByRules::Accounts others) {
    if (!sentMail_)
        sentMail_.emplace(Account(), ArrivalKeyOf(*message_, Content()->message), outgoing,
                          std::move(others));
    return *sentMail_;
}

std::shared_ptr<TMessageMakerSource> TBaseMsgSource::CreateMakerSource() {
    const bool isOurs = !message_->Get(MessageField::IsOurs).empty();
    auto source = std::make_shared<TMessageMakerSource>(
        folder_, Number(),
        isOurs ? std::make_shared<templates::OwnMessageHelp>(services_.templates, Account()) : nullptr);
    if (IsDecrypted()) source->UseDecrypted(Content());
    return source;
}

Status TBaseMsgSource::ShowChanges(TMessageMakerSource& original) const {
    if (!moveTo_ && !HasNotedValues()) return {};
    return original.ShowChanged(moveTo_ ? moveTo_ : folder_, *message_);
}

void TBaseMsgSource::UseDecrypted(Ref<TMsgContent> content, SignatureStatus signature) {
    content_ = std::move(content);
    decryptedSignature_ = signature;
    ResetFieldCache();
}

void TBaseMsgSource::ContinueWith(Ref<FolderHandle> folder, Ref<TMailMessage> message) {
    folder_ = std::move(folder);
    message_ = std::move(message);
    deletion_ = Deletion::None;
    Relocate(folder_, message_);
}

SignatureStatus TBaseMsgSource::GetSignature() {
    if (decryptedSignature_) return *decryptedSignature_;
    if (Content()) return SignatureOf(*content_);
    NoteReadFailed();
    return {};
}

std::vector<std::string> TBaseMsgSource::LoadHeaderValues(std::string_view name) {
    if (!decryptedSignature_) return TMsgMsgSource::LoadHeaderValues(name);
    return DecodeHeaderValues(content_->Headers(), name, content_->GetCharset());
}

std::string TBaseMsgSource::LoadText(TextKind kind) {
    // A text that could not be fetched from the server must not pass for an empty one.
    const bool needsContent = kind == TextKind::Body || kind == TextKind::AttachmentNames ||
                              (kind == TextKind::Entire && !Record().Complete()) ||
                              (kind == TextKind::Header && Record().Is(MessageFlag::NoBody));
    if (needsContent && !Content()) {
        NoteReadFailed();
        return {};
    }
    if (kind == TextKind::Body) {
        Result<std::string> text = content_->GetText();
        // A sender may name a wrong encoding. That must not end the run, so the raw lines are searched.
        const bool isWronglyEncoded = !text && text.error().kind == ErrorKind::Damaged;
        if (!text && !isWronglyEncoded) NoteReadFailed();
        // The user usually sees the HTML version, which may say more than the plain text.
        const bool hasVersions = isWronglyEncoded || (text && content_->message.Root().IsMultipart());
        return std::move(text).ValueOr({}) +
               (hasVersions ? "\r\n" + LoadTextParts(content_->message, {content_->GetCharset()}, nullptr,
                                                     {.withAttachments = false})
                            : "");
    }
    if (kind == TextKind::AttachmentNames) return AttachmentNamesOf(*content_);
    if (!decryptedSignature_ || (kind != TextKind::Header && kind != TextKind::Entire))
        return TMsgMsgSource::LoadText(kind);
    const std::string header = DecodeHeaderBlock(content_->Headers(), content_->GetCharset());
    return kind == TextKind::Header
               ? header
               : header + "\r\n" + LoadTextParts(content_->message, {}, nullptr, {.withMarkup = true});
}

void TBaseMsgSource::SetValues(const MessageValues& values) {
    MessageRecord& record = message_->record;
    AddFlags(values_, values.setFlags, values.clearFlags);
    record.flags = (record.flags | values.setFlags) & ~values.clearFlags;
    values_.setExtendedFlags |= values.setExtendedFlags;
    record.extendedFlags |= values.setExtendedFlags;
    if (values.colour) values_.colour = record.colour = *values.colour;
    if (values.priority) values_.priority = record.priority = *values.priority;
    if (values.tags) {
        values_.tags = values.tags;
        message_->Set(MessageField::Tags, *values.tags);
        ForgetText(TextKind::Tags);
    }
    if (values.memo) {
        values_.memo = values.memo;
        message_->Set(MessageField::Memo, PackText(*values.memo));
        ForgetText(TextKind::Memo);
    }
}

void TBaseMsgSource::CopyTo(Ref<FolderHandle> target, std::uint32_t marks) {
    belongsHere_ |= target == folder_;
    if (target == (moveTo_ ? moveTo_ : folder_)) return;
    // A copy into the folder that the message is leaving can be made only after it has left.
    if (target == folder_) Commit();
    if (target == folder_) return;
    hasCopy_ |= !IsTrash(target->FolderNumber());
    copies_.push_back({Step::Copy, std::move(target), values_});
    AddFlags(copies_.back().values, marks, 0);
}

void TBaseMsgSource::MoveTo(Ref<FolderHandle> target, std::uint32_t marks) {
    if (Record().Is(MessageFlag::Parked)) return CopyTo(std::move(target), marks);
    belongsHere_ |= target == folder_;
    if (target == (moveTo_ ? moveTo_ : folder_)) return;
    if (MustNotGoTo(*target)) return LogKept();
    moveTo_ = target == folder_ ? nullptr : std::move(target);
    SetValues({.setFlags = marks});
}

void TBaseMsgSource::LogKept() const {
    const TextId reason = IsNotice()                                  ? NamedText::RuleNoticeKept
                          : purpose_.isRequested && failures_.empty() ? NamedText::RuleRequestedKept
                                                                      : NamedText::RuleMessageKept;
    LogForRules(Account(), LogLevel::Warning, GetLng(reason));
}

void TBaseMsgSource::DeleteFromServer() {
    if (IsNotice()) return LogKept();
    const bool isOnServer = origin_->IsServerFolder() || folder_->IsServerFolder();
    (isOnServer ? deletesAtEnd_ : deletesOnServer_) = true;
}

// The other actions come first, because they need the message. It stays if they have moved it, or if it was
// already in the folder that they name, as when the user runs the rules again.
void TBaseMsgSource::EndRules() {
    const bool isMoved = moveTo_ || folder_ != origin_ || folder_->IsOutbox(); // Sent messages leave it.
    if (std::exchange(deletesAtEnd_, false) && !isMoved && !belongsHere_) DeleteMessage();
}

void TBaseMsgSource::DeleteMessage(bool hasNewVersion) {
    hasCopy_ |= hasNewVersion;
    if (Record().Is(MessageFlag::Parked))
        Fail(GetLng(Text::CannotDeleteTheMessage));
    else if (MustBeKept())
        LogKept();
    else
        deletion_ = Deletion::Noted;
}

bool TBaseMsgSource::MustNotGoTo(const FolderHandle& folder) const {
    return (avoidsTrash_ || LacksCopy()) && IsTrash(folder.FolderNumber());
}

void TBaseMsgSource::Fail(const std::string& text, bool isNew, bool mayGoToTrash) {
    failures_.push_back(text);
    avoidsTrash_ |= !mayGoToTrash;
    if (isNew) LogForRules(Account(), LogLevel::Error, text);
}

std::optional<TBaseMsgSource::Step> TBaseMsgSource::TakeNextStep() {
    if (isInterrupted_) return std::nullopt;
    if (std::exchange(deletesOnServer_, false)) return Step{Step::DeleteOnServer};
    if (!copies_.empty()) {
        Step copy = std::move(copies_.front());
        copies_.erase(copies_.begin());
        return copy;
    }
    if (deletion_ == Deletion::Done) return std::nullopt;
    const bool staysHere = moveTo_ && MustNotGoTo(*moveTo_);
    if (staysHere || (deletion_ == Deletion::Noted && MustBeKept())) {
        deletion_ = Deletion::None;
        if (staysHere) moveTo_ = nullptr;
        LogKept();
    }
    if (deletion_ == Deletion::Noted) {
        // Other programs show what is only marked on a server.
        const bool usesTrash = purpose_.trash && purpose_.trash != folder_ && folder_->IsServerFolder() &&
                               &purpose_.trash->Account() == &folder_->Account();
        if (usesTrash) return Step{Step::Delete, purpose_.trash, values_};
        Step step{Step::Delete, nullptr, values_};
        AddFlags(step.values, MessageFlag::Deleted | (MarksDeletedRead(*folder_) ? MessageFlag::Read : 0), 0);
        return step;
    }
    if (moveTo_) return Step{Step::Move, std::exchange(moveTo_, nullptr), values_};
    if (purpose_.isForNewMail && Record().Is(MessageFlag::AwaitsRules))
        SetValues({.clearFlags = MessageFlag::AwaitsRules});
    if (IsEmpty(values_)) return std::nullopt;
    return Step{Step::Change, nullptr, std::exchange(values_, {})};
}

void TBaseMsgSource::EndStep(const Step& step, const std::string* problem, MessageNumber copy, bool mayPass) {
    if (problem) {
        isInterrupted_ =
            isFirstCommit_ && purpose_.stop.stop_possible() && (mayPass || purpose_.stop.stop_requested());
        if (isInterrupted_) return;
        if (step.kind == Step::DeleteOnServer) return LogForRules(Account(), LogLevel::Warning, *problem);
        if (step.kind == Step::Delete) deletion_ = Deletion::None;
        const TextId what = step.kind == Step::Delete ? Text::CannotDeleteTheMessage
                            : step.target             ? Text::CannotCopyTheMessage
                            : step.values.colour      ? Text::CannotSetMessageColour
                            : step.values.priority    ? Text::CannotSetMessagePriority
                                                      : TextId();
        return Fail(what ? GetLng(what) + " - " + *problem : *problem);
    }
    if (step.kind == Step::Delete) {
        deletion_ = Deletion::Done;
        LogForRules(Account(), LogLevel::Information,
                    FormatText(NamedText::RuleMessageDeleted, message_->Get(MessageField::SenderAddress)));
    } else if (step.kind == Step::Move) {
        values_ = {};
        message_->Set(MessageField::Extra, ExtraOfCopy(*message_, *folder_, *step.target));
        folder_ = step.target;
        message_->folder = folder_->FolderNumber();
        message_->record.number = copy;
        message_->record.flags &= ~MessageFlag::AwaitsRules;
        Relocate(folder_, message_);
        if (content_) {
            content_->folder = folder_;
            content_->record = message_->record;
        }
    }
}

void TBaseMsgSource::Commit() {
    TBaseMsgSource* self = this;
    Commit({&self, 1});
}

void TBaseMsgSource::Commit(std::span<TBaseMsgSource* const> sources) {
    for (TBaseMsgSource* source : sources) {
        source->isFirstCommit_ = !std::exchange(source->wasCommitted_, true);
        for (const std::function<void()>& effect : std::exchange(source->effects_, {})) effect();
    }
    using Key = std::tuple<std::uint32_t, Step::Kind, std::uint32_t, decltype(KeyOf({}))>;
    for (;;) {
        std::map<Key, Batch> batches;
        for (TBaseMsgSource* source : sources) {
            const std::optional<Step> step = source->TakeNextStep();
            if (!step) continue;
            const Key key(source->folder_->FolderNumber(), step->kind,
                          step->target ? step->target->FolderNumber() : 0, KeyOf(step->values));
            batches.try_emplace(key, *step).first->second.Add(*source);
        }
        if (batches.empty()) return;
        for (auto& [key, batch] : batches) batch.Run();
    }
}

}
