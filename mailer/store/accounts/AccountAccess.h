#pragma once

#include "core/base/Result.h"

namespace mailer {

class TUser;

// Returns why the account is not accessible, for the user. Succeeds if it is.
Status CheckAccess(const TUser& account);

// Returns whether the account was missing at the start because its directory in the data folder was deleted.
// Returns false if its disk may be away: the directory is elsewhere, or a link or an empty directory, where a
// disk is usually mounted, is at its place or above it.
bool IsDirectoryLost(const TUser& account);

// Returns an error for the user if the disk with the account's directory was removed while the program runs.
Status CheckDisk(const TUser& account);

}
