#include "store/actions/MailActions.h"

#include <algorithm>

#include "core/Texts.h"

namespace mailer {

namespace {

constexpr int kLocal = 0, kImap = 1;

template <class Task>
class FunctionTask final : public TSmallTask {
public:
    explicit FunctionTask(Task task) : task_(std::move(task)) {}
    void Execute() override { task_(); }

private:
    Task task_;
};

}

MailActions::MailActions(MailStore& store, TTagManager& tags, TaskExecutor& executor)
    : store_(store), tags_(tags), executor_(executor) {
    const auto setValues = [](std::string_view name, TMailFolder& folder) -> Action {
        return std::make_shared<SetValuesAction>(std::string(name), folder.Handle());
    };
    for (const char* name : {"flag", "set.Priority", "set.Color", "set.Charset", "set.Memo", "set.Tags"})
        RegisterMailAction(name, kLocal, setValues);
    const auto changeTags = [](std::string_view name, TMailFolder& folder) -> Action {
        return std::make_shared<ChangeTagsAction>(std::string(name), folder.Handle());
    };
    for (const char* name : {"set.Tags.add", "set.Tags.clear", "set.Tags.clear.all"})
        RegisterMailAction(name, kLocal, changeTags);
    RegisterMailAction(
        "delete.from.server", kLocal, [](std::string_view name, TMailFolder& folder) -> Action {
            return std::make_shared<DeleteFromServerAction>(std::string(name), folder.Handle());
        });
    // Whatever opens a message is registered as "load" by the rooms that show and write mail.
    RegisterMailActionAliases(
        "load", {"reply", "reply.all", "reply.no-quote", "reply.all.no-quote", "reply.sender",
                 "reply.selection", "reply.all.selection", "reply.link", "edit", "forward.text", "redirect",
                 "edit.as.new", "reply.quick", "reply.quick.send"});
    RegisterCopyKind({0,
                      [](const TMailFolder& source, const TMailFolder& target) {
                          return source.HasMessageBase() && target.HasMessageBase();
                      },
                      [](TMailFolder& source, TMailFolder& target, const CopyOptions& options) -> Action {
                          auto action = std::make_shared<TMsgCopyAction>(source.Handle(), target.Handle());
                          action->options = options;
                          return action;
                      }});
    store_.SetActions(this);
}

void MailActions::RegisterMailAction(std::string_view name, int kind, Factory factory) {
    registry_[std::string(name)].push_back({kind, factory});
    const auto aliases = aliases_.find(name);
    if (aliases == aliases_.end()) return;
    for (const std::string& alias : aliases->second) RegisterMailAction(alias, kind, factory);
}

void MailActions::RegisterMailActionAliases(std::string_view name, const std::vector<std::string>& aliases) {
    auto& known = aliases_[std::string(name)];
    for (const std::string& alias : aliases)
        if (std::none_of(known.begin(), known.end(),
                         [&](const std::string& other) { return EqualNoCase(other, alias); }))
            known.push_back(alias);
}

void MailActions::RegisterCopyKind(CopyKind kind) {
    const auto place = std::find_if(copyKinds_.begin(), copyKinds_.end(),
                                    [&](const CopyKind& other) { return other.priority < kind.priority; });
    copyKinds_.insert(place, std::move(kind));
}

MailActions::Action MailActions::CreateMessageAction(std::string_view name, TMailFolder& folder) {
    const auto found = registry_.find(name);
    if (found == registry_.end()) return nullptr;
    const auto make = [&](int kind) -> Action {
        for (const Registration& registration : found->second)
            if (registration.kind == kind) return registration.factory(name, folder);
        return nullptr;
    };
    Action action = make(folder.GetActionKind());
    return action || folder.GetActionKind() != kImap ? action : make(kLocal);
}

std::vector<MailActions::Action> MailActions::CreateFolderActionsForMessages(
    std::string_view name, std::span<const MessageRef> messages) {
    std::vector<std::uint32_t> order;
    std::map<std::uint32_t, std::vector<MessageNumber>> byFolder;
    for (const MessageRef& message : messages) {
        auto& numbers = byFolder[message.folder];
        if (numbers.empty()) order.push_back(message.folder);
        numbers.push_back(message.number);
    }
    std::vector<Action> actions;
    for (const std::uint32_t number : order) {
        TMailFolder* folder = store_.FindFolderByNumber(number);
        Action action = folder ? CreateMessageAction(name, *folder) : nullptr;
        if (!action) continue;
        action->AddMessages(byFolder[number]);
        actions.push_back(std::move(action));
    }
    return actions;
}

MailActions::Action MailActions::SetValues(TMailFolder& folder, std::span<const MessageNumber> numbers,
                                           const MessageValues& values) {
    const Action action = CreateMessageAction("flag", folder);
    const auto typed = std::dynamic_pointer_cast<SetValuesAction>(action);
    if (!typed) return nullptr;
    typed->values = values;
    typed->AddMessages(numbers);
    return action;
}

MailActions::Action MailActions::ChangeTags(TMailFolder& folder, std::span<const MessageNumber> numbers,
                                            TagChange change, std::string_view tags) {
    constexpr const char* kNames[] = {"set.Tags.add", "set.Tags.clear", "set.Tags.clear.all"};
    const Action action = CreateMessageAction(kNames[static_cast<int>(change)], folder);
    const auto typed = std::dynamic_pointer_cast<ChangeTagsAction>(action);
    if (!typed) return nullptr;
    typed->changeText = [&manager = tags_, change, tags = std::string(tags)](std::string_view old) {
        if (change == TagChange::RemoveAll) return std::string();
        TTagList list(manager, old);
        const TTagList given(manager, tags);
        const bool changed = change == TagChange::Add ? list.Merge(given) : list.RemoveTags(given);
        return changed ? list.GetText() : std::string(old);
    };
    typed->AddMessages(numbers);
    return action;
}

MailActions::Action MailActions::CreateMsgCopyAction(TMailFolder& source, TMailFolder& target,
                                                     std::span<const MessageNumber> numbers,
                                                     const CopyOptions& options) {
    for (const CopyKind& kind : copyKinds_) {
        if (!kind.accepts(source, target)) continue;
        Action action = kind.make(source, target, options);
        if (action) action->AddMessages(numbers);
        return action;
    }
    return nullptr;
}

Result<MailActions::Action> MailActions::CreateMsgDeleteAction(TMailFolder& folder,
                                                               std::span<const MessageNumber> numbers,
                                                               DeleteHow how) {
    const bool markRead = !folder.Account().Get(AccountProperty::KeepDeletedUnread);
    DeleteTarget target = folder.GetDeleteTarget(how == DeleteHow::Alternative);
    if (how == DeleteHow::MarkOnly) target = {DeleteMode::MarkOnly, nullptr};
    if (how == DeleteHow::ToTrash) target = folder.Tree().TrashTarget();
    if (target.mode == DeleteMode::MarkOnly || target.folder == &folder) {
        MessageValues values;
        values.setFlags = MessageFlag::Deleted | (markRead ? MessageFlag::Read : 0);
        Action action = SetValues(folder, numbers, values);
        if (!action)
            return Error(ErrorKind::Invalid, "Messages can't be deleted in " + folder.GetDisplayPath());
        return action;
    }
    if (!target.folder)
        return Error(ErrorKind::NotFound,
                     "There is no destination folder for deletion messages from\n" + folder.GetDisplayPath());
    CopyOptions options;
    options.move = true;
    options.force = true; // who moves a parked message means it
    options.markRead = markRead;
    options.unpark = true;
    Action action = CreateMsgCopyAction(folder, *target.folder, numbers, options);
    if (!action)
        return Error(ErrorKind::Invalid, "Messages can't be moved to " + target.folder->GetDisplayPath());
    return action;
}

std::shared_ptr<TaskRun> MailActions::Run(Action action, Done done, Ref<TTaskUpdater> updater) {
    return executor_.Execute({action}, std::move(updater), [action, done = std::move(done)] {
        if (done) done(action->Result());
    });
}

std::shared_ptr<TaskRun> MailActions::Run(std::shared_ptr<StoreAction> action, Done done) {
    return executor_.Execute({action}, {}, [action, done = std::move(done)] {
        if (done) done(action->Result());
    });
}

std::shared_ptr<TSmallTask> MailActions::Create(std::string_view name, TMailFolder& folder) {
    return CreateMessageAction(name, folder);
}

bool MailActions::Flag(TMailFolder& folder, std::vector<MessageNumber> numbers, std::uint32_t set,
                       std::uint32_t clear) {
    MessageValues values;
    values.setFlags = set;
    values.clearFlags = clear;
    const Action action = SetValues(folder, numbers, values);
    if (action) Run(action);
    return action != nullptr;
}

bool MailActions::Delete(TMailFolder& folder, std::vector<MessageNumber> numbers, bool alternative) {
    const auto action =
        CreateMsgDeleteAction(folder, numbers, alternative ? DeleteHow::Alternative : DeleteHow::AsSet);
    if (action) Run(*action);
    return static_cast<bool>(action);
}

bool MailActions::Scan(TMailFolder& folder) {
    if (!folder.HasMessageBase()) return false;
    auto recount = [handle = folder.Handle()] { (void)static_cast<bool>(handle->Recount()); };
    executor_.Execute({std::make_shared<FunctionTask<decltype(recount)>>(std::move(recount))});
    return true;
}

}
