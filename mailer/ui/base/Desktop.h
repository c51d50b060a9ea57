#pragma once

#include <QGuiApplication>
#include <string_view>

class QWidget;

// What Qt does not tell the desktop, or cannot do on every one.
namespace mailer {

// Returns false on Wayland, where only the desktop places windows, and pop-ups stay beside their owner.
inline bool WindowsMayChoosePlace() { return !QGuiApplication::platformName().startsWith(u"wayland"); }

// Keeps a window out of X11 task bars and lists of windows. Call it each time before the window is shown.
void KeepOutOfTaskBar(QWidget& window);

// Tells an X11 desktop that the start with this DESKTOP_STARTUP_ID is over, so that it stops showing a busy
// pointer. Qt does this when a window opens, but a start that is handed over opens none.
void EndStartupNotice(std::string_view id);

}
