#pragma once

#include <QGuiApplication>
#include <functional>
#include <string_view>

class QWidget;

// Functions of the desktop that Qt lacks or does not support on every desktop.
namespace mailer {

// Returns false on Wayland, where only the desktop places windows, and pop-ups stay beside their owner.
inline bool WindowsMayChoosePlace() { return !QGuiApplication::platformName().startsWith(u"wayland"); }

enum class Tray { Shown, Missing, Hangs };

// Returns whether the desktop shows tray icons now. Ask here before using QSystemTrayIcon: on Wayland, Qt
// looks for a tray only once, and the panel may start after this program. If the tray's service hangs, each
// new icon blocks for 25 seconds.
Tray FindTray();
inline bool HasTray() { return FindTray() == Tray::Shown; }

// Returns whether the user has asked the desktop for dark windows. Qt knows only the colours of its theme.
// The function is called when the desktop reports the choice later: after a change, or if it has not answered
// within a moment.
bool WatchDarkPreference(std::function<void(bool isDark)> changed);

// Keeps a window out of X11 task bars and lists of windows. Call it each time before the window is shown.
void KeepOutOfTaskBar(QWidget& window);

// Tells an X11 desktop that the start with this DESKTOP_STARTUP_ID is over, so that it stops showing a busy
// pointer. Qt does this when a window opens, but a start that is handed over opens none. `window` is any
// window of the program; through it, Qt learns the time, so that windows which open next are not left behind.
void EndStartupNotice(QWidget* window, std::string_view id);

// Asks an X11 desktop to bring the window to the front because of the start with this DESKTOP_STARTUP_ID. Qt
// would name the time of this program's own last input, which is too old for some desktops.
void ActivateForStart(QWidget& window, std::string_view id);

}
