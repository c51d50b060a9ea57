#include "store/actions/MailActions.h"

#include "core/Texts.h"
#include "message/text/Url.h"
#include "store/actions/TextNames.h"

namespace mailer {

MailActions::MailActions(MailStore& store, TTagManager& tags, TaskExecutor& executor)
    : store_(store), executor_(executor) {
    const auto add = [&](std::string_view name, TagChange change) {
        const auto changeText = [&tags, change](std::string_view present, std::string_view given) {
            if (change == TagChange::RemoveAll) return std::string();
            TTagList list(tags, present);
            const TTagList other(tags, given);
            const bool changed = change == TagChange::Add ? list.Merge(other) : list.RemoveTags(other);
            return changed ? list.GetText() : std::string(present);
        };
        RegisterMailAction(name, ActionKind::kLocal,
                           [changeText](std::string_view asked, const Ref<FolderHandle>& folder) -> Action {
                               auto action = std::make_shared<ChangeTagsAction>(std::string(asked), folder);
                               action->changeText = changeText;
                               return action;
                           });
    };
    add(ActionName::kAddTags, TagChange::Add);
    add(ActionName::kClearTags, TagChange::Remove);
    add(ActionName::kClearAllTags, TagChange::RemoveAll);
}

Result<MailActions::Action> MailActions::CreateMsgDeleteAction(TMailFolder& folder,
                                                               std::span<const MessageNumber> numbers,
                                                               DeleteHow how, bool evenParked) {
    const bool markRead = !folder.Account().Get(AccountProperty::KeepDeletedUnread);
    const DeleteTarget target = how == DeleteHow::MarkOnly ? DeleteTarget()
                                : how == DeleteHow::ToTrash
                                    ? folder.Tree().TrashTarget()
                                    : folder.GetDeleteTarget(how == DeleteHow::Alternative);
    Action action;
    if (target.mode == DeleteMode::MarkOnly || target.folder == &folder)
        action = SetValues(folder, numbers,
                           {.setFlags = MessageFlag::Deleted | (markRead ? MessageFlag::Read : 0),
                            .clearFlags = evenParked ? MessageFlag::Parked : 0});
    else if (target.folder)
        action = CreateMsgCopyAction(folder, *target.folder, numbers,
                                     {.move = true, .force = true, .unpark = true, .markRead = markRead});
    else
        return Error(ErrorKind::NotFound, FormatText(NamedText::NoDeletionFolder, folder.GetDisplayPath()));
    if (!action)
        return Error(ErrorKind::Invalid, FormatText(NamedText::ActionNotAvailable, folder.GetDisplayPath()));
    return action;
}

std::optional<StoreAction::Origin> MailActions::FindOrigin(std::string_view link) const {
    const auto url = ParseURL(link);
    const auto* source = dynamic_cast<const TURLMsgID*>(url.get());
    if (!source) return std::nullopt;
    const std::uint32_t flags = EqualNoCase(source->action, "reply")     ? MessageFlag::Replied
                                : EqualNoCase(source->action, "forward") ? MessageFlag::Forwarded
                                                                         : 0;
    const TMailFolder* folder = store_.FindFolder(source->folder);
    if (flags == 0 || !folder) return std::nullopt;
    const auto message = folder->Handle()->OpenBase()->FindMessage(source->messageId, source->number);
    if (!message || !*message) return std::nullopt;
    return StoreAction::Origin{folder->Handle(), (*message)->record.number, flags};
}

std::shared_ptr<TaskRun> MailActions::Run(Action action, Done done, Ref<TTaskUpdater> updater) const {
    std::function<void()> report;
    if (done) report = [action, done = std::move(done)] { done(action->Result()); };
    return executor_.Execute({std::move(action)}, std::move(updater), std::move(report));
}

void MailActions::Start(const Action& action) const {
    if (action) Run(action, ReportFailure);
}

}
