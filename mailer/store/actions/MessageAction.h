#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "core/tasks/MailAction.h"
#include "store/actions/ActionResult.h"
#include "store/folders/FolderHandle.h"

namespace mailer {

// A named change to messages of one folder: "flag", "copy", "set.Tags.add". It is filled on the main thread,
// run by the task executor, and read when the run has ended.
class TMailMessageAction : public TAbstractMailAction {
public:
    TMailMessageAction(std::string name, Ref<FolderHandle> folder)
        : name_(std::move(name)), folder_(std::move(folder)) {}

    const std::string& Name() const { return name_; }
    const Ref<FolderHandle>& Folder() const { return folder_; }

    void AddMessages(std::span<const MessageNumber> numbers) {
        numbers_.insert(numbers_.end(), numbers.begin(), numbers.end());
    }
    std::size_t MessageCount() const { return numbers_.size(); }

    // Complete when the run has ended.
    const ActionResult& Result() const { return result_; }

    void Execute() final;

protected:
    // Messages handed to the message base at once: they share its syncs, and the user's stop is heard in
    // between.
    virtual std::size_t GroupSize() const { return 1000; }

    // Changes one group and files every message of it under done, refused or failed. An error counts for the
    // whole group: each message is then tried alone, unless the folder itself can't be used.
    virtual Status Process(std::span<const MessageNumber> numbers, ActionResult& result) = 0;
    virtual Status Prepare() { return {}; }
    virtual void Finish(ActionResult&) {}

    bool MustStop() const { return ShouldStop() || folder_->GetRemovalToken().stop_requested(); }

private:
    const std::string name_;
    const Ref<FolderHandle> folder_;
    std::vector<MessageNumber> numbers_;
    ActionResult result_;
};

}
