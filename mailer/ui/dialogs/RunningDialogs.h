#pragma once

#include <functional>

class QObject;

namespace mailer {

// Returns whether a dialog or a menu is open. A dialog that has just closed may still be running its event
// loop. Main thread.
bool IsDialogRunning();

// Calls the function from the event loop once no dialog is running, unless `object` has been deleted by then.
// A window that closes or deletes itself because of some news must outlive its own dialogs and menus.
void WhenNoDialogRuns(QObject& object, std::function<void()> act);

}
