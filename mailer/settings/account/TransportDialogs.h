#pragma once

#include <vector>

#include "store/accounts/SmtpServer.h"
#include "ui/pages/SettingsPage.h"

// The dialogs that the Transport page opens. `account` is a copy of an account's settings. Each function
// returns true if the user chose OK, and changes its argument only then.
namespace mailer {

struct Services;

bool EditReceiveAuthentication(TDataContainer& account, const crypto::SecretBox& secrets, QWidget* owner);
bool EditSmtpAuthentication(TDataContainer& account, const crypto::SecretBox& secrets, QWidget* owner);
bool ChangeProtocol(TDataContainer& account, const crypto::SecretBox& secrets, QWidget* owner,
                    bool offersExchange);
// The servers' filters can be edited only if `services` is given.
bool EditSmtpServers(std::vector<TSmtpServer>& servers, const crypto::SecretBox& secrets, Services* services,
                     QWidget* owner);

// Makes a port field show and edit the port that belongs to the chosen kind of connection. The bag must
// outlive the page.
struct PortControls {
    const char *connection, *port;
    Property<std::int32_t> regular, dedicated;
};
void BindPort(SettingsPage& page, const PortControls& controls, TDataContainer& account);

// Copies the account's own SMTP settings into a server, which keeps its other properties.
void TakeOwnSettings(TSmtpServer& server, TDataContainer& account, const crypto::SecretBox& secrets);

}
