#pragma once

#include <QKeyEvent>

namespace mailer {

// Returns the key's letter in a Latin keyboard layout if it has a letter of another script in the present
// one, and otherwise the event's own key. Qt does this by itself only while Ctrl is held down.
inline Qt::Key LatinKeyOf(const QKeyEvent& event) {
    constexpr quint32 kFirstCode = 24; // of Q, on X11 and under Wayland
    constexpr char kLetters[] = "QWERTYUIOP    ASDFGHJKL     ZXCVBNM";
    const auto key = static_cast<Qt::Key>(event.key());
    const auto letter = static_cast<char32_t>(event.key());
    const bool isOtherScript =
        letter < Qt::Key_Escape && QChar::isLetter(letter) && QChar::script(letter) != QChar::Script_Latin;
    const quint32 place = event.nativeScanCode() - kFirstCode;
    if (!isOtherScript || place >= sizeof(kLetters) - 1 || kLetters[place] == ' ') return key;
    return static_cast<Qt::Key>(kLetters[place]);
}

// Returns the digit of a key in the row above the letters that types a sign with Shift, and otherwise the
// event's own key.
inline Qt::Key DigitKeyOf(const QKeyEvent& event) {
    constexpr quint32 kFirstCode = 10; // of 1, on X11 and under Wayland; 0 follows 9
    const auto key = static_cast<Qt::Key>(event.key());
    const bool isDigit = key >= Qt::Key_0 && key <= Qt::Key_9; // Some layouts have them in another order.
    const quint32 place = event.nativeScanCode() - kFirstCode;
    if (isDigit || !(event.modifiers() & Qt::ShiftModifier) || place >= 10) return key;
    return static_cast<Qt::Key>(Qt::Key_0 + (place + 1) % 10);
}

}
