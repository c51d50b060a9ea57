#pragma once

#include "core/base/Result.h"

namespace mailer {

// Installs the desktop entry and the icon for the current user, and makes the running program file the
// user's default for "mailto:" links and message files.
Status InstallDesktopEntry();

}
