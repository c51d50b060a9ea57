#pragma once

#include <optional>
#include <span>
#include <string>

#include "settings/network/UserGroups.h"

// The log-on that start-up requires when an account runs with user rights.
namespace mailer {

struct Services;

struct Credentials {
    std::string user, password;
};

// Returns the credentials of the switches "/LOGIN", "/MAIL" and "/FOCUS", if they name a user. The item
// "PWDFILE=" names a file with the password, or "-" for standard input.
std::optional<Credentials> ParseLoginSwitches(std::span<const std::string> arguments);

// Tries one log-on, and hides the accounts that the person may not use. After a failure nothing is hidden.
Result<UserRights> LogOn(const AccountList& accounts, const UserGroups& groups,
                         const Credentials& credentials);

// Asks until a log-on succeeds, and then provides UserRights. Returns a Cancelled error if the user gives up.
Status ExecuteLogin(Services& services);

}
