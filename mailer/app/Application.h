#pragma once

#include <QApplication>
#include <QTimer>
#include <future>
#include <memory>
#include <optional>

#include "app/EndSignals.h"
#include "app/ExitControl.h"
#include "app/commandline/CommandLineQueue.h"
#include "app/startup/CrashReport.h"
#include "app/startup/LifeCycle.h"
#include "app/startup/SingleInstance.h"
#include "core/startup/StartOptions.h"
#include "core/tasks/TaskExecutor.h"
#include "crypto/EncipheredFile.h"
#include "message/content/AttachmentFiles.h"
#include "net/jobs/ConnectionCentre.h"
#include "store/actions/FolderJobs.h"
#include "store/config/ConfigDB.h"
#include "store/config/Tags.h"
#include "store/config/Workplace.h"
#include "store/folders/MailStore.h"
#include "ui/base/MainThread.h"
#include "ui/controls/GuiController.h"
#include "ui/definitions/UserDefinitions.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/FeatureList.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

namespace mailer {

class TMailerForm;
class TokenWatch;

// One run of the program. It owns the services that exist once, creates them in the order of a table of
// steps, and destroys them in reverse order. Features are listed in Features.cpp.
class Application {
public:
    // Both arguments must outlive this object, because Qt keeps references to them.
    Application(int& argc, char** argv);
    ~Application();

    // Runs the program and returns its exit code. The code is also 0 if the command line was handed to a
    // running instance or the user cancelled the start.
    int Run();

    // The phases of Run(), for tests that have their own event loop. A Cancelled error from Start() means
    // that there is nothing to do.
    Status Start();
    // Asks for the first account if there is none, then starts the features' background work and runs the
    // command line.
    void Begin();
    void Stop();
    // Lets the features save their work before the main window closes. Returns false if the user refuses.
    bool MayClose() { return exit_->MayClose(); }

    const StartOptions& Options() const { return options_; }
    const std::filesystem::path& DataFolder() const { return dataFolder_; }
    platform::RequestQueue& MainQueue() { return mainThread_->Queue(); }

    const crypto::PasswordToken& Token() const { return *token_; }
    Workplace& GetWorkplace() { return *workplace_; }
    StoredFiles& Files() { return *files_; }

    Settings& GetSettings() { return workplace_->GetSettings(); }
    // Writes the settings immediately. They are also written shortly after each change and at exit.
    Status StoreSettings();
    TConfigDB& Config() { return *config_; }
    TTagManager& Tags() { return *tags_; }

    MailStore& Store() { return *store_; }
    TaskExecutor& Executor() { return *executor_; }
    ConnectionCentre& Connections() { return *connections_; }
    MailActions& Actions() { return *actions_; }
    FolderJobs& Jobs() { return *jobs_; }

    TPropertyManager& Definitions() { return *definitions_; }
    TGUIController& Controller() { return *controller_; }
    Selection& GetSelection() { return *selection_; }
    TMailerForm& Window() { return *window_; }
    Services& GetServices() { return *services_; }

private:
    using Key = std::shared_ptr<const crypto::MasterKey>;

    void AddSteps();

    // The start-up steps, in order.
    Status FindDataFolder();
    Status AcquireInstanceLock();
    Status OpenDisplay();
    Status AskAboutOtherComputer();
    Status Unlock();
    Status LoadSettings();
    Status LoadConfiguration();
    Status LoadMail();
    void BeginJobs();
    void EndJobs();
    Status LoadDefinitions();
    void CreateWindow();
    void StopThreads();
    [[noreturn]] void ExitWithoutFreeing();
    void ShowWindow();

    // Makes termination signals close the program cleanly.
    void WatchSignals();
    // Reads a password that another program passes, and opens the master key with it on another thread.
    void BeginOpeningKey();
    Result<Key> GetMasterKey();
    // Opens the master key with a smart card or a USB key, if the user has chosen one for that.
    Result<Key> OpenWithToken();
    // Makes a part of what the main window needs and the master key does not protect. Returns false when
    // there is no more.
    bool PreparePart();
    void TakeLines(std::vector<std::string> lines, const std::shared_ptr<Caller>& caller);
    void RunSwitch(std::string_view line);
    void ReportSwitchFailure(const Error& error);
    void StartSelfTests();
    void WatchSession();
    // Returns true while the program runs only to carry out its command line.
    bool IsUnattended() const;
    void ShowNotices();
    void ScheduleSave();
    void UpdateConnections();
    void CloseWhenIdle();
    void End(int code = 0);
    int Fail(const Error& reason);

    int& argc_;
    char** argv_;
    const StartOptions options_;
    LifeCycle steps_;

    std::unique_ptr<QApplication> windows_; // null if a test created the QApplication
    PlainFiles plainFiles_;
    std::optional<Workplace> workplace_;
    std::filesystem::path dataFolder_;
    std::unique_ptr<SingleInstance> instance_;
    std::unique_ptr<MainThread> mainThread_;
    std::unique_ptr<EndSignals> endSignals_;
    std::unique_ptr<CrashReport> crashReport_;
    std::unique_ptr<UserPrompts> prompts_;
    std::optional<crypto::PasswordToken> token_;
    std::future<void> passwordRead_;
    std::future<Result<Key>> openedKey_;
    std::unique_ptr<crypto::EncipheredFiles> files_;
    std::unique_ptr<crypto::SecretBox> secrets_;
    std::unique_ptr<QTimer> saveTimer_;
    std::unique_ptr<TConfigDB> config_;
    std::unique_ptr<TTagManager> tags_;
    std::unique_ptr<MailStore> store_;
    std::unique_ptr<TemporaryCopies> copies_;
    std::unique_ptr<TaskExecutor> executor_;
    std::unique_ptr<ConnectionCentre> connections_;
    std::unique_ptr<QTimer> connectionsTimer_;
    std::unique_ptr<MailActions> actions_;
    std::unique_ptr<FolderJobs> jobs_;
    std::unique_ptr<TPropertyManager> definitions_;
    Status builtInDefinitions_;
    int preparedParts_ = 0;
    std::unique_ptr<UserDefinitionsFile> userDefinitions_;
    std::unique_ptr<TGUIController> controller_;
    std::unique_ptr<Selection> selection_;
    std::unique_ptr<TMailerForm> window_;
    std::unique_ptr<Services> services_;
    FeatureList features_;
    EventWatcher removalWatcher_;
    bool isOpenedByToken_ = false;
    std::unique_ptr<TokenWatch> tokenWatch_;
    std::unique_ptr<CommandLineQueue> commandLine_;
    Interfaces::Offer commandLineOffer_;
    std::unique_ptr<ExitControl> exit_;
    std::vector<std::string> switchFailures_; // Of this start; written to standard error, but not yet shown.
    bool showingNotices_ = false;
    std::optional<int> endCode_;  // Set by End.
    bool isEnding_ = false;       // End is running.
    bool isWantedByUser_ = false; // A plain start followed while this one asked for the master password.
    bool startedToExit_ = false;  // The pending exit comes from this start's command line.
    bool saveFailed_ = false;
};

}
