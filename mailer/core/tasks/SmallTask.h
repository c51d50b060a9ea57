#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "core/DataContainer.h"
#include "core/Ref.h"

namespace mailer {

// What a long piece of work reports. The numbers are seen by plug-ins.
enum class Progress : int {
    Maximum = 532,  // so many steps there are
    Position = 533, // so many are done
    Text = 534,     // what is being done, for people
    Advance = 5333, // so many more are done
};

// The one sink to which long work reports, and which it asks whether to stop. Every call may come from any
// thread.
class TTaskUpdater : public Counted {
public:
    virtual void Notify(Progress, std::int64_t) {}
    virtual void NotifyText(Progress, std::string_view) {}
    virtual bool CheckStop() { return false; }
};

// A unit of background work. Whoever runs it owns it; its properties are its parameters and its result.
class TSmallTask : public TDataContainer {
public:
    virtual void Execute() = 0;
    // Asks the work to end early; true when it will.
    virtual bool Cancel() { return false; }
    // False while work that it handed to another thread goes on.
    virtual bool IsFinished() const { return true; }
    virtual bool NeedsMainThread() const { return false; }

    void SetUpdater(Ref<TTaskUpdater> updater) { updater_ = std::move(updater); }
    const Ref<TTaskUpdater>& GetUpdater() const { return updater_; }

protected:
    bool ShouldStop() const { return updater_ && updater_->CheckStop(); }

private:
    Ref<TTaskUpdater> updater_;
};

}
