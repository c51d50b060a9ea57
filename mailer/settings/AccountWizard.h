#pragma once

#include <filesystem>
#include <functional>
#include <vector>

#include "settings/ServerInfo.h"
#include "store/folders/MailStore.h"
#include "ui/shell/AccountWindows.h"

class QWidget;

namespace mailer {

struct NetworkAccess;
class Settings;

struct AccountWizardOptions {
    // No account exists yet. The wizard welcomes the user and offers `restore`, if that is set.
    bool firstStart = false;
    // Restores a backup archive and returns whether it succeeded.
    std::function<bool(QWidget* owner, const std::filesystem::path& archive)> restore = {};
    // The protocols to offer. The first is preset if nothing is known about the servers. POP3 gets only the
    // Inbox, and many servers mark what it fetches as read, also on the user's other devices.
    std::vector<MailProtocol> protocols = {MailProtocol::Imap, MailProtocol::Pop3};
    // If set, the last page offers to open the properties of the new account.
    AccountEditor* editor = nullptr;
    // If set, and the system has dial-up entries, the wizard asks for the program's connection and stores it.
    Settings* settings = nullptr;
    // If set, the wizard looks for the servers that the address's domain has published.
    const NetworkAccess* network = nullptr;
    std::string_view publishedServers = kPublishedServers;
};

// Runs the new-account wizard. Returns true if an account was created and stored, or a backup restored.
// Cancelling leaves nothing behind.
bool ExecuteAccountWizard(MailStore& store, QWidget* owner, const AccountWizardOptions& options = {});

}
