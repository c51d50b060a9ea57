#pragma once

#include <QElapsedTimer>
#include <QIcon>
#include <QSystemTrayIcon>
#include <QTimer>

#include "core/platform/Clock.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer {

// The tray icon, the rules for minimising the main window, and the icons' animation when new mail has
// arrived. The window is hidden only if the desktop has a tray from which it can be restored.
class TrayFeature final : public QObject, public Feature {
public:
    explicit TrayFeature(Services& services);

    void Begin() override;
    // Handles "/MIN".
    bool RunSwitch(std::string_view line) override;
    // Restores a minimised window, and otherwise puts it into the tray, whatever the settings say.
    void ToggleWindow();
    // Hides the window if it belongs in the tray, and otherwise minimises it.
    void PutAway();
    // Returns whether a window that is put away belongs in the tray, and can be restored from there.
    bool HidesWindow() const;
    // Shows or removes the icon, as the settings and the window demand.
    void UpdateTray();

private:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void Restore(TProperty&);
    void Minimise(TProperty&) { PutAway(); }
    static constexpr Command<TrayFeature> kCommands[] = {
        {"AppRestore"_id, &TrayFeature::Restore},
        {"AppMinimise"_id, &TrayFeature::Minimise},
    };

    bool IsWindowAway() const { return window_.isHidden() || window_.isMinimized(); }
    void WatchForTray();
    void AttachMenu();
    void OnTrayClick();
    void UpdateNewMailIndicators(bool hasArrived = false);
    void ShowNextFrame();
    void ShowIcon(const QIcon& icon);

    Services& services_;
    QWidget& window_;
    CommandRunner<TrayFeature> runner_;
    std::unique_ptr<QSystemTrayIcon> tray_; // Exists only while it is shown.
    QString hint_;
    QTimer animation_, trayCheck_;
    std::vector<QIcon> frames_;
    std::size_t frame_ = 0;
    platform::SteadyTime animationEnd_{};
    bool showsUnread_ = false; // in the icons
    QElapsedTimer sinceDeactivation_;
    bool forcesTray_ = false;
    // The window was hidden while it was minimised, and is being shown again.
    bool wasMinimised_ = false, isRestoring_ = false;
    EventWatcher settingsWatcher_, countsWatcher_;
    Interfaces::Offer offer_;
};

}
