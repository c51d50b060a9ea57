#include "net/ui/monitor/MonitorFeature.h"

#include <QApplication>

#include "net/jobs/Resting.h"
#include "net/ui/monitor/ConnectMonitor.h"
#include "store/config/Settings.h"
#include "ui/base/Desktop.h"
#include "ui/controls/WindowInput.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Selection.h"

namespace mailer {

const Command<MonitorFeature> MonitorFeature::kCommands[] = {
    {"DisplayConnectionCenter"_id, &MonitorFeature::SetMonitorShowMode},
    {"ToggleConnectionCentre"_id, &MonitorFeature::Toggle},
};

MonitorFeature::MonitorFeature(Services& services)
    : services_(services),
      offer_(services.interfaces.Provide<ConnectionMonitor>(*this)),
      jobsWatcher_(services.connectionsChanged.Watch([this] { JobsChanged(); })) {
    services.window.Commands().SetInt("DisplayConnectionCenter"_id, GetMode());
    runner_ = std::make_unique<CommandRunner<MonitorFeature>>(*this, services.window.Commands(), kCommands);
}

MonitorFeature::~MonitorFeature() = default;

void MonitorFeature::Begin() {
    if (GetMode() == kAlways) {
        // The main window keeps the focus.
        Window().setAttribute(Qt::WA_ShowWithoutActivating);
        window_->show();
    }
    settingsWatcher_ = services_.settingsChanged.Watch([this] { FollowSettings(); });
}

void MonitorFeature::FollowSettings() {
    TPropertyCollection& commands = services_.window.Commands();
    if (commands.GetInt("DisplayConnectionCenter"_id) == GetMode()) return;
    commands.SetInt("DisplayConnectionCenter"_id, GetMode(), runner_.get());
    ApplyMode();
}

int MonitorFeature::GetMode() const { return services_.settings.Get<"Monitor show">(); }

TConnectMonitor& MonitorFeature::Window() {
    if (!window_) window_ = std::make_unique<TConnectMonitor>(services_);
    return *window_;
}

// A session that stays connected does not count, or the window would never go away.
bool MonitorFeature::HasTasks() const {
    return std::ranges::any_of(services_.connections.Jobs(), [](const auto& job) {
        return (!job->IsLasting() && !IsResting(*job)) || job->IsKept();
    });
}

void MonitorFeature::BringToFront() {
    Window().setAttribute(Qt::WA_ShowWithoutActivating, false);
    window_->showNormal();
    window_->raise();
    window_->activateWindow();
}

// The user has asked for mail, not for this window, and goes on in the one that is in use.
void MonitorFeature::ShowBeside() {
    QWidget* used = QApplication::activeWindow();
    Window().setAttribute(Qt::WA_ShowWithoutActivating);
    window_->isMinimized() ? window_->showNormal() : ShowWithoutFocus(*window_);
    // Many desktops give the focus to a window that is restored, and IceWM to each new one.
    if (used && used != window_.get() && WindowsMayChoosePlace()) TakeFocusBack(*used);
    window_->raise();
}

// Jobs are added through the main queue, so they are listed when this request runs.
void MonitorFeature::ShowForUser() {
    isRequested_ = true;
    services_.mainQueue.Post([this] {
        isRequested_ = false;
        // Some Wayland desktops would give it the focus.
        if (GetMode() == kAutomatic && !WindowsMayChoosePlace()) return;
        if (GetMode() != kNever && HasTasks()) ShowBeside();
    });
}

void MonitorFeature::JobsChanged() {
    // Showing the window would close an open menu, so a new task then waits for a later change.
    const bool isMenuOpen = QApplication::activePopupWidget();
    bool hasNewTask = false;
    for (const auto& job : services_.connections.Jobs()) {
        if (isMenuOpen) break;
        hasNewTask |= job->Number() > newestJob_ && !job->IsLasting();
        newestJob_ = std::max(newestJob_, job->Number());
    }
    const bool becameIdle = std::exchange(hadTasks_, HasTasks()) && !HasTasks();
    if (GetMode() == kAutomatic && becameIdle && window_) {
        DropRepeatedKey(*window_); // The user may have just deleted the last task, and not a message.
        window_->hide();
    }
    // Some Wayland desktops cannot minimise windows, and would give this one the focus.
    if (GetMode() == kAutomatic && hasNewTask && !isRequested_ && WindowsMayChoosePlace() &&
        !Window().isVisible()) {
        window_->setAttribute(Qt::WA_ShowWithoutActivating);
        window_->showMinimized();
    }
    if (window_) window_->ScheduleRefresh();
}

void MonitorFeature::SetMonitorShowMode(TProperty& mode) {
    services_.settings.Set<"Monitor show">(std::int32_t(mode.GetInt()));
    ApplyMode();
}

void MonitorFeature::ApplyMode() {
    if (GetMode() == kAlways || (GetMode() == kAutomatic && HasTasks())) return BringToFront();
    if (window_) window_->hide();
}

void MonitorFeature::Toggle(TProperty&) {
    if (Window().isVisible() && !window_->isMinimized()) return window_->hide();
    BringToFront();
    if (const Ref<TUser> account = services_.selection.Account()) window_->SelectSession(*account);
}

}
