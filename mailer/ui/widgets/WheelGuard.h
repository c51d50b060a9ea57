#pragma once

class QWidget;

namespace mailer {

// Makes the mouse wheel scroll the page instead of changing the drop-down list, spin box, slider or tabs that
// pass under the pointer. This applies to `page` and to the controls that it has now.
void KeepWheelFromControls(QWidget& page);

}
