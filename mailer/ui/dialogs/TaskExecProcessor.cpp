#include "ui/dialogs/TaskExecProcessor.h"

#include <algorithm>
#include <mutex>

namespace mailer {

namespace {

// Turns the progress within each folder into the progress of the whole job.
class WholeJobUpdater final : public TTaskUpdater {
public:
    explicit WholeJobUpdater(Ref<TTaskUpdater> window) : window_(std::move(window)) {}

    void Notify(Progress what, std::int64_t value) override {
        std::unique_lock lock(mutex_);
        if (what == Progress::FolderCount) folders_ = std::max<std::int64_t>(value, 1);
        if (what == Progress::FolderDone) foldersDone_ += value;
        if (what == Progress::FolderDone || what == Progress::Maximum) position_ = 0;
        if (what == Progress::Maximum) maximum_ = std::max<std::int64_t>(value, 1);
        if (what == Progress::Position) position_ = value;
        if (what == Progress::Advance) position_ += value;
        const std::int64_t total = folders_ * kStepsPerFolder;
        const std::int64_t done =
            foldersDone_ * kStepsPerFolder + std::min(position_, maximum_) * kStepsPerFolder / maximum_;
        if (std::exchange(shown_, done) == done) return;
        lock.unlock();
        window_->Notify(Progress::Maximum, total);
        window_->Notify(Progress::Position, done);
    }
    void NotifyText(Progress what, std::string_view text) override { window_->NotifyText(what, text); }
    bool CheckStop() override { return window_->CheckStop(); }

private:
    static constexpr std::int64_t kStepsPerFolder = 1000;

    const Ref<TTaskUpdater> window_;
    std::mutex mutex_; // Guards everything below.
    std::int64_t folders_ = 1, foldersDone_ = 0, maximum_ = 1, position_ = 0, shown_ = 0;
};

}

TTaskExecProcessor::TTaskExecProcessor(QWidget* owner)
    : form_(CreateProgressForm(owner, {}, {}, 0, TProgressForm::Cancel::Allowed)),
      updater_(MakeRef<WholeJobUpdater>(form_->Updater())) {
    form_->ShowLater(std::chrono::seconds(1));
}

void TTaskExecProcessor::Finish() const {
    if (form_) form_->Finish();
}

}
