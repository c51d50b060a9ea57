#pragma once

#include <string_view>

namespace mailer {

// Tells an X11 desktop that the start with this DESKTOP_STARTUP_ID is over, so that it stops showing a busy
// pointer. Qt does this when a window opens, but a start that is handed over opens none.
void EndStartupNotice(std::string_view id);

}
