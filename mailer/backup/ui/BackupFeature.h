#pragma once

#include <QPointer>
#include <QTimer>
#include <filesystem>
#include <list>

#include "backup/SyncSession.h"
#include "core/AccountEvents.h"
#include "core/platform/ThreadGroup.h"
#include "organizer/ActionTurns.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

class QDialog;

namespace mailer::backup {

class Archive;
class TBackupCentre;
struct JobResult;
struct RestoreRequest;

// The commands for backup, restore, synchronisation and import, and the automatic backup. It offers itself
// through Services::interfaces.
class BackupFeature final : public Feature {
public:
    explicit BackupFeature(Services& services);
    ~BackupFeature() override;

    void Begin() override;
    bool RunSwitch(std::string_view line) override;
    bool PrepareExit(bool mayAsk) override;
    void StopThreads() override;

    // For a program without accounts: restores the archive that "/RKVK:" names, or else the user's own
    // "install.kvk", without questions.
    void RestoreAtFirstStart();
    // Runs the maintenance centre with this archive. Returns true if an account exists afterwards.
    bool RestoreInteractively(QWidget* owner, const std::filesystem::path& archive);

    // Carries out the options of a TBackupAction and waits for the end. Not for the main thread.
    Status RunAutomaticBackup(const TDataContainer& options, std::stop_token stop);

private:
    static const Command<BackupFeature> kCommands[];
    void OpenCentre(TProperty& mode);
    void OpenImporter(TProperty&);
    void ImportFiles(TProperty& kind);
    bool HasAccount(NameId) const;

    // Restores everything in the archive, and shows only the progress.
    void RestoreAll(RestoreRequest request, const std::function<void(const JobResult&)>& done);
    // Restores into a data folder that already has accounts, if the user agrees.
    Status RestoreAfterQuestion(const std::filesystem::path& file);
    bool ConfirmArchiveFormat();
    Status StartAutomaticBackup(const TDataContainer& options, std::function<void(Status)> done);
    void CloseSessions();

    Services& services_;
    CommandRunner<BackupFeature> runner_;
    std::vector<std::shared_ptr<void>> offers_;
    EventWatcher stateWatcher_, pathWatcher_;
    // Only one of the two has a job at a time, because jobs share the work folder.
    QPointer<TBackupCentre> centre_, automatic_;
    QPointer<QDialog> query_;
    bool hasRestoredAtStart_ = false; // The archive that a switch of this start names.
    organizer::ActionTurns automaticTurns_;
    std::list<SyncSession> closingSessions_;
    QTimer closingTimer_;
    platform::ThreadGroup imports_;
};

}
