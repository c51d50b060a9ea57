#pragma once

#include <memory>

#include "ui/controls/CommandTable.h"
#include "ui/shell/AccountWindows.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer {

class TConnectMonitor;

// Decides when the connection centre's window is shown. The window is created on first use.
class MonitorFeature final : public Feature, private ConnectionMonitor {
public:
    explicit MonitorFeature(Services& services);
    ~MonitorFeature() override;

    void Begin() override;

private:
    // The values of the setting "Monitor show".
    enum Mode { kNever = -1, kAutomatic = 0, kAlways = 1 };

    void ShowForUser() override;
    void JobsChanged();
    bool HasTasks() const;
    int GetMode() const;
    TConnectMonitor& Window();
    void BringToFront();
    void ShowBeside();
    void FollowSettings();
    void ApplyMode();

    void SetMonitorShowMode(TProperty& mode);
    void Toggle(TProperty&);
    static const Command<MonitorFeature> kCommands[];

    Services& services_;
    std::unique_ptr<TConnectMonitor> window_;
    std::uint32_t newestJob_ = 0;
    bool hadTasks_ = false;
    bool isRequested_ = false; // The jobs that arrive next were started by the user.
    std::unique_ptr<CommandRunner<MonitorFeature>> runner_;
    Interfaces::Offer offer_;
    EventWatcher jobsWatcher_, settingsWatcher_;
};

}
