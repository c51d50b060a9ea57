#pragma once

#include <filesystem>

#include "store/config/Workplace.h"

class QWidget;

namespace mailer {

// Lets the user choose a token that opens the data folder, or stop using the present one. The caller stores
// the changed settings.
void SetUpMasterToken(QWidget* owner, const std::filesystem::path& dataFolder, Workplace& workplace);

}
