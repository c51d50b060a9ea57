#pragma once

#include <functional>

class QDialog;
class QObject;

namespace mailer {

// Returns whether a dialog or a menu is open. A dialog that has just closed may still be running its event
// loop. Main thread.
bool IsDialogRunning();

// Calls the function from the event loop once no dialog is running, unless `object` has been deleted by then.
// A window that closes or deletes itself because of some news must outlive its own dialogs and menus.
void WhenNoDialogRuns(QObject& object, std::function<void()> act);

// Runs a dialog that is a local variable, and returns true after OK. If its owner is deleted meanwhile, the
// dialog closes; Qt would delete it like one on the heap.
bool RunLocalDialog(QDialog& dialog);

}
