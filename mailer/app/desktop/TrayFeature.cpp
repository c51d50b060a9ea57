#include "app/desktop/TrayFeature.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusServiceWatcher>
#include <QMenu>

#include "app/desktop/TextNames.h"
#include "app/desktop/TokenWatch.h"
#include "core/Ascii.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "ui/base/Desktop.h"
#include "ui/base/Lng.h"
#include "ui/base/ProgramIcon.h"
#include "ui/controls/GuiController.h"
#include "ui/shell/MainWindow.h"

namespace mailer {
namespace {

constexpr std::chrono::milliseconds kFrameTime{200};
// Unread mail that stays unread must not keep the processor awake.
constexpr std::chrono::minutes kAnimationTime{1};
constexpr int kFrameSize = 48;
// A click on the tray takes the focus from the window shortly before the click is reported.
constexpr int kClickDelayMs = 500;

}

TrayFeature::TrayFeature(Services& services)
    : services_(services),
      window_(services.window.Widget()),
      runner_(*this, services.window.Commands(), kCommands),
      offer_(services.interfaces.Provide(*this)) {
    connect(&animation_, &QTimer::timeout, this, &TrayFeature::ShowNextFrame);
}

void TrayFeature::Begin() {
    window_.installEventFilter(this);
    if (!WindowsMayChoosePlace()) WatchForTray();
    const auto updateAll = [this] {
        UpdateNewMailIndicators();
        UpdateTray();
    };
    settingsWatcher_ = services_.settingsChanged.Watch(updateAll);
    countsWatcher_ = services_.store.Changes().Watch([this](const FolderChange& change) {
        // The counts come in a notice of their own, so the messages must tell whether unread ones are new.
        const MessageBaseChange& messages = change.messages;
        const TMailFolder* folder = services_.store.FindFolderByNumber(change.folder);
        const bool hasArrived = !messages.added.empty() && messages.after.unread > messages.before.unread &&
                                folder && folder->PropagatesCounters(); // Junk is no news.
        if (hasArrived || change.counts || change.folder == 0) UpdateNewMailIndicators(hasArrived);
    });
    updateAll();
}

// On X11, Qt does this.
void TrayFeature::WatchForTray() {
    const QString service = QStringLiteral("org.kde.StatusNotifierWatcher");
    QDBusConnection bus = QDBusConnection::sessionBus();
    trayCheck_.setSingleShot(true);
    trayCheck_.callOnTimeout(this, &TrayFeature::UpdateTray);
    const auto* watcher =
        new QDBusServiceWatcher(service, bus, QDBusServiceWatcher::WatchForRegistration, this);
    connect(watcher, &QDBusServiceWatcher::serviceRegistered, &trayCheck_, qOverload<>(&QTimer::start));
    bus.connect(service, QStringLiteral("/StatusNotifierWatcher"), service,
                QStringLiteral("StatusNotifierHostRegistered"), &trayCheck_, SLOT(start()));
}

bool TrayFeature::RunSwitch(std::string_view line) {
    if (!StartsWithNoCase(line, "/MIN")) return false;
    if (!IsWindowAway()) PutAway();
    return true;
}

void TrayFeature::Restore(TProperty&) { services_.window.Activate(); }

void TrayFeature::ToggleWindow() {
    if (IsWindowAway()) return services_.window.Activate();
    forcesTray_ = true;
    PutAway();
}

bool TrayFeature::HidesWindow() const {
    const Settings& settings = services_.settings;
    const bool belongsInTray = forcesTray_ || settings.Get<"MiniTray">() || !settings.Get<"TaskBarShow">();
    // Some Wayland desktops cannot minimise, and none reports it. The icon is then the only way to put the
    // window away and back.
    return (belongsInTray || (!WindowsMayChoosePlace() && settings.Get<"AlwaysInTray">())) && HasTray();
}

void TrayFeature::PutAway() {
    isRestoring_ = false;
    if (!HidesWindow()) return window_.showMinimized();
    window_.hide();
    UpdateTray();
}

bool TrayFeature::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::WindowDeactivate) sinceDeactivation_.start();
    if (event->type() == QEvent::WindowActivate) isRestoring_ = false;
    if (event->type() == QEvent::Show && std::exchange(wasMinimised_, false)) isRestoring_ = true;
    // Some window managers bring such a window back minimised. It must not be hidden again.
    if (event->type() == QEvent::WindowStateChange && window_.isMinimized() &&
        std::exchange(isRestoring_, false)) {
        QTimer::singleShot(0, this, [this] {
            if (!window_.isHidden()) services_.window.Activate();
        });
        return false;
    }
    if (event->type() == QEvent::WindowStateChange || event->type() == QEvent::Show)
        QTimer::singleShot(0, this, &TrayFeature::UpdateTray);
    return false;
}

void TrayFeature::UpdateTray() {
    if (TokenWatch::IsTokenAway(services_)) return tray_.reset();
    const Settings& settings = services_.settings;
    const bool isAway = IsWindowAway();
    if (!isAway) forcesTray_ = false;
    services_.window.Commands().SetVisible({"AppRestore"_id}, isAway);
    services_.window.Commands().SetVisible({"AppMinimise"_id}, !isAway);

    const bool hides =
        isAway && (forcesTray_ || settings.Get<"MiniTray">() || !settings.Get<"TaskBarShow">());
    const bool isWanted = hides || settings.Get<"AlwaysInTray">() || !settings.Get<"TaskBarShow">();
    const Tray tray = isWanted ? FindTray() : Tray::Missing;
    const bool isReachable = tray == Tray::Shown;
    if (!isReachable && tray_ && window_.isHidden()) window_.showMinimized();
    if (!isWanted) return tray_.reset();
    // At login the panel may start after this program. On X11, an icon that exists then finds it.
    if (!tray_ && (isReachable || (WindowsMayChoosePlace() && tray != Tray::Hangs))) {
        tray_ = std::make_unique<QSystemTrayIcon>(window_.windowIcon());
        tray_->setObjectName("TrayIco");
        tray_->setToolTip(hint_);
        connect(tray_.get(), &QSystemTrayIcon::activated, this,
                [this](QSystemTrayIcon::ActivationReason reason) {
                    if (reason == QSystemTrayIcon::Trigger) OnTrayClick();
                });
        AttachMenu();
        tray_->show();
    }
    if (!hides || !isReachable || window_.isHidden()) return;
    wasMinimised_ = window_.isMinimized();
    window_.hide();
}

void TrayFeature::AttachMenu() {
    QMenu* menu = services_.controller.PopupMenu(&window_, "MailerForm_TrayPopup"_id);
    if (!tray_ || !menu) return;
    tray_->setContextMenu(menu);
    // Menus are replaced when the layouts or the language change.
    connect(menu, &QObject::destroyed, tray_.get(), [this] { AttachMenu(); }, Qt::QueuedConnection);
}

void TrayFeature::OnTrayClick() {
    const bool wasActive = window_.isActiveWindow() ||
                           (sinceDeactivation_.isValid() && !sinceDeactivation_.hasExpired(kClickDelayMs));
    wasActive && !IsWindowAway() ? PutAway() : services_.window.Activate();
}

void TrayFeature::UpdateNewMailIndicators(bool hasArrived) {
    const MailStore& store = services_.store;
    std::int64_t unread = store.Folders(store.Root()).Root().GetSubfolderCounts().unread;
    for (const Ref<TUser>& account : store.Accounts().All())
        if (account->IsAccessible()) unread += store.Folders(*account).Root().GetSubfolderCounts().unread;
    hint_ = unread > 0 ? Lng(unread == 1 ? NamedText::TrayOneMessage : Text::VeloraNewMessages, unread)
                       : Lng(Text::Velora);
    if (tray_ && tray_->toolTip() != hint_) tray_->setToolTip(hint_);

    const bool hadUnread = std::exchange(showsUnread_, unread > 0 && services_.settings.Get<"IconAni">());
    if (showsUnread_ && hasArrived) animationEnd_ = services_.clock.Steady() + kAnimationTime;
    if (showsUnread_ && (hasArrived || !hadUnread) && !animation_.isActive()) animation_.start(kFrameTime);
    if (showsUnread_ || !hadUnread) return;
    animation_.stop();
    ShowIcon(QApplication::windowIcon());
}

// The icons rest on the open envelope in the middle of the animation.
void TrayFeature::ShowNextFrame() {
    if (frames_.empty())
        for (const QIcon& frame : FindAnimation("trayjox").frames)
            frames_.emplace_back(frame.pixmap(kFrameSize));
    const bool isOver = frames_.empty() || services_.clock.Steady() >= animationEnd_;
    if (isOver) animation_.stop();
    if (frames_.empty()) return;
    frame_ = isOver ? frames_.size() / 2 : (frame_ + 1) % frames_.size();
    ShowIcon(frames_[frame_]);
}

void TrayFeature::ShowIcon(const QIcon& icon) {
    window_.setWindowIcon(icon);
    if (tray_) tray_->setIcon(icon);
}

}
