#pragma once

#include <functional>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/Ascii.h"
#include "core/tasks/TaskExecutor.h"
#include "store/actions/StandardActions.h"
#include "store/config/Tags.h"
#include "store/folders/MailStore.h"

namespace mailer {

// A message of any folder.
struct MessageRef {
    std::uint32_t folder = 0; // its number for this run
    MessageNumber number = 0;
    auto operator<=>(const MessageRef&) const = default;
};

// How everything changes mail: named actions, chosen by the folder's kind, and typed functions over the
// names.
//
// Actions are made on the main thread and run by the executor; what they report arrives on the main thread
// too.
class MailActions final : public FolderActions {
public:
    using Action = std::shared_ptr<TMailMessageAction>;
    using Done = std::function<void(const ActionResult&)>;

    MailActions(MailStore& store, TTagManager& tags, TaskExecutor& executor);
    ~MailActions() override { store_.SetActions(nullptr); }

    // The registry. Names have any letter case; for one name and kind the first registration counts. A name's
    // aliases get whatever is registered for it afterwards.
    using Factory = std::function<Action(std::string_view name, TMailFolder&)>;
    void RegisterMailAction(std::string_view name, int kind, Factory factory);
    void RegisterMailActionAliases(std::string_view name, const std::vector<std::string>& aliases);
    // Copying between kinds of folders; the highest priority that accepts both wins.
    struct CopyKind {
        int priority = 0;
        std::function<bool(const TMailFolder& source, const TMailFolder& target)> accepts;
        std::function<Action(TMailFolder& source, TMailFolder& target, const CopyOptions&)> make;
    };
    void RegisterCopyKind(CopyKind kind);

    // Null when the folder's kind has no such action; IMAP folders use the local one then.
    Action CreateMessageAction(std::string_view name, TMailFolder& folder);
    // One action for each folder, in the order of the folders' first messages. Messages of folders that are
    // gone, or have no such action, are left out.
    std::vector<Action> CreateFolderActionsForMessages(std::string_view name,
                                                       std::span<const MessageRef> messages);

    // Typed, filled, and ready to run. Null when the folders can't do it.
    Action SetValues(TMailFolder& folder, std::span<const MessageNumber> numbers,
                     const MessageValues& values);
    Action CreateMsgCopyAction(TMailFolder& source, TMailFolder& target,
                               std::span<const MessageNumber> numbers, const CopyOptions& options);
    enum class DeleteHow { AsSet, Alternative, ToTrash, MarkOnly };
    // An error when deleted messages should go to a folder that isn't there.
    Result<Action> CreateMsgDeleteAction(TMailFolder& folder, std::span<const MessageNumber> numbers,
                                         DeleteHow how = DeleteHow::AsSet);
    enum class TagChange { Add, Remove, RemoveAll };
    Action ChangeTags(TMailFolder& folder, std::span<const MessageNumber> numbers, TagChange change,
                      std::string_view tags = {});

    // Begins to work and comes back; `done` gets the result on the main thread.
    std::shared_ptr<TaskRun> Run(Action action, Done done = {}, Ref<TTaskUpdater> updater = {});
    std::shared_ptr<TaskRun> Run(std::shared_ptr<StoreAction> action, Done done = {});
    TaskExecutor& Executor() { return executor_; }

    // FolderActions
    std::shared_ptr<TSmallTask> Create(std::string_view name, TMailFolder& folder) override;
    bool Flag(TMailFolder& folder, std::vector<MessageNumber> numbers, std::uint32_t set,
              std::uint32_t clear) override;
    bool Delete(TMailFolder& folder, std::vector<MessageNumber> numbers, bool alternative) override;
    bool Scan(TMailFolder& folder) override;

private:
    struct Registration {
        int kind;
        Factory factory;
    };

    MailStore& store_;
    TTagManager& tags_;
    TaskExecutor& executor_;
    std::map<std::string, std::vector<Registration>, LessNoCase> registry_;
    std::map<std::string, std::vector<std::string>, LessNoCase> aliases_;
    std::vector<CopyKind> copyKinds_;
};

}
