#pragma once

#include <QPointer>

#include "core/tasks/SmallTask.h"
#include "ui/dialogs/ProgressForm.h"

namespace mailer {

// The progress window of one run of folder jobs or message actions. It appears only if the run takes a while,
// and its Cancel button stops the run. Main thread; copies refer to the same window.
//
//     TTaskExecProcessor progress(owner);
//     jobs.Run(actions, [progress](const FolderJobResult&) { progress.Finish(); }, progress.Updater());
class TTaskExecProcessor {
public:
    explicit TTaskExecProcessor(QWidget* owner);

    // Over several folders, the bar shows the whole job and not just the present folder.
    const Ref<TTaskUpdater>& Updater() const { return updater_; }
    void Finish() const;

private:
    QPointer<TProgressForm> form_;
    Ref<TTaskUpdater> updater_;
};

}
