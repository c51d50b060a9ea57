#pragma once

#include <filesystem>
#include <functional>

#include "store/config/Workplace.h"

class QWidget;

namespace mailer {

// Lets the user choose a token that opens the data folder, or stop using the present one. The user is told
// that the token opens it only after the settings are stored.
void SetUpMasterToken(QWidget* owner, const std::filesystem::path& dataFolder, Workplace& workplace,
                      const std::function<Status()>& storeSettings);

}
