#pragma once

#include <string>

class QWidget;

namespace mailer {
struct Services;
}

namespace mailer::msglist {

// Runs the dialog for a tag's colours and colour group. Returns whether a new look was stored; the windows
// are then notified through Services::settingsChanged.
bool EditTagLabel(Services& services, const std::string& tag, QWidget* owner);

}
