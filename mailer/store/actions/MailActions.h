#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "core/tasks/TaskExecutor.h"
#include "store/actions/StandardActions.h"
#include "store/config/Tags.h"
#include "store/folders/MailStore.h"
#include "store/tracking/MessageTracker.h"

namespace mailer {

// The way to change mail: the action registry of the running program, with the executor that runs the
// actions.
//
// Functions that take a TMailFolder are for the main thread. Run, and everything inherited from
// ActionRegistry, is safe from any thread.
class MailActions final : public ActionRegistry {
public:
    using Done = std::function<void(const ActionResult&)>;

    MailActions(MailStore& store, TTagManager& tags, TaskExecutor& executor);

    using ActionRegistry::ChangeTags;
    using ActionRegistry::CreateMsgCopyAction;
    using ActionRegistry::SetValues;
    Action SetValues(TMailFolder& folder, std::span<const MessageNumber> numbers,
                     const MessageValues& values) {
        return SetValues(folder.Handle(), numbers, values);
    }
    Action ChangeTags(TMailFolder& folder, std::span<const MessageNumber> numbers, TagChange change,
                      std::string_view tags = {}) {
        return ChangeTags(folder.Handle(), numbers, change, tags);
    }
    Action CreateMsgCopyAction(TMailFolder& source, TMailFolder& target,
                               std::span<const MessageNumber> numbers, const CopyOptions& options) {
        return CreateMsgCopyAction(source.Handle(), target.Handle(), numbers, options);
    }

    // Undoes or finishes the moves that a crash has interrupted. Call it once, when the actions of all kinds
    // of folders are registered and nothing else is changing mail yet.
    void SettleInterruptedMoves();

    enum class DeleteHow { AsSet, Alternative, ToTrash, MarkOnly };
    // Fails if deleted messages should go to a folder that does not exist. With `evenParked`, parked
    // messages are deleted in every mode; one that cannot be deleted stays parked.
    Result<Action> CreateMsgDeleteAction(TMailFolder& folder, std::span<const MessageNumber> numbers,
                                         DeleteHow how = DeleteHow::AsSet, bool evenParked = false);

    // Makes StoreAction::origin from a "msgid:" link with the action "reply" or "forward". Returns nothing
    // for any other link. Main thread.
    std::optional<StoreAction::Origin> FindOrigin(std::string_view link) const;

    // Starts the action and returns. `done` gets the result on the main thread.
    std::shared_ptr<TaskRun> Run(Action action, Done done = {}, Ref<TTaskUpdater> updater = {}) const;
    void Start(const Action& action) const override;
    std::shared_ptr<TaskRun> ChangeTracked(TrackedMessage message, MessageValues values, ChangeDone done = {},
                                           bool isByReply = false) const override;
    TaskExecutor& Executor() { return executor_; }

    // Returns the folder whose messages are in this data file, or null. Main thread.
    Ref<FolderHandle> FindByBase(const std::filesystem::path& baseFile) const;

private:
    MailStore& store_;
    TaskExecutor& executor_;
    MoveJournal moveJournal_;
    MessageTracker tracker_;
};

}
