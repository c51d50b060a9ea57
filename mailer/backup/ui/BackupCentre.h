#pragma once

#include <QDialog>
#include <QTimer>

#include "backup/RestoreThread.h"
#include "backup/SyncSession.h"
#include "backup/ui/CentrePages.h"
#include "backup/ui/FolderChooser.h"
#include "core/base/TextId.h"

class QStackedWidget;

namespace mailer::backup {

// The "Maintenance Centre": collects the choices for a backup, a restore or a synchronisation, and runs it.
class TBackupCentre final : public QDialog {
public:
    enum class Mode { Backup, Restore, Sync };

    TBackupCentre(Services& services, Mode mode, QWidget* owner);
    ~TBackupCentre() override;

    // Receives a synchronisation that is over, whose files the partner may still need.
    std::function<void(SyncSession)> releaseSession;

    bool AddArchive(const std::filesystem::path& path) { return restorePage_->AddArchive(path); }

    // These start at once. With `done`, the centre hands it the result and closes itself.
    using Done = std::function<void(const JobResult&)>;
    void Run(BackupRequest request, Done done = {});
    void Run(RestoreRequest request, Done done = {});

    bool IsRunning() const { return job_ != nullptr; }
    // Called once after the present job has ended.
    std::function<void()> jobEnded;
    // Asks whether to cancel the running job, and returns the answer.
    bool AskToCancel();

    void accept() override;
    void reject() override;

private:
    enum class State { First, Selection, Folders, Running, Finished, FindingPartner, WaitingForPartner };

    QWidget* MakeBackupPage();
    QWidget* MakeSyncPage();
    void Show(State state);
    std::vector<std::string> OfferedAccounts() const;
    std::vector<Ref<TUser>> CheckedAccounts() const;
    JobContext MakeContext();
    bool AbortChecks();
    // Checks the accounts again that AbortChecks has interrupted.
    void ResumeChecks();
    void Start(std::unique_ptr<TBckProcessThread> job, TextId title, const std::filesystem::path& target,
               std::function<void()> succeeded = {});
    void Finish(JobResult result);

    void LeaveBackupPage();
    void LeaveRestorePage();
    void LeaveSelection();
    void StartBackup();
    void StartRestore();
    // Asks about each archived account that is missing here, and adds it or removes it. Returns false if the
    // user cancels.
    bool ConfirmMissingAccounts(std::vector<std::string>& accounts);

    // BackupCentreSync.cpp
    void StartSync();
    void WatchPartner();
    void ShowPartnersAccounts();
    bool Publish(SyncStep step);
    void ConfirmSyncAccounts();
    void ConfirmSyncFolders();
    void StartSyncStep(ArchiveKind kind);
    void StartSyncImport();
    void EndSync();

    Services& services_;
    const Mode mode_;
    State state_ = State::First;
    bool usesFolderPage_ = false, isCancelling_ = false;
    std::vector<std::string> restoredAccounts_; // their names in the archives
    Done unattended_;

    QStackedWidget* pages_;
    QWidget* firstPage_ = nullptr;
    OptionBoxes* options_ = nullptr;
    MethodBox* method_ = nullptr;
    QLineEdit *comment_ = nullptr, *exchangeFolder_ = nullptr;
    RestorePage* restorePage_ = nullptr;
    SelectionPage* selection_;
    FolderChooser* folders_;
    ProgressPage* progress_;
    QLabel* waiting_;
    QPushButton *ok_, *cancel_;

    QTimer updateTimer_, syncTimer_;
    std::optional<SyncSession> session_;
    std::vector<std::string> shownPartnerAccounts_;
    std::vector<std::string> earlierProblems_; // of the first two steps
    std::set<std::uint32_t> interrupted_;      // the numbers of accounts
    std::unique_ptr<TBckProcessThread> job_;
};

}
