#pragma once

#include <string>
#include <string_view>

#include "core/base/Result.h"

// Carries what a window has stored through FormPlacement.h into a backup and back. Main thread only.
namespace mailer {

// Returns one line "key=value" for each integer in the section.
std::string ExportFormSection(std::string_view section);
Status ImportFormSection(std::string_view section, std::string_view lines);

}
