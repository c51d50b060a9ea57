#pragma once

#include <filesystem>
#include <functional>
#include <vector>

#include "store/folders/MailStore.h"

class QWidget;

namespace mailer {

struct AccountWizardOptions {
    // There is no account yet: the wizard welcomes the user and offers a backup, if it can bring one back.
    bool firstStart = false;
    // Brings everything back from a backup archive and says whether it did. Left unset, it isn't offered.
    std::function<bool(QWidget* owner, const std::filesystem::path& archive)> restore = {};
    // What an account can be fetched by.
    std::vector<MailProtocol> protocols = {MailProtocol::Pop3};
};

// Lets the user make an account in a few pages. True when there is a new one, ready to fetch mail and stored,
// or when a backup was brought back; false when he gave up, and then nothing is left of it.
bool ExecuteAccountWizard(MailStore& store, QWidget* owner, const AccountWizardOptions& options = {});

}
