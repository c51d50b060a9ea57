/*
 * Reads a set of stored messages and hands them to a callback, either at once or as a task with
 * progress. VisitMessages chooses by the number of messages; in both cases Visit::Execute does the
 * reading, so the order and the skipping of missing messages are the same. `done` runs after the
 * last visit and learns whether the end was reached.
 */
#include "msglist/list/VisitMessages.h"

#include <QPointer>
#include <QWidget>
#include <optional>

#include "core/Texts.h"
#include "core/tasks/TaskExecutor.h"
#include "msglist/list/TextNames.h"
#include "store/folders/MailStore.h"
#include "ui/base/Counts.h"
#include "ui/dialogs/TaskExecProcessor.h"
#include "ui/shell/Services.h"

namespace mailer::msglist {
namespace {

// The main thread reads no more messages than this by itself.
constexpr std::size_t kFewMessages = 100;

class Visit final : public TSmallTask {
public:
    Visit(const MailStore& store, std::vector<MessageId> messages,
          std::function<void(MessageId, const TMailMessage&)> visit)
        : store_(store), messages_(std::move(messages)), visit_(std::move(visit)) {}

    bool IsComplete() const { return isComplete_; }

    void Execute() override {
        constexpr std::size_t kReportInterval = 100;
        if (GetUpdater()) {
            const std::string count = MessageCountText(std::ssize(messages_)).toStdString();
            GetUpdater()->NotifyText(Progress::Text, FormatText(NamedText::ListReadingMessages, count));
            GetUpdater()->Notify(Progress::Maximum, std::ssize(messages_));
        }
        std::optional<FolderBase> base;
        // One base stays open while consecutive messages share a folder, so ids grouped by folder
        // cost fewer openings: folders 3, 3, 5 open two bases, but 3, 5, 3 open three.
        for (std::size_t i = 0; i < messages_.size(); ++i) {
            const MessageId id = messages_[i];
            // With 250 messages this runs at 0, 100 and 200, so up to 99 more messages may be
            // visited after a cancel.
            if (i % kReportInterval == 0) {
                if (ShouldStop()) return;
                if (GetUpdater()) GetUpdater()->Notify(Progress::Position, static_cast<std::int64_t>(i));
            }
            if (!base || base->folder->FolderNumber() != id.folder) {
                const Ref<FolderHandle> folder = store_.FindHandle(id.folder);
                if (!folder) continue;
                base.emplace(folder->OpenBase());
            }
            if (const auto message = (*base)->GetMessage(id.number)) visit_(id, **message);
        }
        // Missing folders and messages do not prevent this; only a cancel does.
        isComplete_ = true;
    }

private:
    const MailStore& store_;
    const std::vector<MessageId> messages_;
    const std::function<void(MessageId, const TMailMessage&)> visit_;
    bool isComplete_ = false;
};

}

void VisitMessages(Services& services, QWidget& owner, std::vector<MessageId> messages,
                   std::function<void(MessageId, const TMailMessage&)> visit,
                   std::function<void(bool isComplete)> done) {
    // Must be computed before `messages` is moved. 100 messages are still read directly, 101 go to
    // the executor.
    const bool isShort = messages.size() <= kFewMessages;
    const auto task = std::make_shared<Visit>(services.store, std::move(messages), std::move(visit));
    if (isShort) {
        task->Execute();
        return done(true);
    }
    const TTaskExecProcessor progress(&owner);
    // The callback shares ownership of the task to read its result. Nothing here stops the task
    // when `owner` is deleted, so `visit` must not rely on `owner`.
    services.executor.Execute({task}, progress.Updater(),
                              [task, progress, alive = QPointer(&owner), done = std::move(done)] {
                                  progress.Finish();
                                  if (alive) done(task->IsComplete());
                              });
}

}
