#pragma once

class QWidget;

namespace mailer {

class AccountList;
class Settings;

// Runs the dialog "Network and Administration". Returns true if the user chose OK. Its pages for rights and
// groups exist only while storage is not enciphered.
bool ExecuteNetworkCfg(Settings& settings, const AccountList& accounts, QWidget* owner);

}
