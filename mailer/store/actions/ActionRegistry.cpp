#include "store/actions/ActionRegistry.h"

#include <algorithm>
#include <typeinfo>

#include "core/Log.h"
#include "core/Texts.h"
#include "store/actions/StandardActions.h"
#include "store/actions/TextNames.h"
#include "store/msgbase/MessageTexts.h"

namespace mailer {

namespace {

using Action = ActionRegistry::Action;

class RefusingAction final : public TMailMessageAction {
public:
    RefusingAction(Ref<FolderHandle> folder, std::string reason)
        : TMailMessageAction(std::string(ActionName::kCopy), std::move(folder)), reason_(std::move(reason)) {}

protected:
    Status Process(std::span<const MessageNumber> numbers, ActionResult& result) override {
        for (const MessageNumber number : numbers) result.refused.push_back({number, reason_});
        return {};
    }

private:
    const std::string reason_;
};

// Runs several actions of one folder in turn. A message is done if all of them did it.
class ActionSequence final : public TMailMessageAction {
public:
    explicit ActionSequence(std::vector<Action> steps)
        : TMailMessageAction(steps.front()->Name(), steps.front()->Folder()), steps_(std::move(steps)) {}

protected:
    std::size_t GroupSize() const override { return SIZE_MAX; }
    Status Process(std::span<const MessageNumber> numbers, ActionResult& result) override {
        result.done.assign(numbers.begin(), numbers.end());
        for (const Action& step : steps_) {
            step->AddMessages(result.done);
            step->refusesDeleted = refusesDeleted;
            step->SetUpdater(GetUpdater());
            step->mayQueue = mayQueue;
            const ActionResult& part = step->ExecuteAndWait(StopToken());
            result.done = part.done;
            result.refused.insert(result.refused.end(), part.refused.begin(), part.refused.end());
            result.failed.insert(result.failed.end(), part.failed.begin(), part.failed.end());
            result.stopped |= part.stopped;
            if (!result.whole) result.whole = part.whole;
        }
        return {};
    }

private:
    const std::vector<Action> steps_;
};

// Splits the values among the actions that set them. "flag" comes last, because it may delete the message.
std::vector<std::pair<std::string_view, MessageValues>> SplitByAction(MessageValues rest) {
    std::vector<std::pair<std::string_view, MessageValues>> parts;
    const auto take = [&](std::string_view name, auto member) {
        if (!(rest.*member)) return;
        parts.emplace_back(name, MessageValues()).second.*member = std::exchange(rest.*member, std::nullopt);
    };
    take(ActionName::kSetPriority, &MessageValues::priority);
    take(ActionName::kSetColor, &MessageValues::colour);
    take(ActionName::kSetCharset, &MessageValues::charset);
    take(ActionName::kSetMemo, &MessageValues::memo);
    take(ActionName::kSetTags, &MessageValues::tags);
    take(ActionName::kSetParent, &MessageValues::parent);
    take(ActionName::kSetRecipients, &MessageValues::recipients);
    if (parts.empty() || rest != MessageValues()) parts.emplace_back(ActionName::kFlag, std::move(rest));
    return parts;
}

}

ActionRegistry::ActionRegistry() {
    using namespace ActionName;
    const auto setValues = [this](std::string_view name, const Ref<FolderHandle>& folder) -> Action {
        if (!folder->HasBase()) return nullptr;
        auto action = std::make_shared<SetValuesAction>(std::string(name), folder);
        const std::shared_lock lock(mutex_);
        action->onReplied = repliedHandler_;
        return action;
    };
    for (const auto name :
         {kFlag, kSetPriority, kSetColor, kSetCharset, kSetMemo, kSetTags, kSetParent, kSetRecipients})
        RegisterMailAction(name, ActionKind::kLocal, setValues);
    RegisterMailAction(kStore, ActionKind::kLocal,
                       [this](std::string_view, const Ref<FolderHandle>& folder) -> Action {
                           return folder->HasBase() ? std::make_shared<StoreAction>(folder, *this) : nullptr;
                       });
    RegisterMailAction(kDeleteFromServer, ActionKind::kLocal,
                       [](std::string_view name, const Ref<FolderHandle>& folder) -> Action {
                           return std::make_shared<DeleteFromServerAction>(std::string(name), folder);
                       });
    RegisterCopyKind(
        {.accepts = [](const FolderHandle& source,
                       const FolderHandle& target) { return source.HasBase() && target.HasBase(); },
         .make = [this](const Ref<FolderHandle>& source, const Ref<FolderHandle>& target,
                        const CopyOptions& options) -> Action {
             auto action = std::make_shared<TMsgCopyAction>(source, target, *this);
             action->options = options;
             return action;
         }});
}

const ActionRegistry& ActionRegistry::Local() {
    static const ActionRegistry local;
    return local;
}

void ActionRegistry::RegisterMailAction(std::string_view name, int kind, Factory factory) {
    const std::lock_guard lock(mutex_);
    registry_[std::string(name)].push_back({kind, std::move(factory)});
}

void ActionRegistry::RegisterCopyKind(CopyKind kind) {
    const std::lock_guard lock(mutex_);
    const auto place = std::ranges::find_if(
        copyKinds_, [&](const CopyKind& other) { return other.priority < kind.priority; });
    copyKinds_.insert(place, std::move(kind));
}

void ActionRegistry::SetRepliedHandler(RepliedHandler handler) {
    const std::lock_guard lock(mutex_);
    repliedHandler_ = std::move(handler);
}

ActionRegistry::RepliedHandler ActionRegistry::GetRepliedHandler() const {
    const std::shared_lock lock(mutex_);
    return repliedHandler_;
}

Action ActionRegistry::CreateMessageAction(std::string_view name, const Ref<FolderHandle>& folder) const {
    const auto find = [&](int kind) -> Factory {
        const std::shared_lock lock(mutex_);
        const auto found = registry_.find(name);
        if (found == registry_.end()) return nullptr;
        const auto first = std::ranges::find(found->second, kind, &Registration::kind);
        return first == found->second.end() ? nullptr : first->factory;
    };
    Factory factory = find(folder->GetActionKind());
    if (!factory && folder->GetActionKind() == ActionKind::kImap) factory = find(ActionKind::kLocal);
    return factory ? factory(name, folder) : nullptr;
}

Action ActionRegistry::SetValues(const Ref<FolderHandle>& folder, std::span<const MessageNumber> numbers,
                                 const MessageValues& values) const {
    std::vector<Action> steps;
    for (auto& [name, part] : SplitByAction(values)) {
        steps.push_back(CreateMessageAction(name, folder));
        if (!steps.back()) return nullptr;
        steps.back()->values = std::move(part);
    }
    // The local action sets any values in one write.
    const bool allLocal = std::ranges::all_of(steps, [](const Action& step) {
        const TMailMessageAction& action = *step;
        return typeid(action) == typeid(SetValuesAction);
    });
    const Action action =
        allLocal || steps.size() == 1 ? steps.back() : std::make_shared<ActionSequence>(steps);
    action->values = values;
    action->AddMessages(numbers);
    return action;
}

Action ActionRegistry::Release(const Ref<FolderHandle>& outbox,
                               std::span<const MessageNumber> numbers) const {
    const Action action =
        SetValues(outbox, numbers,
                  {.clearFlags = MessageFlag::Parked,
                   .clearExtendedFlags = ExtendedFlag::AwaitsFiling | ExtendedFlag::WasSent});
    if (action) action->mayQueue = true;
    return action;
}

Action ActionRegistry::SetParentMessage(const Ref<FolderHandle>& folder,
                                        std::span<const MessageNumber> numbers,
                                        const TMailMessage* parent) const {
    MessageValues::Parent link;
    if (parent) {
        link.messageId = parent->Get(MessageField::MessageId);
        link.references = UnpackText(parent->Get(MessageField::References));
        if (const std::string_view above = parent->Get(MessageField::InReplyTo);
            link.references.empty() && !above.empty())
            link.references = std::string(above) + "\r\n";
        if (!link.messageId.empty()) link.references += link.messageId + "\r\n";
    }
    return SetValues(folder, numbers, {.parent = std::move(link)});
}

Action ActionRegistry::ChangeTags(const Ref<FolderHandle>& folder, std::span<const MessageNumber> numbers,
                                  TagChange change, std::string_view tags) const {
    const std::string_view name = change == TagChange::Add      ? ActionName::kAddTags
                                  : change == TagChange::Remove ? ActionName::kClearTags
                                                                : ActionName::kClearAllTags;
    const Action action = CreateMessageAction(name, folder);
    if (!action) return nullptr;
    action->values.tags = tags;
    action->AddMessages(numbers);
    return action;
}

Action ActionRegistry::CreateMsgCopyAction(const Ref<FolderHandle>& source, const Ref<FolderHandle>& target,
                                           std::span<const MessageNumber> numbers,
                                           const CopyOptions& options) const {
    std::shared_lock lock(mutex_);
    const std::vector<CopyKind> kinds = copyKinds_;
    lock.unlock();
    const auto kind =
        std::ranges::find_if(kinds, [&](const CopyKind& k) { return k.accepts(*source, *target); });
    if (kind == kinds.end()) return nullptr;
    const Action action =
        copyToOutboxProhibited_ && target->IsOutbox()
            ? std::make_shared<RefusingAction>(source, GetLng(NamedText::CopyToOutboxRefused))
            : kind->make(source, target, options);
    if (action) action->AddMessages(numbers);
    return action;
}

std::shared_ptr<StoreAction> ActionRegistry::CreateStoreAction(const Ref<FolderHandle>& folder) const {
    return std::dynamic_pointer_cast<StoreAction>(CreateMessageAction(ActionName::kStore, folder));
}

void ActionRegistry::Start(const Action& action) const {
    if (action) ReportFailure(action->ExecuteAndWait());
}

std::shared_ptr<TaskRun> ActionRegistry::ChangeTracked(TrackedMessage message, MessageValues values,
                                                       ChangeDone done, bool isByReply) const {
    const Status outcome = ChangeTrackedAndWait(message, values, isByReply, {});
    if (done) done(outcome);
    return nullptr;
}

Status ActionRegistry::ChangeTrackedAndWait(const TrackedMessage& message, const MessageValues& values,
                                            bool isByReply, std::stop_token stop) const {
    if (!tracker_) return Error(ErrorKind::NotFound, GetLng(NamedText::MessageIsGone));
    for (MessageRef last;;) {
        const auto found = tracker_->Find(message, stop);
        if (!found) return found.error();
        const Action action = SetValues(found->folder, {&found->message->record.number, 1}, values);
        if (!action)
            return Error(ErrorKind::Invalid,
                         FormatText(NamedText::ActionNotAvailable, found->folder->DisplayName()));
        action->refusesDeleted = true;
        if (auto* flagging = dynamic_cast<SetValuesAction*>(action.get())) flagging->isByReply = isByReply;
        const ActionResult& result = action->ExecuteAndWait(stop);
        if (result.AllDone()) return {};
        // An earlier request may have moved the message before this one had its turn.
        if (result.refused.empty() || found->Place() == last) return Error(result.FirstProblem());
        last = found->Place();
    }
}

void ActionRegistry::ReportFailure(const ActionResult& result) {
    if (result.whole || (!result.failed.empty() && !result.stopped)) TellUser(result.FirstProblem());
}

}
