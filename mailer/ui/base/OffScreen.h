#pragma once

#include <QDialog>
#include <QWindow>

namespace mailer {

// Takes a window off the screen and leaves it open: hiding a dialog would end it as if it had been cancelled.
// `windowHandle()->show()` brings it back. It is hidden (isHidden) only if the program closes it meanwhile.
inline void TakeOffScreen(QWidget& window) {
    // Since Qt 6.5, hiding the handle of a dialog that counts as visible hides the dialog, too.
    if (qobject_cast<QDialog*>(&window)) window.setAttribute(Qt::WA_WState_Visible, false);
    window.windowHandle()->hide();
    window.setAttribute(Qt::WA_WState_Hidden, false);
    window.setAttribute(Qt::WA_WState_ExplicitShowHide);
}

}
