#pragma once

namespace mailer {

class TGUIController;
class TProperty;

// Returns what a key for this command means where the focus is. A pane inside the window may have its own
// instance of the command's collection: an attached message, for example, answers Reply itself. Returns null
// if the pane hides the command, because then the key must not reach the rest of the window either.
TProperty* CommandAtFocus(const TGUIController& controller, TProperty& command);

}
