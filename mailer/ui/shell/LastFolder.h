#pragma once

#include <QFileInfo>

#include "store/config/Settings.h"
#include "ui/dialogs/FileDialogs.h"

namespace mailer {

// Runs a file dialog that starts in the folder where this kind of file was last chosen, and remembers the
// folder of the choice. Returns false if the user cancelled.
//
//     if (!ExecuteInLastFolder<"Last photo path">(services.settings, dialog, this)) return;
template <SettingName name>
bool ExecuteInLastFolder(Settings& settings, TOpenDialog& dialog, QWidget* owner) {
    dialog.initialDir = QString::fromStdString(settings.Get<name>());
    if (!dialog.Execute(owner)) return false;
    settings.Set<name>(QFileInfo(dialog.fileName).absolutePath().toStdString());
    return true;
}

}
