#pragma once

#include <QGuiApplication>

namespace mailer {

// Returns false on Wayland, where only the desktop places windows, and pop-ups stay beside their owner.
inline bool WindowsMayChoosePlace() { return !QGuiApplication::platformName().startsWith(u"wayland"); }

}
