#pragma once

#include <QString>
#include <optional>
#include <string>

#include "core/Ref.h"

class QWidget;

// The modal dialogs for choosing accounts. Main thread only.
namespace mailer {

class MailStore;
class TUser;
struct Services;

// Asks for one account, starting at `initial`, and unlocks it. With `offersMailto` the user can also make it
// the account for "mailto:" links. Returns null if the user cancels.
Ref<TUser> SelectUser(QWidget* owner, MailStore& store, const TUser* initial, bool offersMailto);

// A selection is "*" for all accounts, or their names separated by CR LF.
struct AccountsRequest {
    std::string selection = {}; // Empty selects all but the `excluded` ones.
    std::string excluded = {};
    QString caption = {};
    bool offersSettings = false; // shows a button that opens the preferences
};
// Returns the new selection, or nothing if the user cancels.
std::optional<std::string> SelectAccounts(QWidget* owner, Services& services, const AccountsRequest& request);

}
