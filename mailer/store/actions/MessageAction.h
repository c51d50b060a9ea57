#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "core/tasks/MailAction.h"
#include "store/actions/ActionResult.h"
#include "store/actions/FolderTurn.h"
#include "store/folders/FolderHandle.h"

namespace mailer {

class TMailMessageAction;

// The part of an action's work that continues elsewhere, usually as a command to a server. Safe from any
// thread. Destroying it without an answer counts as an empty answer.
class PendingAnswer {
public:
    ~PendingAnswer() { Deliver({}); }
    // Adds to the action's result. Only the first call counts, and none after the action was cancelled.
    // Messages that no answer mentions have failed.
    void Deliver(ActionResult answer);

private:
    friend class TMailMessageAction;
    explicit PendingAnswer(std::shared_ptr<TMailMessageAction> action) : action_(std::move(action)) {}

    std::mutex mutex_; // Guards action_.
    std::shared_ptr<TMailMessageAction> action_;
};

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

    // Runs the action on the calling thread, after earlier actions on its folders, and waits for its end. Not
    // for the main thread, nor for a thread that must itself answer an earlier action.
    const ActionResult& ExecuteAndWait(std::stop_token stop = {});
    // Valid once the action has ended.
    const ActionResult& Result() const { return result_; }

    // TSmallTask
    void OnQueued() final;
    void Execute() final;
    bool Cancel() final;
    bool IsFinished() const final;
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
    // Handles one group and lists its messages in `result`, or leaves them to an AwaitAnswer. After an error,
    // `result` is discarded and each message is tried alone, unless the error concerns the whole folder. So
    // return an error only if trying again is safe.
    virtual Status Process(std::span<const MessageNumber> numbers, ActionResult& result) = 0;
    // Called once with the final result, after the folder's next action may have started, on the thread that
    // completed the action.
    virtual void Finish(const ActionResult&) {}

    // For Process: the action ends only after this answer has arrived.
    std::shared_ptr<PendingAnswer> AwaitAnswer();
    // Lets the folder's next action start without waiting for the answers. For actions whose commands go into
    // a queue that keeps their order.
    void ReleaseTurnEarly() { holdsTurnForAnswers_ = false; }

    bool MustStop() const;
    std::stop_token StopToken() const { return stop_.get_token(); }
    // Shows the job's title and current step in the progress window.
    void Announce(const std::string& title, const std::string& step) const;

private:
    friend class PendingAnswer;
    using TAbstractMailAction::AddCmdTask; // Message actions wait for servers through AwaitAnswer.
    void ProcessAll();
    bool TryGroup(std::span<const MessageNumber> group);
    void Merge(ActionResult part);
    void EndOneStep();
    void End(bool cancelled);
    void SortNumbers();

    const std::string name_;
    const Ref<FolderHandle> folder_;
    std::vector<MessageNumber> numbers_;
    std::stop_source stop_;
    bool holdsTurnForAnswers_ = true;

    mutable std::mutex mutex_; // Guards everything below.
    std::condition_variable_any endedChanged_;
    FolderTurn turn_;
    ActionResult result_;
    std::vector<bool> listed_; // For each of numbers_: whether result_ has it.
    int openSteps_ = 1;        // Execute itself and the answers it waits for.
    bool closed_ = false;      // result_ is final.
    bool ended_ = false;       // Finish has returned.
};

}
