#pragma once

class QWidget;

namespace mailer {
struct Services;
}

namespace mailer::plugins {

class AntiVirus;

// Runs the modal dialog "Check Folders for viruses", starting with the selected folder and those below it.
void OpenFolderVirusCheck(Services& services, const AntiVirus& antiVirus, QWidget* owner);

}
