#pragma once

#include <string_view>

#include "core/UserPrompts.h"
#include "store/config/Settings.h"

namespace mailer {

enum class OpenDecision { No, Open, Save };

// Whether an attachment may be opened with the program that the desktop has for it. `fileName` is the name
// under which the file is stored, because that is the one that decides which program it is. With
// `withoutWarning` (the user holds Shift) only what is blocked, and names with two extensions, keep from
// opening. `start` is the beginning of the content, by which a program is known whatever its name is.
OpenDecision CheckOpenAttachment(std::string_view fileName, std::string_view contentType,
                                 const Settings& settings, UserPrompts& prompts, bool withoutWarning = false,
                                 std::string_view start = {});

}
