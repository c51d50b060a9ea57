#pragma once

#include <memory>

#include "ui/shell/Preferences.h"

class QDialog;

namespace mailer {
struct Services;
}

namespace mailer::backup {

// Runs "Automatic backup settings" for the options of a TBackupAction. Returns true if they were changed.
bool EditBackupOptions(Services& services, TDataContainer& options, QWidget* owner);

// Returns the window that offers the automatic backup once. It deletes itself when it is closed.
QDialog* CreateAutoBackupQuery(Services& services, QWidget* owner);

// Returns the "Auto backup" section of the preferences.
std::unique_ptr<PreferenceSection> CreateAutoBackupSection(Services& services);

}
