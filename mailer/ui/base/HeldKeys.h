#pragma once

#include <QGuiApplication>

namespace mailer {

// Returns the modifier keys that the user holds for the command that is running. Qt alone reports those of
// the last click or key, even after they were released. A desktop's global menu runs commands without either,
// so Shift from an earlier click would still count.
inline Qt::KeyboardModifiers GetHeldModifiers() {
    return QGuiApplication::keyboardModifiers() & QGuiApplication::queryKeyboardModifiers();
}

}
