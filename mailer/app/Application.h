#pragma once

#include <QApplication>
#include <QTimer>
#include <memory>
#include <optional>

#include "app/EndSignals.h"
#include "app/startup/LifeCycle.h"
#include "app/startup/SingleInstance.h"
#include "app/startup/StartOptions.h"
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

namespace mailer {

class MailService;
class TMailerForm;

// One run of the program. It owns whatever the run has only one of, makes it in the order of one table of
// steps, and takes it down in the opposite order. What a step made is there for those after it.
class Application {
public:
    // Both must stay: Qt looks at them later.
    Application(int& argc, char** argv);
    ~Application();

    // Everything from the start to the end. Gives the program's exit code: 0 also when a running program took
    // the command line over, or the user didn't want to go on.
    int Run();

    // Its parts, for tests, which have an event loop of their own. An error of kind Cancelled says that there
    // is nothing to do, which is no fault.
    Status Start();
    // What a started program does by itself: it asks for the first account, fetches and sends what the start
    // or the command line wants, and begins to check for mail.
    void Begin();
    void Stop();

    const StartOptions& Options() const { return options_; }
    const std::filesystem::path& DataFolder() const { return dataFolder_; }
    platform::RequestQueue& MainQueue() { return mainThread_->Queue(); }
    UserPrompts& Prompts() { return *prompts_; }

    const crypto::PasswordToken& Token() const { return *token_; }
    StoredFiles& Files() { return *files_; }
    const crypto::SecretBox& Secrets() const { return *secrets_; }

    Settings& GetSettings() { return workplace_->GetSettings(); }
    // Writes the settings now; they are written at the end anyway.
    Status StoreSettings();
    TConfigDB& Config() { return *config_; }
    TTagManager& Tags() { return *tags_; }

    MailStore& Store() { return *store_; }
    // Where other programs find the attachments that the user opens; null when there is no place for them.
    TemporaryCopies* Copies() const { return copies_.get(); }
    TaskExecutor& Executor() { return *executor_; }
    ConnectionCentre& Connections() { return *connections_; }
    MailActions& Actions() { return *actions_; }
    FolderJobs& Jobs() { return *jobs_; }
    MailService& Mail() { return *mail_; }

    TPropertyManager& Definitions() { return *definitions_; }
    TGUIController& Controller() { return *controller_; }
    TMailerForm& Window() { return *window_; }

private:
    void AddSteps();

    // Steps, in their order.
    Status FindDataFolder();
    Status EnterAlone();
    Status OpenDisplay();
    Status Unlock();
    Status LoadSettings();
    Status LoadConfiguration();
    Status LoadMail();
    void BeginJobs();
    void EndJobs();
    Status LoadDefinitions();
    Status ShowWindow();

    // Ends the program in order when the system or a terminal wants that.
    void WatchSignals();
    Result<std::shared_ptr<const crypto::MasterKey>> GetMasterKey();
    void TakeLines(const std::vector<std::string>& lines);
    void ShowNotices();
    void UpdateConnections();
    void EndWhenIdle();
    void End(int code = 0);
    int Fail(const Error& reason);

    int& argc_;
    char** argv_;
    const StartOptions options_;
    LifeCycle steps_;

    std::unique_ptr<QApplication> windows_; // none when somebody else made it
    PlainFiles plainFiles_;
    std::optional<Workplace> workplace_;
    std::filesystem::path dataFolder_;
    std::unique_ptr<SingleInstance> instance_;
    std::unique_ptr<MainThread> mainThread_;
    std::unique_ptr<EndSignals> endSignals_;
    std::unique_ptr<WindowPrompts> prompts_;
    std::optional<crypto::PasswordToken> token_;
    std::unique_ptr<crypto::EncipheredFiles> files_;
    std::unique_ptr<crypto::SecretBox> secrets_;
    std::unique_ptr<TConfigDB> config_;
    std::unique_ptr<TTagManager> tags_;
    std::unique_ptr<MailStore> store_;
    std::unique_ptr<TemporaryCopies> copies_;
    std::unique_ptr<TaskExecutor> executor_;
    std::unique_ptr<ConnectionCentre> connections_;
    std::unique_ptr<QTimer> connectionsTimer_;
    std::unique_ptr<MailActions> actions_;
    std::unique_ptr<FolderJobs> jobs_;
    std::unique_ptr<MailService> mail_;
    std::unique_ptr<TPropertyManager> definitions_;
    std::unique_ptr<UserDefinitionsFile> userDefinitions_;
    std::unique_ptr<TGUIController> controller_;
    std::unique_ptr<TMailerForm> window_;
    std::vector<std::string> earlyLines_; // came from other starts while the password was being asked for
    bool isTelling_ = false;
    bool endsWhenIdle_ = false;
};

}
