#pragma once

#include <functional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "core/tasks/MailAction.h"
#include "store/actions/ActionResult.h"
#include "store/actions/FolderTurn.h"
#include "store/folders/FolderHandle.h"

namespace mailer {

// A named change to messages of one folder, such as "flag" or "copy". One thread fills it in; then it runs
// once, on the task executor or through ExecuteAndWait. Actions on one folder run in the order of their
// requests.
class TMailMessageAction : public TAbstractMailAction {
public:
    TMailMessageAction(std::string name, Ref<FolderHandle> folder)
        : name_(std::move(name)), folder_(std::move(folder)) {}

    const std::string& Name() const { return name_; }
    const Ref<FolderHandle>& Folder() const { return folder_; }
    // Returns the numbers of all folders that it changes.
    std::vector<std::uint32_t> FolderNumbers() const;

    void AddMessages(std::span<const MessageNumber> numbers) {
        numbers_.insert(numbers_.end(), numbers.begin(), numbers.end());
    }
    std::size_t MessageCount() const { return numbers_.size(); }

    // The parameters of "flag" and the "set." actions, for every kind of folder.
    MessageValues values;
    // Whether those actions refuse messages that have been deleted or moved away.
    bool refusesDeleted = false;
    // Set this only to carry out a wish to send. Otherwise the action never queues a message of an Outbox;
    // see store/outbox/Outgoing.h.
    bool mayQueue = false;

    // Asks the user before something that cannot be taken back, on the action's thread. Set it for what the
    // user does. Without it, the user cannot be asked, and the answer is no.
    std::function<bool(const std::string& question)> askUser;

    // Runs the action on the calling thread, after earlier actions on its folders. Not for the main thread.
    const ActionResult& ExecuteAndWait(std::stop_token stop = {});
    // Valid once the action has ended.
    const ActionResult& Result() const { return result_; }

    // TSmallTask
    void OnQueued() final;
    void Execute() final;
    bool Cancel() final;
    void OnRunEnded() final;

protected:
    // The second folder of a copy or move; null if there is none.
    virtual FolderHandle* OtherFolder() const { return nullptr; }
    // Messages in one group share the syncs of the message base. A stop takes effect between groups.
    virtual std::size_t GroupSize() const { return 1000; }

    // An action that brings its own messages, rather than naming stored ones, numbers them here.
    virtual void CountOwnMessages(std::vector<MessageNumber>&) const {}

    // Called once before the first group. An error ends the action.
    virtual Status Prepare() { return {}; }
    // Handles one group and lists its messages in `result`. After an error, `result` is discarded and each
    // message is tried alone, unless the error concerns the whole folder. So return an error only if trying
    // again is safe.
    virtual Status Process(std::span<const MessageNumber> numbers, ActionResult& result) = 0;
    // Called once with the final result, after the folder's next action may have started.
    virtual void Finish(const ActionResult&) {}

    bool MustStop() const;
    // Lets the later actions on its folders run before this one has ended. For long waits.
    void LetOthersPass() { turn_.Release(); }
    std::stop_token StopToken() const { return stop_.get_token(); }
    // Shows the job's title and current step in the progress window.
    void Announce(const std::string& title, const std::string& step) const;

private:
    void ProcessAll();
    bool TryGroup(std::span<const MessageNumber> group);
    void Merge(ActionResult part);
    void End(bool cancelled);
    void SortNumbers();

    const std::string name_;
    const Ref<FolderHandle> folder_;
    std::vector<MessageNumber> numbers_;
    std::stop_source stop_;
    FolderTurn turn_;
    ActionResult result_;
    std::vector<bool> listed_; // For each of numbers_: whether result_ has it.
    bool ended_ = false;       // result_ is final.
};

}
