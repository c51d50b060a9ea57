#pragma once

#include "core/base/Result.h"

namespace mailer {

class TUser;

// Returns why the account is not accessible, for the user. Succeeds if it is.
Status CheckAccess(const TUser& account);

// Returns an error for the user if the disk with the account's directory was removed while the program runs.
Status CheckDisk(const TUser& account);

}
