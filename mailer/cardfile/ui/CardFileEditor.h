#pragma once

class QWidget;

namespace mailer {
struct Services;
class TDataContainer;
}

namespace mailer::cardfile {

// Runs "Edit Submission Form" on the properties of a link, which are empty for a new form. Returns true if
// the user confirmed a change, which is then in `link`. Errors are shown.
bool EditCardFile(Services& services, QWidget* owner, TDataContainer& link);

}
