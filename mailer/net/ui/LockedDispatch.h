#pragma once

#include <optional>

#include "net/transfer/Pop3Job.h"

class QWidget;

namespace mailer {

// Decides how to check a locked account that is set to open the mail dispatcher, which would show its mail.
// The user is asked unless the account has a stored answer. Returns nothing if there is to be no check.
std::optional<Pop3Job::Dispatch> ChooseLockedDispatch(TUser& account, QWidget* owner);

}
