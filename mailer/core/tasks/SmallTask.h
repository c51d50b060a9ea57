#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "core/DataContainer.h"
#include "core/Ref.h"

namespace mailer {

// What long work reports. Plug-ins see the numbers.
enum class Progress : int {
    FolderCount = 530, // The number of folders in a job over folders.
    Maximum = 532,     // The number of steps.
    Position = 533,    // The number of steps done.
    Text = 534,        // What is being done, for the user.
    Title = 535,       // The name of the whole job, for the user.
    FolderDone = 5311, // One more folder is done.
    Advance = 5333,    // This many more steps are done.
};

// Receives the progress of long work and tells it whether to stop. Calls may come from any thread.
class TTaskUpdater : public Counted {
public:
    virtual void Notify(Progress, std::int64_t) {}
    virtual void NotifyText(Progress, std::string_view) {}
    virtual bool CheckStop() { return false; }
};

// How often work that is waiting for something else calls CheckStop.
inline constexpr std::chrono::milliseconds kStopCheckInterval{100};

// A unit of background work. Its properties are its parameters and its result.
class TSmallTask : public TDataContainer {
public:
    // Called on the requesting thread when the task is handed to the executor.
    virtual void OnQueued() {}
    virtual void Execute() = 0;
    // Asks the work to end early, from any thread. Returns true if it will.
    virtual bool Cancel() { return false; }
    // Called when its run ends, even if it never started.
    virtual void OnRunEnded() {}
    virtual bool NeedsMainThread() const { return false; }

    void SetUpdater(Ref<TTaskUpdater> updater) { updater_ = std::move(updater); }
    const Ref<TTaskUpdater>& GetUpdater() const { return updater_; }

protected:
    bool ShouldStop() const { return updater_ && updater_->CheckStop(); }

private:
    Ref<TTaskUpdater> updater_;
};

}
