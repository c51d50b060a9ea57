#pragma once

#include <cerrno>

#include "core/base/TextLookup.h"
#include "core/platform/File.h"

namespace mailer::platform {

// Builds the error for the system call that just failed. It reads errno before anything can change it.
template <class... Values>
Error LastError(TextId what, const Values&... values) {
    const int reason = errno;
    return SystemError(FormatText(what, values...), reason);
}

}
