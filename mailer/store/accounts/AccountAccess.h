#pragma once

#include "core/base/Result.h"

namespace mailer {

class TUser;

// Returns why the account is not accessible, for the user. Succeeds if it is.
Status CheckAccess(const TUser& account);

}
