#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "core/tasks/SmallTask.h"

namespace mailer {

class TAbstractMailAction;

// One command to a server that actions wait for. Sessions merge equal commands: the absorbed one then ends
// with the one that absorbed it. Always held by std::shared_ptr.
class TProtocolCmdTask : public TDataContainer {
public:
    // Takes over a command that needs no run of its own.
    void Absorb(std::shared_ptr<TProtocolCmdTask> command);

    // Reports that the command has ended, successfully or not. Call it once, from any thread.
    void ProtocolCmdTaskFinished();
    bool Finished() const;

    // Forwards the progress to the updater of every action that waits for this command or an absorbed one.
    void Notify(Progress what, std::int64_t value);
    void NotifyText(Progress what, std::string_view text);

private:
    friend class TAbstractMailAction;
    std::vector<std::shared_ptr<TAbstractMailAction>> Actions() const;

    mutable std::mutex mutex_; // guards everything below
    std::vector<std::weak_ptr<TAbstractMailAction>> actions_;
    std::vector<std::shared_ptr<TProtocolCmdTask>> absorbed_;
    bool finished_ = false;
};

// The base of all message and folder actions: a unit of work that may continue in server commands after
// Execute() has returned. It is always held by std::shared_ptr: the requester keeps it while it needs the
// results, and the executor until it has ended.
class TAbstractMailAction : public TSmallTask, public std::enable_shared_from_this<TAbstractMailAction> {
public:
    TAbstractMailAction();
    ~TAbstractMailAction() override;

    // The action has ended only when this command has too.
    void AddCmdTask(const std::shared_ptr<TProtocolCmdTask>& command);
    bool IsFinished() const override;

private:
    mutable std::mutex mutex_; // guards the list
    std::vector<std::shared_ptr<TProtocolCmdTask>> commands_;
};

// Logs the classes of the actions that are still alive and returns their number. Called late in the shutdown.
std::size_t ReportLeftActions();

}
