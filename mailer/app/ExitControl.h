#pragma once

#include <QStringList>
#include <QTimer>
#include <chrono>
#include <functional>

#include "net/jobs/ConnectionCentre.h"
#include "ui/shell/Services.h"
#include "ui/shell/UserTasks.h"

namespace mailer {

class CommandLineQueue;

// Decides when the program may exit, and does the work that comes before the shutdown. Main thread only.
class ExitControl final : public UserTasks {
public:
    enum class When { Never, IdleWithoutNewMail, Idle };

    struct Handlers {
        std::function<void()> closeWindow;   // The program is idle and was asked to exit then.
        std::function<void()> stays;         // A pending exit was called off.
        std::function<void()> stopListening; // No further command lines may be accepted.
    };
    ExitControl(Services& services, CommandLineQueue& commandLine, Handlers handlers);

    void ExitWhen(When when);
    When Pending() const { return when_; }
    // Call it whenever a job or the command line may have finished.
    void CheckIdle();

    // The close query. Returns false if the program is to keep running, and while another query is open.
    bool MayClose();
    // Saves unfinished work without questions. MayClose() is true from then on.
    void Force();
    // Aborts the running tasks, and waits a few seconds at most for them to store what they have.
    void EndTasks();
    // Saves what is being edited, without questions. The program keeps running.
    void SaveOpenWork();

    // UserTasks
    void Add(std::string name, std::shared_ptr<TaskRun> run) override;
    void RunEnded() override { CheckIdle(); }

private:
    QStringList ListTasks() const;
    void StopTasks(DisconnectKind kind);
    bool AskAboutTasks();
    bool AskFeatures();
    // Waits until the condition holds, but not longer than that.
    void WaitUntil(const std::function<bool()>& condition, std::chrono::milliseconds patience);
    void WaitForTasks();

    struct UserTask {
        std::string name;
        std::shared_ptr<TaskRun> run;
    };
    std::vector<UserTask> RunningUserTasks() const;

    Services& services_;
    CommandLineQueue& commandLine_;
    const Handlers handlers_;
    QTimer idleTimer_;
    When when_ = When::Never;
    bool isAsking_ = false, isDecided_ = false;
    bool isStopping_ = false; // The tasks have been stopped.
    std::vector<UserTask> userTasks_;
    const Interfaces::Offer offer_;
};

// Compacts, purges and empties the folders whose settings ask for that at exit, under a progress window.
// Local Outboxes are compacted without a setting.
void ProcessFoldersOnExit(Services& services);
// Compacts Outboxes in the background if that frees much space. Call it at the start: when the desktop's
// session ends the program, ProcessFoldersOnExit does not run, and many users never exit in another way.
void CompactOutboxes(Services& services);

}
