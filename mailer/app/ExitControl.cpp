#include "app/ExitControl.h"

#include <QApplication>
#include <QDeadlineTimer>
#include <QEventLoop>
#include <QPointer>
#include <QScopedValueRollback>

#include "app/TaskFinisher.h"
#include "app/TextNames.h"
#include "app/commandline/CommandLineQueue.h"
#include "core/Log.h"
#include "imap/folders/ImapFolder.h"
#include "net/jobs/Resting.h"
#include "net/ui/MailService.h"
#include "store/actions/FolderJobs.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/ProgressForm.h"
#include "ui/shell/FeatureList.h"
#include "ui/shell/MainWindow.h"

namespace mailer {
namespace {

using namespace std::chrono_literals;

constexpr std::chrono::milliseconds kLastTasksPatience = 5s, kDialogRetry = 500ms, kShortWork = 1s;

// A lasting session that is only trying to reconnect would never finish.
bool IsWorking(const TMailConnectionCentreTask& job) {
    return !job.HasEnded() && !IsResting(job) && !(job.IsLasting() && !job.GetStatus().error.empty());
}

// The next start goes on with the rules for a message if the exit interrupts them while they wait for a
// program. If the wait was aborted before that, they would be over.
bool IsWaitOfRule(const TMailConnectionCentreTask& job) { return job.Kind() == "rule"; }

QPointer<TProgressForm> ShowProgress(Services& services, TextId text, TProgressForm::Cancel cancel) {
    TProgressForm* form = CreateProgressForm(&services.window.Widget(), Lng(text), Lng(text), 0, cancel);
    form->setWindowModality(Qt::ApplicationModal);
    form->ShowLater();
    return form;
}

// Every saved version of a message, and every sent one, leaves its text in the Outbox's file. But where the
// user's deletions only mark messages, they must remain to be undeleted. Asking for the target would create a
// missing Trash, as for a common folder with this name.
bool IsUsedOutbox(const TMailFolder& folder) {
    return folder.GetStandardFolder() == StandardFolder::Outbox && !folder.IsImap() &&
           folder.Handle()->GetDeletedCount() > 0 && folder.Tree().Trash() &&
           folder.GetDeleteTarget().mode != DeleteMode::MarkOnly;
}

}

ExitControl::ExitControl(Services& services, CommandLineQueue& commandLine, Handlers handlers)
    : services_(services),
      commandLine_(commandLine),
      handlers_(std::move(handlers)),
      offer_(services.interfaces.Provide<UserTasks>(*this)) {
    idleTimer_.setSingleShot(true);
    QObject::connect(&idleTimer_, &QTimer::timeout, [this] {
        if (when_ == When::Never || isAsking_ || isDecided_ || !ListTasks().isEmpty()) return;
        const auto* mail = services_.interfaces.Find<MailService>();
        if (when_ == When::IdleWithoutNewMail && mail && mail->ReceivedCount() > 0)
            return ExitWhen(When::Never);
        if (QApplication::activeModalWidget()) return idleTimer_.start(kDialogRetry);
        handlers_.closeWindow();
    });
}

void ExitControl::Add(std::string name, std::shared_ptr<TaskRun> run) {
    userTasks_ = RunningUserTasks();
    userTasks_.push_back({std::move(name), std::move(run)});
}

std::vector<ExitControl::UserTask> ExitControl::RunningUserTasks() const {
    std::vector<UserTask> running = userTasks_;
    std::erase_if(running, [](const UserTask& task) { return task.run->Finished(); });
    return running;
}

void ExitControl::ExitWhen(When when) {
    const When before = std::exchange(when_, when);
    if (auto* mail = services_.interfaces.Find<MailService>())
        mail->SuspendPeriodicChecks(when != When::Never);
    if (when == When::Never && before != When::Never) handlers_.stays();
    CheckIdle();
}

void ExitControl::CheckIdle() {
    if (when_ != When::Never) idleTimer_.start(0); // Runs after the jobs that were just queued.
}

QStringList ExitControl::ListTasks() const {
    QStringList tasks;
    for (const auto& job : services_.connections.Jobs())
        if (IsWorking(*job) && !(isStopping_ && IsWaitOfRule(*job)))
            tasks += QString::fromStdString(job->GetStatus().name);
    for (const auto& [name, run] : RunningUserTasks()) tasks += QString::fromStdString(name);
    if (commandLine_.IsBusy()) tasks += Lng(NamedText::ExitProcessingCommandLine);
    return tasks;
}

void ExitControl::StopTasks(DisconnectKind kind) {
    isStopping_ = true;
    commandLine_.Abort();
    for (const auto& [name, run] : RunningUserTasks()) run->Cancel();
    for (const auto& job : std::vector(services_.connections.Jobs()))
        if (IsWorking(*job) && !IsWaitOfRule(*job)) {
            // One that is still connecting has no step to finish.
            const bool hasBegun = job->State() == JobState::Transferring;
            services_.connections.Disconnect(*job, hasBegun ? kind : DisconnectKind::Abort);
        }
}

bool ExitControl::MayClose() {
    if (qApp->isSavingSession()) Force();
    if (isDecided_) return true;
    if (QWidget* dialog = QApplication::activeModalWidget()) {
        dialog->raise();
        dialog->activateWindow();
        return false;
    }
    if (isAsking_) return false;
    const QScopedValueRollback asking(isAsking_, true);
    isStopping_ = false;
    if (!AskAboutTasks()) return false;
    if (!AskFeatures()) return ExitWhen(When::Never), false;
    // Shows their notices, perhaps for hours, while other starts still get an answer.
    QCoreApplication::sendPostedEvents();
    if (isDecided_) return true;

    const bool wasIdle = ListTasks().isEmpty();
    ProcessFoldersOnExit(services_);
    // A command line that was accepted from another start is still carried out.
    handlers_.stopListening();
    QCoreApplication::sendPostedEvents();
    if (wasIdle) WaitForTasks();
    Force();
    return true;
}

void ExitControl::Force() {
    if (std::exchange(isDecided_, true)) return;
    commandLine_.Abort();
    SaveOpenWork();
}

void ExitControl::EndTasks() {
    StopTasks(DisconnectKind::Abort);
    WaitForTasks();
}

void ExitControl::SaveOpenWork() {
    try {
        services_.features.PrepareExit(false);
    } catch (const std::exception& exception) {
        LogError("MainForm", "ExitControl::SaveOpenWork", &exception);
        TellUser(exception.what());
    }
}

bool ExitControl::AskAboutTasks() {
    // Most changes of messages end before anybody could read a question.
    WaitUntil([this] { return RunningUserTasks().empty(); }, kShortWork);
    if (ListTasks().isEmpty()) return true;
    TTaskFinisher dialog(
        &services_.window.Widget(), [this] { return ListTasks(); },
        [this](bool gracefully) {
            StopTasks(gracefully ? DisconnectKind::AfterThisStep : DisconnectKind::Abort);
        });
    if (dialog.Run()) return true;
    ExitWhen(dialog.WantsLater() ? When::Idle : When::Never);
    return false;
}

bool ExitControl::AskFeatures() {
    try {
        return services_.features.PrepareExit(true);
    } catch (const std::exception& exception) {
        LogError("MainForm", "ExitControl::AskFeatures", &exception);
        Prompt question;
        question.text = FormatText(NamedText::ExitPreparationFailed, exception.what());
        question.buttons = Buttons::YesNo;
        question.icon = PromptIcon::Error;
        question.preset = Answer::No;
        return ShowConfirmation(&services_.window.Widget(), question) == Answer::Yes;
    }
}

void ExitControl::WaitUntil(const std::function<bool()>& condition, std::chrono::milliseconds patience) {
    if (condition()) return;
    const auto form = ShowProgress(services_, NamedText::ExitFinishing, TProgressForm::Cancel::NotOffered);
    QEventLoop loop;
    QTimer check;
    QObject::connect(&check, &QTimer::timeout, [&, deadline = QDeadlineTimer(patience)] {
        if (condition() || deadline.hasExpired()) loop.quit();
    });
    check.start(20ms);
    loop.exec();
    if (form) form->Finish();
}

void ExitControl::WaitForTasks() {
    WaitUntil([this] { return ListTasks().isEmpty(); }, kLastTasksPatience);
}

void ProcessFoldersOnExit(Services& services) {
    using namespace FolderJob;
    std::map<std::string_view, std::vector<TMailFolder*>> folders;
    std::vector<Ref<TUser>> accounts = services.store.Accounts().All();
    accounts.insert(accounts.begin(), Ref(&services.store.Root()));
    for (const Ref<TUser>& account : accounts) {
        if (!account->IsAvailable()) continue;
        const FolderTree& tree = services.store.Folders(*account);
        for (TMailFolder* folder : tree.All()) {
            const bool purges = folder->Get(FolderProperty::PurgeInMaintenance);
            if (IsUsedOutbox(*folder) || account->Get(AccountProperty::CompressOnExit) ||
                folder->Get(FolderProperty::CompressInMaintenance))
                folders[purges ? kPurgeCompress : kCompress].push_back(folder);
            else if (purges)
                folders[kPurge].push_back(folder);
            if (folder->IsImap() && folder->Get(imap::ImapProperty::ClearCacheOnExit))
                folders[imap::kClearCacheJob].push_back(folder);
        }
        if (account->Get(AccountProperty::EmptyTrashOnExit) && tree.Trash())
            folders[account->Get(AccountProperty::CompressAfterEmptyTrash) ? kEmptyCompress : kEmpty]
                .push_back(tree.Trash());
    }

    FolderJobSettings settings;
    settings.deleteHow = MailActions::DeleteHow::MarkOnly;
    settings.skipsAway = true;
    std::vector<FolderJobs::Action> actions;
    for (const std::string_view name :
         {kCompress, kPurge, kPurgeCompress, imap::kClearCacheJob, kEmpty, kEmptyCompress}) {
        if (!folders.contains(name)) continue; // An empty list would mean all folders.
        for (auto& action :
             services.jobs.CreateFolderActions(name, folders[name], false, settings).ValueOr({}))
            actions.push_back(std::move(action));
    }
    if (actions.empty()) return;

    const auto form =
        ShowProgress(services, NamedText::ExitProcessingFolders, TProgressForm::Cancel::Allowed);
    QEventLoop loop;
    // The work stops between two commands, but a server that has fallen silent answers none. Others may be
    // storing a message that was sent just now, so they get the time to answer.
    QObject::connect(form, &TProgressForm::Cancelled, &loop, [&] {
        QTimer::singleShot(kShortWork, &loop, [&services] {
            for (const auto& job : std::vector(services.connections.Jobs()))
                if (job->IsLasting()) services.connections.Disconnect(*job, DisconnectKind::Abort);
        });
    });
    services.jobs.Run(
        std::move(actions),
        [loop = QPointer(&loop)](const FolderJobResult&) {
            if (loop) loop->quit();
        },
        form->Updater());
    loop.exec();
    if (form) form->Finish();
}

void CompactOutboxes(Services& services) {
    std::vector<TMailFolder*> outboxes;
    for (const Ref<TUser>& account : services.store.Accounts().All()) {
        TMailFolder* outbox = account->IsAvailable() ? services.store.Folders(*account).Outbox() : nullptr;
        if (outbox && IsUsedOutbox(*outbox)) outboxes.push_back(outbox);
    }
    if (outboxes.empty()) return; // An empty list would mean all folders.
    if (auto actions = services.jobs.CreateFolderActions(FolderJob::kCompressIfWasteful, outboxes, false))
        services.jobs.Run(std::move(*actions));
}

}
