#pragma once

class QWidget;

namespace mailer {

// Gives the focus to the next or previous control in the tab order after `current`, and returns whether there
// is one. Containers that only pass the focus on to a child are left out: Qt stops at them, and
// would come back to the same child for ever.
bool FocusNextControl(const QWidget* current, bool forwards);

}
