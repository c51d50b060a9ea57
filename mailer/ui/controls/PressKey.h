#pragma once

class QKeySequence;
class QWidget;

namespace mailer {

// Runs what a key means in the window as a whole, while another one has the focus and passes the key on.
// Returns false if the window has no command for it.
bool PressKey(QWidget& window, const QKeySequence& key);

}
