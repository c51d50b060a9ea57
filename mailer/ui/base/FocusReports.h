#pragma once

namespace mailer {

// Tells screen readers which control, or which item in it, has the focus at last. Qt reports a control only
// after the event with which it gets the focus, and thus after whatever it has passed the focus on to. Call
// this once, after QApplication is made.
void ReportFocusToScreenReaders();

}
